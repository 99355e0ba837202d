// camera-neural-demo TEST-IMAGE NEURAL-IMAGE: binds the two firmwares, and has the camera's side
// find a card in the scene and follow it. The host paints the networks' inputs and reads their
// outputs, in the place of the camera's filters. Leaves camera-neural.png.

#include "camera/neighbour/host/cores.h"
#include "camera/neighbour/host/network_pair.h"
#include "chip/files.h"
#include "chip/host/neural/builtin/readings.h"
#include "chip/host/png.h"

#include <cstdio>
#include <memory>

using namespace neighbour;
using namespace chip::builtin;

namespace {

/// Lengths are pixels of the detector's picture, whose middle lies straight ahead.
class Show {
  public:
    explicit Show(NetworkPair& pair) : pair_(pair) {}

    // Has to run before the other steps, since it fills jobs_, from which run takes its buffers.
    bool list() {
        std::printf("host:     both firmwares run, and are bound to each other\n");
        for (std::uint32_t slot = 0; slot < std::size(jobs_); ++slot) {
            if (neural::link::slots[slot].name == nullptr) continue;
            const std::optional it = pair_.open(0, slot);
            if (!it) return false;
            // jobs opens the network once more and gets memory for one call. It returns nothing
            // when that fails, and at then throws instead of reading past the end.
            jobs_[slot] = pair_.jobs(0, slot, 1).at(0);
            std::printf(
                "camera:   slot %u: %-15s version %#010x, program %d, %7u bytes in, %6u out\n",
                slot, neural::link::slots[slot].name, it->version, it->program, it->buffers[1].size,
                it->buffers[it->buffer_count - 1].size);
        }
        return true;
    }

    bool find() {
        std::printf("\nThe camera looks at a room.\n");
        scene_.surfaces = chip::subjects::room();
        // The room is looked at first for comparison: its best score must stay below the threshold
        // that the card's has to exceed.
        const float without = detect().score;
        std::printf("camera:   no card: the best score is %.2f\n", double{without});

        std::printf("\nSomebody holds up the card.\n");
        hold_card(0);
        seen_ = detect();
        std::printf("camera:   a card of %.0f pixels at (%.0f, %.0f), score %.2f\n",
                    double{seen_.size}, double{seen_.x}, double{seen_.y}, double{seen_.score});
        // Cut out around the place just detected, so it can only follow detect. The square is
        // twice as wide as the card. This one template serves for all later frames.
        template_ = run(NEXO_NET_KESTO_TRK_EXEMPLAR, {around_card(2, tracker::exemplar)});
        return without < threshold && seen_.score > threshold && is_on_card();
    }

    bool follow() {
        std::printf("\nIt moves and blinks, and the tracker follows it.\n");
        bool good = true;
        for (unsigned frame = 1; frame <= frames; ++frame) {
            hold_card(frame);
            // The tracker runs before the eyes are looked at, because the cut for them lies around
            // seen_. With the place of the frame before, the card would be off its middle.
            track();
            const Bytes result = run(NEXO_NET_KESTO_ATTR, {around_card(1.1f, attributes::input)});
            const auto& eye = attributes::blink_left;
            const bool closed = probability(result, eye.tensor, eye.scale, 1) > 0.6f;
            std::printf("camera:   frame %u: at (%.0f, %.0f), eyes %-6s    truly (%.0f, %.0f)\n",
                        frame, double{seen_.x}, double{seen_.y}, closed ? "closed" : "open",
                        double{x_}, double{y_});
            // A wrong frame doesn't end the loop, so all eight are printed before the verdict.
            good = good && is_on_card() && closed == blinks(frame);
        }
        return good;
    }

    bool save() const {
        const Bytes picture = whole_view();
        const auto pixel = [&](std::uint32_t x, std::uint32_t y) {
            // The larger of the two distances is the same all along a square around the card. For
            // a size of 80, pixels more than 39 and less than 41 away are green, which draws the
            // tracker's box.
            const float away =
                std::max(std::fabs(float(x) - seen_.x), std::fabs(float(y) - seen_.y));
            if (std::fabs(away - seen_.size / 2) < 1) return chip::Rgb8{0, 255, 0};
            const auto* const it =
                reinterpret_cast<const std::uint8_t*>(&picture[offset_of(detection::input, x, y)]);
            // The first byte of a pixel is skipped; the next three are the colours.
            return chip::Rgb8{it[1], it[2], it[3]};
        };
        std::printf(
            "host:     the last frame, with the tracker's box, is in build/camera-neural.png\n");
        return chip::write_file("camera-neural.png", chip::png_of(width, height, pixel));
    }

