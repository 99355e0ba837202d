/*
 * Turns operations on the exposure filter into typed commands from ae_command and sends them to
 * the filter itself; the settings are not changed in these methods. Arguments that can be judged
 * without the filter's state are checked first, and a failed PRE check returns -1 before anything
 * is sent. After that a braced pair names channel and timing, the arguments follow, and the caller
 * gets the result of send unchanged. Queries pass true as their timing and answer through the
 * caller's pointers. The class itself stores nothing but the channel count, so a setting can be
 * read back only by asking the filter.
 */
#pragma once
// What other tasks ask of the auto-exposure filter. Each operation waits until the filter has taken
// the command; with `now` it runs at once, otherwise with the next trigger. A query that fails
// leaves its caller's variables alone.

#include "camera/bases/CAMFBase.h"
#include "camera/bases/ae_commands.h"
#include "pellum/check.h"

// Callers hold this type without knowing which exposure filter is behind it. Most operations are
// virtual, so a derived filter can step in before a command is sent. An override has to keep the
// checks made here, because the command is sent from the same method that checks.
class CAEBase : public CAMFBase {
  public:
    CAEBase(const char* name, CObject* parent, int priority, std::size_t channels);

    // Channels count from zero: in a filter with three channels, 0, 1 and 2 belong to it and 3
    // doesn't. With a count of zero no channel belongs.
    bool ChannelInMF(std::size_t ch) const override { return ch < channelCount_; }

