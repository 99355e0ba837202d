#pragma once
// The auto-exposure core of one camera. For each frame its filter calls
//
//     SetStats, SetCurrentEITUpdateParam, SetRequestCounter, Process, GetMetaData
//
// and between frames the setters. An EIT is integration time in ticks of the pixel clock times
// gain; gains and ratios have 8 fraction bits, mains frequencies 16. Whatever answers a bool can
// refuse: it then logs an error and has changed nothing.
//
// Not thread-safe: all calls come from the filter's task. The frame's metadata and statistics stay
// the caller's, and must last from SetStats to the frame's last call.

#include "camera/drivers/Algorithm/3A/exposure/ContextSwitch.h"
#include "camera/drivers/Algorithm/3A/exposure/Flash.h"
#include "camera/records/host/sections_3a.h"

class CAEAFE : public CObject {
  public:
    using u8 = aaa::u8;
    using u16 = aaa::u16;
    using u32 = aaa::u32;
    using u64 = aaa::u64;
    using s16 = aaa::s16;
    using s32 = aaa::s32;
    using HostSection = sCIspMetaDataSharedAE; ///< may be null wherever it is asked for
    using Thumbnail = aaa::exposure::Thumbnail;

    CAEAFE(const char* name, CObject* parent, aaa::Services& services);

    int Info() const override;
    /// As at power-on, but for the configurations' boundaries, the lux calibration and the tuning
    /// of face metering.
    virtual void Initialize();
    /// For a new stream. Limits, tables and timing stay.
    void Reset();

    // --- a frame (CAEAFEIteration.cpp) ---
    /// Refuses statistics without tiles or with more than 16 x 16; exposure then holds.
    bool SetStats(const sMetaData& meta, const aaa::StatsView& stats, Thumbnail thumbnail = {});
    /// The exposure that the frame has got.
    void SetCurrentEITUpdateParam(const sAEMetaData& applied);
    /// In its place, for a frame that is processed again.
    void SetPreSceneBrightness(u32 brightness) { s.meter.curSceneBrightnessEstimate = brightness; }
    void SetCurrentEIT(u64 eit) { s.curParams.currentEIT = s.curParams.previousEIT = eit; }
    /// By which the sensor gets less than the EIT. While exposure is held, nothing solves for it.
    void SetEV0Ratio(u16 ratio) { s.ev0Ratio = ratio; }
    /// The number of the last request that has gone to the sensor.
    void SetRequestCounter(u16 counter) { lastRequestCounter = counter; }
    void Process(u32 flickerFreq, const sMetaData& meta, bool hold = false,
                 bool keepConfiguration = false);
    /// Only meters.
    virtual void EstimateCurrentBrightness();
    virtual void SetFaceData(const sCIspFDProcDescr& descr, const sCIspFDProcFaceDescr* faces,
                             HostSection* host = nullptr);
    /// The next iteration runs even in a stable scene, and forgets the requests on their way.
    void Restart();
    /// While it is set, exposure goes to its target in one step.
    void SetFlashRestorePending(bool pending) { s.flashRestorePending = pending; }
    /// Whether a bracket finds exposure held.
    void HoldSet(bool hold) { s.holdExposure = hold; }
    void GetStability(bool& stable, bool& overexposed, bool& underexposed) const;
    u64 CurrentEIT() const { return s.curParams.currentEIT; }

    // --- results (CAEAFEMetaData.cpp). A request is handed out once. ---
    /// Adds to the record's flags. Its `aeMode` and `bracketingCapture` are the caller's.
    virtual void GetMetaData(const sMetaData& meta, sAEMetaDataExt& ae, HostSection* host,
                             const sFlashMetaData* flashData = nullptr);
    void GetHostMetaData(const sMetaData& meta, HostSection& host) const;
    /// A gain for the frame between the exposure in force and a new, longer one.
    virtual void GetIntermediateGain(const sMetaData& meta, sAEMetaData& ae) const;
    // These two take the configuration that the record's `contextSwitchConfig` names, if any.
    void GetMetaDataExpBias(const sMetaData& meta, u64 eit, sAEMetaDataExt& ae, HostSection* host,
                            bool apply);
    virtual void GetMetaDataExpManual(const sMetaData& meta, sAEMetaDataExt& ae,
                                      CAEManualExposureGainSet& manual, HostSection* host,
                                      const SensorConfigParams& sensor);

