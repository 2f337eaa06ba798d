// Objects that travel as a copy: the receiver builds one of the same class from their state.
#pragma once

#include <cstdint>

#include <oxu/remoting/connection.h>

namespace oxu::remoting {

struct MarshalledState {
  clsid_t class_id = 0;
  vector_t<std::uint8_t> state;
  FileList files;
};

// What the connection tells an object about where its copy goes; the connection's own business.
struct MarshalDestination {
  std::uintptr_t words[3] = {};
};

struct IMarshalledState : Interface<IObject::Id> {
  virtual result_t GetState(MarshalledState* state) = 0;
};

// An object that has this interface travels by value.
struct IMarshalByValue : Interface<0x3D9008F7> {
  virtual result_t Marshal(MarshalDestination destination, IMarshalledState** out) = 0;
};

// The stub of such an object. It puts the class id in front of the state's bytes, as they are sent.
struct IStateStub : Interface<0x07E01D26> {
  virtual result_t GetState(MarshalDestination destination, MarshalledState* state) = 0;
};

// The state comes from the peer, like any bytes from outside.
struct IMarshalledObjectFactory : Interface<0xBD5DB711> {
  virtual result_t CreateObject(const MarshalledState& state, iid_t id, void** out) = 0;
};

// A service of the receiving host, which is asked for the IMarshalledObjectFactory of a class.
struct IObjectFactory2 : Interface<0xA585D861> {
  struct Reserved {
    std::uintptr_t words[4] = {};
  };
  virtual result_t CreateInstance(clsid_t class_id, iid_t id, IServiceLocator* locator, Reserved,
                                  void** out) = 0;
};

}  // namespace oxu::remoting
