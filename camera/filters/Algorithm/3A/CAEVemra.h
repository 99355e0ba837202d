#pragma once
// Auto-exposure for a group of channels: takes each frame's statistics, and posts the exposure that
// the capture filter is to give a later frame. The work is done in exposure/AEChannel.h.

#include "camera/bases/CAEBase.h"
#include "camera/filters/Algorithm/3A/common/ChannelFilter.h"
#include "camera/filters/Algorithm/3A/common/TaskTimer.h"
#include "camera/records/exposure/settings.h"

#include <optional>

class AEChannel;

enum eCAEInput : std::uint32_t {
    CAE_INPUT_STATS, ///< statistics, metadata, the host's block
    CAE_INPUT_HDR,   ///< an sAEHDRExposureOutputMeta behind the references
    // The infrared camera's.
    CAE_INPUT_GMC_DONE,
    CAE_INPUT_FACES, ///< the host's block, with what the detectors have found
    CAE_INPUT_TOT,
};
enum eCAEOutput : std::uint32_t {
    CAE_OUTPUT_0,
};
enum eCAEPool : std::uint32_t {
    CAE_POOL_0,
};

/// Which channels a filter serves.
enum eAEMultiChUseCase : std::uint32_t {
    AE_MULTICH_DEFAULT,
    AE_MULTICH_IR,
    AE_MULTICH_FRONT,
    AE_MULTICH_BACK_SINGLE,
    AE_MULTICH_BACK_DUAL,
    AE_MULTICH_BACK_ALL,
    AE_MULTICH_TOTAL,
};

/// The filter's own properties; the others are the core's.
enum eAEFilterProperty : std::uint32_t {
    AE_PROPERTY_ASSUME_FACE = 0x010E, ///< infrared: a capture that waits counts as a face
    AE_PROPERTY_INTERMEDIATE_GAIN = 0x0111,
};

/// What the photometer has seen of the light's flicker. Frequencies have 16 fraction bits.
struct sAEPhotometerData {
    eAEPhotometerDataStatus status = AE_PHOTOMETER_INVALID;
    std::uint16_t count = 0;
    std::uint32_t freq[CAE_PHOTOMETER_FLICKER_FREQ_MAX_COUNT] = {};
    std::uint16_t confidence[CAE_PHOTOMETER_FLICKER_FREQ_MAX_COUNT] = {};
    std::uint16_t waveMatch[CAE_PHOTOMETER_FLICKER_FREQ_MAX_COUNT] = {};
};

namespace ae_vemra_command {

using ae_command::Command, camera::Answer;

inline constexpr Command<sCAESceneDynamicMeteringParams> DynamicSceneMeteringConfigSet{80};
inline constexpr Command<> DynamicSceneMeteringStart{81};
inline constexpr Command<> DynamicSceneMeteringStop{82};
inline constexpr Command<std::uint32_t, std::uint32_t, const std::uint8_t*> TileWeightsSet{83};
inline constexpr Command<MeteringMode> MeteringModeSet{84};
inline constexpr Command<std::uint32_t> WindowWeightSet{85};
inline constexpr Command<sAEPhotometerData, bool> FlickerFreqSet{86};
inline constexpr Command<std::uint32_t> MaxFrameRateGainLimitSet{87};
inline constexpr Command<Answer<std::uint32_t>> MaxFrameRateGainLimitGet{88};
inline constexpr Command<std::uint32_t> TilesMatrixMetaDataEnable{89};
inline constexpr Command<std::uint32_t, std::uint32_t> BinningGainLuxThresholdSet{90};
inline constexpr Command<std::uint16_t, std::uint16_t, std::uint16_t> PseudoYWeightSet{91};
inline constexpr Command<sCAEFDExposureParameters> FDMeteringConfigSet{92};
inline constexpr Command<Answer<sCAEFDExposureParameters>> FDMeteringConfigGet{93};
inline constexpr Command<std::uint8_t> GainConvergenceNormalizationSet{94};
inline constexpr Command<Answer<std::uint8_t>> GainConvergenceNormalizationGet{95};
inline constexpr Command<std::uint32_t> MaxDGSet{96};
inline constexpr Command<sFlickerDetectionTuningParams> FlickerDetectionTuningParamsConfigure{97};
inline constexpr Command<std::uint32_t> ContextSwitchTransitionPointSet{98};
inline constexpr Command<std::uint8_t> AeBodyDetectionSet{99};

} // namespace ae_vemra_command

class CAEVemra : public camera::ChannelFilter<CAEBase, AEChannel> {
  public:
    CAEVemra(const char* name, CObject* parent, int priority, eAEMultiChUseCase useCase);
    ~CAEVemra() override;

