/*
 * Sends white balance settings and queries for one channel of a group to the task that owns them.
 * Nearly every public method is a thin sender: it picks the command object of its own name from
 * awb_command and passes this filter, a head made from the channel and the caller's arguments.
 * Results come back through pointers, because the return value is kept for the outcome of the
 * command. The private overrides are the other side, where buffers, commands and the starts and
 * stops of channels arrive.
 */
#pragma once
// White balance for a group of channels: a task that runs a core on each frame's statistics. The
// rest of it is in white_balance/.
//
// The methods are for other tasks. Each waits until its command has run, and answers -1 if the
// filter has refused it.

#include "camera/bases/CAWBBase.h"
#include "camera/filters/Algorithm/3A/common/ChannelFilter.h"
#include "camera/filters/Algorithm/3A/white_balance/commands.h"

struct sMetaData;
struct sAWBMetaData;

enum eCAWBInput : std::uint32_t {
    CAWB_INPUT_0, ///< statistics, the frame's metadata and, if there is one, the host's block
    CAWB_INPUT_1, ///< a second record of statistics, and metadata
    // Comes out as 2 because the inputs above count up from 0, so a new input belongs before it.
    CAWB_INPUT_TOT,
};

enum eCAWBPool : std::uint32_t {
    CAWB_POOL_0,
};

/// Which channels a filter serves.
enum eAWBMultiChUseCase : std::uint32_t {
    AWB_MULTICH_DEFAULT,
    AWB_MULTICH_FRONT,
    AWB_MULTICH_BACK_SINGLE,
    AWB_MULTICH_BACK_DUAL,
    AWB_MULTICH_BACK_ALL,
    // A count of the use cases above, 5, and not a use case itself.
    AWB_MULTICH_TOTAL,
};

// The name alone is enough in this header, which uses the class as a template argument and as a
// friend.
class AWBChannel;

class CAWBVemra final : public camera::ChannelFilter<CAWBBase, AWBChannel> {
    // The count is part of the type, so each signature states how many values its setting takes.
    template <std::size_t count>
    using Words = awb_command::Words<count>;
    using Points = std::span<const sCIspCmdVemraChAWBProjectionPointEntry>;

  public:
    CAWBVemra(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase);
    ~CAWBVemra() override;

    int DbgLevelSet(int level) override;
    using CObject::Info;
    // Without the using declaration above, this override would hide the other overloads of Info
    // that CObject has.
    int Info() const override;

    /// Whether the core rests while both it and exposure are stable. These two are no commands.
    int SuspendUponAEStableSet(std::size_t ch, std::uint8_t enable);
    int SuspendUponAEStableGet(std::size_t ch, std::uint8_t* enable);

    // --- the scheme and its results ---
    int SchemeSet(std::size_t ch, eAWBScheme scheme) {
        return awb_command::SchemeSet.send(*this, At(ch, true), scheme);
    }
    int SchemeGet(std::size_t ch, eAWBScheme* scheme) {
        return awb_command::SchemeGet.send(*this, At(ch, true), scheme);
    }
    // The return value tells whether the command was accepted and *stable holds the answer itself,
    // so a caller has to look at both.
    int StableGet(std::size_t ch, bool* stable) {
        return awb_command::StableGet.send(*this, At(ch, true), stable);
    }
    // A pointer to the whole array rather than to its first element, so an array of another length
    // doesn't compile.
    int PreCCMGainGet(std::size_t ch, std::array<std::uint32_t, 3>* gains) {
        return awb_command::PreCCMGainGet.send(*this, At(ch, true), gains);
    }
    int CCMGet(std::size_t ch, AWBMatrix* matrix) {
        return awb_command::CCMGet.send(*this, At(ch, true), matrix);
    }
    int CalibrationMatrixGet(std::size_t ch, sAWBCalibrationMatrices* matrices) {
        return awb_command::CalibrationMatrixGet.send(*this, At(ch, true), matrices);
    }
    int RgbColorspaceSet(std::size_t ch, eAWBColorspace colorspace) {
        return awb_command::RgbColorspaceSet.send(*this, At(ch, true), colorspace);
    }
    int RgbColorspaceGet(std::size_t ch, eAWBColorspace* colorspace) {
        return awb_command::RgbColorspaceGet.send(*this, At(ch, true), colorspace);
    }
    // The result is taken by reference and the call waits, so a temporary will do as the argument.
    int FlickerDetectionResultSet(std::size_t ch, const sAWBFlickerResult& result) {
        return awb_command::FlickerDetectionResultSet.send(*this, At(ch, true), result);
    }

