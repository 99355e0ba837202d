// ./run camera-lens

#include "camera/devices/CImageSensor.h"
#include "camera/devices/CStrobeDriver.h"
#include "camera/filters/IC/demo/RawCamera.h"
#include "camera/filters/IC/demo/picture.h"
#include "camera/filters/IC/demo/script.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/port/port.h"

namespace {

constexpr std::uint32_t video_mode = 6, focus_by_hand = 2;
constexpr sRectSize kept = {128, 96};

/// The host does it once the bus is done.
template <typename... Values>
void ask_host(const char* format, Values... values) {
    // The second sleep lets the host act on the line before the script goes on.
    pellum::port::sleep(2);
    CLogger::Print(format, values...);
    pellum::port::sleep(2);
}

/// The first that was exposed wholly after now.
RawCamera::Frame fresh(RawCamera& camera) {
    // Three finished frames may fill the raw buffers and a fourth may be half exposed, so four are
    // dropped and the fifth is returned. Empty ones count too, so a dead stream ends in an empty
    // frame and not in an endless wait.
    for (std::size_t i = 0; i < RawCamera::rawBuffers + 1; ++i)
        camera.Next();
    return camera.Next();
}

// Searches for the sharpest position in steps of 16 and then in finer ones around the best so far,
// and compares it with what optics predict.
bool show_sweep(RawCamera& camera, unsigned millimetres) {
    // The thin-lens equation, with the module's focal length and its µm for a position.
    constexpr double focal = 3.534, travel = 0.5057;
    // For a card at 2000 mm this is about 12, and for one at 300 mm about 83.
    const double expected = 1000 * focal * focal / (millimetres - focal) / travel;
    SAY("");
    SAY("A card at %u cm should be sharpest at position %.0f", millimetres / 10, expected);
    ask_host(raw_card_format, millimetres, 3000u);
    int best = 0;
    double most = 0;
    // An empty frame has no contrast and can't win. Of equal contrasts the first stays.
    const auto look = [&](int position, bool told) {
        camera.filter.FocusPositionSet(0, focus_by_hand, position, true);
        const RawCamera::Frame frame = fresh(camera);
        const double contrast = frame ? middle_of(frame).contrast : 0;
        if (contrast > most) most = contrast, best = position;
        // A contrast of 0.05 draws 30 marks; the string's length limits the bar.
        if (told)
            SAY("    position %3d %.*s", position, static_cast<int>(contrast * 600),
                "##################################################################");
    };
    for (int position = 0; position <= 128; position += 16)
        look(position, true);
    for (const int step : {8, 4, 2}) {
        // Fixed before the two looks, as the first may already change the best. From 80 it tries
        // 72 and 88; if 80 stays, 76 and 84; if 84 wins, 82 and 86.
        const int middle = best;
        look(std::max(middle - step, 0), false);
        look(middle + step, false);
    }
    SAY("    finer steps find %d", best);
    // The last look was beside the best position, so the lens has to go back before the host is
    // asked about it.
    camera.filter.FocusPositionSet(0, focus_by_hand, best, true);
    fresh(camera);
    ask_host("%s", raw_look);
    return std::abs(best - expected) <= 2;
}

bool show_torch(RawCamera& camera) {
    SAY("");
    SAY("At 5 lux the torch lights a card at 30 cm");
    ask_host(raw_card_format, 300u, 5u);
    // Below any level expected of the unlit card, so that the first round passes and sets the
    // measure for the next.
    double last = -1;
    for (const unsigned level : {0, 64, 255}) {
        camera.filter.LEDTorchSet(0, level);
        const RawCamera::Frame frame = fresh(camera);
        if (!frame || middle_of(frame).level <= last) return false;
        last = middle_of(frame).level;
        SAY("    torch at %3u of 255: level %.1f", level, last);
        ask_host("%s", raw_look);
    }
    return camera.filter.LEDTurnOff(0) == 0;
}

bool show_flash(RawCamera& camera) {
    CSystemConfigurator& system = *CSystemConfigurator::Instance();
    CImageSensor& sensor = *camera.filter.DevicesGet().sensor;
    CStrobeDriver* const flash = system.StrobeConfiguratorGet(nullptr, "Flash", 0x343, 0);
    if (flash == nullptr) return false;
    SAY("");
    SAY("The flash is armed for 3500 K, and waits for the sensor's pulse (staged: past the "
        "filter)");
    ask_host(raw_card_format, 1000u, 5u);
    flash->SetCCT(3500, 5);
    flash->SetStrobe(flash->GetCStrMax());
    ask_host("%s", raw_look);
    // Frames from before the change of the card must be gone, or the first two below might not be
    // dark.
    fresh(camera);
    CStrobeDriver::strobe_hi_period_frames = 2;
    unsigned lit = 0; // a bit for each frame
    for (unsigned i = 0; i < 8; ++i) {
        // Asked for after frame 1 was shown and before frame 2 is taken.
        if (i == 2) sensor.FlashOutRequest(true);
        const RawCamera::Frame frame = camera.Next();
        if (!frame) return false;
        const double level = middle_of(frame).level;
        lit |= unsigned{level > 5} << i;
        SAY("    frame %u: level %5.1f%s", frame->frameCount, level, i == 1 ? "; fire!" : "");
    }
    flash->Standby(true);
    // Frames 0, 1, 6 and 7 must be dark, and at least one of 2 to 5 lit: 0b0001'1000, for frames 3
    // and 4, passes.
    return lit != 0 && (lit & 0b1100'0011) == 0;
}

} // namespace

bool raw_script(CImageCaptureWrapper& cameras) {
    RawCamera& camera = wide_camera(cameras, video_mode, kept);
    camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);
    SAY("The wide camera's lens rests");
    ask_host("%s", raw_look);
    if (camera.Start() != 0 || !fresh(camera)) return false;
    SAY("The stream's start wakes it");
    ask_host("%s", raw_look);
    // The first failure skips the later shows, but the stream is still stopped below.
    const bool good = show_sweep(camera, 2000) && show_sweep(camera, 300) && show_torch(camera) &&
                      show_flash(camera);
    const bool stopped = camera.Stop() == 0;
    SAY("");
    SAY("The stop parks the lens");
    // Time for the lens to move before the host looks at it.
    pellum::port::sleep(20);
    ask_host("%s", raw_look);
    return good && stopped;
}
