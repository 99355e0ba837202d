// Which of several cameras work, and whose results count.

#include "camera/filters/Algorithm/PDAF/clock.h"
#include "camera/filters/Algorithm/PDAF/filter/Cameras.h"

namespace PDAF {

void Cameras::applyMultiCamBehavior(std::size_t ch, const sMetaData& meta) {
    using enum PDAFMultiCamBehavior;
    // Only the master's frames update the flash state; frames of the other cameras go by the last
    // one known.
    if (meta.masterCam != 0) flashState_ = Channel::flashStateOf(meta);
    // A flash suspends every existing channel, whichever camera this frame is from. They come back
    // one by one, each with its own next frame.
    if (flashState_ == FlashState::PREFLASH || flashState_ == FlashState::STROBE)
        return each([](Channel& it) { it.suspend(false); });

    Channel* const channel = at(ch);
    if (channel == nullptr) return;
    const auto works = [&] {
        switch (behavior()) {
        case MASTER_ONLY:
            return meta.masterCam != 0;
        case WIDE_ONLY:
            return ch == WIDE_CAM_CH;
        case TELE_ONLY:
            return ch == TELE_CAM_CH;
        case NONE:
            return false;
        case ANY:
        case ALL:
        case WIDE_MASTER:
            return true;
        case UNSET:
            break;
        }
        PELLUM_CHECK_TEXT(ASSERT, "false", false);
        return false;
    };
    // Decided anew for each frame, so a changed behaviour needs no further call.
    if (works())
        channel->resume();
    else
        channel->suspend(true);
}

void Cameras::countHint(std::size_t ch) {
    constexpr std::uint64_t most = 9;
    const std::uint64_t bit = std::uint64_t{1} << ch;
    // A camera whose bit in seen_ is clear starts at 0, so its hints give 0, 1, 2 and so on, up to
    // 9.
    hints_[ch] = (seen_ & bit) != 0 ? std::min(hints_[ch] + 1, most) : 0;
    seen_ |= bit;
}

void Cameras::forgetHints(std::size_t ch) {
    seen_ |= std::uint64_t{1} << ch;
    hints_[ch] = 0;
}

// Sorts the enabled cameras into those without usable data and those locked on a target, then
// weighs the pair. It also changes state: a camera that isn't locked loses its hints.
Cameras::Verdict Cameras::judge() {
    constexpr std::uint64_t fresh = 500; // ms
    std::uint64_t unavailable = 0, locked = 0;
    for (std::size_t ch = 0; ch < count; ++ch) {
        const std::uint64_t bit = std::uint64_t{1} << ch;
        if (const Channel* const it = at(ch); it != nullptr && it->enabled()) {
            // An output counts as measured for 500 ms. An older one doesn't make its camera
            // unavailable.
            const Output output = it->getOutput();
            // One that rests, or is binned, has no new results.
            const bool measured = output.frameInfo.time + fresh > milliseconds();
            if (measured && !output.available) unavailable |= bit;
            if (output.status == Status::TRACKING && output.focusStable) locked |= bit;
        }
        if ((locked & bit) == 0) hints_[ch] = 0;
    }
    // A camera that lost its lock must start over: its next hint gives 0.
    seen_ &= locked;
    constexpr std::uint64_t wide = 1 << WIDE_CAM_CH, tele = 1 << TELE_CAM_CH;
    // The second camera is muted if the first is locked, the second has no data, and the first has
    // counted at least 2 hints, which from a cleared bit takes three.
    return {(unavailable & wide) != 0,
            (locked & wide) != 0 && (unavailable & tele) != 0 && hints_[WIDE_CAM_CH] > 1};
}

} // namespace PDAF
