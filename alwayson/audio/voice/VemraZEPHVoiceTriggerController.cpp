#include "alwayson/audio/voice/VemraZEPHVoiceTriggerController.h"

#include "alwayson/audio/voice/check.h"

namespace voice {

namespace {

using Controller = VemraZEPHVoiceTriggerController;
using Queue = VemraZEPHVoiceTriggerKORQueue;
using audio::AudioPacketHeader;

constexpr char banner[] = "VemraZEPHVoiceTriggerController v1.0 (" __DATE__ " " __TIME__ ")";

/// The format takes the count, the phrase's sample time and time stamp, the time, and the delay.
void log_event(const char* format, std::uint32_t count, const TriggerPlace& place) {
    const std::uint64_t now = OSPRY_get_current_timestamp();
    AUDIO_LOG(format, count, place.sampleTime, place.timeStamp, now, now - place.timeStamp);
}

/// As much of it as fits.
OSPRYResult answer_cut(OSPRYRequest& request, OSPRYBytes bytes) {
    return request.answerBytes(bytes.first(std::min(bytes.size(), request.reply.size())));
}

} // namespace

std::span<std::byte> OSPRY_scratch_buffer_get() {
    alignas(16) static constinit std::byte buffer[40960]{};
    return buffer;
}

// --- the start --------------------------------------------------------------------------------

Controller::VemraZEPHVoiceTriggerController() {
    mProperties[kPropertyInputNode] = audio::node::callback;
    mProperties[kPropertyState] = state::constructed;
    mProperties[kPropertyBytesPerSample] = 2;
    mProperties[kPropertyChannelCount] = 1;
    mProperties[kPropertySampleRate] = 16000;
}

OSPRYResult Controller::start(SendTrigger inSendTriggerFunc, void* context) {
    AUDIO_REQUIRE_POINTER(inSendTriggerFunc, OSPRY_ERR_BAD_ARGUMENT);
    mSendTrigger = inSendTriggerFunc;
    mSendTriggerContext = context;

    const std::span<std::byte> buffer = OSPRY_scratch_buffer_get();
    mProperties[kPropertyConfigBufferSize] = buffer.size();
    AUDIO_REQUIRE(!(0 == mProperties[kPropertyConfigBufferSize]), OSPRY_ERR_NO_RESOURCES);
    mProperties[kPropertyConfigBufferAddress] = reinterpret_cast<std::uintptr_t>(buffer.data());
    VemraZEPHVoiceTriggerEngine::Get().SetConfigurationBuffer(buffer);
    mProperties[kPropertyEngineValue] = VemraZEPHVoiceTriggerEngine::Get().GetEngineValue();

    Queue::Get().setCallback(
        [](void* self, const auto& message) { static_cast<Self*>(self)->_processMsg(message); },
        this);
    mProperties[kPropertyQueueThreadPriority] = Queue::priority;
    mProperties[kPropertyQueueThreadStackSize] = Queue::stackSize;
    return OSPRY_OK;
}

void Controller::systemReady(RunLoop& loop) {
    mProperties[kPropertyState] = state::ready;
    autoShutoff_.init<&Self::_autoShutoff>(this);
    autoShutoff_.interval = VemraZEPHVoiceTriggerEngine::Get().GetAutoShutoffInterval() * 1000ull;
    loop.addEventSource(&autoShutoff_);
    mTestHarness.init(loop);
    AUDIO_LOG("VoiceTrig ready!! <%s>", banner);
}

OSPRYResult Controller::setKeshamInfo(const audio::KeshamInfo& info) {
    return VemraZEPHVoiceTriggerEngine::Get().SetKeshamInfo(info);
}

// --- the host's requests ----------------------------------------------------------------------

OSPRYResult Controller::getProperty(std::uint32_t id, OSPRYRequest& request) {
    const kor_lock_guard guard(mLock);
    AUDIO_REQUIRE(request.reply.size() >= sizeof(uint32_t), OSPRY_ERR_NO_RESOURCES);
    if (id >= kPropertyCount) return OSPRY_ERR_UNSUPPORTED;
    mProperties[kPropertyQueueDepth] = Queue::Get().count();
    return request.answerWord(mProperties[id]);
}

OSPRYResult Controller::setProperty(std::uint32_t id) const {
    return AUDIO_FAILURE(id <= kPropertyTriggerCount ? OSPRY_ERR_NOT_WRITABLE
                                                     : OSPRY_ERR_BAD_ARGUMENT);
}

OSPRYResult Controller::processCommand(std::uint32_t code, OSPRYRequest& request) {
    static constexpr OSPRYHandler<Self> commands[] = {
        {command::ping, 0, OSPRY_method<&Self::_ping>},
        {command::hello, 0, OSPRY_method<&Self::_hello>},
        {command::configure, 0, OSPRY_method<&Self::_configure>},
        {command::start, 0, [](Self& self, OSPRYRequest&) { return self._start(); }},
        {command::reset, 0, [](Self& self, OSPRYRequest&) { return self._reset(); }},
        {command::test, 0,
         [](Self& self, OSPRYRequest& r) { return self.mTestHarness.processCommand(r); }},
    };
    const kor_lock_guard guard(mLock);
    return OSPRY_serve(commands, *this, code, request).value_or(OSPRY_ERR_UNSUPPORTED);
}

OSPRYResult Controller::_ping(OSPRYRequest& request) { return answer_cut(request, request.data); }

OSPRYResult Controller::_hello(OSPRYRequest& request) {
    return answer_cut(request, OSPRY_bytes_of(banner));
}

OSPRYResult Controller::_offline(const char* format) const {
    AUDIO_LOG(format, AUDIO_CHARS(mProperties[kPropertyState]));
    return OSPRY_ERR_OFFLINE;
}

OSPRYResult Controller::_configure(OSPRYRequest& request) {
    // Without data, the host has written the blob straight into the buffer.
    const OSPRYBytes buf = request.data.empty() ? OSPRY_scratch_buffer_get() : request.data;
    const std::size_t inBufferSize = buf.size();
    AUDIO_REQUIRE(!(inBufferSize > mProperties[kPropertyConfigBufferSize]), OSPRY_ERR_NO_RESOURCES);
    std::uint32_t& current = mProperties[kPropertyState];
    if (current == state::running) {
        AUDIO_LOG("VTCntl::_configure() busy");
        return OSPRY_ERR_BUSY;
    }
    if (current != state::ready && current != state::configured)
        return _offline("VTCntl::_configure() - offline, current state: %c%c%c%c");
    current = state::ready; // the detector before is gone, whatever comes of this one
    AUDIO_TRY_AS("VemraZEPHVoiceTriggerEngine::Get().Initialize(buf, inBufferSize)",
                 VemraZEPHVoiceTriggerEngine::Get().Initialize(buf));
    current = state::configured;
    return OSPRY_OK;
}

OSPRYResult Controller::_start() {
    std::uint32_t& current = mProperties[kPropertyState];
    if (current == state::ready) {
        AUDIO_LOG("VTCntl::_start() - not configured");
        return OSPRY_ERR_NOT_READY;
    }
    if (current != state::configured && current != state::running)
        return _offline("VTCntl::_start() - offline, current state: %c%c%c%c");
    current = state::running;
    return OSPRY_OK;
}

OSPRYResult Controller::_reset() {
    std::uint32_t& current = mProperties[kPropertyState];
    if (current == state::running || current == state::configured) {
        AUDIO_TRY(VemraZEPHVoiceTriggerEngine::Get().Reset());
        current = state::configured;
    } else if (current != state::ready) {
        return _offline("VoiceTrig::_reset() - offline, current state: %c%c%c%c");
    }
    for (const Property counter :
         {kPropertyEarlyTriggerCount, kPropertyTriggerCount, kPropertyLastScore,
          kPropertyPacketCount, kPropertyByteCount, kPropertyQueuedBytes,
          kPropertyBytesSinceEarlyTrigger, kPropertyDroppedMessages, kPropertyDroppedBytes})
        mProperties[counter] = 0;
    return OSPRY_OK;
}

// --- audio ------------------------------------------------------------------------------------

OSPRYResult Controller::enqueueData(const VoiceTriggerQueueMessage& message) {
    const kor_lock_guard guard(mLock);
    const std::size_t size = message.packet.size();
    const OSPRYResult result = Queue::Get().tryAdd(message);
    if (result != OSPRY_OK) {
        ++mProperties[kPropertyDroppedMessages];
        mProperties[kPropertyDroppedBytes] += size;
    } else if (mProperties[kPropertyState] == state::running) {
        mProperties[kPropertyQueuedBytes] += size - std::min(size, sizeof(AudioPacketHeader));
    }
    return result;
}

void Controller::_processMsg(const VoiceTriggerQueueMessage& message) {
    const kor_lock_guard guard(mLock);
    const auto header = OSPRYRequest{message.packet}.read<AudioPacketHeader>();
    const bool isRunning = mProperties[kPropertyState] == state::running;
    OSPRYResult status = OSPRY_OK;
    if (header.kind == AudioPacketHeader::data) {
        if (isRunning) status = _processAudio(message, header.length);
    } else if (header.kind == AudioPacketHeader::restart) {
        if (isRunning && (status = _reset()) == OSPRY_OK) status = _start();
    } else {
        AUDIO_LOG("unsupported msg type: 0x%x", header.kind);
    }
    if (status != OSPRY_OK)
        AUDIO_LOG("VTCntl::_processMsg(%p, %lu, %lld, %lld) {pck ty: 0x%x} -> 0x%x",
                  message.packet.data(), message.packet.size(),
                  static_cast<long long>(message.timeStamp),
                  static_cast<long long>(message.sampleTime), header.kind, status);
}

OSPRYResult Controller::_processAudio(const VoiceTriggerQueueMessage& message, std::size_t length) {
    AUDIO_REQUIRE(length > sizeof(AudioPacketHeader) && length <= message.packet.size(),
                  OSPRY_ERR_BAD_ARGUMENT);
    const OSPRYBytes payload = message.packet.first(length).subspan(sizeof(AudioPacketHeader));
    ++mProperties[kPropertyPacketCount];
    mProperties[kPropertyByteCount] += payload.size();
    mProperties[kPropertyBytesSinceEarlyTrigger] += payload.size();
    AUDIO_TRY(_process(payload, {message.timeStamp, message.sampleTime}));
    // A packet that was queued before the start hasn't been counted.
    std::uint32_t& queued = mProperties[kPropertyQueuedBytes];
    queued -= std::min<std::uint32_t>(queued, payload.size());
    return OSPRY_OK;
}

OSPRYResult Controller::_process(OSPRYBytes payload, TriggerPlace place) {
    const std::span samples(reinterpret_cast<const std::int16_t*>(payload.data()),
                            payload.size() / sizeof(std::int16_t));
    TriggerEvent fTriggerEvent;
    std::uint32_t score;
    AUDIO_TRY_AS("VemraZEPHVoiceTriggerEngine::Get().Process(buffer, samplesIn, timeStamp, "
                 "sampleTime, triggerFrameLen, fTriggerEvent, score)",
                 VemraZEPHVoiceTriggerEngine::Get().Process(samples, place, fTriggerEvent, score));
    mProperties[kPropertyLastScore] = score;
    AUDIO_TRY_AS("_handleEvents(fTriggerEvent,timeStamp, sampleTime, triggerFrameLen)",
                 _handleEvents(fTriggerEvent, place));
    return OSPRY_OK;
}

// --- events -----------------------------------------------------------------------------------

OSPRYResult Controller::_handleEvents(TriggerEvent event, const TriggerPlace& place) {
    switch (event) {
    case kTriggerNone:
        return OSPRY_OK;
    case kTriggerFinal:
        return _sendTriggerEvent(place);
    case kTriggerFinalV2:
        return _sendTriggerEventV2(place);
    case kTriggerEarly:
        return _sendEarlyTriggerEvent(place);
    case kTriggerTimeout:
        return _sendTimeoutEvent(place);
    }
    return AUDIO_FAILURE(OSPRY_ERR_BAD_ARGUMENT);
}

OSPRYResult Controller::_send(TriggerEvent event, std::uint16_t reportType,
                              const TriggerPlace& place, std::uint32_t count) {
    AUDIO_REQUIRE_POINTER(mSendTrigger, OSPRY_ERR_NO_RESOURCES);
    OSPRYBytes record;
    AUDIO_TRY(VemraZEPHVoiceTriggerEngine::Get().GetEvent(event, place, record));
    return mSendTrigger(mSendTriggerContext, reportType, record, count);
}

OSPRYResult Controller::_sendTriggerEvent(const TriggerPlace& place) {
    const std::uint32_t count = ++mProperties[kPropertyTriggerCount];
    log_event(" VoiceTrig 'Hey Ellix' event #%d st %lld, ts %lld, cur ts %lld, ts delta %lld",
              count, place);
    return _send(kTriggerFinal, report::trigger, place, count);
}

OSPRYResult Controller::_sendTriggerEventV2(const TriggerPlace& place) {
    const std::uint32_t count = ++mProperties[kPropertyTriggerCount];
    log_event("VT 'Hey Ellix' e: #%d st %lld, ts %lld, cur ts %lld, Δ %lld", count, place);
    AUDIO_TRY(_send(kTriggerFinalV2, report::trigger_v2, place, count));
    autoShutoff_.cancel();
    return OSPRY_OK;
}

OSPRYResult Controller::_sendEarlyTriggerEvent(const TriggerPlace& place) {
    const std::uint32_t count = ++mProperties[kPropertyEarlyTriggerCount];
    log_event("VT early e: #%d st %lld, ts %lld, cur %lld, Δ %lld", count, place);
    AUDIO_LOG("VT early: bytes: %u, since last: %u, dropped: %u ", mProperties[kPropertyByteCount],
              mProperties[kPropertyBytesSinceEarlyTrigger], mProperties[kPropertyDroppedBytes]);
    AUDIO_TRY(_send(kTriggerEarly, report::early_trigger, place, count));
    mProperties[kPropertyBytesSinceEarlyTrigger] = 0;
    autoShutoff_.start();
    return OSPRY_OK;
}

OSPRYResult Controller::_sendTimeoutEvent(const TriggerPlace& place) {
    log_event("VT timeout e: #%d st %lld, ts %lld, cur %lld, Δ %lld",
              mProperties[kPropertyTimeoutCount], place);
    AUDIO_TRY(_invokeTimeoutCB(place));
    autoShutoff_.cancel();
    return OSPRY_OK;
}

OSPRYResult Controller::_invokeTimeoutCB(const TriggerPlace& place) {
    return _send(kTriggerTimeout, report::timeout, place, ++mProperties[kPropertyTimeoutCount]);
}

void Controller::_autoShutoff() {
    const kor_lock_guard guard(mLock);
    if (!autoShutoff_.isOver()) return; // cancelled, or anew, while this waited for the lock
    AUDIO_LOG("VTCntl auto shutoff, timer expired @ %lld ",
              static_cast<long long>(OSPRY_get_current_timestamp()));
    _invokeTimeoutCB({});
}

// --- the test harness -------------------------------------------------------------------------

void Controller::TestHarness::init(RunLoop& loop) {
    mRunLoop = &loop;
    timer.init<&TestHarness::triggerTimerEntry>(this);
    loop.addEventSource(&timer);
}

OSPRYResult Controller::TestHarness::processCommand(OSPRYRequest& request) {
    constexpr std::uint8_t trigger_after = 0;
    const std::size_t inBufferSize = request.data.size();
    AUDIO_REQUIRE(!(0 == inBufferSize), OSPRY_ERR_BAD_ARGUMENT);
    const auto test = request.read<std::uint8_t>(0), seconds = request.read<std::uint8_t>(1);
    if (test != trigger_after) {
        AUDIO_LOG("VoiceTrig: unknown test command: %d", test);
        return OSPRY_ERR_BAD_ARGUMENT;
    }
    AUDIO_TRY(triggerAfter(seconds));
    request.answerWord(seconds); // where there is room
    return OSPRY_OK;
}

OSPRYResult Controller::TestHarness::triggerAfter(std::uint8_t seconds) {
    AUDIO_REQUIRE_POINTER(mRunLoop, OSPRY_ERR_INTERNAL);
    timer.cancel();
    if (seconds != 0) timer.arm(seconds * 1'000'000ull, 0);
    return OSPRY_OK;
}

/// Under the lock: the engine has one event record, which a real trigger may be filling.
void Controller::TestHarness::triggerTimerEntry() {
    const kor_lock_guard guard(mController->mLock);
    if (const OSPRYResult status = mController->_sendTriggerEvent({OSPRY_get_current_timestamp()}))
        AUDIO_LOG_FAILURE(expression,
                          "mController->_sendTriggerEvent(OSPRY_get_current_timestamp(), 0, 0)",
                          status);
}

} // namespace voice
