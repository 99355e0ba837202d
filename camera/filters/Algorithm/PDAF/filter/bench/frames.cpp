// What the phase-detection filter costs for a frame that the host measures.

#include "camera/bench/figures.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/filters/Algorithm/PDAF/filter/test/Camera.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/Context.h"
#include "camera/filters/Algorithm/PDAF/test/Stage.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/memory/cached.h"
#include "pellum/memory/heap.h"
#include "pellum/profile.h"
#include "rtxc/event_log.h"

using namespace PDAF;

// For the fixtures, which have vectors; the firmware itself has only the `new` that may fail.
void std::__throw_length_error(const char*) { __builtin_trap(); }
void* operator new(std::size_t size) { return operator new(size, std::nothrow); }

namespace {

/// Measures when it is told to, in no time.
struct Host final : CRPCClient {
    Host()
        : CRPCClient("RPCDaemon", nullptr, 56, CEnvironment::ChannelManagerGet("IO_T2H"),
                     CEnvironment::ChannelIndexGet("IO_T2H")) {
        constexpr std::uint32_t engine_offered = 0xF << 14;
        Enable(engine_offered);
    }
    // Only copies the request; the answer is held back until the benchmark calls pCb itself, so
    // that sending and answering are counted apart.
    int SendUserRequest(_sRPCUserRequestCmd* command) override {
        request = *command;
        return 0;
    }
    // Writes what the host would have measured into the context, which is the last buffer of the
    // request. A request must have been sent before; with none, nbrOfBuf is 0 and the index is out
    // of range.
    void measure(float card) {
        auto& context = *static_cast<PixelEngine::Context*>(
            pellum::cached(pellum::board.pointer_to(request.buf[request.nbrOfBuf - 1].addr)));
        // The distance still to go from the lens position of this request, so the tiles change
        // from frame to frame as the lens nears the card.
        const float off = card - static_cast<float>(context.lensPosition);
        std::fill_n(context.output.tiles, PixelEngine::NTILES, test::sharp_at(off));
    }
    _sRPCUserRequestCmd request = {};
};

void measure() {
    constexpr std::size_t hundredth_of_a_frame = 333'000, stack_size = 8192;
    constexpr int frames = 30, priority = 10;
    constexpr float card = 180;
    CNoiseModel noise("Noise", nullptr, 4);
    Host host;
    // Taken before the filter exists: the differences to this and to the next two readings are
    // what the filter with its test camera and then the started camera hold.
    const std::size_t before = heap_space_allocated();
    CPDAF filter("PDAF", nullptr, priority, 4);
    filter.Start();
    test::Camera camera(filter, 0);
    const std::size_t built = heap_space_allocated();
    camera.start();
    const std::size_t with_camera = heap_space_allocated();
    std::uint64_t worst = 0;
    for (int frame = 0; frame < frames; ++frame) {
        camera.collect();
        const auto [record, plane] = camera.expose();
        // Only the sending and, below, the callback are counted. Collecting, exposing and the
        // host's own measuring stay outside the figure.
        const std::uint64_t sending = instructions_of([&] { camera.send(record, plane); });
        host.measure(card);
        const std::uint64_t answering =
            instructions_of([&] { host.request.pCb(&host.request, EXE_STATUS_OK); });
        worst = std::max(worst, sending + answering);
        // take() stands first so that it runs for each frame, even after an earlier one has
        // failed.
        good = camera.take() && good;
    }
    // The costs count only if the filter has really focused: after 30 frames the lens must be less
    // than 2 from the card at 180.
    good = good && std::abs(static_cast<float>(camera.lens()) - card) < 2;
    report("instructions in the worst frame", worst, hundredth_of_a_frame);

    // Reaches a protected member: named through the derived class, the pointer is still one to a
    // member of CIOObject and so fits any such object.
    struct Peek : CIOObject {
        static TASK task_of(const CIOObject& object) { return object.*&Peek::task_; }
    };
    // The limit is three quarters of the stack that the profile gives for 8192 bytes, which leaves
    // a quarter in reserve.
    report("bytes of stack", rtxc_task_stack_watermark(Peek::task_of(filter)),
           pellum::profile.stack.size(stack_size) * 3 / 4);
    report("bytes of heap, with the test's own buffers", built - before, 16'000'000);
    report("  for a camera", with_camera - built, 300'000);
    filter.Stop();
}

} // namespace

extern "C" void firmware_main() { run_benchmark(measure); }
