#include "camera/common/MemUtil.h"

#include "pellum/check.h"

#include <algorithm>
#include <span>

std::uint16_t CRC16Truncated(const std::uint32_t* pData, std::uint64_t sizeInByte,
                             std::uint64_t limit) {
    PELLUM_CHECK(PRE, pData);
    PELLUM_CHECK(PRE, sizeInByte > 0);
    sizeInByte = std::min(sizeInByte, limit);
    PELLUM_CHECK(ASSERT, sizeInByte % 4 == 0);
    std::uint32_t all = 0;
    for (const std::uint32_t word : std::span(pData, sizeInByte / sizeof(*pData)))
        all ^= word;
    return static_cast<std::uint16_t>(all ^ all >> 16);
}
