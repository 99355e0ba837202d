#pragma once
// Nodes that clients see as one. A ClientPowerRequest names a state, and the chain walks its
// members there a step at a time. A step that fails is taken back.

#include "alwayson/audio/graph/VemraZEPHAudioNode.h"
#include "alwayson/audio/graph/deferred_events.h"

namespace audio {

class VemraZEPHAudioChain : public VemraZEPHAudioNodeBase {
  public:
    VemraZEPHAudioChain(Code identifier, VemraZEPHAudioPropertyTable& table,
                        VemraZEPHAudioNode::Links members);

    OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop) override;
    OSPRYResult getProperty(std::uint32_t id, Answer& out) override;
    /// A request's completion is called afterwards, outside the lock.
    OSPRYResult setProperty(std::uint32_t id, OSPRYBytes data) override;
    OSPRYResult setPropertyForHost(std::uint32_t id, OSPRYBytes data) override;
    void notify(std::uint32_t event, std::uint32_t argument) override;

    virtual OSPRYResult setChannelControl(const ZEPHChannelControl&) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    virtual OSPRYResult getChannelControl(ZEPHChannelControl&) { return OSPRY_ERR_UNSUPPORTED; }

    // Work of a chain's own, which is done if the chain wants it: when the system is ready, before
    // the nodes are.
    virtual bool wantsSystemReady() const { return false; }
    virtual OSPRYResult systemReady() { return OSPRY_ERR_UNSUPPORTED; }

    // For all members.
    bool canStartIO() const;
    bool isPowerRequestNeeded(bool enable) const;
    void forceReset() const { _forceResetMembers(); }

  protected:
    ~VemraZEPHAudioChain() = default;

    OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data) override;
    /// Moves the members. Also takes a failed step back, so part of it may be done already.
    virtual OSPRYResult _performStateChange(Code inNewState, bool steppingUp, bool& outPending);
    /// Follows a step at once, unless a member has left it pending.
    OSPRYResult _performStateChangeComplete(Code inNewState);
    /// The event is delivered after the next setProperty() or notify().
    void _defer(const DeferredEvent& event) { deferred_.add(event); }

    // The members' two switches, for chains that don't use the ladder.
    void _setMembersNodeContext(void* context) const;
    void _enableMembers(bool enable) const;
    OSPRYResult _powerEnable(bool enable, bool& outPending) const;
    OSPRYResult _ioEnable(bool enable, bool& outPending) const;
    void _forceResetMembers() const;

  private:
    OSPRYResult _processStateChangeRequest(const ClientPowerRequest& req);
    OSPRYResult _walkTo(Code target);
    OSPRYResult _processSingleStepStateChange(Code state);
    OSPRYResult _checkMembersReady(Code state);
    void _drainDeferredEvents();

    const VemraZEPHAudioNode::Links mNodes;
    ClientPowerRequest request_{}; ///< the one being served
    DeferredEventRing deferred_;
};

} // namespace audio
