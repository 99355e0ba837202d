// camera-depth IMAGE: the infrared camera sees four cards before a wall, all in the dark but for
// a projector's dots. The host loads the factory's files and gets depth maps.

#include "camera/demo/run.h"
#include "camera/filters/PDE/demo/depth_host.h"
#include "camera/records/host_section_depth.h"
#include "camera/records/host_section_projector.h"
#include "chip/devices/calibration/images.h"
#include "chip/devices/projector/dot_projector.h"

#include <cmath>

namespace {

constexpr std::uint16_t infrared = 3;
constexpr std::uint32_t whole_sensor = 0;

/// One of the depth filter's outputs, and the pool that it takes buffers from.
constexpr std::uint16_t depth_output = 4;
constexpr std::uint32_t depth_pool = 17;

/// As frames, files and hosts number the projector's patterns.
enum Dots : std::uint16_t { sparse = 1, dense = 2 };

class Session {
  public:
    explicit Session(chip::CameraSystem& system) : system_(system) {
        fit_sensor();
        chip::Scene& scene = system_.board.scene();
        projector_.light(scene);
        scene.light.lux = 0;
        scene.surfaces = depth_scene();
        // Without dots the firmware would take the camera for covered, and put them out.
        system_.board.front_end().set_detail(chip::Detail::exact);
        system_.cameras[infrared].listen(
            [this](const auto&) { projector_.follow(system_.cameras[infrared]); });
    }

    bool run() {
        return system_.boot() && system_.camera.start(1 << infrared) && load_files() &&
               configure() && start() && show_cards() && show_warmth() && show_both_patterns() &&
               system_.camera.stop_channel(infrared);
    }

    /// Of the latest map, in millimetres.
    unsigned at(unsigned x, unsigned y) const {
        std::uint16_t millimetres;
        std::memcpy(&millimetres, &map_[y * map_stride + 2 * x], sizeof(millimetres));
        return millimetres;
    }

  private:
    void fit_sensor() {
        using namespace chip::calibration;
        Module module;
        module.shading = {9, 9, std::vector<std::uint8_t>(9 * 9, 255)};
        system_.cameras.fit(infrared, chip::vd56g0,
                            {.nvm = infrared_image(module), .has_global_shutter = true});
    }

    bool load_files() {
        std::vector<std::uint32_t> types = {calibration_file};
        for (const std::uint32_t mode : {sparse_references, dense_references})
            for (unsigned i = 0; i < references_a_mode; ++i)
                types.push_back(mode + i);
        return std::ranges::all_of(types, [this](std::uint32_t type) {
            const std::vector<std::byte> file = factory_file(system_.board.scene(), type);
            const chip::SharedMemory memory = system_.host.coprocessor().lend(file.size());
            if (!memory) return false;
            std::ranges::copy(file, memory.data);
            return bool{system_.camera.ask<CISP_CMD_CH_DATA_FILE_LOAD>(
                infrared, {.value = {type, static_cast<std::uint32_t>(memory.address),
                                     static_cast<std::uint32_t>(file.size())}})};
        });
    }

    bool configure() {
        chip::CameraHost& camera = system_.camera;
        return camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(infrared,
                                                            {.configuration = whole_sensor}) &&
               camera.ask<CISP_CMD_CH_LOCAL_RAW_BUFFER_ENABLE>(infrared, {.enable = 1}) &&
               camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                   infrared, {.section = sCIspMetaDataSharedDepth::section, .enable = 1}) &&
               camera.ask<CISP_CMD_CH_PDE_OUTPUT_CONFIG>(infrared, {.output = depth_output,
                                                                    .width = map_width,
                                                                    .height = map_height,
                                                                    .stride = map_stride});
    }

    bool start() {
        constexpr unsigned buffers = 6;
        chip::CameraHost& camera = system_.camera;
        const auto info = camera.ask<CISP_CMD_CH_INFO_GET>(infrared);
        if (!info) return false;
        camera.listen(infrared, [this](const auto& delivery) { take(delivery); });
        return camera.lend(infrared, CISP_POOL_META, buffers, {info->metaData.size}) &&
               camera.lend(infrared, depth_pool, buffers, {map_stride * map_height}) &&
               camera.ask<CISP_CMD_CH_PROJECTOR_ALLOW_ON>(infrared) &&
               camera.ask<CISP_CMD_CH_START>(infrared) && light({sparse});
    }

