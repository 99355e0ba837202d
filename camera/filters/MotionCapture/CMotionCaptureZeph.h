#pragma once
// Fetches samples of motion from the always-on processor and hands them out.

#include "camera/bases/command.h"
#include "camera/drivers/CAPACITY/AlwaysOnBus.h"
#include "camera/standins/StandIn.h"
#include "camera/standins/TakesProperties.h"
#include "pellum/filters/CFilter.h"

enum eCMotionCaptureOutput : std::uint32_t {
    CMOTIONCAPTURE_OUTPUT_0,
    CMOTIONCAPTURE_OUTPUT_1,
    CMOTIONCAPTURE_OUTPUT_2,
    CMOTIONCAPTURE_OUTPUT_3,
    CMOTIONCAPTURE_OUTPUT_LC0,
    CMOTIONCAPTURE_OUTPUT_LC1,
    CMOTIONCAPTURE_OUTPUT_LC2,
    CMOTIONCAPTURE_OUTPUT_LC3,
};
enum eCMotionCapturePool : std::uint32_t {
    CMOTIONCAPTURE_POOL_FRAME,
};

namespace motion_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<> StartCapture{0};
inline constexpr Command<> StopCapture{1};
inline constexpr Command<> ZephRingBufferReset{6};

} // namespace motion_command

class CMotionCaptureZeph final : public camera::StandIn<CFilter>,
                                 public AlwaysOnBus,
                                 public camera::TakesProperties<CMotionCaptureZeph> {
  public:
    CMotionCaptureZeph(const char* name, CObject* parent, int priority, std::size_t outputs,
                       bool writerInit);
    ~CMotionCaptureZeph() override { instance = nullptr; }

    static inline CMotionCaptureZeph* instance = nullptr;

    /// For the always-on processor's proximity service.
    enum TarsaCmd : std::uint8_t {
        QuentiReportSubscribe,
        QuentiReportUnsubscribe,
        QuentiDetectionModeSubscribe,
        QuentiDetectionModeUnsubscribe,
    };
    /// The stand-in only remembers it.
    int SendTarsaCmdToZeph(TarsaCmd command) { return lastTarsaCmd = command, 0; }
    TarsaCmd lastTarsaCmd = QuentiReportUnsubscribe;
    /// Of a projector. The stand-in has nobody to tell.
    int SendTarsaSignalToQuenti(std::uint32_t /*id*/, std::uint32_t /*signal*/,
                                std::uint32_t /*value*/) {
        return 0;
    }

    // The stand-in has no link, so these fail.
    int SendI2CReadMsgToZeph(std::uint32_t, std::uint8_t, std::uint8_t, std::uint16_t, std::uint8_t,
                             std::uint8_t*) override {
        return -1;
    }
    int SendI2CWriteMsgToZeph(std::uint32_t, std::uint8_t, std::uint8_t, std::uint16_t,
                              std::uint8_t, const std::uint8_t*) override {
        return -1;
    }
    int StartCapture() { return motion_command::StartCapture.send(*this, {true}); }
    int StopCapture() { return motion_command::StopCapture.send(*this, {true}); }
    int ZephRingBufferReset() { return motion_command::ZephRingBufferReset.send(*this, {true}); }
    /// The interrupt with which the always-on processor announces samples.
    std::uint32_t GetZephIspInt() const { return 103; }
};
