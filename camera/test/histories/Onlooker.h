#pragma once
// Looks at a device as the one who holds it would: at its pictures and its lights.

#include "camera/test/histories/Witness.h"

namespace camera::test {

class Onlooker {
  public:
    Onlooker(Device& device, Sight& sight);
    ~Onlooker();

    /// The cameras that stream, in a light that has just changed and before a subject that has just
    /// moved: their frames, a photograph each, their lenses, and all that shines.
    void look(const std::string& when);
    /// A photograph with flash, in the dark.
    void look_at_flash(const std::string& when, std::uint16_t channel);
    /// What shines, for a while in which nobody wants light.
    void look_for_light(const std::string& when);

  private:
    static constexpr unsigned window = 250; // milliseconds

    struct Seen {
        unsigned frames = 0, photographs = 0;
        std::array<double, 3> colour = {}, photograph = {}; ///< of the last ones
        double exposure = 0;                                ///< the longest, as a logarithm
    };
    void take(std::uint16_t channel, const Device::Frame& frame);
    /// One of each camera; the pair's belong together.
    void take_photographs();
    void note_camera(const std::string& name, std::uint16_t channel);
    double lens_of(std::uint16_t channel) const; ///< in dioptres
    /// What shines while `window` passes.
    void note_light(const std::string& when);

    Device& device_;
    Sight& sight_;
    std::array<Seen, cameras> seen_ = {};
    std::array<double, cameras> nearest_ = {}; ///< dioptres, where the lens has been in its search
    unsigned looks_ = 0;
};

} // namespace camera::test
