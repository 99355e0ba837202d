#pragma once
// The white balance of one camera. Its filter calls, for each frame and in this order,
//
//     SetStats, SetFlashStateForHistAWB, SetFrameRateForHistAWB, SetMasterChannelFlag,
//     Process, ProjectFlashWP (under a flash), GetMetaData
//
// and the setters between frames. Not thread-safe: all calls come from the filter's task.
// A setter that answers false has logged why, and changed nothing.

#include "camera/drivers/Algorithm/3A/common/Services.h"
#include "camera/drivers/Algorithm/3A/white_balance/state.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/statistics/config.h"
#include "pellum/objects/CObject.h"

struct sAWBMetaData;

class CAWBAFE : public CObject {
  protected:
    using u8 = awb::u8;
    using u16 = awb::u16;
    using u32 = awb::u32;
    using s16 = awb::s16;
    using s32 = awb::s32;

  public:
    CAWBAFE(const char* name, CObject* parent, const aaa::Services& services);
    ~CAWBAFE() override;

    using CObject::Info;
    int Info() const override;

    /// Forgets the host's tables, the front end's configuration and all that frames have shown.
    virtual void InitialReset(bool useTileHistogram);
    /// For a new stream. Tables and the white point stay. The scheme becomes the histogram if the
    /// host has ever chosen any, else grey world.
    virtual void MinimalReset();

    // --- a frame ---

    /// The view has to last until Process() has returned. If it lacks an area or has impossible
    /// sums, the frame keeps the last result. A second record has no effect on this chip.
    void SetStats(const aaa::StatsView& stats, const aaa::StatsView& aux = {});
    /// The levels are those from before the flash.
    void SetFlashStateForHistAWB(bool flashOn, u16 lux, u16 luxLow, u16 luxHigh);
    /// The rate of the frames that the core gets to see; 8 fraction bits.
    void SetFrameRateForHistAWB(u16 rate) { light.frameRate = rate; }
    void SetMasterChannelFlag(u8 flag) { stream.masterChannelFlag = flag; }
    void Process(const sMetaData& meta);
    /// `ratio` is the share of the second LED. A type that is no flash stops the firmware.
    void ProjectFlashWP(float weight, float ratio, eFlashLEDType type,
                        const sPerModuleLEDCalibData& calib);
    /// `host` may be null.
    virtual void GetMetaData(sAWBMetaData& result, sCIspMetaDataSharedAWB* host);
    /// Enters a result into the block of a frame that the host has sent back.
    static void GetHostMetaData4Reprocess(const sAWBMetaData& result, const HostBlock& block);

    // --- what others have seen ---

    /// `faces` has as many entries as the descriptor counts, or ten.
    void SetFaceData(const sCIspFDProcDescr& descr, const sCIspFDProcFaceDescr* faces) {
        fdAWBMeta.Store(descr, faces);
    }
    void SetSceneClassificationHint(bool snow, const sSceneDebugParam& scene);
    /// The values and the infrared ratio have 16 fraction bits.
    virtual bool SetFlickerDetectionResult(eAWBFlickerDetectionStatus status,
                                           std::array<s32, 2> values, s32 irRatio, u32 freqConf,
                                           u32 waveConf);

    // --- slave cameras: only the subclass has any ---

    virtual void ProcessMatchSlaveAWB(u8 /*channel*/, SensorConfigAWBParams&, sSlaveCameraAWBParam&,
                                      sCIspMetaDataSharedAWB*) {}
    virtual bool SetSlaveCameraColorMatchingModel(
        const sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry&) {
        return true;
    }
    virtual bool
    SetSlaveCameraColorConfig(const sCIspCmdVemraChAWBSlaveCameraColorConfigSetEntry&) {
        return true;
    }
    /// The gains that this camera has got as a slave.
    void UpdateMatchedWBGain(u16 red, u16 green, u16 blue) {
        manual.manualWBGain = {red, green, blue};
    }

    // --- the scheme, and manual control, which takes effect only while suspended ---

    bool SetScheme(eAWBScheme scheme);
    eAWBScheme GetScheme() const { return awbScheme; }
    /// Holds the gains. Afterwards the scheme is the histogram.
    void Suspend(bool suspend);
    void SetManualCCT(u32 cct, u32 tint);
    static constexpr std::array<u32, 2> GetManualCCTRange() {
        return {awb::Locus::warmest, awb::Locus::coolest};
    }
    void SetManualWBGain(u16 red, u16 green, u16 blue, u32 param);
    /// A gain beyond 0.85 to 1.15 becomes 1.
    void SetManualColorCalGain(u16 rg, u16 bg);
    /// Lasts until the next frame.
    void SetManual2ndGain(bool enable, const awb::FixedGains& gains) {
        if (enable) balance.secondGain = gains;
    }
    bool PropertyWrite(u32 id, u32 value);
    bool PropertyRead(u32 id, u32* value);

    // --- results ---

