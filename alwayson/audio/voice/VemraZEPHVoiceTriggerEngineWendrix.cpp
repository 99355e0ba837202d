// The engine around the keyword detector. It knows only the final trigger.

#include "alwayson/audio/keyword/nde.h"
#include "alwayson/audio/voice/VemraZEPHVoiceTriggerEngine.h"
#include "alwayson/audio/voice/check.h"

namespace voice {
namespace {

class VemraZEPHVoiceTriggerEngineWendrix final : public VemraZEPHVoiceTriggerEngine {
  public:
    void SetConfigurationBuffer(std::span<std::byte> buffer) override { buffer_ = buffer; }

    OSPRYResult Initialize(OSPRYBytes configuration) override {
        const std::size_t inBufferSize = configuration.size();
        const std::size_t mConfigurationBufferSize = buffer_.size();
        AUDIO_REQUIRE(configuration.data() && inBufferSize != 0, OSPRY_ERR_BAD_ARGUMENT);
        AUDIO_REQUIRE(!(inBufferSize > mConfigurationBufferSize), OSPRY_ERR_NO_RESOURCES);
        nde_destroy(mNDEHandle);
        std::memmove(buffer_.data(), configuration.data(), inBufferSize);
        std::ranges::fill(buffer_.subspan(inBufferSize), std::byte{});
        mNDEHandle = nde_create(buffer_, inBufferSize);
        AUDIO_REQUIRE_POINTER(mNDEHandle, OSPRY_ERR_NO_RESOURCES);
        return OSPRY_OK;
    }

    std::uint32_t GetStateSize() const override { return sizeof mState; }

    OSPRYResult GetState(std::span<std::byte> room, std::uint32_t& size) const override {
        const std::size_t inoutStateBufferSize = room.size();
        AUDIO_REQUIRE(!(sizeof(mState) > inoutStateBufferSize), OSPRY_ERR_BAD_ARGUMENT);
        std::memcpy(room.data(), &mState, size = sizeof mState);
        return OSPRY_OK;
    }

    OSPRYResult Reset() override {
        if (!nde_configuration_invalid())
            AUDIO_REQUIRE(!(-1 == nde_reset(mNDEHandle)), OSPRY_ERR_INTERNAL);
        return OSPRY_OK;
    }

    OSPRYResult Process(std::span<const std::int16_t> samples, TriggerPlace& place,
                        TriggerEvent& fTriggerEvent, std::uint32_t& score) override {
        bool outTriggered = false;
        fTriggerEvent = kTriggerNone;
        if (!nde_configuration_invalid())
            AUDIO_REQUIRE_AS(
                "!(-1 == nde_process(mNDEHandle, inData, static_cast<int>(inNSamples), "
                "&outTriggered, static_cast<void*>(&mState)))",
                !(-1 == nde_process(mNDEHandle, samples.data(), static_cast<int>(samples.size()),
                                    &outTriggered, &mState)),
                OSPRY_ERR_INTERNAL);
        const float scaled = mState.bestScore * -1000;
        score = scaled > 0 ? static_cast<std::uint32_t>(std::min<double>(scaled, UINT32_MAX)) : 0;
        if (!outTriggered) return OSPRY_OK;

        // The hub's microphones have this rate, whatever the model says.
        constexpr std::uint64_t sample_rate = 16'000;
        const std::uint64_t length = mState.samples - mState.bestStart;
        fTriggerEvent = kTriggerFinal;
        place = {place.timeStamp - length * 1'000'000 / sample_rate, place.sampleTime - length,
                 length};
        return OSPRY_OK;
    }

    OSPRYResult GetEvent(TriggerEvent inEventType, const TriggerPlace& place,
                         OSPRYBytes& record) override {
        AUDIO_REQUIRE(inEventType == kTriggerFinal, OSPRY_ERR_BAD_ARGUMENT);
        event_ = {place.timeStamp, place.sampleTime, place.triggerLenFrames};
        std::uint32_t size;
        AUDIO_TRY(GetState(event_.state, size));
        event_.stateSize = size;
        record = OSPRY_bytes_of(event_);
        return OSPRY_OK;
    }

  private:
    nde_context* mNDEHandle = nullptr;
    VoiceTriggerEngineState mState;
    std::span<std::byte> buffer_;
    VoiceTriggerEventRecord event_;
};

constinit VemraZEPHVoiceTriggerEngineWendrix keyword_engine;
constinit VemraZEPHVoiceTriggerEngine* installed_engine = &keyword_engine;

} // namespace

VemraZEPHVoiceTriggerEngine& VemraZEPHVoiceTriggerEngine::Get() { return *installed_engine; }

void VemraZEPHVoiceTriggerEngine::Install(VemraZEPHVoiceTriggerEngine& engine) {
    installed_engine = &engine;
}

} // namespace voice
