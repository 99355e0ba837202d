#pragma once
// What the controller knows of a detector. Not thread-safe: the controller holds its lock.

#include "alwayson/OSPRY/core/request.h"
#include "alwayson/audio/wire.h"

namespace voice {

enum TriggerEvent : int {
    kTriggerTimeout = -1,
    kTriggerNone,
    kTriggerEarly,
    kTriggerFinal,
    kTriggerFinalV2,
};

/// Where the audio ends; at an event, where the phrase starts.
struct TriggerPlace {
    std::uint64_t timeStamp = 0;  ///< microseconds
    std::uint64_t sampleTime = 0; ///< samples
    std::uint64_t triggerLenFrames = 0;
};

class VemraZEPHVoiceTriggerEngine {
  public:
    /// The keyword engine, unless another has been installed before the hub's start.
    static VemraZEPHVoiceTriggerEngine& Get();
    static void Install(VemraZEPHVoiceTriggerEngine& engine);

    /// Where the engine keeps its configuration and its tables.
    virtual void SetConfigurationBuffer(std::span<std::byte> buffer) = 0;
    /// A refusal other than for the size leaves the engine without a configuration.
    virtual OSPRYResult Initialize(OSPRYBytes configuration) = 0;
    virtual std::uint32_t GetStateSize() const = 0;
    virtual OSPRYResult GetState(std::span<std::byte> room, std::uint32_t& size) const = 0;
    virtual OSPRYResult Reset() = 0;
    virtual OSPRYResult Process(std::span<const std::int16_t> samples, TriggerPlace& place,
                                TriggerEvent& fTriggerEvent, std::uint32_t& score) = 0;
    /// The record lasts until the next call.
    virtual OSPRYResult GetEvent(TriggerEvent inEventType, const TriggerPlace& place,
                                 OSPRYBytes& record) = 0;
    virtual OSPRYResult SetKeshamInfo(const audio::KeshamInfo&) { return OSPRY_ERR_UNSUPPORTED; }
    virtual std::uint32_t GetEngineValue() const { return 0; }
    /// How long, in milliseconds, an early trigger may wait for the final one.
    virtual std::uint32_t GetAutoShutoffInterval() const { return 0; }

  protected:
    ~VemraZEPHVoiceTriggerEngine() = default;
};

} // namespace voice
