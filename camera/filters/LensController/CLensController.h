#pragma once
// What other tasks ask of the filter that moves and steadies the lenses of all channels.

#include "camera/bases/command.h"
#include "pellum/filters/CMultiFilter.h"

class CAutoFocusDevice;
class CImageSensor;
class COisDevice;

enum eLCInput : std::uint32_t {
    LC_INPUT_FRAME_DONE,
    LC_INPUT_MOTION,
    LC_INPUT_AF_CONTROL = 3,
};

namespace lc_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<CAutoFocusDevice*, COisDevice*, CImageSensor*, void*>
    SetupLensDeviceByChannel{1};
inline constexpr Command<bool> CaptureStart{58};
inline constexpr Command<bool> ApsMotionProcessStart{60};
inline constexpr Command<bool> OisMotionProcessStart{61};
inline constexpr Command<std::uint16_t, std::uint16_t, bool> MoveToPosition{62};
inline constexpr Command<> Recover{66};
inline constexpr Command<> Suspend{68};

} // namespace lc_command

class CLensController : public CMultiFilter {
  public:
    CLensController(const char* name, CObject* parent, int priority, std::size_t channels)
        : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 4, 0, 0) {}

    /// With a `focusController`, that steers the focus; without one the filter does.
    int SetupLensDeviceByChannel(std::size_t channel, CAutoFocusDevice* focus,
                                 COisDevice* stabiliser, CImageSensor* sensor,
                                 void* focusController) {
        return lc_command::SetupLensDeviceByChannel.send(*this, {channel, true}, focus, stabiliser,
                                                         sensor, focusController);
    }
    int CaptureStart(std::size_t channel, bool start) {
        return lc_command::CaptureStart.send(*this, {channel, true}, start);
    }
    int ApsMotionProcessStart(std::size_t channel, bool start) {
        return lc_command::ApsMotionProcessStart.send(*this, {channel, true}, start);
    }
    int OisMotionProcessStart(std::size_t channel, bool start) {
        return lc_command::OisMotionProcessStart.send(*this, {channel, true}, start);
    }
    int Recover(std::size_t channel) { return lc_command::Recover.send(*this, {channel, true}); }
    int Suspend(std::size_t channel) { return lc_command::Suspend.send(*this, {channel, true}); }
    // Neither waits.
    int MoveToPosition(std::size_t channel, std::uint16_t position) {
        return Move(channel, position, 0, false);
    }
    int MoveToPosition(std::size_t channel, std::uint16_t position, std::uint16_t fraction) {
        return Move(channel, position, fraction, true);
    }

    /// Gives the first rear camera the pair's calibration where only the second one has it.
    virtual void NVMDataExchange() {}
    /// Whether it gathers a section of the host's metadata. On the caller's task.
    virtual void HostMetaDataEnable(std::size_t /*channel*/, std::uint32_t /*section*/,
                                    bool /*enable*/) {}
    /// Lets go of all devices and stops.
    int TearDown() {
        Stop();
        return CMultiFilter::TearDown();
    }

  private:
    int Move(std::size_t channel, std::uint16_t position, std::uint16_t fraction, bool fine) {
        sCIOObjectCmd cmd =
            lc_command::MoveToPosition.build(*this, {channel, true}, position, fraction, fine);
        return Cmd(&cmd, 0);
    }
};
