/*
 * Gives a driver 32-bit access to registers by their offset from a base address that is fixed at
 * construction. A concrete driver supplies Reset and Standby and reaches the hardware through
 * Read, Write and Change; these are const because they alter registers, not the object.
 */
#pragma once
// What the accelerator's drivers have in common: a block of registers.

#include "arch/change.h"
#include "pellum/objects/CObject.h"

class CDeviceDriver : public CObject {
  public:
    // Marks a driver that has no ID; Info then leaves the ID line out.
    static constexpr std::uint32_t noId = 0xFFFFFFFF;
    struct Setting {
        std::uint32_t offset, value;
    };

    CDeviceDriver(const char* name, CObject* parent, std::uintptr_t base)
        : CObject(name, parent), baseAddr_(base) {}

    using CObject::Info;
    int Info() const override;

    virtual std::int64_t IDGet() const { return -1; }
    virtual std::int64_t SecondaryIDGet() const { return -1; }
    virtual std::uint32_t CounterGet() const { return counter_; }
    virtual void CounterAdd(std::uint32_t events) { counter_ += events; }
    virtual std::uintptr_t BaseAddressGet() const { return baseAddr_; }
    virtual int Reset() = 0;
    virtual int Standby(bool enter) = 0;
    /// Writes a table that is `size` bytes long, in its order.
    virtual void RegisterSettingsLoad(const Setting* table, std::size_t size);

  protected:
    std::uint32_t Read(std::uint32_t offset) const { return arch::read32(baseAddr_ + offset); }
    void Write(std::uint32_t offset, std::uint32_t value) const {
        arch::write32(baseAddr_ + offset, value);
    }
    // The bits to clear come before the bits to set, so a pure enable passes 0 first.
    void Change(std::uint32_t offset, std::uint32_t cleared, std::uint32_t set) const {
        arch::change32(baseAddr_ + offset, cleared, set);
    }

    std::uint32_t id_ = noId;
    const std::uintptr_t baseAddr_;
    std::uint32_t counter_ = 0;
};
