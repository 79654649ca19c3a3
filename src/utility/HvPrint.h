#pragma once

#include <cstdio>

/// Anything that describes itself to the debug printers. Handles that are plain pointers point to one.
class HvPrint {
 public:
  virtual void PrintObject(FILE* file) = 0;

 protected:
  virtual ~HvPrint() = default;
};
