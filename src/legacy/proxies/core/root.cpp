#include "legacy/proxies/core/root.h"

#include <atomic>
#include <limits>
#include <memory>
#include <string>

#include <oxu/legacy/object_proxy.h>

namespace oxu::vl_oxu {
namespace {

constexpr std::uint32_t kNameImportFlags = 0x10000;

constinit std::atomic<varnel::cRoot*> cached_root{nullptr};
constinit std::atomic<varnel::tCopyText> cached_copy_text{nullptr};  // of that root

// Text on the root's heap.
class RootText {
 public:
  explicit RootText(varnel::cRoot& root) : root_(root) {}
  RootText(const RootText&) = delete;
  ~RootText() {
    if (buffer_.data) root_.heapFree(buffer_.data);
  }

  result_t Assign(std::u16string_view text) {
    const std::size_t size = text.size() * sizeof(char16_t);
    if (size > std::numeric_limits<std::uint32_t>::max()) return eInvalidSize;
    varnel::tCopyText copy = cached_copy_text.load();
    if (!copy) {
      void (*function)() = nullptr;
      const varnel::tERROR error =
          root_.ResolveImportFunc(&function, varnel::PID_STRING, varnel::FID_COPY_TEXT);
      if (Failed(error)) return VarnelErrorToOxuResult(error);
      if (!function) return eNotFound;
      cached_copy_text = copy = reinterpret_cast<varnel::tCopyText>(function);
    }
    return VarnelErrorToOxuResult(
        copy(&buffer_, text.data(), static_cast<std::uint32_t>(size), varnel::cCP_UNICODE));
  }

  result_t CopyTo(varnel::cString& string) const {
    return VarnelErrorToOxuResult(string.ImportFromBuff(
        buffer_.data, buffer_.length * sizeof(char16_t), varnel::cCP_UNICODE, kNameImportFlags));
  }

 private:
  varnel::cRoot& root_;
  varnel::tTextBuffer buffer_;
};

}  // namespace

varnel::cRoot* CachedRoot() { return cached_root.load(); }

result_t RefreshRoot(IServiceLocator* locator) {
  ObjectPtr<IGRootProvider> provider;
  if (const result_t result = GetInterface(locator, provider); Failed(result)) return result;
  varnel::cRoot* root = nullptr;
  if (const result_t result = provider->GetGRoot(&root); Failed(result)) return result;
  if (cached_root.exchange(root) != root) cached_copy_text = nullptr;
  return sOk;
}

result_t MakeName(const char16_t* text, VarnelObjectHolder<varnel::cString>* name) {
  if (!text) return sOk;
  varnel::cRoot* const root = CachedRoot();
  if (!root) return eNotInitialized;
  RootText copy(*root);
  result_t result = copy.Assign(text);
  if (Succeeded(result)) result = CreateChild(root, varnel::IID_STRING, varnel::PID_STRING, name);
  if (Succeeded(result)) result = Start(*name->get());
  if (Succeeded(result)) result = copy.CopyTo(*name->get());
  return result;
}

}  // namespace oxu::vl_oxu

namespace oxu::proxy {

result_t CreateOxuProxy(IServiceLocator* locator, vl_oxu::VarnelObjectHolder<varnel::cIO>& io,
                        IIO** out) {
  ObjectPtr<IVarnelProxyService> service;
  result_t result = GetInterface(locator, service);
  if (Failed(result)) return result;
  result = service->CreateProxy(IIO::Id, io.get(), 0, reinterpret_cast<void**>(out));
  if (Succeeded(result)) (void)io.relinquish();
  return result;
}

}  // namespace oxu::proxy
