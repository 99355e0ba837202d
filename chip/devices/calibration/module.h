#pragma once
// All that a factory knows of one camera module. A layout stores only some of it.

#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/optics_calibration.h"

#include <array>
#include <optional>
#include <vector>

namespace chip::calibration {

struct Identity {
    unsigned project = 0, version = 0, plant = 0, build = 0, config = 0;
    // The variants of its parts. Some layouts have only three bits for one.
    unsigned ir_filter = 0, substrate = 0, sensor = 0, actuator = 0, lens = 0, driver = 0;
    unsigned stabiliser_sensor = 0, focus_sensor = 0, flex = 0, stiffener = 0;
    std::array<std::uint32_t, 3> serial = {}; ///< of four, three and four bytes
    std::uint8_t posture = 0;                 ///< in which it was calibrated with its partner
};

/// Red and blue over green, in units of 1/16384.
struct Ratios {
    std::uint16_t red = 0, blue = 0;
    bool operator==(const Ratios&) const = default;
};

/// What the module makes of grey under illuminant A and in daylight.
struct Colours {
    Ratios a, d50;
    bool operator==(const Colours&) const = default;
};

/// Under one lamp, against the partner camera.
struct ColourMatch {
    Ratios ratios;
    float exposure = 0;
};

/// The actuator's codes, as the firmware is to use them.
struct FocusLimits {
    std::array<std::uint16_t, 2> ends = {}; ///< infinity, then the nearest distance
    std::array<std::uint16_t, 3> peaks = {};
    float resonance_hertz[2] = {}, resonance_quality[2] = {}; ///< as each stabiliser axis sees it
    float sag = 0;                                            ///< µm
};

struct Shading {
    std::uint8_t columns = 15, rows = 11;
    /// Four planes (red, both greens, blue), row after row: 255 is the centre's light.
    std::vector<std::uint8_t> grid = std::vector<std::uint8_t>(4 * 15 * 11, 255);
};

struct Stabiliser {
    /// A coil or a Hall sensor. A gain is counts a µm, an angle degrees from the X axis.
    struct Element {
        float gain = 0, angle = 0;
    };
    /// The same from a finer measurement, with terms of first and second order by the position.
    struct FineElement : Element {
        float across[2] = {}, along[2] = {};
    };
    /// The damping gel along one axis.
    struct Gel {
        float tau[2] = {}, rho[2] = {}, hertz = 0, quality = 0;
    };
    /// At the stops +X, -X, +Y and -Y, for each of two sensors or coils.
    using AtStops = std::int16_t[4][2];

    std::uint16_t bias = 0;
    std::uint8_t trim[2] = {}, spin_mode = 0;
    float fudge_factor = 1;
    Element coil[2], hall[2];
    float centre[2] = {};            ///< by sensor
    float ratio[2][2] = {};          ///< by sensor and coil
    float focus_coupling[2][2] = {}; ///< by sensor: negative, positive
    float resonance_hertz[2] = {}, resonance_quality[2] = {};
    AtStops at_stops = {}, contact_drives = {}, at_contacts = {};

    bool is_fine = false;
    FineElement fine_coil[2], fine_hall[2];
    Gel gel[2];
    float gel_temperature = 0;

    // What a later station has corrected.
    std::optional<float> later_fudge_factor;
    std::optional<std::array<float, 2>> later_centre;
};

/// How the cameras stand to each other, from header revision 2 on.
struct Poses {
    std::uint8_t model = 3; ///< of the coordinates
    double pose[2][6] = {}; ///< tele to wide, wide to super-wide: translation, then degrees
    double focal_drift = 0, corrected_focal_length = 0, corrected_temperature = 0;
    double reference_temperature = 0;
    std::array<std::uint32_t, 3> serial = {}; ///< of the module that it was measured on
};

struct LoneDefects {
    std::uint8_t count = 0;
    std::array<std::uint8_t, 19> packed = {};
};

/// By kind of focus pixel, H0 to V1, on the points that the factory measures, row after row.
struct FocusPixelTables {
    enum Pairs { none, across, both_ways } pairs = none;
    enum Kind { h0, h1, v0, v1 };
    enum Side { above, left, right, below };
    /// 1,024 leaves a pixel as it is. There are 16 x 6 points, or 6 x 16 for the pairs down.
    std::array<std::array<std::uint16_t, 96>, 4> gains = {};
    /// By the neighbour from which light comes, too. There are 8 x 6 points, and
    /// 4 x 3 or 3 x 4 where pairs lie both ways.
    std::array<std::array<std::array<std::int8_t, 48>, 4>, 4> crosstalk = {};
};

struct Module {
    Identity identity;
    Colours colours;
    std::optional<Colours> colour_override;
    std::optional<std::array<std::uint16_t, 2>> focus_override; ///< only in the first generation
    ColourMatch match_d50, match_second;
    FocusLimits focus;
    Shading shading;
    sApsCalData focus_sensor = {};
    Stabiliser stabiliser;

    alignas(double) sDistortionC3 distortion = {};
    alignas(double) sDistortionH2V1 later_distortion = {};
    alignas(double) sExtSinglePair extrinsic = {};
    Poses poses;

    std::array<float, 14> focus_pixel_correction = {};
    FocusPixelTables focus_pixels;
    LoneDefects defects_d50, defects_dark;
};

/// The revision of an image's header and of each of its blocks. 0 leaves a block out.
struct Revisions {
    unsigned header = 1, dual_header = 3;
    unsigned build = 0, group_build = 0;
    unsigned colour = 0, colour_override = 0, colour_match = 0, shading = 0;
    unsigned focus_sensor = 0, stabiliser = 0, later_stabiliser = 0;
    unsigned distortion = 0, extrinsic = 0;
    unsigned focus_pixel_correction = 0, defects = 0;
};

} // namespace chip::calibration
