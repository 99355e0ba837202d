#pragma once
// The subjects of the demonstration that have files of their own. False when the firmware is
// silent.

#include "chip/host/pellum/command_sender.h"

namespace chip {
class CameraSystem;
}

namespace camera::demo {

bool lend(chip::PellumHost& host, chip::CommandSender& io);
bool debug(chip::PellumHost& host);
bool dump(chip::PellumHost& host, chip::CommandSender& io);
/// A camera's calibration, its modes, and the rate at which it really streams.
bool show_module(chip::CameraSystem& system, std::uint16_t channel);
/// The filters, pipes and pools of a channel that streams.
bool show_graph(chip::PellumHost& host, unsigned channel);
bool show_lens_and_torch(chip::CameraSystem& system);
/// Streams so many processed pictures from the wide camera, saves the last as camera.png, and
/// then one with the focus windows.
bool take_pictures(chip::CameraSystem& system, unsigned count);
/// A chart of the host's own; it is saved as camera-turned.png.
bool warp_and_search(chip::CameraSystem& system);

} // namespace camera::demo
