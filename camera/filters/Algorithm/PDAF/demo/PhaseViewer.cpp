/*
 * Streams from the wide camera and runs the pixel engine on the focus pixels found in a picture's
 * metadata. After start(), a caller sets a scene and a lens position, calls measure(), and reads
 * the results through defocus() or median(). Those two read `update_`, which evaluate() refills
 * when a frame has usable data; after a failed measure() they may still show older tiles.
 */
#include "camera/filters/Algorithm/PDAF/demo/PhaseViewer.h"

#include "camera/filters/Algorithm/PDAF/pixelengine/PDAFPixelEngine.h"
#include "camera/records/focus_pixels/SensorDescr.h"

#include <algorithm>
#include <vector>

namespace camera::demo {

using namespace PDAF::PixelEngine;

PhaseViewer::PhaseViewer(chip::CameraSystem& system)
    : system_(system), stream_(system.camera, wide) {}

// The focus pixel dump has to be enabled here, because evaluate() works from that metadata
// section. The steps stop at the first failure.
bool PhaseViewer::start() {
    constexpr std::uint32_t whole_sensor = 6, correct_and_collect = 0x7E;
    chip::CameraHost& camera = system_.camera;
    system_.board.show_focus_pixels();
    return stream_.configure(whole_sensor, 1008, 756) &&
           camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
               wide, {.section = sCIspMetaDataSharedFocusPixelDump::section, .enable = 1}) &&
           camera.ask<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>(wide, {.value = correct_and_collect}) &&
           stream_.start() && stream_.wait_for_pictures(2);
}

// The position is kept for evaluate(), which hands it to the engine as the lens position of the
// frame. Waiting four frames keeps pictures taken during the move out of the measurement.
bool PhaseViewer::move_lens(std::uint8_t position) {
    constexpr unsigned settling = 4; // frames
    position_ = position;
    return system_.camera.ask<CISP_CMD_CH_FOCUS_POSITION_SET>(wide, {.position = position}) &&
           stream_.wait_for_pictures(settling);
}

void PhaseViewer::show_card(float metres) {
    using namespace chip;
    system_.board.scene().surfaces =
        subjects::wall(10) + subjects::textured_card(Area::around(0, 0, 1.3f, 1), metres);
}

double PhaseViewer::position_for(float metres) const {
    const chip::Actuator& actuator = system_.cameras.actuator(wide);
    const chip::ActuatorChip& it = actuator.chip();
    const double focal = actuator.focal_millimetres();
    const double lift = focal * focal / (metres - focal / 1000); // µm
    const double codes = lift / (it.milliamperes_a_code * it.micrometres_a_milliampere);
    return codes * 255 / (it.macro_code - it.infinity_code);
}

bool PhaseViewer::measure() {
    bool measured = false;
    // The picture is evaluated inside the callback, while its metadata is at hand. If several
    // pictures arrive, the last one decides `measured`.
    stream_.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const collected = block.section<sCIspMetaDataSharedFocusPixelDump>();
        measured = collected != nullptr && evaluate(*collected);
    };
    const bool came = stream_.wait_for_pictures(1);
    // The callback refers to a local variable, so it must be removed before this method returns.
    stream_.on_picture = nullptr;
    return came && measured;
}

