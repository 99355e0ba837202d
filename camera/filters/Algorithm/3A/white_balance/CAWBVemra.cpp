// The filter's life, and that of its channels.

#include "camera/common/trace.h"
#include "camera/filters/Algorithm/3A/white_balance/AWBChannel.h"
#include "pellum/make.h"

namespace {

/// By use case, a bit for each live channel.
constexpr unsigned channelTable[AWB_MULTICH_TOTAL] = {0b1, 0b100, 0b1, 0b11, 0b10011};

// Gives the mask that the base class gets before the constructor's body runs. Bit n stands for
// channel n, so 0b10011 means channels 0, 1 and 4. The use case is itself the index into the
// table, hence the check ahead of the lookup.
unsigned awb_channels_of(eAWBMultiChUseCase eUseCase) {
    PELLUM_CHECK_TEXT(ASSERT, "(eUseCase < AWB_MULTICH_TOTAL) && (eUseCase >= AWB_MULTICH_DEFAULT)",
                      eUseCase < AWB_MULTICH_TOTAL);
    return channelTable[eUseCase];
}

} // namespace

CAWBVemra::CAWBVemra(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase)
    : ChannelFilter(name, parent, priority, awb_channels_of(useCase)) {
    constexpr std::size_t stackSize = 16384;
    for (std::size_t ch = 0; ch < channelCount_; ++ch) {
        // A channel outside the mask keeps an empty record, which is why ChannelStarted and
        // ChannelStopped test what RecordOf gives them.
        if (!ChannelInMF(ch)) continue;
        PELLUM_MESSAGE(
            resetLogLevel,
            "AWB RESET: CAWBVemra::CAWBVemra channel %zu calling CAWBAFEFISKE::CAWBAFEFISKE", ch);
        char coreName[nameSize];
        records_[ch] = pellum::make<AWBChannel>("cawbDesc[ch] && cawbRec[ch]", *this, ch,
                                                NameAppend(coreName, "Dev"));
    }
    // The task starts after the loop because BufferProcessor looks up the records: they have to be
    // in place before a buffer can arrive.
    Spawn(stackSize, 0, nullptr, true);
    TracePoint(KTRACE_EVENT_AWB_CREATED);
}

/// The channels go while their filter is whole.
CAWBVemra::~CAWBVemra() { records_ = {}; }

int CAWBVemra::DbgLevelSet(int level) {
    EachRecord([=](AWBChannel& channel) { channel.Core().DbgLevelSet(level); });
    return CAWBBase::DbgLevelSet(level);
}

int CAWBVemra::Info() const {
    const int result = CAWBBase::Info();
    EachRecord([this](const AWBChannel& channel) { channel.Info(Outputter()); });
    return result;
}

int CAWBVemra::SuspendUponAEStableSet(std::size_t ch, std::uint8_t enable) {
    AWBChannel* const pcawbDesc = RecordOf(ch);
    PELLUM_CHECK(ASSERT, pcawbDesc);
    // Just the flag changes, with no message to the filter's task; being atomic, it can be written
    // while a frame runs.
    pcawbDesc->suspendUponAEStable = enable != 0;
    return 0;
}

int CAWBVemra::SuspendUponAEStableGet(std::size_t ch, std::uint8_t* enable) {
    const AWBChannel* const pcawbDesc = RecordOf(ch);
    PELLUM_CHECK(ASSERT, pcawbDesc);
    *enable = pcawbDesc->suspendUponAEStable;
    return 0;
}

void CAWBVemra::Stopped() {
    EachRecord([](AWBChannel& channel) { channel.CleanUp(); });
    CAWBBase::Stopped();
}

void CAWBVemra::ChannelStarted(std::size_t ch) {
    if (AWBChannel* const channel = RecordOf(ch)) channel->Start();
    CAWBBase::ChannelStarted(ch);
}

void CAWBVemra::ChannelStopped(std::size_t ch) {
    if (AWBChannel* const channel = RecordOf(ch)) channel->CleanUp();
    CAWBBase::ChannelStopped(ch);
}

