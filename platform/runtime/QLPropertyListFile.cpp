#include "platform/runtime/QLPropertyListFile.h"

#include "Quillon/QLPropertyList.h"
#include "Quillon/QLURL.h"

bool QLIsPlainFileName(const std::string& name) {
  return !name.empty() && name[0] != '.' && name.find_first_of(std::string_view("/\0", 2)) == std::string::npos;
}

QLRef QLReadFile(const std::string& path) {
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false));
  QLDataRef bytes = nullptr;
  QLURLCreateDataAndPropertiesFromResource(url, &bytes);
  return QLRef::Adopt(bytes);
}

QLRef QLReadPropertyListFile(const std::string& path) {
  return QLRef::Adopt(QLPropertyListCreateWithData(QLReadFile(path), 0, nullptr));
}
