#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "Sonorix/SonorixBase.h"

std::string QLEncodeBase64(const UInt8* bytes, size_t size);
/// White space is passed over. False for anything else that is no base64.
bool QLDecodeBase64(std::string_view text, std::vector<UInt8>& bytes);
