/*
 * Plays two scenes to a FaceWatch and judges what the camera's firmware makes of the faces.
 * come_near walks a card up to the lens once for each metering mode, compares how far exposure is
 * off, then starts a focus search and compares the distance in focus with the card's.
 * tell_of_partner runs a pair of cameras on the same host instead, and compares the rectangle in
 * the tele camera's face lists with the card in its pictures. Scenes change in on_frame_end, which
 * is called while pass waits. Such callbacks refer to locals, so they are taken away before those
 * locals end.
 */
#include "camera/neighbour/demo/face_users.h"

#include "camera/demo/TwoCameras.h"
#include "camera/records/exposure/settings.h"
#include "camera/records/faces/faces.h"
#include "camera/records/focus/states.h"

#include <cmath>
#include <cstdio>

namespace neighbour {

namespace {

constexpr std::uint16_t wide = FaceWatch::wide;
constexpr float far = 2, near = 0.4f; // metres

/// He stands before a cupboard in shadow, and beside a bright window.
void show_visitor(FaceWatch& it, float metres) {
    // In metres. face_card wants the width as seen from the lens, so it is divided by the
    // distance: 0.14 at 2 m, 0.7 at 0.4 m.
    constexpr float size = 0.28f;
    it.camera.board.scene().surfaces =
        chip::subjects::room() + chip::subjects::face_card(-0.25f, 0, size / metres, metres);
}

/// Smoothly. Where he jumps, the tracker takes the window for his face until the detector has run
/// twice, and exposure follows it.
bool let_him_come(FaceWatch& it) {
    // Each frame leaves 95 % of the distance, so 2 m becomes 0.4 m in the 32nd step. std::max then
    // gives exactly near, which ends the loop below.
    constexpr float a_frame = 0.95f;
    // The second walk would otherwise begin with the card of the first still close to the lens.
    it.camera.board.scene().surfaces = chip::subjects::room();
    if (!it.pass(8)) return false;
    float metres = far;
    it.on_frame_end = [&] { show_visitor(it, metres = std::max(metres * a_frame, near)); };
    while (metres > near && it.pass(1)) {
    }
    // The callback refers to metres, which ends with this function. The card stays at 0.4 m for
    // the 15 lists that follow, so that exposure is measured at rest.
    it.on_frame_end = nullptr;
    return it.pass(15);
}

/// By how many stops the near card is off exposure's target, in the tiles that it covers.
double error_of(const sCIspMetaDataSharedAE& ae) {
    // Ten rows of seven columns, 70 tiles. The tiles lie row by row, numTilesX to a row, so the
    // grid needs at least 13 rows and 9 columns.
    unsigned sum = 0, tiles = 0;
    for (unsigned row = 3; row < 13; ++row)
        for (unsigned column = 2; column < 9; ++column, ++tiles)
            sum += ae.tileLuma[row * ae.numTilesX + column];
    const double luma = double(sum) / tiles;
    std::printf("the card has %.0f of %u", luma, unsigned{ae.targetBrightness});
    // Twice the target and half of it both count as 1 stop. A black card gives infinity, which is
    // never the smaller error.
    return std::abs(std::log2(luma / ae.targetBrightness));
}

/// In the window that the host gives to faces. Comes back when the search has ended.
bool focus_on_face(FaceWatch& it) {
    constexpr std::uint16_t last_window = 15;
    constexpr std::uint32_t with_faces = 2;
    constexpr unsigned patience = 200; // frames
    chip::CameraHost& host = it.camera.camera;
    if (!host.ask<CISP_CMD_VEMRA_CH_AF_WINDOW_FD_CONFIG>(wide, {.first = last_window}) ||
        !host.ask<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>(wide, {.value = {1}}) ||
        !host.ask<CISP_CMD_CH_AF_NEWCBAFSTATS_SET>(wide, {.value = {1}}) ||
        !host.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(wide, {.value = {.strictness = with_faces}}))
        return false;
    // The status is idle before the search as well as after it. So idle ends the loop only once
    // another status has been seen, and 200 pictures without that are a failure.
    bool searched = false;
    for (unsigned n = 0; !searched || it.focus.focusStatus != AF_STATUS_IDLE; ++n) {
        if (n == patience || !it.stream.wait_for_pictures(1)) return false;
        searched = searched || it.focus.focusStatus != AF_STATUS_IDLE;
    }
    return it.pass(3);
}

} // namespace

bool come_near(FaceWatch& it) {
    if (!it.start()) return false;
    double errors[2];
    // The flag is also the index into errors. Faces come second, so that this mode is in force,
    // and the card still at 0.4 m, when the focus search begins.
    for (const bool by_faces : {false, true}) {
        const std::uint8_t mode = by_faces ? METERING_MODE_FACES : METERING_MODE_MATRIX;
        if (!it.camera.camera.ask<CISP_CMD_VEMRA_CH_AE_METERING_MODE_SET>(wide, {.value = mode}) ||
            !let_him_come(it))
            return false;
        std::printf("camera:   metering by %s, ", by_faces ? "faces" : "the whole picture");
        errors[by_faces] = error_of(it.exposure);
        std::printf(": %.2f stops off\n", errors[by_faces]);
    }
    if (!focus_on_face(it)) return false;
    // The lens is asked for its dioptres over the last tick of the clock; their reciprocal is
    // metres, 2.5 being 0.4 m. The test at the end allows 15 %, so about 0.34 m to 0.46 m.
    const std::uint64_t now = it.camera.board.clock().now();
    const double sharp = 1 / it.camera.cameras.actuator(wide).dioptres(now - 1, now);
    std::printf("camera:   the lens rests at %u, where %.2f m are sharp\n",
                unsigned{it.focus.lensPosition}, sharp);
    return errors[true] < errors[false] && std::abs(sharp / near - 1) < 0.15;
}

bool tell_of_partner(FaceWatch& it) {
    constexpr std::uint32_t binned = 8, every_frame = 1;
    chip::CameraHost& host = it.camera.camera;
    camera::demo::TwoCameras pair(host);
    constexpr std::uint16_t tele = pair.tele;
    // Overwritten by each picture and each list, so after pass they hold the latest of both.
    FaceWatch::Box card, face;
    std::uint32_t faces = 0;
    chip::PreviewStream& stream = pair.cameras[tele].stream;
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const chip::HeldTime held(it.camera.host.coprocessor());
        card = FaceWatch::find_card(picture);
    };
    stream.on_delivery = [&](const chip::CameraHost::Delivery& delivery) {
        const auto list = delivery.of(CISP_POOL_FD);
        // A list that is too short for its header is passed over, and the count of the one before
        // stays.
        if (!delivery.pin || list.size() < sizeof(sCIspFDProcDescr)) return;
        faces = reinterpret_cast<const sCIspFDProcDescr*>(list.data())->faceCount;
        // The first face follows the header directly, and may be read only if there is one.
        // Without any, the last rectangle stays, but the count of 0 fails the test at the end.
        if (faces == 0) return;
        const sCIspFDRect& rect =
            reinterpret_cast<const sCIspFDProcFaceDescr*>(&list[sizeof(sCIspFDProcDescr)])->rect;
        face = {float(rect.x), float(rect.y), float(rect.x) + float(rect.width),
                float(rect.y) + float(rect.height)};
    };
    // Detection has to be on, and four buffers lent for its lists, before the camera starts.
    pair.before_start = [&](std::uint16_t camera) {
        return host.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(camera, {.value = 1}) &&
               host.ask<CISP_CMD_CH_FACE_DETECTION_START>(camera) &&
               host.lend(camera, CISP_POOL_FD, 4, {sizeof(sCIspKestoResults)});
    };
    it.hold({0.06f, -0.04f, 0.15f});
    if (!pair.start(binned, every_frame) || !pair.pass(30)) return false;
    const auto print = [](const char* what, const FaceWatch::Box& box) {
        std::printf("%s from (%.0f, %.0f) to (%.0f, %.0f)", what, double{box.left}, double{box.top},
                    double{box.right}, double{box.bottom});
    };
    print("host:     the tele camera shows the card", card);
    print("\n          and tells of it", face);
    std::printf("\n");
    // Each edge may be off by a tenth of the card's width: 20 pixels for a card of 200.
    return pair.stop() && faces == 1 && face.is_near(card, (card.right - card.left) / 10);
}

} // namespace neighbour
