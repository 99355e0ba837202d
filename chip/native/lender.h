#pragma once
// The host's memory that a coprocessor can reach: who has which part of it.

#include "arch/native/memory.h"

#include <map>

namespace chip {

class Lender {
  public:
    Lender() = default;
    ~Lender();
    Lender(const Lender&) = delete;
    Lender& operator=(const Lender&) = delete;

    /// Zeroed and open to the firmware; an empty range when there is no more.
    arch::native::Range lend(std::size_t size);
    /// Memory that several processes share.
    arch::native::Range share(std::byte* memory, std::size_t size);
    void take_back(std::uintptr_t address);

  private:
    arch::native::Range find_room(std::size_t size);

    std::map<std::uintptr_t, arch::native::Range> lent_; ///< by first address
};

} // namespace chip
