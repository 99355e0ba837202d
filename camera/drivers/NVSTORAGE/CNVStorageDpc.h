#pragma once
// A module's defective pixels. Its sensor's driver knows the layout of an entry.

#include "camera/drivers/NVSTORAGE/VIRTUAL/CNVStorageSection.h"

class CNVStorageDpc : public CNVStorageSection {
  public:
    CNVStorageDpc(const char* name, CObject* parent, const std::uint8_t* data, std::uint32_t size,
                  std::uint32_t bankCount)
        : CNVStorageSection(name, parent, data, size, PROTECTION_CRC32_ECC16, bankCount) {}

    using CNVStorageSection::Validate;
    std::uint32_t Validate(eProtectionType protection) override {
        return CNVStorageSection::Validate(protection) != 0 &&
               (Number(0) == 0x11 || Number(0) == 0x21);
    }
    std::uint32_t DetermineFormat() const override { return HasList(); }

    std::int32_t GetCount() const { return HasList() ? Number(1, 2) : -1; }
    const std::uint8_t* GetPixelArray() const { return HasList() ? Data().data() + 3 : nullptr; }

  private:
    bool HasList() const {
        return Data().size() > 3 && (Data()[0] >> 4 == 1 || Data()[0] >> 4 == 2);
    }
};
