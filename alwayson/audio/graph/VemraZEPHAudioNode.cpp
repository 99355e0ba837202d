// A node's life, its properties and its links. The two ways between states are in node_states.cpp.

#include "alwayson/audio/graph/VemraZEPHAudioNode.h"

#include "alwayson/audio/check.h"

namespace audio {

using namespace AudioNodeProperties;

namespace {

/// What the decimators make and the extractors take.
bool is_usable(const StreamDescription& format) {
    return format.sampleRate != 0 && format.channels >= 1 && format.channels <= 4 &&
           format.bytesPerSample >= 2 && format.bytesPerSample <= 4;
}

} // namespace

VemraZEPHAudioNode::VemraZEPHAudioNode(const Identity& identity, VemraZEPHAudioPropertyTable& table,
                                       const Wiring& wiring)
    : VemraZEPHAudioNodeBase(identity, table), wiring_(wiring) {
    mClientInfo.mClientVector = wiring.clients;
    value(kState) = value(kRequestedState) = kError;
    for (const std::uint32_t id :
         {kEventCount, kBytesRead, kBytesWritten, kPreWarmed, kIORunning, kEnable, kDroppedBytes})
        value(id) = 0;
    table[kDeviceDownstreamDeviceCount].fix(downstream().size());
    table[kDeviceUpstreamDeviceCount].fix(upstream().size());
    constexpr auto readOnly = PropertyDescriptor::kReadOnly;
    table[kDownstreamList].setStorage(downstream().data(), downstream().size_bytes(), readOnly);
    table[kUpstreamList].setStorage(upstream().data(), upstream().size_bytes(), readOnly);
    table[kDownstreamFormatProperty].view(mDownstreamFormat);
    table[kUpstreamFormatProperty].view(mUpstreamFormat);
}

// --- life -------------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioNode::_moveAlong(Code from, Code to, bool requestedToo) {
    AUDIO_REQUIRE(mPropertyTable[AudioNodeProperties::kState].value == from, OSPRY_ERR_WRONG_STATE);
    value(kState) = to;
    if (requestedToo) value(kRequestedState) = to;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNode::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    const kor_lock_guard guard(mLock);
    AUDIO_TRY(VemraZEPHAudioNodeBase::init(inProvider, inRunLoop));
    return _moveAlong(kError, kInit);
}

OSPRYResult VemraZEPHAudioNode::free() {
    const kor_lock_guard guard(mLock);
    if (getState() != kInit)
        AUDIO_LOG("cond \"%s\" fail, %s() ln %d", "getState() == kInit", __func__, __LINE__);
    return _moveAlong(getState(), kError);
}

OSPRYResult VemraZEPHAudioNode::start() {
    const kor_lock_guard guard(mLock);
    return _moveAlong(kInit, kReady);
}

OSPRYResult VemraZEPHAudioNode::stop() {
    const kor_lock_guard guard(mLock);
    return _moveAlong(kReady, kInit, false);
}

OSPRYResult VemraZEPHAudioNode::ready(RunLoop*) {
    const kor_lock_guard guard(mLock);
    return _moveAlong(getState(), kReady);
}

// --- properties -------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioNode::getProperty(std::uint32_t id, Answer& out) {
    if (id != kClientStates) return VemraZEPHAudioNodeBase::getProperty(id, out);
    const kor_lock_guard guard(mLock);
    return mClientInfo.toSelector32Vec(out);
}

