#pragma once

#include "camera/controller/helpers.h"
#include "camera/wire/system_commands.h"

#include <array>
#include <bit>

namespace camera {

/// Which cameras belong together. The host says so with a session, or enables them one by one; then
/// they are one group.
struct CameraGroups {
    static constexpr std::uint8_t noGroup = 0xFF;

    bool bMultiCamSession = false;
    std::uint32_t activeChMask = 0; ///< the session's cameras, or those that have been enabled
    /// Each camera's group, and each group's cameras. Before the host has named any, all cameras
    /// are of the first group, which is empty.
    std::array<std::uint8_t, MAX_CHANNELS> syncGroupID = {};
    std::array<std::uint32_t, MAX_GROUPS> activeSyncGroupChMask = {};
    std::array<std::uint32_t, 2> joined = {}; ///< their frames, in the pipeline and in the history
    bool bMirrokPair = false; ///< the front colour and infrared cameras work together

    int activeChCnt() const { return std::popcount(activeChMask); }
    /// 0: the host has named none for it.
    std::uint32_t GroupOf(std::size_t ch) const {
        return syncGroupID[ch] == noGroup ? 1u << ch : activeSyncGroupChMask[syncGroupID[ch]];
    }
    bool IsJoined(std::size_t ch) const { return has_channel(joined[0] | joined[1], ch); }

    /// A camera that stops stays in its session. True: it was the last one without a session.
    bool Leave(std::size_t ch) {
        if (bMultiCamSession || activeChMask == 0) return false;
        activeChMask &= ~(1u << ch);
        if (activeChMask != 0) return false;
        syncGroupID = {};
        activeSyncGroupChMask = {};
        return true;
    }
};

} // namespace camera
