#pragma once
// What everything in the audio graph has: an identity, properties and a lock. Public operations
// take the lock and call the protected one of the same name with an underscore. The lock doesn't
// nest: under it, call only a node's protected operations, and the public ones of other nodes.

#include "alwayson/OSPRY/core/OSPRYService.h"
#include "alwayson/audio/graph/VemraZEPHAudioPropertyTable.h"
#include "alwayson/audio/graph/states.h"

namespace audio {

class VemraZEPHAudioChain;
class VemraZEPHAudioNodeBase;

/// Nodes in the order in which they were added.
class VemraZEPHAudioNodeVector {
  public:
    using Node = VemraZEPHAudioNodeBase;
    static constexpr std::size_t node_capacity = 16, client_capacity = 4;

    explicit VemraZEPHAudioNodeVector(std::size_t capacity = node_capacity) : capacity_(capacity) {}
    /// False when it is full.
    bool AddNode(Node* node);

    std::size_t size() const { return count_; }
    Node* const* begin() const { return nodes_; }
    Node* const* end() const { return nodes_ + count_; }
    Node* find(Code identifier) const;
    OSPRYResult findOrdByIdentifier(Code identifier, std::size_t& ord) const;
    /// The count, and then the identifiers.
    OSPRYResult toSelector32Vec(Answer& out) const;

  private:
    Node* nodes_[node_capacity] = {};
    std::size_t count_ = 0;
    const std::size_t capacity_;
};

/// The count and then the codes; the rest of the room is cleared, and stays part of the answer.
OSPRYResult answer_codes(std::span<const Code> codes, Answer& out);

/// The service that owns the nodes, as they see it.
class AudioProvider : public OSPRYService {
  public:
    virtual OSPRYResult registerForWakeHint() = 0;

    const VemraZEPHAudioNodeVector* mNodes = nullptr;
    const VemraZEPHAudioNodeVector* mClientManagers = nullptr; ///< the chains

  protected:
    ~AudioProvider() = default;
};

class VemraZEPHAudioNodeBase {
  public:
    struct Identity {
        Code identifier, nodeClass;
        bool attachable;
    };
    /// What the endpoint's power event says of the host.
    static constexpr std::uint64_t host_falls_asleep = 2, host_wakes = 3;

    VemraZEPHAudioNodeBase(const Identity& identity, VemraZEPHAudioPropertyTable& table);
    VemraZEPHAudioNodeBase(const VemraZEPHAudioNodeBase&) = delete;

    // --- from the provider ---
    virtual OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop);
    virtual OSPRYResult free() { return OSPRY_OK; }
    virtual OSPRYResult start() { return OSPRY_OK; }
    virtual OSPRYResult stop() { return OSPRY_OK; }
    virtual OSPRYResult ready(RunLoop*) { return OSPRY_OK; }
    virtual OSPRYResult notificationCallback(OSPRYService::EndpointEvent, std::uint64_t) {
        return OSPRY_OK;
    }
    virtual OSPRYResult wakeHint() { return OSPRY_OK; }

    Code getState() { return value(AudioNodeProperties::kState); }
    Code getIdentifier() { return value(NodeProperties::kIdentifier); }
    Code getClass() { return value(NodeProperties::kClass); }

    // --- properties ---
    virtual OSPRYResult getProperty(std::uint32_t id, Answer& out);
    OSPRYResult getPropertyValue(std::uint32_t id, std::uint32_t& result);
    virtual OSPRYResult setProperty(std::uint32_t id, OSPRYBytes data);
    OSPRYResult setPropertyValue(std::uint32_t id, std::uint32_t to) {
        return setProperty(id, OSPRY_bytes_of(to));
    }
    /// Nodes that keep addresses of code make sure here that none comes from outside.
    virtual OSPRYResult setPropertyForHost(std::uint32_t id, OSPRYBytes data) {
        return setProperty(id, data);
    }
    /// From then on this node hears, through _propertyChanged(), when the owner's property is set.
    OSPRYResult registerPropertyChangeNotificationFrom(Code owner, std::uint32_t id);
    OSPRYResult registerPropertyChangeNotificationFor(Code listener, std::uint32_t id);

    OSPRYResult readRegister(OSPRYBytes address, std::span<std::byte> data);
    OSPRYResult writeRegister(OSPRYBytes address, OSPRYBytes data);

    OSPRYResult attach(Code client);
    OSPRYResult detach(Code client);
    bool isDetached() { return value(NodeProperties::kAttachedBy) == nobody; }
    bool isAttached() { return !isDetached(); }

    virtual void notify(std::uint32_t event, std::uint32_t argument);
    virtual bool isChainMember() const { return false; }
    virtual VemraZEPHAudioChain* getChain() const { return nullptr; }

  protected:
    ~VemraZEPHAudioNodeBase() = default;

    virtual OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data);
    virtual void _propertyChanged(Code /*sender*/, std::uint32_t /*id*/, OSPRYBytes) {}
    virtual OSPRYResult _readRegister(OSPRYBytes /*address*/, std::span<std::byte>) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    virtual OSPRYResult _writeRegister(OSPRYBytes /*address*/, OSPRYBytes) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    virtual void _notify(std::uint32_t /*event*/, std::uint32_t /*argument*/) {}

    std::uint32_t& value(std::uint32_t id) { return mPropertyTable[id].value; }
    AudioProvider* getProvider() const { return provider_; }

    VemraZEPHAudioPropertyTable& mPropertyTable;
    kor_lock mLock{};
    RunLoop* mRunLoop = nullptr;

  private:
    static constexpr Code nobody = ~0u;
    AudioProvider* provider_ = nullptr;
};

} // namespace audio
