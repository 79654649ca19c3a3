#include "platform/runtime/QLPropertyListFile.h"

#include "Quillon/QLPropertyList.h"
#include "Quillon/QLURL.h"

bool QLIsPlainFileName(const std::string& name) {
  return !name.empty() && name[0] != '.' && name.find_first_of(std::string_view("/\0", 2)) == std::string::npos;
}

QLRef QLReadPropertyListFile(const std::string& path) {
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false));
  QLDataRef bytes = nullptr;
  QLURLCreateDataAndPropertiesFromResource(url, &bytes);
  const QLRef data = QLRef::Adopt(bytes);
  return QLRef::Adopt(QLPropertyListCreateWithData(data, 0, nullptr));
}