    bool GetStability() const { return balance.stable; }
    u32 GetCurrentCCT() const { return balance.newCCTEstimate; }
    awb::Point GetWhitePoint() const { return balance.wpApplied; }
    /// From there the next frame goes on.
    void SetWhitePoint(awb::Point white) { balance.wpEstimate = balance.wpApplied = white; }
    /// Of the light as it was seen: the shading goes by it.
    awb::Point GetRawWhitePoint() const { return histogram.awbInternalParams.wpRaw; }
    void SetRawWhitePoint(awb::Point white) { histogram.awbInternalParams.wpRaw = white; }
    awb::FixedGains GetPreCCMGain() const { return balance.wbGain; }
    awb::FixedGains Get2ndGain() const { return balance.secondGain; }
    /// For the output's colour space.
    awb::FixedMatrix GetCCM() const {
        return awb::RGBColorSpaceConversion(tuning.rgbColorspace, balance.ccm);
    }

    struct CalibrationMatrix {
        u32 cct;
        awb::FixedMatrix rawToXYZ;
    };
    /// Under a warm and a cool light.
    std::array<CalibrationMatrix, 2> GetCalibrationMatrix() const;
    awb::FixedMatrix GetRawRGBtoXYZCCM(u32 cct) const;

    // --- the front end and the modules ---

    bool UpdateCSCConfig(const sFEStatCSCConfig& config);
    bool UpdateColorHistConfig(const sFEStatColorHistConfig& config);
    void SetSensorClockFreq(u32 hertz) { sensorClockFreq = hertz; }
    /// Red and blue of a temperature count only if both lie within 0.8 to 1.2.
    void SensorCalBiasSet(const sCIspColorCalRatios& bias);
    bool SensorCalBiasChannelSet(std::size_t channel, const sCIspColorCalRatios& bias);
    bool MultiSensorColorCalAbsSet(std::size_t channel, const sCIspColorCalRatios& ratios);
    bool SensorCalIdealChannelSet(std::size_t channel, const sCIspColorCalRatios& ratios);
    bool SetFileVersionUpdate(std::size_t channel, u32 version, u32 subVersion);

    // --- tables; tuning.h says what each is for ---

    bool SetHistogramWeight(std::span<const sCIspCmdVemraChAWBHistogramWeightEntry> entries);
    bool SetProjectionPoint(std::span<const sCIspCmdVemraChAWBProjectionPointEntry> points);
    bool SetDaylightProjectionPoint(std::span<const sCIspCmdVemraChAWBProjectionPointEntry> points);
    bool
    SetSnowSceneProjectionPoint(std::span<const sCIspCmdVemraChAWBProjectionPointEntry> points);
    bool SetHistogramXToCCTLut(std::span<const sCIspCmdVemraChAWBHistogramXToCCTLutEntry> entries);
    bool SetPostTintParam(std::span<const sCIspCmdVemraChAWBPostTintParamEntry> entries);
    bool SetMixLightingXLoc(std::array<u16, 3> places);
    bool SetLowLightWPBlending(sTuningCurvePoint curve);
    bool SetCCMStrengthTuningTable(sTuningCurvePoint curve);
    bool SetRgbColorspace(eAWBColorspace colorspace);
    eAWBColorspace GetRgbColorspace() const { return tuning.rgbColorspace; }
    void SetCCM2DCoefficient(const AWBMatrixCoefficients& it) { tuning.ccm2DCoefficient = it; }
    void SetMixLightingCCM(const std::array<s16, 9>& it) { tuning.mixLightingCCM = it; }
    void SetCCMLuxClip(u16 lux) { tuning.ccmLuxClip = lux; }
    void SetCCMDesatThreshold(const std::array<u16, 3>& it) { tuning.ccmDesatThreshold = it; }
    void SetTileStatsYThreshold(const std::array<u16, 2>& it) { tuning.tileStatsYThreshold = it; }
    void SetPFMixThreshold(const std::array<u16, 2>& it) { tuning.pfMixThreshold = it; }
    void SetRatioSpace2ndGainThreshold(const std::array<u16, 2>& it) {
        tuning.ratioSpace2ndGainThreshold = it;
    }
    void SetHistogramTrimFilterV(const std::array<u16, 13>& it) { tuning.histTrimFilterV = it; }
    void SetHistogramTrimFilterH(const std::array<u16, 3>& it) { tuning.histTrimFilterH = it; }
    void SetHistogramTrimScaleProfile(const std::array<u16, 32>& it) {
        tuning.histTrimScaleProfile = it;
    }
    void SetSkinToWhiteLut(const AWBSkinTable& it) { tuning.skinToWhiteLut = it; }
    void SetFlashProjectionConfig(const sCIspCmdVemraChAWBFlashProjectionConfigSetEntry& entry) {
        tuning.ledWPProjectionConfig.Load(entry);
    }

    // --- switches ---

    void SetTemporalCoherenceFilter(bool on);
    void SetFDAWBEnable(bool on);
    void SetSpatialCCMEnable(bool on) { tuning.spatialCCMEnable = on; }
    void SetFlickerAWBEnable(bool on) { tuning.flickerAWBEnable = on; }
    void SetUnlockWPEnable(bool on) { tuning.unlockWPEnable = on; }
    /// `maximum` has 8 fraction bits.
    void SetCCMDesatForSkinEnable(bool on, u16 maximum);

