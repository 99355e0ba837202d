// No motion is captured and no lens is steadied. The lens controller has no drivers: it passes
// moves on to the actuator, in their order, so the capture filter has to steer the focus.

#include "camera/devices/CAutoFocusDevice.h"
#include "camera/filters/LensController/CLensControllerFiske.h"
#include "camera/filters/MotionCapture/CMotionCaptureZeph.h"
#include "camera/records/capture_pins.h"
#include "camera/records/metadata.h"
#include "pellum/check.h"
#include "pellum/port/port.h"

CMotionCaptureZeph::CMotionCaptureZeph(const char* name, CObject* parent, int priority,
                                       std::size_t outputs, bool)
    : StandIn(name, parent, priority, 1, outputs, 1) {
    instance = this;
}

CLensControllerFiske::CLensControllerFiske(const char* name, CObject* parent, int priority,
                                           std::size_t, std::size_t channels)
    : StandIn(name, parent, priority, channels) {}

bool CLensControllerFiske::Answer(std::size_t opcode, std::size_t size, void* arguments) {
    static constexpr camera::Handlers<63> handlers{
        lc_command::SetupLensDeviceByChannel
            .on<&CLensControllerFiske::CmdSetupLensDeviceByChannel>(),
        lc_command::MoveToPosition.on<&CLensControllerFiske::CmdMoveToPosition>()};
    return Dispatch(handlers, opcode, size, arguments);
}

void CLensControllerFiske::CmdSetupLensDeviceByChannel(const camera::ChannelHead& head,
                                                       CAutoFocusDevice* focus, COisDevice*,
                                                       CImageSensor*, void*) {
    PELLUM_CHECK(ASSERT, head.channel < ISP_CAMERA_CHANNEL_TOT);
    focus_[head.channel] = focus;
}

void CLensControllerFiske::CmdMoveToPosition(const camera::ChannelHead& head,
                                             std::uint16_t position, std::uint16_t fraction,
                                             bool fine) {
    PELLUM_CHECK(ASSERT, head.channel < ISP_CAMERA_CHANNEL_TOT);
    CAutoFocusDevice* const focus = focus_[head.channel];
    if (focus == nullptr) return;
    if (fine)
        focus->MoveToPosition(position, fraction);
    else
        focus->MoveToPosition(position);
}

void CLensControllerFiske::TearDownExecute() {
    std::ranges::fill(focus_, nullptr);
    StandIn::TearDownExecute();
}

void CLensControllerFiske::Acknowledge(std::size_t pin, std::span<CBuffer* const> buffers,
                                       std::span<const std::byte>) {
    if (pin % in_.pins != LC_INPUT_FRAME_DONE || buffers.size() <= CIC_BUFFER_METADATA) return;
    const CBuffer* const buffer = buffers[CIC_BUFFER_METADATA];
    if (buffer == nullptr) return;
    const auto done =
        static_cast<SEMA>(static_cast<const sMetaData*>(buffer->DataPointer())->afMetaDoneSema);
    if (done != 0) pellum::port::signal(done);
}
