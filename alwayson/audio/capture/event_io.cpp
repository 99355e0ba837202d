#include "alwayson/audio/capture/event_io.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/audio/check.h"

#include <utility>

namespace audio {

// --- wake hints -------------------------------------------------------------------------------

namespace {
struct AudioWakeHintHeader {
    static OSPRYReportHeader init(std::uint32_t sequence) {
        return OSPRY_report_header_init(wake_hint_report, sizeof(AudioPacketHeader),
                                        ZephPacketKind::report, sequence);
    }
};
} // namespace

VemraZEPHAudioIOHandler::VemraZEPHAudioIOHandler(Code identifier,
                                                 VemraZEPHAudioPropertyTable& table,
                                                 const Wiring& wiring,
                                                 const ZEPHChannelControl& channels)
    : VemraZEPHAudioNode({identifier, code("io  "), true}, table, wiring) {
    value(IOHandlerProperties::kSupportsHistoricalData) = 1;
    table[IOHandlerProperties::kChannelControl].view(channels, PropertyDescriptor::kReadOnly);
    value(IOHandlerProperties::kSupportsListeningOnGestureProp) = 0;
    value(IOHandlerProperties::kListenOnGesture) = 0;
}

OSPRYResult VemraZEPHAudioIOHandler::_setProperty(std::uint32_t id, OSPRYBytes data) {
    if (id == IOHandlerProperties::kListenOnGesture) {
        const std::size_t inPropertyDataSize = data.size();
        AUDIO_REQUIRE(!(sizeof(uint32_t) != inPropertyDataSize), OSPRY_ERR_BAD_ARGUMENT);
        AUDIO_REQUIRE(mPropertyTable[IOHandlerProperties::kSupportsListeningOnGestureProp].value,
                      OSPRY_ERR_UNSUPPORTED);
        if (value_of<std::uint32_t>(data) == 1) AUDIO_TRY(getProvider()->registerForWakeHint());
    }
    return VemraZEPHAudioNode::_setProperty(id, data);
}

OSPRYResult VemraZEPHAudioIOHandler::wakeHint() {
    if (value(IOHandlerProperties::kListenOnGesture) == 0) return OSPRY_OK;
    trace(TraceEvent::wake_hint_begins, getIdentifier());
    const OSPRYResult result = startAndTellHost();
    trace(TraceEvent::wake_hint_ends, getIdentifier(), result);
    return result;
}

OSPRYResult VemraZEPHAudioIOHandler::startAndTellHost() {
    // On a running node the first of the two would stop the stream.
    if (getState() != kRunning) {
        AUDIO_TRY_AS("setProperty(AudioNodeProperties::kPreWarmed, true)",
                     setPropertyValue(AudioNodeProperties::kPreWarmed, true));
        AUDIO_TRY_AS("setProperty(AudioNodeProperties::kIORunning, true)",
                     setPropertyValue(AudioNodeProperties::kIORunning, true));
    }
    static constinit std::uint32_t sequence = 0;
    const OSPRYReportHeader header = AudioWakeHintHeader::init(++sequence);
    const AudioPacketHeader marker{.source = getIdentifier(),
                                   .kind = AudioPacketHeader::wake_hint,
                                   .sequence = sequence,
                                   .timeStamp = header.timestamp};
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(header), OSPRY_bytes_of(marker)};
    AudioProvider* const provider = getProvider();
    return OSPRY_endpoint_report_wake(provider->endpoint, provider->record, zeph::wake::audio_hint,
                                      pieces);
}

