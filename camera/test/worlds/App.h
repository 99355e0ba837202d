#pragma once
// A plain camera app: it starts a camera, or the rear pair in step, and shows a preview whose
// lenses focus by themselves.

#include "camera/test/histories/Device.h"

namespace camera::test {

class App {
  public:
    /// The first camera leads, if there are two.
    App(Device& device, std::vector<std::uint16_t> cameras);

    /// By what a lens finds its place.
    enum class Focus { by_contrast, by_phase } focus = Focus::by_contrast;
    /// The sensor's mode; none: that in which a `Device` usually looks.
    std::optional<std::uint32_t> configuration;

    bool start();
    void stop();

    /// From now on each frame lasts as long, however dark it is. 0: as an app begins, with at most
    /// 30 frames a second.
    void film(double frames_a_second);
    void zoom(double factor);
    /// From the newest frame of each camera.
    bool take_photograph();
    enum class Flash { plain, slow, against_red_eyes };
    bool take_photograph_with_flash(Flash flash = Flash::plain);

    Device& device;
    const std::vector<std::uint16_t> cameras;

  private:
    template <eCIspCmdID id>
    bool set(std::uint16_t camera, auto value) {
        wire::RecordOf<id> record;
        record.value = static_cast<decltype(record.value)>(value);
        return bool(device.camera.ask<id>(camera, record));
    }
    bool pair_up();
    bool focus_continuously(std::uint16_t camera);
    /// An order for all of them at once.
    sCIspControllerCmdHdrCh together() const;
};

} // namespace camera::test
