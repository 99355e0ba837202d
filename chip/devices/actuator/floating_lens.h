#pragma once
// The lens of such a module in motion. The scene is seen through it.

#include "chip/device.h"
#include "chip/devices/actuator/lens_module.h"
#include "chip/devices/actuator/thin_lens.h"

#include <optional>

namespace chip {

class FloatingLens : public ThinLens {
  public:
    /// While a chip's loop holds the lens, that decides how it swings, and not its own spring.
    struct Drive {
        CoilCurrents currents = {};
        const Spring *focus_loop = nullptr, *sideways_loop = nullptr;
    };

    FloatingLens(Clock& clock, const LensModule& module);

    const LensModule& module() const { return module_; }
    const CoilCurrents& currents() const { return currents_; }
    const Vector3& gravity() const { return gravity_; }
    /// Where these currents would let the lens come to rest.
    Vector3 rest(const CoilCurrents& currents) const;

    void set_module(const LensModule& module);
    void set_gravity(const Vector3& gravity) { gravity_ = gravity; }
    /// Also after a change of module or gravity.
    void drive(const Drive& drive);

    /// A fixture holds the lens there, whatever the coils do, or lets it go again.
    void hold(const Vector3& place);
    void let_go() { is_held_ = false; }

    Vector3 place(std::uint64_t time) const;
    Vector3 place() const { return place(clock_.now()); }

    double height(std::uint64_t time) const override {
        return tracks_[2].place(time) - module_.infinity;
    }
    double focal_millimetres() const override { return module_.focal_millimetres; }
    Shift shift(std::uint64_t time) const override;

  private:
    /// What draws the lens along an axis; the last one is still in force.
    struct Draw {
        double target;
        const Spring* loop;
        double hertz;
        bool operator==(const Draw&) const = default;
    };

    Clock& clock_;
    LensModule module_;
    CoilCurrents currents_;
    Vector3 gravity_ = z_axis;
    bool is_held_ = false;
    std::array<Suspension, 3> suspensions_;
    std::array<LensTrack, 3> tracks_; ///< along x, y and z
    std::array<std::optional<Draw>, 3> draws_;
};

} // namespace chip
