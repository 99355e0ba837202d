#include "camera/filters/Algorithm/3A/focus/state.h"

#include "camera/common/services/CMotionService.h"
#include "pellum/make.h"

using aaa::focus::renew;

namespace {

struct CoreName {
    CoreName(const CObject& filter, std::size_t number) {
        filter.NameAppend(text, "Dev", int(number));
    }
    char text[CObject::nameSize];
};

} // namespace

af::Cameras::Cameras(CObject& filter, std::size_t chTot, aaa::Services& world) : services(world) {
    PELLUM_CHECK(ASSERT, chTot > 0);
    PELLUM_CHECK(ASSERT, chTot <= ISP_CAMERA_CHANNEL_TOT);
    // Each camera has a partner, if only one that never starts.
    for (std::size_t i = 0; i < chTot + chTot % 2; ++i) {
        state[i] = pellum::make<sCAFCameraFocusState>("cameraFocusState", *this, i, filter);
    }
}

af::Cameras::~Cameras() = default;

std::size_t af::Cameras::totActiveCh() const {
    std::size_t started = 0;
    EachStarted([&](const sCAFCameraFocusState&) { ++started; });
    return started;
}

void af::Cameras::EndSuspension() {
    bracket.state = Bracket::none;
    EachStarted([](sCAFCameraFocusState& it) { it.stream.suspended = false; });
}

sCAFCameraFocusState::sCAFCameraFocusState(af::Cameras& cameras, std::size_t number,
                                           CObject& filter)
    : all(cameras), channel(number),
      core(CoreName(filter, number).text, &filter, cameras.services) {}

void sCAFCameraFocusState::ChannelResetState() {
    wishes = {};
    slave = {};
    regions = {};
    const auto relies = [this](const auto& it) {
        return it && it.get() != this && it->historyCount != 0;
    };
    if (std::ranges::none_of(all.state, relies)) {
        all.switches = {};
        all.multi = {};
        all.bracket = {};
        all.lowLightProfile = all.referenceScanEnable = all.flashPairing = false;
        all.updateSuspended = false;
    }
    core.Reset();
    ChannelStart();
}

void sCAFCameraFocusState::TorchSet(bool on) {
    all.torchOf = on ? this : nullptr;
    all.lowLightProfile = on;
}

/// Another camera's torch still counts.
void sCAFCameraFocusState::StreamEnded() {
    if (all.torchOf == this) TorchSet(false);
}

void sCAFCameraFocusState::ChannelStart() {
    // A flash that was cut off had only lent it.
    if (stream.bInFlash) wishes.continuous = wishes.continuousRequested;
    stream = {.seen = all.services.time_code()};
    request = {};
    wishes.focusNow.lock = 0; // phase detection begins without one, and the hint would wait for it
    phase = {};
    slave.Forget();
    slave.searching = false;
    slave.saved.count = 0;
    renew(pdaf);
    renew(hint);
    hinting = {};
    // The lens was parked, and the hint would take what it shows there for the sharp picture.
    hinting.missed = true;
    plan = {};
    const aaa::focus::Weights weights = core.GetWindowWeight(); // the host's, as its windows are
    core.Reset();
    core.SetWindowWeight(weights);
    core.EnableContinuousFocus(wishes.continuous);

    hint.motion.previous = hint.motion.gravity = all.services.gravity().value_or(_sVector3d{});
    if (const CMotionService* const motion = CMotionService::instance)
        motion->GetQuaternionByTs(0, &stream.attitude, false);
}

bool sCAFCameraFocusState::Rests() const {
    constexpr aaa::u32 longest_gap_us = 2'000'000; // one that follows may send only each 24th frame
    const aaa::u64 gap = all.services.time_code() - stream.seen;
    return all.services.microseconds(std::min<aaa::u64>(gap, ~aaa::u32{})) > longest_gap_us;
}

void sCAFCameraFocusState::ContinuousSet(bool on) {
    wishes.continuous = on;
    // Or a search, of its own or of a slave's, would switch it on again.
    if (!on) stream.oneShotFromContinuous = false, stream.startMode = 0;
    core.EnableContinuousFocus(on);
}

void sCAFCameraFocusState::SearchWholeRange() {
    if (plan.whole.count != 0) {
        plan.positions = plan.whole;
        plan.Restrict(all.switches.rangeRestriction);
        core.SetSearchPosition(plan.positions.table.data(), aaa::u16(plan.positions.count));
    }
    hint.ResetFocusHintParams();
    request.timing = false; // this search also answers the one that waits for phase detection
}

bool sCAFCameraFocusState::EndSlaveSearch() {
    if (!std::exchange(slave.searching, false)) return false;
    core.ResetSlaveWindowID();
    core.MatrixModeOverrideDefaultPosition(-1);
    const auto saved = static_cast<aaa::u16>(std::exchange(slave.saved.count, 0));
    return core.SetSearchPosition(slave.saved.table.data(), saved);
}

void sCAFCameraFocusState::ResetFocusHintParams() {
    hint.ResetFocusHintParams();
    hinting.delay = {};
    request.timing = false;
}
