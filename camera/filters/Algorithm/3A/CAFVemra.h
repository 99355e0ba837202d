#pragma once
// Autofocus for all channels. For each frame's statistics it posts one result, which says where the
// lens is to go. The code is in focus/; start with the README there.

#include "camera/bases/CAFBase.h"

#include <memory>

enum eCAFInput : std::uint32_t {
    CAF_INPUT_0,         ///< statistics, metadata, the host's block
    CAF_INPUT_SECONDARY, ///< the partner engine's statistics; a frame waits for them if it is bound
    CAF_INPUT_PDAF,      ///< a CPDAFResult
    CAF_INPUT_BLUR,      ///< an sBlurMOutput
    CAF_INPUT_TOT,
};
enum eCAFOutput : std::uint32_t {
    CAF_OUTPUT_0,
    CAF_OUTPUT_LC,
};
enum eCAFPool : std::uint32_t {
    CAF_POOL_0,
};

struct sCAFCameraFocusState;
namespace aaa {
class Services;
}
namespace af {
struct Cameras;
}
class TaskTimer;

class CAFVemra final : public CAFBase {
  public:
    using u8 = std::uint8_t;
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;

    /// Without `services` it has the firmware's own clock, gravity and geometry.
    CAFVemra(const char* name, CObject* parent, int priority, std::size_t channelBaseNumber,
             std::size_t cafChannelTot, aaa::Services* services = nullptr);
    ~CAFVemra() override;

    // --- for other tasks, as those of the base ---
    int BindInput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) override;
    int BindOutput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) override;
    int BindBufferPool(std::size_t channel, std::size_t port, std::size_t pin,
                       CBufferPool* pool) override;
    /// The core starts from its defaults: weights and search positions are set afterwards.
    int ChannelStart(std::size_t channel) override;
    int ChannelStop(std::size_t channel, int timeout = PELLUM_FOR_EVER) override;

    int FocusPosOverride(std::size_t channel, u16 position, bool now) {
        return af_command::FocusPosOverride.send(*this, {channel, now}, position);
    }
    int PeakTrackingEnable(std::size_t channel, bool enable, bool now) {
        return af_command::PeakTrackingEnable.send(*this, {channel, now}, enable);
    }
    int PeakTrackingStart(std::size_t channel, u32 direction, u32 speed, bool now) {
        return af_command::PeakTrackingStart.send(*this, {channel, now}, direction, speed);
    }
    int FocusModeSet(std::size_t channel, u16 mode, bool now) {
        return af_command::FocusModeSet.send(*this, {channel, now}, mode);
    }
    int FocusModeGet(std::size_t channel, u16* mode) {
        return af_command::FocusModeGet.send(*this, {channel, true}, mode);
    }
    int MatrixModeConfigSet(std::size_t channel, const sAFMatrixModeConfig& config, bool now) {
        return af_command::MatrixModeConfigSet.send(*this, {channel, now}, config);
    }
    int MatrixModeConfigGet(std::size_t channel, sAFMatrixModeConfig* config) {
        return af_command::MatrixModeConfigGet.send(*this, {channel, true}, config);
    }
    int MatrixModeDebugGet(std::size_t channel, sAFMatrixModeDebug* debug) {
        return af_command::MatrixModeDebugGet.send(*this, {channel, true}, debug);
    }
    /// `positions` has room for 256.
    int ScanHistoryGet(std::size_t channel, u32* count, u16* positions,
                       sCIspAFScoreHistory* history) {
        return af_command::ScanHistoryGet.send(*this, {channel, true}, count, positions, history);
    }
    /// `mode` is an eAFContinuousMode; others count as automatic.
    int ContinuousFocusEnable(std::size_t channel, bool enable, u8 mode) {
        return af_command::ContinuousFocusEnable.send(*this, {channel, true}, enable, mode);
    }
    int PDAFEnable(std::size_t channel, bool enable) {
        return af_command::PDAFEnable.send(*this, {channel, true}, enable);
    }
    /// The scene has changed: continuous focus starts a search with the next frame.
    int FocusHint(std::size_t channel) {
        return af_command::FocusHint.send(*this, {channel, true});
    }
    /// Comes back when the lens rests; no search starts then until a bracket's last frame. With
    /// `everyCamera` it waits for all that stream. -1: no frame has said so within a second.
    int FocusAndSuspendForBracket(std::size_t channel, u32 everyCamera) {
        return af_command::FocusAndSuspendForBracket.send(*this, {channel, true}, everyCamera);
    }
    int FocusAndSuspendForBracketParams(std::size_t channel, u32 waitUs) {
        return af_command::FocusAndSuspendForBracketParams.send(*this, {channel, true}, waitUs);
    }
    int FocusNow(std::size_t channel, const sAFFocusNow& request) {
        return af_command::FocusNow.send(*this, {channel, true}, request);
    }
    int FocusSlavePosGet(std::size_t channel, u32* position) {
        return af_command::FocusSlavePosGet.send(*this, {channel, true}, position);
    }
    int FocusSlaveDistGet(std::size_t channel, u32* distance) {
        return af_command::FocusSlaveDistGet.send(*this, {channel, true}, distance);
    }
    int FocusMultiCamBehaviorSet(std::size_t channel, eCAF_FOCUS_MULTICAM_BEHAVIOR behavior) {
        return af_command::FocusMultiCamBehaviorSet.send(*this, {channel, true}, behavior);
    }
    /// The table stays its caller's.
    int FocusPeakTrackingSpeedTableSet(std::size_t channel,
                                       const sFocusPeakTrackingSpeedTable* pSpeedTable) {
        PELLUM_CHECK(ASSERT, pSpeedTable != 0);
        return af_command::FocusPeakTrackingSpeedTableSet.send(*this, {channel, true}, pSpeedTable);
    }

    int DbgLevelSet(int level) override;
    using CObject::Info;
    int Info() const override;

  private:
    using Head = camera::ChannelHead;

    void Started() override;
    void Stopped() override;
    void ChannelStarted(std::size_t cafChannel) override;
    void ChannelStopped(std::size_t cafChannel) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int SignalProcessor(SEMA semaphore) override;
    std::size_t Own(std::size_t channel) const;
    void RunFrame(std::size_t cafChannel);
    void EndBracketWait(bool lensRests);

    // --- CAFVemraCmd.cpp ---
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    sCAFCameraFocusState& StateOf(const Head& head) const;
    template <auto function, typename... Values>
    void Run(const Head& head, Values&... values);
    template <auto function, typename... Arguments>
    static constexpr camera::Handler Row(const camera::Command<Head, Arguments...>& command);
    void CmdFocusAndSuspendForBracket(const Head& head, u32 everyCamera);

    const std::size_t channelBaseNumber, cafChannelTot;
    const std::unique_ptr<af::Cameras> cameras_;
    const std::unique_ptr<TaskTimer> bracketTimer_;
    bool bracketCallerWaits_ = false;
};
