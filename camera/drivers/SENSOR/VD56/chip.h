#pragma once
// The two families of VD56 sensors, as rows: registers, modes, link clocks, and the lists that boot
// and load each silicon.

#include "camera/drivers/SENSOR/family/RegisterList.h"
#include "camera/drivers/SENSOR/family/chip.h"

namespace vd56 {

enum State : std::uint8_t { clocked = 4, standing_by = 7, streaming = 8, halted = 0xFF };
/// What the streaming register takes.
inline constexpr std::uint8_t stop = 1, start = 2, start_secure = 4, take_nonce = 0x10;

/// What both families have in the same place.
inline constexpr imx::Field identity{0x0000, 4}, rom_revision{0x0026}, system_up{0x00A7};
inline constexpr imx::Field nonce{0x0722, 4};
inline constexpr imx::Field link_clock{0x0304, 4}, charge_pump{0x030D, 2};
inline constexpr unsigned certificate_window = 0x0900;
/// PLACEHOLDER: the first registers of the clock's list; a command follows them.
inline constexpr std::uint16_t g0_clock[] = {0x0303, 0x0308, 0x030A, 0x0301, 0x0302};
inline constexpr std::uint16_t g2_clock[] = {0x0240, 0x0242, 0x0244, 0x0246, 0x0247, 0x0248};

struct Registers {
    imx::Field state, temperature, measure, nvm_ready, frame_count, command, stream;
    imx::Field drive;        ///< of the outputs, at a stream's start
    imx::Field line_length;  ///< pixel clocks
    imx::Field picture_rows; ///< 10: without the three that lead a secure picture
    unsigned patch_window, nvm;
};

struct Family {
    const char *name, *stamp;
    imx::Chip chip;
    imx::ModeTable modes;
    Registers registers;
    std::uint32_t margin; ///< lines by which a frame is longer than any exposure
    std::span<const std::uint16_t> linkClocks;  ///< multiples of 6 MHz, with 8 fraction bits
    std::span<const std::uint32_t> chargePumps; ///< Hz
    // The commands that follow a boot's lists; a host's last list has one of its own.
    std::uint8_t certificateWritten, patchWritten, finish, hostFinish;
};

/// How many entries a list has; 0: there is none.
struct BootLists {
    std::uint16_t certificate, patch, final;
};
struct Silicon {
    const char* stamp; ///< when its driver is there
    /// ROM revision 10 has lists of its own.
    BootLists early, later;
    std::uint16_t timing; ///< entries of a mode's list
    bool hasShortList, hasMisc, hasPreset;
    // The exchange of keys: how long the host's may take, whether there is one by default, and
    // whether the sensor's own takes time.
    std::uint8_t hostKeyTries;
    bool hasDefaultKey, waitsForOwnKey;
};

inline constexpr std::uint8_t early_rom = 0x0A;

// --- modes ---------------------------------------------------------------------------------------

/// The last mode has three rows more, which carry what protects its picture.
template <std::size_t count>
constexpr auto modes_of(std::uint32_t pixelClock, const imx::Timing (&timings)[count]) {
    constexpr imx::Shape shapes[] = {{1104, 1312, 0, 0}, {1104, 1312, 0, 0}, {1104, 1315, 0, 0}};
    auto modes = imx::make_modes({0x0D56, pixelClock, 64, 1, 0}, shapes, timings);
    modes[1].index = 0;
    return modes;
}
inline constexpr int secure_mode = 2, lead_rows = 3, lead_offset = 2;

inline constexpr auto VD56G0_Configs = modes_of(
    162'000'000, {{15372, 463, 1368, 1972}, {17932, 463, 1368, 1678}, {15372, 463, 1368, 1972}});
inline constexpr auto VD56G2_Configs = modes_of(
    168'000'000, {{15372, 535, 1228, 2280}, {17932, 535, 1228, 1953}, {15372, 535, 1228, 2280}});
inline constexpr imx::Readout rows[] = {{0, 1103, 0, 1311}, {0, 1103, 0, 1311}, {0, 1103, 0, 1314}};

// --- clocks --------------------------------------------------------------------------------------

inline constexpr std::uint16_t link_clocks[] = {0x847B, 0x82D0, 0x8136, 0x7FA8, 0x7E22,
                                                0x7CA8, 0x7B34, 0x79C8, 0x7868, 0x82F3,
                                                0x8453, 0x849B, 0x847B};
inline constexpr std::uint32_t charge_pumps[] = {54'000'000, 58'909'090, 54'000'000};
constexpr std::uint32_t link_hz(std::uint16_t clock) {
    return static_cast<std::uint32_t>(std::uint64_t{6'000'000} * clock / 256);
}

// --- shading -------------------------------------------------------------------------------------

inline constexpr float shading_9[] = {0.005f,   0.12875f, 0.2525f,  0.37625f, 0.5f,
                                      0.62375f, 0.7475f,  0.87125f, 0.995f};
inline constexpr float early_shading_9[] = {0.005f,  0.1288f, 0.2525f, 0.3763f, 0.5f,
                                            0.6238f, 0.7475f, 0.8713f, 0.995f};
inline constexpr float early_shading_11[] = {0.005f, 0.104f, 0.203f, 0.302f, 0.401f, 0.5f,
                                             0.599f, 0.698f, 0.797f, 0.896f, 0.995f};
inline constexpr imx::ShadingGrid shading = {9, 9, shading_9, shading_9},
                                  early_shading = {9, 11, early_shading_9, early_shading_11};

// --- the families --------------------------------------------------------------------------------

constexpr imx::Chip chip_of(imx::FrameRegisters registers, std::uint16_t line, std::uint32_t frame,
                            std::uint8_t patterns) {
    return {.id = 0x0D56,
            .address = 0x18,
            .busClock = 1'000'000,
            .interface = imx::Interface::mipi,
            .registers = registers,
            .lineLength = line,
            .frameLength = frame,
            .hdrRatio = 256,
            .testPatterns = patterns,
            .nvmSize = 1024,
            .shading = shading,
            .infoFlags = 0,
            .infoWords = {0xFFFF, 0x02CC},
            .basicModuleInfo = {false, true, true}};
}

// clang-format off
inline constexpr Family g0 = {
    .name = "VD56G0", .stamp = "VD56G0 Boot",
    .chip = chip_of({{0x0146, 2}, {0x015E, 2}, {0x014A}, {0x014B, 2}, {}, {}, {}, {}}, 1368, 1972, 8),
    .modes = IMX_MODE_TABLE(VD56G0_Configs, rows),
    .registers = {.state = {0x00AC}, .temperature = {0x00B0, 2}, .measure = {0x0101}, .nvm_ready = {0x00B2},
                  .frame_count = {0x00C1, 2}, .command = {0x0100}, .stream = {0x0102}, .drive = {0x0122},
                  .line_length = {0x0120, 2}, .picture_rows = {0x0131}, .patch_window = 0x0C00, .nvm = 0x0310},
    .margin = 200, .linkClocks = link_clocks, .chargePumps = charge_pumps,
    .certificateWritten = 4, .patchWritten = 8, .finish = 0x80, .hostFinish = 0x10};
inline constexpr Family g2 = {
    .name = "VD56G2", .stamp = "VD56G2 Boot",
    .chip = chip_of({{0x03C2, 2}, {0x03C0, 2}, {0x03C6}, {0x03C7, 2}, {}, {}, {}, {}}, 1228, 2280, 7),
    .modes = IMX_MODE_TABLE(VD56G2_Configs, rows),
    .registers = {.state = {0x0035}, .temperature = {0x005A, 2}, .measure = {0x0201}, .nvm_ready = {0x003B},
                  .frame_count = {0x0180, 2}, .command = {0x0200}, .stream = {0x0202}, .drive = {0x0302},
                  .line_length = {0x0300, 2}, .picture_rows = {0x0307}, .patch_window = 0x0F00, .nvm = 0x0400},
    .margin = 1397, .linkClocks = std::span(link_clocks).first<1>(),
    .chargePumps = std::span(charge_pumps).first<1>(),
    .certificateWritten = 2, .patchWritten = 4, .finish = 0x40, .hostFinish = 0x40};

//                      stamp                early                 later              timing short  misc   preset host default waits
inline constexpr Silicon
    b0 = {"VD56G0B0 Boot done", {407, 1667, 0},       {407, 1667, 0},       21, true,  true,  false,  10, true,  true},
    b2 = {"VD56G0B2 Boot done", {406, 1331, 1},       {395,  355, 1},       27, false, false, true,   10, true,  true},
    ba = {"VD56G0BA Boot done", {413,  115, 1},       {401,  115, 1},       28, false, false, true,  100, false, false},
    mi = {"VD56G2MI Boot done", {1011, 2691, 1},      {1011, 2691, 1},      40, false, false, false,   0, false, false};
// clang-format on

} // namespace vd56