bool PhaseViewer::evaluate(const sCIspMetaDataSharedFocusPixelDump& collected) {
    const sFocusPixelScaler& scaler = collected.scalers[0];
    const PDAF::ISP::AFE& afe = scaler.pdc.afe;
    // The engine needs both the focus pixels and the cell measures. Leaving here keeps the
    // previous results untouched.
    if (scaler.fpc.size == 0 || scaler.afe.size == 0) return false;
    const auto [startX, startY, sizeX, sizeY, binningX, binningY] = std::to_array(afe.window);
    // A word holds x in its low 13 bits and y from bit 16 on, both relative to the window:
    // 0x00200040 lies 64 right of and 32 below its start.
    const auto corner = [&](std::uint32_t word) {
        constexpr std::uint32_t coordinate = 0x1FFF;
        return PDAF::Vector2{startX + static_cast<int>(word & coordinate),
                             startY + static_cast<int>(word >> 16 & coordinate)};
    };
    const PDAF::Rect window = {{startX, startY}, {sizeX, sizeY}};
    const PDAF::Rect region =
        PDAF::Rect::between(corner(afe.AFERegionStart), corner(afe.AFERegionEnd));
    const PDAF::SensorDescr& descr = *PDAF::SensorDescr::Get(PDAF::ModB_IMX343_1x1HVC);
    const PDAF::Vector2 tile = {descr.focusTuning.tileSizeX, descr.focusTuning.tileSizeY},
                        size = {columns * tile.x, rows * tile.y};
    // With tiles of 160 pixels the grid takes 1280 by 960. A smaller region would make the margins
    // below negative.
    if (region.size.x < size.x || region.size.y < size.y) return false;

    *update_ = {};
    // Centres the grid, then rounds its offset down to a whole step so that it keeps its place in
    // the focus pixel pattern. With length 1400, part 1280 and step 16, the margin of 60 becomes
    // 48.
    const auto middle = [](int start, int length, int part, int step) {
        return start + (length - part) / 2 / step * step;
    };
    // The subset equals the whole grid, so one pass covers all the tiles.
    update_->subsetSensorRect = update_->sensorRect = {
        {middle(region.start.x, region.size.x, size.x, descr.focusGrid.spacingX),
         middle(region.start.y, region.size.y, size.y, descr.focusGrid.spacingY)},
        size};
    update_->tileSize = tile;
    update_->tileCount = {columns, rows};
    update_->subsetTileRect = PDAF::Rect::WithSize(update_->tileCount);
    PDAF::FrameInfo& frame = update_->frameInfo;
    frame.crop = window;
    frame.afe.rects[0] = region;
    frame.fpc.rects[0] = window;
    frame.focusPosition = position_;
    // Light level, gains and noise model are fixed figures, not read from the frame.
    frame.lux = 500;
    frame.sensorGain = frame.totalGain = 1;
    std::ranges::copy(std::initializer_list<float>{1, 1, 0.1f}, frame.noiseModel);
    const PDAF::MiniMap unweighted = {};
    // Belongs after the geometry and frame data have been filled in, and before Process_x2(),
    // which works on the context in the same update.
    UpdateSetup({&descr, nullptr, {window, binningX, binningY}, PDAF::VIDEO}, FPC_AFE,
                PDAF::RoiType::DEFAULT, true, 0, unweighted, *update_);

    // Offsets count bytes from the start of the dump's data. The pointers are good only as long as
    // `collected` is.
    const auto plane = [&](const sFocusPixelDMA& it) {
        return reinterpret_cast<const std::uint8_t*>(collected.data) + it.offset;
    };
    Process_x2(plane(scaler.fpc), plane(scaler.afe), &update_->context);
    return true;
}

// Tiles are stored row by row: column 3 of row 2 is tile 19. The caller must keep column and row
// within the grid, as neither is checked.
std::optional<float> PhaseViewer::defocus(int column, int row) const {
    const Measure& tile = update_->context.output.tiles[row * columns + column].measures[0];
    return (tile.flags & VALID) != 0 ? std::optional(tile.defocus) : std::nullopt;
}

std::optional<float> PhaseViewer::median() const {
    std::vector<float> all;
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column)
            if (const auto it = defocus(column, row)) all.push_back(*it);
    if (all.empty()) return {};
    // Puts just the middle element in its place, which is cheaper than a full sort. An even number
    // of tiles yields the upper of the two middle values: the third smallest of four.
    std::ranges::nth_element(all, all.begin() + static_cast<std::ptrdiff_t>(all.size() / 2));
    return all[all.size() / 2];
}

} // namespace camera::demo