  private:
    static constexpr std::uint32_t width = detection::input.width, height = detection::input.height;
    static constexpr float pixel_size = 0.002f, card_size = 80, threshold = 0.55f;
    static constexpr unsigned frames = 8;

    static bool blinks(unsigned frame) { return frame == 4 || frame == 5; }
    // From pixels to the scene's units, with the middle of the picture at 0. At 0.002 a pixel, the
    // card of 80 is 0.16 wide.
    static chip::Area area(float x, float y, float across, float down) {
        return chip::Area::around((x - width / 2.0f) * pixel_size, (y - height / 2.0f) * pixel_size,
                                  across * pixel_size, down * pixel_size);
    }
    void hold_card(unsigned frame) {
        // A curve from (120, 300) at frame 0 through (143, 277) to (304, 228) at frame 8. It moves
        // 23 pixels across each time, while the step upwards shrinks and at last turns down.
        x_ = 120 + 23 * float(frame);
        y_ = 300 - 25 * float(frame) + 2 * float(frame * frame);
        // An area without extent, of which only the corner is used: the card's centre in the
        // scene's units.
        const chip::Area centre = area(x_, y_, 0, 0);
        scene_.surfaces = chip::subjects::room() +
                          chip::subjects::face_card(centre.left, centre.top, card_size * pixel_size,
                                                    0.5f, !blinks(frame));
    }
    // Within 80 / 7, about 11 pixels, of the true centre.
    bool is_on_card() const { return std::hypot(seen_.x - x_, seen_.y - y_) < card_size / 7; }

    Bytes picture(const chip::Area& view, const Tensor& input) const {
        const chip::HeldTime held(pair_.camera.coprocessor());
        return paint(scene_.surfaces, view, input);
    }
    Bytes whole_view() const {
        return picture(area(width / 2.0f, height / 2.0f, width, height), detection::input);
    }
    /// A square so many times as wide as the card, where that was last seen.
    Bytes around_card(float times, const Tensor& input) const {
        return picture(area(seen_.x, seen_.y, times * seen_.size, times * seen_.size), input);
    }
    /// Zeros when there is no answer.
    Bytes run(eNexoNet slot, const std::vector<Bytes>& inputs) {
        // The result is empty after a failure. Filling it up to the output's size lets the readers
        // go through it as usual, and they find only zeros.
        Bytes result = pair_.run(jobs_[slot], inputs);
        result.resize(pair_.output(jobs_[slot]).size());
        return result;
    }

    Sighting detect() { return strongest_detection(run(NEXO_NET_AICAM_SSD, {whole_view()})); }
    void track() {
        // The width is divided as a whole number, which gives the index of the middle column: 8 of
        // 17. A peak there means that the card hasn't moved.
        constexpr float times = 4, middle = tracker::scores.width / 2;
        const Bytes scores =
            run(NEXO_NET_KESTO_TRK_XCORR, {around_card(times, tracker::instance), template_});
        const Peak it = peak(scores, tracker::scores);
        // How many of the picture's pixels one score stands for. The input shows 4 * size pixels,
        // and neighbouring scores are a stride apart in it. With a size of 80, an input 320 wide
        // and a stride of 8, a score would be 8 pixels.
        const float step = times * seen_.size / tracker::instance.width * tracker::stride;
        // The peak is relative to the last place, so the shift is added to it. The size stays as
        // the detector found it.
        seen_.x += (float(it.column) - middle) * step;
        seen_.y += (float(it.row) - middle) * step;
    }

    NetworkPair& pair_;
    // Indexed by slot number. Slots without a name keep an empty job.
    NetworkPair::Job jobs_[NEXO_NET_Z415_OD + 1];
    chip::Scene scene_;
    float x_ = 0, y_ = 0; ///< of the card
    // Where the card was last seen: set by detect, moved by track, and the middle of each cut
    // around the card.
    Sighting seen_ = {};
    Bytes template_;
};

} // namespace

int main(int argc, char** argv) {
    Cores<NetworkPair> cores;
    if (!cores.load(argc, argv)) return 2;
    NetworkPair& pair = cores.pair;
    std::printf(
        "The built-in networks are made by hand. They know one printed card, with two eyes\n"
        "and a mouth, and recognise no real face.\n\n");
    const auto show = std::make_unique<Show>(pair);
    // The order is needed: list fills the jobs, find gives the place and the template that follow
    // starts from, and save draws the place where follow ended.
    if (pair.start() && pair.bind() && show->list() && show->find() && show->follow() &&
        show->save() && pair.unbind())
        return 0;
    std::printf("%s%sThe firmwares haven't done that.\n", pair.camera_log.c_str(),
                pair.neural_log.c_str());
    return 1;
}
