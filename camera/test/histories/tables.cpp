// Settings whose records only mean something as a whole: regions, grids, profiles.

#include "camera/test/histories/acts.h"

namespace camera::test {

namespace {

struct Table {
    eCIspCmdID id;
    Send send;
};

// The id and the filler are template arguments, so the lambda captures nothing and can stand in a
// constexpr table. The record starts out initialised, so a filler names just the fields that
// matter to it.
template <eCIspCmdID id, auto fill>
constexpr Table table{id, [](Device& it, std::uint16_t channel, unsigned value) {
                          wire::RecordOf<id> record = {};
                          fill(record, value);
                          it.camera.ask<id>(channel, record);
                      }};

constexpr auto region = [](auto& it, unsigned value) { it.value = somewhere(value); };

/// The same grid for each colour, over the whole of the largest picture.
constexpr auto shading = [](sCIspCmdVemraChLSCConfigure& it, unsigned value) {
    // Three nodes have two steps between them: 2 * 1008 by 2 * 756 is 2016 by 1512, half the
    // picture each way. A row of three 16-bit gains takes 2 * nodes, or 6 bytes.
    constexpr std::uint16_t nodes = 3;
    // Zero gives the unit gain itself, 1 gives 64 more. The cast keeps the low 16 bits.
    const auto gain = static_cast<std::uint16_t>(LSC_UNIT_GAIN + 64 * value);
    it.lsCalibWidth = 4032, it.lsCalibHeight = 3024;
    for (sLSCChannel* const grid : {&it.channelGR, &it.channelR, &it.channelB, &it.channelGB})
        *grid = {gain, 1008, 756, 0, 2 * nodes, 0, 0, nodes, nodes};
    std::fill_n(it.gains, nodes * nodes, gain);
};

/// One lamp, whose light needs more red.
constexpr auto lamps = [](sCIspCmdChAls2ProfileSet& it, unsigned value) {
    it.brightLevel = it.brightLevelHold = ~0u;
    it.dimGain = 65535;
    it.profileCount = it.plainCount = 1;
    it.gridWidth = it.gridHeight = 2;
    // The first entries stay zero, so the two by two grid reaches from 0, 0 to 4032, 3024.
    it.gridX[1] = 4032, it.gridY[1] = 3024;
    for (sALSDecomp& colour : it.colours)
        colour.means[0] = 32768;
    // Comes after the loop, which would overwrite it. With a value of 1 the first colour has 32832
    // and the others 32768.
    it.colours[0].means[0] += static_cast<std::uint16_t>(64 * value);
};

/// The host loads what the factory has measured. Then somebody has measured the projector's place
/// anew.
void calibrate_depth(Device& it, std::uint16_t channel, unsigned value) {
    // On another channel, or when the references don't load, nothing is sent.
    if (channel != infrared || !it.depth.load_references({chip::calibration::sparse_references}))
        return;
    // Reads the calibration that holds now, so that the record sent back differs from it in one
    // number.
    const auto now = it.camera.ask<CISP_CMD_CH_PDE_CALDATA_GET>(channel);
    if (!now || now->valid == 0) return;
    sCIspCmdChTarsaCalibration module;
    std::memcpy(static_cast<void*>(&module), now->calibration, sizeof(module));
    // A value of 3 adds 0.03.
    module.projectorT[0] += 0.01f * static_cast<float>(value);
    sCIspCmdChPDECalDataSet record;
    std::memcpy(record.calibration, &module, sizeof(module));
    it.camera.ask<CISP_CMD_CH_PDE_CALDATA_SET>(channel, record);
}

constexpr Table tables[] = {
    table<CISP_CMD_CH_CAMERA_CONTROL_ROI_SET, region>,
    table<CISP_CMD_CH_FACE_DETECTION_WINDOW_PARAM_SET, region>,
    table<CISP_CMD_VEMRA_CH_ROW_COL_SUM_WINDOW_PARAM_SET, region>,
    table<CISP_CMD_VEMRA_CH_TILE_REGION_SET,
          [](auto& it, unsigned value) {
              it.value = {std::uint16_t(1 + value % 16), std::uint16_t(1 + value / 4),
                          somewhere(value)};
          }>,
    table<CISP_CMD_CH_AUXSCL_PYR_CONFIG_SET,
          [](auto& it, unsigned value) {
              // The lowest bit enables, the next adds chroma, and two more choose one to four
              // levels: 5 is enabled, without chroma, with two levels.
              it.enable = value % 2, it.withChroma = value / 2 % 2;
              it.numberOfLevels = std::uint8_t(1 + value / 4 % 4);
          }>,
    table<CISP_CMD_CH_VISION_RAWRESIZE_OUTPUT_SET,
          [](auto& it, unsigned value) {
              // Neighbouring values share a width and differ in format: 4 is RAW8 and 5 is RAW10,
              // both 80 wide.
              it.format = value % 2 ? DMA_PIXEL_FORMAT_RAW10 : DMA_PIXEL_FORMAT_RAW8;
              it.width = std::uint16_t(64 + 8 * (value / 2)), it.height = 64, it.stride = 640;
          }>,
    table<CISP_CMD_CH_COLOR_CAL_IDEAL_SET,
          [](auto& it, unsigned value) {
              const auto more = std::uint16_t(0x4000 + 64 * value);
              it.ratios = {more, 0x4000, more, 0x4000};
          }>,
    table<CISP_CMD_CH_TONE_CURVE_CUSTOM_BRACKETING_SET,
          [](auto& it, unsigned value) {
              // Odd values give one curve of 257 points, even ones four of 65.
              it.channelCount = value % 2 ? 1 : 4, it.points = value % 2 ? 257 : 65;
          }>,
    table<CISP_CMD_VEMRA_CH_COLOR_LSC_TABLE_SET, shading>,
    table<CISP_CMD_VEMRA_CH_FLASH_LSC_TABLE_SET, shading>,
    table<CISP_CMD_CH_ALS2_PROFILE_SET, lamps>,
    {CISP_CMD_CH_PDE_CALDATA_SET, calibrate_depth},
};

} // namespace

// Null for a command that isn't in the table. Setting::send then fills the record with one
// repeated word instead.
Send sender_of_table(eCIspCmdID id) {
    const auto it = std::ranges::find(tables, id, &Table::id);
    return it != std::end(tables) ? it->send : nullptr;
}

} // namespace camera::test
