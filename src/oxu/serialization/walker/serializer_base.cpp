/*
 * Finds descriptors by serid, and the key field of a record by its descriptor. The constructor
 * settles which sources there are, and the search for a key asks the same sources when it has to
 * go into a record held in place.
 */
#include "oxu/serialization/walker/serializer_base.h"

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

SerializerBase::SerializerBase(IServiceLocator* locator, IMetaInfoProvider* provider,
                               bool use_registry, ISpecificDataTransformator* transformator)
    : ObjectBase(locator), provider_(provider), data_transformator_(transformator) {
  if (use_registry && Failed(GetInterface(locator, registry_))) registry_ = nullptr;
  if (transformator && Failed(QueryInterface(transformator, interface_transformator_))) {
    interface_transformator_ = nullptr;
  }
}

const StructureDescriptor* SerializerBase::GetMetaInfo(serid_t serid) const {
  for (IMetaInfoProvider* source : {provider_.get(), registry_.get()}) {
    const StructureDescriptor* descriptor = nullptr;
    // A source that succeeds but gives null counts as not knowing the serid, so the next one is
    // asked.
    if (source && Succeeded(source->GetMetaInfo(serid, &descriptor)) && descriptor) {
      return descriptor;
    }
  }
  Trace(tracer(), kTraceWarning)
      << "SerializerBase::GetMetaInfo: result is oxu::eMetaInfoNotFound for object id - " << serid;
  return nullptr;
}

const FieldEntry* SerializerBase::FindKeyField(const StructureDescriptor& descriptor,
                                               std::uint32_t* offset) const {
  const FieldEntry* inline_record = nullptr;
  for (const FieldEntry* field = descriptor.fields; !field->IsEnd(); ++field) {
    if (field->EffectiveFlags() & kFieldIsKey) {
      if (offset) *offset = field->offset;
      return field;
    }
    if (field->Kind() == ValueKind::InlineRecord) inline_record = field;
  }
  // Reached only when none of the record's own fields is a key, so such a key wins even when it
  // comes after the inline record.
  if (!inline_record) return nullptr;
  const FieldExtension* const extension = inline_record->extension();
  const StructureDescriptor* const record =
      extension && extension->record ? *extension->record : GetMetaInfo(inline_record->type);
  const FieldEntry* const key = record ? FindKeyField(*record, offset) : nullptr;
  // The recursion gives the offset within the inner record: a key at 4 in a record at 16 ends up
  // at 20.
  if (key && offset) *offset += inline_record->offset;
  return key;
}

}  // namespace oxu
