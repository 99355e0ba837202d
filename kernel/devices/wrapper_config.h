#pragma once
// Settings of the wrapper around a coprocessor core, kept over a loss of power.

#include "kernel/devices/device.h"

#include <cstdint>

struct dev_wrapper_config_v3 : kor_device {
    constexpr dev_wrapper_config_v3();

    std::uint32_t settings = 0; ///< the bits of the register that belong to the operations below
    bool option = false;
    bool unsupported = false; ///< this wrapper lacks the register that starts it
};
extern dev_wrapper_config_v3 KOR_dev_wisp_config;

/// Operations besides the common ones; each sets a field of the settings.
enum : std::uint32_t {
    KOR_WRAPPER_SET_BIT_0 = 20,
    KOR_WRAPPER_SET_BITS_8 = 21, ///< eight bits
    KOR_WRAPPER_NOTHING = 22,
    KOR_WRAPPER_SET_BITS_16 = 23, ///< four bits
};
