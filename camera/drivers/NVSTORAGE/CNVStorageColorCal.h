#pragma once
// How red and blue a module sees grey, against green: under illuminant A, and in daylight.

#include "camera/drivers/NVSTORAGE/VIRTUAL/CNVStorageSection.h"

#include <algorithm>

class CNVStorageColorCal : public CNVStorageSection {
  public:
    CNVStorageColorCal(const char* name, CObject* parent, const std::uint8_t* data,
                       std::uint32_t size, std::uint32_t bankCount)
        : CNVStorageSection(name, parent, data, size, PROTECTION_CRC8_ECC8, bankCount) {}

    using CNVStorageSection::Validate;
    std::uint32_t Validate(eProtectionType protection) override {
        return CNVStorageSection::Validate(protection) != 0 && GetMode() <= 1;
    }

    std::int32_t GetMode() const { return Data().empty() ? -1 : Data()[0] & 0x0F; }
    std::int32_t GetRgA() const { return Number(1, 2); }
    std::int32_t GetBgA() const { return Number(3, 2); }
    std::int32_t GetRgD50() const { return Number(5, 2); }
    std::int32_t GetBgD50() const { return Number(7, 2); }
    std::uint32_t GetScaleFactor() const { return 3; } ///< the ratios are to be shifted left by it

    /// The reciprocal of what the factory measured, in units of 1/16384.
    std::uint32_t GetIndicatorLEDCorrectionFactor() const {
        constexpr std::int32_t one = 1024;
        const std::int32_t stored = Number(9, 2);
        const std::int32_t factor =
            stored <= 0 || stored == 0xFFFF ? one : std::clamp(stored, 512, 1280);
        return static_cast<std::uint32_t>((1 << 30) / factor + 32) >> 6;
    }
};
