// Mail as a tree of objects: read its parts, change or delete some, and write it back.
//
//   ObjectPtr<IMimeContainer> message;
//   factory->BuildMessage(file, 0, 0, message.Ref());
//   message->EnumerateParts(0, parts.Ref());
//   while (parts->MoveNext() == sOk) parts->GetCurrent(content.Ref());
//
// A part is its decoded content (IRandomAccessIO) with properties (IIOProperties, properties.h).
// Flush on the root's IRandomAccessIO writes a changed message back into its source; when that
// fails, the source is as it was. A part keeps its transfer encoding: what is written into one that
// has none must hold no delimiter line of the mail. A tree is used by one thread at a time.
#pragma once

#include <cstdint>

#include <oxu/mime_parser/properties.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/file_io.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace mime {

// Needs ITemporaryIoFactory and IFeatureFlags, but no IAllocator.
inline constexpr oxu::DirectClass CLSID_MimeMessageFactory{0x769225D4};

// Read when the factory is made. Unless it is true, the factory refuses every mail.
inline constexpr char kMimeParserFlag[] =
    "component.tp.product_features.mailav.use_mime_parser_component";

// Every object of a tree.
struct IMimeObject : oxu::Interface<0xC009F038> {
  // Appends the object's MIME text; nothing when it is deleted.
  virtual oxu::result_t Write(oxu::IRandomAccessIO* io) = 0;
  // For good. The object is no longer written or enumerated.
  virtual void Delete() = 0;
  // Its header fields, and those of the objects in it.
  virtual oxu::string_t GetHeaders() = 0;
  virtual bool IsModified() = 0;
  virtual bool IsDeleted() = 0;
};

// Walks over the parts that a container had when it was asked. It also has IIOProperties (only
// GetProperty) and IDeletableIO, both for the current part. All that needs a current part answers
// eInvalidState before the first MoveNext.
struct IMimePartEnumerator : oxu::Interface<0xACA5A566> {
  virtual oxu::result_t Reset() = 0;
  // sFalse, without moving, when there is no further part.
  virtual oxu::result_t MoveNext() = 0;
  virtual oxu::result_t GetCurrent(oxu::IRandomAccessIO** out) = 0;
  // The attachments of a TNEF part; eNotSupported for a part that is no container. An embedded
  // message yields only itself: give it to BuildMessage to reach its parts.
  virtual oxu::result_t EnumerateCurrent(IMimePartEnumerator** out) = 0;
};

// A message, an embedded message or a TNEF part.
struct IMimeContainer : oxu::Interface<0xE001284A> {
  virtual oxu::result_t Reserved3() = 0;
  virtual oxu::result_t Reserved4() = 0;
  // Nested multiparts are flattened, depth first. eNotSupported when the container is deleted.
  virtual oxu::result_t EnumerateParts(std::uint32_t unused, IMimePartEnumerator** out) = 0;
};

struct IMimeMessageBody : oxu::Interface<0xD030E6BF> {
  // Fails when the message has a body, as every built one does.
  virtual oxu::result_t SetBody(IMimeObject* body) = 0;
};

using MimeObjects = oxu::types::vector_t<oxu::ObjectPtr<IMimeObject>>;

struct IMultipartMimePart : oxu::Interface<0x30B34831> {
  // Appends the parts that are not deleted, and in place of a multipart those in it.
  virtual oxu::result_t CollectParts(MimeObjects* out) = 0;
};

// CLSID_MimeMessageFactory. May be used by several threads at once.
struct IMimeMessageFactory : oxu::Interface<0xD410E281> {
  // eNotSupported when the feature is off, or the first 300 bytes don't look like a mail.
  // eExceptionWithoutResult for one that ends before its first part, and for more than 1000 fields
  // in one header, 200 levels of nesting, or 1 MiB of preamble or epilogue.
  //
  // The source may be an embedded message of another tree. Flush the inner root and then the outer
  // one to carry a change outwards.
  virtual oxu::result_t BuildMessage(oxu::IRandomAccessIO* source, std::uint32_t unused1,
                                     std::uint32_t unused2, IMimeContainer** out) = 0;
  virtual oxu::result_t Reserved4() = 0;
};

}  // namespace mime
