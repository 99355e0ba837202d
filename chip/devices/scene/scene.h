#pragma once
// What the cameras look at. It is plain data: change it at any time, and the frames that end from
// then on show it. `Shot` turns it into pixels.

#include "chip/devices/scene/dots.h"
#include "chip/devices/scene/optics.h"
#include "chip/devices/scene/photograph.h"
#include "chip/surroundings/geometry.h"

#include <array>
#include <functional>
#include <vector>

namespace chip {

/// A part of the view. Its units are tangents of the angle from straight ahead, x to the right and
/// y down, so a thing keeps its apparent size at any distance.
struct Area {
    float left = -100, top = -100, right = 100, bottom = 100;

    static constexpr Area around(float x, float y, float width, float height) {
        return {x - width / 2, y - height / 2, x + width / 2, y + height / 2};
    }
};

/// A flat, matt rectangle that faces the cameras.
struct Surface {
    Area area = {};
    Rgb colour = grey(0.18f); ///< its reflectance, in linear sRGB
    float metres = 2;
    /// The contrast of two textures of crossed waves, which leave the mean as it is.
    float coarse = 0, fine = 0;
    float lit = 1;          ///< its share of the scene's light: less in a shadow
    float daylight_lux = 0; ///< steady light of 6,500 K that it gets besides
    /// Fills the area, if there is one. `colour` is that of its white then.
    std::shared_ptr<const Photograph> photograph = nullptr;

    /// In the units of the view. On the wide camera that is 48 and 8 pixels.
    static constexpr float coarse_period = 0.0158f, fine_period = 0.00264f;
};

struct Light {
    double lux = 1000;
    double kelvin = 5000;
    double mains_hertz = 0; ///< the light swings at twice this rate; 0: it is steady
    double flicker = 0.5;   ///< by this share of its mean
};

/// The model of a flash tells what it has given. Its light falls with the square of the distance.
class Lamp {
  public:
    struct Dose {
        double lux_seconds = 0; ///< at one metre
        double kelvin = 5500;
        bool is_infrared = false; ///< a camera with a colour filter doesn't see it
    };
    virtual ~Lamp() = default;
    /// Between these ticks, which lie at most one frame back.
    virtual Dose dose(std::uint64_t from, std::uint64_t until) const = 0;
};

using Surfaces = std::vector<Surface>;

/// Things to look at. Later surfaces cover earlier ones, so `wall() + colour_chart()` hangs the
/// chart on the wall.
namespace subjects {

/// Fills the view, with 18 % and no texture.
Surfaces grey_card(float metres = 1);
/// Fills the view, with both textures.
Surfaces wall(float metres = 3);
/// The usual 24 patches, in rows of six on a black board. It fits the tele camera's view.
Surfaces colour_chart(float metres = 1);
Area chart_patch(unsigned number);
Rgb chart_colour(unsigned number);
/// A card with both textures, to focus on.
Surfaces textured_card(Area area, float metres);
/// Fills the view with grey rectangles of all sizes, which look nowhere alike.
Surfaces posters(float metres = 1);
/// A bright square with a mouth and two dark eyes, which are lines when closed.
Surfaces face_card(float x, float y, float size, float metres = 0.5f, bool eyes_open = true);
/// On white paper.
Surfaces photograph(std::shared_ptr<const Photograph> picture, Area area, float metres = 1);
/// A wall, a floor, furniture in shadow, and a window with a grey wedge of eight steps in it.
Surfaces room();
Area wedge_step(unsigned number);

} // namespace subjects

inline Surfaces operator+(Surfaces behind, const Surfaces& before) {
    behind.insert(behind.end(), before.begin(), before.end());
    return behind;
}

struct Scene {
    Light light;
    Surfaces surfaces = subjects::wall() + subjects::colour_chart();
    std::vector<const Lamp*> lamps;
    Dots dots;

    /// Where the device points, in the units of the view, and by how many radians it is turned
    /// clockwise.
    float pan = 0, tilt = 0, roll = 0;
    /// How a device that moves has turned since it looked there, at any time: each row shows that
    /// of its own exposure. The cameras look along the device's -z; the picture's right is its -y,
    /// and down is its -x. Null: it rests.
    std::function<Rotation(double seconds)> turn;

    /// By camera: wide, tele, front, infrared. All four look the same way.
    std::array<Optics, 4> optics = {
        Optics{},
        Optics{.field = 0.348f,
               .aperture = 0.0025f,
               .sensitivity = 1 / 2.8286f,
               .tint = {1.04f, 1, 0.97f},
               .vignetting = {0.5f, 0.4f, 0.35f}},
        Optics{.field = 0.75f, .aperture = 0.0013f},
        Optics{.field = 0.75f, .aperture = 0.0013f, .is_monochrome = true},
    };
};

} // namespace chip
