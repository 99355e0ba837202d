#include "camera/system/boards.h"

#include "camera/system/probe_lists.h"
#include "pellum/link/CEnvironment.h"

#include <algorithm>
#include <string_view>

namespace camera {

namespace {

// --- how cameras are written down -------------------------------------------------------------

/// A row of a board's table; most cameras need no more than its first line.
struct Camera : sVirtualChannel {
    constexpr Camera(std::uint32_t number, std::array<std::int32_t, I2C_DEVICE_TOT> buses,
                     std::int32_t sif, std::int32_t mipi, const sSensorProbe* sensors)
        : sVirtualChannel{
              .vc = number,
              .connectivities = {.i2c = buses, .sif = sif, .mipi = mipi, .sensors = sensors}} {}

    /// Over the low-power link with this number, which has its own front end, decoder and side
    /// band.
    constexpr Camera linked(std::int32_t link, std::initializer_list<std::int32_t> phys,
                            std::int32_t auxiliary, std::uint64_t rate) {
        sConnectivities& it = connectivities;
        it.link = it.frontEnd = it.decoder = it.sideBand = it.SDPOut[0] = link;
        std::ranges::copy(phys, it.phys.begin());
        it.auxiliaryPhy = auxiliary;
        it.linkRate = rate;
        it.equaliser = {1, 12, 15, 7};
        return with_level();
    }
    /// Some drivers of the first camera go by the level of the second, fitted or not.
    constexpr Camera with_level() {
        connectivities.outputLevel = 350;
        return *this;
    }
    /// The first boards' receiver has six PHYs, and their tables as many places.
    constexpr Camera with_six_phys() {
        connectivities.phys[6] = connectivities.phys[7] = 0;
        return *this;
    }
    constexpr Camera named(std::string_view name, std::uint32_t rails) {
        std::ranges::copy(name, connectivities.name);
        connectivities.powerRail = POWER_RAIL_KEY + rails;
        return *this;
    }
};

constexpr std::uint64_t fast = 7'900'000'000, slow = 5'400'000'000;

// --- cameras: number, buses (sensor, focus, strobe A, strobe B), interface, receiver, sensors ---

// clang-format off
constexpr sVirtualChannel cameras_80[] = {
    Camera(0, { 4,  4,  4,  4}, 0,  0, sensorArrayV7xWide).linked(0, {0, 1}, 2, fast).named("BackWide", 0),
    Camera(1, { 6,  6,  4,  4}, 1, -1, sensorArray).linked(1, {4, 5}, 3, fast).named("BackTele", 1),
    Camera(2, { 2, -1, -1, -1}, 2,  1, sensorArrayV7xFront).named("FrontRGB", 2),
    Camera(3, { 1,  1,  3,  3}, 3,  0, sensorArrayQ3x_CH3).named("FrontIR", 3),
    Camera(4, { 0, -1,  4,  4}, 1, -1, sensorArrayV7xSWide).linked(3, {7}, 3, fast).named("BackSWide", 1),
    Camera(5, { 5,  5, -1, -1}, 2, -1, sensorArrayQ8xQuiven).linked(2, {6}, 3, slow).named("BackQuiven", 2),
};
constexpr sVirtualChannel cameras_160[] = {
    Camera(0, { 0,  0,  0,  0}, 0,  0, sensorArray).linked(0, {0, 1}, 2, slow).with_six_phys(),
    Camera(1, {-1, -1, -1, -1}, 1,  0, sensorArray).linked(1, {4, 5, 3}, 2, slow).with_six_phys(),
    Camera(2, { 2, -1, -1, -1}, 2,  1, sensorArrayQ3x_CH2).with_six_phys(),
    Camera(3, { 2, -1,  2,  2}, 3,  0, sensorArrayQ3x_CH3).with_six_phys(),
};
constexpr sVirtualChannel cameras_161[] = {
    cameras_160[0],
    Camera(1, { 1,  1,  0,  0}, 1,  0, sensorArray).linked(1, {4, 5}, 3, slow).with_six_phys(),
    cameras_160[2],
    cameras_160[3],
};
constexpr sVirtualChannel cameras_162[] = {
    Camera(0, { 0,  0,  0,  0}, 0,  0, sensorArray).linked(0, {0, 1}, 2, slow).with_six_phys(),
    Camera(1, { 1,  1,  0,  0}, 1,  0, sensorArray).linked(1, {4, 5}, 3, slow).with_six_phys(),
    Camera(2, { 2, -1, -1, -1}, 2,  1, sensorArrayQ3x_CH2).with_six_phys(),
    Camera(3, { 3, -1,  3,  3}, 3,  0, sensorArrayQ3x_CH3).with_six_phys(),
};
constexpr sVirtualChannel cameras_167[] = {
    Camera(0, { 0,  0,  0,  0}, 0,  0, sensorArray).linked(0, {0, 1}, 2, slow),
    Camera(1, {-1, -1, -1, -1}, 1,  0, sensorArray).with_level(),
    Camera(2, { 2, -1, -1, -1}, 2,  1, sensorArrayQ5x_CH2),
    Camera(3, { 3, -1,  3,  3}, 3,  0, sensorArrayQ3x_CH3),
};
constexpr sVirtualChannel cameras_180[] = {
    Camera(0, { 0,  0, -1, -1}, 0,  0, sensorArrayV6x_RCAM),
    Camera(1, {-1, -1, -1, -1}, 1,  0, sensorArray),
    Camera(2, { 2, -1, -1, -1}, 2,  1, sensorArrayV6x_FCAM),
    Camera(3, {-1, -1, -1, -1}, 3,  0, sensorArray),
};
constexpr sVirtualChannel cameras_194[] = {
    Camera(0, { 0,  0,  0,  0}, 0,  0, sensorArray).linked(0, {0, 1, 6}, 2, fast),
    Camera(1, { 1,  1,  0,  0}, 1,  0, sensorArray).linked(1, {4, 5, 7}, 3, fast),
    Camera(2, { 2, -1, -1, -1}, 2,  1, sensorArrayQ5x_CH2),
    Camera(3, { 3, -1,  3,  3}, 3,  0, sensorArrayQ3x_CH3),
};
constexpr sVirtualChannel cameras_196[] = {
    Camera(0, { 0,  0,  0,  0}, 0,  0, sensorArray).linked(0, {0, 1}, 2, fast),
    Camera(1, {-1, -1, -1, -1}, 1,  0, sensorArray).with_level(),
    Camera(2, { 2, -1, -1, -1}, 2,  1, sensorArrayQ5x_CH2),
    Camera(3, { 3, -1,  3,  3}, 3,  0, sensorArrayQ3x_CH3),
};
constexpr sVirtualChannel default_cameras[] = {
    Camera(0, { 0,  0,  0,  0}, 0,  0, sensorArray),
    Camera(1, { 1,  1,  1,  1}, 1,  0, sensorArray),
    Camera(2, { 2,  2,  2,  2}, 2,  1, sensorArray),
    Camera(3, { 3,  3,  3,  3}, 3,  0, sensorArray),
};
// clang-format on

constexpr sMultiChannel pair(std::int32_t a, std::int32_t b) {
    return {.totSubChannels = 2, .subChannels = {a, b, -1}};
}
constexpr sMultiChannel rear_pair[] = {pair(0, 1)};
constexpr sMultiChannel both_pairs[] = {pair(0, 1), pair(2, 3)};

// --- buses and lines ----------------------------------------------------------------------------

constexpr sSMBSetupRegs s1 = {1'000'000, 0x333323A9, 0x51040020, 0x51006020};
constexpr sSMBSetupRegs s2 = {400'000, 0x444433A9, 0x46240020, 0x46336020};
constexpr sSMBSetupRegs s3 = {400'000, 0x433343A9, 0x46240020, 0x46336020};
constexpr Board::ByChannel<sSMBSetupRegs> all_fast = {s1, s1, s1, s1};
constexpr Board::ByChannel<sSMBSetupRegs> default_buses = {s1, s1, s2, s3};

using Lines = Board::ByChannel<std::uint32_t>;
constexpr Lines resets_80 = {0x400C, 0x4000, 0x4000, 0x4004};
constexpr Lines resets_160 = {0x244, 0x224, 0x248, 0x204};
constexpr Lines resets_180 = {0x4004, 0x4000, 0x4000, 0x4000};
constexpr Lines resets_194 = {0x4000, 0x4004, 0x4014, 0x4018};
constexpr Lines resets_196 = {0x4000, 0x4014, 0x4014, 0x4018};
constexpr Lines default_resets = {0x204, 0x224, 0x244, 0x264};
constexpr Lines clocks_80 = {0x200, 0x260, 0x220, 0x240};
constexpr Lines clocks_180 = {0x200, 0x220, 0x220, 0x240};
constexpr Lines clocks_194 = {0x200, 0x220, 0x240, 0x260};
constexpr Lines default_clocks = {0x214, 0x234, 0x254, 0x254};

// --- the boards ---------------------------------------------------------------------------------

using enum Board::Gpios;
using enum Board::FrontStrobe;
constexpr bool input_5 = true, spmi = true;
constexpr std::uint32_t bus_1 = 1 << 1;

// clang-format off
constexpr Board boards[] = {
    { 80,  83, cameras_80,  rear_pair,  all_fast,         resets_80,  clocks_80,      display, 500, none, input_5, spmi},
    {160, 160, cameras_160, rear_pair,  default_buses,    resets_160, default_clocks, bosk,    400, isp_only, false, false, bus_1},
    {161, 161, cameras_161, rear_pair,  default_buses,    resets_160, default_clocks, bosk,    400},
    {162, 162, cameras_162, both_pairs, all_fast,         resets_160, default_clocks, display, 500},
    {164, 164, cameras_162, rear_pair,  all_fast,         resets_160, default_clocks, display, 500},
    {167, 170, cameras_167, rear_pair,  all_fast,         resets_80,  clocks_80,      display, 500, isp_only, input_5},
    {180, 183, cameras_180, rear_pair,  {s2, s1, s2, s2}, resets_180, clocks_180,     display, 400, isp_only, input_5},
    {194, 195, cameras_194, both_pairs, all_fast,         resets_194, clocks_194,     display, 500, q5x},
    {196, 196, cameras_196, both_pairs, all_fast,         resets_196, clocks_194,     bosk,    500},
    {  0, ~0u, default_cameras, rear_pair, default_buses, default_resets, default_clocks, unknown, 400},
};
// clang-format on

/// Whoever asks for a camera takes its number as its place.
constexpr bool is_in_order(const Board& board) {
    std::uint32_t place = 0;
    return std::ranges::all_of(board.cameras, [&](auto& camera) { return camera.vc == place++; });
}
static_assert(std::ranges::all_of(boards, is_in_order));

} // namespace

const Board& board_of(std::uint32_t id) {
    return *std::ranges::find_if(
        boards, [id](const Board& board) { return id >= board.first_id && id <= board.last_id; });
}

const Board& this_board() { return board_of(CEnvironment::instance->PlatformIdGet()); }

} // namespace camera
