// The forms that trees of records can have, each with the place that its content is kept in.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include <gtest/gtest.h>
#include <oxu/runtime/text/text_convert.h>

#include "../storage_calls.h"
#include "oxu/runtime/io/buffer_io.h"
#include "oxu/serialization/json_storage/json_storage_factory.h"
#include "oxu/serialization/registry_storage/registry_storage_factory.h"
#include "oxu/serialization/storage_serializer/free_storage_adapter.h"
#include "oxu/serialization/xml_storage/xml_storage_factory.h"

// Stands for a place that lasts longer than the storages opened on it: each Open gives a new root,
// which reads what was flushed to the place before.
class Form {
 public:
  virtual ~Form() = default;
  virtual Storage Open() = 0;
  // For a record that replaces another one.
  virtual Storage OpenToStore() { return Open(); }
};

class XmlForm : public Form {
 public:
  explicit XmlForm(oxu::IServiceLocator* locator, const char* text = "")
      : factory_(oxu::MakeObject<oxu::XmlStorageFactory>(locator)) {
    SetText(text);
  }
  Storage Open() override {
    Storage root;
    // The storage gets the address of text_ and a flush writes there, so the form has to outlive
    // the storages that it opens.
    EXPECT_EQ(factory_->CreateFromWideString(&text_, false, root.Ref()), oxu::sOk);
    return root;
  }
  std::string text() const { return oxu::text::ToUtf8(text_).c_str(); }

 protected:
  void SetText(const char* text) { text_ = oxu::text::ToWide(text); }

 private:
  oxu::wstring_t text_;
  const oxu::ObjectPtr<oxu::XmlStorageFactory> factory_;
};

class FreeForm : public XmlForm {
 public:
  explicit FreeForm(oxu::IServiceLocator* locator, const char* text = "")
      : XmlForm(locator, text),
        factory_(oxu::MakeObject<oxu::FreeStorageAdapterFactory>(locator)) {}
  Storage Open() override {
    Storage root;
    EXPECT_EQ(factory_->CreateAdapter(XmlForm::Open().get(), root.Ref()), oxu::sOk);
    return root;
  }
  // Values that are set again would be added to the old ones.
  Storage OpenToStore() override {
    // An empty text opens as a new document, with nothing left of the record before.
    SetText("");
    return Open();
  }

 private:
  const oxu::ObjectPtr<oxu::FreeStorageAdapterFactory> factory_;
};

class JsonForm : public Form {
 public:
  explicit JsonForm(oxu::IServiceLocator* locator, std::string_view text = "{}")
      : bytes_(text.begin(), text.end()),
        factory_(oxu::MakeObject<oxu::JsonStorageFactory>(locator)) {}
  Storage Open() override {
    // Gives text without spaces or line breaks, so that tests can compare it as a whole.
    constexpr oxu::JsonStorageSettings kCompact{.layout = -1, .indent = -1};
    // The stream works on bytes_, which text() reads. Setting it up again lets each Open start
    // from the bytes as they are now.
    stream_->Init(bytes_);
    Storage root;
    EXPECT_EQ(factory_->OpenJsonStorage(stream_.get(), false, &kCompact, root.Ref()), oxu::sOk);
    return root;
  }
  std::string text() const { return {bytes_.begin(), bytes_.end()}; }

 private:
  oxu::vector_t<std::uint8_t> bytes_;
  const oxu::ObjectPtr<oxu::BufferIO> stream_ = oxu::MakeObject<oxu::BufferIO>();
  const oxu::ObjectPtr<oxu::JsonStorageFactory> factory_;
};

// Keeps its content in the registry of the current user, which outlasts the process, so the
// destructor has to remove it. The path is fixed: two of these forms alive at once would share
// their content, and the first to go would take it from the other.
class RegistryForm : public Form {
 public:
  explicit RegistryForm(oxu::IServiceLocator* locator)
      : factory_(oxu::MakeObject<oxu::RegistryStorageFactory>(locator)) {}
  ~RegistryForm() override { EXPECT_EQ(Open("hkcu")->RemoveNode("Records"), oxu::sOk); }
  Storage Open() override { return Open("hkcu\\Records"); }

 private:
  Storage Open(const char* path) {
    Storage root;
    EXPECT_EQ(factory_->OpenRegistryStorage(path, root.Ref(), true), oxu::sOk);
    return root;
  }

  const oxu::ObjectPtr<oxu::RegistryStorageFactory> factory_;
};

// Returns the base type for each form, so that kForms can hold plain function pointers of one
// signature.
template <class T>
std::unique_ptr<Form> MakeForm(oxu::IServiceLocator* locator) {
  return std::make_unique<T>(locator);
}
// Tests loop over this table, make a new place from each entry and put its name into their failure
// messages.
inline constexpr struct {
  const char* name;
  std::unique_ptr<Form> (*make)(oxu::IServiceLocator*);
} kForms[] = {{"XML", MakeForm<XmlForm>},
              {"XML without values", MakeForm<FreeForm>},
              {"JSON", MakeForm<JsonForm>},
              {"registry", MakeForm<RegistryForm>}};
