#pragma once

#include <cstdint>

/// How a board runs one of its buses.
struct sSMBSetupRegs {
    std::uint32_t speed;   ///< in Hz
    std::uint32_t timing0; ///< this generation's controller has no register for it
    std::uint32_t timing1;
    std::uint32_t timing2;
    bool operator==(const sSMBSetupRegs&) const = default;
};
static_assert(sizeof(sSMBSetupRegs) == 16);
