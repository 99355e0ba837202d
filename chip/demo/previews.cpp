/*
 * Sets up a preview stream and turns what it delivers into pictures, readings and faces for the
 * listeners. start() sends the camera its commands in a fixed order; from then on the stream calls
 * take() with pictures and take_faces() with deliveries. take() also counts the gaps between
 * frames and keeps the newest metadata, from which turn_at() finds the moment of the scene that a
 * frame shows. A view with a zoom above 1 adds phase focus, scaling and face detection to the
 * chain.
 */
#include "chip/demo/previews.h"

#include "camera/filters/AICam/wire.h"
#include "camera/records/host/metadata.h"
#include "chip/host/camera/phase_engine.h"
#include "chip/host/camera/shading.h"

namespace chip::demo {

namespace {

constexpr std::uint16_t wide = 0;

// Copies luma row by row, since the stride may be longer than the width. Chroma comes as
// alternating bytes in rows of the same stride: plane 1 takes offsets 0, 2, 4 of a row, plane 2
// takes 1, 3, 5.
VideoPicture planes_of(const PreviewStream::Picture& preview) {
    VideoPicture picture(preview.width, preview.height);
    for (unsigned y = 0; y < picture.height; ++y)
        std::memcpy(picture.line(0, y).data(), &preview.luma[y * preview.stride], picture.width);
    for (const unsigned plane : {1, 2})
        for (unsigned y = 0; y < picture.height_of(plane); ++y)
            for (std::size_t at = y * preview.stride + plane - 1;
                 std::uint8_t & sample : picture.line(plane, y)) {
                sample = std::to_integer<std::uint8_t>(preview.chroma[at]);
                at += 2;
            }
    return picture;
}

} // namespace

// Both callbacks capture this, so the object must stay where it was built while the stream can
// call them.
Previews::Previews(CameraSystem& camera, const View& view)
    : system_(camera), stream_(camera_, wide), view_(view) {
    stream_.on_picture = [this](const PreviewStream::Picture& it) { take(it); };
    stream_.on_delivery = [this](const CameraHost::Delivery& it) { take_faces(it); };
}

bool Previews::start() {
    constexpr unsigned buffers = 6;
    // A new stream may count its frames from elsewhere. Without the reset, the jump from the last
    // stream's number would be taken for missing frames. count_ and missing_ run on across
    // streams.
    last_frame_.reset();
    reading_ = {};
    // The sensor's model counts its cells across the whole view. A close-up needs more, or the
    // face's mouth gets too pale for the detector.
    set_detail(Detail::coarse);
    // The first refusal ends the chain, and nothing after it is sent. Help with focusing is
    // offered before the camera starts, while focus_by_phase() waits until the stream runs. Equal
    // upper and lower limits, 30 << 8 = 7680, hold the rate at 30 frames a second.
    return check(
        (!is_close() || help_to_focus()) && camera_.start(1 << wide) &&
            start_shading_and_tones(camera_, wide) &&
            stream_.configure(view_.configuration, view_.width, view_.height) &&
            camera_.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(wide, {.value = frame_rate << 8}) &&
            camera_.ask<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(wide, {.value = frame_rate << 8}) &&
            (!is_close() || (zoom_in() && look_for_faces())) &&
            (!is_steady_ || switch_stabiliser()) && stream_.start(buffers) &&
            (!is_close() || focus_by_phase()),
        "the camera doesn't stream");
}

// The factor is sent in steps of 1/1024: 2.875 becomes 2944. It has to fit 16 bits, so a zoom must
// stay below 64.
bool Previews::zoom_in() {
    constexpr float unity = 1024;
    return bool{camera_.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(
        wide, {.value = static_cast<std::uint16_t>(view_.zoom * unity)})};
}

// The results come back in the buffers lent here, each as large as one sCIspKestoResults, and
// take_faces() reads them from the same pool.
bool Previews::look_for_faces() {
    constexpr unsigned buffers = 4;
    return camera_.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(wide, {.value = 1}) &&
           camera_.ask<CISP_CMD_CH_FACE_DETECTION_START>(wide) &&
           camera_.lend(wide, CISP_POOL_FD, buffers, {sizeof(sCIspKestoResults)});
}

/// By itself the firmware measures only some tiles in each frame, and sees a new scene late.
bool Previews::help_to_focus() {
    constexpr std::uint32_t calls = 1;
    // The host begins to serve before the firmware is told that it may call, so that its first
    // call finds an answer.
    chip::serve_phase_engine(camera_.rpc());
    return bool{camera_.ask<CISP_CMD_RPC_ENABLE>({.enable = calls | chip::phase_engine_offered})};
}

bool Previews::focus_by_phase() {
    constexpr std::uint32_t correct_and_collect = 0x7E;
    constexpr float looked_at = 0.6f; // of the frame, for which a third of the pixels is enough
    system_.board.show_focus_pixels(looked_at);
    return camera_.ask<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>(wide, {.value = correct_and_collect}) &&
           camera_.ask<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>(wide, {.value = {1}}) &&
           camera_.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(
               wide, {.value = {.focusPixelsEnable = 1, .id = 1}});
}

bool Previews::switch_stabiliser() {
    // The firmware knows no focal length for this lens: the host has it from the factory.
    constexpr unsigned unit = 65536, half_width = 4224 / 2;
    // Half the picture's width divided by the lens's field gives the focal length in pixels, then
    // in steps of 1/65536. A field of 0.66 would give 3200 pixels, sent as about 209715200. From
    // 32768 pixels on, the value would overflow its 32 bits.
    const auto pixels =
        static_cast<std::int32_t>(half_width / system_.board.scene().optics[wide].field * unit);
    sLensCalibrationWords lens = {};
    lens.lensCoefficients[1] = lens.lensCoefficients[3] = pixels;
    // The calibration goes first, so that the stabiliser has the focal length when it is switched
    // on.
    return camera_.ask<CISP_CMD_CH_SENSOR_LENS_CALIBRATION_DATA_SET>(wide, {.value = lens}) &&
           camera_.ask<CISP_CMD_CH_VIS_CONTROL>(wide, {.first = 1, .second = 1});
}

bool Previews::stop() { return check(stream_.stop() && camera_.stop(), "the camera doesn't stop"); }

// The listener runs before reading_ and missing_ are brought up to date: within on_picture,
// count() includes this picture, but reading() still tells of an earlier one.
void Previews::take(const PreviewStream::Picture& picture) {
    const HeldTime held(system_.host.coprocessor());
    ++count_;
    on_picture(planes_of(picture));
    const HostBlock block(picture.metadata.data(), picture.metadata.size());
    const std::uint32_t frame = block.header()->frameCount;
    // After frame 7, frame 10 adds 10 - 7 - 1 = 2. The first frame of a stream is compared with
    // its own number less one, and adds 0. Unsigned arithmetic keeps this right when the count
    // wraps to 0. An overrun picture counts as well, though it has come.
    missing_ += picture.overrun + (frame - last_frame_.value_or(frame - 1) - 1);
    last_frame_ = frame;
    reading_.frame = frame;
    reading_.began_at = block.header()->timestamp.value();
    // A section that the block lacks leaves the former value in place, so parts of a reading can
    // be older than its frame number. Focus must also be marked as valid.
    if (const auto* it = block.section<sCIspMetaDataSharedAE>()) reading_.exposure = *it;
    if (const auto* it = block.section<sCIspMetaDataSharedAWB>()) reading_.balance = *it;
    if (const auto* it = block.section<sCIspMetaDataSharedAF>(); it && it->metaDataValid)
        reading_.focus = *it;
}

void Previews::take_faces(const CameraHost::Delivery& delivery) {
    const std::span<const std::byte> bytes = delivery.of(CISP_POOL_FD);
    // The size is checked before the bytes are read as a structure, and the number of faces before
    // the first one is touched.
    if (!delivery.pin || bytes.size() < sizeof(sCIspKestoResults)) return;
    const auto& it = *reinterpret_cast<const sCIspKestoResults*>(bytes.data());
    if (it.numFaces == 0) return;
    const auto& [x, y, across, down] = it.faces[0].face;
    // The detector has a picture size of its own. If that is 704 wide and the preview 352, the
    // scale is 0.5, and a face at x = 200, 100 across, spans 100 to 150. The same scale serves
    // both axes, so the two pictures must have the same proportions.
    const float scale = static_cast<float>(view_.width) / static_cast<float>(it.outputWidth);
    const auto scaled = [scale](std::int32_t at) { return scale * static_cast<float>(at); };
    on_face({it.frameNumber, scaled(x), scaled(y), scaled(x + across), scaled(y + down)});
}

void Previews::set_detail(Detail detail) {
    // More cells than the preview has columns would only refine what nobody looks at.
    const auto cells = static_cast<std::uint32_t>(std::min(detail, Detail{view_.width}));
    // The front end covers the whole view, of which the preview shows 1/zoom, so it needs zoom
    // times the cells: at most 352 for the close-up's preview, and 352 * 2.875 = 1012 for the
    // sensor.
    system_.board.isp().set_detail(Detail{cells});
    system_.board.front_end().set_detail(
        Detail{static_cast<std::uint32_t>(view_.zoom * static_cast<float>(cells))});
}

Surfaces board_at(float x, float y, float metres) {
    constexpr float scale = 0.25f, apart = 0.17f;
    Surfaces chart = subjects::colour_chart(metres);
    for (Surface& it : chart) {
        const auto [left, top, right, bottom] = it.area;
        it.area = {x + scale * left, y + scale * top, x + scale * right, y + scale * bottom};
    }
    return Surfaces{{.metres = metres, .coarse = 0.15f, .fine = 0.2f}} + chart +
           subjects::face_card(x + apart, y, 0.12f, metres);
}

// Goes back from now by the frame's age, then forward by 6 ms into the frame. At 5 s, an age of
// 120000 codes is 0.02 s, which gives 4.986 s. The reading must come from a delivered frame: with
// began_at still 0, the age would be the whole time code.
Rotation turn_at(WholeChip& chip, const Previews::Reading& reading) {
    constexpr double codes_a_second = 6e6, middle = 0.006;
    const HeldTime held(chip.cores.hub);
    const std::uint64_t age = chip.camera.wrapper.isp_config().time_code() - reading.began_at;
    const double taken = chip.seconds() - static_cast<double>(age) / codes_a_second + middle;
    return chip.camera.board.scene().turn(taken);
}

} // namespace chip::demo
