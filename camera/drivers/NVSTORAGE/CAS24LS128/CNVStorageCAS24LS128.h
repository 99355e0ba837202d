#pragma once
// The serial EEPROM of older modules: 16 KiB in one bank, on the camera's I2C bus.

#include "camera/drivers/NVSTORAGE/VIRTUAL/CNVStorage.h"

class CSMBusController;

class CNVStorageCAS24LS128 final : public CNVStorage {
  public:
    /// A new driver, or null when nobody answers.
    static CNVStorage* IsAttached(CSMBusController* bus, const char* name, CObject* parent);

    int Reset() override { return 0; }

    // Both end at the first transfer that fails. A write comes back when the chip has stored it.
    std::uint32_t Read(int address, std::uint8_t* buf, std::uint32_t length) override;
    std::uint32_t Write(int address, const std::uint8_t* buf, std::uint32_t length) override;

    std::uint32_t SetBank(std::uint32_t bank) override { return bank == 0; }
    std::uint32_t GetCurrentBank() const override { return 0; }
    std::uint32_t GetBankCount() const override { return 1; }

  private:
    CNVStorageCAS24LS128(CSMBusController& bus, const char* name, CObject* parent);
    bool AwaitWriteCycle();

    CSMBusController& bus_;
};
