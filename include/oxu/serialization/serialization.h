// Storing described records (oxu/runtime/value/record.h) as bytes, and what all serializers have in
// common: the caller's transformators and the details of errors.
//
//   const auto serializer = host.Get<IBinarySerializer>();
//   std::uint8_t* bytes = nullptr;
//   std::uint32_t size = 0;
//   serializer->SerializeToBuffer(anyptr_view_t(record), allocator, &bytes, &size, 0);
//
// The bytes name neither fields nor types: they follow the order of the fields in the descriptor.
// A record that has gained fields at its end since, or lost some, can still be read.
//
// All operations may be used by several threads at once.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/descriptor.h>
#include <oxu/runtime/value/metainfo.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/type_program.h>
#include <oxu/runtime/value/vector.h>
#include <oxu/serialization/storage.h>

namespace oxu {

// Use the IMetaInfoProvider of the locator for records whose descriptor they are not given.
inline constexpr FactoryClass CLSID_BinarySerializer{0x7BBEDF0D};
inline constexpr FactoryClass CLSID_BinarySerializerFactory{0xA5FD79B7};
inline constexpr FactoryClass CLSID_BinarySerializerFactory2{0x4F75655B};
inline constexpr FactoryClass CLSID_TypeProgramSerializerFactory{0x387255CD};

// The caller's way to encrypt fields of specific data, such as credentials, in what is stored.
// sOk: `out` takes the place of the bytes. sFalse: the bytes stay as they are.
struct ISpecificDataTransformator : Interface<IObject::Id> {
  virtual result_t Store(const FieldEntry* field, byte_range_t bytes,
                         vector_t<std::uint8_t>* out) = 0;
  virtual result_t Restore(const FieldEntry* field, byte_range_t bytes,
                           vector_t<std::uint8_t>* out) = 0;
};

// Offered by a data transformator that can also turn the interfaces of a record into bytes. The
// context belongs to the serializer; it is null for those that store bytes and trees.
struct IInterfaceTransformator : Interface<0x3FC3AB80> {
  virtual result_t Store(const FieldEntry* field, void* context, IObject* object,
                         vector_t<std::uint8_t>* out) = 0;
  // `object` receives a reference.
  virtual result_t Restore(const FieldEntry* field, void* context, byte_range_t bytes,
                           IObject** object) = 0;
};

// Where a serializer was when it failed.
struct SerializationErrorLocation {
  string_t class_name;
  string_t field_name;
  bool is_plain_field = false;  // neither a record, a vector nor an optional
  std::int32_t index = -1;      // of the element, when the field is a vector
  StructureDescriptor descriptor{};
  FieldEntry field;
};

// One entry of a list that leads from the innermost failing field to the outermost. The extra
// is the storage node of the record, or the offset in the bytes where the operation ended.
template <class ExtraType, iid_t InterfaceId>
struct IErrorLocation : Interface<InterfaceId> {
  using Extra = ExtraType;