void CAWBVemra::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** ref, std::size_t,
                                void*) {
    AWBChannel* const channel = RecordOf(InputPinChannel(pin));
    PELLUM_CHECK_TEXT(ASSERT, "pcawbRec && pcawbDesc", channel != nullptr);
    // Inputs are numbered consecutively within a channel, so the remainder is the input whichever
    // channel the pin belongs to. The references pass to the channel here.
    channel->Receive(static_cast<eCAWBInput>(pin % CAWB_INPUT_TOT), {ref, count});
}

AWBChannel::AWBChannel(CAWBVemra& filter, std::size_t channel, const char* coreName)
    : owner(filter), ch(channel), core(coreName, &filter, aaa::firmware_services()) {
    constexpr std::size_t queueDepth = 10;
    constexpr int debugLevel = 10;
    char suffix[] = "FSM0", name[CObject::nameSize];
    // Replaces the 0 at index 3, so channel 4 gets the suffix "FSM4". There is room for one digit,
    // so channel numbers have to stay below 10.
    suffix[3] = static_cast<char>('0' + ch);
    hFSM = CFSM::Instance()->Create(m_staAWBFSMDefinition, owner.NameAppend(name, suffix), this,
                                    STATE_AWB_IDLE, queueDepth, queueDepth, debugLevel);
    PELLUM_CHECK_TEXT(ASSERT, "pcawbDesc->hFSM != 0", hFSM != nullptr);
    sensorConfig.colorConfig = awb::slaveCameraColorConfigDefault;
}

AWBChannel::~AWBChannel() {
    // The machine goes while the members that its actions work on still exist. hFSM is a plain
    // pointer and frees nothing by itself.
    CFSM::Instance()->Delete(hFSM);
    PELLUM_MESSAGE(owner.resetLogLevel,
                   "AWB RESET: CAWBVemra::~CAWBVemra channel %zu calling CAWBAFEx::~CAWBAFEx", ch);
}

void AWBChannel::Start() {
    Suspend(false);
    lastFrameNumber = 0;
    lastHadNews = true;
    m_stReceivedMsg = {};
    totalStatInputCount = 0;
    for (const eCAWBInput input : {CAWB_INPUT_0, CAWB_INPUT_1}) {
        // Adds 1 for an input that is both connected and enabled. The count is taken anew at each
        // start, so a pipe changed between streams is noticed here.
        const std::size_t pin = owner.InputPinIndex(ch, 0, input);
        totalStatInputCount += owner.inputPipe_[pin] != nullptr && owner.inputPipeEnable_[pin];
    }
    Post(EV_AWB_START);
}

void AWBChannel::CleanUp() {
    Post(EV_AWB_STOP);
    // With this reference gone, Restore has nothing to post, so a flash cut short by the stop
    // can't bring an old result into the next stream.
    lastPosted.Release();
    m_stReceivedMsg = {};
}

void AWBChannel::Info(PellumPrinter print) const {
    print("  driver = %p [%s]\n", static_cast<const void*>(&core), core.NameGet());
    CFSM::Log(hFSM, print);
}

void AWBChannel::Post(eAWBEvents event) {
    const int rc = CFSM::PostCallback(hFSM, event, nullptr);
    PELLUM_CHECK(ASSERT, rc == 0);
}

void AWBChannel::Suspend(bool suspend) {
    core.Suspend(suspend);
    // Not a flash's white, but that to which the preview returns, or would have without a stop.
    if (suspend && !updateSuspended && previewGains) {
        // Unpacks the three gains into separate arguments. FSMProcess stores the raw white point
        // together with them, so the test of previewGains covers both.
        std::apply([this](auto... gain) { core.UpdateMatchedWBGain(gain...); }, *previewGains);
        core.SetRawWhitePoint(previewRawWhite);
    }
    // Set last, because the condition above needs the old value: a second suspend in a row must
    // not load the gains again.
    updateSuspended = suspend;
}
