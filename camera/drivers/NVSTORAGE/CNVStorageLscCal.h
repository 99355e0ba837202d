#pragma once
// A module's lens shading. Its sensor's driver knows the layout.

#include "camera/drivers/NVSTORAGE/VIRTUAL/CNVStorageSection.h"

class CNVStorageLscCal : public CNVStorageSection {
  public:
    CNVStorageLscCal(const char* name, CObject* parent, const std::uint8_t* data,
                     std::uint32_t size, std::uint32_t bankCount)
        : CNVStorageSection(name, parent, data, size, PROTECTION_CRC32_ECC16, bankCount) {}
};
