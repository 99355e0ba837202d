// The engine's model alone: the factory's module and references, the registers that a build makes
// of them, and infrared pictures of the scene.

#include "camera/drivers/PDE/RegsUpdate.h"
#include "chip/devices/calibration/depth_module.h"
#include "chip/devices/camera/test/bare_board.h"
#include "chip/devices/depth/depth_engine.h"
#include "chip/devices/depth/registers.h"
#include "chip/devices/scene/shot.h"

#include <memory>

namespace {

using namespace chip;
using calibration::DotMode;

/// Shines all the time.
struct Steady final : Lamp {
    // The dose doesn't depend on the interval that is asked for, so expose() may choose its start
    // freely and still gets the dots.
    Dose dose(std::uint64_t, std::uint64_t) const override { return {12, 2300}; }
};

/// A map with pixels of two bytes.
struct Map {
    int width, height;
    std::vector<std::uint16_t> pixels;

    // Rows follow each other without padding here, since Output::read() leaves out what a
    // channel's stride adds.
    std::uint16_t at(int x, int y) const { return pixels[y * width + x]; }
    // Sorts a copy, as the pixels' order is their place. With an even count it is the upper of the
    // two middle values: 1, 2, 3, 4 give 3. The map must not be empty.
    double median() const {
        std::vector<std::uint16_t> sorted = pixels;
        std::ranges::nth_element(sorted, sorted.begin() + sorted.size() / 2);
        return sorted[sorted.size() / 2];
    }
    /// The share of pixels that lie within 2 % of this.
    double near(double expected) const {
        // Both limits count as near, so 400 takes 392 to 408 and 1000 takes 980 to 1020. Pixels
        // that read 0 still count in the total and lower the share.
        const auto count = std::ranges::count_if(
            pixels, [&](int it) { return std::abs(it - expected) <= 0.02 * expected; });
        return static_cast<double>(count) / static_cast<double>(pixels.size());
    }
    // The right column and the bottom row are no longer part of it: (10, 10, 542, 275) gives 532
    // by 265 pixels. Nothing is clipped, so the edges must lie within the map.
    Map cutout(int left, int top, int right, int bottom) const {
        Map result{right - left, bottom - top, {}};
        for (int y = top; y < bottom; ++y)
            for (int x = left; x < right; ++x)
                result.pixels.push_back(at(x, y));
        return result;
    }
};

struct DepthEngineModel : testing::Test {
    // The stride is in bytes: 1104 pixels of two bytes take 2208, and the next multiple of 64 is
    // 2240. Packed rows need just 1380 and keep the same stride.
    static constexpr int width = 1104, height = 1312, stride = 2240;

    /// A channel's memory, and what it has written there.
    struct Output {
        int width, height, stride;
        SharedMemory memory;

        Map read() const {
            Map map{width, height, {}};
            for (int y = 0; y < height; ++y) {
                // The stride counts bytes, so it is applied before the cast. Of a row with 552
                // pixels, 1104 bytes are taken and the 48 up to 1152 are skipped.
                const auto* const row =
                    reinterpret_cast<const std::uint16_t*>(memory.data + y * stride);
                map.pixels.insert(map.pixels.end(), row, row + width);
            }
            return map;
        }
    };

    DepthEngineModel() {
        scene.light.lux = 50;
        scene.dots.groups[0] = &lamp;
    }

    // The reference is recorded from the scene as it stands now. What a test changes before this
    // call is in the reference and the module's record; what it changes afterwards shows in the
    // pictures alone.
    void load(const PCEDepthConfig& config, const calibration::Recording& recording = {}) {
        const auto reference = calibration::recorded_reference(scene, recording);
        ASSERT_LE(reference.size(), reference_memory.size);
        std::ranges::copy(reference, reference_memory.data);
        build(config);
    }
    void build(const PCEDepthConfig& config) {
        const auto module =
            std::make_unique<sCIspCmdChTarsaCalibration>(calibration::measured_depth_module(scene));
        // The test's own turn replaces the one in the record, so build() can be called again with
        // another turn while the reference stays as it is.
        std::ranges::copy(projector_turn, module->projectorR);
        // The packing must be known before the list is made. expose() reads the same flag, so a
        // test sets it before load() and leaves it until the picture is taken.
        builder.SetPackMode(10, is_packed, false, stride);
        ASSERT_EQ(builder.CreateRegistersList(*module, config), 0);
        for (std::uint32_t at = 0; at < DepthEngine::size; at += 4)
            if (at != 0x1E000) write(at, builder.registers().at(at));
        // Addresses come after the loop, which would overwrite them with the builder's words. For
        // the same reason tests bind further channels after load(), not before.
        write(depth::read_channel(0) + depth::read_address, frame.address);
        write(depth::read_channel(1) + depth::read_address, reference_memory.address);
        distances = bind(depth::distance_map, config.colorAlignedOutput ? config.depthWidth : 552,
                         config.colorAlignedOutput ? config.depthHeight : 656);
    }
    Output bind(unsigned channel, double columns, double rows) {
        // Rounds a row up to a multiple of 64 bytes: 444 columns take 888 bytes and get 896.
        const int row_bytes = (static_cast<int>(columns) * 2 + 63) / 64 * 64;
        const Output it = {static_cast<int>(columns), static_cast<int>(rows), row_bytes,
                           coprocessor.lend(row_bytes * static_cast<std::size_t>(rows))};
        const std::uint32_t block = depth::write_channel(channel);
        // The enables are read back first, so that channels which are already on stay on.
        write(depth::write_enables, read(depth::write_enables) | 1u << channel);
        write(block, 1);
        write(block + depth::write_size, it.width | it.height << 16);
        write(block + depth::write_stride, it.stride);
        write(block + depth::write_address, it.memory.address);
        return it;
    }

