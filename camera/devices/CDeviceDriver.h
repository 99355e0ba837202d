#pragma once
// What every driver of the camera has, whether its device is a block of the chip or sits on a bus:
// where its registers are or what it is called, and the calibration data of its module.

#include "pellum/objects/CObject.h"

enum eRegisterBankSelection : std::uint32_t {
    REGISTER_BANK_SELECTION_0,
    REGISTER_BANK_SELECTION_1,
    REGISTER_BANK_SELECTION_TOTAL
};

/// A row of a register table.
struct sRegisterSetting {
    std::uint32_t offset; ///< in bytes, from the block's base
    std::uint32_t value;
};
static_assert(sizeof(sRegisterSetting) == 8);

class CDeviceDriver : public CObject {
  public:
    static constexpr std::uint64_t noId = 0xFFFFFFFF;

    CDeviceDriver(const char* name, CObject* parent, void* base);
    /// For a block with two sets of registers: one is written while the other is at work.
    CDeviceDriver(const char* name, CObject* parent, void* bank0, void* bank1);
    CDeviceDriver(const char* name, CObject* parent, unsigned long id);

    using CObject::Info;
    int Info() const override;

    virtual std::uint64_t IDGet() const { return noId; }
    virtual std::uint64_t SecondaryIDGet() const { return noId; }
    virtual std::uint32_t NVMDataSizeGet() { return nvmDataSize_; }
    virtual std::uint8_t* NVMDataBufferGet() { return nvmData_; }
    virtual std::uint32_t CounterGet() { return counter_; }
    virtual void CounterAdd(unsigned int n) { counter_ += n; }
    virtual void CounterClear() { counter_ = 0; }
    virtual void* BaseAddressGet() { return baseAddr_; }
    virtual int Reset() = 0;
    virtual int Standby(bool enter) = 0;
    virtual std::uint32_t IDBasedGet() { return idBased_; }

    /// Writes a table of sRegisterSetting, `size` bytes long, in its order.
    virtual void RegisterSettingsLoad(const void* table, unsigned long size) {
        RegisterSettingsLoad(baseAddr_, table, size);
    }
    /// The same for somebody else's block.
    static void RegisterSettingsLoad(const void* base, const void* table, unsigned long size);
    virtual void RegisterBankSelect(eRegisterBankSelection bank);

  protected:
    /// Drivers of buses and supplies keep their state in the word that IDBasedGet() answers.
    enum class DeviceState : std::uint32_t { reset, standby, active };
    void DeviceStateSet(DeviceState state) { idBased_ = static_cast<std::uint32_t>(state); }

    std::uint64_t id_ = noId;
    void* baseAddr_ = nullptr;
    void* bank0Addr_ = nullptr;
    void* bank1Addr_ = nullptr;
    std::uint32_t bankInUse_ = 0;
    std::uint32_t upperBankInUse_ = 0; ///< 1: the bank in use lies at the higher address
    std::uint32_t idBased_ = 0;
    std::uint8_t* nvmData_ = nullptr; ///< from new[]; sensors free it
    std::uint32_t nvmDataSize_ = 0;   ///< how much of it is valid
    std::uint32_t counter_ = 0;

  private:
    void UseBank(eRegisterBankSelection bank);
};
