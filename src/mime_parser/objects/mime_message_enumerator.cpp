/*
 * Walks over a list of parts that is fixed when the enumerator is created. The cursor starts
 * before the first part, so MoveNext must succeed once before any operation on the current part;
 * until then these answer eInvalidState. Reading, properties and deletion are handed on to the
 * part itself, and a part that is a container gives an enumerator of its own.
 */
#include "mime_parser/objects/mime_message_enumerator.h"

#include "mime_parser/objects/property_access.h"
#include "oxu/runtime/object/object.h"

namespace mime {
namespace {

class MimeMessageEnumerator
    : public oxu::Implements<IMimePartEnumerator, MimeProperties, oxu::IDeletableIO> {
 public:
  MimeMessageEnumerator(ObjectPtr<oxu::ITracer> tracer, MimeObjects elements)
      : tracer_(std::move(tracer)), elements_(std::move(elements)) {}

  result_t Reset() override {
    next_ = 0;
    return oxu::sOk;
  }

  result_t MoveNext() override {
    // At the end the cursor stays on the last part: with two parts next_ runs 0, 1, 2 and remains
    // 2. An empty list ends at once, still without a current part.
    if (next_ == elements_.size()) return oxu::sFalse;
    ++next_;
    return oxu::sOk;
  }

  result_t GetCurrent(IRandomAccessIO** out) override {
    if (!current()) return oxu::eInvalidState;
    return current()->QueryInterface(IRandomAccessIO::Id, reinterpret_cast<void**>(out));
  }

  result_t EnumerateCurrent(IMimePartEnumerator** out) override {
    if (!current()) return oxu::eInvalidState;
    ObjectPtr<IMimeContainer> container;
    if (oxu::Failed(oxu::QueryInterface(current(), container))) return oxu::eNotSupported;
    return container->EnumerateParts(0, out);
  }

  result_t GetProperty(std::uint32_t id, oxu::variant_t* value) override {
    if (!current()) return oxu::eInvalidState;
    return PropertyAccess(tracer_, "MimeMessageEnumerator").get(id, [&] {
      return oxu::QueryInterfaceOrThrow<oxu::IIOProperties>(current())->GetProperty(id, value);
    });
  }

  result_t Delete() override {
    if (!current()) return oxu::eInvalidState;
    // The element stays in the list, so the positions of the others don't shift during a walk.
    current()->Delete();
    return oxu::sOk;
  }

 private:
  // next_ counts from one, with 0 for the place before the first part: 1 stands for elements_[0].
  IMimeObject* current() const { return next_ == 0 ? nullptr : elements_[next_ - 1].get(); }

  const ObjectPtr<oxu::ITracer> tracer_;
  const MimeObjects elements_;
  std::size_t next_ = 0;
};

}  // namespace

ObjectPtr<IMimePartEnumerator> CreateMimeMessageEnumerator(ObjectPtr<oxu::ITracer> tracer,
                                                           MimeObjects elements) {
  return oxu::Object<MimeMessageEnumerator>::New(std::move(tracer), std::move(elements));
}

}  // namespace mime
