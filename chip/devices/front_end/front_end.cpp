/*
 * Ties four sensor interfaces to their receivers and sets how all of them draw. Receiver 0 reports
 * to this object, which repeats its frame events to interfaces 0, 1 and 3, while receiver 1 feeds
 * interface 2 directly. When a captured frame ends, the interface's listener hands it on to the
 * resizing for vision.
 */
#include "chip/devices/front_end/front_end.h"

#include "chip/devices/front_end/vision_pipe.h"

namespace chip {

namespace {
constexpr unsigned on_first_receiver[] = {0, 1, 3}, on_second_receiver = 2;
}

FrontEnd::FrontEnd(Coprocessor& coprocessor, IspConfig& config, Isp& isp, const Scene& scene,
                   std::span<CsiReceiver, 2> csi, LinkReceiver& link)
    : interfaces_{{{coprocessor, config, isp, scene, 0},
                   {coprocessor, config, isp, scene, 1},
                   {coprocessor, config, isp, scene, 2},
                   {coprocessor, config, isp, scene, 3}}} {
    csi[0].connect(this);
    csi[1].connect(&interfaces_[on_second_receiver].csi_input());
    for (unsigned number = 0; number < interfaces_.size(); ++number) {
        link.connect(number, &interfaces_[number].link_input());
        // The captures refer to the caller's devices and not to the constructor's parameters, so
        // those devices must outlive the interfaces. The bank is looked up for each passage,
        // because it comes with the frame's route.
        interfaces_[number].listen([&](const SensorInterface::Passage& passage) {
            resize_for_vision(coprocessor, config, isp.bank(passage.route.bank), scene, passage);
        });
    }
}

void FrontEnd::set_detail(Detail detail) {
    for (SensorInterface& it : interfaces_)
        it.detail = detail;
}

void FrontEnd::show_focus_pixels(float part) {
    for (SensorInterface& it : interfaces_)
        it.focus_pixels = part;
}

void FrontEnd::frame_starts(const SensorFrame& frame) {
    for (const unsigned number : on_first_receiver)
        interfaces_[number].csi_input().frame_starts(frame);
}

void FrontEnd::frame_ends(const SensorFrame& frame) {
    for (const unsigned number : on_first_receiver)
        interfaces_[number].csi_input().frame_ends(frame);
}

void FrontEnd::frame_breaks() {
    for (const unsigned number : on_first_receiver)
        interfaces_[number].csi_input().frame_breaks();
}

} // namespace chip