    // --- brackets (CAEAFEBrackets.cpp). After a refusal the record is a frame's, without batch.
    // ---
    /// Frames `start` up to, but without, `end` of a bracket around the `reference` EIT.
    struct Batch {
        u64 reference;
        u8 start, end;
        const sMetaData& meta;
        sAEMetaDataExt& ae;
        HostSection* host = nullptr;
    };
    /// A plan of an unknown mode is refused.
    static bool Knows(const sAEBracketingParams::Plan& plan);
    /// 0 leaves a limit as it is.
    void SetBracketingConstraints(u32 longestMs, s16 gainCap);
    void RestoreBracketingConstraints();
    virtual bool GetMetaDataBracketing(const Batch& batch, const sAEBracketingParams& params,
                                       const SensorConfigParams& own,
                                       const SensorConfigParams& partner);
    bool GetMetaDataRGBIRBracketing(const Batch& batch, const sAEBracketingParams& params);
    bool GetMetaDataUnifiedBracketing(const Batch& batch, const sAEUnifiedBracketingParams& plan,
                                      const SensorConfigParams& own,
                                      const SensorConfigParams& partner);
    /// One camera's block of the record. The batch is the whole bracket.
    bool GetMetaDataMultiChUnifiedBracketing(const Batch& batch, u32 channelCount, u32 dataIdx,
                                             const sCIspCmdChChannelBracketingParams& plan,
                                             bool hostFlag);
    static void MultiChBracketingSetFrameTime(sAEMetaDataExt& ae);
    /// Lengthens the batch's frames after which the lens has to move.
    virtual void AdjustBracketingVsizeForFocus(const Batch& batch,
                                               const sAEBracketingParams& params);
    /// Only the infrared core has a projector.
    virtual bool SetProjectorRepeatSequence(const sAEProjectorRepeatSequenceParams&, sAEMetaDataIR&,
                                            HostSection*, const sMetaData&) {
        return false;
    }

    // --- flash. A null record stands for the ambient one. ---
    void StoreAEParams(sFlashAEParams& record) const { flash.StoreAEParams(record); }
    void StoreAEParamsAmbient() { flash.StoreAEParams(flash.ambient); }
    const sFlashAEParams& AmbientParams() const { return flash.ambient; }
    void AmbientParamsSet(const sFlashAEParams& params) { flash.ambient = params; }
    void StoreAEParamsWithFlashOff() { flash.StoreAEParamsWithFlashOff(); }
    void BeginFlash() { flash.Begin(); }
    void StoreAEParamsWithPreflash() { flash.StoreAEParams(flash.preFlash); }
    void RestoreAEParams(const sFlashAEParams& record) { flash.RestoreAEParams(record); }
    /// The main flash is the pre-flash times both ratios.
    void GetBrightnessDiff(u32 ratioA, u16 ratioB, bool evaluate, u32 requestParam = 0);
    void GetMainFlashBrightnessInfo(u32& main, u32& difference) const;
    void AdjustParamsForMainFlash(sAEMetaData& ae) { flash.AdjustParamsForMainFlash(ae); }
    void ManualFlashExposureOverride(sAEMetaData& ae) { flash.ManualFlashExposureOverride(ae); }
    void AddRestoreParamsForMainFlash(sAEMetaDataExt& ae, const sFlashAEParams* record) const {
        flash.AddRestoreParamsForMainFlash(ae, record != nullptr ? *record : flash.ambient);
    }
    void CalculateFlashLTMAdjustment() { flash.CalculateFlashLTMAdjustment(); }
    void RestoreFlashOffAEParams(const sMetaData& meta, sAEMetaDataExt& ae, HostSection* host,
                                 const sFlashAEParams* record, const sFlashMetaData* flashData);
    bool SetMainFlashParamsSet(const sAEMainFlashParams& params);
    /// Leaves the counts of pre-flash frames, which are the filter's.
    void GetMainFlashParams(sAEMainFlashParams& params) const;
    void SetManualFlashExposure(const sAEFlashManualExposure& manual) { flash.manual = manual; }
    void SetSlowSyncFlash(bool on) { calibration.slowSyncFlash = on; }
    bool GetSlowSyncFlash() const { return calibration.slowSyncFlash; }

