#pragma once
// White balance for a group of channels.

#include "camera/bases/CAWBBase.h"
#include "camera/bases/command.h"
#include "camera/records/statistics_config.h"
#include "camera/records/tuning.h"
#include "camera/standins/StandIn.h"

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
    AWB_MULTICH_TOTAL,
};

namespace awb_vemra_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<sCIspColorCalRatios> SensorCalBiasSet{30};
inline constexpr Command<sFEStatCSCConfig> CSCConfigUpdate{34};
inline constexpr Command<sFEStatColorHistConfig> ColorHistConfigUpdate{36};
inline constexpr Command<std::uint32_t> SensorClockFreqSet{52};
inline constexpr Command<std::uint16_t, std::uint16_t, std::uint16_t> CCMDesatThresholdSet{54};
inline constexpr Command<std::uint16_t, std::uint16_t> PFMixThresholdSet{55};
inline constexpr Command<bool> FDAWBEnableSet{56};
inline constexpr Command<sTuningCurvePoint> LowLightWPBlendingSet{59};
inline constexpr Command<bool> UnlockWPEnableSet{60};
inline constexpr Command<sCIspColorCalRatios> SensorCalBiasChannelSet{67};
inline constexpr Command<std::uint32_t, std::uint32_t> SetFileVersionUpdate{69};
inline constexpr Command<bool> SpatialCCMEnableSet{70};
inline constexpr Command<bool> FlickerAWBEnableSet{71};
inline constexpr Command<sCIspColorCalRatios> MultiSensorColorCalAbsSet{73};
inline constexpr Command<sCIspColorCalRatios> SensorCalIdealChannelSet{75};
inline constexpr Command<sTuningCurvePoint> CCMStrengthTuningTableSet{76};
inline constexpr Command<bool, std::uint16_t> CCMDesatForSkinEnableSet{77};

} // namespace awb_vemra_command

class CAWBVemra final : public camera::StandIn<CAWBBase> {
  public:
    CAWBVemra(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase);

    int SensorCalBiasSet(std::size_t channel, const sCIspColorCalRatios& bias) {
        return awb_vemra_command::SensorCalBiasSet.send(*this, {channel, true}, bias);
    }
    int CSCConfigUpdate(std::size_t channel, const sFEStatCSCConfig& config) {
        return awb_vemra_command::CSCConfigUpdate.send(*this, {channel, true}, config);
    }
    int ColorHistConfigUpdate(std::size_t channel, const sFEStatColorHistConfig& config) {
        return awb_vemra_command::ColorHistConfigUpdate.send(*this, {channel, true}, config);
    }
    int SensorClockFreqSet(std::size_t channel, std::uint32_t frequency) {
        return awb_vemra_command::SensorClockFreqSet.send(*this, {channel, true}, frequency);
    }
    int CCMDesatThresholdSet(std::size_t channel, std::uint16_t gain, std::uint16_t offset,
                             std::uint16_t exponent) {
        return awb_vemra_command::CCMDesatThresholdSet.send(*this, {channel, true}, gain, offset,
                                                            exponent);
    }
    int PFMixThresholdSet(std::size_t channel, std::uint16_t gain, std::uint16_t darkTileLevel) {
        return awb_vemra_command::PFMixThresholdSet.send(*this, {channel, true}, gain,
                                                         darkTileLevel);
    }
    int FDAWBEnableSet(std::size_t channel, bool enable) {
        return awb_vemra_command::FDAWBEnableSet.send(*this, {channel, true}, enable);
    }
    int LowLightWPBlendingSet(std::size_t channel, const sTuningCurvePoint& curve) {
        return awb_vemra_command::LowLightWPBlendingSet.send(*this, {channel, true}, curve);
    }
    int UnlockWPEnableSet(std::size_t channel, bool enable) {
        return awb_vemra_command::UnlockWPEnableSet.send(*this, {channel, true}, enable);
    }
    int SensorCalBiasChannelSet(std::size_t channel, const sCIspColorCalRatios& bias) {
        return awb_vemra_command::SensorCalBiasChannelSet.send(*this, {channel, true}, bias);
    }
    int SetFileVersionUpdate(std::size_t channel, std::uint32_t mainVersion,
                             std::uint32_t subVersion) {
        return awb_vemra_command::SetFileVersionUpdate.send(*this, {channel, true}, mainVersion,
                                                            subVersion);
    }
    int SpatialCCMEnableSet(std::size_t channel, bool enable) {
        return awb_vemra_command::SpatialCCMEnableSet.send(*this, {channel, true}, enable);
    }
    int FlickerAWBEnableSet(std::size_t channel, bool enable) {
        return awb_vemra_command::FlickerAWBEnableSet.send(*this, {channel, true}, enable);
    }
    int MultiSensorColorCalAbsSet(std::size_t channel, const sCIspColorCalRatios& ratios) {
        return awb_vemra_command::MultiSensorColorCalAbsSet.send(*this, {channel, true}, ratios);
    }
    int SensorCalIdealChannelSet(std::size_t channel, const sCIspColorCalRatios& ratios) {
        return awb_vemra_command::SensorCalIdealChannelSet.send(*this, {channel, true}, ratios);
    }
    int CCMStrengthTuningTableSet(std::size_t channel, const sTuningCurvePoint& curve) {
        return awb_vemra_command::CCMStrengthTuningTableSet.send(*this, {channel, true}, curve);
    }
    int CCMDesatForSkinEnableSet(std::size_t channel, bool enable, std::uint16_t strength) {
        return awb_vemra_command::CCMDesatForSkinEnableSet.send(*this, {channel, true}, enable,
                                                                strength);
    }
};
