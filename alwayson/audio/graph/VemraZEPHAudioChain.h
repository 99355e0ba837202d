#pragma once
// Nodes that clients see as one. A ClientPowerRequest names a state, and the chain walks its
// members there a step at a time. A step that fails is taken back.

#include "alwayson/audio/graph/VemraZEPHAudioNode.h"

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

    // For all members.
    bool canStartIO() const;
    bool isPowerRequestNeeded(bool enable) const;
    void forceReset() const;

  protected:
    ~VemraZEPHAudioChain() = default;

    OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data) override;
    /// Moves the members. Also takes a failed step back, so part of it may be done already.
    virtual OSPRYResult _performStateChange(Code inNewState, bool steppingUp, bool& outPending);

    // The members' two switches, for chains that don't use the ladder.
    void _setMembersNodeContext(void* context) const;
    void _enableMembers(bool enable) const;
    OSPRYResult _powerEnable(bool enable, bool& outPending) const;
    OSPRYResult _ioEnable(bool enable, bool& outPending) const;

  private:
    struct Completion {
        ClientPowerRequest request;
        OSPRYResult status;
    };

    OSPRYResult _processStateChangeRequest(const ClientPowerRequest& req);
    OSPRYResult _walkTo(Code target);
    OSPRYResult _processSingleStepStateChange(Code state);
    OSPRYResult _checkMembersReady(Code state);
    void _defer(const Completion& completion);
    void _drainDeferredEvents();

    const VemraZEPHAudioNode::Links mNodes;
    ClientPowerRequest request_{}; ///< the one being served

    kor_lock deferredLock_{};
    std::array<Completion, 5> deferred_{};
    std::size_t deferredFirst_ = 0, deferredCount_ = 0;
};

} // namespace audio
