/*
 * Keeps a few register fields of a device alive across a loss of power. Requests come in through
 * dispatch, whose setters change single fields in the hardware at once; hibernate copies those
 * fields into the object, and resume writes them back before it sets the enable bits. A start maps
 * the registers and then takes the same path as a resume, so the object's initial values become
 * the first settings.
 */
#include "kernel/devices/wrapper_config.h"

#include "arch/change.h"

#include <initializer_list>

namespace {

constexpr std::uint32_t settings_register = 0x40;
constexpr std::uint32_t option_register = 0x400;
constexpr std::uint32_t option_bit = 1 << 10;
constexpr std::uint32_t enable_register = 0x80c;
constexpr std::uint32_t enable_bits = 0x60000003;

constexpr std::uint32_t bit_0 = 1, bits_8 = 0xff << 8, bits_16 = 0xf << 16;

dev_wrapper_config_v3& self(kor_device* device) {
    return *static_cast<dev_wrapper_config_v3*>(device);
}

void change(const kor_device* handle, std::uint32_t offset, std::uint32_t mask,
            std::uint32_t value) {
    // Cutting the value to the mask keeps an oversized argument out of the neighbouring fields:
    // 0x1f for the four bits at 16 arrives as 0x1f0000 and leaves as 0xf0000.
    arch::change32(KOR_DEV_REGISTER("wrapper_config", handle, offset), mask, value & mask);
}

kor_status resume(const dev_wrapper_config_v3& config) {
    for (const std::uint32_t field : {bits_8, bit_0, bits_16})
        change(&config, settings_register, field, config.settings);
    change(&config, option_register, option_bit, config.option ? option_bit : 0);
    // The settings and the option are already in the registers when this status goes back; just
    // the enable step is left out.
    if (config.unsupported) return KOR_ST_NOT_SUPPORTED;
    change(&config, enable_register, enable_bits, enable_bits);
    return KOR_ST_OK;
}

void hibernate(dev_wrapper_config_v3& config) {
    // The setters write the register alone, so this read is where their effect reaches the object.
    // A resume without it would bring back older values.
    config.settings = arch::read32(KOR_DEV_REGISTER("wrapper_config", &config, settings_register)) &
                      (bit_0 | bits_8 | bits_16);
}

kor_status start(dev_wrapper_config_v3& config) {
    if (const kor_status status = KOR_dev_map_registers(&config); KOR_ST_IS_ERROR(status))
        return status;
    return resume(config);
}

kor_status dispatch(kor_device* device, std::uint32_t operation, std::uint64_t argument,
                    void* out) {
    const auto value = static_cast<std::uint32_t>(argument);
    switch (operation) {
    case KOR_DEV_START:
        return start(self(device));
    case KOR_DEV_NOTHING:
    case KOR_DEV_RESTART:
    case KOR_WRAPPER_NOTHING:
        return KOR_ST_OK;
    case KOR_DEV_HIBERNATE:
        hibernate(self(device));
        return KOR_ST_OK;
    case KOR_DEV_RESUME:
        return resume(self(device));
    case KOR_WRAPPER_SET_BIT_0:
        change(device, settings_register, bit_0, value);
        return KOR_ST_OK;
    case KOR_WRAPPER_SET_BITS_8:
        change(device, settings_register, bits_8, value << 8);
        return KOR_ST_OK;
    case KOR_WRAPPER_SET_BITS_16:
        change(device, settings_register, bits_16, value << 16);
        return KOR_ST_OK;
    default:
        return _kor_dev_common_dispatch(device, operation, argument, out);
    }
}

KOR_METHOD_TABLE kor_method block[] = {KOR_METHOD(dispatch), _kor_dev_bad_method,
                                       _kor_dev_bad_method, _kor_dev_bad_method};

} // namespace

constexpr dev_wrapper_config_v3::dev_wrapper_config_v3() : kor_device(block) {}

constinit dev_wrapper_config_v3 KOR_dev_wisp_config;
