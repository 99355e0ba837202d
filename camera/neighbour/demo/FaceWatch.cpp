/*
 * Puts a printed card before the simulated wide camera and gathers, by frame number, where the
 * preview shows it and what the firmware's list of faces says. hold() sets the scene, start()
 * configures and starts the stream, and pass() waits while two callbacks fill frames: hear() from
 * lists, see() from pictures. Whichever reaches a frame first makes its entry, and each writes
 * only its own half. The card is found by its colour alone, so that the comparison doesn't lean on
 * the detector.
 */
#include "camera/neighbour/demo/FaceWatch.h"

#include "camera/records/host/metadata.h"
#include "chip/files.h"
#include "chip/host/png.h"

#include <array>
#include <cmath>

namespace neighbour {

namespace {

// The filter gets 30 frames a second. Here none is lost on its way.
constexpr std::uint32_t binned = 8, frames_a_second = 30;
constexpr float metres = 0.5f;

chip::Surfaces picture_of(const FaceWatch::Card& it) {
    if (it.is == FaceWatch::Card::away) return {};
    const chip::Surfaces card = chip::subjects::face_card(it.x, it.y, it.size, metres);
    if (it.is == FaceWatch::Card::whole) return card;
    // Covers the card's whole width at the height of the eyes, at the card's own distance. For
    // size 0.2 and y = 0 it runs from -0.064 to -0.004.
    const chip::Area band = {it.x - it.size / 2, it.y - 0.32f * it.size, it.x + it.size / 2,
                             it.y - 0.02f * it.size};
    return card + chip::Surfaces{{band, chip::grey(0.3f), metres}};
}

/// One is much darker than what is under it.
bool has_eyes(const chip::PreviewStream::Picture& picture, const FaceWatch::Box& card) {
    // One pixel at a share of the card's box, cut to whole numbers: between sides 400 and 600,
    // 0.28 across is column 456.
    const auto luma = [&](float across, float down) {
        return picture.ycc(
            static_cast<std::uint32_t>(card.left + across * (card.right - card.left)),
            static_cast<std::uint32_t>(card.top + down * (card.bottom - card.top)))[0];
    };
    // When no column is red enough, left and right both equal the picture's width. Testing that
    // first keeps luma from reading beyond the row.
    return card.right > card.left && luma(0.28f, 0.33f) < 0.6f * luma(0.28f, 0.55f);
}

} // namespace

bool FaceWatch::Box::is_near(const Box& other, float most) const {
    return std::abs(left - other.left) <= most && std::abs(top - other.top) <= most &&
           std::abs(right - other.right) <= most && std::abs(bottom - other.bottom) <= most;
}

/// The card is the only thing that is rather red.
FaceWatch::Box FaceWatch::find_card(const chip::PreviewStream::Picture& picture) {
    // 128 is neutral. Each pair of chroma bytes stands for two by two pixels, and its second byte
    // is the red one.
    constexpr int red = 128 + 5;
    constexpr std::uint32_t least = 12; // of a row or column
    std::vector<std::uint32_t> rows(picture.height / 2), columns(picture.width / 2);
    for (std::uint32_t y = 0; y < rows.size(); ++y)
        for (std::uint32_t x = 0; x < columns.size(); ++x)
            if (std::to_integer<int>(picture.chroma[std::size_t{y} * picture.stride + 2 * x + 1]) >
                red) {
                ++rows[y];
                ++columns[x];
            }
    // Cuts off thin ends, but not gaps between them. Counts of at least 12 in columns 100 to 199
    // give 200 and 400, doubled back to the preview's pixels, the end exclusive.
    const auto ends = [](const std::vector<std::uint32_t>& counts) {
        std::size_t first = 0, last = counts.size();
        while (first < last && counts[first] < least)
            ++first;
        while (last > first && counts[last - 1] < least)
            --last;
        return std::array{2 * static_cast<float>(first), 2 * static_cast<float>(last)};
    };
    const auto [left, right] = ends(columns);
    const auto [top, bottom] = ends(rows);
    return {left, top, right, bottom};
}

FaceWatch::FaceWatch(chip::monitor::Core& camera_core, chip::monitor::Core& neural_core)
    : Products(camera_core, neural_core) {
    camera.board.front_end().interface(wide).listen([this](const auto&) {
        if (on_frame_end) on_frame_end();
    });
    stream.on_delivery = [this](const chip::CameraHost::Delivery& it) { hear(it); };
    stream.on_picture = [this](const chip::PreviewStream::Picture& it) { see(it); };
}

bool FaceWatch::start(std::size_t list_size) {
    chip::CameraHost& host = camera.camera;
    // Zero stands for no picture yet, so that see() counts no gap before the first.
    last_picture_ = 0;
    frames.clear();
    // Each step runs only if those before it succeeded, so the buffers are lent before the stream
    // starts. Equal limits of 30 << 8 = 7680 hold the rate still.
    return stream.configure(binned, width, height) &&
           host.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(wide, {.value = frames_a_second << 8}) &&
           host.ask<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(wide, {.value = frames_a_second << 8}) &&
           host.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(wide, {.value = 1}) &&
           host.ask<CISP_CMD_CH_FACE_DETECTION_START>(wide) &&
           host.lend(wide, CISP_POOL_FD, 4, {list_size}) && stream.start(6);
}

void FaceWatch::hold(const Card& it) {
    card = it;
    camera.board.scene().surfaces = chip::subjects::wall() + picture_of(it);
}

bool FaceWatch::pass(unsigned more) {
    constexpr unsigned patience = 40; // frames beyond four for each list
    // hear() raises lists during the wait below. With more = 5 this gives up after 60 pictures.
    const unsigned goal = lists + more;
    for (unsigned waited = 0; lists < goal; ++waited)
        if (waited == 4 * more + patience || !stream.wait_for_pictures(1)) return false;
    return true;
}

void FaceWatch::hear(const chip::CameraHost::Delivery& delivery) {
    const std::span<const std::byte> bytes = delivery.of(CISP_POOL_FD);
    if (!delivery.pin || bytes.size() < sizeof(sCIspKestoResults)) return;
    const auto& it = *reinterpret_cast<const sCIspKestoResults*>(bytes.data());
    const auto& models = *reinterpret_cast<const AcV1ModelInfo*>(it.modelInfo);
    // The first entry is read even when numFaces is 0, so face and id mean something only if faces
    // isn't 0.
    const auto& [x, y, across, down] = it.faces[0].face;
    ++lists;
    last_told = it.frameNumber;
    Frame& frame = frames[last_told];
    frame.is_told = true;
    frame.was_searched = std::string_view(models.names[0]) == "det";
    frame.faces = it.numFaces;
    frame.face = {float(x), float(y), float(x + across), float(y + down)};
    frame.id = it.faces[0].id;
    list.assign(bytes.begin(), bytes.end());
}

void FaceWatch::see(const chip::PreviewStream::Picture& picture) {
    const chip::HeldTime held(camera.host.coprocessor());
    const HostBlock block(picture.metadata.data(), picture.metadata.size());
    const std::uint32_t number = block.header()->frameCount;
    // Number 10 after number 7 adds 2.
    missing += last_picture_ != 0 ? number - last_picture_ - 1 : 0;
    last_picture_ = number;
    // A block without this section leaves the value of an earlier picture.
    if (const auto* const it = block.section<sCIspMetaDataSharedAE>()) exposure = *it;
    if (const auto* const it = block.section<sCIspMetaDataSharedAF>()) focus = *it;
    Frame& frame = frames[number];
    frame.is_shown = true;
    frame.card = find_card(picture);
    frame.has_eyes = has_eyes(picture, frame.card);
    // Cleared before the saving, so that one request saves one picture.
    if (const char* const path = std::exchange(save_next_as, nullptr)) save(picture, path);
}

/// With the frame that the host was told last.
void FaceWatch::save(const chip::PreviewStream::Picture& picture, const char* path) {
    const Box& face = last().face;
    const auto pixel = [&](std::uint32_t column, std::uint32_t row) {
        constexpr float border = 2;
        const float x = float(column), y = float(row);
        // Negative inside the face, 0 on its edge, positive outside. With whole-numbered sides the
        // green line takes -1, 0 and 1, so it's three pixels wide.
        const float outside =
            std::max({face.left - x, x - face.right, face.top - y, y - face.bottom});
        return std::abs(outside) < border ? chip::Rgb8{0, 255, 0} : picture.rgb(column, row);
    };
    is_saved = chip::write_file(path, chip::png_of(width, height, pixel));
}

} // namespace neighbour