    int awbDebugLevel = 0; ///< for the messages of resets

  protected:
    // --- the steps of a frame that a generation of the chip may do in its own way ---

    virtual bool SkipsStartup(const sMetaData& meta) const;
    virtual void TakeCarriedDaylight(const sMetaData& meta);
    virtual void LightMeasured(const sMetaData&) {}
    /// The colours of the flash's LEDs as the ideal module of this camera would see them.
    virtual sPerModuleLEDCalibData IdealLEDs(const sPerModuleLEDCalibData& measured) const;
    virtual void ComputeCCM(const sMetaData& meta);
    virtual void LogDetails(const sMetaData&) const {}

    /// The histogram scheme. True: the white point has stayed where it was.
    virtual bool ComputeAWBGains(u16 lux, u32 analogGain);
    /// Adapts this frame's polygons and mask.
    virtual void AllowForDaylight(u16 lux);
    virtual bool ComputeChromaHistfromTile() { return AddTiles(0); }
    virtual void FilterChromaHist(u16 lux, u32 memoryLength);
    virtual void ComputeAWBGainsCore(awb::EstimatorInput input);

    // --- for the subclass ---

    /// Logs the condition if it doesn't hold.
    bool Accepts(bool holds, const char* condition) const;
    bool StoreFlickerValues(eAWBFlickerDetectionStatus status, std::array<s32, 2> values,
                            s32 irRatio);
    /// False, and a log: a tile is impossible.
    bool AddTiles(float bias);
    static sPerModuleLEDCalibData Unbiased(sPerModuleLEDCalibData leds,
                                           const sCSensorCalGain& gain);
    u16 ComputeAmbientLuxLevel(u16 lux) const;
    /// For a white on any camera's plane, with the tuned strength times a factor.
    std::optional<awb::FixedMatrix> MatrixAt(awb::Point white, u16 lux,
                                             const AWBMatrixCoefficients& coefficients,
                                             float factor) const;
    awb::Point Projected(const AWBProjectionPoints& polygons, u16 lux, awb::Point point) const;

    const aaa::Services& services;
    awb::Tuning tuning;
    awb::Stream stream;
    awb::Light light;
    awb::Balance balance;
    awb::HistogramScheme histogram;
    fdAWBMetaData fdAWBMeta;
    u8 channel = 0;

  private:
    // CAWBAFEFrame.cpp
    bool Settled() const;
    bool StartingUp() const { return stream.awbFrameCount <= stream.firstNFrame; }
    bool TakeCarriedResult(const sMetaData& meta);
    void MeasureLight(const sMetaData& meta);
    void WatchStartup(const sMetaData& meta);
    void ComputeByProducts();
    void calculateSkinOnlyWBGain(u16 lux);
    void LogFrame(const sMetaData& meta) const;

    // CAWBAFESchemes.cpp
    void RunScheme(const sMetaData& meta);
    void Apply(awb::Point white);
    void Apply(awb::Point white, awb::Gains gains, const awb::FixedGains& fixed);
    void ProcessScheme2dHist(u16 lux, u32 analogGain);
    void ProcessSchemeGrayworld();
    void ProcessSchemeTapToWB();
    void ProcessSchemeManualWB();
    bool ComputeNeutralTargetAWB();
    void ComputeAWBGainsfromCCT();
    void ApplyManualWBGains();

    // CAWBAFEHistogram.cpp
    bool Averages() const { return Settled() && !stream.reprocessFrame; }
    void ChooseGreyRegion(u16 lux);
    bool ComputeAWBChromaHistogram(u16 lux, u32 analogGain);
    void ComputeSkinColor_fdProbApproach();
    awb::EstimatorInput DescribeFrame() const;

    // CAWBAFEResults.cpp
    void TakeOffFlash();
    void FillGains(sAWBMetaData& result) const;
    void FillDetails(sAWBMetaData& result) const;
    void FillHostSection(const sAWBMetaData& result, sCIspMetaDataSharedAWB& host) const;
    void FillHostFaces(const sAWBMetaData& result, sCIspMetaDataSharedAWB& host) const;

    // CAWBAFESettings.cpp
    bool* Property(u32 id);
    bool AcceptsChannel(std::size_t ch) const;
    bool AcceptsCurve(const sTuningCurvePoint& curve) const;

    /// Names the frame that was processed last.
    struct FrameId {
        u32 number;
        u16 flags;
    };
    /// How the statistics lay that came last.
    struct Geometry {
        u32 numTilesX, numTilesY, tileW, tileH, windowSize;
    };

    eAWBScheme awbScheme = AWB_SCHEME_GRAYWORLD;
    bool isAWBSchemeSet = false;
    u32 sensorClockFreq = 0;
    awb::Manual manual;
    aaa::StatsView stats; ///< empty unless they are whole, and once they have been used
    std::optional<Geometry> geometry;
    std::optional<FrameId> lastFrame;
    sSize16 rawImageSize = {};
    CDualLEDsWhitePointProjector flashWhitePointProjector;
    CAWBAFEFDAssist skinWhitePointAssist;
};
