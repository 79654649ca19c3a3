#pragma once

#include "platform/threads/PerProcess.h"

/// The one object of a class in this process, made on first use.
template <class Object>
struct TSingleton {
  static Object& Instance() { return PerProcess<Object>(); }
};
