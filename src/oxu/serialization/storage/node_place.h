// Objects that stand for nodes of a tree whose nodes move about in memory.
#pragma once

#include <cstdint>

#include <boost/intrusive/list.hpp>

namespace oxu {

// A node is known by the place of its parent and its index there. The places that were handed out
// follow when nodes before theirs are taken away, and know when their own was. Several of them may
// be places of one node.
class NodePlace : public boost::intrusive::list_base_hook<> {
 public:
  NodePlace() = default;  // the root's
  NodePlace(const NodePlace&) = delete;

  // `parent` must outlive the stay, which Leave ends.
  void Enter(NodePlace& parent, std::uint32_t index) {
    parent_ = &parent;
    index_ = index;
    parent.children_.push_back(*this);
  }
  void Leave() {
    if (is_linked()) parent_->children_.erase(List::s_iterator_to(*this));
  }

  std::uint32_t index() const { return index_; }
  // Nothing is said about the nodes above.
  bool IsRemoved() const { return parent_ && !is_linked(); }

  // How many children the node has lost since this place was entered.
  std::uint32_t removals() const { return removals_; }

  // The node has lost its child at `index`.
  void ChildRemoved(std::uint32_t index) { ChildRemoved(index, nullptr); }

 private:
  using List = boost::intrusive::list<NodePlace>;

  // On the way from the root down to a node.
  struct Step {
    std::uint32_t index;
    const Step* next;
  };

  void ChildRemoved(std::uint32_t index, const Step* way) {
    if (!parent_) return ForgetChild(index, way);
    const Step step{index_, way};
    parent_->ChildRemoved(index, &step);
  }

  // In all places of the node to which the way leads.
  void ForgetChild(std::uint32_t index, const Step* way) {
    if (way) {
      for (NodePlace& child : children_) {
        if (child.index_ == way->index) child.ForgetChild(index, way->next);
      }
      return;
    }
    ++removals_;
    children_.remove_and_dispose_if([&](const NodePlace& child) { return child.index_ == index; },
                                    [](NodePlace*) {});
    for (NodePlace& child : children_) child.index_ -= child.index_ > index;
  }

  NodePlace* parent_ = nullptr;
  std::uint32_t index_ = 0;
  std::uint32_t removals_ = 0;
  List children_;
};

}  // namespace oxu
