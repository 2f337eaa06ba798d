/*
 * Writes a changed mail to a temporary first and then puts that text in place of the source, so a
 * failed Write leaves the source as it was.
 */
#include "mime_parser/objects/rebuild.h"

#include "mime_parser/streams/content.h"
#include "oxu/runtime/trace/boundary.h"

namespace mime {

result_t Rebuild(const TreeContext& context, const char* className, IMimeObject& root,
                 IRandomAccessIO& source) {
  return oxu::Guarded(context.tracer, nullptr, [&] {
    oxu::Trace(context.tracer, oxu::kTraceInfo) << className << ": Rebuilding message";
    const ObjectPtr<IRandomAccessIO> draft = CreateTemporary(*context.temporaries);
    CheckResult(root.Write(draft.get()));
    const Slice text = Slice::Whole(draft);
    ReplaceContent(source, text, *context.temporaries);

    ObjectPtr<IMimeObject> part;
    // Only a source that is itself a mail object can be deleted; any other is just left empty.
    if (text.size == 0 && oxu::Succeeded(oxu::QueryInterface(&source, part))) part->Delete();
  });
}

}  // namespace mime