    // --- the front end and the modules ---
    int CSCConfigUpdate(std::size_t ch, const sFEStatCSCConfig& config) {
        return awb_command::CSCConfigUpdate.send(*this, At(ch, true), config);
    }
    int CSC2ConfigUpdate(std::size_t ch, const sFEStatCSC2Config& config) {
        return awb_command::CSC2ConfigUpdate.send(*this, At(ch, true), config);
    }
    int ColorHistConfigUpdate(std::size_t ch, const sFEStatColorHistConfig& config) {
        return awb_command::ColorHistConfigUpdate.send(*this, At(ch, true), config);
    }
    int SensorClockFreqSet(std::size_t ch, std::uint32_t frequency) {
        return awb_command::SensorClockFreqSet.send(*this, At(ch, true), frequency);
    }
    // This method and the three after it take the same record type, so the compiler can't notice
    // when one is called in place of another. The name of the method alone decides which command
    // gets the ratios.
    int SensorCalBiasSet(std::size_t ch, const sCIspColorCalRatios& bias) {
        return awb_command::SensorCalBiasSet.send(*this, At(ch, true), bias);
    }
    int SensorCalBiasChannelSet(std::size_t ch, const sCIspColorCalRatios& bias) {
        return awb_command::SensorCalBiasChannelSet.send(*this, At(ch, true), bias);
    }
    int MultiSensorColorCalAbsSet(std::size_t ch, const sCIspColorCalRatios& ratios) {
        return awb_command::MultiSensorColorCalAbsSet.send(*this, At(ch, true), ratios);
    }
    int SensorCalIdealChannelSet(std::size_t ch, const sCIspColorCalRatios& ratios) {
        return awb_command::SensorCalIdealChannelSet.send(*this, At(ch, true), ratios);
    }
    // Both numbers have the same type, so only their order tells them apart: the main version goes
    // first, here and in the command.
    int SetFileVersionUpdate(std::size_t ch, std::uint32_t mainVersion, std::uint32_t subVersion) {
        return awb_command::SetFileVersionUpdate.send(*this, At(ch, true), mainVersion, subVersion);
    }

    // --- tuning; the core's tuning.h says what each is for ---
    int HistogramWeightSet(std::size_t ch,
                           std::span<const sCIspCmdVemraChAWBHistogramWeightEntry> entries) {
        // A span brings its length along but doesn't own the entries, so the caller's storage has
        // to stay alive until the call returns. The same goes for the other lists below.
        return awb_command::HistogramWeightSet.send(*this, At(ch, true), entries);
    }
    // The general, the daylight and the snow scene points share one list type. What keeps them
    // apart is the command that each of the three methods sends.
    int ProjectionPointSet(std::size_t ch, Points points) {
        return awb_command::ProjectionPointSet.send(*this, At(ch, true), points);
    }
    int DaylightProjectionPointSet(std::size_t ch, Points points) {
        return awb_command::DaylightProjectionPointSet.send(*this, At(ch, true), points);
    }
    int SnowSceneProjectionPointSet(std::size_t ch, Points points) {
        return awb_command::SnowSceneProjectionPointSet.send(*this, At(ch, true), points);
    }
    int HistogramXToCCTLutSet(std::size_t ch,
                              std::span<const sCIspCmdVemraChAWBHistogramXToCCTLutEntry> entries) {
        return awb_command::HistogramXToCCTLutSet.send(*this, At(ch, true), entries);
    }
    int PostTintParamSet(std::size_t ch,
                         std::span<const sCIspCmdVemraChAWBPostTintParamEntry> entries) {
        return awb_command::PostTintParamSet.send(*this, At(ch, true), entries);
    }
    int SkinToWhiteLutSet(std::size_t ch,
                          std::span<const sCIspCmdVemraChAWBSkinToWhiteLUTEntry> entries) {
        return awb_command::SkinToWhiteLutSet.send(*this, At(ch, true), entries);
    }
    // Taken by pointer, where the flicker result and the calibration ratios above come by
    // reference, so the signature doesn't rule out null.
    int CCM2DCoefficientSet(std::size_t ch, const AWBMatrixCoefficients* coefficients) {
        return awb_command::CCM2DCoefficientSet.send(*this, At(ch, true), coefficients);
    }
    int MixLightingXLocSet(std::size_t ch, const Words<3>& places) {
        return awb_command::MixLightingXLocSet.send(*this, At(ch, true), places);
    }
    // Nine entries, as many as a 3 by 3 matrix has, and signed, so an entry can be negative.
    int MixLightingCCMSet(std::size_t ch, const std::array<std::int16_t, 9>& matrix) {
        return awb_command::MixLightingCCMSet.send(*this, At(ch, true), matrix);
    }
    int TileStatsYThresholdSet(std::size_t ch, const Words<2>& thresholds) {
        return awb_command::TileStatsYThresholdSet.send(*this, At(ch, true), thresholds);
    }
    int RatioSpace2ndGainThresholdSet(std::size_t ch, const Words<2>& thresholds) {
        return awb_command::RatioSpace2ndGainThresholdSet.send(*this, At(ch, true), thresholds);
    }
    // The vertical filter has 13 taps and the horizontal one below has 3, and the two list types
    // differ accordingly.
    int HistogramTrimFilterVSet(std::size_t ch, const Words<13>& taps) {
        return awb_command::HistogramTrimFilterVSet.send(*this, At(ch, true), taps);
    }
    int HistogramTrimFilterHSet(std::size_t ch, const Words<3>& taps) {
        return awb_command::HistogramTrimFilterHSet.send(*this, At(ch, true), taps);
    }
    int HistogramTrimScaleProfileSet(std::size_t ch, const Words<32>* profile) {
        return awb_command::HistogramTrimScaleProfileSet.send(*this, At(ch, true), profile);
    }
    int CCMLuxClipSet(std::size_t ch, std::uint16_t lux) {
        return awb_command::CCMLuxClipSet.send(*this, At(ch, true), lux);
    }
    int CCMDesatThresholdSet(std::size_t ch, std::uint16_t gain, std::uint16_t offset,
                             std::uint16_t exponent) {
        // The braces make a single argument of the three values, unlike SetFileVersionUpdate,
        // which sends its two separately. All three are 16 bits wide, so their order inside the
        // braces is what assigns them: gain, offset, exponent.
        return awb_command::CCMDesatThresholdSet.send(*this, At(ch, true),
                                                      {gain, offset, exponent});
    }
    // Packs its two values into one argument as CCMDesatThresholdSet does, with the gain first.
    int PFMixThresholdSet(std::size_t ch, std::uint16_t gain, std::uint16_t darkTileLevel) {
        return awb_command::PFMixThresholdSet.send(*this, At(ch, true), {gain, darkTileLevel});
    }
    int LowLightWPBlendingSet(std::size_t ch, const sTuningCurvePoint& curve) {
        return awb_command::LowLightWPBlendingSet.send(*this, At(ch, true), curve);
    }
    int CCMStrengthTuningTableSet(std::size_t ch, const sTuningCurvePoint& curve) {
        return awb_command::CCMStrengthTuningTableSet.send(*this, At(ch, true), curve);
    }
    int FlashProjectionConfigSet(std::size_t ch,
                                 const sCIspCmdVemraChAWBFlashProjectionConfigSetEntry* entry) {
        return awb_command::FlashProjectionConfigSet.send(*this, At(ch, true), entry);
    }
    int SlaveCameraColorMatchingModelSet(
        std::size_t ch, const sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry* entry) {
        return awb_command::SlaveCameraColorMatchingModelSet.send(*this, At(ch, true), entry);
    }
    // The entries come without a type, so the compiler checks neither their layout nor whether
    // count fits them. The caller has to keep the two in step.
    int SlaveCameraListColorMatchingModelSet(std::size_t ch, std::uint32_t count,
                                             const void* entries) {
        return awb_command::SlaveCameraListColorMatchingModelSet.send(*this, At(ch, true), count,
                                                                      entries);
    }
    int SlaveCameraColorConfigSet(std::size_t ch,
                                  const sCIspCmdVemraChAWBSlaveCameraColorConfigSetEntry* entry) {
        return awb_command::SlaveCameraColorConfigSet.send(*this, At(ch, true), entry);
    }

