#include "utility/OpaqueObject.h"

#include <unistd.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/threads/HoldOverFork.h"

namespace {

constexpr UInt32 kBlockBits = 7;
constexpr UInt32 kBlockSize = 1 << kBlockBits;
constexpr UInt32 kPageBits = 13;
constexpr UInt32 kPageSize = 1 << kPageBits;
constexpr UInt32 kPages = 1 << (32 - kBlockBits - kPageBits);

/// The objects of one range of serial numbers. Once all of them are gone the block serves a new range.
struct Block {
  std::atomic<UInt32> number;  // serial numbers divided by the block size
  std::atomic<OpaqueObject*> objects[kBlockSize];
  UInt32 released;
};

struct Page {
  std::atomic<Block*> blocks[kPageSize];
};

/// Serial numbers lead through a page and a block to the object. Neither is ever freed, so that look-ups
/// need no lock; memory follows the number of objects alive, with eight bytes for every range ever used.
class Registry {
 public:
  static Registry& Get() {
    static Registry* const registry = new Registry;  // outlives every static object
    return *registry;
  }

  UInt32 Add(OpaqueObject* object) {
    const std::lock_guard lock(sMutex);
    const UInt32 serial = mNext;
    Block& block = BlockForNew(serial);
    block.objects[serial % kBlockSize].store(object, std::memory_order_release);
    // Forward only, past 0, which is the null reference.
    if (++mNext == 0) mNext = kBlockSize;
    return serial;
  }

  void Remove(UInt32 serial) {
    const std::lock_guard lock(sMutex);
    Block* block = FindBlock(serial);
    block->objects[serial % kBlockSize].store(nullptr, std::memory_order_release);
    if (++block->released == kBlockSize) Retire(block);
  }

  OpaqueObject* Find(UInt32 serial) const {
    const Block* block = FindBlock(serial);
    if (!block) return nullptr;
    OpaqueObject* object = block->objects[serial % kBlockSize].load(std::memory_order_acquire);
    // The block may have moved on to a new range in between.
    return block->number.load(std::memory_order_acquire) == serial / kBlockSize ? object : nullptr;
  }

 private:
  Registry() {
    constexpr UInt32 kSerialMask = 0x3FFFF000;
    mNext = static_cast<UInt32>(getpid()) * 4096 & kSerialMask;
    if (mNext == 0) mNext = 0x1000;
    HoldOverFork<sMutex>();
  }

  std::atomic<Block*>* Entry(UInt32 number) const {
    Page* page = mPages[number / kPageSize].load(std::memory_order_acquire);
    return page ? &page->blocks[number % kPageSize] : nullptr;
  }

  Block* FindBlock(UInt32 serial) const {
    const std::atomic<Block*>* entry = Entry(serial / kBlockSize);
    return entry ? entry->load(std::memory_order_acquire) : nullptr;
  }

  Block& BlockForNew(UInt32 serial) {
    if (Block* block = FindBlock(serial)) return *block;

    const UInt32 number = serial / kBlockSize;
    std::atomic<Page*>& page = mPages[number / kPageSize];
    if (!page.load(std::memory_order_relaxed)) page.store(new Page{}, std::memory_order_release);
    Block* block;
    if (mFree.empty()) {
      mFree.reserve(++mBlocks);  // so that retiring a block never allocates
      block = new Block{};
    } else {
      block = mFree.back();
      mFree.pop_back();
    }
    block->number.store(number, std::memory_order_release);
    // The first range may start in the middle of its block.
    block->released = serial % kBlockSize;
    Entry(number)->store(block, std::memory_order_release);
    return *block;
  }

  void Retire(Block* block) {
    Entry(block->number.load(std::memory_order_relaxed))->store(nullptr, std::memory_order_release);
    mFree.push_back(block);
  }

  static inline constinit std::mutex sMutex;
  std::atomic<Page*> mPages[kPages] = {};
  std::vector<Block*> mFree;
  size_t mBlocks = 0;
  UInt32 mNext;
};

}  // namespace

OpaqueObject::OpaqueObject() : mSerialNumber(Registry::Get().Add(this)) {}

OpaqueObject::~OpaqueObject() { Registry::Get().Remove(mSerialNumber); }

OpaqueObject* OpaqueObject::FromOpaqueRef(UInt32 serialNumber) { return Registry::Get().Find(serialNumber); }
