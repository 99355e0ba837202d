#pragma once
// Devices: a handle in data and a block of methods in the image's method table. Callers never ask
// for a device's class, they call the method of a slot.

#include "arch/mmio.h"
#include "kernel/abort.h"
#include "kernel/status.h"

#include <cstddef>
#include <cstdint>

using kor_method = void (*)();

/// For the slots that a class leaves empty: stops the kernel.
void _kor_dev_bad_method();

/// The head of every device.
struct kor_device {
    constexpr explicit kor_device(const kor_method* block) : methods(block) {}

    const kor_method* methods;
    std::uintptr_t registers = 0; ///< physical until mapped
    std::size_t size = 0;
    std::uint8_t rdi_mapped = 0; ///< bit 0
};

/// What every device does by the method in slot 0. Classes have operations of their own from 20 on.
enum kor_dev_operation : std::uint32_t {
    KOR_DEV_START = 1,
    KOR_DEV_NOTHING = 2,
    KOR_DEV_RESTART = 3,
    KOR_DEV_HIBERNATE = 4,  ///< argument: the power state
    KOR_DEV_RESUME = 5,     ///< argument: the power state
    KOR_DEV_GET_METHOD = 8, ///< argument: the slot; stores the method
};

/// A method by its place in the block, with the type that its callers rely on.
template <std::size_t index, typename Signature>
struct kor_slot;
template <std::size_t index, typename Result, typename... Arguments>
struct kor_slot<index, Result(Arguments...)> {
    using function = Result (*)(kor_device*, Arguments...);
    static function load(const kor_device* device) {
        const kor_method* const slot = &device->methods[index];
        if (*slot == _kor_dev_bad_method) [[unlikely]]
            KOR_abort("!Mthd:%p", static_cast<const void*>(slot));
        return reinterpret_cast<function>(*slot);
    }
};
using kor_dispatch = kor_slot<0, kor_status(std::uint32_t, std::uint64_t, void*)>;

/// Calls the slot of a device; `module` is the caller's name in a failure.
#define KOR_DEV_CALL(module, slot, device, ...)                                                    \
    ({                                                                                             \
        kor_device* const _device = (device);                                                      \
        const auto _fn = slot::load(_device);                                                      \
        KOR_ASSERT(module, _fn != 0);                                                              \
        _fn(_device __VA_OPT__(, ) __VA_ARGS__);                                                   \
    })

/// Makes a function an entry of a method block, without work at start.
#define KOR_METHOD(function) reinterpret_cast<kor_method>(&(function))
/// Where method blocks stand, all in one table.
#define KOR_METHOD_TABLE [[gnu::used, gnu::section("_kor_mtab")]] const

/// The operations that need no device: looks a method up, and refuses the rest.
kor_status _kor_dev_common_dispatch(const kor_device* device, std::uint32_t operation,
                                    std::uint64_t argument, void* out);

/// Maps the register window once.
kor_status KOR_dev_map_registers(kor_device* handle);
inline bool KOR_dev_is_mapped(const kor_device* handle) { return handle->rdi_mapped & 1; }
/// Moves the window of a device that isn't mapped yet, or not there any more.
void KOR_dev_configure_mmio(kor_device* handle, std::uint64_t physical, std::size_t size);

/// A register of a mapped device.
#define KOR_DEV_REGISTER(module, handle, offset)                                                   \
    ({                                                                                             \
        KOR_ASSERT(module, (handle)->rdi_mapped);                                                  \
        (handle)->registers + (offset);                                                            \
    })
