#pragma once
// What the hub's platform devices share. The kernel's operations reach them through the method in
// slot 0, as they reach every device; what only the hub asks of them are member functions.

#include "arch/change.h"
#include "kernel/devices/device.h"

/// `Device` has `kor_status dispatch(operation, argument, out)`.
template <typename Device>
class kor_hub_device : public kor_device {
  public:
    constexpr kor_hub_device(std::uint64_t physical, std::size_t bytes) : kor_device(block) {
        registers = physical;
        size = bytes;
    }

    kor_status operate(std::uint32_t operation, std::uint64_t argument = 0, void* out = nullptr) {
        return static_cast<Device*>(this)->dispatch(operation, argument, out);
    }

    std::uint32_t read(std::uint32_t offset) const { return arch::read32(registers + offset); }
    void write(std::uint32_t offset, std::uint32_t value) const {
        arch::write32(registers + offset, value);
    }
    void change(std::uint32_t offset, std::uint32_t cleared, std::uint32_t set) const {
        arch::change32(registers + offset, cleared, set);
    }

  protected:
    /// For what a device doesn't handle itself: it has nothing to do around a sleep.
    kor_status dispatch_common(std::uint32_t operation, std::uint64_t argument, void* out) {
        if (operation >= KOR_DEV_NOTHING && operation <= KOR_DEV_RESUME) return KOR_ST_OK;
        if (operation == KOR_DEV_GET_METHOD && argument >= slots) return KOR_ST_INVALID_ARGUMENT;
        return _kor_dev_common_dispatch(this, operation, argument, out);
    }

  private:
    static kor_status dispatch_method(kor_device* device, std::uint32_t operation,
                                      std::uint64_t argument, void* out) {
        return static_cast<Device*>(device)->dispatch(operation, argument, out);
    }
    static constexpr std::size_t slots = 3;
    static inline const kor_method block[slots] = {KOR_METHOD(dispatch_method), _kor_dev_bad_method,
                                                   _kor_dev_bad_method};
};
