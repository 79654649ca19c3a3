#pragma once

/// Owns a file descriptor. A forked child does not keep it, whoever the owner was: otherwise the other ends
/// would believe that a dead parent lives.
class Descriptor {
 public:
  explicit Descriptor(int descriptor = -1);
  ~Descriptor();
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;

  /// -1 when there is none.
  int Get() const { return mDescriptor; }

 private:
  friend struct DescriptorList;

  void Close();

  int mDescriptor;
  Descriptor* mNext = nullptr;
  Descriptor** mLink = nullptr;  // what points to this one in the list of all
};
