// camera-picture IMAGE [PICTURES]: a preview and a still of the colour chart, held against the
// scene.

#include "camera/demo/Chart.h"
#include "camera/demo/run.h"
#include "chip/files.h"
#include "chip/host/camera/camera_system.h"

#include <cstdio>
#include <cstdlib>

namespace {

using camera::demo::Chart, chip::PreviewStream;
using Picture = PreviewStream::Picture;

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t whole_sensor = 0, width = 1056, height = 756;

// Runs one preview stream through its steps and judges each picture as it comes. The handler can't
// end the run, so it only clears good_, which nothing sets back and which run() reads last.
class Session {
  public:
    explicit Session(chip::CameraSystem& system) : system_(system) {
        stream_.on_picture = [this](const Picture& picture) { take(picture); };
        stream_.still_blocks = history + 1;
    }

    // The still's output and the history are set after configure() and before start(). A still is
    // twice the preview each way, 2112x1512. good_ is read after stop(), so the last pictures
    // count too.
    bool run(unsigned pictures) {
        return stream_.configure(whole_sensor, width, height) &&
               stream_.set_output(stream_.still, 2 * width, 2 * height) && keep_history() &&
               stream_.start(buffers) && preview(pictures) && turn() && photograph() &&
               stream_.stop() && good_;
    }

  private:
    // The history holds two frames back, so the stream gets 6 + 2 = 8 buffers.
    static constexpr unsigned history = 2, buffers = 6 + history;

    /// A preview comes when its frame leaves the history. A history of one frame keeps the
    /// sharpest for a while, and so holds up all previews behind it.
    bool keep_history() {
        constexpr std::uint16_t newest = 2;
        return bool{system_.camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
            wide, {.depth = history, .frameSelectionType = newest})};
    }

    void take(const Picture& picture) {
        // Judging and saving take many frames, and the firmware would run out of our buffers.
        const chip::HeldTime held(system_.host.coprocessor());
        good_ = good_ && !picture.overrun;
        // The still leaves early: it comes from a frame in the history, so the previews' numbering
        // doesn't apply to it.
        if (picture.output == stream_.still) {
            // save() stands before good_, so the still is written even when an earlier check has
            // failed.
            good_ = picture.save("still.png") && good_;
            std::printf("host:     a still of %ux%u, of frame %u, is in build/still.png\n",
                        picture.width, picture.height, camera::demo::frame_number(picture));
            return;
        }
        // Frames count from 0 and pictures from 1, so picture 5 must be of frame 4. A lost or
        // repeated frame breaks this for the pictures after it as well.
        if (const auto number = camera::demo::frame_number(picture);
            number + 1 != stream_.pictures()) {
            std::printf("host:     frame %u is out of its turn\n", number);
            good_ = false;
        }
        // The chart is made anew for each preview from the scene as it is now. After turn() the
        // expected places have moved, while the two previews from the history still show the old
        // ones, so they aren't measured.
        Chart chart(system_.board.scene(), system_.cameras[wide].frame(), picture);
        if (stream_.pictures() == 1) save_for_the_judge(picture, chart);
        if (stream_.pictures() == fine_picture_) look_closely(picture, chart);
    }

    /// The first picture is the one that no algorithm has had a say in; see picture_colours.py.
    void save_for_the_judge(const Picture& picture, Chart& chart) {
        // The first line has the stride and the height. Then each patch has a line with x, y, the
        // three values expected and the three shown.
        std::string table = std::to_string(picture.stride) + ' ' + std::to_string(height) + '\n';
        for (unsigned patch = 0; patch < Chart::patches; ++patch) {
            const auto [x, y] = chart.middle_of(patch);
            table += std::to_string(x) + ' ' + std::to_string(y);
            for (const chip::Rgb8& colour : {chart.expected(patch), chart.shown(patch)})
                for (const int value : colour)
                    table += ' ' + std::to_string(value);
            table += '\n';
        }
        // The luma starts the file anew and the chroma is added behind it, which is the order of
        // NV12. Turned round, the luma would wipe out the chroma.
        good_ = chip::write_file("chart.txt", std::as_bytes(std::span(table))) &&
                chip::write_file("chart.nv12", picture.luma) &&
                chip::append_file("chart.nv12", picture.chroma) && good_;
    }

    void look_closely(const Picture& picture, const Chart& chart) {
        const float error = chart.edge_error();
        // Up to two pixels of error pass. The picture is saved first, so a failed run can still be
        // looked at.
        good_ = picture.save("preview.png") && error <= 2 && good_;
        std::printf("host:     the white patch lies within %.1f pixels of its new place; see "
                    "build/preview.png\n",
                    double{error});
    }
    void set_detail(chip::Detail detail) {
        system_.board.front_end().set_detail(detail);
        system_.board.isp().set_detail(detail);
    }

    bool preview(unsigned pictures) {
        std::printf("The wide camera looks at a colour chart.\n");
        if (!stream_.wait_for_pictures(pictures)) return false;
        std::printf("host:     %u pictures of %ux%u, %s\n", pictures, width, height,
                    good_ ? "each with its metadata, and none outside its buffer" : "not all well");
        return true;
    }
    /// Fine pictures take the models long, and those in the history are still coarse.
    bool turn() {
        std::printf("\nIt turns a little.\n");
        system_.board.scene().pan = 0.05f;
        system_.board.scene().roll = 0.02f;
        set_detail(chip::Detail::fine);
        // After 30 pictures, 31 and 32 come out of the history as they were before the turn, and
        // 33 is the first fine one: 30 + 2 + 1. This must be set before the wait, during which
        // take() compares it.
        fine_picture_ = stream_.pictures() + history + 1;
        return stream_.wait_for_pictures(history + 1);
    }
    bool photograph() {
        std::printf("\nThe host takes a still from the history; the preview goes on.\n");
        if (!stream_.take_still()) return false;
        // The detail falls only after the still is taken, as the still needs fine frames from the
        // history. The two closing previews show that the stream goes on.
        set_detail(chip::Detail::coarse);
        return stream_.wait_for_pictures(2);
    }

    chip::CameraSystem& system_;
    // Built from system_, so it has to be declared after it.
    PreviewStream stream_{system_.camera, wide};
    // Zero until turn() sets it. pictures() is at least 1 when a preview arrives, so nothing is
    // measured before.
    unsigned fine_picture_ = 0;
    bool good_ = true;
};

} // namespace

int main(int argc, char** argv) {
    // atoi() answers 0 for a word that isn't a number.
    const unsigned pictures = argc > 2 ? static_cast<unsigned>(std::atoi(argv[2])) : 30;
    return camera::demo::run(argc, argv, [&](chip::CameraSystem& system) {
        return system.camera.start(1 << wide) && Session(system).run(pictures);
    });
}