    void expose() {
        SensorFrame sensor;
        sensor.camera = 3;
        sensor.start = 24'000'000;
        sensor.end = sensor.start + 100'000;
        sensor.width = sensor.array_width = width;
        sensor.height = sensor.array_height = height;
        sensor.exposure.seconds = 0.002;
        Shot shot(scene, sensor);
        std::vector<std::uint16_t> row(width);
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x)
                row[x] = shot.raw(x, y);
            std::byte* out = frame.data + y * stride;
            if (!is_packed) std::memcpy(out, row.data(), 2 * width);
            // Four pixels of 10 bits fill five bytes, with the first pixel in the lowest bits: 1,
            // 2, 0, 0 become 0x801, stored as 01 08 00 00 00. The width must be a multiple of
            // four, and a value above 1023 would run into its neighbour.
            for (int x = 0; is_packed && x < width; x += 4, out += 5) {
                std::uint64_t four = 0;
                for (int i = 0; i < 4; ++i)
                    four |= std::uint64_t{row[x + i]} << 10 * i;
                std::memcpy(out, &four, 5);
            }
        }
    }
    void pass() {
        // Writing ones clears what the last pass reported. Otherwise the interrupt could still be
        // up from that one, and the check at the end would prove nothing about this pass.
        write(depth::write_status, ~0u);
        EXPECT_FALSE(interrupt.raised);
        for (const std::uint32_t start : {0x3C, 0x40})
            write(start, 1);
        coprocessor.advance(24'000'000 / 60);
        EXPECT_TRUE(interrupt.raised);
    }
    // Puts new surfaces before the camera and runs one pass on their picture. The reference in
    // memory isn't touched, so one load() serves many measurements.
    Map measure(Surfaces surfaces) {
        scene.surfaces = std::move(surfaces);
        expose();
        pass();
        return millimetres();
    }
    Map millimetres() const {
        Map map = distances.read();
        // The engine writes eighths of a millimetre: 8000 is 1000 mm. Fractions are dropped, and
        // 0, which means no distance, stays 0.
        for (std::uint16_t& it : map.pixels)
            it /= 8;
        return map;
    }

    void write(std::uint32_t offset, std::uint64_t value) {
        coprocessor.write(DepthEngine::address + offset, static_cast<std::uint32_t>(value));
    }
    std::uint32_t read(std::uint32_t offset) {
        return coprocessor.read(DepthEngine::address + offset);
    }

    bool is_packed = false;                                             ///< the pixels of 10 bits
    std::array<double, 9> projector_turn = {1, 0, 0, 0, 1, 0, 0, 0, 1}; ///< as it is calibrated
    // Stands before the members that are made from it: power and engine take it, and the memories
    // are lent by it. Members are built in this order and destroyed in reverse.
    BareCoprocessor coprocessor;
    IspPowerManager power{coprocessor};
    Level interrupt;
    DepthEngine engine{coprocessor, power, interrupt};
    RegsUpdate builder;
    Steady lamp;
    Scene scene;
    SharedMemory frame = coprocessor.lend(stride * height);
    SharedMemory reference_memory = coprocessor.lend(1 << 20);
    Output distances = {};
};

constexpr unsigned dense_preset = 0, sparse_preset = 1, color_preset = 8, probing_preset = 10;

