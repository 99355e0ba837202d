#pragma once
// Auto-exposure for the infrared camera, which also leads it through the steps of a face
// identification (exposure/AEChannelIR.h).

#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/records/faces/flow.h"

namespace ae_vemra_command {
inline constexpr Command<std::uint32_t> CaptureStartInit{100};
}

class CAEVemraIR final : public CAEVemra {
  public:
    CAEVemraIR(const char* name, CObject* parent, int priority, std::size_t channel,
               eAEMultiChUseCase eUseCase);

    /// `exposure` is the projector's pulse, in µs.
    void CaptureStartInit(std::size_t channel, std::uint32_t exposure) override {
        ae_vemra_command::CaptureStartInit.send(*this, {channel, true}, exposure);
    }

    void Stopped() override;
    void BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref, std::size_t size,
                         void* data) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t capacity,
                     void* arguments) override;
    int SignalProcessor(SEMA semaphore) override;

  private:
    TaskTimer coolDownTimer;
    class AEChannelIR* channel_ = nullptr;
};
