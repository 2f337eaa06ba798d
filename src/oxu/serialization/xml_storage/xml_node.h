// The nodes of XML storages.
#pragma once

#include <memory>

#include <oxu/runtime/implements.h>
#include <oxu/serialization/xml_storage.h>

#include "oxu/serialization/storage/name_index.h"
#include "oxu/serialization/storage/node_place.h"
#include "oxu/serialization/xml_storage/xml_document.h"

namespace oxu {

// Stands for an element. When that has been removed, nothing is found any more.
class XmlNode
    : public Implements<IStorage, IStorageNodeRemover, IStoragePosition, IXmlStorageOptions> {
 public:
  explicit XmlNode(std::shared_ptr<XmlDocument> document);  // the root
  XmlNode(XmlNode* parent, std::uint32_t index);
  ~XmlNode();

  // IStorage
  result_t AddNode(const char* name, IStorage** node) override;
  result_t RemoveNode(const char* name) override;
  // Makes a new object at each call, so several nodes can stand for one element, each with its own
  // options and name indexes.
  result_t GetNode(std::uint32_t index, IStorage** node) override;
  result_t GetNode(const char* name, IStorage** node) override;
  result_t GetName(char* buffer, std::uint32_t* size) override;
  result_t GetNodesCount(std::uint32_t* count) override;
  result_t GetNodeName(std::uint32_t index, char* buffer, std::uint32_t* size) override;
  // Counts attributes only. The element's text is not among them and is reached by the empty name.
  result_t GetValuesCount(std::uint32_t* count) override;
  result_t GetValueName(std::uint32_t index, char* buffer, std::uint32_t* size) override;
  // Also changes a read-only storage, which is never saved.
  result_t SetValue(const char* name, const variant_t* value,
                    IValueTransformator* transformator) override;
  result_t GetValue(std::uint32_t index, variant_t* value,
                    IValueTransformator* transformator) override;
  result_t GetValue(const char* name, variant_t* value,
                    IValueTransformator* transformator) override;
  result_t Flush() override;

  // IStorageNodeRemover
  result_t RemoveNode(std::uint32_t index) override;

  // IStoragePosition
  result_t GetPosition(std::uint32_t* line, std::uint32_t* column) override;
  // Tells where the attribute stood in the text that was read. Later changes to the document do
  // not move it.
  result_t GetValuePosition(const char* name, std::uint32_t* line, std::uint32_t* column) override;

  // IXmlStorageOptions
  result_t GetOptions(std::uint32_t* options) override;
  result_t SetOptions(std::uint32_t options) override;

 private:
  template <class Operation>
  result_t Run(Operation operation);
  // The same with the node's element; `missing` is the answer when that has been removed.
  template <class Operation>
  result_t RunOnElement(result_t missing, Operation operation);

  // Null when the element or one above it has been removed. The pointer is good only under the
  // lock and until a list on the way to it changes.
  XmlElement* FindElement();
  std::size_t FindChild(const XmlElement& element, const char* name);
  std::size_t FindAttribute(const XmlElement& element, string_view_t name);
  // Takes any index, npos included, and checks it against the number of children.
  result_t Remove(XmlElement& element, std::size_t index);
  void SetText(XmlElement& element, compact_string_t text);

  // Shared by all nodes, so the document lives as long as the last of them.
  const std::shared_ptr<XmlDocument> document_;
  // Null for the root. Keeps the nodes above alive, which FindElement climbs through.
  const ObjectPtr<XmlNode> parent_;
  // The root's, and one more for each level below.
  const int depth_ = 1;
  NodePlace place_;
  std::uint32_t options_ = kXmlKeepBlanks;

  // Belongs to this object and not to the element, so removals made through other nodes show only
  // by the count given to Find.
  NameIndex children_;
  NameIndex attributes_;
};

}  // namespace oxu
