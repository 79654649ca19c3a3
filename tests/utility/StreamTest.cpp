#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <thread>

#include "Quillon/QLData.h"
#include "support/Files.h"
#include "utility/IeeeExtended.h"
#include "utility/MemoryStream.h"
#include "utility/Status.h"
#include "utility/TFileBSD.h"
#include "utility/TRandom.h"
#include "utility/TString.h"

namespace {

QLRef FileURL(const std::string& path) { return QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false)); }

template <class Body>
OSStatus Thrown(Body&& body) {
  return CatchStatus(-1, -2, [&]() -> OSStatus {
    body();
    return 0;
  });
}

TEST(MemoryStream, ReadsWhatItHolds) {
  const UInt8 bytes[] = {0, 0, 1, 2};
  MemoryStream stream(QLRef::Adopt(QLDataCreate(bytes, sizeof bytes)));
  EXPECT_EQ(stream.ReadBig32(), 258u);
  EXPECT_EQ(Thrown([&] { stream.ReadByte(); }), kEndOfDataError);
  stream.Seek(-5);
  EXPECT_EQ(stream.GetPosition(), 0);
  stream.Skip(INT64_MAX);
  EXPECT_EQ(stream.GetPosition(), 4);
  EXPECT_EQ(Thrown([&] { stream.WriteByte(1); }), kWritePermissionError);

  stream.Seek(1);
  for (const auto& [asked, length] : {std::pair{2, 2}, {1000000000, 1}, {-7, 0}}) {
    EXPECT_EQ(MemoryStream(stream, asked).GetLength(), length);
  }
}

TEST(MemoryStream, LeavesGivenDataAlone) {
  const QLRef data = QLRef::Adopt(QLDataCreateMutable());
  QLDataAppendBytes(data, "ab", 2);
  MemoryStream stream(data);
  const std::vector<UInt8> more(100000);
  EXPECT_EQ(Thrown([&] { stream.Write(more.data(), more.size()); }), kWritePermissionError);
  EXPECT_EQ(stream.ReadBig16(), 0x6162);
}

TEST(MemoryStream, GrowsAndOverwrites) {
  MemoryStream stream;
  stream.Write("abc", 3);
  stream.Seek(1);
  stream.WriteBig16(0x5859);
  stream.WriteLittle16(0x5B5A);
  const QLRef data = QLRef::Adopt(stream.GetData());
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(QLDataGetBytePtr(data)), QLDataGetLength(data)), "aXYZ[");
}

TEST(FileStream, ReadsWritesAndSaysWhatWentWrong) {
  const TemporaryFolder folder;
  TFileBSD file(FileURL(folder / "stream"));
  EXPECT_EQ(Thrown([&] { file.Open(TFileBSD::kRead); }), 100000 + ENOENT);
  EXPECT_EQ(Thrown([&] { file.Open(2); }), kParameterError);
  EXPECT_EQ(Thrown([&] { file.ReadByte(); }), kFileNotOpenError);

  file.Create();
  file.Open(TFileBSD::kReadWrite);
  file.Write("0123456789", 10);
  EXPECT_EQ(file.GetLength(), 10);
  file.Seek(7);
  char buffer[100];
  EXPECT_EQ(file.Read(buffer, sizeof buffer), 3u);
  EXPECT_EQ(file.GetPosition(), 10);
  file.Clear();
  EXPECT_EQ(file.GetLength(), 0);
  file.DeleteFile();
  EXPECT_FALSE(file.Exists());
}

TEST(FileStreamThreads, ReadsInTheBackgroundUntilItIsClosed) {
  const TemporaryFolder folder;
  std::vector<UInt8> content(1 << 20);
  std::iota(content.begin(), content.end(), 0);
  WriteWholeFile(folder / "content", content);

  TFileBSD::InitializeAsync();
  std::atomic<SInt32> outstanding = 0;
  std::vector<UInt8> read(content.size() + 100);
  {
    TFileBSD file(FileURL(folder / "content"));
    file.Open(TFileBSD::kRead);
    constexpr SInt32 kPiece = 30000;
    for (size_t done = 0; done < read.size();) {
      ++outstanding;
      const SInt32 status = file.ReadAsync(read.data() + done, kPiece, outstanding);
      if (status == 0) {
        done += kPiece;
      } else {
        --outstanding;
        std::this_thread::yield();
      }
    }
    while (outstanding > 0) std::this_thread::yield();
    EXPECT_TRUE(std::equal(content.begin(), content.end(), read.begin()));

    file.SeekAsync(0);
    for (int i = 0; i < 50; ++i) {
      ++outstanding;
      if (file.ReadAsync(read.data(), 20000, outstanding) != 0) --outstanding;
    }
  }
  // The file has gone, and nobody writes into the memory any more.
  EXPECT_EQ(outstanding, 0);
}

TEST(IeeeExtended, ConvertsBothWays) {
  UInt8 bytes[10];
  ConvertToIeeeExtended(44100, bytes);
  const UInt8 expected[] = {0x40, 0x0E, 0xAC, 0x44, 0, 0, 0, 0, 0, 0};
  EXPECT_EQ(std::memcmp(bytes, expected, sizeof expected), 0);
  for (const Float64 number : {0.0, 1.0, -22050.5, 1e-300, 1.7e308, 0.1, HUGE_VAL}) {
    ConvertToIeeeExtended(number, bytes);
    EXPECT_EQ(ConvertFromIeeeExtended(bytes), number);
  }
}

TEST(TString, CutsLongTexts) {
  EXPECT_EQ(std::memcmp(TString("abc").GetBuffer(), "\3abc", 5), 0);
  EXPECT_EQ(TString(std::string(300, 'x').c_str()).GetBuffer()[0], 255);
}

TEST(TRandom, RepeatsItsNumbers) {
  TRandom first, second;
  first.Seed(7);
  second.Seed(7);
  UInt32 bits = 0;
  for (int i = 0; i < 200; ++i) {
    const UInt32 number = first.Next();
    EXPECT_EQ(number, second.Next());
    bits |= number;
  }
  EXPECT_EQ(bits, 0xFFFFFFFF);
}

}  // namespace
