// How a node gets from one state to another.

#include "alwayson/audio/check.h"
#include "alwayson/audio/graph/VemraZEPHAudioNode.h"

#include <cstdlib>
#include <utility>

namespace audio {

using namespace AudioNodeProperties;

// --- what the chains want ---------------------------------------------------------------------

OSPRYResult VemraZEPHAudioClientInfo::findClientInfoByIdentifier(Code inId, Entry*& entry) {
    std::size_t ord;
    AUDIO_REQUIRE_POINTER(mClientVector, OSPRY_ERR_INTERNAL);
    AUDIO_TRY(mClientVector->findOrdByIdentifier(inId, ord));
    entry = &entries_[ord];
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioClientInfo::RegisterClientManager(Code inId) {
    Entry* entry;
    if (const OSPRYResult result = findClientInfoByIdentifier(inId, entry)) return result;
    entry->mRegistered = true;
    return OSPRY_OK;
}

Code VemraZEPHAudioClientInfo::GetMaxRequestedState() const {
    Code highest = kError;
    for (const Entry& entry : entries_)
        if (entry.mRegistered && ord(entry.state) > ord(highest)) highest = entry.state;
    return highest;
}

OSPRYResult VemraZEPHAudioClientInfo::toSelector32Vec(Answer& out) const {
    AUDIO_REQUIRE_POINTER(mClientVector, OSPRY_ERR_INTERNAL);
    Code states[VemraZEPHAudioNodeVector::client_capacity];
    std::ranges::transform(entries_, states, [](const Entry& entry) {
        return entry.mRegistered ? entry.state : kNotRegistered;
    });
    return answer_codes({states, mClientVector->size()}, out);
}

// --- a step at a time, for chains -------------------------------------------------------------

OSPRYResult VemraZEPHAudioNode::registerClientManager(Code client) {
    const kor_lock_guard guard(mLock);
    return mClientInfo.RegisterClientManager(client);
}

OSPRYResult VemraZEPHAudioNode::checkIfReadyForStateChange(Code client, Code requested,
                                                           bool& steppingUp) {
    const kor_lock_guard guard(mLock);
    return _checkIfReadyForStateChange(client, requested, steppingUp);
}

OSPRYResult VemraZEPHAudioNode::requestStateChange(Code client, Code requested, bool& pending) {
    const kor_lock_guard guard(mLock);
    return _requestStateChange(client, requested, pending);
}

bool VemraZEPHAudioNode::_stateChangePending() { return value(kRequestedState) != getState(); }

OSPRYResult VemraZEPHAudioNode::_checkIfReadyForStateChange(Code client, Code requested,
                                                            bool& steppingUp) {
    VemraZEPHAudioClientInfo::Entry* entry = nullptr;
    OSPRYResult result = is_client_state(requested)
                             ? mClientInfo.findClientInfoByIdentifier(client, entry)
                             : OSPRY_ERR_BAD_ARGUMENT;
    if (entry) {
        steppingUp = ord(entry->state) < ord(requested);
        result = _checkStep(*entry, requested);
    }
    if (result != OSPRY_OK)
        AUDIO_LOG("AudioNode<%c%c%c%c>::_checkIfReadyForStateChange('%c%c%c%c', '%c%c%c%c') failed "
                  "0x%x, cs '%c%c%c%c' client cs '%c%c%c%c'",
                  AUDIO_CHARS(getIdentifier()), AUDIO_CHARS(client), AUDIO_CHARS(requested), result,
                  AUDIO_CHARS(getState()), AUDIO_CHARS(entry ? entry->state : kStateUndefined));
    return result;
}

OSPRYResult VemraZEPHAudioNode::_checkStep(const VemraZEPHAudioClientInfo::Entry& entry,
                                           Code requested) {
    if (!entry.mRegistered) return OSPRY_ERR_INTERNAL;
    if (std::abs(ord(entry.state) - ord(requested)) > 1) return OSPRY_ERR_WRONG_STATE;
    if (_stateChangePending())
        return ord(requested) > ord(value(kRequestedState)) ? OSPRY_ERR_BUSY : OSPRY_OK;
    return ord(requested) > ord(getState()) + 1 ? OSPRY_ERR_WRONG_STATE : OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNode::_requestStateChange(Code client, Code requested, bool& pending) {
    pending = false;
    VemraZEPHAudioClientInfo::Entry unrecorded, *entry = &unrecorded;
    if (ord(requested) < 0 || mClientInfo.findClientInfoByIdentifier(client, entry) != OSPRY_OK)
        AUDIO_LOG_FAILURE(expression, "UpdateRequestedState", OSPRY_ERR_BAD_ARGUMENT);
    const Code wanted = std::exchange(entry->state, requested), heading = value(kRequestedState);
    const OSPRYResult result = _followClients(pending);
    if (result != OSPRY_OK) {
        entry->state = wanted;
        value(kRequestedState) = heading;
    }
    return result;
}

OSPRYResult VemraZEPHAudioNode::_followClients(bool& pending) {
    const Code newSt = mClientInfo.GetMaxRequestedState();
    AUDIO_REQUIRE(false == _stateChangePending() ||
                      mPropertyTable[AudioNodeProperties::kRequestedState].value == newSt,
                  OSPRY_ERR_GENERAL);
    if (std::exchange(value(kRequestedState), newSt) == newSt) return OSPRY_OK;
    AUDIO_REQUIRE(is_client_state(newSt), OSPRY_ERR_INTERNAL);
    return _performStateChange(transition_to(newSt, ord(getState()) < ord(newSt)), pending);
}

OSPRYResult VemraZEPHAudioNode::_performStateChange(Transition inTy, bool& outPending) {
    outPending = false;
    const Code target = step_of(inTy).to;
    AUDIO_REQUIRE(target != kStateUndefined, OSPRY_ERR_INTERNAL);
    value(kState) = target;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNode::_performAudioStep(Transition inTy, bool& outPending) {
    if (inTy == Transition::up_to_running) AUDIO_TRY(_startAudio(outPending));
    if (inTy == Transition::down_to_powered) AUDIO_TRY(_stopAudio(outPending));
    AUDIO_TRY_AS("super::_performStateChange(inTy, outPending)",
                 VemraZEPHAudioNode::_performStateChange(inTy, outPending));
    return OSPRY_OK;
}

// --- by the two switches ----------------------------------------------------------------------

OSPRYResult VemraZEPHAudioNode::_findHook(Code target, Hook& hook) {
    using Node = VemraZEPHAudioNode;
    // Staying in a state brings the hardware into line with a switch that says otherwise.
    struct Row {
        Code from, to;
        Hook hook;
        std::uint32_t onlyIf = 0, isAt = 0; ///< a switch, if any, and its value
    };
    static constexpr Row rows[] = {
        {kReady, kPowered, &Node::_powerUp},
        {kPowered, kReady, &Node::_powerDown},
        {kPowered, kRunning, &Node::_startAudio},
        {kRunning, kPowered, &Node::_stopAudio},
        {kPowered, kPowered, &Node::_powerUp, kPreWarmed, 0},
        {kPowered, kPowered, &Node::_stopAudio, kIORunning, 1},
        {kRunning, kRunning, &Node::_startAudio, kIORunning, 0},
    };
    const Code state = getState();
    if (state != kReady && state != kPowered && state != kRunning) return OSPRY_ERR_INTERNAL;
    const Row* const row = std::ranges::find_if(rows, [&](const Row& each) {
        return each.from == state && each.to == target &&
               (each.onlyIf == 0 || value(each.onlyIf) == each.isAt);
    });
    hook = row == std::end(rows) ? nullptr : row->hook;
    if (hook || state == target) return OSPRY_OK;
    AUDIO_LOG("AudioNode::_stateTransistion('%c%c%c%c') <%c%c%c%c, state: %c%c%c%c> failed: 0x%x",
              AUDIO_CHARS(target), AUDIO_CHARS(getIdentifier()), AUDIO_CHARS(state),
              OSPRY_ERR_WRONG_STATE);
    return OSPRY_ERR_WRONG_STATE;
}

OSPRYResult VemraZEPHAudioNode::_stateTransistion(Code target) {
    Hook hook = nullptr;
    bool pending = false;
    OSPRYResult result = _findHook(target, hook);
    if (hook) result = (this->*hook)(pending);
    if (result != OSPRY_OK)
        trace(TraceEvent::transition_failed, getIdentifier(), getState(), target);
    else if (!pending)
        value(kState) = target;
    else if (getState() == target && hook == &VemraZEPHAudioNode::_powerUp)
        value(kState) = kReady;
    return result;
}

OSPRYResult VemraZEPHAudioNode::_switch(std::uint32_t id, bool on, Code expected, bool& pending) {
    // Going up there is nothing to do above the expected state, going down nothing below it.
    pending = false;
    const Code state = getState();
    AUDIO_REQUIRE(state == kReady || state == kPowered || state == kRunning, OSPRY_ERR_INTERNAL);
    if (on ? ord(state) >= ord(expected) : ord(state) <= ord(expected)) return OSPRY_OK;
    if (state != kPowered && expected != kPowered)
        return AUDIO_FAILURE(on ? OSPRY_ERR_NOT_READY : OSPRY_ERR_BUSY);
    const std::uint32_t word = on;
    AUDIO_TRY(_setProperty(id, OSPRY_bytes_of(word)));
    pending = getState() != expected;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNode::_powerEnable(bool& pending) {
    return _switch(kPreWarmed, true, kPowered, pending);
}

OSPRYResult VemraZEPHAudioNode::_powerDisable(bool& pending) {
    return _switch(kPreWarmed, false, kReady, pending);
}

OSPRYResult VemraZEPHAudioNode::_startIO(bool& pending) {
    return _switch(kIORunning, true, kRunning, pending);
}

OSPRYResult VemraZEPHAudioNode::_stopIO(bool& pending) {
    return _switch(kIORunning, false, kPowered, pending);
}

bool VemraZEPHAudioNode::_isPowerEnableRequestNeeded() {
    return _isPowerRequestNeeded(
        "Power enable request on node '%c%c%c%c' ignored (io running), state <%c%c%c%c>, iorun %d");
}

bool VemraZEPHAudioNode::_isPowerDisableRequestNeeded() {
    return _isPowerRequestNeeded("Power disable request on node '%c%c%c%c' ignored (io running), "
                                 "state <%c%c%c%c>, iorun %d");
}

bool VemraZEPHAudioNode::_isPowerRequestNeeded(const char* ignored) {
    const Code state = getState();
    if (state == kRunning)
        AUDIO_LOG(ignored, AUDIO_CHARS(getIdentifier()), AUDIO_CHARS(state), value(kIORunning));
    return state == kPowered ? value(kPreWarmed) != 0 : state == kReady && value(kPreWarmed) != 1;
}

void VemraZEPHAudioNode::_forceReset() {
    const auto descend = [this](Code target) {
        AUDIO_TRY(_stateTransistion(target));
        return OSPRY_OK;
    };
    const Code state = getState();
    if (state == kRunning) descend(kPowered);
    if (state == kRunning || state == kPowered)
        descend(kReady);
    else if (state != kReady)
        AUDIO_LOG("AudioNode() '%c%c%c%c' cannot reset from state '%c%c%c%c'\n",
                  AUDIO_CHARS(getIdentifier()), AUDIO_CHARS(state));
    value(kPreWarmed) = value(kIORunning) = 0;
}

// --- the same, with the lock ------------------------------------------------------------------

OSPRYResult VemraZEPHAudioNode::powerEnable(bool& pending) {
    const kor_lock_guard guard(mLock);
    return _powerEnable(pending);
}

OSPRYResult VemraZEPHAudioNode::powerDisable(bool& pending) {
    const kor_lock_guard guard(mLock);
    return _powerDisable(pending);
}

OSPRYResult VemraZEPHAudioNode::startIO(bool& pending) {
    const kor_lock_guard guard(mLock);
    return _startIO(pending);
}

OSPRYResult VemraZEPHAudioNode::stopIO(bool& pending) {
    const kor_lock_guard guard(mLock);
    return _stopIO(pending);
}

bool VemraZEPHAudioNode::canStartIO() {
    const kor_lock_guard guard(mLock);
    return _canStartIO();
}

bool VemraZEPHAudioNode::isPowerEnableRequestNeeded() {
    const kor_lock_guard guard(mLock);
    return _isPowerEnableRequestNeeded();
}

bool VemraZEPHAudioNode::isPowerDisableRequestNeeded() {
    const kor_lock_guard guard(mLock);
    return _isPowerDisableRequestNeeded();
}

void VemraZEPHAudioNode::forceReset() {
    const kor_lock_guard guard(mLock);
    _forceReset();
}

void VemraZEPHAudioNode::handleIOCompletion(std::uint32_t argument) {
    constexpr std::uint32_t io_completed = 0;
    for (VemraZEPHAudioNodeBase* const client : *mClientInfo.mClientVector) {
        VemraZEPHAudioClientInfo::Entry* entry;
        {
            const kor_lock_guard guard(mLock);
            if (mClientInfo.findClientInfoByIdentifier(client->getIdentifier(), entry)) return;
            if (!entry->mRegistered || entry->state != kRunning) continue;
        }
        client->notify(io_completed, argument); // which may call this node
    }
}

} // namespace audio
