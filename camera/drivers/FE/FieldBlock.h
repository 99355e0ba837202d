#pragma once
// A block of registers that are written by their fields. All other bits stay as they are.

#include "camera/drivers/FE/fields.h"
#include "camera/drivers/RegisterBlock.h"

namespace fe {

class FieldBlock : public RegisterBlock {
  public:
    using RegisterBlock::RegisterBlock;

    void put(std::uintptr_t offset, Field field, std::uint32_t value) const {
        change(offset, field.mask(), field(value));
    }
    void put(Pair pair, std::uint32_t x, std::uint32_t y) const {
        change(pair.offset, pair.mask(), pair(x, y));
    }
};

/// What a DMA engine calls memory.
inline std::uint32_t bus_address(const void* memory) {
    return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(memory));
}

inline void* as_base(std::uintptr_t address) { return reinterpret_cast<void*>(address); }

} // namespace fe
