#pragma once
// Who a module is, and what it was built from.

#include "camera/drivers/NVSTORAGE/VIRTUAL/CNVStorageSection.h"

class CNVStorageSerialNumber : public CNVStorageSection {
  public:
    struct stDate {
        std::uint16_t year;
        std::uint8_t week, day;
    };
    struct stModuleConfig {
        std::uint8_t item0, integrator, lens, item3, irFilter, item5, cameraBuild, item7, item8;
    };

    CNVStorageSerialNumber(const char* name, CObject* parent, const std::uint8_t* data,
                           std::uint32_t size, std::uint32_t bankCount)
        : CNVStorageSection(name, parent, data, size, PROTECTION_CRC8_ECC8, bankCount) {}

    using CNVStorageSection::Validate;
    std::uint32_t Validate(eProtectionType protection) override;
    std::uint32_t DetermineFormat() const override { return Format() != 0; }

    std::int32_t GetNVMRevision() const { return Number(0); }
    const char* GetSerialNumString(); ///< null in the first format, which has none
    std::int32_t GetModuleID();
    // 1: it is filled.
    std::uint32_t GetDate(stDate* date);
    std::uint32_t GetModuleConfig(stModuleConfig* config) const;

  private:
    std::int32_t Format() const; ///< 1 to 4; 0: none that is known
    std::int32_t Digits(std::size_t position, std::size_t count) const;

    char serial_[18] = {};
};