    // --- the sensor (this and what follows: CAEAFESettings.cpp) ---
    bool SetEITBoundaries(eContextSwitchConfiguration context, const sEITParams& params);
    /// Null for what is no configuration.
    const sEITParams* GetEITBoundaries(eContextSwitchConfiguration context) const;
    bool UpdateEITBoundaries(eContextSwitchConfiguration context) {
        return s.UpdateEITBoundaries(context);
    }
    /// A clock of 0 leaves it.
    bool SetVirtualFrameSize(u32 width, u32 uHeight, u32 uMaxHeight, u32 clock);
    void SetVirtualFrameOffsets(u32 x, u32 y);
    void SetSensorBlanking(u32 besideExposure, u32 besideReadOut);
    // These three take effect with the next Configure().
    void SetMinimumEIT(u32 eit) { s.limits.minEIT = eit; }
    void SetAGCs(u32 maxAGC, u32 maxHighAGC);
    void SetFlickerDetectionData(u32 flickerFreq, u32 clock);
    void Configure() { s.limits.Configure(); }
    void ConfigureContextSwitch(eContextSwitchMode mode);
    void SetContextSwitchTransitionPoint(u32 point) {
        contextSwitch.contextSwitchTransitionPoint = point;
    }
    /// Only kept, for the filter.
    void SetBinningGainLuxThreshold(u32 gain, u32 lux) { extras.binningThresholds = {gain, lux}; }
    void GetControlParam(sAEControlParam& param) const;

    // --- limits. Times are in µs. ---
    void SetGainCap(u32 gain);
    u32 GetGainCap() const { return s.limits.maxHighAGC; }
    void SetGainCapMin(u32 gain);
    u32 GetGainCapMin() const { return s.limits.minAG; }
    void SetMaxGainCapInIntegration(u32 gain);
    u32 GetMaxGainCapInIntegration() const { return s.limits.maxGainCapInIntegration; }
    void SetMinEITwGainCapInMicroSec(u32 time);
    u32 GetMinEITwGainCapInMicroSec() const { return s.limits.minEITwGainCapInMicroSec; }
    bool SetMaxFrameRateGainLimit(u32 maxAGC);
    u32 GetMaxFrameRateGainLimit() const { return s.limits.maxAGC; }
    void SetMaxDG(u32 gain) { s.limits.maxDG = s.limits.maxDGForEIT = gain; }
    void SetMaxIntegrationTime(u32 time);
    u32 GetMaxIntegrationTime() const { return s.limits.Microseconds(s.limits.maxITimeAtMaxFrame); }
    bool ExposureGainTableSet(u64 sensorIndex, eCAETableType type, u16 count,
                              const sCAEExpGainEntry* table, u8 mode);
    /// `table` has room for EXP_GAIN_LUT_MAX_COUNT entries.
    bool ExposureGainTableGet(eCAETableType tableType, u16& count, sCAEExpGainEntry* table,
                              u8& mode) const;

