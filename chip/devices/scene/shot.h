#pragma once
// The scene as one frame of one sensor shows it. Making a shot does the work for each surface, the
// first point of a row that for the row; go along rows, and a point costs some 400 instructions.
//
// Coordinates count the pixels that the sensor sends, from the first one's corner: that pixel's
// centre is (0.5, 0.5). The rows of a second exposure follow those of the first.

#include "chip/devices/scene/scene.h"
#include "chip/devices/sensor/frame.h"

#include <limits>

namespace chip {

class Shot {
  public:
    /// A point stands for a square of `footprint` pixels: finer detail is smoothed away.
    Shot(const Scene& scene, const SensorFrame& frame, float footprint = 1);

    /// A pixel as it is sent, with the pedestal.
    std::uint16_t raw(std::uint32_t x, std::uint32_t y);
    /// What a pixel of each colour would send if its centre were there; by Bayer.
    std::array<std::uint16_t, 4> quad(float x, float y);
    /// The same before it is clipped and rounded: 0 is black, 1 is full scale. It knows nothing of
    /// test patterns.
    Rgb level(float x, float y);
    /// The green light, in the units of level(), that a pixel sees through one half of the lens and
    /// would see through both, and by how much the latter grows to the next pixel: to the right
    /// for the kinds H0 and H1, and down for the others.
    struct HalfView {
        float half, whole, slope;
    };
    HalfView through_half(float x, float y, HalfPixel kind);
    /// How far the foremost surface there is; 0 where there is none.
    float metres(float x, float y) const;

    struct Point {
        float x, y;
    };
    static constexpr float infinity = std::numeric_limits<float>::infinity();
    /// Where a direction of the view lies in the frame, for things so far away.
    Point locate(float view_x, float view_y, float metres = infinity) const;

  private:
    /// A surface as this camera sees it.
    struct Layer {
        Area reach;     ///< with its blurred edge
        Point aside;    ///< from there to its place in the view
        float per_edge; ///< one over that edge's width
        Rgb reflectance;
        Rgb colour; ///< in a row's light
        float coarse, fine, lit, daylight_lux, metres;
        float half_shift; ///< by which half of the lens moves it, in the view
        Area area;        ///< for the picture that it shows, if any
        std::shared_ptr<const Photograph::Level> picture;

        Rgb paint(Point at) const {
            return picture->at((at.x - area.left) / (area.right - area.left),
                               (at.y - area.top) / (area.bottom - area.top));
        }
    };
    /// How the device has turned: takes a ray of the camera into the view.
    struct Turn {
        float rows[3][3];
    };
    /// Where the camera looks.
    struct Aim {
        Point lens = {}; ///< off the middle, in the array's pixels
        std::optional<Turn> turn;
    };
    struct Row {
        std::int64_t number = -1;
        Aim aim;
        /// What each kind of light adds to the level of a white surface.
        Rgb ambient, flash_at_a_metre, daylight_a_lux;
        std::array<Rgb, 2> dots_at_a_metre; ///< by group
        bool has_dots = false;
        std::vector<Layer> layers; ///< those that the row may meet
    };

    Point from_centre(float x, float y) const;
    /// When the row's exposure ends, in seconds.
    double row_end(std::int64_t row) const;
    const Exposure& row_exposure(std::int64_t row) const;
    /// While the row was exposed.
    Aim aim_at(std::int64_t row) const;
    float radius_squared(Point from_centre) const;
    /// Where an ideal lens in the middle would show the same.
    Point straightened(Point from_centre, const Aim& aim) const;
    Point in_view(Point from_centre, const Aim& aim) const;
    /// By how much a surface is seen aside.
    Point parallax(float metres) const;
    /// That a white surface gets from the projector where the camera sees it.
    Rgb dots(const Row& row, Point from_centre, float metres) const;
    void find_layers(Row& row) const;
    void expose(Row& row) const;
    const Row& row_at(float y);
    Rgb shading(Point on_array) const;
    /// The light of a row's surfaces, without the optics' shading. `place` tells for each where it
    /// is looked at, and `colour` what its colour is.
    static auto seen(const Row& row, auto place, auto colour);
    std::array<std::uint16_t, 4> pattern(float x, float y) const;

    const Scene& scene_;
    const SensorFrame frame_;
    const Optics& optics_;
    const float pitch_; ///< of the array's pixels, in the view
    const float per_corner_squared_;
    const float point_; ///< that a value stands for, in the view
    const DotPattern dot_pattern_;
    const float cosine_, sine_;
    const Rgb ambient_white_, daylight_white_;
    std::vector<Layer> layers_; ///< the foremost first
    /// Neighbouring places are read again and again: the latest rows are kept, by their number.
    std::array<Row, 16> rows_;
};

} // namespace chip
