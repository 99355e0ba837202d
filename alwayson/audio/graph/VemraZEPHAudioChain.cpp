#include "alwayson/audio/graph/VemraZEPHAudioChain.h"

#include "alwayson/audio/check.h"

#include <cstdlib>
#include <utility>

namespace audio {

VemraZEPHAudioChain::VemraZEPHAudioChain(Code identifier, VemraZEPHAudioPropertyTable& table,
                                         VemraZEPHAudioNode::Links members)
    : VemraZEPHAudioNodeBase({identifier, code("chAn"), true}, table), mNodes(members) {
    value(ChainProperties::kState) = value(ChainProperties::kRequestedState) = kReady;
    table[ChainProperties::kRequest].view(request_);
}

OSPRYResult VemraZEPHAudioChain::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    for (VemraZEPHAudioNode* const an : mNodes)
        AUDIO_TRY(an->registerClientManager(mPropertyTable[NodeProperties::kIdentifier].value));
    return VemraZEPHAudioNodeBase::init(inProvider, inRunLoop);
}

// --- properties -------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioChain::getProperty(std::uint32_t id, Answer& out) {
    if (id != ChainProperties::kMembers) return VemraZEPHAudioNodeBase::getProperty(id, out);
    VemraZEPHAudioNodeVector members;
    for (VemraZEPHAudioNode* const an : mNodes)
        members.AddNode(an);
    AUDIO_TRY_AS("mNodes.toSelector32Vec(outPropertyData, sz)", members.toSelector32Vec(out));
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioChain::setProperty(std::uint32_t id, OSPRYBytes data) {
    const OSPRYResult result = VemraZEPHAudioNodeBase::setProperty(id, data);
    _drainDeferredEvents();
    return result;
}

OSPRYResult VemraZEPHAudioChain::setPropertyForHost(std::uint32_t id, OSPRYBytes data) {
    if (id != ChainProperties::kRequest || data.size() > sizeof request_)
        return setProperty(id, data);
    auto request = value_of<ClientPowerRequest>(data);
    request.completion = request.secondCompletion = nullptr;
    return setProperty(id, OSPRY_bytes_of(request));
}

void VemraZEPHAudioChain::notify(std::uint32_t event, std::uint32_t argument) {
    VemraZEPHAudioNodeBase::notify(event, argument);
    _drainDeferredEvents();
}

OSPRYResult VemraZEPHAudioChain::_setProperty(std::uint32_t id, OSPRYBytes data) {
    if (id != ChainProperties::kRequest) return VemraZEPHAudioNodeBase::_setProperty(id, data);
    AUDIO_REQUIRE(data.size() <= sizeof(ClientPowerRequest), OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_TRY_AS("_processStateChangeRequest(ClientPowerRequestInst::FromPropertyData("
                 "inPropertyData, inPropertyDataSize, ret))",
                 _processStateChangeRequest(value_of<ClientPowerRequest>(data)));
    return OSPRY_OK;
}

// --- the ladder -------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioChain::_processStateChangeRequest(const ClientPowerRequest& req) {
    const Code current = value(ChainProperties::kState);
    const Code requested = value(ChainProperties::kRequestedState);
    trace(TraceEvent::change_begins, getIdentifier(), req.client, current, req.state);
    request_ = req;
    const OSPRYResult result = _walkTo(req.state);
    if (result != OSPRY_OK)
        AUDIO_LOG("Client req to change state '%c%c%c%c'->'%c%c%c%c' failed with 0x%x, cur req "
                  "state '%c%c%c%c'",
                  AUDIO_CHARS(current), AUDIO_CHARS(req.state), result, AUDIO_CHARS(requested));
    if (req.target != 0) _defer({DeferredEvent::completion, req, result});
    request_ = {};
    return result;
}