// --- events -----------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioEventIO::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    AUDIO_REQUIRE_POINTER(inRunLoop, OSPRY_ERR_NO_RESOURCES);
    AUDIO_REQUIRE(upstream().size() == 1, OSPRY_ERR_UNSUPPORTED);
    AUDIO_REQUIRE(!mAudioBuffer.empty(), OSPRY_ERR_NO_RESOURCES);
    AUDIO_TRY(super::init(inProvider, inRunLoop));
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioEventIO::_setProperty(std::uint32_t inProperty,
                                                OSPRYBytes inPropertyData) {
    const bool isSwitch = inProperty == AudioNodeProperties::kPreWarmed ||
                          inProperty == AudioNodeProperties::kIORunning;
    const auto on = value_of<std::uint32_t>(inPropertyData);
    const Code before = getState();
    AUDIO_TRY_AS("super::_setProperty(inProperty, inPropertyData, inPropertySize)",
                 super::_setProperty(inProperty, isSwitch ? OSPRY_bytes_of(on) : inPropertyData));
    if (!isSwitch) return OSPRY_OK;

    const OSPRYResult result = _propagate(inProperty, on);
    // When another node doesn't come up, those that did go down again.
    if (constexpr std::uint32_t off = 0; result != OSPRY_OK && ord(getState()) > ord(before)) {
        super::_setProperty(inProperty, OSPRY_bytes_of(off));
        _propagate(inProperty, off);
    }
    return result;
}

OSPRYResult VemraZEPHAudioEventIO::_propagate(std::uint32_t id, std::uint32_t on) {
    AUDIO_TRY(_propagateUp(id, OSPRY_bytes_of(on)));
    AUDIO_TRY(_propagateDown(id, OSPRY_bytes_of(on)));
    return OSPRY_OK;
}

void VemraZEPHAudioEventIO::eventEntry() {
    const kor_lock_guard guard(mLock);
    if (getState() != kRunning) {
        if (unloggedEvents_-- != 0) return;
        unloggedEvents_ = 99;
        AUDIO_LOG("EventIO::eventEntry('%c%c%c%c') Node not in running state",
                  AUDIO_CHARS(getIdentifier()));
        return;
    }
    ++value(AudioNodeProperties::kEventCount);
    bool endOfStream = false;
    for (std::uint32_t done = 0; done < mostTransfers_ && !endOfStream; ++done)
        if (!_transfer(endOfStream)) break;
    if (constexpr std::uint32_t off = 0; endOfStream)
        _setProperty(AudioNodeProperties::kIORunning, OSPRY_bytes_of(off));
}

/// False when nothing has moved. A few frames aren't worth the work, and wait for the next event.
bool VemraZEPHAudioEventIO::_transfer(bool& endOfStream) {
    VemraZEPHAudioNode* const source = upstream()[0];
    if (!source) return false;
    const std::uint32_t capacity = mAudioBuffer.size() / mUpstreamFormat.frameSize();
    std::uint32_t frames = std::min(source->inputFramesAvailable(endOfStream), capacity);
    for (VemraZEPHAudioNode* const sink : downstream())
        frames = std::min(frames, sink->outputFramesAvailable());
    if (frames < capacity / 8) return false;

    const auto block = mAudioBuffer.first(frames * mUpstreamFormat.frameSize());
    StreamPlace place;
    if (source->readInputFrames(block, place) != OSPRY_OK) return false;
    value(AudioNodeProperties::kBytesRead) += block.size();
    for (VemraZEPHAudioNode* const sink : downstream())
        sink->writeOutputFrames(block, place);
    value(AudioNodeProperties::kBytesWritten) += block.size() * downstream().size();
    return true;
}

// --- ticks ------------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioTimerEventIO::_startAudio(bool&) {
    if (period_ == 0) OSPRY_abort(__FILE_NAME__, __LINE__);
    unloggedEvents_ = 0;
    Systick::addClient(this);
    // Later changes of the accelerometer's batches reach the client by themselves.
    if (!std::exchange(knowsSource_, true)) {
        std::uint32_t interval = 0;
        std::size_t size = sizeof interval;
        if (OSPRYServiceRecord * source; OSPRY_service_find_by_name("accel", &source))
            OSPRY_service_get_property(source, zeph::property::batch_interval, &interval, &size,
                                       getProvider());
        client->setInterval(interval);
    }
    client->start({.period = period_});
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioTimerEventIO::_stopAudio(bool&) {
    if (client) client->stop();
    return OSPRY_OK;
}

} // namespace audio
