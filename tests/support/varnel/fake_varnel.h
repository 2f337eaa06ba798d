// A stand-in for the older object framework: a root, and the system part of all objects.
//
//   const auto root = MakeObject<FakeRoot>();
//   root->AddPlugin(IID_IO, PID_NATIVE_FIO, [] { return std::make_unique<MyIo>(); });
//   locator->Set(ObjectPtr<IGRootProvider>(root));
//
// A plug-in's class derives from FakeObject<its interface>. One thread at a time makes and closes
// objects.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <string>

#include <oxu/legacy/varnel.h>
#include <oxu/runtime/implements.h>

namespace oxu::varnel {

// An object's place in the tree, and its properties.
class FakeNode {
 public:
  using Maker = std::function<std::unique_ptr<FakeNode>()>;

  virtual ~FakeNode() = default;
  virtual cObject* object() = 0;

  std::list<std::unique_ptr<FakeNode>> children;
  std::map<tPROPID, std::string> properties;
  bool started = false;

  // A child that needs no plug-in.
  template <class Node>
  Node* AddChild(std::unique_ptr<Node> child) {
    Node* const node = child.get();
    node->FakeNode::parent_ = this;
    children.push_back(std::move(child));
    return node;
  }
  FakeNode* parent() const { return parent_; }

 protected:
  // Makers are those of the root.
  tERROR CreateChild(cObject** child, tIID iid, tPID pid);
  tERROR FindChild(cObject** child, tIID iid, tPID pid);
  tERROR Close();
  tERROR ReadProperty(tPROPID id, void* buffer, std::uint32_t size, std::uint32_t* length) const;

  std::map<std::pair<tIID, tPID>, Maker> makers_;

 private:
  FakeNode* parent_ = nullptr;
  std::pair<tIID, tPID> kind_;
};

// Answers as the framework's readers do: the length alone when there is no buffer.
tERROR CopyOut(const std::string& value, void* buffer, std::uint32_t size, std::uint32_t* length);

template <class Interface>
class FakeObject : public Interface, public FakeNode {
 public:
  cObject* object() override { return this; }

  tERROR sysCreateObject(cObject** child, tIID iid, tPID pid, std::uint32_t) override {
    return CreateChild(child, iid, pid);
  }
  tERROR sysCreateObjectDone() override {
    return std::exchange(started, true) ? errALREADY_DONE : errOK;
  }
  tERROR sysCloseObject() override { return Close(); }
  tERROR sysGetChildObject(cObject** child, tIID iid, tPID pid) override {
    return FindChild(child, iid, pid);
  }

  tERROR propGet(tPROPID id, void* buffer, std::uint32_t size, std::uint32_t* length) override {
    return ReadProperty(id, buffer, size, length);
  }
  tERROR propSet(tPROPID id, const void* value, std::uint32_t size) override {
    properties[id].assign(static_cast<const char*>(value), size);
    return errOK;
  }
  // Texts are UTF-16, and are read with a terminator.
  tERROR propGetStr(tPROPID id, void* buffer, std::uint32_t size, std::uint32_t* length,
                    std::uint32_t) override {
    return propGet(id, buffer, size, length);
  }
  tERROR propSetStr(tPROPID id, const void* text, std::uint32_t size, std::uint32_t) override {
    const tERROR error = propSet(id, text, size);
    if (error == errOK && size != 0) properties[id].append(sizeof(char16_t), '\0');
    return error;
  }
  bool propGetBool(tPROPID id) override { return Read<bool>(id); }
  tERROR propSetBool(tPROPID id, bool value) override { return Write(id, value); }
  std::uint8_t propGetByte(tPROPID id) override { return Read<std::uint8_t>(id); }
  tERROR propSetByte(tPROPID id, std::uint8_t value) override { return Write(id, value); }
  std::uint32_t propGetDWord(tPROPID id) override { return Read<std::uint32_t>(id); }
  tERROR propSetDWord(tPROPID id, std::uint32_t value) override { return Write(id, value); }
  void* propGetPtr(tPROPID id) override { return Read<void*>(id); }
  tERROR propSetPtr(tPROPID id, void* value) override { return Write(id, value); }

 private:
  template <class T>
  T Read(tPROPID id) {
    T value{};
    propGet(id, &value, sizeof value, nullptr);
    return value;
  }
  template <class T>
  tERROR Write(tPROPID id, T value) {
    return propSet(id, &value, sizeof value);
  }
};

// Also its own provider. It has no plug-ins at first.
class FakeRoot : public FakeObject<cRoot>, public Implements<IGRootProvider> {
 public:
  void AddPlugin(tIID iid, tPID pid, Maker maker) { makers_[{iid, pid}] = std::move(maker); }

  result_t GetGRoot(cRoot** root) override;
  tERROR ResolveImportFunc(void (**function)(), tPID pid, std::uint32_t id) override;
  tERROR heapFree(void* block) override;
};

}  // namespace oxu::varnel
