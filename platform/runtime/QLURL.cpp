#include "Quillon/QLURL.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <sstream>

#include "Quillon/QLData.h"
#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLPropertyListFile.h"
#include "platform/runtime/QLRef.h"
#include "platform/runtime/QLTextEncoding.h"
#include "platform/threads/Descriptor.h"

namespace {

constexpr std::string_view kUnescapedInPaths = "/-._~!$&'()*+,=:@";
constexpr std::string_view kNotInURLs = "\"<>\\^`{|}";
constexpr off_t kMostFileBytes = 1 << 30;

bool IsAlphanumeric(char byte) {
  return (byte >= '0' && byte <= '9') || (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z');
}

template <class IsPlain>
std::string Escape(std::string_view bytes, IsPlain&& isPlain) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string text;
  for (const char byte : bytes) {
    if (isPlain(byte)) {
      text += byte;
    } else {
      text += {'%', kDigits[static_cast<UInt8>(byte) >> 4], kDigits[byte & 15]};
    }
  }
  return text;
}

std::string EscapePath(std::string_view path) {
  return Escape(
      path, [](char byte) { return IsAlphanumeric(byte) || kUnescapedInPaths.find(byte) != std::string_view::npos; });
}

/// People and tags write addresses with blanks and letters that URLs do not have.
std::string EscapeForeign(std::string_view address) {
  return Escape(address,
                [](char byte) { return byte > ' ' && byte <= '~' && kNotInURLs.find(byte) == std::string_view::npos; });
}

std::string RemoveEscapes(std::string_view text) {
  std::string bytes;
  for (size_t i = 0; i < text.size(); ++i) {
    if (const int byte = QLEscapedByte(text, i); byte >= 0) {
      bytes += static_cast<char>(byte);
      i += 2;
    } else {
      bytes += text[i];
    }
  }
  return bytes;
}

/// The parts of a URL. A part that is there but empty differs from one that is not there.
struct Parts {
  explicit Parts(std::string_view text) {
    const size_t colon = text.find_first_of(":/?#");
    if (colon != std::string_view::npos && colon > 0 && text[colon] == ':') {
      scheme = text.substr(0, colon);
      text.remove_prefix(colon + 1);
    }
    if (text.starts_with("//")) {
      const size_t end = std::min(text.find_first_of("/?#", 2), text.size());
      authority = text.substr(0, end);
      text.remove_prefix(end);
    }
    path = text.substr(0, text.find_first_of("?#"));
    query = text.substr(path.size());
  }

  std::string_view scheme;
  std::string_view authority;  // with its two slashes
  std::string_view path;
  std::string_view query;  // with its mark, and the fragment
};

std::string RemoveDotSegments(std::string_view path) {
  std::string result;
  while (!path.empty()) {
    const size_t end = std::min(path.find('/', 1), path.size());
    const std::string_view segment = path.substr(0, end);
    path.remove_prefix(end);
    if (segment == "/." || segment == "/..") {
      if (segment == "/..") result.resize(std::min(result.rfind('/'), result.size()));
      if (path.empty()) result += '/';
    } else {
      result += segment;
    }
  }
  return result;
}

/// RFC 3986, section 5.2.
std::string Resolve(const std::string& text, const std::string& base) {
  const Parts parts(text);
  const Parts from(base);
  if (!parts.scheme.empty() || base.empty()) return text;
  std::string result(from.scheme);
  if (!result.empty()) result += ':';
  if (!parts.authority.empty()) return result + text;

  result += from.authority;
  if (parts.path.empty()) {
    result += from.path;
    if (parts.query.empty() || parts.query[0] == '#') {
      result += from.query.substr(0, from.query.find('#'));
    }
  } else if (parts.path[0] == '/') {
    result += RemoveDotSegments(parts.path);
  } else {
    const size_t slash = from.path.rfind('/');
    std::string merged(slash == std::string_view::npos ? "/" : from.path.substr(0, slash + 1));
    result += RemoveDotSegments(merged += parts.path);
  }
  return result += parts.query;
}

class URLObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_URL;
  using Reference = QLURLRef;
  URLObject(const std::string& text, const std::string& base)
      : QLObject(kType), text(QLRef::Adopt(QLNewString(QLWiden(text)))), absolute(Resolve(text, base)) {}

  bool Equals(const QLObject& other) const override {
    return absolute == static_cast<const URLObject&>(other).absolute;
  }
  UInt32 Hash() const override { return QLHashBytes(absolute.data(), absolute.size()); }
  std::u16string Describe() const override { return QLWiden(absolute); }

  std::string LastPathComponent() const {
    std::string_view path = Parts(absolute).path;
    while (path.size() > 1 && path.back() == '/') path.remove_suffix(1);
    return RemoveEscapes(path.substr(path.rfind('/') + 1));
  }

  const QLRef text;
  const std::string absolute;
};

/// File names can be any bytes; what is no UTF-8 reads as Latin-1.
QLStringRef NewStringFromFileName(const std::string& name) {
  QLStringRef string = QLStringCreateWithBytes(name.data(), name.size(), kQLEncoding_UTF8);
  return string ? string : QLStringCreateWithBytes(name.data(), name.size(), kQLEncoding_Latin1);
}

std::string FileSystemPath(QLURLRef url) {
  const auto* object = QLCast<URLObject>(url);
  if (!object) return {};
  const Parts parts(object->absolute);
  const bool isLocal = parts.authority.size() <= 2 || parts.authority == "//localhost";
  const bool isFile = parts.scheme.empty() || (parts.scheme.size() == 4 && !strncasecmp(&parts.scheme[0], "file", 4));
  if (!isLocal || !isFile) return {};
  std::string path = RemoveEscapes(parts.path);
  return path.find('\0') == std::string::npos ? path : std::string();
}

