#pragma once

#include "kernel/memory/mc.h"

#include <cstdint>

/// A range of the host's memory, reachable while the object lives.
class MappedMemory {
  public:
    MappedMemory(std::uint64_t hostAddress, std::uint64_t size);
    ~MappedMemory();
    MappedMemory(const MappedMemory&) = delete;
    MappedMemory& operator=(const MappedMemory&) = delete;

    /// False for what isn't the host's memory, and when the kernel has no room.
    explicit operator bool() const { return firmwareBase != 0; }
    std::uintptr_t HwToTarget(std::uint64_t hostAddress) const {
        return hostAddress + firmwareBase - hostBase;
    }

    /// Whether a range can be the host's: in its window, and not lent to the firmware's heap.
    static bool IsHostMemory(std::uint64_t address, std::uint64_t size);

    /// For a board on which the host's memory is always there, at its own addresses.
    static inline bool g_bUseStaticMapping = false;

  private:
    const std::uint64_t hostBase;
    std::uintptr_t firmwareBase = 0;
    kor_mc_cookie cookie = KOR_MC_INVALID_COOKIE;
};

/// So many records there. False also for an address that isn't aligned for them.
template <typename Record>
class Mapped {
  public:
    explicit Mapped(std::uint64_t hostAddress, std::uint64_t count = 1)
        : memory(hostAddress % alignof(Record) == 0 ? hostAddress : 0, count * sizeof(Record)),
          first(memory ? reinterpret_cast<Record*>(memory.HwToTarget(hostAddress)) : nullptr) {}

    static bool IsPossible(std::uint64_t hostAddress, std::uint64_t count = 1) {
        return hostAddress % alignof(Record) == 0 &&
               MappedMemory::IsHostMemory(hostAddress, count * sizeof(Record));
    }

    explicit operator bool() const { return first; }
    Record* get() const { return first; }
    Record* operator->() const { return first; }
    Record& operator*() const { return *first; }

  private:
    const MappedMemory memory;
    Record* const first;
};
