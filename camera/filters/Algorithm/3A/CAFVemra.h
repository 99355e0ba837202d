#pragma once
// Autofocus for all channels.

#include "camera/bases/CAFBase.h"
#include "camera/bases/command.h"
#include "camera/records/tuning.h"
#include "camera/standins/StandIn.h"

enum eCAFOutput : std::uint32_t {
    CAF_OUTPUT_0,
    CAF_OUTPUT_LC,
};
enum eCAFPool : std::uint32_t {
    CAF_POOL_0,
};

namespace af_vemra_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<std::uint16_t> FocusPosOverride{26};
inline constexpr Command<bool> PeakTrackingEnable{27};
inline constexpr Command<std::uint32_t, std::uint32_t> PeakTrackingStart{28};
inline constexpr Command<std::uint16_t> FocusModeSet{29};
inline constexpr Command<Answer<std::uint16_t>> FocusModeGet{30};
inline constexpr Command<const sFocusPeakTrackingSpeedTable*> FocusPeakTrackingSpeedTableSet{44};

} // namespace af_vemra_command

class CAFVemra final : public camera::StandIn<CAFBase> {
  public:
    CAFVemra(const char* name, CObject* parent, int priority, std::size_t channelBaseNumber,
             std::size_t cafChannelTot);

    int FocusPosOverride(std::size_t channel, std::uint16_t position, bool now) {
        return af_vemra_command::FocusPosOverride.send(*this, {channel, now}, position);
    }
    int PeakTrackingEnable(std::size_t channel, bool enable, bool now) {
        return af_vemra_command::PeakTrackingEnable.send(*this, {channel, now}, enable);
    }
    int PeakTrackingStart(std::size_t channel, std::uint32_t first, std::uint32_t second,
                          bool now) {
        return af_vemra_command::PeakTrackingStart.send(*this, {channel, now}, first, second);
    }
    int FocusModeSet(std::size_t channel, std::uint16_t mode, bool now) {
        return af_vemra_command::FocusModeSet.send(*this, {channel, now}, mode);
    }
    int FocusModeGet(std::size_t channel, std::uint16_t* mode) {
        return af_vemra_command::FocusModeGet.send(*this, {channel, true}, mode);
    }
    int FocusPeakTrackingSpeedTableSet(std::size_t channel,
                                       const sFocusPeakTrackingSpeedTable* table) {
        return af_vemra_command::FocusPeakTrackingSpeedTableSet.send(*this, {channel, true}, table);
    }
};
