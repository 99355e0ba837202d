#include "camera/common/trace.h"
#include "camera/filters/Algorithm/3A/exposure/AEChannel.h"
#include "pellum/make.h"

namespace {

/// By use case, a bit for each channel.
constexpr std::uint32_t channelTable[AE_MULTICH_TOTAL] = {0b1, 0b1000, 0b100, 0b1, 0b11, 0b110011};

std::uint32_t channels_of(eAEMultiChUseCase eUseCase) {
    PELLUM_CHECK_TEXT(ASSERT, "(eUseCase < AE_MULTICH_TOTAL) && (eUseCase >= AE_MULTICH_DEFAULT)",
                      eUseCase < AE_MULTICH_TOTAL);
    return channelTable[eUseCase];
}

} // namespace

CAEVemra::CAEVemra(const char* name, CObject* parent, int priority, eAEMultiChUseCase useCase)
    : ChannelFilter(name, parent, priority, channels_of(useCase)) {
    TracePoint(KTRACE_EVENT_AE_CREATED);
    if (useCase == AE_MULTICH_IR) return; // that filter has a core and a task of its own kind
    for (std::size_t ch = 0; ch < channelCount_; ++ch) {
        if (!ChannelInMF(ch)) continue;
        char coreName[nameSize];
        auto* const core = new (std::nothrow)
            CAEAFE(NameAppend(coreName, "Dev", int(ch)), this, aaa::firmware_services());
        records_[ch] = pellum::make<AEChannel>("caeRec", *this, ch, core);
    }
    const SEMA signal = patience_.Signal();
    Spawn(18432, 1, &signal, true);
}

CAEVemra::~CAEVemra() = default;

int CAEVemra::DbgLevelSet(int level) {
    EachRecord([&](AEChannel& channel) { channel.Core().DbgLevelSet(level); });
    return CAEBase::DbgLevelSet(level);
}

int CAEVemra::Info() const {
    CAEBase::Info();
    EachRecord([&](const AEChannel& channel) { channel.Info(Outputter()); });
    return 0;
}

void CAEVemra::ChannelStarted(std::size_t ch) {
    if (AEChannel* const channel = RecordOf(ch)) channel->Start();
    CAEBase::ChannelStarted(ch);
}

void CAEVemra::ChannelStopped(std::size_t ch) {
    if (AEChannel* const channel = RecordOf(ch)) channel->ChannelCleanUp();
    CAEBase::ChannelStopped(ch);
}

void CAEVemra::Stopped() {
    EachRecord([](AEChannel& channel) { channel.ChannelCleanUp(); });
    CAEBase::Stopped();
}

void CAEVemra::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** ref, std::size_t size,
                               void* data) {
    AEChannel* const channel = RecordOf(InputPinChannel(pin));
    const std::size_t input = pin % CAE_INPUT_TOT;
    PELLUM_CHECK_TEXT(ASSERT, "0", channel != nullptr && input <= CAE_INPUT_HDR);
    if (input == CAE_INPUT_STATS) {
        PELLUM_CHECK_TEXT(PRE, "ref[1] != 0", count > 1 && ref[1] != nullptr);
        channel->TakeFrame(ref[0], ref[1], count > 2 ? ref[2] : nullptr);
    } else if (size >= sizeof(sAEHDRExposureOutputMeta)) {
        const auto ratio = camera::load<sAEHDRExposureOutputMeta>(data);
        if (ratio.changed) channel->Core().SetExposureRatio(ratio.mode, ratio.value);
    }
    CAEBase::BufferProcessor(pin, count, ref, size, data);
}

// --- commands that wait for frames ---------------------------------------------------------------

bool CAEVemra::WaitForFrames(AEChannel& channel) {
    constexpr std::uint32_t patience_ms = 4000; // in which a slow camera has taken eight frames
    if (waiting_ != nullptr) return false;
    waiting_ = &channel;
    CmdDeferringRequest();
    patience_.Start(patience_ms);
    return true;
}

void CAEVemra::EndWait(const AEChannel& channel, bool success) {
    if (waiting_ != &channel) return;
    waiting_ = nullptr;
    patience_.Stop();
    success ? CmdAcknowledge() : CmdAbandon();
}

int CAEVemra::SignalProcessor(SEMA) {
    if (waiting_ != nullptr) waiting_->GiveUp();
    return 0;
}

// --- cameras in step -----------------------------------------------------------------------------

void CAEVemra::AutoResume(std::uint32_t channels, bool keepExposure) {
    if (autoResumeMask_ == 0) return;
    autoResumeMask_ &= ~channels;
    if (autoResumeMask_ == 0) records_[std::exchange(autoResumeChannel_, 0)]->Resume(keepExposure);
}

bool CAEVemra::IsNewest(std::uint32_t syncTag) {
    // A camera whose partner has left it takes frames without a tag.
    if (syncTag != 0 && newestSyncTag_ && camera::frames_between(*newestSyncTag_, syncTag) < 0)
        return false;
    newestSyncTag_ = syncTag;
    return true;
}
