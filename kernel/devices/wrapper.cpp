#include "kernel/devices/wrapper.h"

#include "kernel/boot/patchbay.h"
#include "kernel/devices/core_control.h"
#include "kernel/diagnostics/statistics.h"
#include "kernel/image.h"
#include "kernel/link/services.h"
#include "kernel/power/power_state.h"

namespace {

/// The loader's address, if it gave one, before the image's.
std::uint64_t patched(const kor_patch<std::uint64_t>& patch, std::uint64_t address) {
    const std::uint64_t given = patch.get();
    return given ? given : address;
}

kor_status operate(kor_device* device, std::uint32_t operation, std::uint64_t argument) {
    return KOR_DEV_CALL("wispwrap", kor_dispatch, device, operation, argument, nullptr);
}

kor_status start(kor_device* wrapper) {
    const kor_platform& platform = KOR_image.platform;
    if (wrapper->registers == 0)
        KOR_dev_configure_mmio(
            wrapper, patched(_kor_patch_KOR_cpu_wrapper_physical_address, platform.wrapper),
            platform.wrapper_size);
    if (!KOR_dev_is_mapped(wrapper)) {
        for (const kor_platform_device& part : platform.devices)
            if (part.size)
                KOR_dev_configure_mmio(part.device, wrapper->registers + part.offset, part.size);
        KOR_dev_configure_mmio(KOR_DEV_WISP,
                               patched(_kor_patch_KOR_cpu_physical_address, platform.core), 0);
    }
    if (KOR_ST_IS_ERROR(KOR_dev_map_registers(wrapper))) return KOR_ST_BAD_CONFIGURATION;

    for (const kor_platform_device& part : platform.devices)
        if (const kor_status status = operate(part.device, KOR_DEV_START, 0);
            KOR_ST_IS_ERROR(status))
            return status;
    if (const kor_status status = operate(KOR_DEV_WISP, KOR_DEV_START, 0)) return status;
    if (const kor_status status = _kor_link_start()) return status;
    _kor_statistics_start();
    return KOR_ST_OK;
}

void sleep(std::uint32_t state) {
    const bool loses_context = !_kor_power_state_retains_context(state);
    const auto parts = KOR_image.platform.devices;
    for (std::size_t i = parts.size(); i-- > 0;)
        if (parts[i].is_in_step(loses_context)) operate(parts[i].device, KOR_DEV_HIBERNATE, state);
    operate(KOR_DEV_WISP, KOR_DEV_HIBERNATE, state);
}

void wake(std::uint32_t state) {
    const bool lost_context = !_kor_power_state_retains_context(state);
    operate(KOR_DEV_WISP, KOR_DEV_RESUME, state);
    for (const kor_platform_device& part : KOR_image.platform.devices)
        if (part.is_in_step(lost_context)) operate(part.device, KOR_DEV_RESUME, state);
}

KOR_METHOD_TABLE kor_method block[] = {KOR_METHOD(KOR_dev_wispwrap_v2_dispatch),
                                       _kor_dev_bad_method, _kor_dev_bad_method};
constinit kor_device wrapper_device(block);

} // namespace

constinit kor_device* const KOR_DEV_WISPWRAP = &wrapper_device;

kor_status KOR_dev_wispwrap_v2_dispatch(kor_device* device, std::uint32_t operation,
                                        std::uint64_t argument, void* out) {
    const auto state = static_cast<std::uint32_t>(argument);
    switch (operation) {
    case KOR_DEV_START:
    case KOR_DEV_RESTART:
        return start(device);
    case KOR_DEV_NOTHING:
        return KOR_ST_OK;
    case KOR_DEV_HIBERNATE:
        sleep(state);
        return KOR_ST_OK;
    case KOR_DEV_RESUME:
        wake(state);
        return KOR_ST_OK;
    default:
        return _kor_dev_common_dispatch(device, operation, argument, out);
    }
}
