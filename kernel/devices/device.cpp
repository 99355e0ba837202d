/*
 * Gives devices their common base: a method that stops the kernel for empty slots, the lookup of a
 * method by slot, and the mapping of registers.
 */
#include "kernel/devices/device.h"

#include "kernel/memory/vm.h"

void _kor_dev_bad_method() { KOR_abort("!Mthd:%p", __builtin_return_address(0)); }

kor_status _kor_dev_common_dispatch(const kor_device* device, std::uint32_t operation,
                                    std::uint64_t argument, void* out) {
    if (operation != KOR_DEV_GET_METHOD) return KOR_ST_UNKNOWN_OPERATION;
    *static_cast<kor_method*>(out) = device->methods[argument];
    return KOR_ST_OK;
}

kor_status KOR_dev_map_registers(kor_device* handle) {
    KOR_ASSERT("device", handle != 0);
    if (KOR_dev_is_mapped(handle)) return KOR_ST_OK;
    const std::uintptr_t address =
        KOR_vm_map_device(handle->registers, handle->size ? handle->size : 1);
    if (address == 0) return KOR_ST_NO_MEMORY;
    // Address and flag change together: without the flag, a second call would map the mapped
    // address as if it were physical.
    handle->registers = address;
    handle->rdi_mapped |= 1;
    return KOR_ST_OK;
}

void KOR_dev_configure_mmio(kor_device* handle, std::uint64_t physical, std::size_t size) {
    handle->registers = physical;
    handle->size = size;
    handle->rdi_mapped = 0;
}
