#pragma once
// White balance as this chip has it. Beside the base it scores a photometer's readings, matches
// slave cameras to its own colours, and softens the colours of faces in the sun.

#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFE.h"
#include "camera/drivers/Algorithm/3A/white_balance/assists/CAWBAFEPhotometerAssist.h"
#include "camera/drivers/Algorithm/3A/white_balance/colour/slave_matching.h"

class CAWBAFEFISKE : public CAWBAFE {
  public:
    CAWBAFEFISKE(const char* name, CObject* parent, const aaa::Services& services);
    ~CAWBAFEFISKE() override;

    void InitialReset(bool useTileHistogram) override;
    void MinimalReset() override;

    /// Each of two synchronised rear cameras also tells the host the other's colours.
    void GetMetaData(sAWBMetaData& result, sCIspMetaDataSharedAWB* host) override;
    bool SetFlickerDetectionResult(eAWBFlickerDetectionStatus status, std::array<s32, 2> values,
                                   s32 irRatio, u32 freqConf, u32 waveConf) override;

    /// After GetMetaData(), once for each slave. Renews the slave's `calGain`. `host` may be null;
    /// the caller has cleared its count of slaves, and it takes three.
    void ProcessMatchSlaveAWB(u8 slaveChannel, SensorConfigAWBParams& slave,
                              sSlaveCameraAWBParam& result, sCIspMetaDataSharedAWB* host) override;
    bool SetSlaveCameraColorMatchingModel(
        const sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry& entry) override;
    bool SetSlaveCameraColorConfig(
        const sCIspCmdVemraChAWBSlaveCameraColorConfigSetEntry& entry) override;

  private:
    bool SkipsStartup(const sMetaData& meta) const override;
    void TakeCarriedDaylight(const sMetaData& meta) override;
    void LightMeasured(const sMetaData& meta) override;
    sPerModuleLEDCalibData IdealLEDs(const sPerModuleLEDCalibData& measured) const override;
    void ComputeCCM(const sMetaData& meta) override;
    void LogDetails(const sMetaData& meta) const override;
    bool ComputeAWBGains(u16 lux, u32 analogGain) override;
    void AllowForDaylight(u16 lux) override;
    bool ComputeChromaHistfromTile() override { return AddTiles(0.5f); }
    void FilterChromaHist(u16 lux, u32 memoryLength) override;
    void ComputeAWBGainsCore(awb::EstimatorInput input) override;

    float calculateCCMDesatFactorForSkin(u16 lux) const;
    void FillHostPhotometer(sCIspMetaDataSharedAWB& host) const;

    // CAWBAFEFISKESlaves.cpp
    std::size_t OtherChannel() const { return channel == WIDE_CAM_CH ? TELE_CAM_CH : WIDE_CAM_CH; }
    awb::SlaveModel ModelOfOtherChannel() const;
    void setSlaveCameraCSensorCalGain(SensorConfigAWBParams& slave,
                                      const awb::SlaveModel& model) const;
    void MatchSlave(const awb::SlaveModel& model, const sSlaveCameraColorConfig& config,
                    const sCSensorCalGain& calibration, u16 lux, sSlaveCameraAWBParam& result);
    void processSlaveCameraWB(const sAWBMetaData& own, sCIspMetaDataSharedAWB& host);

    struct Slaves {
        sSlaveCameraColorConfig slaveCameraColorConfig = awb::slaveCameraColorConfigDefault;
        awb::SlaveModel::Entry slaveCameraColorMatchingModel =
            awb::slaveCameraColorMatchingModelDefault;
        /// To sRGB. It serves again when the coefficients give no matrix.
        awb::FixedMatrix lastCCM = {6876, -2423, -357, -1144, 6600, -1361, 189, -3088, 6996};
    };

    sPhotometerAWBMetadata photometerAWBMetadata;
    Slaves slaves;
};
