#pragma once
// How the pipeline is tuned for a kind of sensor. An object of this class is the tuning of a sensor
// that has none; a model's subclass overrides what differs. Records stay their owner's and don't
// change. `config` is a sensor's configuration, gains have 8 fraction bits.

#include "camera/devices/BlackLevelOverride.h"
#include "camera/devices/default_tuning.h"
#include "camera/records/focus/peak_tracking_speeds.h"
#include "pellum/objects/CObject.h"

class CImageSensor;
enum eImageFlowConnectionType : std::uint32_t;
struct MasterSlaveAFEstimatorConfigParams;
struct sFlickerDetectionTuningParams;
struct sIspNrSharpeningTuning;
struct sMetaData;

/// What all tunings use that have none of their own.
extern sAFStatsConfig af_stats_config_default;

class CSensorTuningParam : public CObject {
  public:
    CSensorTuningParam(const char* name, CObject* parent) : CObject(name, parent) {}
    static CSensorTuningParam* Create(const char* name, CObject* parent);

    void SetImageSensorHandle(CImageSensor* sensor) { imageSensor_ = sensor; }

    // Exposure, shading, tone and colour. An int result is 0 where there is an answer.
    virtual int MaxDG(int /*config*/, unsigned int* maxGain) { return Answer(maxGain, 256); }
    virtual int MaxGainCap(int /*config*/, unsigned int* cap) { return Answer(cap, 4096); }
    virtual const sLuxCalcParams* LuxCalcParams() { return &default_tuning::lux; }
    virtual const sFlickerDetectionTuningParams* FlickerParameters() { return nullptr; }
    virtual const sLSCModulationTable* LSCModulationTable() { return &default_tuning::shading; }
    virtual const sLSCLuxModulationTable* LSCLuxModulationTable() {
        return &default_tuning::shading_by_lux;
    }
    /// TONE_CURVE_PARAM_TOT of each.
    virtual const sToneCurveLuxAdapationTable* ToneCurveLuxAdapationTable() {
        return default_tuning::tone_curve;
    }
    virtual const sToneCurveLuxAdapationTableBias* ToneCurveLuxAdaptationTableBias() {
        return default_tuning::tone_curve_bias;
    }
    virtual const sAWBTuningParams* AWBParameters() { return &default_tuning::white_balance; }
    virtual int ExposureLimit(int* /*low*/, int* /*high*/) { return -1; }

    // Noise, black level and defects.
    virtual const sLegacyTuning* SNFSettings() { return default_tuning::legacy; }
    virtual const sRNFSettings* RNFSettings() { return &default_tuning::raw_noise; }
    virtual const sLegacyTuning* SNFRadialGains() { return default_tuning::legacy; }
    virtual short BLCOffsetAdjustmentGet(const sMetaData*) { return 0; }
    /// From a model's curve, or from the host's where that is switched on.
    short BLCOffsetAdjustmentGet(const sMetaData* md, const sBLCTuningCurvePoint* curve);
    virtual const sLegacyTuning* DPCAbrinSettings() { return default_tuning::legacy; }
    virtual const sLegacyTuning* DPCBiskSettings() { return default_tuning::legacy; }
    /// Mode 1 in good light, otherwise 2.
    virtual void DPCSettings(unsigned short analogGain, unsigned short sensorGain,
                             unsigned short ispGain, unsigned short lux, unsigned int microseconds,
                             unsigned char* mode);
    virtual const sLegacyTuning* DPCLux2KnobTable(bool second) {
        return &default_tuning::legacy[second];
    }
    virtual const sLegacyTuning* DPCKnob2SettingsTable(bool second) {
        return &default_tuning::legacy[second];
    }
    virtual const sLegacyTuning* DemosaicParam() { return default_tuning::legacy; }
    virtual const sLegacyTuning* YSharpeningParam() { return default_tuning::legacy; }
    virtual const sLegacyTuning* CSParam() { return default_tuning::legacy; }
    virtual const sLegacyTuning* CNRParam() { return default_tuning::legacy; }
    /// LA_TABLE_ID_TOT of them.
    virtual const sLATable* LuxAdaptationTable(eLuxScale scale) {
        return default_tuning::knobs[scale != LUX_SCALE_LINEAR].data();
    }
    virtual void ZeroBiasGet(unsigned short* bias, unsigned int* range);
    virtual const sLegacyTuning* TNRCoreParam(unsigned int, bool) { return default_tuning::legacy; }
    virtual const sHRDConfig* HRDSetting(bool binned) {
        return &default_tuning::highlight_demosaic[!binned];
    }
    virtual const sRVFConfig* RVFSetting() { return &default_tuning::raw_vertical_filter; }
    /// `lut` gets NF_LUT_SIZE entries. With `adaptive` the filter grows with `level`; 256 is usual.
    virtual void NFSetting(unsigned int, unsigned short, bool adaptive, bool, bool bypass,
                           unsigned short level, sCLRProcNFConfig* cfg, unsigned char*,
                           unsigned short* lut);
    virtual void NFSettingEsko(bool bypass, sCLRProcNFConfigEsko* cfg);
    virtual const sFSCLSettings* FSCLSetting(unsigned int, unsigned short) {
        return &default_tuning::raw_scaler;
    }

