/*
 * Stores sample records with StorageSerializer and restores them from each kind of storage that it
 * is tested with. A Form owns the content, or names its place, and opens storages on it, so that a
 * record can be written through one storage and read through another. The table of forms lets one
 * test run over all of them. The fixture makes the serializer and wraps its calls for records of
 * any type.
 */
#include "oxu/storage_serializer/storage_serializer.h"

#include <memory>
#include <string>

#include <gtest/gtest.h>
#include <oxu/text_convert.h>

#include "host/service_locator.h"
#include "oxu/io/buffer_io.h"
#include "oxu/json_storage/json_storage_factory.h"
#include "oxu/registry_storage/registry_storage_factory.h"
#include "oxu/storage_serializer/free_storage_adapter.h"
#include "oxu/xml_storage/xml_storage_factory.h"
#include "serialization/sample_record.h"
#include "storage_calls.h"

namespace oxu {
namespace {

// A storage with the place that its content is kept in.
class Form {
 public:
  virtual ~Form() = default;
  virtual Storage Open() = 0;
  // By default the new record is written over the content of the previous one. A form overrides
  // this if the old content has to go first.
  virtual Storage OpenToStore() { return Open(); }
  virtual std::string text() const { return ""; }
};

class XmlForm : public Form {
 public:
  explicit XmlForm(IServiceLocator* locator, const char* text = "")
      : text_(text::ToWide(text)), factory_(MakeObject<XmlStorageFactory>(locator)) {}
  Storage Open() override {
    Storage root;
    // The storage works on text_ itself through the pointer. That is how the content reaches the
    // next Open and text().
    EXPECT_EQ(factory_->CreateFromWideString(&text_, false, root.Ref()), sOk);
    return root;
  }
  std::string text() const override { return text::ToUtf8(text_).c_str(); }

 protected:
  // For derived forms that must start from an empty document, since text_ is private.
  void Clear() { text_ = u""; }

 private:
  wstring_t text_;
  const ObjectPtr<XmlStorageFactory> factory_;
};

// The same XML text, seen through the adapter. Both classes have a factory_ of their own: the base
// makes the XML storage and this one wraps it.
class FreeForm : public XmlForm {
 public:
  explicit FreeForm(IServiceLocator* locator)
      : XmlForm(locator), factory_(MakeObject<FreeStorageAdapterFactory>(locator)) {}
  Storage Open() override {
    Storage root;
    // The qualified call reaches the XML storage. A plain Open() would call this override again
    // without end.
    EXPECT_EQ(factory_->CreateAdapter(XmlForm::Open().get(), root.Ref()), sOk);
    return root;
  }
  // Values that are set again would be added to the old ones.
  Storage OpenToStore() override {
    Clear();
    return Open();
  }

 private:
  const ObjectPtr<FreeStorageAdapterFactory> factory_;
};

// The text starts as "{}", so that the first Open already finds a JSON object.
class JsonForm : public Form {
 public:
  explicit JsonForm(IServiceLocator* locator, std::string_view text = "{}")
      : bytes_(text.begin(), text.end()), factory_(MakeObject<JsonStorageFactory>(locator)) {}
  Storage Open() override {
    // The one stream is set to the bytes again for each storage, so an earlier storage should be
    // released before the next Open.
    stream_->Init(bytes_);
    Storage root;
    constexpr JsonStorageSettings kCompact{.layout = -1, .indent = -1};
    EXPECT_EQ(factory_->OpenJsonStorage(stream_.get(), false, &kCompact, root.Ref()), sOk);
    return root;
  }
  std::string text() const override { return {bytes_.begin(), bytes_.end()}; }