    // --- the exposure ---
    void SetInitialEIT(u32 eit);
    u32 GetAGC() const { return s.curParams.analogGain; }
    bool SetManualMode(eAEManualMode mode);
    void SetIntegrationTime(u32 time, bool apply);
    void SetGain(u16 gain);
    /// How far AE_MODE_EV_LOCK lets it go, as EV steps.
    void SetLockLimits(s16 above, s16 below);
    void SetOneFrameAEEnable(bool on) { calibration.oneFrameAE = on; }
    void SetPreFrame(u32) const;
    u32 GetPreFrame() const;

    // --- the target, and the way there ---
    void SetTargetBrightness(u32 target);
    u32 GetTargetBrightness() const { return s.target.inputTargetBrightness; }
    void SetLuxTargetEnable(bool on) { s.target.luxTargetEnable = on; }
    /// `relative`: exposure is held, and the bias moves it from there.
    void SetExposureBias(u16 bias, u32 id, bool relative);
    void SetExposureBiasInternal(u16 bias, u32 id, bool relative);
    u16 GetExposureBias() const { return u16(s.target.exposureBias); }
    void SetStabilityToUnstable(u32 range) {
        s.target.stableRangeGoIn = s.target.stableRangeGoOut = range;
    }
    u32 GetStabilityToUnstable() const { return s.target.stableRangeGoOut; }
    void SetStabilityToStable(u32 range) { s.target.stableRangeGoIn = range; }
    u32 GetStabilityToStable() const { return s.target.stableRangeGoIn; }
    void SetConvergenceSpeed(u8 down, u8 up) {
        s.target.gainConvSpeed = s.target.savedConvSpeed = {down, up};
    }
    void GetConvergenceSpeed(u8& down, u8& up) const;
    void SetGainConvergenceNormalization(bool on) { extras.convNormEnable = on; }
    bool GetGainConvergenceNormalization() const { return extras.convNormEnable; }
    void EVMinusMinMaxSet(u16 least, u16 most);
    void EVMinusMinMaxGet(u16& least, u16& most) const;
    void SetExposureRatio(HDRexposureAdjustmentMode mode, u16 ratio);

    // --- metering ---
    void SetMeteringMode(MeteringMode mode);
    void StartSceneDynamicMetering() { s.meter.meteringMode = METERING_MODE_SCENE_DYNAMIC; }
    void StopSceneDynamicMetering() { SetMeteringMode(METERING_MODE_MATRIX); }
    void SetSceneDynamicMeteringParams(const sCAESceneDynamicMeteringParams& params) {
        s.scene.sceneDynamicMeteringParams = params;
    }
    bool SetTileWeights(u32 countX, u32 countY, const u8* weights);
    void SetOutlierClipCount(u32 count) { s.meter.outlierClipCnt = count; }
    u32 GetOutlierClipCount() const { return s.meter.outlierClipCnt; }
    void SetPseudoYWeight(u16 red, u16 green, u16 blue);
    bool SetLuxCalcParams(const sLuxCalcParams& params);
    void EnableTilesMatrixMetaData(bool on) { extras.tilesMatrixMetaData = on; }
    bool StoreFlickerMetaData(eAEPhotometerDataStatus status, u16 count, const u32* frequencies,
                              const u16* a, const u16* b);
    void SetFDMeteringParams(const sCAEFDExposureParameters& params) { s.faces.params = params; }
    sCAEFDExposureParameters GetFDMeteringParams() const { return s.faces.params; }
    /// In sixteenths.
    void SetFdaeWeightMultiplier(int factor) {
        s.faces.outputGainScaleDefault = float(factor) / 16;
    }
    void SetBodyDetection(bool on) { s.faces.bodyAEEnable = on; }
    void StageDetectEnableSet(bool on) { s.faces.stageDetectEnable = on; }
    bool StageDetectEnableGet() const { return s.faces.stageDetectEnable; }

    /// By eAEProperty.
    virtual bool PropertyWrite(u32 id, u32 value);
    virtual bool PropertyRead(u32 id, u32& value) const;

