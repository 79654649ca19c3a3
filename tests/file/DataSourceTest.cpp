#include "file/DataSource.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "support/AudioFiles.h"

namespace {

/// Memory that counts how often it is read.
class CountingSource : public DataSource {
 public:
  explicit CountingSource(std::vector<UInt8>& content, int& reads) : mContent(content), mReads(reads) {}

  bool CanRead() const override { return true; }
  bool CanWrite() const override { return true; }
  SInt64 GetSize() override { return static_cast<SInt64>(mContent.size()); }
  void SetSize(SInt64 size) override { mContent.resize(size); }

 private:
  size_t Read(SInt64 position, std::span<UInt8> buffer, bool) override {
    ++mReads;
    if (position >= GetSize()) return 0;
    const size_t count = std::min(buffer.size(), mContent.size() - position);
    std::copy_n(mContent.begin() + position, count, buffer.begin());
    return count;
  }
  size_t Write(SInt64 position, ByteSpan bytes, bool) override {
    mContent.resize(std::max(mContent.size(), position + bytes.size()));
    std::ranges::copy(bytes, mContent.begin() + position);
    return bytes.size();
  }

  std::vector<UInt8>& mContent;
  int& mReads;
};

TEST(CachedDataSource, AlwaysShowsWhatTheFileHolds) {
  std::vector<UInt8> content = NoiseBytes(200'000);
  const std::vector<UInt8> other = NoiseBytes(60'000);
  int reads = 0;
  Cached_DataSource source(std::make_unique<CountingSource>(content, reads));
  std::mt19937 random(3);
  for (int i = 0; i < 5000; ++i) {
    const SInt64 position = random() % 210'000;
    const size_t count = random() % (i % 10 == 0 ? 50'000 : 300);
    if (i % 50 == 0) {
      source.SetSize(100'000 + random() % 100'000);
    } else if (i % 3 == 0) {
      source.WriteBytes(position, std::span(other).subspan(i, count));
    } else {
      std::vector<UInt8> bytes(count);
      bytes.resize(source.ReadBytes(position, bytes));
      const size_t start = std::min<size_t>(position, content.size());
      const size_t there = std::min(count, content.size() - start);
      ASSERT_TRUE(std::ranges::equal(bytes, std::span(content).subspan(start, there))) << i;
      ASSERT_EQ(source.GetPos(), position + static_cast<SInt64>(there));
    }
  }
}

TEST(CachedDataSource, MakesFewReadsOfMany) {
  std::vector<UInt8> content = NoiseBytes(1 << 20);
  // All bytes, or the headers of small pieces.
  for (const int step : {100, 1500}) {
    int reads = 0;
    Cached_DataSource source(std::make_unique<CountingSource>(content, reads));
    UInt8 buffer[100];
    for (SInt64 position = 0; position < (1 << 20); position += step) source.ReadBytes(position, buffer);
    EXPECT_LE(reads, (1 << 20) / 32768 + 2);
  }
}

TEST(SeekableDataSource, ClipsCountsThatAnApplicationGetsWrong) {
  const auto readTooMuch = [](void*, SInt64, UInt32 count, void*, UInt32* outCount) -> OSStatus {
    *outCount = count * 10;
    return kNoError;
  };
  const auto writeTooMuch = [](void*, SInt64, UInt32 count, const void*, UInt32* outCount) -> OSStatus {
    *outCount = count * 10;
    return kNoError;
  };
  UInt8 buffer[16] = {};
  Seekable_DataSource source({nullptr, readTooMuch, writeTooMuch, nullptr, nullptr});
  EXPECT_EQ(source.ReadBytes(0, buffer), sizeof buffer);
  source.WriteBytes(100, buffer);
  EXPECT_EQ(source.GetPos(), 116);

  Seekable_DataSource negative({nullptr, readTooMuch, nullptr, [](void*) -> SInt64 { return -5; }, nullptr});
  EXPECT_EQ(negative.GetSize(), 0);
  EXPECT_EQ(negative.ReadBytes(0, buffer), 0u);
}

}  // namespace
