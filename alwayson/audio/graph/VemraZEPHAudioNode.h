#pragma once
// A node with power states and links along which frames travel. There are two ways to move it:
// chains request states a step at a time, and the node takes the highest that any of them wants; or
// the properties kPreWarmed and kIORunning switch it between idle, powered and running.

#include "alwayson/audio/graph/VemraZEPHAudioNodeBase.h"

namespace audio {

/// What each chain wants of a node, by the chain's place among the client managers.
class VemraZEPHAudioClientInfo {
  public:
    struct Entry {
        bool mRegistered = false;
        Code state = kReady;
    };

    OSPRYResult RegisterClientManager(Code inId);
    OSPRYResult findClientInfoByIdentifier(Code inId, Entry*& entry);
    Code GetMaxRequestedState() const;
    OSPRYResult toSelector32Vec(Answer& out) const;

    const VemraZEPHAudioNodeVector* mClientVector = nullptr;

  private:
    Entry entries_[VemraZEPHAudioNodeVector::client_capacity];
};

/// Where a block of frames ends.
struct StreamPlace {
    std::uint64_t timeStamp = 0;
    std::uint64_t position = 0; ///< frames
};

class VemraZEPHAudioNode : public VemraZEPHAudioNodeBase {
  public:
    using Links = std::span<VemraZEPHAudioNode* const>;
    struct Wiring {
        const VemraZEPHAudioNodeVector* clients;
        VemraZEPHAudioChain* chain = nullptr;
        Links downstream{}, upstream{}; ///< a slot may be empty
        bool chainMember = false;       ///< its channel control is its chain's
    };

    VemraZEPHAudioNode(const Identity& identity, VemraZEPHAudioPropertyTable& table,
                       const Wiring& wiring);

    OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop) override;
    OSPRYResult free() override;
    OSPRYResult start() override;
    OSPRYResult stop() override;
    OSPRYResult ready(RunLoop*) override;
    OSPRYResult getProperty(std::uint32_t id, Answer& out) override;
    bool isChainMember() const override { return wiring_.chainMember; }
    VemraZEPHAudioChain* getChain() const override { return wiring_.chain; }

    // --- for chains; `pending` tells that the node will complete the change later ---
    OSPRYResult registerClientManager(Code client);
    OSPRYResult checkIfReadyForStateChange(Code client, Code requested, bool& steppingUp);
    /// A change that fails leaves the node as it was.
    OSPRYResult requestStateChange(Code client, Code requested, bool& pending);

    bool getPreWarmed() { return value(AudioNodeProperties::kPreWarmed); }
    bool getIORunning() { return value(AudioNodeProperties::kIORunning); }
    bool isPowerEnableRequestNeeded();
    bool isPowerDisableRequestNeeded();
    bool canStartIO();
    OSPRYResult powerEnable(bool& pending);
    OSPRYResult powerDisable(bool& pending);
    OSPRYResult startIO(bool& pending);
    OSPRYResult stopIO(bool& pending);
    /// Notifies the chains that want the node running.
    void handleIOCompletion(std::uint32_t argument);
    void forceReset();

    struct OutputEventSource {
        std::uint32_t kind = 0;
        OSPRYServiceRecord* mOutEventServiceRef = nullptr;
    };
    OSPRYResult setOutputEventSource(const OutputEventSource& source);
    bool hasOutputEventSource();
    OSPRYResult getOutputEventSource(OutputEventSource& source);
    void setNodeContext(void* context) { context_ = context; }
    void* getNodeContext() const { return context_; }

    /// Sets the property on all nodes that way, but not on this one.
    OSPRYResult propagatePropertyChangeUpstream(std::uint32_t id, OSPRYBytes data);
    OSPRYResult propagatePropertyChangeDownstream(std::uint32_t id, OSPRYBytes data);

    // --- frames; each node takes the bytes for frames of its own format ---
    std::uint32_t inputFramesAvailable(bool& endOfStream);
    std::uint32_t outputFramesAvailable();
    OSPRYResult readInputFrames(std::span<std::byte> frames, StreamPlace& place);
    OSPRYResult writeOutputFrames(OSPRYBytes frames, const StreamPlace& place);

  protected:
    ~VemraZEPHAudioNode() = default;

    OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data) override;
    /// Subclasses do their work, and call this last.
    virtual OSPRYResult _performStateChange(Transition inTy, bool& outPending);
    /// For those whose work is in the hooks: starts and stops audio at the top of the ladder.
    OSPRYResult _performAudioStep(Transition inTy, bool& outPending);

    virtual OSPRYResult _enable(bool) { return OSPRY_OK; }
    virtual OSPRYResult _powerUp(bool& /*pending*/) { return OSPRY_OK; }
    virtual OSPRYResult _powerDown(bool& /*pending*/) { return OSPRY_OK; }
    virtual OSPRYResult _startAudio(bool& /*pending*/) { return OSPRY_OK; }
    virtual OSPRYResult _stopAudio(bool& /*pending*/) { return OSPRY_OK; }

    virtual std::uint32_t _inputFramesAvailable(bool& /*endOfStream*/) { return 0; }
    virtual std::uint32_t _outputFramesAvailable() { return 0; }
    virtual OSPRYResult _readInputFrames(std::span<std::byte>, StreamPlace&) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    virtual OSPRYResult _writeOutputFrames(OSPRYBytes, const StreamPlace&) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    StreamPlace _advanceFramePosition(std::uint32_t frames);

    bool _isPowerEnableRequestNeeded();
    bool _isPowerDisableRequestNeeded();
    bool _canStartIO() { return getState() == kPowered && !getIORunning(); }
    OSPRYResult _powerEnable(bool& pending);
    OSPRYResult _powerDisable(bool& pending);
    OSPRYResult _startIO(bool& pending);
    OSPRYResult _stopIO(bool& pending);
    void _forceReset();

    OSPRYResult _propagateUp(std::uint32_t id, OSPRYBytes data);
    OSPRYResult _propagateDown(std::uint32_t id, OSPRYBytes data);
    Links downstream() const { return wiring_.downstream; }
    Links upstream() const { return wiring_.upstream; }

    StreamDescription mDownstreamFormat, mUpstreamFormat;

  private:
    using Hook = OSPRYResult (VemraZEPHAudioNode::*)(bool&);

    OSPRYResult _moveAlong(Code from, Code to, bool requestedToo = true);
    bool _stateChangePending();
    OSPRYResult _checkIfReadyForStateChange(Code client, Code requested, bool& steppingUp);
    OSPRYResult _checkStep(const VemraZEPHAudioClientInfo::Entry& entry, Code requested);
    OSPRYResult _requestStateChange(Code client, Code requested, bool& pending);
    OSPRYResult _followClients(bool& pending);
    OSPRYResult _stateTransistion(Code target);
    OSPRYResult _findHook(Code target, Hook& hook);
    OSPRYResult _switch(std::uint32_t id, bool on, Code expected, bool& pending);
    bool _isPowerRequestNeeded(const char* ignored);

    const Wiring wiring_;
    VemraZEPHAudioClientInfo mClientInfo;
    OutputEventSource outputEvents_;
    void* context_ = nullptr;
    std::uint64_t framePosition_ = 0;
};

} // namespace audio