  virtual result_t GetExtra(Extra* extra) = 0;
  virtual result_t GetLocation(SerializationErrorLocation* location) = 0;
  // sFalse, with a null `*next`, at the end of the list.
  virtual result_t GetNext(IErrorLocation** next) = 0;
};
using IStorageErrorLocation = IErrorLocation<IStorage*, 0xFEC74DE4>;
using IBinaryErrorLocation = IErrorLocation<std::uint64_t, 0x8A6B996D>;

// The details of an error: the first entry of the list, which also has one of the interfaces above.
struct IErrorDescription : Interface<0x04850B50> {
  virtual result_t GetResult(result_t* result) = 0;
  // "Settings::proxy -> ProxySettings::proxyPort: Value not found"
  virtual result_t GetErrorDescription(wstring_t* text) = 0;
};

// What was written with flags that change its form must be read with the same ones.
enum BinaryFlags : std::uint32_t {
  // Records are stored without their sizes. They must be read with the descriptors that they were
  // written with, and the reader stops right behind the last field.
  eBinaryNoRecordSizes = 0x00000008,
  eBinaryNoHeader = 0x00000010,
  // A buffer that is too small is answered with eBufferTooSmall and the size that it takes.
  eBinaryMeasureOnly = 0x00000100,
  // A field that cannot be restored ends the operation instead of being left out.
  eBinaryStrictRestore = 0x00010000,
  // Records begin with the place of their end instead of their size.
  eBinaryAbsoluteRecordEnds = 0x00100000,
  // Terminated texts, and another header, which readers don't take: it is the caller's to skip.
  eBinaryStreamFormat = 0x00200000,
};

struct BinaryOptions {
  std::uint32_t flags = 0;
  std::uint32_t version = 0;  // of the form, as the header said when something was read
};

struct IBinarySerializer : Interface<0x239FC1DB> {
  // `*data` may be a block of the caller with room for `*size` bytes, or null. When it does not
  // suffice, the bytes come in a new block of `allocator`, which the caller then owns. Without an
  // allocator the answer is eBufferTooSmall.
  virtual result_t SerializeToBuffer(const AnyRecordPointer& value, IAllocator* allocator,
                                     std::uint8_t** data, std::uint32_t* size,
                                     std::uint32_t flags) = 0;
  virtual result_t SerializeObjectToBuffer(const void* object,
                                           const StructureDescriptor* descriptor,
                                           IAllocator* allocator, std::uint8_t** data,
                                           std::uint32_t* size) = 0;

  // Restores into the record that `value` holds, or else makes one: of the type that its descriptor
  // or, without one, the bytes name. `consumed` is the whole range unless there are no record
  // sizes.
  virtual result_t DeserializeFromBuffer(byte_range_t bytes, anyptr_t* value,
                                         std::uint32_t* consumed, std::uint32_t flags) = 0;
  // The same. A new record is in memory of the serializer's allocator.
  virtual result_t DeserializeObjectFromBuffer(const std::uint8_t* data, std::uint32_t size,
                                               void** object,
                                               const StructureDescriptor* descriptor) = 0;
};

// Answers the details of errors in `errors`, which may be null.
struct IBinarySerializerEx : Interface<0x08C25A9C> {
  // `range` is empty or a block of the caller, and then what was written.
  virtual result_t SerializeToRange(const AnyRecordPointer& value, IAllocator* allocator,
                                    const BinaryOptions& options, ByteRange* range,
                                    IErrorDescription** errors) = 0;
  virtual result_t GetSerializedSize(const AnyRecordPointer& value, const BinaryOptions& options,
                                     std::uint32_t* size, IErrorDescription** errors) = 0;
  // `range` ends where reading ended.
  virtual result_t DeserializeFromRange(anyptr_t* value, BinaryOptions* options,
                                        byte_range_t* range, IErrorDescription** errors) = 0;
};

// Bytes that need not lie in one piece.
struct IDataStream : Interface<IObject::Id> {
  // Shortens the range to what was read.
  virtual result_t Read(ByteRange* range) = 0;
  // Up to `size` bytes in place, of which the position moves past the first or stays; fewer than
  // asked where a piece ends.
  virtual result_t ReadReference(std::uint64_t size, byte_range_t* bytes) = 0;
  virtual result_t GetChunk(std::uint64_t size, byte_range_t* bytes) = 0;
  virtual result_t Write(byte_range_t bytes) = 0;
  // The stream may keep a reference to the bytes instead of a copy.
  virtual result_t WriteReference(byte_range_t bytes) = 0;
  virtual result_t WriteVector(vector_t<std::uint8_t>* bytes) = 0;
  // From the beginning or from the position.
  virtual result_t Seek(SeekOrigin origin, std::int64_t offset) = 0;
  virtual result_t GetPosition(std::uint64_t* position) = 0;
  virtual result_t GetSize(std::uint64_t* size) = 0;
};

struct IDataStreamStorage : Interface<IObject::Id> {
  // Negative when it does not have the stream.
  virtual result_t HasStream(std::uint32_t id) = 0;
  virtual result_t GetStream(std::uint32_t id, IDataStream** stream) = 0;
};

namespace detail {

struct IBinarySerializer4 : Interface<0xDF1379A5> {
  // The stream that is written and read, from its position on.
  static constexpr std::uint32_t BinarySerializerDataStream = 0xB7AD6385;

