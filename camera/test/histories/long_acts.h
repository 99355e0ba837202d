#pragma once
// Acts that take more than a few commands: a host's work with frames, pictures and plans of its
// own.

#include "camera/test/histories/Device.h"

namespace camera::test {

/// Ends the camera's stream, keeps some of its frames in files, and shows them in the sensor's
/// place.
void replay(Device& it, std::uint16_t channel, unsigned value);
/// The next stream shows them, too. Without frames: it shows the sensor's.
void order_replay(Device& it, std::uint16_t channel, unsigned frames);

/// Ends the camera's stream, and makes the picture of a raw frame again.
void develop(Device& it, std::uint16_t channel, unsigned value);

/// Has the engine warp a picture of the host's own. The session for it may stay open.
void warp(Device& it, std::uint16_t channel, unsigned value);

/// A burst of frames that the host has planned one by one, in any of the ways that there are.
void burst_as_planned(Device& it, std::uint16_t channel, unsigned value);

/// A set file that the host has for the camera's module.
void load_set_file(Device& it, std::uint16_t channel, std::uint32_t version, std::uint16_t bias);

} // namespace camera::test
