// camera-faces CAMERA NEURAL [told|used]: the two firmwares find a printed card in the camera's
// pictures and follow it: when it moves, when something hides its eyes, and over a loss of the
// accelerator. Then the host has recorded frames looked at again. Leaves camera-faces.png, with the
// rectangle that the host is told. Last it shows who uses the faces: exposure, focus and the tele
// camera. With a word it does only the first or the last.

#include "camera/neighbour/demo/face_users.h"

#include <cmath>
#include <cstdio>
#include <cstring>
#include <memory>

namespace {

using neighbour::FaceWatch;
using Card = FaceWatch::Card;

// The comma makes the value false, so that "condition || fault(...)" prints only where the
// condition fails.
bool fault(const char* text) { return std::printf("FAULT:    %s\n", text), false; }

/// The last of so many lists has that many faces.
bool follow(FaceWatch& it, unsigned lists, std::uint32_t faces) {
    // Only the last list is judged. Those before it give the detector and the tracker time.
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
    // Turns the detector's pixels into the scene's lengths: for a card 0.2 wide, 20 pixels are 20
    // / 80 * 0.2 = 0.05 a frame.
    const float step = speed / 80 * size; // the card is 80 wide
    // It goes on from where the card is, so a second run starts without a jump.
    float x = it.card.x, direction = 1;
    const std::uint32_t id = it.last().id;
    it.on_frame_end = [&] {
        // The turn comes before the step that would pass the reach, so a card that starts within
        // it stays within it.
        if (std::abs(x + direction * step) > reach) direction = -direction;
        it.hold({x += direction * step, 0, size});
    };
    const std::uint32_t first = it.last_told;
    const bool passed = it.pass(lists);
    it.on_frame_end = nullptr;
    // The callback is gone by now, as it refers to x and direction. The further pictures are for
    // frames whose list came before their picture; without them the last lists would have nothing
    // to be compared with.
    if (!passed || !it.stream.wait_for_pictures(4)) return fault("the host is told of no faces");

    unsigned told = 0, right = 0;
    bool keeps = true, recovers = true;
    for (auto at = it.frames.upper_bound(first); at != it.frames.end(); ++at) {
        const FaceWatch::Frame& frame = at->second;
        // A frame can be judged only when both its list and its picture have arrived.
        if (!frame.is_told || !frame.is_shown) continue;
        const float tenth = (frame.card.right - frame.card.left) / 10;
        const bool isRight = frame.faces == 1 && frame.face.is_near(frame.card, tenth);
        ++told;
        right += isRight;
        keeps = keeps && frame.id == id;
        // Between two runs of the detector the tracker may lag behind. In a frame that was
        // searched the rectangle has to be right.
        recovers = recovers && (isRight || !frame.was_searched);
    }
    std::printf(
        "host:     by %.0f pixels a frame: it is where the host is told in %u of %u lists\n",
        double{speed}, right, told);
    if (!keeps) return fault("the card has lost its identifier");
    if (!recovers) return fault("the detector doesn't put it right");
    // Nine in ten, in whole numbers: of 25 lists 23 are enough (230 against 225), and 22 are not
    // (220).
    return 10 * right >= 9 * told || fault("too often it is elsewhere");
}

/// Something is before the card for so many frames. Prints its number in each list, in brackets
/// while it is hidden, with a star where the detector has run.
std::vector<FaceWatch::Frame> hide(FaceWatch& it, float size, decltype(Card::is) what,
                                   unsigned frames) {
    // Waits for a list in which the detector has run, so that hiding starts at a known point of
    // its cycle. hide_all counts the runs that fall in the hidden frames, and those counts depend
    // on this start.
    while (it.pass(1) && !it.last().was_searched) {
    }
    const std::uint32_t first = it.last_told;
    unsigned ended = 0;
    it.on_frame_end = [&] {
        // Covered at the second frame end and uncovered that many ends later: for three frames, at
        // ended 1 and at ended 4.
        if (ended == 1) it.hold({0, 0, size, what});
        if (ended == 1 + frames) it.hold({0, 0, size});
        ++ended;
    };
    // Twelve lists more than are hidden, to show whether the card is found again. If they don't
    // come, the result is empty, which hide_all's tests turn down.
    const bool passed = it.pass(frames + 12);
    it.on_frame_end = nullptr;

    std::vector<FaceWatch::Frame> told;
    std::printf("camera:  ");
    for (auto at = it.frames.upper_bound(first); passed && at != it.frames.end(); ++at) {
        const FaceWatch::Frame& frame = at->second;
        if (!frame.is_told || !frame.is_shown) continue;
        told.push_back(frame);
        const std::string number =
            (frame.faces != 0 ? std::to_string(frame.id) : "-") + (frame.was_searched ? "*" : "");
        std::printf(frame.has_eyes ? " %s" : " (%s)", number.c_str());
    }
    std::printf("\n");
    return told;
}

bool hide_all(FaceWatch& it, float size) {
    using Frame = FaceWatch::Frame;
    // The number before anything is hidden; the first two trials are measured against it.
    const std::uint32_t id = it.last().id;
    const auto is_same = [id](const Frame& frame) { return frame.faces == 1 && frame.id == id; };
    const auto is_hidden = [](const Frame& frame) { return !frame.has_eyes; };
    const auto runs_while_hidden = [](const std::vector<Frame>& told) {
        return std::ranges::count_if(
            told, [](const Frame& frame) { return !frame.has_eyes && frame.was_searched; });
    };

    std::printf("\nA band hides its eyes for three frames.\n");
    const std::vector<Frame> briefly = hide(it, size, Card::no_eyes, 3);
    // Exactly one run of the detector must fall in the hidden frames, or the trial would prove
    // nothing. One miss may not cost the number, so every frame has to have it.
    if (runs_while_hidden(briefly) != 1 || !std::ranges::all_of(briefly, is_same))
        return fault("it has lost its number");

    std::printf("For eight, in which the detector misses it twice.\n");
    const std::vector<Frame> longer = hide(it, size, Card::no_eyes, 8);
    // The first frame without the old number, and from there the first that has a face. If nothing
    // was lost, both are the end of the list.
    const auto lost = std::ranges::find_if_not(longer, is_same);
    const auto found =
        std::find_if(lost, longer.end(), [](const Frame& frame) { return frame.faces != 0; });
    // The loss has to come in the very frame of the second miss: two searched frames are hidden in
    // all, and both lie at or before the lost one. The test against the end stands before lost is
    // read or stepped past. The card must then come back in a searched frame and with a new
    // number.
    if (runs_while_hidden(longer) != 2 || lost == longer.end() || !lost->was_searched ||
        runs_while_hidden({longer.begin(), lost + 1}) != 2 || found == longer.end() ||
        !found->was_searched || found->id == id)
        return fault("it should be lost then, and come back as another");

    std::printf("It is away for two.\n");
    const std::vector<Frame> away = hide(it, size, Card::away, 2);
    // The first frame without the card must already tell of no face; the detector's two misses
    // aren't waited for here.
    const auto gone = std::ranges::find_if(away, is_hidden);
    return (gone != away.end() && gone->faces == 0) || fault("it should be lost at once");
}

/// The same faces are told, and the tracker knew the same before.
bool is_alike(const std::vector<std::byte>& one, const std::vector<std::byte>& other) {
    const auto same = [&](std::size_t at, std::size_t size) {
        return std::memcmp(&one[at], &other[at], size) == 0;
    };
    // The section's offset counts from the end of the results. Both lists must therefore have been
    // delivered with the debug data, for which replay starts the stream with larger buffers.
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
    // The stream stops first, because the lists grow with the debug data and it has to start again
    // with buffers of that size.
    if (!it.stream.stop() || !it.camera.camera.ask<CISP_CMD_RPC_ENABLE>({.enable = 1}) ||
        !set(0x1B02, debug_data) || !set(0x1B14, 1) || !it.start(kesto::size_with_debug_data))
        return false;
    // The card creeps on while it is recorded, so that one recorded frame differs from the next
    // and can't be taken for it.
    it.on_frame_end = [&] { it.hold({it.card.x + 0.005f, 0, size}); };
    std::vector<std::vector<std::byte>> recorded;
    if (!it.pass(8)) return false;
    for (std::uint32_t n = 0; n < frames; ++n) {
        if (!it.pass(1)) return false;
        recorded.push_back(it.list);
    }
    it.on_frame_end = nullptr;
    // The live picture is empty during the replay. A face in a list can then only come from a
    // recording.
    it.hold({0, 0, size, Card::away});

    if (!set(0x1B10, 1)) return false;
    unsigned alike = 0;
    for (const auto& file : recorded) {
        auto& files = it.camera.camera.rpc().files;
        files.clear();
        // The host can't tell at which frame the firmware will next ask for a file, so it lays the
        // same one under the next twelve names: after frame 40, those of 41 to 52. The files of
        // the recording before are removed first.
        const std::uint32_t next = it.frames.rbegin()->first + 1;
        for (std::uint32_t frame = next; frame < next + 12; ++frame)
            files["/Replay/ac-" + std::to_string(frame) + ".kstm"] = file;
        if (!it.pass(2)) return false; // the first may have been under way
        alike += is_alike(it.list, file);
    }
    std::printf("host:     %u of %u recorded frames have the same faces again\n", alike, frames);
    // The lists can't shrink while their buffers are lent.
    return alike == frames && set(0x1B10, 0) && it.stream.stop() && set(0x1B02, 0);
}

bool show_what_is_told(FaceWatch& it) {
    std::printf("The host binds the camera to the accelerator, and holds up a printed card.\n");
    it.hold({-0.2f, 0});
    if (!it.start() || !follow(it, 15, 1)) return false;
    const FaceWatch::Box& box = it.last().card;
    // The card is held up at the width 0.2 and measured in the picture, then scaled to 80 of the
    // detector's pixels. If scale were 3 and the card 300 wide, the size would be 0.2 * 240 / 300
    // = 0.16.
    const float size = 0.2f * 80 * FaceWatch::scale / (box.right - box.left);

    std::printf("\nIt is 80 of the detector's pixels wide, and moves.\n");
    it.hold({0, 0, size});
    if (!it.pass(10) || !run(it, size, 9, 25) || !run(it, size, 20, 25)) return false;

    // hide holds the card in the middle, so it is brought there and followed for five lists before
    // its number is noted.
    it.hold({0, 0, size});
    if (!it.pass(5) || !hide_all(it, size)) return false;

    std::printf("\nThe host unbinds the accelerator in mid-stream, and binds it again.\n");
    // Lists have to keep coming while the accelerator is away, only without faces; follow fails if
    // they stop.
    if (!it.unbind() || !follow(it, 3, 0) || !it.bind() || !follow(it, 10, 1)) return false;
    std::printf("host:     no frame of the preview was lost\n");
    it.save_next_as = "camera-faces.png";
    // missing is tested after the binding and unbinding. The name was set before this pass, so the
    // picture that arrives in it is the one saved.
    if (it.missing != 0 || !it.pass(1) || !it.is_saved) return false;
    std::printf("host:     the last frame is in build/camera-faces.png\n");

    std::printf("\nThe host records ten frames, and has them looked at again.\n");
    // It comes last because it stops the stream and changes what the lists hold.
    return replay(it, size);
}

bool show_who_uses_it(FaceWatch& it) {
    std::printf("\nSomebody comes from 2 m to 40 cm, beside a bright window.\n");
    if (!neighbour::come_near(it)) return fault("exposure or focus doesn't keep to the face");

    std::printf("\nThe tele camera runs in step with the wide one, which finds the faces.\n");
    // come_near leaves the stream running, and the pair of cameras needs it stopped.
    return (it.stream.stop() && neighbour::tell_of_partner(it)) ||
           fault("the tele camera doesn't tell where its picture has the card");
}

} // namespace

int main(int argc, char** argv) {
    // The cores are declared before the FaceWatch that refers to them, so they outlive it.
    chip::monitor::Core camera({.name = "camera-fw", .lent_memory = neighbour::shared_base}),
        neural({.name = "neural-fw", .lent_memory = neighbour::shared_base});
    if (argc < 3 || !camera.load(argv[1]) || !neural.load(argv[2])) return 2;
    const std::string_view part = argc > 3 ? argv[3] : "";
    const auto faces = std::make_unique<FaceWatch>(camera, neural);
    // Each step needs the one before, and the first that fails skips the rest. Without a word both
    // parts run; "used" leaves out the first, "told" the second.
    const bool good = faces->boot(1 << FaceWatch::wide) && faces->bind() &&
                      (part == "used" || show_what_is_told(*faces)) &&
                      (part == "told" || show_who_uses_it(*faces)) && faces->unbind();
    if (!good) std::printf("%sThe firmwares haven't done that.\n", faces->log.c_str());
    // The cores stop while the host's objects still exist. The exit code is 2 for missing or
    // unloadable images, 1 for a failed show.
    camera.switch_off();
    neural.switch_off();
    return good ? 0 : 1;
}
