#pragma once
// Pieces of memory of one size, zeroed at the start. The one that has been free longest goes out
// next. Not thread-safe.

#include "pellum/containers/CFifo.h"

class CPool final : public CFifo {
  public:
    CPool(int count, std::size_t size, std::size_t alignment);
    ~CPool() override; ///< all are back

    void* Get(); ///< null: none left
    int Return(const void* entry);
    int Outstanding() const { return outstanding_; }

  private:
    using CFifo::Put;

    std::byte* pool_;
    int outstanding_ = 0;
};