  // Nothing is written unless the whole record could be stored.
  virtual result_t SerializeToStorage(const AnyRecordPointer& value, const BinaryOptions& options,
                                      IDataStreamStorage* storage, IErrorDescription** errors) = 0;
  virtual result_t DeserializeFromStorage(anyptr_t* value, BinaryOptions* options,
                                          IDataStreamStorage* storage,
                                          IErrorDescription** errors) = 0;
};

}  // namespace detail

// For callers in the module: failures are raised as oxu::exception with the code, the serid as
// "oxu.typeid" and the details of the error as message.
struct IBinarySerializerHelper : Interface<0x96A6CF3F> {
  virtual vector_t<std::uint8_t> SerializeToVector(const AnyRecordPointer& value,
                                                   std::uint32_t flags) = 0;
  virtual vector_t<std::uint8_t> SerializeByIdToVector(const void* object, serid_t serid,
                                                       std::uint32_t flags) = 0;
  virtual void DeserializeFromRangeOrThrow(byte_range_t bytes, anyptr_t* value,
                                           std::uint32_t flags) = 0;
  virtual void DeserializeByIdFromRange(byte_range_t bytes, void* object, serid_t serid,
                                        std::uint32_t flags) = 0;
};

// Serializers find the descriptors of records through `provider`, which may be null, and then, when
// `use_registry` is set, through the registry of the locator. CLSID_BinarySerializerFactory.
struct IBinarySerializerFactory : Interface<0xED899BA4> {
  // `reserved` is 0 or 1.
  virtual result_t CreateBinarySerializer(IMetaInfoProvider* provider, std::uint32_t reserved,
                                          bool use_registry, IBinarySerializerEx** out) = 0;
};

// CLSID_BinarySerializerFactory2.
struct IBinarySerializerFactory2 : Interface<0xCB835067> {
  virtual result_t CreateBinarySerializerWithTransformator(
      ISpecificDataTransformator* transformator, IBinarySerializer** out) = 0;
  virtual result_t CreateBinarySerializerEx(IMetaInfoProvider* provider, std::uint32_t reserved,
                                            bool use_registry,
                                            ISpecificDataTransformator* transformator,
                                            IBinarySerializerEx** out) = 0;
};

// Finds the node of a type that an any_t names by its code.
struct ITypeResolver : Interface<IObject::Id> {
  virtual result_t Reserved() { return eNotImplemented; }  // never called
  virtual bool Resolve(std::uint32_t type_code, types::MetaTypeNode* node) = 0;
};

// Streams of values that a type program describes.
struct ITypeProgramSerializer : Interface<0x7FC56A0A> {
  virtual result_t SerializeValue(const types::MetaTypeNode& node, const void* value,
                                  IIO* stream) = 0;
  // Reads into an existing value. What it points or refers to must be there already, for nobody
  // would own what is made for it: eNotSupported. After a failure the value is whole, but partly
  // the old one and partly the new one.
  virtual result_t DeserializeValue(IIO* stream, const types::MetaTypeNode& node, void* value) = 0;
};

// CLSID_TypeProgramSerializerFactory.
struct ITypeProgramSerializerFactory : Interface<0xBC8460F1> {
  // The resolver may be null. The option changes nothing.
  virtual result_t CreateTypeProgramSerializer(std::uint32_t option, ITypeResolver* resolver,
                                               ITypeProgramSerializer** out) = 0;
};

}  // namespace oxu
