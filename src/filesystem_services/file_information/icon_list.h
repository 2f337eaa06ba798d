// The icons of a PE file, read when they are asked for.
#pragma once

#include <map>
#include <optional>

#include <oxu/filesystem_services/file_information.h>

#include "filesystem_services/file_information/pe_resources.h"
#include "oxu/runtime/object/object.h"

namespace oxu {

class IconList : public ObjectBase, public Implements<IIconList> {
 public:
  // Raises ImageError.
  IconList(IServiceLocator* locator, PeResources resources);

  result_t GetGroupCount(std::uint32_t* count) override;
  result_t GetGroup(std::uint32_t index, vector_t<IconEntry>* icons) override;
  result_t GetIconData(std::uint32_t id, vector_t<std::uint8_t>* data) override;

 private:
  struct Image {
    std::uint64_t offset;  // 0 when it isn't in the file
    std::uint32_t size;
  };

  template <class Operation>
  result_t Answer(Operation operation);

  vector_t<IconEntry> ReadGroup(std::uint32_t index);
  IconEntry DescribeIcon(std::uint32_t id);
  Image FindIcon(std::uint32_t id);
  void ReadImage(const Image& image, std::span<std::uint8_t> beginning);
  Image ReadSoleLanguage(const PeResources::Entry& entry);

  PeResources resources_;
  PeResources::Directory groups_;
  PeResources::Directory icons_;
  std::map<std::uint32_t, vector_t<IconEntry>> known_groups_;
  std::optional<std::map<std::uint32_t, Image>> images_;  // by id
};

}  // namespace oxu
