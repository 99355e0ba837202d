#pragma once

#include "chip/host/camera/camera_host.h"

#include <numeric>

namespace camera::demo {

/// The host keeps what the factory has measured for the projector's flood, which stays dark
/// without.
inline bool calibrate_flood(chip::CameraHost& camera, std::uint16_t channel,
                            unsigned microamperes) {
    constexpr unsigned unit = 25;
    const sSysCfgKeyGavrel key = {.current = static_cast<std::uint16_t>(microamperes / unit)};
    sCIspCmdChSysCfgKeySet command = {.type = sCIspCmdChSysCfgKeySet::projector_current,
                                      .size = sizeof(key)};
    std::memcpy(command.data, &key, sizeof(key));
    command.data[offsetof(sSysCfgKeyGavrel, checksum)] =
        static_cast<std::uint8_t>(-std::accumulate(command.data, command.data + sizeof(key), 0));
    return bool{camera.ask<CISP_CMD_CH_SYSCFG_KEY_SET>(channel, command)};
}

} // namespace camera::demo