TEST_F(DepthEngineModel, WallsReadTheirDistances) {
    for (const DotMode mode : {DotMode::sparse, DotMode::dense}) {
        is_packed = is_dense(mode);
        // The second group has to shine, or be dark, before load() records the reference from the
        // scene.
        scene.dots.groups[1] = is_dense(mode) ? &lamp : nullptr;
        load(depthPresets[is_dense(mode) ? dense_preset : sparse_preset], {.mode = mode});
        const Output disparities = bind(depth::disparity_map, 552, 656);
        // With a projector at -25 mm and a reference at 500 mm.
        constexpr double expected[][2] = {{250, 69.4}, {500, 40.0}, {1000, 25.3}, {2000, 17.9}};
        // The disparities follow 40 + 0.8 * 736 * 25 * (1 / z - 1 / 500). For 250 mm that is 40 +
        // 29.44, and for 1000 mm 40 - 14.72.
        for (const auto& [millimetres, disparity] : expected) {
            const Map map = measure(subjects::grey_card(static_cast<float>(millimetres / 1000)));
            EXPECT_NEAR(map.median(), millimetres, 0.01 * millimetres);
            EXPECT_GT(map.near(millimetres), 0.95) << millimetres;
            if (mode == DotMode::sparse) {
                // The map keeps five bits behind the point, so 40.0 is stored as 1280.
                EXPECT_NEAR(disparities.read().median() / 32, disparity, 0.15);
            }
            EXPECT_GT(read(depth::match_count), 200'000u) << "as if nothing covered the camera";
        }
    }
    // The reference with its dots stays loaded, while the picture now has nothing but the scene's
    // ambient light.
    scene.dots.groups = {};
    EXPECT_EQ(measure(subjects::wall(1)).median(), 0);
    EXPECT_LT(read(depth::match_count), 2500u) << "a flood of light isn't taken for dots";
}

TEST_F(DepthEngineModel, CardsAndLensesAreSeenSoundly) {
    // The card's area is given as tangents, not metres. With 736 / 2 = 368 map pixels to a tangent
    // of 1, it spans columns 276 - 92 to 276 + 92 and rows 291 to 475; the cutouts below keep
    // clear of these edges.
    const Surfaces subject =
        subjects::grey_card(1) + Surfaces{{.area = {-0.25f, -0.1f, 0.25f, 0.4f}, .metres = 0.4f}};
    engine.set_step(1);
    for (const float distortion : {0.0f, -2.0f}) {
        scene.optics[3].distortion = distortion;
        load(depthPresets[sparse_preset]);
        const Map map = measure(subject);
        EXPECT_GT(map.cutout(195, 305, 357, 462).near(400), 0.95) << distortion;
        EXPECT_GT(map.cutout(10, 10, 542, 275).near(1000), 0.95) << distortion;
        // The two ranges don't overlap, so their shares can be added. The rest is left for edges
        // and places without a distance.
        EXPECT_GT(map.near(400) + map.near(1000), 0.93) << distortion;
    }

    // As the colour camera sees it, which stands beside and gets its picture turned.
    scene.optics[2].place = {.x = 0.01f};
    // The infrared lens keeps the distortion of -2 from the loop's last turn, so this picture is
    // carried over from a bent one.
    PCEDepthConfig config = depthPresets[color_preset];
    config.depthWidth = config.outputWidth = 552;
    config.depthHeight = config.outputHeight = 982;
    load(config);
    const Map map = measure(subject);
    // 1,920 of 2,016 columns, which cover 1.5, make its 982 rows.
    const double pitch = 1.5 / 2016 * 1920 / 982, aside = 0.01 / 0.4;
    // The picture is turned: x runs down the rows and y runs against the columns. The card's x
    // from -0.25 to 0.25 lands on rows 301 to 645, not evenly about 491, because the camera's 10
    // mm aside are 0.025 at 0.4 m.
    const auto row = [&](double x) { return static_cast<int>(982 / 2.0 + (x - aside) / pitch); };
    const auto column = [&](double y) { return static_cast<int>(552 / 2.0 - y / pitch); };
    const Map card = map.cutout(column(0.4) + 4, row(-0.25) + 4, column(-0.1) - 4, row(0.25) - 4);
    EXPECT_GT(card.near(400), 0.98);
    EXPECT_GT(map.cutout(column(-0.1) + 8, 250, 540, 700).near(1000), 0.95);
}

TEST_F(DepthEngineModel, AReferenceHoldsNearItsTemperature) {
    scene.dots.celsius = [] { return 60.0; };
    load(depthPresets[sparse_preset], {.celsius = 20});
    EXPECT_LT(measure(subjects::grey_card(1)).near(1000), 0.5);
    load(depthPresets[sparse_preset], {.celsius = 55});
    EXPECT_GT(measure(subjects::grey_card(1)).near(1000), 0.95);
}

TEST_F(DepthEngineModel, AProjectorThatWasKnockedAskewNeedsItsTurn) {
    constexpr unsigned calibration_preset = 2;
    load(depthPresets[calibration_preset]);
    // Turned after load(), so both the reference and the registers still describe the straight
    // projector.
    scene.dots.turn = Rotation::about(x_axis, 0.012) * Rotation::about(z_axis, -0.010);
    EXPECT_LT(measure(subjects::grey_card(1)).near(1000), 0.3);
    EXPECT_GT(read(depth::match_count), 200'000u) << "it is found, but in the wrong place";

    for (int column = 0; column < 3; ++column) {
        const auto axis = scene.dots.turn(std::array{x_axis, y_axis, z_axis}[column]);
        // What the turn makes of an axis is a column of its matrix, which is stored row by row:
        // the y part of the second axis goes to index 4.
        projector_turn[column] = axis.x;
        projector_turn[3 + column] = axis.y;
        projector_turn[6 + column] = axis.z;
    }
    // Makes the registers anew but not the reference, so the calibrated turn alone has to account
    // for the knock.
    build(depthPresets[calibration_preset]);
    EXPECT_GT(measure(subjects::grey_card(1)).near(1000), 0.95);
}

TEST_F(DepthEngineModel, MatchesAreThereBesideTheMap) {
    load(depthPresets[sparse_preset]);
    const Output dx = bind(depth::cells_dx, 444, 528), dy = bind(depth::cells_dy, 444, 528);
    const Output codes = bind(depth::picture_codes, 222, 1056);
    const Output points = bind(depth::points, 4000 * 4, 1);
    // bind() counted 16000 pixels of two bytes to get enough memory. The channel counts points of
    // eight bytes, so its width is set to 4000 again.
    write(depth::write_channel(depth::points) + depth::write_size, 4000 | 1 << 16);
    const Map before = measure(subjects::grey_card(1));

    // The wall is 14.7 pixels further left than on the reference, which has 25.6 columns before it.
    // The shift is -212.
    const Map cells_x = dx.read(), cells_y = dy.read();
    // Expects 0.8 * (32 - 18.4) = 10.88 columns. With the shift, the half and five bits behind the
    // point, the stored median is near 7148.
    EXPECT_NEAR(cells_x.median() / 32 - 212 - 0.5, 0.8 * (32 + 736 * 25 * (0.001 - 0.002)), 0.05);
    EXPECT_NEAR(cells_y.median() / 32 - 0.5, 0, 0.05);
    const unsigned count = read(depth::data_counter(depth::points));
    EXPECT_GT(count, 1000u);
    for (unsigned i = 0; i < count; ++i) {
        std::uint64_t point;
        std::memcpy(&point, points.memory.data + 8 * i, sizeof(point));
        // A point holds x in its lowest 16 bits, y in the next 12 and dx in the 14 after those.
        // Both places are 4 more than the cell's indices in the maps.
        const int x = static_cast<int>(point & 0xFFFF) - 4,
                  y = static_cast<int>(point >> 16 & 0xFFF) - 4;
        ASSERT_EQ(point >> 28 & 0x3FFF, cells_x.at(x, y)) << i;
    }

    // The picture's own codes can be read again in its place.
    std::fill_n(frame.data, frame.size, std::byte{});
    write(depth::read_channel(0) + depth::read_address, codes.memory.address);
    // The codes have four bits each: 888 in a row fill 222 pixels of two bytes, with a stride of
    // 448.
    write(depth::read_channel(0) + depth::read_stride, codes.stride);
    write(depth::read_sizes[0], 1056 << 16 | 888);
    write(depth::formats[0], 0xD);
    // Runs without measure(), which would expose a new picture. The old one is wiped, so equal
    // maps can only come from the codes.
    pass();
    EXPECT_EQ(millimetres().pixels, before.pixels);
}

TEST_F(DepthEngineModel, ProbingLooksForTheReferenceInThePicture) {
    load(depthPresets[probing_preset]);
    const Map map = measure(subjects::grey_card(0.7f));
    EXPECT_GT(map.near(700), 0.9);
}

TEST_F(DepthEngineModel, PowerTakesItsRegistersAndItsPass) {
    load(depthPresets[sparse_preset]);
    for (const std::uint32_t start : {0x3C, 0x40})
        write(start, 1);
    coprocessor.write(IspPowerManager::address + power_manager::control(power_manager::depth),
                      power_manager::request_off);
    power.reads_to_settle = 0;
    for (int i = 0; i < 8; ++i)
        coprocessor.read(IspPowerManager::address + power_manager::control(power_manager::depth));
    EXPECT_FALSE(power.on(power_manager::depth));
    // This is sixty times what pass() grants, so a missing interrupt can't be mere lateness.
    coprocessor.advance(24'000'000);
    EXPECT_FALSE(interrupt.raised);
    EXPECT_EQ(engine.passes(), 0u);
}

} // namespace
