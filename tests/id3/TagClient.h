/*
 * Stands between the tests and the parser: it hands out pieces of a tag in memory through the
 * callback Read and passes questions on to ID3ParserGetProperty. Every successful read counts as a
 * loan until the parser gives it back, and a second one before that fails the test.
 */
#pragma once

#include <gtest/gtest.h>

#include "Sonorix/ID3Parser.h"
#include "utility/ByteReader.h"

/// Serves a tag from memory and checks that every delivery is given back.
class TagClient {
 public:
  // Opened in the body, when the members are set up, since the parser may call Read at once. The
  // bytes are not copied and must outlive the client.
  explicit TagClient(ByteSpan tag) : mTag(tag) { mStatus = ID3ParserOpen(this, &Read, &mParser); }
  ~TagClient() {
    // Closes first, so that a loan returned only now still counts as returned.
    EXPECT_EQ(ID3ParserClose(mParser), 0);
    EXPECT_EQ(mOnLoan, 0);
  }
  // The parser holds the address of this object.
  TagClient(const TagClient&) = delete;
  TagClient& operator=(const TagClient&) = delete;

  OSStatus OpenStatus() const { return mStatus; }
  ID3ParserID Parser() const { return mParser; }

  template <class Value>
  OSStatus Get(UInt32 property, Value& value, const void* specifier = nullptr, UInt32 specifierSize = 0) {
    UInt32 size = sizeof value;
    return ID3ParserGetProperty(mParser, specifierSize, specifier, property, &size, &value);
  }
  OSStatus FindFrame(UInt32 frameID, UInt32 index, ID3FrameInfo& info) {
    const ID3FrameSpecifier specifier = {frameID, index};
    return Get(kID3ParserProperty_FrameInfo, info, &specifier, sizeof specifier);
  }
  UInt32 Number(UInt32 property) {
    UInt32 value = 0;
    EXPECT_EQ(Get(property, value), 0);
    return value;
  }

 private:
  static OSStatus Read(void* clientData, UInt32 mode, UInt32 offset, UInt32 size, const void** outBytes,
                       UInt32* outCount) {
    auto& client = *static_cast<TagClient*>(clientData);
    if (mode == kID3ParserRead_Release) {
      --client.mOnLoan;
      return 0;
    }
    // A read at the very end succeeds with no bytes, and one near it is cut short: of 100 bytes,
    // 64 from offset 80 give 20. Only a read beyond the end fails, and it leaves no loan.
    EXPECT_EQ(client.mOnLoan, 0);
    if (offset > client.mTag.size()) return kEndOfDataError;
    ++client.mOnLoan;
    *outBytes = client.mTag.data() + offset;
    *outCount = static_cast<UInt32>(std::min<size_t>(size, client.mTag.size() - offset));
    return 0;
  }

  ByteSpan mTag;
  int mOnLoan = 0;
  ID3ParserID mParser = nullptr;
  OSStatus mStatus;
};