    /// One pattern a frame, over and over.
    bool light(std::initializer_list<Dots> patterns) {
        sCIspCmdChAEProjectorRepeatSequenceSet sequence;
        for (const Dots pattern : patterns)
            sequence.patterns[sequence.count++] = pattern;
        return bool{
            system_.camera.ask<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_SET>(infrared, sequence)};
    }

    void take(const chip::CameraHost::Delivery& delivery) {
        const std::span<std::byte> map = delivery.of(depth_pool);
        const HostBlock block(delivery.of(CISP_POOL_META).data(),
                              delivery.of(CISP_POOL_META).size());
        const auto* const projector = block.section<sCIspMetaDataSharedProjector>();
        const auto* const report = block.section<sCIspMetaDataSharedDepth>();
        if (!delivery.pin || map.empty() || projector == nullptr || report == nullptr) return;
        ++maps_;
        if (projector->pattern != wanted_ || maps_ < first_new_) return;
        const chip::HeldTime held(system_.host.coprocessor());
        map_.assign(map.begin(), map.end());
        reference_ = static_cast<unsigned>(report->reference);
        wanted_ = 0;
    }

    /// Shows what has changed once the frames are through that were on their way, and `more`.
    bool measure(Dots pattern, unsigned more = 0) {
        constexpr unsigned on_their_way = 3;
        first_new_ = maps_ + on_their_way + more;
        wanted_ = pattern;
        while (wanted_ != 0)
            if (!system_.host.wait([this, before = maps_] { return maps_ != before; }))
                return false;
        return true;
    }

    bool show_cards() {
        std::printf("Four cards stand before a wall, and the lights are out:\n");
        if (!measure(sparse)) return false;
        bool good = save_map("camera-depth.png", map_, map_width, map_height, map_stride);
        const auto show = [&](const char* what, const DepthCard& card) {
            const MapPlace middle(card.x, card.y);
            const unsigned share = right_share(*this, card);
            std::printf("    %s at %4u mm reads %4u; %5.1f %% of it within 2 %%\n", what,
                        card.millimetres, at(middle.x, middle.y), share / 10.0);
            good = good && share >= good_share;
        };
        for (const DepthCard& card : depth_cards)
            show("a card", card);
        show("the wall", {0, 0, depth_wall});
        std::printf("    see build/camera-depth.png\n");
        return good;
    }

    bool show_warmth() {
        std::printf("\nThe projector warms, and its dots spread. Each frame gets the nearest "
                    "reference:\n");
        constexpr unsigned averaged = 2; // readings of the thermometer, besides the newest
        bool good = true;
        for (const double surroundings : {20, 55}) {
            projector_.lasers.surroundings = surroundings;
            if (!measure(sparse, averaged)) return false;
            const double celsius = projector_.lasers.celsius(),
                         chosen = reference_celsius(reference_);
            const unsigned share = right_share(*this, depth_cards[3]);
            std::printf("    at %4.1f C the one of %2.0f C; %5.1f %% of the far card are right\n",
                        celsius, chosen, share / 10.0);
            good = good && share >= good_share && std::abs(chosen - celsius) < 10;
        }
        return good;
    }

    bool show_both_patterns() {
        std::printf("\nSparse and dense dots by turns:\n");
        if (!light({sparse, dense})) return false;
        bool good = true;
        for (const Dots pattern : {dense, sparse}) {
            if (!measure(pattern)) return false;
            const unsigned share = right_share(*this, depth_cards[3]);
            std::printf("    %s: %5.1f %% of the far card are right\n",
                        pattern == dense ? "dense " : "sparse", share / 10.0);
            good = good && share >= good_share;
        }
        return good;
    }

    chip::CameraSystem& system_;
    chip::DotProjector projector_{system_.board.clock(), system_.board.bus(3),
                                  system_.board.bus(3)};
    std::vector<std::byte> map_;
    unsigned maps_ = 0, first_new_ = 0, reference_ = 0;
    std::uint16_t wanted_ = 0; ///< the pattern of the next map that is kept; 0: none
};

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run_unbooted(
        argc, argv, [](chip::CameraSystem& system) { return Session(system).run(); });
}