 private:
  vector_t<std::uint8_t> bytes_;
  const ObjectPtr<BufferIO> stream_ = MakeObject<BufferIO>();
  const ObjectPtr<JsonStorageFactory> factory_;
};

// The content lives in the registry and not in this object, so text() stays empty and the
// destructor has to clean up.
class RegistryForm : public Form {
 public:
  explicit RegistryForm(IServiceLocator* locator)
      : factory_(MakeObject<RegistryStorageFactory>(locator)) {}
  ~RegistryForm() override {
    Storage root;
    // A node is removed through its parent, so this opens "hkcu" and not the record's own key.
    // Without the removal the next RegistryForm would begin with the values of this one.
    EXPECT_EQ(factory_->OpenRegistryStorage("hkcu", root.Ref(), true), sOk);
    EXPECT_EQ(root->RemoveNode("Record"), sOk);
  }
  Storage Open() override {
    Storage root;
    EXPECT_EQ(factory_->OpenRegistryStorage("hkcu\\Record", root.Ref(), true), sOk);
    return root;
  }

 private:
  const ObjectPtr<RegistryStorageFactory> factory_;
};

// Gives the constructors one signature, so that the table can hold plain function pointers. The
// texts get their default values.
template <class T>
std::unique_ptr<Form> Make(IServiceLocator* locator) {
  return std::make_unique<T>(locator);
}

const struct {
  const char* name;
  std::unique_ptr<Form> (*make)(IServiceLocator*);
} kForms[] = {{"XML", Make<XmlForm>},
              {"JSON", Make<JsonForm>},
              {"registry", Make<RegistryForm>},
              {"free XML", Make<FreeForm>}};

class StorageSerializerTest : public testing::Test {
 protected:
  StorageSerializerTest() {
    // The provider is registered before the serializer is made from the same locator.
    services_.locator->Set<IMetaInfoProvider>(MakeObject<sample::Types>());
    serializer_ = Object<StorageSerializer>::New(services_.locator.get());
  }

  template <class T>
  result_t Store(const T& record, const Storage& node, std::uint32_t options = 0) {
    // The view is made from a non-const reference, so const is cast away for storing.
    return serializer_->SerializeEx(anyptr_view_t(const_cast<T&>(record)), node.get(), options,
                                    nullptr);
  }
  template <class T>
  result_t Restore(T& record, const Storage& node, std::uint32_t options = 0,
                   IErrorDescription** errors = nullptr) {
    anyptr_t value;
    // The value refers to the caller's record, so it is filled in place and whatever it held
    // before is there during the restore.
    value.Attach(&record, DescriptorOf<T>, nullptr);
    return serializer_->DeserializeEx(&value, node.get(), options, errors);
  }

  host::Services services_;
  ObjectPtr<StorageSerializer> serializer_;
};

// Four forms with two options each make eight passes over the sample cases.
TEST_F(StorageSerializerTest, RestoresWhatItStoredInEveryForm) {
  for (const auto& form : kForms) {
    for (const std::uint32_t options : {0, int{eStorageStrictRestore}}) {
      // One place and one restored record serve all cases of a pass. A value left over from the
      // case before shows up as a difference.
      const auto place = form.make(services_.locator.get());
      sample::Record restored;  // is restored over and over
      for (const sample::Case& state : sample::kCases) {
        SCOPED_TRACE(testing::Message() << form.name << ", " << state.name << ", " << options);
        sample::Record record = state.make();
        {
          const Storage root = place->OpenToStore();
          ASSERT_EQ(Store(record, root), sOk);
          // Flushed and then released at the end of the block, before the place is opened for
          // reading.
          root->Flush();
        }
        ObjectPtr<IErrorDescription> errors;
        const result_t result = Restore(restored, place->Open(), options, errors.Ref());
        wstring_t text;
        // The description is fetched before the assertion, so that a failure shows the reason
        // together with the stored text.
        if (errors) errors->GetErrorDescription(&text);
        ASSERT_EQ(result, sOk) << text::ToUtf8(text).c_str() << place->text();
        // Lists leave out records that are absent.
        record.parts.erase(std::remove_if(record.parts.begin(), record.parts.end(),
                                          [](const anyptr_t& part) { return !part; }),
                           record.parts.end());
        EXPECT_EQ(sample::FindDifferences(restored, record), "");
        // Set SHOW in the environment to see what each case looks like when stored.
        if (getenv("SHOW")) std::printf("%s\n", place->text().c_str());
      }
    }
  }
}

}  // namespace
}  // namespace oxu
