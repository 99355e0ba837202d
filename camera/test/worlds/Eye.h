#pragma once
// Looks at what an app's cameras show, and complains of what the person who holds the device would
// notice. What is really there, it asks the models: the light, the subjects, the lenses.

#include "camera/test/worlds/App.h"
#include "chip/native/histories.h"

namespace camera::test {

class Eye {
  public:
    /// It hears of every picture while it lives.
    Eye(App& app, chip::Sight& complaints);
    ~Eye();

    /// Waits some seconds, as a person does, until all previews are right for a whole one. Then it
    /// looks at a photograph by each camera and at the device's lights.
    void look();
    /// A photograph by flash.
    void look_at_flash(App::Flash flash);

    /// The mean of a picture, and which part of it is white.
    struct View {
        double brightness = 0, blue = 0, red = 0, white = 0;
    };

  private:
    // About the previews since `forget()`.
    void forget();
    void judge_previews();
    void judge_pace(std::uint16_t camera);
    void judge_exposure(std::uint16_t camera);
    void judge_white(std::uint16_t camera);
    void judge_bands(std::uint16_t camera);
    void judge_focus(std::uint16_t camera);
    /// It should look like this preview.
    void judge_photograph(std::uint16_t camera, const View& preview);
    /// While nobody wants any.
    void judge_lights();

    struct Seen {
        unsigned previews = 0, photographs = 0;
        View preview, photograph;    ///< the newest ones
        double longest_gap = 0;      ///< between two previews, in frames
        double blur = 0;             ///< dioptres to the subjects, once the lens rests
        std::uint64_t last_time = 0; ///< of a preview's frame
    };

    void complain(std::uint16_t camera, const std::string& what, const std::string& how);
    void take(std::uint16_t camera, const Device::Frame& frame);
    /// From where the lens is to where something in the middle is sharp. Between two subjects it is
    /// 0: such coarse pictures have most contrast there.
    double blur(std::uint16_t camera) const;

    App& app_;
    chip::Sight& complaints_;
    chip::Scene& scene_;
    std::array<Seen, test::cameras> seen_;
};

} // namespace camera::test