    /// Those of BlackLevelOverride; others are ignored.
    virtual void PropertyWrite(unsigned int property, unsigned int value) {
        blackLevelOverride_.Write(property, value);
    }
    virtual void PropertyRead(unsigned int property, unsigned int* value) {
        blackLevelOverride_.Read(property, value);
    }
    virtual unsigned int IDGet() { return id_; }

    virtual unsigned char SNFDefaultKnobGet() { return 128; }
    virtual void SNFKnobAdjust(const sMetaData*, bool, unsigned char& /*knob*/) {}
    virtual void CTFScaleFactorGet(bool, unsigned short level, unsigned char* a, unsigned char* b,
                                   unsigned char* c, unsigned char* d);
    virtual unsigned short NoiseModelScaleFactorGet(bool first, bool, unsigned short) {
        return first ? 64 : 256;
    }
    virtual void DynamicBLCSettingGet(unsigned short /*config*/, bool* on) { *on = false; }
    virtual bool IsStaticDPCRequireForGeneralProcessing(unsigned short /*config*/) { return false; }
    virtual bool NoiseModelNonMonotonicGet() { return false; }
    virtual void CCMLuxClipAdjust(unsigned short*) {}

    // Statistics, and the frames' way through the pipeline.
    virtual bool UseSecondaryStatAF(unsigned short /*config*/) { return false; }
    virtual void StatDecimationGet(unsigned short /*config*/, unsigned short /*fps*/,
                                   unsigned char* xShift, unsigned char* yShift, bool) {
        *xShift = *yShift = 0;
    }
    virtual bool EnableSBS(unsigned short /*config*/) { return false; }
    virtual bool EnableFHS(unsigned short /*config*/) { return false; }
    virtual const sCTFTuningParams* CTFTuningParamGet() { return &default_tuning::temporal_filter; }
    virtual unsigned short EVMinusGet(eImageFlowConnectionType) { return 256; }
    virtual void CropOptionGet(unsigned short config, bool* enable, bool* dmaEnable,
                               unsigned short* alignX, unsigned short* alignY,
                               unsigned short* dmaAlignX, unsigned short* dmaAlignY);
    virtual const sIspConfigurationParam* IspConfigurationParamGet(unsigned short /*config*/) {
        return &ispConfigurationParam_;
    }
    virtual const sLSCPolynomialCoeff* LSCPolynomialCoeffGet(unsigned short /*config*/) {
        return &default_tuning::shading_polynomial;
    }
    virtual void SensorCropLimitGet(unsigned short /*config*/, unsigned short /*width*/,
                                    unsigned short /*height*/, unsigned short /*zoom*/,
                                    unsigned short* x, unsigned short* y) {
        *x = *y = 0xFFFF;
    }
    virtual void FusionPaddingRequirementGet(unsigned short /*config*/, unsigned short /*width*/,
                                             unsigned short /*height*/, unsigned short /*zoom*/,
                                             unsigned short* x, unsigned short* y) {
        *x = *y = 0;
    }
    virtual void SensorCropUseCaseGet(bool* crop) { *crop = false; }
    virtual bool AFFrameSkippingOverrideSupported(unsigned short /*config*/) { return false; }
    virtual bool UseAlgoCtrlDecimation(unsigned short /*config*/) { return false; }
    virtual bool EnableStaticCLUT() { return false; }
    virtual const sBCFPurpleFringeCoeff* BCFPurpleFringeCoeffGet() {
        return &default_tuning::purple_fringe;
    }

    // Focus. A slave camera estimates its position from its master's; false: nothing is written.
    virtual const sFocusPeakTrackingSpeedTable* PeakTrackingSpeedTable() {
        return &default_peak_tracking_speeds;
    }
    virtual sAFStatsConfig* GetAfStatsConfig() { return &af_stats_config_default; }
    virtual void SetAfStatsConfigBayer2YCoeff(short* r, short* g, short* b);
    virtual bool MSEstimatorDefaultSlopeGet(float*) { return false; }
    virtual bool MSEstimatorDefaultOffsetGet(float*) { return false; }
    virtual bool MSEstimatorConfigGet(MasterSlaveAFEstimatorConfigParams*) { return false; }

    virtual void IspNrSharpeningGet(sIspNrSharpeningTuning*, bool, bool, unsigned int, unsigned int,
                                    float) {}
    /// Whether a flash may be joined by a long exposure for the background.
    virtual bool IsSlowSyncEnabled(const sMetaData* md);

  protected:
    sIspConfigurationParam ispConfigurationParam_ = {0, 0, 1};
    std::uint32_t id_ = 0; ///< the model's number, read as hexadecimal
    CImageSensor* imageSensor_ = nullptr;

  private:
    static int Answer(unsigned int* output, unsigned int value) {
        *output = value;
        return 0;
    }

    BlackLevelOverride blackLevelOverride_;
};