OSPRYResult VemraZEPHAudioChain::_walkTo(Code target) {
    const Code& current = value(ChainProperties::kState);
    AUDIO_REQUIRE(ord(target) < 0 || is_client_state(target), OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(is_client_state(current) && is_client_state(target), OSPRY_ERR_WRONG_STATE);
    do {
        if (current != value(ChainProperties::kRequestedState)) {
            AUDIO_LOG("Chain cannot perform power change when busy");
            return OSPRY_ERR_BUSY;
        }
        if (current == target) return OSPRY_OK;
        const Code next = ladder[ord(current) + (ord(current) < ord(target) ? 1 : -1)];
        if (const OSPRYResult result = _processSingleStepStateChange(next)) return result;
    } while (value(ChainProperties::kRequestedState) != target);
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioChain::_processSingleStepStateChange(Code state) {
    AUDIO_REQUIRE_AS("abs(curSt.ord() - reqSt.ord()) <= 1",
                     std::abs(ord(value(ChainProperties::kState)) - ord(state)) <= 1,
                     OSPRY_ERR_WRONG_STATE);
    if (const OSPRYResult result = _checkMembersReady(state)) return result;
    const Code before = std::exchange(value(ChainProperties::kRequestedState), state);
    const bool steppingUp = ord(before) < ord(state);
    bool pending = false;
    const OSPRYResult result = _performStateChange(state, steppingUp, pending);
    if (result != OSPRY_OK) {
        _performStateChange(before, !steppingUp, pending);
        value(ChainProperties::kRequestedState) = before;
    } else if (!pending) {
        AUDIO_TRY_AS("_performStateChangeComplete(inNewState)", _performStateChangeComplete(state));
    }
    return result;
}

OSPRYResult VemraZEPHAudioChain::_performStateChangeComplete(Code inNewState) {
    value(ChainProperties::kState) = inNewState;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioChain::_checkMembersReady(Code state) {
    for (VemraZEPHAudioNode* const an : mNodes) {
        bool steppingUp;
        if (const auto result = an->checkIfReadyForStateChange(getIdentifier(), state, steppingUp))
            return result;
    }
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioChain::_performStateChange(Code inNewState, bool, bool& outPending) {
    for (VemraZEPHAudioNode* const an : mNodes) {
        bool fPending = false;
        AUDIO_TRY(an->requestStateChange(mPropertyTable[NodeProperties::kIdentifier].value,
                                         inNewState, fPending));
        outPending |= fPending;
    }
    return OSPRY_OK;
}

void VemraZEPHAudioChain::_drainDeferredEvents() {
    while (const auto event = deferred_.take())
        event->deliver();
}

// --- all members at once ----------------------------------------------------------------------

bool VemraZEPHAudioChain::canStartIO() const {
    return std::ranges::all_of(mNodes, &VemraZEPHAudioNode::canStartIO);
}

bool VemraZEPHAudioChain::isPowerRequestNeeded(bool enable) const {
    return std::ranges::all_of(mNodes, enable ? &VemraZEPHAudioNode::isPowerEnableRequestNeeded
                                              : &VemraZEPHAudioNode::isPowerDisableRequestNeeded);
}

void VemraZEPHAudioChain::_forceResetMembers() const {
    std::ranges::for_each(mNodes, &VemraZEPHAudioNode::forceReset);
}

void VemraZEPHAudioChain::_setMembersNodeContext(void* context) const {
    for (VemraZEPHAudioNode* const an : mNodes)
        an->setNodeContext(context);
}

void VemraZEPHAudioChain::_enableMembers(bool enable) const {
    for (VemraZEPHAudioNode* const an : mNodes)
        an->setProperty(AudioNodeProperties::kEnable, OSPRY_bytes_of(enable));
}

OSPRYResult VemraZEPHAudioChain::_powerEnable(bool enable, bool& outPending) const {
    outPending = false;
    for (VemraZEPHAudioNode* const an : mNodes) {
        bool pending = false;
        if (enable) AUDIO_TRY(an->powerEnable(pending));
        if (!enable) AUDIO_TRY(an->powerDisable(pending));
        outPending |= pending;
    }
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioChain::_ioEnable(bool enable, bool& outPending) const {
    outPending = false;
    for (VemraZEPHAudioNode* const an : mNodes) {
        bool pending = false;
        if (enable) AUDIO_TRY(an->startIO(pending));
        if (!enable) AUDIO_TRY(an->stopIO(pending));
        outPending |= pending;
    }
    return OSPRY_OK;
}

} // namespace audio
