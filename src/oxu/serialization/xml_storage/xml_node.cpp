/*
 * Implements the nodes of an XML storage as light handles onto one tree of elements that the
 * document owns. A node keeps no pointer to its element: an operation takes the document's mutex,
 * climbs the parents to the root and comes down again by index, so growing lists and removals
 * leave nothing dangling. Children and attributes are found by name through indexes in the node,
 * which are compared with counts of removals. Changes only touch the tree and set a flag, until
 * Flush has the document saved.
 */
#include "oxu/serialization/xml_storage/xml_node.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/object/object.h"
#include "oxu/serialization/storage/name_buffer.h"
#include "oxu/serialization/storage/transformed_text.h"
#include "oxu/serialization/xml_storage/xml_value.h"

namespace oxu {
namespace {

void CheckArgument(const void* pointer) {
  if (!pointer) ThrowCheckFailed();
}

void CheckName(const char* name) {
  if (!name || !*name) ThrowCheckFailed();
}

// A buffer of size zero is answered with sOk here and never reaches CopyName, while a null buffer
// does. Only `size` must not be null.
result_t AnswerName(string_view_t name, char* buffer, std::uint32_t* size) {
  CheckArgument(size);
  return buffer && *size == 0 ? sOk : CopyName(name, buffer, size);
}

const XmlPiece* FindText(const XmlElement& element) {
  const XmlPiece* const found = std::find_if(element.pieces.begin(), element.pieces.end(),
                                             [](const XmlPiece& piece) { return piece.IsText(); });
  return found != element.pieces.end() ? found : nullptr;
}

// How a text has to be written for a reader to get it with all its blanks.
XmlPiece::Kind KindForBlanks(string_view_t text) {
  // Readers also skip marks of the byte order, which begin like this.
  if (!HasLooseBlanks(text) && !text.starts_with('\xEF')) return XmlPiece::kText;
  // Taken as unsigned, because bytes of characters beyond ASCII may be negative as plain char and
  // would then pass for controls.
  const bool has_controls =
      std::any_of(text.begin(), text.end(), [](unsigned char ch) { return ch < ' '; });
  // A CDATA section ends at the first "]]>" and cannot hold one, so such a text has to be kept in
  // the other way, as has one with a tab or line break.
  return has_controls || text.contains("]]>") ? XmlPiece::kKeptText : XmlPiece::kCdata;
}

result_t ReadValue(string_view_t text, variant_t* value, IValueTransformator* transformator) {
  if (!transformator) return ReadXmlValue(text, value);
  const string_t copy(text);  // the transformator may change the storage
  return transformator->FromText(copy.data(), static_cast<std::uint32_t>(copy.size()), value);
}

}  // namespace

XmlNode::XmlNode(std::shared_ptr<XmlDocument> document) : document_(std::move(document)) {}

// The caller holds the document's mutex, since this enters the parent's place. Options are copied
// now, so a later SetOptions on the parent does not reach this node.
XmlNode::XmlNode(XmlNode* parent, std::uint32_t index)
    : document_(parent->document_),
      parent_(parent),
      depth_(parent->depth_ + 1),
      options_(parent->options_) {
  place_.Enter(parent->place_, index);
}

XmlNode::~XmlNode() {
  // The last reference may go on any thread, and places are shared with other nodes. The lock ends
  // with this body, before document_ and the mutex in it can go.
  const std::lock_guard lock(document_->mutex);
  place_.Leave();
}

// The lock lives inside the guarded operation, so it is released as soon as that returns or
// throws. The private helpers take no lock themselves and rely on this one.
template <class Operation>
result_t XmlNode::Run(Operation operation) {
  return Guarded(document_->tracer, "XML storage:", [&] {
    const std::lock_guard lock(document_->mutex);
    return operation();
  });
}

// The element is looked up before the operation checks its arguments, so a removed node answers
// `missing` even when given a null pointer. The reference holds only within the operation.
template <class Operation>
result_t XmlNode::RunOnElement(result_t missing, Operation operation) {
  return Run([&] {
    XmlElement* const element = FindElement();
    return element ? operation(*element) : missing;
  });
}

// For the third child of the root's first child this yields root.elements[0].elements[2]. Null is
// handed down, so nodes below a removed one find nothing either.
XmlElement* XmlNode::FindElement() {
  if (!parent_) return &document_->root();
  XmlElement* const parent = parent_->FindElement();
  return parent && !place_.IsRemoved() ? &parent->elements[place_.index()] : nullptr;
}

result_t XmlNode::AddNode(const char* name, IStorage** node) {
  return RunOnElement(ePathNotFound, [&](XmlElement& element) {
    CheckName(name);
    CheckArgument(node);
    if (document_->read_only) return eUnspecified;
    // The root has depth 1, so elements reach down to kMaxXmlDepth and no further, the same limit
    // that the reader sets.
    if (depth_ == kMaxXmlDepth) return eInsufficientResources;
    XmlElement child;
    // Nobody looks for a child of the same name: names may repeat among siblings.
    child.name = ToXmlName(name);
    const auto index = static_cast<std::uint32_t>(element.elements.size());
    // The node is made before the list grows. Should that throw, no element is left behind that
    // the caller was never given.
    auto object = Object<XmlNode>::New(this, index);
    element.elements.push_back(std::move(child));
    document_->is_changed = true;
    *node = object.relinquish();
    return sOk;
  });
}

result_t XmlNode::RemoveNode(const char* name) {
  return RunOnElement(ePathNotFound, [&](XmlElement& element) {
    CheckName(name);
    // An unknown name gives npos, which is beyond any size and so becomes ePathNotFound in Remove.
    return Remove(element, FindChild(element, name));
  });
}

result_t XmlNode::RemoveNode(std::uint32_t index) {
  return RunOnElement(ePathNotFound, [&](XmlElement& element) { return Remove(element, index); });
}

result_t XmlNode::Remove(XmlElement& element, std::size_t index) {
  if (document_->read_only) return eUnspecified;
  if (index >= element.elements.size()) return ePathNotFound;
  element.elements.erase(&element.elements[index]);
  // The comparison counts as 1 or 0. When child 1 goes, a piece behind 3 elements is then behind
  // 2, while one behind 1 element stays where it is.
  for (XmlPiece& piece : element.pieces) piece.elements_before -= piece.elements_before > index;
  // Nodes find their elements by index, so they must hear of this under the same lock as the
  // erasing. Otherwise, with child 1 gone, the node of child 3 would find what was child 4.
  place_.ChildRemoved(static_cast<std::uint32_t>(index));
  children_.Removed(index, place_.removals());
  document_->is_changed = true;
  return sOk;
}

result_t XmlNode::GetNode(std::uint32_t index, IStorage** node) {
  return RunOnElement(ePathNotFound, [&](XmlElement& element) {
    CheckArgument(node);
    if (index >= element.elements.size()) return ePathNotFound;
    *node = Object<XmlNode>::New(this, index).relinquish();
    return sOk;
  });
}

result_t XmlNode::GetNode(const char* name, IStorage** node) {
  return RunOnElement(ePathNotFound, [&](XmlElement& element) {
    CheckName(name);
    CheckArgument(node);
    const std::size_t index = FindChild(element, name);
    // Has to come before the cast to 32 bits, which would turn npos into an ordinary index.
    if (index == npos) return ePathNotFound;
    *node = Object<XmlNode>::New(this, static_cast<std::uint32_t>(index)).relinquish();
    return sOk;
  });
}

result_t XmlNode::GetName(char* buffer, std::uint32_t* size) {
  return RunOnElement(ePathNotFound, [&](const XmlElement& element) {
    return AnswerName(element.name, buffer, size);
  });
}

result_t XmlNode::GetNodesCount(std::uint32_t* count) {
  return RunOnElement(ePathNotFound, [&](const XmlElement& element) {
    CheckArgument(count);
    *count = static_cast<std::uint32_t>(element.elements.size());
    return sOk;
  });
}

result_t XmlNode::GetNodeName(std::uint32_t index, char* buffer, std::uint32_t* size) {
  return RunOnElement(ePathNotFound, [&](const XmlElement& element) {
    if (index >= element.elements.size()) return ePathNotFound;
    return AnswerName(element.elements[index].name, buffer, size);
  });
}

result_t XmlNode::GetValuesCount(std::uint32_t* count) {
  return RunOnElement(eUnexpected, [&](const XmlElement& element) {
    CheckArgument(count);
    *count = static_cast<std::uint32_t>(element.attributes.size());
    return sOk;
  });
}

result_t XmlNode::GetValueName(std::uint32_t index, char* buffer, std::uint32_t* size) {
  return RunOnElement(eFileNotFound, [&](const XmlElement& element) {
    if (index >= element.attributes.size()) return eFileNotFound;
    return AnswerName(element.attributes[index].name, buffer, size);
  });
}

result_t XmlNode::SetValue(const char* name, const variant_t* value,
                           IValueTransformator* transformator) {
  // Not RunOnElement: the transformator is called first and may change the storage, which could
  // move or remove an element found before it. Thus the element is looked up only once the text is
  // ready.
  return Run([&] {
    CheckArgument(name);
    CheckArgument(value);
    const bool is_text = *name == '\0';
    const compact_string_t xml_name = is_text ? compact_string_t() : ToXmlName(name);
    const bool removes = value->value_tag() == types::kVariantEmpty;
    compact_string_t text;
    if (transformator && !removes) {
      string_t transformed;
      const result_t result = ToTransformedText(*transformator, *value, transformed);
      if (Failed(result)) return result;
      text = transformed.c_str();
      // Utf8Length tells how many bytes from the start are valid, so a smaller number means a bad
      // byte. The old value is still in place then.
      if (Utf8Length(text) != text.size()) return eUnspecified;
    } else {
      text = ToXmlText(*value);
    }

    XmlElement* const element = FindElement();
    if (!element) return eFileNotFound;
    document_->is_changed = true;
    if (is_text) {
      SetText(*element, std::move(text));
      return sOk;
    }
    XmlList<XmlAttribute>& attributes = element->attributes;
    const std::size_t index = FindAttribute(*element, xml_name);
    if (removes) {
      if (index == npos) return sOk;
      attributes.erase(&attributes[index]);
      // Counted for the whole document, since several nodes can stand for this element, each with
      // its own index. This node's index gets the new count along with the removal.
      attributes_.Removed(index, ++document_->removals);
    } else if (index != npos) {
      // Only the value changes: the attribute keeps its place in the list and the position it was
      // read at.
      attributes[index].value = std::move(text);
    } else {
      attributes.push_back({xml_name, std::move(text), {}});
    }
    return sOk;
  });
}

// Replaces the first text and puts the new one ahead of all child elements: "<a><b/>old</a>" set
// to "new" becomes "<a>new<b/></a>". Further texts stay.
void XmlNode::SetText(XmlElement& element, compact_string_t text) {
  if (const XmlPiece* const old = FindText(element)) element.pieces.erase(old);
  if (text.empty()) return;
  // Without the option the text is written plainly, and a reader then shortens its blanks.
  const auto kind = options_ & kXmlKeepBlanks ? KindForBlanks(text) : XmlPiece::kText;
  element.pieces.insert(element.pieces.begin(), XmlPiece{kind, 0, std::move(text)});
}

result_t XmlNode::GetValue(std::uint32_t index, variant_t* value,
                           IValueTransformator* transformator) {
  return RunOnElement(eFileNotFound, [&](const XmlElement& element) {
    CheckArgument(value);
    if (index >= element.attributes.size()) return eFileNotFound;
    return ReadValue(element.attributes[index].value, value, transformator);
  });
}

result_t XmlNode::GetValue(const char* name, variant_t* value, IValueTransformator* transformator) {
  return RunOnElement(eFileNotFound, [&](const XmlElement& element) {
    CheckArgument(name);
    CheckArgument(value);
    if (*name == '\0') {
      const XmlPiece* const text = FindText(element);
      // An element without text has an empty value, whereas a missing attribute is eFileNotFound.
      return ReadValue(text ? string_view_t(text->content) : "", value, transformator);
    }
    const std::size_t index = FindAttribute(element, ToXmlName(name));
    if (index == npos) return eFileNotFound;
    return ReadValue(element.attributes[index].value, value, transformator);
  });
}

result_t XmlNode::Flush() {
  // Saves the whole document whichever node is asked, even one whose element has been removed.
  return Run([&] { return document_->Save(); });
}

result_t XmlNode::GetPosition(std::uint32_t* line, std::uint32_t* column) {
  return RunOnElement(ePathNotFound, [&](const XmlElement& element) {
    CheckArgument(line);
    CheckArgument(column);
    *line = element.position.line;
    *column = element.position.column;
    return sOk;
  });
}

result_t XmlNode::GetValuePosition(const char* name, std::uint32_t* line, std::uint32_t* column) {
  return RunOnElement(eNotFound, [&](const XmlElement& element) {
    CheckArgument(name);
    CheckArgument(line);
    CheckArgument(column);
    const std::size_t index = FindAttribute(element, name);
    if (index == npos) return eNotFound;
    *line = element.attributes[index].position.line;
    *column = element.attributes[index].position.column;
    return sOk;
  });
}

result_t XmlNode::GetOptions(std::uint32_t* options) {
  return Run([&] {
    CheckArgument(options);
    *options = options_;
    return sOk;
  });
}

result_t XmlNode::SetOptions(std::uint32_t options) {
  return Run([&] {
    // Matters for texts set through this node from now on and for nodes made from it later. Texts
    // already set keep their kind.
    options_ = options;
    return sOk;
  });
}

std::size_t XmlNode::FindChild(const XmlElement& element, const char* name) {
  const XmlList<XmlElement>& children = element.elements;
  // The name is converted as in AddNode, so that both spell it alike.
  return children_.Find(ToXmlName(name), place_.removals(), children.size(),
                        [&](std::size_t index) { return string_view_t(children[index].name); });
}

std::size_t XmlNode::FindAttribute(const XmlElement& element, string_view_t name) {
  const XmlList<XmlAttribute>& attributes = element.attributes;
  return attributes_.Find(name, document_->removals, attributes.size(),
                          [&](std::size_t index) { return string_view_t(attributes[index].name); });
}

}  // namespace oxu
