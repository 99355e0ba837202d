#pragma once
// Slots of one size, zeroed at the start, that also have an index. The one that has been free
// longest goes out next. Not thread-safe: the owner locks.

#include "camera/common/HeapArray.h"
#include "pellum/containers/CFifo.h"

class CPoolSecured final : public CFifo {
  public:
    CPoolSecured(int count, std::size_t size, std::size_t alignment);
    ~CPoolSecured() override; ///< all are back

    void* Get(); ///< null: none left
    int Return(const void* slot);
    int Outstanding() const { return outstanding; }

    std::uint32_t IndexOf(const void* pLocalEntry) const;
    void* SlotOf(std::uint32_t id) const;

  private:
    using CFifo::Put;

    const std::size_t objectMallocSize;
    const std::uint32_t nbrOfObject;
    const HeapArray<std::byte> memory_;
    std::byte* pool; ///< the first slot
    int outstanding = 0;
};
