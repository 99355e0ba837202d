/*
 * Holds one table of how boards are wired and finds a board's row by its identifier. A row covers
 * an inclusive range of identifiers and lists four cameras by position, with an empty CameraWiring
 * where the board has none. Small constexpr builders fill in either a CSI receiver or link lanes,
 * so a reader can tell the two kinds apart by which of them is still none. Rows without a power
 * chip name no outputs, but their cameras still have a clock and a reset.
 */
#include "chip/devices/camera/wiring.h"

#include "camera/drivers/POWER/Pirol/pirol_registers.h"

#include <algorithm>

namespace chip {

namespace {

using namespace pirol_registers;
using Outputs = decltype(Needs::outputs);

// The lanes and the auxiliary lane stay none.
constexpr CameraWiring over_csi(int bus, Needs needs, int receiver) {
    return {.bus = bus, .needs = needs, .csi_receiver = receiver};
}
// The receiver stays none, which is what marks a camera on the low-power link.
constexpr CameraWiring over_link(int bus, Needs needs, std::initializer_list<int> lanes,
                                 int auxiliary) {
    CameraWiring camera{.bus = bus, .needs = needs, .auxiliary_lane = auxiliary};
    // Fills from the front and leaves the rest none: {0, 1} becomes {0, 1, -1, -1}. Nothing checks
    // the length, so at most four lanes may be given.
    std::ranges::copy(lanes, camera.lanes.begin());
    return camera;
}

// The power chip's outputs on the boards that use it in the plain way.
constexpr Outputs plain_wide = {lens_supply, ldo_9, ldo_18, ldo_20, wide_switch};
// The lens supply is in the wide camera's list as well as here, so both rear cameras depend on the
// same output.
constexpr Outputs plain_tele = {lens_supply, ldo_10, ldo_17, ldo_22, tele_switch};
// Shorter lists leave zeros at the end, and a zero means no output.
constexpr Outputs plain_front = {ldo_4, ldo_15, front_switch};
// Shares ldo_10 and ldo_17 with the tele camera. On a board that has both cameras, those outputs
// serve the two of them.
constexpr Outputs plain_infrared = {ldo_10, ldo_17, infrared_switch};

/// On the later boards a strap decides where the wide camera's 3.3 V come from.
constexpr Needs later_wide = {{lens_supply, ldo_9, ldo_10}, {wide_switch, ldo_20}, 0x200, 0x4000};
// Unlike the wide camera's, these needs have no alternatives, so the second list is empty. The
// last two values are the clock and the reset, in the order of the table's heading.
constexpr Needs later_tele = {{lens_supply, ldo_17, ldo_18, ldo_22}, {}, 0x220, 0x4004};

// The actuators hang on the same lens supply that the rear cameras list among their own outputs.
constexpr Needs actuators = {{lens_supply}}, flash_switch = {{flash_enable}};
/// A strap decides where its 3.3 V come from.
constexpr Needs projector_switch = {{projector_enable}, {ldo_21, ldo_20}};

// clang-format off
//            bus  outputs                    either  clock  reset
constexpr BoardWiring board_wirings[] = {
    {80, 83, true, {
        over_link(4, {plain_wide,                  {}, 0x200, 0x400c}, {0, 1}, 2),
        over_link(6, {plain_tele,                  {}, 0x260, 0x4000}, {4, 5}, 3),
        over_csi( 2, {plain_front,                 {}, 0x220, 0x4000}, 1),
        over_csi( 1, {plain_infrared,              {}, 0x220, 0x4004}, 0)},
        actuators, flash_switch, projector_switch},
    {160, 160, true, {
        over_link(0, {plain_wide,                  {}, 0x214, 0x244}, {0, 1}, 2),
        CameraWiring{},
        over_csi( 2, {plain_front,                 {}, 0x254, 0x248}, 1),
        over_csi( 2, {plain_infrared,              {}, 0x254, 0x204}, 0)},
        actuators, flash_switch, projector_switch},
    {161, 161, true, {
        over_link(0, {plain_wide,                  {}, 0x214, 0x244}, {0, 1}, 2),
        over_link(1, {plain_tele,                  {}, 0x234, 0x224}, {4, 5}, 3),
        over_csi( 2, {plain_front,                 {}, 0x254, 0x248}, 1),
        over_csi( 2, {plain_infrared,              {}, 0x254, 0x204}, 0)},
        actuators, flash_switch, projector_switch},
    {162, 162, true, {
        over_link(0, {plain_wide,                  {}, 0x214, 0x244}, {0, 1}, 2),
        over_link(1, {plain_tele,                  {}, 0x234, 0x224}, {4, 5}, 3),
        over_csi( 2, {plain_front,                 {}, 0x254, 0x248}, 1),
        over_csi( 3, {plain_infrared,              {}, 0x254, 0x204}, 0)},
        actuators, flash_switch, projector_switch},
    {167, 170, false, {
        over_link(0, {{},                          {}, 0x200, 0x400c}, {0, 1}, 2),
        CameraWiring{},
        over_csi( 2, {{},                          {}, 0x220, 0x4000}, 1),
        over_csi( 3, {{},                          {}, 0x240, 0x4004}, 0)}},
    {180, 183, false, {
        over_csi( 0, {{},                          {}, 0x200, 0x4004}, 0),
        CameraWiring{},
        over_csi( 2, {{},                          {}, 0x220, 0x4000}, 1),
        CameraWiring{}}},
    {194, 195, true, {
        over_link(0, later_wide,                                       {0, 1, 6}, 2),
        over_link(1, later_tele,                                       {4, 5, 7}, 3),
        over_csi( 2, {{ldo_4, ldo_15},           {}, 0x240, 0x4014}, 1),
        over_csi( 3, {{ldo_19, tele_switch},     {}, 0x240, 0x4018}, 0)},
        actuators, flash_switch, projector_switch},
    {196, 196, true, {
        over_link(0, later_wide,                                       {0, 1}, 2),
        CameraWiring{},
        over_csi( 2, {{ldo_4, ldo_15},           {}, 0x220, 0x4014}, 1),
        over_csi( 3, {{ldo_18, ldo_19},          {}, 0x240, 0x4018}, 0)},
        actuators, flash_switch, projector_switch},
    {0, ~0u, true, {
        over_csi( 0, {plain_wide,                  {}, 0x214, 0x204}, 0),
        over_csi( 1, {plain_tele,                  {}, 0x234, 0x224}, 0),
        over_csi( 2, {plain_front,                 {}, 0x254, 0x244}, 1),
        over_csi( 3, {plain_infrared,              {}, 0x254, 0x264}, 0)},
        actuators, flash_switch, projector_switch},
};
// clang-format on

} // namespace

// The first row that fits wins, and the last one covers every identifier, so the search always
// finds something and its result can be dereferenced. A new row must therefore stand before the
// last. Board 182 gets the row for 180 to 183, while 163 fits none of the narrower rows and gets
// the default.
const BoardWiring& wiring_of(std::uint32_t board_id) {
    // Widening the row of 162 to reach 164 would also take in 163, which is to get the default
    // board.
    const std::uint32_t id = board_id == 164 ? 162 : board_id; // wired alike
    return *std::ranges::find_if(board_wirings, [id](const BoardWiring& board) {
        return id >= board.first_id && id <= board.last_id;
    });
}

} // namespace chip
