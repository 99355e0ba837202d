#pragma once
// The capture filter announces each frame before it arms it. This filter sets a vision pipe up for
// the frame, lets the capture filter go on, and sends the image on when the pipe has written it.

#include "camera/bases/HeldBuffer.h"
#include "camera/drivers/FE/routing.h"
#include "camera/drivers/Vision/CVisionStatsDrvFiske.h"
#include "camera/filters/VisionResize/CVisionResize.h"
#include "camera/records/frame_info.h"

#include <optional>

struct sMetaData;

class CVisionResizeFiske final : public CVisionResize {
  public:
    CVisionResizeFiske(const char* name, CObject* parent, int priority, std::size_t depth,
                       std::size_t channel, bool infrared);
    ~CVisionResizeFiske() override;

    void Started() override;
    /// Waits for the frame in the pipe, but not for ever: its sensor may have stopped.
    void Stopped() override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int SignalProcessor(SEMA signal) override;

    using CObject::Info;
    int Info() const override;

  private:
    struct Frame {
        HeldBuffer meta, hostMeta, raw;
        sFrameExtraInfo info;
        HeldBuffer outBuff, outBuff1;
        std::uint8_t bank = 0;
        std::array<bool, 2> keeps = {}; ///< that bank of each pipe
    };

    static int ISRDMADoneIRQ(void* filter, unsigned int status, eQispInterruptSource source);
    bool InputProcessCommon(Frame& frame);
    /// The engine runs these pipes, too, with settings of its own.
    static bool KeepPipe(Frame& frame, unsigned int unit);
    static void GivePipesBack(const Frame& frame);
    void SmallImageSetUp(Frame& frame, const sMetaData& meta, eRegisterBank bank);
    bool SetUpResizer(const sMetaData& meta);
    void InputProcessForIR(Frame& frame, const sMetaData& meta, eRegisterBank bank);
    void SetUpInput(CVisionStatsDrvFiske& pipe, const sMetaData& meta, sSize16 size,
                    std::uint32_t source) const;
    bool SetUpOutput(CVisionStatsDrvFiske& pipe, const CBuffer& buffer, std::uint32_t width,
                     std::uint32_t height) const;
    void OutputFrame();
    void ProcessCompleted();
    /// Sends on what is in the pipe if its end comes within the time, and else gives it up.
    void FinishFrame(int milliseconds);

    CVisionStatsDrvFiske pipe_;
    std::optional<CVisionStatsDrvFiske> infraredPipe_;
    SEMA semaDMADone;
    int isrHandleDMADone;
    std::optional<Frame> frame_; ///< in the pipe
};
