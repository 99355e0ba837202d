#pragma once
// This generation's link receiver: eight PHY lanes, and four each of front ends, single-stream
// decoders and side-band paths. It has power while a link is up.

#include "camera/common/PooledMutex.h"
#include "camera/drivers/LPDP/CLPDP.h"

#include <array>
#include <span>

class CSideBandInDrv;
class CSideBandOutDrv;
struct sConnectivities;

inline constexpr int CLPDP_MAX_SST_DECODER = 4, CLPDP_MAX_AUX = 8;

using sLPDPLaneConfig = sRegisterSetting;

class CLPDPFISKE final : public CLPDP {
  public:
    using Lanes = std::span<const std::int32_t>; ///< PHY lanes, in the link's order

    CLPDPFISKE(const char* name, CObject* parent, void* base, int intSrcLine);

    /// All links share one frame size, one rate and one way to power. Whoever sets a link up, or
    /// switches it off, holds this meanwhile.
    PooledMutex turn;

    int Reset() override;

    int Init() override { return 0; }
    void InstallCallback(Callback, void*) override {} ///< it has nothing to report
    void InterruptEnable(eCLPDPIntSrc source) override;
    void InterruptDisable(eCLPDPIntSrc source) override;

    void ResolSet(unsigned int width, unsigned int height) override;
    void LinkRateSet(std::uint64_t rate) override { rateOverride_ = rate; }
    int LinkTraining(int channel, unsigned short configuration, int assignment) override;
    int PowerOnOff(bool on, int channel, unsigned short configuration) override;
    void FullLinkTrainingStatus() override {}
    std::uint32_t ErrorCheck(int channel, unsigned short, int) override;

    void PHYAdaptiveEqualization(unsigned short mode, unsigned int first, unsigned int second,
                                 unsigned int further1, unsigned int further2,
                                 unsigned int further3, unsigned short vmMode,
                                 unsigned short) override;
    void GetAdaptiveEqualizationCoefficients(unsigned int* set1, unsigned int* set2,
                                             unsigned int* set3, unsigned int* set4,
                                             unsigned int* set5, unsigned int* set6) override;
    void PHYCheckEqualizationBypass(int channel) override;
    void PHYExternalFilterEnable(bool on) override { externalFilter_ = on; }
    void EqualizationWorkaround() override {}
    int ReceiverTuningSet(const unsigned int* values, unsigned int count) override;
    /// Whether a lane is marked before its adaptation is read.
    void LaneMarkingSet(bool on) { laneMarking_ = on; }

    void SidebandDataConfigure(unsigned long channel, int, eImageSensorSideBandDataType type,
                               unsigned short id, bool enable) override;
    void SidebandDataConfigure(unsigned long channel, bool enable,
                               eImageSensorSideBandDataType type, const sStreamIDSel* pList,
                               int num) override;
    int SidebandDMAConfig(unsigned long channel, int, eImageSensorSideBandDataType type,
                          unsigned long dataSize, void* addr, unsigned int chain,
                          unsigned int readBandwidth, unsigned int writeBandwidth) override;
    void SidebandDMAEnable(unsigned long channel, eImageSensorSideBandDataType type,
                           bool enable) override;
    void SidebandDataGo(unsigned long channel, int) override;

    // --- the steps of a training, one by one for bringing a board up ---
    void sendWR(unsigned long count, const sLPDPLaneConfig* pairs);
    void DecoderSourceSelect(int decoder, int frontEnd);
    void AuxSourceSelect(int aux, int frontEnd);
    /// False: the rate is out of range, or a lane doesn't acknowledge.
    bool PHYLaneConfig(Lanes lanes, int aux, int feproc_id, std::uint64_t rate);
    void FELaneSetup(Lanes lanes, int frontEnd);
    void FEReset(int frontEnd);
    void FEDecoderEnable(int frontEnd, int decoder);
    void FEStreamDefaults(int frontEnd);
    void BEProgramming(int decoder);
    void MainLinkProgramming(int decoder);
    void AlpmConfig(int frontEnd, bool enable);
    void DPRX_PHY_ErrorCounterEnable(int lane);
    void DPRX_PHY_ErrorCounterReset(int lane);
    std::uint32_t DPRX_PHY_ErrorCounterRead(int lane);
    void DPRX_PHY_Tunables(Lanes lanes);
    void ReadAdaptationEqualizationCoefficients(Lanes lanes);

  private:
    enum Mode : std::uint32_t { FIXED_WITH_TAPS, FIXED, ADAPTIVE, BYPASSED };
    struct Equaliser {
        std::uint32_t mode = FIXED;
        std::uint32_t first = 10, second = 12;
        std::array<std::uint32_t, 3> further = {};
        std::uint32_t vmMode = 7;
    };

    static const sConnectivities& Mapping(unsigned long channel);
    static Lanes LanesOf(const sConnectivities& mapping);
    int PowerUp(Lanes lanes);
    bool PowerUpReceiver();
    void PowerDown(Lanes lanes);
    bool Calibrate(Lanes lanes);
    void lpdprx_lane_eq_common_settings(int lane);
    CSideBandOutDrv* OutputOf(unsigned long channel, eImageSensorSideBandDataType type);

    Equaliser equaliser_;
    bool adaptive_ = false; ///< the equaliser is PHYAdaptiveEqualization()'s, not the board's
    bool externalFilter_ = false;
    bool laneMarking_ = true;
    std::uint32_t receiverTrim_ = 8; ///< this generation has no register for it
    std::uint32_t width_ = 1920, height_ = 1080;
    std::uint64_t rateOverride_ = 0;
    std::uint32_t activeChannels_ = 0; ///< a bit for each whose link is up
    std::array<std::array<std::uint32_t, 8>, 6> coefficients_ = {};
    std::array<CSideBandInDrv*, 4> hSideBandIn = {};
    std::array<CSideBandOutDrv*, 4> hSideBandOut = {};
};