OSPRYResult VemraZEPHAudioNode::_setProperty(std::uint32_t id, OSPRYBytes data) {
    if (id == kDownstreamFormatProperty || id == kUpstreamFormatProperty) {
        const auto format = value_of<StreamDescription>(data);
        AUDIO_REQUIRE(data.size() == sizeof format && is_usable(format), OSPRY_ERR_BAD_ARGUMENT);
        return VemraZEPHAudioNodeBase::_setProperty(id, OSPRY_bytes_of(format));
    }
    if (id < kPreWarmed || id > kEnable) return VemraZEPHAudioNodeBase::_setProperty(id, data);

    AUDIO_REQUIRE(!data.empty(), OSPRY_ERR_BAD_ARGUMENT);
    const std::uint32_t on =
        id == kEnable ? value_of<std::uint8_t>(data) : value_of<std::uint32_t>(data);
    if (id == kEnable) {
        const OSPRYResult result = _enable(on);
        if (result == OSPRY_OK) value(id) = on;
        return result;
    }
    const Code target = id == kPreWarmed ? (on ? kPowered : kReady) : (on ? kRunning : kPowered);
    // What a chain has brought up stays up: up to there the two switches only take note.
    const int held = ord(mClientInfo.GetMaxRequestedState());
    const bool is_held = held > ord(kReady) && std::max(ord(target), ord(getState())) <= held;
    const bool is_off = !on && getState() == kReady;
    const OSPRYResult result = is_held || is_off ? OSPRY_OK : _stateTransistion(target);
    if (result == OSPRY_OK) value(id) = on;
    return result;
}

OSPRYResult VemraZEPHAudioNode::setOutputEventSource(const OutputEventSource& source) {
    const kor_lock_guard guard(mLock);
    AUDIO_REQUIRE_POINTER(source.mOutEventServiceRef, OSPRY_ERR_BAD_ARGUMENT);
    outputEvents_ = source;
    return OSPRY_OK;
}

bool VemraZEPHAudioNode::hasOutputEventSource() {
    const kor_lock_guard guard(mLock);
    return outputEvents_.mOutEventServiceRef != nullptr;
}

OSPRYResult VemraZEPHAudioNode::getOutputEventSource(OutputEventSource& source) {
    const kor_lock_guard guard(mLock);
    AUDIO_REQUIRE_POINTER(outputEvents_.mOutEventServiceRef, OSPRY_ERR_INTERNAL);
    source = outputEvents_;
    return OSPRY_OK;
}

// --- links ------------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioNode::propagatePropertyChangeUpstream(std::uint32_t id, OSPRYBytes data) {
    const kor_lock_guard guard(mLock);
    return _propagateUp(id, data);
}

OSPRYResult VemraZEPHAudioNode::propagatePropertyChangeDownstream(std::uint32_t id,
                                                                  OSPRYBytes data) {
    const kor_lock_guard guard(mLock);
    return _propagateDown(id, data);
}

OSPRYResult VemraZEPHAudioNode::_propagateUp(std::uint32_t id, OSPRYBytes data) {
    for (VemraZEPHAudioNode* const node : upstream()) {
        if (!node) continue;
        AUDIO_TRY(node->setProperty(id, data));
        AUDIO_TRY(node->propagatePropertyChangeUpstream(id, data));
    }
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNode::_propagateDown(std::uint32_t id, OSPRYBytes data) {
    for (VemraZEPHAudioNode* const node : downstream()) {
        if (!node) continue;
        AUDIO_TRY(node->setProperty(id, data));
        AUDIO_TRY(node->propagatePropertyChangeDownstream(id, data));
    }
    return OSPRY_OK;
}

std::uint32_t VemraZEPHAudioNode::inputFramesAvailable(bool& endOfStream) {
    const kor_lock_guard guard(mLock);
    endOfStream = false;
    return _inputFramesAvailable(endOfStream);
}

std::uint32_t VemraZEPHAudioNode::outputFramesAvailable() {
    const kor_lock_guard guard(mLock);
    return _outputFramesAvailable();
}

OSPRYResult VemraZEPHAudioNode::readInputFrames(std::span<std::byte> frames, StreamPlace& place) {
    const kor_lock_guard guard(mLock);
    return _readInputFrames(frames, place);
}

OSPRYResult VemraZEPHAudioNode::writeOutputFrames(OSPRYBytes frames, const StreamPlace& place) {
    const kor_lock_guard guard(mLock);
    if (getState() == kRunning) return _writeOutputFrames(frames, place);
    value(kDroppedBytes) = frames.size();
    return OSPRY_OK;
}

StreamPlace VemraZEPHAudioNode::_advanceFramePosition(std::uint32_t frames) {
    return {OSPRY_get_current_timestamp(), framePosition_ += frames};
}

} // namespace audio
