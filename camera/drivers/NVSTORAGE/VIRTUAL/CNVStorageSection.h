#pragma once
// A section of an older module's EEPROM, copied into memory. It ends with a checksum and a code
// that can repair one wrong bit. The getters of its subclasses answer -1 for what isn't there.

#include "camera/common/HeapArray.h"
#include "camera/devices/CDeviceDriver.h"

#include <span>

class CNVStorageSection : public CDeviceDriver {
  public:
    enum eProtectionType : std::uint32_t {
        PROTECTION_NONE,
        PROTECTION_CRC8_ECC8,
        PROTECTION_CRC32_ECC16
    };

    /// The EEPROM has `bankCount` copies of it; `data` is the first, and may be null.
    CNVStorageSection(const char* name, CObject* parent, const std::uint8_t* data,
                      std::uint32_t size, eProtectionType protection, std::uint32_t bankCount);

    int Reset() override;
    int Standby(bool) override { return 0; }

    /// 1: it is sound, if need be after a repair.
    virtual std::uint32_t Validate(eProtectionType protection);
    virtual std::uint32_t Validate() { return Validate(protection_); }

  protected:
    std::span<const std::uint8_t> Data() const { return {data_.get(), size_}; }
    /// So many bytes, the least significant first.
    std::int32_t Number(std::size_t offset, std::size_t bytes = 1) const;

  private:
    HeapArray<std::uint8_t> data_;
    std::uint32_t size_ = 0;
    eProtectionType protection_;
};
