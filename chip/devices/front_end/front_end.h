#pragma once
// The four sensor interfaces behind their receivers. Each has the link's decoder of its own number;
// interface 2 has CSI-2 receiver 1, and the others share receiver 0.

#include "chip/devices/front_end/sensor_interface.h"
#include "chip/devices/receivers/csi_receiver.h"
#include "chip/devices/receivers/link_receiver.h"

namespace chip {

class FrontEnd final : private FrameSink {
  public:
    FrontEnd(Coprocessor& coprocessor, IspConfig& config, Isp& isp, const Scene& scene,
             std::span<CsiReceiver, 2> csi, LinkReceiver& link);

    SensorInterface& interface(unsigned number) { return interfaces_.at(number); }
    /// For all four sensor interfaces.
    void set_detail(Detail detail);
    void show_focus_pixels(float part);

  private:
    void frame_starts(const SensorFrame& frame) override;
    void frame_ends(const SensorFrame& frame) override;
    void frame_breaks() override;

    std::array<SensorInterface, 4> interfaces_;
};

} // namespace chip
