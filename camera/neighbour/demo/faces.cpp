// camera-faces CAMERA NEURAL: the two firmwares find a printed card in the camera's pictures and
// follow it, also over a loss of the accelerator. Leaves camera-faces.png, with the frame that the
// host is told.

#include "camera/filters/AICam/wire.h"
#include "camera/neighbour/host/network_pair.h"
#include "chip/files.h"
#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/neural/neural_host.h"
#include "chip/host/png.h"
#include "chip/monitor/core.h"

#include <cmath>
#include <cstdio>
#include <memory>

namespace {

using namespace neighbour;
using chip::PreviewStream;

class Faces final : chip::Alarm {
  public:
    Faces(chip::monitor::Core& camera_core, chip::monitor::Core& neural_core)
        : core_(camera_core), camera_(camera_core, shared_window), neural_(neural_core),
          wiring_(camera_core, camera_.wrapper.core(), neural_core, neural_.wrapper().core()) {
        camera_.host.log().listen([this](LogKind, std::string_view line) { log += line; });
        neural_.link().log().listen([this](LogKind, std::string_view line) { log += line; });
        stream_.on_delivery = [this](const chip::CameraHost::Delivery& it) { hear(it); };
        stream_.on_picture = [this](const PreviewStream::Picture& it) { see(it); };
    }

    bool show() {
        ring();
        std::printf("The host binds the camera to the accelerator, and holds up a printed card.\n");
        hold_card(-0.2f, 0);
        if (!neural_.start() || !camera_.boot() || !stream() || !bind() || !follow(30, 1))
            return false;
        const std::uint32_t first = face_.id;
        std::printf("\nThe card moves.\n");
        for (int step = 1; step <= 10; ++step) {
            hold_card(-0.2f + 0.02f * float(step), 0);
            if (!follow(1, 1)) return false;
        }
        if (face_.id != first) return fault("the card has lost its identifier");

        std::printf("\nThe host unbinds the accelerator in mid-stream, and binds it again.\n");
        if (!unbind() || !follow(3, 0) || !bind() || !follow(10, 1)) return false;
        std::printf("host:     no frame of the preview was lost\n");
        return missing_ == 0 && save() && stream_.stop() && unbind();
    }

    std::string log;

  private:
    static constexpr std::uint16_t wide = 0;
    static constexpr std::uint32_t binned = 8, width = 1056, height = 756;

    static bool fault(const char* text) { return std::printf("FAULT:    %s\n", text), false; }

    /// A driver that waits serves only its own firmware.
    void ring() override {
        camera_.host.poll();
        neural_.link().poll();
        core_.set_alarm(*this, core_.now() + millisecond);
    }

    bool stream() {
        const auto& camera = camera_.camera;
        return camera_.camera.start(1 << wide) && stream_.configure(binned, width, height) &&
               camera_.camera.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(wide, {.value = 1}) &&
               camera_.camera.ask<CISP_CMD_CH_FACE_DETECTION_START>(wide) &&
               camera_.camera.lend(wide, CISP_POOL_FD, 4, {sizeof(sCIspKestoResults)}) &&
               stream_.start(6) && camera.lent(wide) != 0;
    }
    bool bind() {
        const auto answer = neural_.ask(CQEL_CMD_IPC_ENDPOINT_SET, neural_endpoint(wiring_));
        return (answer && answer->header.status == CQEL_STATUS_SUCCESS &&
                camera_.camera.ask<CISP_CMD_IPC_ENDPOINT_SET>({.rings = camera_rings(wiring_)})) ||
               fault("the two don't meet");
    }
    bool unbind() {
        return (camera_.camera.ask<CISP_CMD_IPC_ENDPOINT_UNSET>() &&
                neural_.ask<sCQelCmdIpcEndpoint>(CQEL_CMD_IPC_ENDPOINT_UNSET)) ||
               fault("they don't part");
    }

    void hold_card(float x, float y) {
        camera_.board.scene().surfaces =
            chip::subjects::room() + chip::subjects::face_card(x, y, 0.2f);
    }

    /// The last of so many frames has that many faces.
    bool follow(unsigned frames, std::uint32_t faces) {
        const std::uint32_t before = lists_;
        for (unsigned waited = 0; lists_ - before < frames; ++waited)
            if (waited == 4 * frames + 40 || !stream_.wait_for_pictures(1))
                return fault("the host is told of no faces");
        std::printf("camera:   frame %u: %u face%s", frame_, count_, count_ == 1 ? "" : "s");
        if (count_ != 0)
            std::printf(", number %u at (%d, %d), %d pixels wide", face_.id, face_.face.x,
                        face_.face.y, face_.face.width);
        std::printf("\n");
        return count_ == faces || fault("that isn't what is there");
    }

    void hear(const chip::CameraHost::Delivery& delivery) {
        const std::span<const std::byte> list = delivery.of(CISP_POOL_FD);
        if (!delivery.pin || list.size() < sizeof(sCIspKestoResults)) return;
        const auto& it = *reinterpret_cast<const sCIspKestoResults*>(list.data());
        ++lists_;
        frame_ = it.frameNumber;
        count_ = it.numFaces;
        face_ = it.faces[0];
    }
    void see(const PreviewStream::Picture& picture) {
        const chip::HeldTime held(core_);
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const std::uint32_t frame = block.header()->frameCount;
        missing_ += last_ != 0 ? frame - last_ - 1 : 0;
        last_ = frame;
        pixels_.resize(std::size_t{width} * height);
        for (std::uint32_t y = 0; y < height; ++y)
            for (std::uint32_t x = 0; x < width; ++x)
                pixels_[y * width + x] = picture.rgb(x, y);
    }

    bool save() const {
        const auto [left, top, across, down] = face_.face;
        const auto pixel = [&](std::uint32_t x, std::uint32_t y) {
            const int toX = std::abs(2 * (int(x) - left) - across) - across,
                      toY = std::abs(2 * (int(y) - top) - down) - down;
            return std::abs(std::max(toX, toY)) < 4 ? chip::Rgb8{0, 255, 0}
                                                    : pixels_[y * width + x];
        };
        std::printf("host:     the last frame is in build/camera-faces.png\n");
        return chip::write_file("camera-faces.png", chip::png_of(width, height, pixel));
    }

    chip::monitor::Core& core_;
    chip::CameraSystem camera_;
    chip::NeuralHost neural_;
    Wiring wiring_;
    PreviewStream stream_{camera_.camera, wide};
    std::vector<chip::Rgb8> pixels_;
    std::uint32_t lists_ = 0, frame_ = 0, count_ = 0, last_ = 0, missing_ = 0;
    sCIspKestoFace face_ = {};
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core camera({.name = "camera-fw", .lent_memory = shared_base}),
        neural({.name = "neural-fw", .lent_memory = shared_base});
    if (argc < 3 || !camera.load(argv[1]) || !neural.load(argv[2])) return 2;
    const auto faces = std::make_unique<Faces>(camera, neural);
    const bool good = faces->show();
    if (!good) std::printf("%sThe firmwares haven't done that.\n", faces->log.c_str());
    camera.switch_off();
    neural.switch_off();
    return good ? 0 : 1;
}
