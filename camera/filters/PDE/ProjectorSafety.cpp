#include "camera/filters/PDE/ProjectorSafety.h"

#include "camera/common/SysUtil.h"
#include "camera/filters/PDE/CPDEProc.h"

#include <algorithm>
#include <cstdlib>

bool ProjectorSafety::Run(eCIspProjectorSubMode mode, std::uint32_t matches) const {
    // Grid points at which the engine has found the dots' pattern. With dots it finds them nearly
    // everywhere, unless something is too close, and in a flood there are none. These guard eyes:
    // never raise the first, and never lower the second.
    constexpr std::uint32_t flood_most = 2500, dots_least = 10000;
    const bool safe =
        mode == CISP_PROJECTOR_SUBMODE_IRFLOOD ? matches < flood_most : matches > dots_least;
    PELLUM_MESSAGE(filter_.DbgLevelGet(), "FPD: SubMode=%d, PSB=%d, Result=%d (FMax:%d PMin:%d)",
                   mode, matches, safe, flood_most, dots_least);
    return safe;
}

void ProjectorSafety::Notify(const sMetaData& meta, bool safe) {
    constexpr std::uint32_t forced_retry = 3, covered = 1 << 16;
    // One that has waited for the engine or the host is measured after newer ones.
    const bool isOld = meta.timestamp < coveredTime_;
    if (safe && (told_ == State::safe || isOld)) return;
    if (!safe && filter_.properties.attentionRetry == forced_retry &&
        pattern_of(meta) == CISP_PROJECTOR_SUBMODE_SPARSE_LOWPOWER) {
        PELLUM_MESSAGE(filter_.DbgLevelGet(), "Camera Covered - force projector on");
        safe = true;
    }
    const sWordPair time = sWordPair::of(meta.timestamp);
    const std::uint32_t words[] = {pattern_of(meta) | (safe ? 0 : covered), meta.frameCount,
                                   time.low, time.high};
    // One that gets lost is told again with the next frame.
    const bool told = filter_.PostToCapture(std::as_bytes(std::span(words)));
    told_ = told ? safe ? State::safe : State::covered : State::unknown;
    if (safe || isOld) return;
    coveredAt_ = meta.frameCount;
    // A replayed film's times may run ahead of the clock, and would outdate all that follows.
    coveredTime_ = std::min(meta.timestamp, IspTimeCodeGet());
}

void ProjectorSafety::Trust(const sMetaData& meta) {
    constexpr int recent = 30; // frames: a spared projector's dots come in one of eleven
    const auto later = static_cast<int>(meta.frameCount - coveredAt_); // or earlier: it has waited
    if (told_ != State::covered || std::abs(later) > recent) Notify(meta, true);
}