std::string HomeFolder() {
  const char* home = secure_getenv("HOME");
  return home && *home == '/' ? home : std::string();
}

/// Where the user wants files of a kind; empty when nobody has said so.
std::string ChosenFolder(const std::string& variable) {
  if (const char* folder = secure_getenv(variable.c_str()); folder && *folder == '/') return folder;
  const char* settings = secure_getenv("XDG_CONFIG_HOME");
  const QLRef data =
      QLReadFile((settings && *settings == '/' ? settings : HomeFolder() + "/.config") + "/user-dirs.dirs");
  std::istringstream file({reinterpret_cast<const char*>(QLDataGetBytePtr(data)), QLDataGetLength(data)});
  // Desktops write lines such as XDG_DOCUMENTS_DIR="$HOME/Dokumente".
  const std::string start = variable + "=\"";
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with(start) || line.size() == start.size() || line.back() != '"') continue;
    std::string folder = line.substr(start.size(), line.size() - start.size() - 1);
    return folder.starts_with("$HOME") ? folder.replace(0, 5, HomeFolder()) : folder;
  }
  return {};
}

}  // namespace

QLURLRef QLURLCreateWithFilePath(const char* path, bool isDirectory) {
  if (!path || !*path) return nullptr;
  return QLCall([&]() -> QLURLRef {
    std::string whole = path;
    if (whole[0] != '/') {
      char* folder = getcwd(nullptr, 0);
      if (!folder) return nullptr;
      whole = std::string(folder) + "/" + whole;
      std::free(folder);
    }
    if (isDirectory && whole.back() != '/') whole += '/';
    return QLNew<URLObject>("file://" + EscapePath(whole), std::string());
  });
}

QLURLRef QLURLCreateWithString(QLStringRef text, QLURLRef base) {
  const auto* string = QLCast<QLStringObject>(text);
  const auto* from = QLCast<URLObject>(base);
  if (!string || string->text.empty() || (base && !from)) return nullptr;
  return QLCall([&]() -> QLURLRef {
    return QLNew<URLObject>(EscapeForeign(QLUTF8(text)), from ? from->absolute : std::string());
  });
}

QLURLRef QLURLCreateWithBytes(const void* bytes, size_t length, QLStringEncoding encoding, QLURLRef base) {
  const QLRef text = QLRef::Adopt(QLStringCreateWithBytes(bytes, length, encoding));
  return QLURLCreateWithString(text, base);
}

QLStringRef QLURLGetString(QLURLRef url) {
  const auto* object = QLCast<URLObject>(url);
  return object ? QLStringRef(object->text) : nullptr;
}

QLStringRef QLURLCopyAbsoluteString(QLURLRef url) { return QLCast<URLObject>(url) ? QLCopyDescription(url) : nullptr; }

QLStringRef QLURLCopyScheme(QLURLRef url) {
  const auto* object = QLCast<URLObject>(url);
  if (!object) return nullptr;
  return QLCall([&]() -> QLStringRef {
    const std::string_view scheme = Parts(object->absolute).scheme;
    return scheme.empty() ? nullptr : QLNewString(QLWiden(scheme));
  });
}

QLStringRef QLURLCopyLastPathComponent(QLURLRef url) {
  const auto* object = QLCast<URLObject>(url);
  return object ? QLCall([&] { return NewStringFromFileName(object->LastPathComponent()); }) : nullptr;
}

QLStringRef QLURLCopyPathExtension(QLURLRef url) {
  const auto* object = QLCast<URLObject>(url);
  if (!object) return nullptr;
  return QLCall([&]() -> QLStringRef {
    const std::string name = object->LastPathComponent();
    const size_t point = name.rfind('.');
    if (point == std::string::npos || point == 0 || point + 1 == name.size()) return nullptr;
    return NewStringFromFileName(name.substr(point + 1));
  });
}

bool QLURLGetFileSystemPath(QLURLRef url, char* buffer, size_t size) {
  return QLCall([&] {
    const std::string path = FileSystemPath(url);
    if (!buffer || path.empty() || path.size() >= size) return false;
    std::memcpy(buffer, path.c_str(), path.size() + 1);
    return true;
  });
}

bool QLURLCreateDataAndPropertiesFromResource(QLURLRef url, QLDataRef* outData) {
  if (!outData) return false;
  *outData = nullptr;
  return QLCall([&] {
    // Not blocking, since the path may name a pipe that nobody writes to.
    const Descriptor file(open(FileSystemPath(url).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status;
    if (file.Get() < 0 || fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
    if (status.st_size > kMostFileBytes) return false;
    std::vector<UInt8> bytes(status.st_size);
    size_t length = 0;
    while (length < bytes.size()) {
      const ssize_t count = read(file.Get(), bytes.data() + length, bytes.size() - length);
      if (count < 0 && errno == EINTR) continue;
      if (count < 0) return false;
      if (count == 0) break;
      length += count;
    }
    bytes.resize(length);
    *outData = QLNewData(std::move(bytes));
    return true;
  });
}

QLURLRef QLURLCopyStandardFolder(QLFolder kind) {
  if (kind != kQLFolder_Documents && kind != kQLFolder_Downloads) return nullptr;
  const bool documents = kind == kQLFolder_Documents;
  return QLCall([&]() -> QLURLRef {
    std::string folder = ChosenFolder(documents ? "XDG_DOCUMENTS_DIR" : "XDG_DOWNLOAD_DIR");
    if (folder.empty()) folder = HomeFolder() + (documents ? "/Documents" : "/Downloads");
    return QLURLCreateWithFilePath(folder.c_str(), true);
  });
}
