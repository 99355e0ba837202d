#pragma once
// A network for several objects is compiled once for each count: procedure p serves p + 1 of them.

#include "camera/filters/AICam/AcV1AlgorithmContainer.h"

#include <array>
#include <bit>

inline constexpr std::uint32_t kAICamV1TrkNumProcedure = 5, kAICamV1AttrNumProcedure = 10;

/// The smallest that is large enough, of those whose bits are set; else the largest there is.
constexpr std::uint32_t procedure_for(std::uint32_t objects, std::uint32_t procedures,
                                      std::uint32_t enabled) {
    enabled &= (1u << procedures) - 1;
    if (enabled == 0) return procedures - 1;
    const std::uint32_t exact = std::clamp(objects, 1u, procedures) - 1;
    const std::uint32_t enough = enabled >> exact << exact;
    return static_cast<std::uint32_t>(enough != 0 ? std::countr_zero(enough)
                                                  : std::bit_width(enabled) - 1);
}

/// How many objects a network can serve at all.
constexpr std::uint32_t largest_batch(std::uint32_t procedures, std::uint32_t enabled) {
    return procedure_for(procedures, procedures, enabled) + 1;
}

using AttributeOutputs = std::array<sCIspSymbolBuffer::Symbol, kAICamV1AttrNumSym>;

/// Where a procedure leaves its outputs.
constexpr AttributeOutputs attribute_outputs(std::uint32_t procedure) {
    AttributeOutputs it = {{{128, 81920},
                            {192, 16384},
                            {192, 49152},
                            {256, 32768},
                            {640, 98304},
                            {640, 65536},
                            {256, 0}}};
    for (auto& output : it)
        output.size *= procedure + 1;
    return it;
}

/// Where the last of them ends, when there are as many faces as can be.
inline constexpr std::uint32_t attribute_output_bytes = [] {
    std::uint32_t end = 0;
    for (const auto& [size, offset] : attribute_outputs(kAICamV1AttrNumProcedure - 1))
        end = std::max(end, offset + size);
    return end;
}();

inline constexpr sCIspSymbolBuffer::Symbol detection_outputs[kAICamV1NumSym] = {
    {14080, 0x30000}, {56320, 0x20000}, {3328, 0x88000},  {13312, 0x84000}, {3328, 0xA4000},
    {1792, 0xB8000},  {1280, 0},        {384, 0x10000},   {56320, 0x34000}, {13312, 0x8C000},
    {6656, 0xA8000},  {3584, 0xBC000},  {2560, 0x4000},   {768, 0x14000},   {168960, 0x44000},
    {39936, 0x90000}, {19968, 0xAC000}, {10752, 0xC0000}, {7680, 0x8000},   {2304, 0x18000},
    {70400, 0x70000}, {16640, 0x9C000}, {8320, 0xB4000},  {4480, 0xC4000},  {3200, 0xC000},
    {960, 0x1C000},
};
