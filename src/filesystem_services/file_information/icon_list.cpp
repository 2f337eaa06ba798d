/*
 * Finds the icon groups and the images in the resources of a PE file and describes or copies them.
 * The constructor only locates the two directories; GetGroup and GetIconData read the rest through
 * Answer, which makes the first read seek again and turns an ImageError into a result. A group
 * lists ids, FindIcon maps an id to its place in the file, and ReadImage reads from there. Groups
 * and the map of images are kept once they have been read.
 */
#include "filesystem_services/file_information/icon_list.h"

#include <algorithm>
#include <utility>

namespace oxu {
namespace {

constexpr std::size_t kBitmapHeaderSize = 40;

// The signature, and the length and name of the header chunk.
constexpr std::uint8_t kPngBeginning[] = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n',
                                          0,    0,   0,   13,  'I',  'H',  'D',  'R'};

IconEntry DescribePng(std::uint32_t id, std::span<const std::uint8_t> image) {
  // Indexed by the color type; 0 marks the types that don't exist, 1 and 5.
  constexpr std::uint32_t kSamplesOfColorType[] = {1, 0, 3, 1, 2, 0, 4};
  const std::uint8_t depth = image[24], color_type = image[25];
  if (color_type >= std::size(kSamplesOfColorType) || kSamplesOfColorType[color_type] == 0) {
    throw ImageError{eInvalidType};
  }
  // With a depth of 8 and color type 6 that is 8 * 4 = 32 bits per pixel.
  return {id, BigEndianAt<std::uint32_t>(image, 16), depth * kSamplesOfColorType[color_type]};
}

}  // namespace

IconList::IconList(IServiceLocator* locator, PeResources resources)
    : ObjectBase(locator), resources_(std::move(resources)) {
  const PeResources::Directory root = resources_.ReadRoot();
  // The entries of a directory that has been read lie behind its header, so their offset isn't 0
  // and tells that it was found. The scan stops when it has both.
  for (std::uint32_t index = 0; index < root.count && !(groups_.entries && icons_.entries);
       ++index) {
    const PeResources::Entry entry = resources_.ReadEntry(root, index);
    if (!entry.is_directory) continue;
    if (entry.id == kResourceIconGroup) groups_ = resources_.ReadDirectory(entry);
    if (entry.id == kResourceIcon) icons_ = resources_.ReadDirectory(entry);
  }
  if (groups_.count == 0 || icons_.count == 0) throw ImageError{eNotFound};
}

template <class Operation>
result_t IconList::Answer(Operation operation) {
  resources_.reader().ForgetPosition();
  return Guarded(tracer(), nullptr, [&] { return AnswerImageErrors(operation); });
}

result_t IconList::GetGroupCount(std::uint32_t* count) {
  *count = groups_.count;
  return sOk;
}

result_t IconList::GetGroup(std::uint32_t index, vector_t<IconEntry>* icons) {
  if (index >= groups_.count) return eOutOfRange;
  return Answer([&] {
    // ReadGroup runs before anything is added, so a group that fails isn't remembered and is read
    // anew the next time.
    if (!known_groups_.contains(index)) known_groups_.emplace(index, ReadGroup(index));
    *icons = known_groups_.at(index);
  });
}

result_t IconList::GetIconData(std::uint32_t id, vector_t<std::uint8_t>* data) {
  return Answer([&] {
    const Image image = FindIcon(id);
    // An image that reaches beyond the end of the file is answered with eInvalidSignature, not
    // with the eInvalidSize of the reader. An unknown id has raised eNotFound before.
    if (Failed(AnswerImageErrors(
            [&] { resources_.reader().RequireRange(image.offset, image.size); }))) {
      throw ImageError{eInvalidSignature};
    }
    data->resize(image.size);
    ReadImage(image, *data);
  });
}

vector_t<IconEntry> IconList::ReadGroup(std::uint32_t index) {
  constexpr std::size_t kHeaderSize = 6, kRecordSize = 14;
  const Image group = ReadSoleLanguage(resources_.ReadEntry(groups_, index));
  if (group.offset == 0) throw ImageError{eUnexpected};
  ImageReader& reader = resources_.reader();
  const std::uint16_t count = U16(reader.Read<kHeaderSize>(group.offset), 4);

  vector_t<IconEntry> icons;
  for (std::size_t i = 0; i < count; ++i) {
    // The record with index 2 begins 6 + 2 * 14 = 34 bytes into the group, and its id is at 46. An
    // icon that can't be described fails the whole group.
    const auto record = reader.Read<kRecordSize>(group.offset + kHeaderSize + i * kRecordSize);
    icons.push_back(DescribeIcon(U16(record, 12)));
  }
  return icons;
}

// From the image itself: what the group says of it is often wrong, and ends at 255 pixels.
IconEntry IconList::DescribeIcon(std::uint32_t id) {
  const Image image = FindIcon(id);
  std::array<std::uint8_t, kBitmapHeaderSize> header;
  // Asked of a PNG too, though DescribePng needs only the first 26 bytes: one read serves both
  // formats.
  if (image.size < header.size()) throw ImageError{eInvalidSize};
  ReadImage(image, header);
  if (std::equal(std::begin(kPngBeginning), std::end(kPngBeginning), header.begin())) {
    return DescribePng(id, header);
  }
  if (U32(header, 0) != kBitmapHeaderSize) throw ImageError{eInvalidType};
  return {id, U32(header, 4), U16(header, 14)};
}

IconList::Image IconList::FindIcon(std::uint32_t id) {
  if (!images_) {
    // Filled aside and moved in when complete, so that a failure halfway doesn't leave a partial
    // map that later calls would take for the whole. Of several entries with the same id, the
    // first one stays.
    std::map<std::uint32_t, Image> images;
    for (std::uint32_t index = 0; index < icons_.count; ++index) {
      const PeResources::Entry entry = resources_.ReadEntry(icons_, index);
      images.emplace(entry.id, ReadSoleLanguage(entry));
    }
    images_ = std::move(images);
  }
  const auto found = images_->find(id);
  if (found == images_->end()) throw ImageError{eNotFound};
  return found->second;
}

// Reads as much as the span holds, be it the header or the whole image. An image that is in no
// section, with offset 0, gets the same error as one that can't be read.
void IconList::ReadImage(const Image& image, std::span<std::uint8_t> beginning) {
  if (image.offset == 0 ||
      Failed(AnswerImageErrors([&] { resources_.reader().Read(image.offset, beginning); }))) {
    throw ImageError{eInvalidSignature};
  }
}

// Goes from the entry of a group or an image through its directory of languages to the data.
// Exactly one language is accepted, for there is no rule here to choose among several. The offset
// is 0 if no section holds the address, which the callers check before they read.
IconList::Image IconList::ReadSoleLanguage(const PeResources::Entry& entry) {
  if (!entry.is_directory) throw ImageError{eUnexpected};
  const PeResources::Directory languages = resources_.ReadDirectory(entry);
  if (languages.count != 1) throw ImageError{eUnexpected};
  const PeResources::Entry language = resources_.ReadEntry(languages, 0);
  if (language.is_directory) throw ImageError{eUnexpected};
  const PeResources::Data data = resources_.ReadData(language);
  return {resources_.FileOffsetOf(data.address), data.size};
}

}  // namespace oxu
