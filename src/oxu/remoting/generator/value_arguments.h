// The kinds of argument that carry a value.
//
// A kind has two Arguments. Its Proxy is made from what the caller passed; the value() of its Stub
// is what the target's method is given.
#pragma once

#include <type_traits>

#include "oxu/remoting/generator/wire_types.h"

namespace oxu::remoting {

// What the stub reads a T into.
template <class T>
struct Owning {
  using Type = T;
};
template <class Char>
struct Owning<basic_string_view_t<Char>> {
  using Type = basic_string_t<Char>;
};
template <class T>
struct Owning<range_t<const T*>> {
  using Type = vector_t<T>;
};

// An argument with a value of its own, which may travel either way.
template <class T>
class HeldArgument : public Argument {
 public:
  result_t Demarshal(MarshalContext&) override { return carrier_.CheckReceived(); }

 protected:
  T held_{};
  Carrier<T> carrier_;
};

// By value or by reference.
template <class T>
struct Input {
  class Proxy : public Argument {
   public:
    Proxy(const T& value) { sent = carrier_.Carry(value); }

   private:
    Carrier<T> carrier_;
  };

  struct Stub : HeldArgument<typename Owning<T>::Type> {
    Stub() { this->received = this->carrier_.Carry(this->held_); }
    const auto& value() const { return this->held_; }
  };
};

// A value that travels as the only field of a record.
template <class Record, class T>
struct InputInRecord {
  struct Proxy : HeldArgument<Record> {
    Proxy(const T& value) {
      this->held_ = Record{value};
      this->sent = this->carrier_.Carry(this->held_);
    }
  };

  struct Stub : Input<Record>::Stub {
    T value() const {
      const auto& [field] = this->held_;
      return field;
    }
  };
};

// Only a method that says it takes a null pointer is given one. Others get the default value.
template <class T, bool kMayBeNull>
struct InputPointer {
  class Proxy : public HeldArgument<T> {
   public:
    Proxy(const T* value) : is_null_(!value) {
      this->sent = this->carrier_.Carry(value ? *value : this->held_);
    }
    result_t Marshal(MarshalContext& context) override { return CheckNullInput(is_null_, context); }

   private:
    const bool is_null_;
  };

  class Stub : public Input<T>::Stub {
   public:
    result_t Demarshal(MarshalContext& context) override {
      is_null_ = kMayBeNull && context.IsNull();
      return HeldArgument<T>::Demarshal(context);
    }
    const T* value() const { return is_null_ ? nullptr : &this->held_; }

   private:
    bool is_null_ = false;
  };
};

// The method always has somewhere to put it, whatever the peer says: few expect a null pointer.
// What the caller's value held is replaced, also when the method fails.
template <class T, bool kIsInputToo = false>
struct Output {
  class Proxy : public HeldArgument<T> {
   public:
    Proxy(T* value) : is_wanted_(value) {
      this->received = this->carrier_.Carry(value ? *value : this->held_);
      if (kIsInputToo) this->sent = this->received;
    }
    result_t Marshal(MarshalContext& context) override {
      context.SetNull(!is_wanted_);
      return kIsInputToo ? CheckNullInput(!is_wanted_, context) : sOk;
    }

   protected:
    const bool is_wanted_;
  };

  struct Stub : HeldArgument<T> {
    Stub() {
      this->sent = this->carrier_.Carry(this->held_);
      if (kIsInputToo) this->received = this->sent;
    }
    T* value() { return &this->held_; }
  };
};

// An output that the method may be asked to do without: the request says whether it is wanted.
template <class T>
struct AnnouncedOutput {
  struct Proxy : Output<T>::Proxy {
    Proxy(T* value) : Output<T>::Proxy(value) { this->sent = WireValueOf(this->is_wanted_); }
  };

  class Stub : public Output<T>::Stub {
   public:
    Stub() { this->received = WireValueOf(is_wanted_); }
    result_t Marshal(MarshalContext& context) override {
      return CheckNullReturn(!is_wanted_, context);
    }
    T* value() { return is_wanted_ ? &this->held_ : nullptr; }

   private:
    bool is_wanted_ = false;
  };
};

using MethodResult = Output<result_t>;

}  // namespace oxu::remoting