    // --- for other tasks, as those of CAEBase ---
    int DynamicSceneMeteringConfigSet(std::size_t channel,
                                      const sCAESceneDynamicMeteringParams& params, bool now) {
        return ae_vemra_command::DynamicSceneMeteringConfigSet.send(*this, {channel, now}, params);
    }
    int DynamicSceneMeteringStart(std::size_t channel, bool now) {
        return ae_vemra_command::DynamicSceneMeteringStart.send(*this, {channel, now});
    }
    int DynamicSceneMeteringStop(std::size_t channel, bool now) {
        return ae_vemra_command::DynamicSceneMeteringStop.send(*this, {channel, now});
    }
    int TileWeightsSet(std::size_t channel, std::uint32_t countX, std::uint32_t countY,
                       const std::uint8_t* weights, bool now) {
        return ae_vemra_command::TileWeightsSet.send(*this, {channel, now}, countX, countY,
                                                     weights);
    }
    int MeteringModeSet(std::size_t channel, MeteringMode mode, bool now) {
        return ae_vemra_command::MeteringModeSet.send(*this, {channel, now}, mode);
    }
    /// Is always refused: the windows count alike.
    int WindowWeightSet(std::size_t channel, const std::uint8_t* weights, bool now) {
        return ae_vemra_command::WindowWeightSet.send(*this, {channel, now},
                                                      camera::load<std::uint32_t>(weights));
    }
    /// Without `apply` the first frequency is only a hint for the flicker detector.
    int FlickerFreqSet(std::size_t channel, const sAEPhotometerData& data, bool apply, bool now) {
        return ae_vemra_command::FlickerFreqSet.send(*this, {channel, now}, data, apply);
    }
    int MaxFrameRateGainLimitSet(std::size_t channel, std::uint32_t gain, bool now) {
        return ae_vemra_command::MaxFrameRateGainLimitSet.send(*this, {channel, now}, gain);
    }
    int MaxFrameRateGainLimitGet(std::size_t channel, std::uint32_t* gain) {
        return ae_vemra_command::MaxFrameRateGainLimitGet.send(*this, {channel, true}, gain);
    }
    int TilesMatrixMetaDataEnable(std::size_t channel, std::uint32_t enable) {
        return ae_vemra_command::TilesMatrixMetaDataEnable.send(*this, {channel, true}, enable);
    }
    int BinningGainLuxThresholdSet(std::size_t channel, std::uint32_t gain, std::uint32_t lux) {
        return ae_vemra_command::BinningGainLuxThresholdSet.send(*this, {channel, true}, gain, lux);
    }
    int PseudoYWeightSet(std::size_t channel, std::uint16_t red, std::uint16_t green,
                         std::uint16_t blue) {
        return ae_vemra_command::PseudoYWeightSet.send(*this, {channel, true}, red, green, blue);
    }
    int FDMeteringConfigSet(std::size_t channel, const sCAEFDExposureParameters& params, bool now) {
        return ae_vemra_command::FDMeteringConfigSet.send(*this, {channel, now}, params);
    }
    int FDMeteringConfigGet(std::size_t channel, sCAEFDExposureParameters* params) {
        return ae_vemra_command::FDMeteringConfigGet.send(*this, {channel, true}, params);
    }
    int GainConvergenceNormalizationSet(std::size_t channel, std::uint8_t enable) {
        return ae_vemra_command::GainConvergenceNormalizationSet.send(*this, {channel, true},
                                                                      enable);
    }
    int GainConvergenceNormalizationGet(std::size_t channel, std::uint8_t* enable) {
        return ae_vemra_command::GainConvergenceNormalizationGet.send(*this, {channel, true},
                                                                      enable);
    }
    int MaxDGSet(std::size_t channel, std::uint32_t gain) {
        return ae_vemra_command::MaxDGSet.send(*this, {channel, true}, gain);
    }
    int FlickerDetectionTuningParamsConfigure(std::size_t channel,
                                              const sFlickerDetectionTuningParams& params) {
        return ae_vemra_command::FlickerDetectionTuningParamsConfigure.send(*this, {channel, true},
                                                                            params);
    }
    int ContextSwitchTransitionPointSet(std::size_t channel, std::uint32_t point) {
        return ae_vemra_command::ContextSwitchTransitionPointSet.send(*this, {channel, true},
                                                                      point);
    }
    int AeBodyDetectionSet(std::size_t channel, std::uint8_t enable) {
        return ae_vemra_command::AeBodyDetectionSet.send(*this, {channel, true}, enable);
    }

    // --- on its task ---
    void Stopped() override;
    void ChannelStarted(std::size_t ch) override;
    void ChannelStopped(std::size_t ch) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** ref, std::size_t size,
                         void* data) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override;
    int SignalProcessor(SEMA semaphore) override;

    int DbgLevelSet(int level) override;
    using CObject::Info;
    int Info() const override;

  protected:
    TaskTimer patience_; ///< of a command that waits for a frame

  private:
    friend class AEChannel;
    /// The sender of the current command waits, and with it all other senders, until the channel
    /// has had the frames that it needs, or lost its patience. False: another waits already.
    bool WaitForFrames(AEChannel& channel);
    void EndWait(const AEChannel& channel, bool success);

    /// Lets go of a channel that was locked until these channels' frames had come.
    void AutoResume(std::uint32_t channels, bool keepExposure);
    /// Whether no camera in step has brought a later frame.
    bool IsNewest(std::uint32_t syncTag);

    AEChannel* waiting_ = nullptr;
    std::uint8_t autoResumeMask_ = 0, autoResumeChannel_ = 0;
    std::uint32_t autoResumeFrames_ = 0; ///< that the channel stays locked for at most
    std::optional<std::uint32_t> newestSyncTag_;
};