    // --- switches ---
    int TemporalCoherenceFilterSet(std::size_t ch, bool enable) {
        return awb_command::TemporalCoherenceFilterSet.send(*this, At(ch, true), enable);
    }
    int FDAWBEnableSet(std::size_t ch, bool enable) {
        return awb_command::FDAWBEnableSet.send(*this, At(ch, true), enable);
    }
    int SpatialCCMEnableSet(std::size_t ch, bool enable) {
        return awb_command::SpatialCCMEnableSet.send(*this, At(ch, true), enable);
    }
    int FlickerAWBEnableSet(std::size_t ch, bool enable) {
        return awb_command::FlickerAWBEnableSet.send(*this, At(ch, true), enable);
    }
    int UnlockWPEnableSet(std::size_t ch, bool enable) {
        return awb_command::UnlockWPEnableSet.send(*this, At(ch, true), enable);
    }
    // The switch and its strength travel in one command, so no other command can come between
    // them.
    int CCMDesatForSkinEnableSet(std::size_t ch, bool enable, std::uint16_t strength) {
        return awb_command::CCMDesatForSkinEnableSet.send(*this, At(ch, true), enable, strength);
    }

    /// For messages about resets, and about slave cameras. Raise them from a debugger.
    std::uint8_t resetLogLevel = 0, syncLogLevel = 0;

  private:
    // Gives the channel class access to the private overrides below and to whatever the filter
    // inherits as protected.
    friend class AWBChannel;

    // These overrides are private, so code outside the filter and its friend can reach them only
    // through a base class.
    void Stopped() override;
    void ChannelStarted(std::size_t ch) override;
    void ChannelStopped(std::size_t ch) override;
    // The inputs listed in eCAWBInput bring different records, so what ref holds depends on the
    // pin.
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** ref, std::size_t,
                         void*) override;
    // The receiving end of the commands that the public methods send. The opcode selects the
    // command, and arguments points to its head and values, whose layout has to agree with what
    // the sender packed.
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
};
