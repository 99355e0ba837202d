#pragma once
// What a host does about a camera's lens: it reads what the factory has measured, and sends the
// gains that make up for it. Without them the firmware corrects no shading and maps no tones
// locally.

#include "chip/host/camera/camera_host.h"

#include <memory>

namespace chip {

/// For a sensor whose array has this size. Null if the module isn't calibrated.
std::unique_ptr<sCIspCmdVemraChLSCConfigure> read_shading(CameraHost& camera, std::uint16_t channel,
                                                          std::uint16_t width, std::uint16_t height);
/// Before the channel is configured.
CameraHost::Status send_shading(CameraHost& camera, std::uint16_t channel, sCIspCmdVemraChLSCConfigure& grids);

/// Both, for the array of the channel's largest configuration; and starts the tone curve.
bool start_shading_and_tones(CameraHost& camera, std::uint16_t channel);

} // namespace chip
