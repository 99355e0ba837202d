#pragma once
// What a host does about a camera's lens: it reads what the factory has measured, and sends the
// gains that make up for it. Without them the firmware corrects no shading and maps no tones
// locally.

#include "chip/host/camera/camera_host.h"

#include <memory>

namespace chip {

/// For the whole sensor, which the first configuration shows. Null if the module isn't calibrated.
std::unique_ptr<sCIspCmdVemraChLSCConfigure> read_shading(CameraHost& camera,
                                                          std::uint16_t channel);
/// Before the channel is configured.
CameraHost::Status send_shading(CameraHost& camera, std::uint16_t channel,
                                sCIspCmdVemraChLSCConfigure& grids);

/// All that a host normally sends before a stream of colours: both of these, which colours may be
/// white, and the start of the tone curve.
bool start_shading_and_tones(CameraHost& camera, std::uint16_t channel);

} // namespace chip