    // Both directions travel in one command, so a caller who wants to change just one speed has to
    // read the other with ConvergenceSpeedGet and pass it again.
    virtual int ConvergenceSpeedSet(std::size_t channel, std::uint8_t longToShort,
                                    std::uint8_t shortToLong, bool now) {
        // The braced pair says which channel is meant and whether the command runs at once. With
        // now false the change waits for the next trigger, so a query sent before that trigger can
        // still report the old speeds.
        return ae_command::ConvergenceSpeedSet.send(*this, {channel, now}, longToShort,
                                                    shortToLong);
    }
    virtual int ConvergenceSpeedGet(std::size_t channel, std::uint8_t* longToShort,
                                    std::uint8_t* shortToLong) {
        // The true asks for the answer at once instead of with the next trigger, because the
        // caller is waiting here for the values.
        return ae_command::ConvergenceSpeedGet.send(*this, {channel, true}, longToShort,
                                                    shortToLong);
    }
    // This range and the one of StabilityToStableSet are separate settings with a command each. A
    // caller who changes both should pass the same now to both, or one may change a trigger
    // earlier than the other.
    virtual int StabilityToUnstableSet(std::size_t channel, std::uint32_t range, bool now) {
        return ae_command::StabilityToUnstableSet.send(*this, {channel, now}, range);
    }
    virtual int StabilityToUnstableGet(std::size_t channel, std::uint32_t* range) {
        // The check comes before the send, so a null pointer costs no wait for the filter and
        // doesn't get into the command.
        PELLUM_CHECK(PRE, range != 0, return -1);
        return ae_command::StabilityToUnstableGet.send(*this, {channel, true}, range);
    }
    virtual int StabilityToStableSet(std::size_t channel, std::uint32_t range, bool now) {
        return ae_command::StabilityToStableSet.send(*this, {channel, now}, range);
    }
    virtual int StabilityToStableGet(std::size_t channel, std::uint32_t* range) {
        PELLUM_CHECK(PRE, range != 0, return -1);
        return ae_command::StabilityToStableGet.send(*this, {channel, true}, range);
    }
    virtual int OutlierClipCountSet(std::size_t channel, std::uint32_t n, bool now) {
        return ae_command::OutlierClipCountSet.send(*this, {channel, now}, n);
    }
    virtual int OutlierClipCountGet(std::size_t channel, std::uint32_t* n) {
        PELLUM_CHECK(PRE, n != 0, return -1);
        return ae_command::OutlierClipCountGet.send(*this, {channel, true}, n);
    }
    // The transition belongs to this one change of bias and is sent along with it, so both reach
    // the filter in the same command.
    virtual int ExposureBiasSet(std::size_t channel, std::uint16_t bias, std::uint32_t transition,
                                bool now) {
        return ae_command::ExposureBiasSet.send(*this, {channel, now}, bias, transition);
    }
    // Reports the bias alone. A caller who wants to repeat an earlier ExposureBiasSet must
    // remember the transition itself.
    virtual int ExposureBiasGet(std::size_t channel, std::uint16_t* bias) {
        PELLUM_CHECK(PRE, bias != 0, return -1);
        return ae_command::ExposureBiasGet.send(*this, {channel, true}, bias);
    }
    virtual int PreFrameSet(std::size_t channel, std::uint32_t preFrameAE, bool now) {
        return ae_command::PreFrameSet.send(*this, {channel, now}, preFrameAE);
    }
    virtual int PreFrameGet(std::size_t channel, std::uint32_t* preFrameAE) {
        PELLUM_CHECK(PRE, preFrameAE != 0, return -1);
        return ae_command::PreFrameGet.send(*this, {channel, true}, preFrameAE);
    }
    // Time, gains, frame rate and tag go in one command. IntegrationTimeSet and GainSet send a
    // command each, so a trigger can fall between the new time and the new gain; here it can't.
    virtual int ManualExposureGainSet(std::size_t channel, std::uint32_t time,
                                      std::uint16_t analogGain, std::uint16_t ispGain,
                                      std::uint16_t sensorGain, std::uint32_t frameRate,
                                      std::uint32_t tag, bool now) {
        return ae_command::ManualExposureGainSet.send(*this, {channel, now}, time, analogGain,
                                                      sensorGain, ispGain, frameRate, tag);
    }
    virtual int MaxIntegrationTimeSet(std::size_t channel, std::uint32_t time, bool now) {
        return ae_command::MaxIntegrationTimeSet.send(*this, {channel, now}, time);
    }
    virtual int MaxIntegrationTimeGet(std::size_t channel, std::uint32_t* time) {
        PELLUM_CHECK(PRE, time != 0, return -1);
        return ae_command::MaxIntegrationTimeGet.send(*this, {channel, true}, time);
    }
    // GainCapSet, GainCapMinSet and GainCapInIntegrationSet each carry only their own value, so
    // moving several caps takes several commands, and each cap is read back with its own query.
    virtual int GainCapSet(std::size_t channel, std::uint32_t cap, bool now) {
        return ae_command::GainCapSet.send(*this, {channel, now}, cap);
    }
    virtual int GainCapGet(std::size_t channel, std::uint32_t* cap) {
        PELLUM_CHECK(PRE, cap != 0, return -1);
        return ae_command::GainCapGet.send(*this, {channel, true}, cap);
    }
    virtual int GainCapMinSet(std::size_t channel, std::uint32_t cap, bool now) {
        return ae_command::GainCapMinSet.send(*this, {channel, now}, cap);
    }
    virtual int GainCapMinGet(std::size_t channel, std::uint32_t* cap) {
        PELLUM_CHECK(PRE, cap != 0, return -1);
        return ae_command::GainCapMinGet.send(*this, {channel, true}, cap);
    }
    virtual int GainCapInIntegrationSet(std::size_t channel, std::uint32_t cap, bool now) {
        return ae_command::GainCapInIntegrationSet.send(*this, {channel, now}, cap);
    }
    virtual int GainCapInIntegrationGet(std::size_t channel, std::uint32_t* cap) {
        PELLUM_CHECK(PRE, cap != 0, return -1);
        return ae_command::GainCapInIntegrationGet.send(*this, {channel, true}, cap);
    }
    virtual int GainCapMinOffExpTimeSet(std::size_t channel, std::uint32_t exp, bool now) {
        return ae_command::GainCapMinOffExpTimeSet.send(*this, {channel, now}, exp);
    }
    virtual int GainCapMinOffExpTimeGet(std::size_t channel, std::uint32_t* exp) {
        PELLUM_CHECK(PRE, exp != 0, return -1);
        return ae_command::GainCapMinOffExpTimeGet.send(*this, {channel, true}, exp);
    }
    virtual int AGCSet(std::size_t channel, std::uint32_t agc, bool now) {
        return ae_command::AGCSet.send(*this, {channel, now}, agc);
    }
    virtual int AGCGet(std::size_t channel, std::uint32_t* agc) {
        PELLUM_CHECK(PRE, agc != 0, return -1);
        return ae_command::AGCGet.send(*this, {channel, true}, agc);
    }
    // Neither this value nor the one of MinimumEITSet has a query of its own here, so a caller who
    // needs it later has to keep it.
    virtual int InitialEITSet(std::size_t channel, std::uint32_t eit, bool now) {
        return ae_command::InitialEITSet.send(*this, {channel, now}, eit);
    }
    virtual int TargetBrightnessSet(std::size_t channel, std::uint32_t uBrightness, bool now) {
        return ae_command::TargetBrightnessSet.send(*this, {channel, now}, uBrightness);
    }
    virtual int TargetBrightnessGet(std::size_t channel, std::uint32_t* uBrightness) {
        PELLUM_CHECK(PRE, uBrightness != 0, return -1);
        return ae_command::TargetBrightnessGet.send(*this, {channel, true}, uBrightness);
    }
    virtual int EVMinusMinMaxSet(std::size_t channel, std::uint16_t EvMinusMin,
                                 std::uint16_t EvMinusMax, bool now) {
        return ae_command::EVMinusMinMaxSet.send(*this, {channel, now}, EvMinusMin, EvMinusMax);
    }
    virtual int EVMinusMinMaxGet(std::size_t channel, std::uint16_t* EvMinusMin,
                                 std::uint16_t* EvMinusMax) {
        // Both pointers are required, even by a caller who wants one limit: a single null returns
        // -1 and leaves the other variable as it was.
        PELLUM_CHECK(PRE, EvMinusMin != 0, return -1);
        PELLUM_CHECK(PRE, EvMinusMax != 0, return -1);
        return ae_command::EVMinusMinMaxGet.send(*this, {channel, true}, EvMinusMin, EvMinusMax);
    }
    virtual int ExpGainTableSet(std::size_t channel, eCAETableType tableType, std::uint16_t count,
                                const sCAEExpGainEntry* table, std::uint8_t TableEntry, bool now) {
        // The maximum itself is allowed, so count may run from 0 up to and including
        // EXP_GAIN_LUT_MAX_COUNT. CAE_TABLE_TOT is different: it is the end of the table types and
        // not one of them, so the next check excludes it.
        PELLUM_CHECK(PRE, count <= EXP_GAIN_LUT_MAX_COUNT, return -1);
        PELLUM_CHECK(PRE, tableType < CAE_TABLE_TOT, return -1);
        // The command takes TableEntry before the table, while the parameter list has them the
        // other way round. ExpGainTableGet sends them in this order too; keep the two alike when
        // changing either.
        return ae_command::ExpGainTableSet.send(*this, {channel, now}, tableType, count, TableEntry,
                                                table);
    }
    // No capacity is passed as a value of its own, so table should have room for
    // EXP_GAIN_LUT_MAX_COUNT entries, the most that ExpGainTableSet lets through.
    virtual int ExpGainTableGet(std::size_t channel, eCAETableType tableType, std::uint16_t* count,
                                sCAEExpGainEntry* table, std::uint8_t* TableEntry) {
        PELLUM_CHECK(PRE, tableType < CAE_TABLE_TOT, return -1);
        PELLUM_CHECK(PRE, count != 0, return -1);
        PELLUM_CHECK(PRE, table != 0, return -1);
        PELLUM_CHECK(PRE, TableEntry != 0, return -1);
        return ae_command::ExpGainTableGet.send(*this, {channel, true}, tableType, count,
                                                TableEntry, table);
    }
    // Not a wider form of ConvergenceSpeedSet: it sends a different command, with four 32-bit
    // values in place of two 8-bit ones.
    virtual int ConvSpeedSet(std::size_t channel, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                             std::uint32_t d, bool now) {
        return ae_command::ConvSpeedSet.send(*this, {channel, now}, a, b, c, d);
    }
    virtual int VirtualFrameSizeSet(std::size_t channel, std::uint32_t width, std::uint32_t height,
                                    std::uint32_t maxHeight, std::uint32_t clock, bool now) {
        return ae_command::VirtualFrameSizeSet.send(*this, {channel, now}, width, height, maxHeight,
                                                    clock);
    }
    virtual int AGCsSet(std::size_t channel, std::uint32_t maxAGC, std::uint32_t maxHighAGC,
                        bool now) {
        return ae_command::AGCsSet.send(*this, {channel, now}, maxAGC, maxHighAGC);
    }
    virtual int VirtualFrameOffsetsSet(std::size_t channel, std::uint32_t x, std::uint32_t y,
                                       bool now) {
        return ae_command::VirtualFrameOffsetsSet.send(*this, {channel, now}, x, y);
    }
    virtual int MinimumEITSet(std::size_t channel, std::uint32_t eit, bool now) {
        return ae_command::MinimumEITSet.send(*this, {channel, now}, eit);
    }
    virtual int FlickerDetectionDataSet(std::size_t channel, std::uint32_t frequency,
                                        std::uint32_t clock, bool now) {
        return ae_command::FlickerDetectionDataSet.send(*this, {channel, now}, frequency, clock);
    }
    virtual int Configure(std::size_t channel, bool now) {
        return ae_command::Configure.send(*this, {channel, now});
    }
    virtual int EITBoundariesSet(std::size_t channel, eContextSwitchConfiguration configuration,
                                 const sEITParams* pParams, bool now) {
        return ae_command::EITBoundariesSet.send(*this, {channel, now}, configuration, *pParams);
    }
    // Carries no boundary values, only the configuration meant. New values have to go through
    // EITBoundariesSet.
    virtual int EITBoundariesUpdate(std::size_t channel, eContextSwitchConfiguration configuration,
                                    bool now) {
        return ae_command::EITBoundariesUpdate.send(*this, {channel, now}, configuration);
    }
    virtual int ControlParamGet(std::size_t channel, sAEControlParam* pInfo) {
        PELLUM_CHECK(PRE, pInfo != 0, return -1);
        return ae_command::ControlParamGet.send(*this, {channel, true}, pInfo);
    }
    virtual int MainFlashParamsSet(std::size_t channel, const sAEMainFlashParams* pMainFlashParam,
                                   bool now) {
        // A maximum equal to the minimum passes and fixes the count. For example, a minimum of 2
        // with a maximum of 5 is accepted, as is 3 with 3, but a minimum of 4 with a maximum of 3
        // returns -1.
        PELLUM_CHECK(PRE,
                     pMainFlashParam->uMaxRunCntPreflash1 >= pMainFlashParam->uMinRunCntPreflash1,
                     return -1);
        // Both pairs are checked before the one send, so a struct with a good first pair and a bad
        // second one changes nothing at all.
        PELLUM_CHECK(PRE,
                     pMainFlashParam->uMaxRunCntPreflash2 >= pMainFlashParam->uMinRunCntPreflash2,
                     return -1);
        return ae_command::MainFlashParamsSet.send(*this, {channel, now}, *pMainFlashParam);
    }
    virtual int MainFlashParamsGet(std::size_t channel, sAEMainFlashParams* pMainFlashParam) {
        return ae_command::MainFlashParamsGet.send(*this, {channel, true}, pMainFlashParam);
    }
    virtual int LuxCalcParamsSet(std::size_t channel, const sLuxCalcParams* pLuxCalcParams,
                                 bool now) {
        // Has to stand before the send, which dereferences the pointer to form its argument.
        PELLUM_CHECK(PRE, pLuxCalcParams != 0, return -1);
        return ae_command::LuxCalcParamsSet.send(*this, {channel, now}, *pLuxCalcParams);
    }
    virtual int BracketingParamsSet(std::size_t channel, const sAEBracketingParams* pParams,
                                    bool now) {
        PELLUM_CHECK(PRE, pParams != 0, return -1);
        // The struct is taken apart here: the plan is passed as it is, the other three parts by
        // their addresses inside the caller's struct. The struct must therefore stay in place and
        // unchanged until this call returns.
        return ae_command::BracketingParamsSet.send(*this, {channel, now}, pParams->plan,
                                                    &pParams->exposures, &pParams->focus,
                                                    &pParams->infrared);
    }
    virtual int UnifiedBracketingParamsSet(std::size_t channel, sAEUnifiedBracketingParams* pParams,
                                           bool now) {
        PELLUM_CHECK(PRE, pParams != 0, return -1);
        // The pointer itself is handed on, and it isn't const, whereas LuxCalcParamsSet and
        // ManualFlashExposureSet hand on the struct it points to. The caller must not let go of
        // the struct or write to it during the call.
        return ae_command::UnifiedBracketingParamsSet.send(*this, {channel, now}, pParams);
    }
    virtual int MultiChUnifiedBracketingParamsSet(std::size_t channel,
                                                  sAEMultiChUnifiedBracketingParams* pParams,
                                                  bool now) {
        PELLUM_CHECK(PRE, pParams != 0, return -1);
        return ae_command::MultiChUnifiedBracketingParamsSet.send(*this, {channel, now}, pParams);
    }
    virtual int ProjectorRepeatParamsSet(std::size_t channel,
                                         const sAEProjectorRepeatSequenceParams* pParams,
                                         bool now) {
        PELLUM_CHECK(PRE, pParams != 0, return -1);
        return ae_command::ProjectorRepeatParamsSet.send(*this, {channel, now}, pParams);
    }
    virtual int ManualFlashExposureSet(std::size_t channel,
                                       const sAEFlashManualExposure* pManualExposure, bool now) {
        PELLUM_CHECK(PRE, pManualExposure != 0, return -1);
        return ae_command::ManualFlashExposureSet.send(*this, {channel, now}, *pManualExposure);
    }
    virtual int ContextSwitchConfig(std::size_t channel, eContextSwitchMode mode, bool now) {
        return ae_command::ContextSwitchConfig.send(*this, {channel, now}, mode);
    }
    virtual int UpdateSuspendAutoResume(std::size_t channel, std::size_t master_ch,
                                        std::size_t slave_ch, bool now) {
        // Master and slave are array-style indices into this filter, so both go through
        // ChannelInMF. In a filter with two channels 0 and 1 pass, and 2 trips the assertion.
        // Unlike the PRE checks, these name no value to return, since a wrong index here is a
        // programming error and not a refused request.
        PELLUM_CHECK(ASSERT, ChannelInMF(master_ch));
        PELLUM_CHECK(ASSERT, ChannelInMF(slave_ch));
        return ae_command::UpdateSuspendAutoResume.send(*this, {channel, now}, master_ch, slave_ch);
    }
    virtual int suspendMaskGet(std::size_t channel, std::uint8_t* autoSuspendMask) {
        PELLUM_CHECK(PRE, autoSuspendMask != 0, return -1);
        return ae_command::suspendMaskGet.send(*this, {channel, true}, autoSuspendMask);
    }
    // The two flags are independent: now decides when the filter runs the command, while immediate
    // is an argument that the command carries. Both are bool, so swapping them at a call compiles
    // without complaint.
    virtual int ConvergeAndSaveAEParams(std::size_t channel, bool immediate, bool now) {
        return ae_command::ConvergeAndSaveAEParams.send(*this, {channel, now}, immediate);
    }
    virtual int IntegrationTimeSet(std::size_t channel, std::uint32_t time, bool now) {
        return ae_command::IntegrationTimeSet.send(*this, {channel, now}, time);
    }
    // The gain has 16 bits while the gain caps have 32, so a value above 65535 is cut off at the
    // call: 65537 would arrive as 1.
    virtual int GainSet(std::size_t channel, std::uint16_t gain, bool now) {
        return ae_command::GainSet.send(*this, {channel, now}, gain);
    }
    // This mode and the one of OperationModeSet are different types set by different commands.
    // OperationModeGet reports only the latter.
    virtual int ManualModeSet(std::size_t channel, eAEManualMode mode, bool now) {
        return ae_command::ManualModeSet.send(*this, {channel, now}, mode);
    }
    virtual int OperationModeSet(std::size_t channel, eAEMode mode, bool now) {
        return ae_command::OperationModeSet.send(*this, {channel, now}, mode);
    }
    virtual int OperationModeGet(std::size_t channel, eAEMode* mode) {
        return ae_command::OperationModeGet.send(*this, {channel, true}, mode);
    }
    // Both limits are signed and are sent with their sign; no check here ties the sign of down to
    // that of up.
    virtual int PanoAELimitSet(std::size_t channel, std::int16_t up, std::int16_t down, bool now) {
        return ae_command::PanoAELimitSet.send(*this, {channel, now}, up, down);
    }
    /// The infrared filter prepares its projector.
    virtual void CaptureStartInit(std::size_t, std::uint32_t) {}
    virtual int ConfigurationInfoSet(std::size_t channel, std::uint16_t blanking, bool configured,
                                     bool now) {
        return ae_command::ConfigurationInfoSet.send(*this, {channel, now}, blanking, configured);
    }
    // From here on the operations aren't virtual, so a call through this class can't be redirected
    // by a derived filter. Whatever a filter does differently has to happen where it handles the
    // command.
    int FdaeWeightMultiplierSet(std::size_t channel, std::int32_t multiplier, bool now) {
        return ae_command::FdaeWeightMultiplierSet.send(*this, {channel, now}, multiplier);
    }
    int SlowSyncFlashSet(std::size_t channel, bool enable, bool now) {
        return ae_command::SlowSyncFlashSet.send(*this, {channel, now}, enable);
    }
    int SlowSyncFlashGet(std::size_t channel, bool* enable) {
        return ae_command::SlowSyncFlashGet.send(*this, {channel, true}, enable);
    }
    // Start and stop both run at once and offer no choice. If the start could wait for a trigger,
    // a stop sent after it might be carried out first.
    int KVZStart(std::size_t channel, std::uint8_t flow, std::uint32_t value, std::uint32_t state,
                 std::uint32_t argument) {
        return ae_command::KVZStart.send(*this, {channel, true}, flow, value, state, argument);
    }
    int KVZStop(std::size_t channel) { return ae_command::KVZStop.send(*this, {channel, true}); }
    /// The filter's own stop doesn't tell: the host may start it again within the stream.
    int StreamEnded(std::size_t channel) {
        // Sent to run at once, since a stream that has ended may bring no further trigger for a
        // waiting command.
        return ae_command::StreamEnded.send(*this, {channel, true});
    }
    /// The flash that was announced doesn't come, so bursts may.
    int FlashDrop(std::size_t channel) {
        return ae_command::FlashDrop.send(*this, {channel, true});
    }
    /// For a camera that rests: no burst or flash begins any more, and no frame is waited for.
    int BracketingDrop(std::size_t channel) {
        // At once for the same reason as in StreamEnded: a resting camera may have no next
        // trigger.
        return ae_command::BracketingDrop.send(*this, {channel, true});
    }
    // One command fetches all three flags, so they come from the same answer. Separate queries
    // could fall on either side of a change and contradict each other.
    int StableGet(std::size_t channel, std::uint8_t* stable, std::uint8_t* overexposed,
                  std::uint8_t* underexposed) {
        return ae_command::StableGet.send(*this, {channel, true}, stable, overexposed,
                                          underexposed);
    }
    int StageDetectEnableSet(std::size_t channel, std::uint8_t enable) {
        // Any nonzero value counts as on, so 2 is sent as true just like 1.
        return ae_command::StageDetectEnableSet.send(*this, {channel, true}, enable != 0);
    }
    int StageDetectEnableGet(std::size_t channel, std::uint8_t* enable) {
        return ae_command::StageDetectEnableGet.send(*this, {channel, true}, enable);
    }
    int MultiCamSessionSet(std::size_t channel, std::uint8_t maxNumCh, const std::uint8_t* groups) {
        // A session may use all CAE_MAX_CAM_TOT channels but no more. The check comes before
        // Session is built from the count and the groups, so groups has to match maxNumCh.
        PELLUM_CHECK(ASSERT, maxNumCh <= CAE_MAX_CAM_TOT);
        return ae_command::MultiCamSessionSet.send(*this, {channel, true},
                                                   Session(maxNumCh, groups));
    }

  protected:
    // Set once by the constructor and const from then on, so other tasks can call ChannelInMF
    // without a lock and get the same answer for the filter's whole life.
    const std::size_t channelCount_;
};
