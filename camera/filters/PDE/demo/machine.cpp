// camera-depth IMAGE: the infrared camera sees four cards before a wall, all in the dark but for
// a projector's dots. The host loads the factory's files and gets depth maps.

#include "camera/demo/run.h"
#include "camera/filters/PDE/demo/depth_host.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/section_of_pulse.h"
#include "chip/host/camera/depth_camera.h"

#include <cmath>

namespace {

using enum chip::DepthCamera::Pattern;

// Lets the firmware run and checks its maps. Deliveries arrive in take, which keeps a map only
// when measure has asked for one; the show functions change something, call measure, and then
// judge what was kept.
class Session {
  public:
    explicit Session(chip::CameraSystem& system) : system_(system) {
        chip::Scene& scene = system_.board.scene();
        scene.light.lux = 0;
        scene.surfaces = depth_scene();
        // Without dots the firmware would take the camera for covered, and put them out.
        system_.board.front_end().set_detail(chip::Detail::exact);
    }

    bool run() {
        using namespace chip::calibration;
        // The order matters: references and configuration go in before the depth camera starts,
        // and the dots are lit after that. The first step that fails ends the chain, and run
        // returns false.
        return system_.boot() && system_.camera.start(1 << depth_.channel) &&
               depth_.load_references({sparse_references, dense_references}) &&
               depth_.configure({sCIspMetaDataSharedDepth::section},
                                chip::DepthCamera::Maps{map_width, map_height, map_stride}) &&
               depth_.start([this](const auto& delivery) { take(delivery); }) &&
               depth_.light({sparse}) && show_cards() && show_warmth() && show_both_patterns() &&
               depth_.stop();
    }

  private:
    // A view and no copy: it shows whatever take has stored last.
    DepthMap map() const { return {map_}; }

    void take(const chip::CameraHost::Delivery& delivery) {
        const std::span<std::byte> map = delivery.of(depth_.map_pool);
        const HostBlock block(delivery.of(CISP_POOL_META).data(),
                              delivery.of(CISP_POOL_META).size());
        const auto* const projector = block.section<sCIspMetaDataSharedProjector>();
        const auto* const report = block.section<sCIspMetaDataSharedDepth>();
        // A delivery without a map or without either section isn't counted at all.
        if (!delivery.pin || map.empty() || projector == nullptr || report == nullptr) return;
        // Maps of the wrong pattern count as well, so measure can pass over old frames and knows
        // when to give up.
        ++maps_;
        if (projector->pattern != wanted_ || maps_ < first_new_) return;
        const chip::HeldTime held(system_.host.coprocessor());
        map_.assign(map.begin(), map.end());
        // Comes from the same delivery as the map, so show_warmth judges the two together.
        reference_ = static_cast<unsigned>(report->reference);
        // Ends the loop in measure, once the map and its reference are stored.
        wanted_ = dark;
    }

    /// Shows what has changed once the frames are through that were on their way, and `more`.
    bool measure(chip::DepthCamera::Pattern pattern, unsigned more = 0) {
        constexpr unsigned on_their_way = 3, patience = 60;
        // If 10 maps have come and `more` is 2, this is 15: maps 11 to 14 are passed over, and the
        // 15th is the first that can be kept. At 75 the wait is given up.
        first_new_ = maps_ + on_their_way + more;
        wanted_ = pattern;
        while (wanted_ != dark)
            if (maps_ >= first_new_ + patience ||
                !system_.host.wait([this, before = maps_] { return maps_ != before; }))
                return false;
        return true;
    }

    bool show_cards() {
        std::printf("Four cards stand before a wall, and the lights are out:\n");
        if (!measure(sparse)) return false;
        bool good = save_map("camera-depth.png", map());
        const auto show = [&](const char* what, const DepthCard& card) {
            // The card at 0.35, -0.45 has its middle at pixel 404, 162.
            const MapPlace middle(card.x, card.y);
            const unsigned share = right_share(map(), card);
            std::printf("    %s at %4u mm reads %4u; %5.1f %% of it within 2 %%\n", what,
                        card.millimetres, map().at(middle.x, middle.y), share / 10.0);
            // A share of 950 per mille prints as 95.0 % and still passes. A bad card doesn't end
            // the loop, so the others are printed, too.
            good = good && share >= good_share;
        };
        for (const DepthCard& card : depth_cards)
            show("a card", card);
        // The wall is judged as a card straight ahead. The pixels compared reach 0.15 to each
        // side, which is just where the cards begin, so none of theirs is among them.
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
            depth_.projector.lasers.surroundings = surroundings;
            // Maps whose averaged temperature may still hold readings from before the change are
            // passed over; they could have the reference for the old warmth.
            if (!measure(sparse, averaged)) return false;
            const double celsius = depth_.projector.lasers.celsius(),
                         chosen = chip::calibration::reference_celsius(reference_);
            // The far card stands at 1200 mm, so whole readings from 1177 to 1224 count as right.
            const unsigned share = right_share(map(), depth_cards[3]);
            std::printf("    at %4.1f C the one of %2.0f C; %5.1f %% of the far card are right\n",
                        celsius, chosen, share / 10.0);
            // The reference has to be less than 10 degrees from the lasers' temperature, besides
            // the map being good.
            good = good && share >= good_share && std::abs(chosen - celsius) < 10;
        }
        return good;
    }

    bool show_both_patterns() {
        std::printf("\nSparse and dense dots by turns:\n");
        if (!depth_.light({sparse, dense})) return false;
        bool good = true;
        // Both patterns are lit by now, and measure skips the frames of the other one. Dense goes
        // first, so the sparse map after it is a new one as well.
        for (const auto pattern : {dense, sparse}) {
            if (!measure(pattern)) return false;
            const unsigned share = right_share(map(), depth_cards[3]);
            std::printf("    %s: %5.1f %% of the far card are right\n",
                        pattern == dense ? "dense " : "sparse", share / 10.0);
            good = good && share >= good_share;
        }
        return good;
    }

    chip::CameraSystem& system_;
    // Constructed from system_, so it has to be declared after it.
    chip::DepthCamera depth_{system_};
    std::vector<std::byte> map_; ///< the latest
    unsigned maps_ = 0, first_new_ = 0, reference_ = 0;
    std::uint16_t wanted_ = dark; ///< the pattern of the next map that is kept; dark: none
};

} // namespace

// The system comes unbooted because Session's constructor sets up the scene first, and run boots
// it then.
int main(int argc, char** argv) {
    return camera::demo::run_unbooted(
        argc, argv, [](chip::CameraSystem& system) { return Session(system).run(); });
}