    /// What has to be on target before exposure rests.
    virtual u32 JudgedBrightness() const { return s.meter.curSceneBrightnessEstimate; }
    /// The limit solver. A frame height of 0 is the nominal one.
    virtual void SetParamsToMeetTargetEIT(u64 eit, EITUpdateParams& set, u32 frameHeight);

    // --- to look inside ---
    const aaa::exposure::State& Parts() const { return s; }
    const aaa::exposure::Flash& FlashParts() const { return flash; }

  protected:
    /// Whether the host sets the longest time for one sensor configuration only.
    virtual bool LongestTimeEndsWithConfiguration() const { return true; }
    /// Takes the frame that a getter is about.
    void Follow(const sMetaData& meta);
    bool HasStats() const { return curMeta != nullptr && bool(stats_); }
    /// The tiles' luma, the three levels and their lux.
    void MeterTiles(const aaa::exposure::LumaWeights& weights, bool inWholeNumbers);
    /// Whether a plan's arrays have these frames, and the record has room for `extra` more.
    bool BatchFits(const Batch& batch, u32 extra = 0) const;
    void DescribeBatch(const Batch& batch, u32 mode, u8 hostFlag);
    bool RefuseBatch(const Batch& batch);

    aaa::Services& services_;
    aaa::exposure::Calibration calibration;
    aaa::exposure::State s;
    const sMetaData* curMeta = nullptr;
    aaa::StatsView stats_;

  private:
    struct Properties;
    /// The EITs to ask for if nothing else changes, if the time does, and if only the gain does.
    struct Steps {
        u64 whole, withTime, withGain;
    };
    struct Latencies {
        u8 exposure, gain;
    };
    /// Settings that Initialize() takes back and that belong to no part.
    struct Extras {
        sBTRect window = {0, 0, 1000, 1000};
        bool convNormEnable = false, tilesMatrixMetaData = false;
        std::pair<u32, u32> binningThresholds = {0xffffffff, 0};
        u32 photometerStatus = AE_PHOTOMETER_NO_DATA;
        u16 photometerFlickerCount = 1;
        u32 photometerFlickerFreq[2] = {};
        u16 photometerFlickerA[2] = {}, photometerFlickerB[2] = {};
        // What a bracket's constraints have replaced.
        std::pair<u64, u64> savedTimes;
        std::pair<u32, u32> savedGains;
        u32 ev0RatioSaved = 256;
        std::optional<u8> channel; ///< of the last frame
    };

    void FollowWindow(const sMetaData& meta);
    bool FollowSensor(const sMetaData& meta, u32 flickerFreq);
    u32 MeterByMode();
    Latencies LatenciesOf(const sMetaData& meta) const;
    bool RequestIsOnItsWay() const;
    const EITUpdateParams& Running() const;
    bool TimeChanges(const EITUpdateParams& set) const;
    Steps PlanSteps(u64 reference, Latencies latencies, bool keepConfiguration);
    u64 Allowed(u64 eit) const;
    u32 Solve(u64 eit, EITUpdateParams& set);
    /// Without one the limits decide.
    std::optional<u32> TableInUse() const;
    /// False when too many requests are on their way.
    bool Request(Steps steps, u64 reference, Latencies latencies);
    void LogIteration(bool hold) const;
    void HandOutOne(const sMetaData& meta, sAEMetaDataExt& ae, HostSection* host,
                    const sFlashMetaData* flashData = nullptr);
    void GetHostFlashData(const sMetaData& meta, HostSection& host) const;

    aaa::exposure::ContextSwitch contextSwitch;
    aaa::exposure::Flash flash;
    Extras extras;
    Thumbnail thumbnail_;
    u16 frameCounter = 0, lastRequestCounter = 0; ///< of the frame's request, and of the last
    /// The last exposure that was handed out, with its number.
    EITUpdateParams lastEITUpdateParams = {};
    u16 lastEITUpdateSeq = 0;
    bool lastEITUpdateValid = false;
};
