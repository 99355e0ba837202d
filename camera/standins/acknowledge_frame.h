#pragma once

#include "camera/bases/command.h"
#include "camera/records/frame_info.h"
#include "pellum/port/port.h"

namespace camera {

/// Tells the capture filter, if it waits for that, that it may arm the frame of a message.
inline void acknowledge_frame(std::span<const std::byte> extra) {
    if (extra.size() < sizeof(sFrameExtraInfo)) return;
    const auto ready = static_cast<SEMA>(load<sFrameExtraInfo>(extra.data()).semaAckReady);
    if (ready != 0) pellum::port::signal(ready);
}

} // namespace camera
