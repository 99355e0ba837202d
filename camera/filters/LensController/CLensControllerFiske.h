#pragma once
// The lens controller of this generation.

#include "camera/filters/LensController/CLensController.h"
#include "camera/records/channels.h"
#include "camera/standins/StandIn.h"

class CLensControllerFiske final : public camera::StandIn<CLensController> {
  public:
    CLensControllerFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                         std::size_t channels);

    void TearDownExecute() override;

  private:
    void Acknowledge(std::size_t pin, std::span<CBuffer* const> buffers,
                     std::span<const std::byte> extra) override;
    bool Answer(std::size_t opcode, std::size_t size, void* arguments) override;
    void CmdSetupLensDeviceByChannel(const camera::ChannelHead& head, CAutoFocusDevice* focus,
                                     COisDevice*, CImageSensor*, void*);
    void CmdMoveToPosition(const camera::ChannelHead& head, std::uint16_t position,
                           std::uint16_t fraction, bool fine);

    CAutoFocusDevice* focus_[ISP_CAMERA_CHANNEL_TOT] = {};
};
