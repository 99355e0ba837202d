#pragma once
// Builds what a host gives the ISP to work on: lists of operations and actions, and the parameter
// block of a warp. All of it is bytes, for any memory that the camera can reach.

#include "camera/wire/general_process.h"

#include <array>
#include <optional>
#include <span>
#include <vector>

namespace chip::general_process {

using Bytes = std::vector<std::byte>;
using KeyConfig = sCIspGeneralProcessGCPrimConf_VelmoResKey;

/// Finds bright and dark points in 5 x 5 tiles that leave a margin of 4 pixels. The threshold is in
/// the units of a 16-bit sample.
KeyConfig key_config(std::uint32_t width, std::uint32_t height, std::uint16_t threshold,
                     std::uint32_t most = 4096);

struct Operation {
    KeyConfig config;
    std::uint32_t id = CISP_GENERAL_PROCESS_OPERATION_LOCAL_ID;
};
Bytes operation_list(std::span<const Operation> operations);

struct Action {
    std::uint32_t operation; ///< a global one's identifier, or local()
    std::vector<sCIspActionBuffer> slots;
};
constexpr std::uint32_t local(std::uint32_t place) {
    return sCIspCmdChGeneralProcessAction::local | place;
}
Bytes action_list(std::span<const Action> actions);

/// An action's slots for a search whose result and points go into one buffer, from `offset` on,
/// which is a multiple of 64.
std::vector<sCIspActionBuffer> key_slots(sCIspActionBuffer input, std::uint32_t output,
                                         std::uint32_t offset, std::uint16_t most);
/// How much of that buffer they take.
constexpr std::uint32_t key_bytes(std::uint16_t most) { return 64 + (most + 15) / 16 * 64; }
struct KeyPoints {
    sCIspResKeyResult result;
    std::vector<sKeyPointWord> points;
};
/// From that offset on.
KeyPoints key_points_in(std::span<const std::byte> output);

/// Takes a point of the output to the input. Row by row.
using Matrix = std::array<float, 9>;
constexpr Matrix shift(float x, float y) { return {1, 0, x, 0, 1, y, 0, 0, 1}; }
/// The picture turns clockwise about that point.
Matrix turn(double degrees, double x, double y);

struct Warp {
    struct Rect {
        std::uint16_t x, y, width, height;
    };
    /// With one matrix for all of its slices, which counts from the rectangles' corners; without
    /// one the input is scaled to the output's size.
    Warp& add(Rect input, Rect output, std::optional<Matrix> matrix,
              std::uint16_t slice_height = 64);

    _sCBesWarpPicTileInfo info = {};
    std::vector<Matrix> matrices;
};

struct Parameters {
    std::optional<sCIspGeneralProcessParamSensor> sensor = {};
    std::optional<sCIspGeneralProcessParamImage> image = {};
    std::optional<Warp> warp = {};
    std::optional<sCIspGeneralProcessCompressParam> compression = {};
};
Bytes parameter_block(const Parameters& parameters);

} // namespace chip::general_process
