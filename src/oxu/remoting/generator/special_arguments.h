// The kinds of argument that are more than a value: objects, lent memory, records of any type.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/range.h>

#include "oxu/remoting/calls/method_arguments.h"

namespace oxu::remoting {

// An object that leaves this side, or one that arrives, as its handle.
class SentObject : public Argument {
 public:
  result_t Marshal(MarshalContext& context) override;

 protected:
  SentObject(iid_t id, IObject* object);

  IObject* object_;

 private:
  const iid_t id_;
  std::uint64_t handle_ = 0;
};

class ReceivedObject : public Argument {
 public:
  explicit ReceivedObject(iid_t id);
  result_t Demarshal(MarshalContext& context) override;

  ObjectPtr<IObject> object;

 private:
  const iid_t id_;
  std::uint64_t handle_ = 0;
};

template <Identified I>
struct ObjectInput {
  struct Proxy : SentObject {
    Proxy(I* object) : SentObject(I::Id, object) {}
    result_t Marshal(MarshalContext& context) override {
      context.SetNull(!object_);
      return SentObject::Marshal(context);
    }
  };

  struct Stub : ReceivedObject {
    Stub() : ReceivedObject(I::Id) {}
    I* value() const { return static_cast<I*>(object.get()); }
  };
};

template <Identified I>
struct ObjectOutput {
  class Proxy : public ReceivedObject {
   public:
    Proxy(I** out) : ReceivedObject(I::Id), out_(out) {}
    result_t Marshal(MarshalContext& context) override {
      context.SetNull(!out_);
      return sOk;
    }
    // Only when the whole reply was good.
    void Commit() {
      if (out_) *out_ = static_cast<I*>(object.relinquish());
    }

   private:
    I** const out_;
  };

  class Stub : public SentObject {
   public:
    Stub() : SentObject(I::Id, nullptr) {}
    result_t Demarshal(MarshalContext& context) override {
      is_wanted_ = !context.IsNull();
      return sOk;
    }
    I** value() { return is_wanted_ ? made_.Ref() : nullptr; }
    result_t Marshal(MarshalContext& context) override {
      object_ = made_.get();
      return SentObject::Marshal(context);
    }

   private:
    ObjectPtr<I> made_;
    bool is_wanted_ = true;
  };
};

// Memory that the method fills and shortens: its size goes out, what was used comes back.
struct LentBuffer {
  class Proxy : public Argument {
   public:
    Proxy(ByteRange* range);
    result_t Marshal(MarshalContext& context) override;
    void Commit();

   private:
    ByteRange* const range_;
    byte_range_t room_;
    std::uint32_t capacity_ = 0;
  };

  class Stub : public Argument {
   public:
    Stub();
    result_t Demarshal(MarshalContext& context) override;
    ByteRange* value() { return &used_; }
    result_t Marshal(MarshalContext& context) override;

   private:
    std::uint32_t capacity_ = 0;
    ByteRange buffer_;
    ByteRange used_;
    byte_range_t bytes_;
  };
};

// Bytes that the method takes. The reply has no room to say that it took only some, so the call
// then fails.
struct SourceBuffer {
  class Proxy : public Argument {
   public:
    Proxy(ByteRange* range);
    result_t Marshal(MarshalContext& context) override;

   private:
    const bool is_null_;
    byte_range_t bytes_;
  };

  class Stub : public Argument {
   public:
    Stub();
    ByteRange* value();
    result_t Marshal(MarshalContext& context) override;

   private:
    byte_range_t bytes_;  // in the request
    ByteRange taken_;
  };
};

// A record that comes back. The method is given a default one of the type that the caller holds.
struct AnyRecordOutput {
  class Proxy : public Argument {
   public:
    Proxy(anyptr_t* out);
    result_t Marshal(MarshalContext& context) override;
    void Commit();

   private:
    anyptr_t* const out_;
    const serid_t serid_;
    anyptr_t record_;
  };

  class Stub : public Argument {
   public:
    Stub();
    result_t Demarshal(MarshalContext& context) override;
    anyptr_t* value() { return &record_; }

   private:
    serid_t serid_ = 0;
    anyptr_t record_;
  };
};

// A wide C text, as its units with the terminator. A null pointer has none.
struct TerminatedText {
  class Proxy : public Argument {
   public:
    Proxy(const char16_t* text);

   private:
    range_t<const char16_t*> units_;
  };

  class Stub : public Argument {
   public:
    Stub();
    result_t Demarshal(MarshalContext& context) override;
    const char16_t* value() const { return units_.empty() ? nullptr : units_.data(); }

   private:
    vector_t<char16_t> units_;
  };
};

}  // namespace oxu::remoting
