// camera-faces CAMERA NEURAL: the two firmwares find a printed card in the camera's pictures and
// follow it: when it moves, when something hides its eyes, and over a loss of the accelerator. Then
// the host has recorded frames looked at again. Leaves camera-faces.png, with the rectangle that
// the host is told.

#include "camera/neighbour/host/FaceWatch.h"

#include <cmath>
#include <cstdio>
#include <cstring>
#include <memory>

namespace {

using neighbour::FaceWatch;
using Card = FaceWatch::Card;

bool fault(const char* text) { return std::printf("FAULT:    %s\n", text), false; }

/// The last of so many lists has that many faces.
bool follow(FaceWatch& it, unsigned lists, std::uint32_t faces) {
    if (!it.pass(lists)) return fault("the host is told of no faces");
    const FaceWatch::Frame& last = it.last();
    std::printf("camera:   frame %u: %u face%s", it.last_told, last.faces,
                last.faces == 1 ? "" : "s");
    if (last.faces != 0)
        std::printf(", number %u at (%.0f, %.0f), %.0f pixels wide", last.id,
                    double{last.face.left}, double{last.face.top},
                    double{last.face.right - last.face.left});
    std::printf("\n");
    return last.faces == faces || fault("that isn't what is there");
}

/// The card runs to and fro by so many of the detector's pixels a frame.
bool run(FaceWatch& it, float size, float speed, unsigned lists) {
    constexpr float reach = 0.35f;        // to both sides
    const float step = speed / 80 * size; // the card is 80 wide
    float x = it.card.x, direction = 1;
    const std::uint32_t id = it.last().id;
    it.on_frame_end = [&] {
        if (std::abs(x + direction * step) > reach) direction = -direction;
        it.hold({x += direction * step, 0, size});
    };
    const std::uint32_t first = it.last_told;
    const bool passed = it.pass(lists);
    it.on_frame_end = nullptr;
    if (!passed || !it.stream.wait_for_pictures(4)) return fault("the host is told of no faces");

    unsigned told = 0, right = 0;
    bool keeps = true, recovers = true;
    for (auto at = it.frames.upper_bound(first); at != it.frames.end(); ++at) {
        const FaceWatch::Frame& frame = at->second;
        if (!frame.is_told || frame.card.right == 0) continue;
        const float tenth = (frame.card.right - frame.card.left) / 10;
        const bool isRight = frame.faces == 1 && frame.face.is_near(frame.card, tenth);
        ++told;
        right += isRight;
        keeps = keeps && frame.id == id;
        recovers = recovers && (isRight || !frame.was_searched);
        std::printf("%u%s: %.0f %.0f %.0f %.0f | %.0f %.0f %.0f %.0f id %u\n", at->first,
                    frame.was_searched ? "*" : "", frame.card.left, frame.card.top,
                    frame.card.right, frame.card.bottom, frame.face.left, frame.face.top,
                    frame.face.right, frame.face.bottom, frame.id);
    }
    std::printf(
        "host:     by %.0f pixels a frame: it is where the host is told in %u of %u lists\n",
        double{speed}, right, told);
    if (!keeps) return fault("the card has lost its identifier");
    if (!recovers) return fault("the detector doesn't put it right");
    return 10 * right >= 9 * told || fault("too often it is elsewhere");
}

/// Something is before the card for so many frames. Until the detector has run in just as many of
/// them as it should.
bool hide(FaceWatch& it, float size, decltype(Card::is) what, unsigned frames, unsigned runs) {
    constexpr unsigned tries = 10;
    for (unsigned wait = 0; wait < tries; ++wait) {
        if (!it.pass(10)) return false;
        const std::uint32_t id = it.last().id, first = it.last_told;
        while (!it.last().was_searched)
            if (!it.pass(1)) return false;
        unsigned ended = 0;
        it.on_frame_end = [&] {
            if (ended == wait) it.hold({0, 0, size, what});
            if (ended == wait + frames) it.hold({0, 0, size});
            ++ended;
        };
        const bool passed = it.pass(wait + frames + 10);
        it.on_frame_end = nullptr;
        if (!passed) return false;

        unsigned hidden = 0, searched = 0;
        std::string story;
        for (auto at = it.frames.upper_bound(first); at != it.frames.end(); ++at) {
            const FaceWatch::Frame& frame = at->second;
            hidden += !frame.has_eyes;
            searched += !frame.has_eyes && frame.was_searched;
            story += frame.has_eyes ? "" : "-";
            story += !frame.is_told ? "." : frame.faces == 0 ? "0" : frame.id == id ? "i" : "n";
            if (frame.was_searched) story += "*";
        }
        std::printf("%u hidden, %u searched: %s\n", hidden, searched, story.c_str());
        if (searched == runs) return true;
    }
    return fault("the detector never ran so");
}

/// The same faces are told, and the tracker knew the same before.
bool is_alike(const std::vector<std::byte>& one, const std::vector<std::byte>& other) {
    const auto same = [&](std::size_t at, std::size_t size) {
        return std::memcmp(&one[at], &other[at], size) == 0;
    };
    const auto& tracker = kesto::debug_layout.sections[KESTO_DEBUG_TRK_EXT_STATE];
    return same(offsetof(sCIspKestoResults, faces), sizeof(sCIspKestoResults::faces)) &&
           same(sizeof(sCIspKestoResults) + tracker.offset, sizeof(sCIspKestoDebugTrkExtState));
}

/// The host puts what it has recorded in the place of the frames to come.
bool replay(FaceWatch& it, float size) {
    constexpr std::uint32_t debug_data = 1 << 4, frames = 10;
    const auto set = [&](std::uint32_t property, std::uint32_t value) {
        return bool{it.camera.camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(
            FaceWatch::wide, {.property = property, .value = value})};
    };
    if (!it.stream.stop() || !set(0x1B02, debug_data) || !set(0x1B14, 1) ||
        !it.start(kesto::size_with_debug_data))
        return false;
    it.on_frame_end = [&] { it.hold({it.card.x + 0.005f, 0, size}); };
    std::vector<std::vector<std::byte>> recorded;
    if (!it.pass(8)) return false;
    for (std::uint32_t n = 0; n < frames; ++n) {
        if (!it.pass(1)) return false;
        recorded.push_back(it.list);
    }
    it.on_frame_end = nullptr;
    it.hold({0, 0, size, Card::hidden});

    if (!set(0x1B10, 1)) return false;
    unsigned alike = 0;
    for (const auto& file : recorded) {
        auto& files = it.camera.camera.rpc().files;
        files.clear();
        const std::uint32_t next = it.frames.rbegin()->first + 1;
        for (std::uint32_t frame = next; frame < next + 12; ++frame)
            files["/Replay/ac-" + std::to_string(frame) + ".kstm"] = file;
        if (!it.pass(2)) return false; // the first may have been under way
        alike += is_alike(it.list, file);
    }
    std::printf("host:     %u of %u recorded frames have the same faces again\n", alike, frames);
    return alike == frames && set(0x1B10, 0) && set(0x1B02, 0) && it.stream.stop();
}

bool show(FaceWatch& it) {
    std::printf("The host binds the camera to the accelerator, and holds up a printed card.\n");
    it.hold({-0.2f, 0});
    if (!it.boot() || !it.start() || !it.bind() || !follow(it, 30, 1)) return false;
    const FaceWatch::Box& box = it.last().card;
    std::printf("shown: %.0f %.0f %.0f %.0f eyes %d\n", box.left, box.top, box.right, box.bottom,
                it.last().has_eyes);
    const float size = 0.2f * 80 * FaceWatch::scale / (box.right - box.left);

    std::printf("\nIt is 80 of the detector's pixels wide, and moves.\n");
    it.hold({0, 0, size});
    if (!it.pass(10) || !run(it, size, 9, 40) || !run(it, size, 20, 40)) return false;

    std::printf("\nSomething hides its eyes.\n");
    it.hold({0, 0, size});
    if (!it.pass(10) || !hide(it, size, Card::no_eyes, 3, 1) ||
        !hide(it, size, Card::no_eyes, 8, 2) || !hide(it, size, Card::hidden, 8, 1))
        return false;

    std::printf("\nThe host unbinds the accelerator in mid-stream, and binds it again.\n");
    if (!it.unbind() || !follow(it, 3, 0) || !it.bind() || !follow(it, 10, 1)) return false;
    std::printf("host:     no frame of the preview was lost\n");
    it.save_next_as = "camera-faces.png";
    if (it.missing != 0 || !it.pass(1) || !it.is_saved) return false;
    std::printf("host:     the last frame is in build/camera-faces.png\n");

    std::printf("\nThe host records ten frames, and has them looked at again.\n");
    return replay(it, size) && it.unbind();
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core camera({.name = "camera-fw", .lent_memory = neighbour::shared_base}),
        neural({.name = "neural-fw", .lent_memory = neighbour::shared_base});
    if (argc < 3 || !camera.load(argv[1]) || !neural.load(argv[2])) return 2;
    const auto faces = std::make_unique<FaceWatch>(camera, neural);
    const bool good = show(*faces);
    if (!good) std::printf("%sThe firmwares haven't done that.\n", faces->log.c_str());
    camera.switch_off();
    neural.switch_off();
    return good ? 0 : 1;
}
