// Legal sequences of all that the controller may ask. GRAPH_SEQUENCES says how many.

#include "camera/common/CParallelTaskProc.h"
#include "camera/imageflow/test/flow_rig.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"

#include <random>

// Comes from the sanitizer's runtime, so this test links only in a build that has it.
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace camera::test {
namespace {

/// Formats, so that the sanitizer sees every name that is read.
int print_nowhere(const char* format, ...) {
    char line[256];
    va_list arguments;
    va_start(arguments, format);
    // A long line is cut to 255 characters, but the result is the full length, as printf would
    // return.
    const int length = std::vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    return length;
}

// Plays one random sequence on a flow. The choices come from one generator started with the seed,
// so the sequence number in a failure message is enough to repeat them in the same build.
class Sequence {
  public:
    Sequence(Flow& flow, int& grants, unsigned seed)
        : flow_(flow), grants_(grants), random_(seed) {}

    void run() {
        // About half the sequences have all four channels open before Start. The others open
        // theirs in the loop, on a flow that has already started.
        if (chance()) open_on_two_workers();
        flow_.Start();
        for (int steps = 40; steps > 0; --steps) {
            const std::size_t ch = below(4);
            // A closed channel can only be opened, so step() and its helpers may assume an open
            // one.
            is_open(ch) ? step(ch) : flow_.Open(ch);
            describe_filters();
        }
        // Channels may still be streaming here. Close is called on them directly, as step() also
        // does.
        for (std::size_t ch = 0; ch < 4; ++ch)
            if (is_open(ch)) flow_.Close(ch);
        flow_.Stop();
    }

  private:
    std::size_t below(std::size_t n) { return random_() % n; }
    bool chance() { return below(2) != 0; }
    // A depth of zero stands for closed. Both the choice between Open and step() and the final
    // clean-up rest on this.
    bool is_open(std::size_t ch) const { return flow_.ChannelGet(ch).depth != 0; }

    void describe_filters() {
        for (CIOObject* const filter : flow_.All<CIOObject>())
            filter->InfoRecursive(print_nowhere);
        flow_.Info(print_nowhere);
    }

    void open_on_two_workers() {
        // Each worker opens its first channel and the next: Rear takes 0 and 1 while Front takes 2
        // and 3, so two Opens can overlap.
        const auto open_pair = [](void* flow, void* first) {
            for (const std::size_t i : {0, 1})
                static_cast<Flow*>(flow)->Open(*static_cast<std::size_t*>(first) + i);
        };
        std::size_t first[] = {0, 2};
        CParallelTaskProc rear("Rear", nullptr, 110), front("Front", nullptr, 110);
        rear.Submit(open_pair, &flow_, &first[0]);
        front.Submit(open_pair, &flow_, &first[1]);
        // The tasks point into first[] on this stack, so both must have ended before the function
        // returns.
        rear.Wait();
        front.Wait();
    }

    void connect(std::size_t ch) {
        const sImageFlowChDescrFiske& fiske = flow_.FiskeChannelGet(ch);
        // Goes back to the default for the present connection type before another is made, so
        // connections don't pile up over the steps.
        flow_.RestoreDefautFlowConnection(ch, fiske.connectionType);
        const bool dual = ch < 2 && chance();
        flow_.BindFEStatSecondary(ch, dual, dual && chance());
        auto type = static_cast<eImageFlowConnectionType>(below(5));
        // Partner HDR needs the dual setting, which only channels 0 and 1 can draw. On channel 2,
        // for example, that type always becomes a single connection.
        if (type == IMAGEFLOW_CONNECTION_PARTNER_HDR && !dual) type = IMAGEFLOW_CONNECTION_SINGLE;
        flow_.MakeFlowConnection(ch, type, chance(), chance());
        flow_.StreamingModeSet(ch, chance() ? IMAGEFLOW_STREAMING_DMA : IMAGEFLOW_STREAMING_M2M,
                               dual, chance());
    }

    void request_buffers(std::size_t ch) {
        // From 0 to 15 requests are granted before one is refused, so the allocation can fail at
        // its first block, midway or not at all. The sizes drawn below may be zero.
        grants_ = static_cast<int>(below(16));
        if (chance())
            flow_.RequestMBNRBuffers(ch, 640, 480);
        else
            flow_.RequestAuxsclPYRBuffers(ch, below(800), below(600), chance(), below(6),
                                          chance() ? 19 : below(3));
        // The call may have asked for less than was granted. Without this the refusal would strike
        // some later step.
        grants_ = -1;
    }

    void allocate_for_capture(std::size_t ch) {
        const bool common = ch < 2 && chance();
        // The raw output is off while its pool is changed. The same flag then goes to
        // EnableCommonHRBuffer, so the two settings agree.
        flow_.ImageCaptureLocalRawOutDisable(ch);
        flow_.LocalRawPoolSelect(ch, common ? RAW_POOL_COMMON : RAW_POOL_OWN);
        flow_.ImageCaptureLocalRawOutEnable(ch, 256, 200, 1 + below(40), 1 + below(6), chance(),
                                            chance());
        flow_.EnableCommonHRBuffer(ch, common);
        flow_.ThumbnailBufCountSet(ch, 1 + below(12));
        // The added constants keep the counts above zero: the last argument, for instance, runs
        // from 4 to 67.
        flow_.AllocateBufForSifr(ch, 1 + below(64), 4 + below(64));
    }

    void step(std::size_t ch) {
        const bool streams = flow_.ChannelGet(ch).bStreaming;
        // Two of the twelve numbers start or stop the stream, which makes that twice as likely as
        // any other step. Connections and capture buffers are left alone while the channel
        // streams.
        switch (below(12)) {
        case 0:
            return flow_.Close(ch);
        case 1:
        case 2:
            return streams ? void(flow_.ChannelStop(ch)) : flow_.Stream(ch);
        case 3:
            return streams ? void() : connect(ch);
        case 4:
            flow_.BackEnd().hVioProc->SetEnable(ch, 1);
            // The single bar makes both calls run whatever the first one returns.
            return void(chance() ? flow_.BindVio(ch) | flow_.BindVFlowOutputVio(ch)
                                 : flow_.UnbindVio(ch) | flow_.UnbindVFlowOutputVio(ch));
        case 5:
            return void(chance() ? flow_.FDEnable(ch, below(4)) : flow_.FDDisable(ch, below(4)));
        case 6:
            return void(flow_.ConfigKesto(static_cast<int>(below(3)), ch));
        case 7:
            return chance() ? void(flow_.CTFBufferMalloc(ch, 64 + below(9000), 64))
                            : void(flow_.CTFBufferFree(ch));
        case 8:
            return void(chance() ? flow_.GeneralProcessStart(ch) : flow_.GeneralProcessStop(ch));
        case 9:
            return request_buffers(ch);
        case 10:
            return streams ? void() : allocate_for_capture(ch);
        default:
            return void(chance() ? flow_.BindFEStatPrimary(ch) : flow_.DualStatBindingReset(ch));
        }
    }

    Flow& flow_;
    int& grants_;
    std::mt19937 random_;
};

using GraphAtRandom = FlowRig;

TEST_F(GraphAtRandom, EverythingEndsAsItBegan) {
    const char* const wanted = std::getenv("GRAPH_SEQUENCES");
    // A value that isn't a number makes std::stoul throw, which fails the test.
    const unsigned sequences = wanted != nullptr ? std::stoul(wanted) : 6;
    log.reserve(1 << 20); // so that the test itself allocates nothing that stays
    powered([&](Configurator& system) {
        system.CreateISPEngine(42);
        const auto manager = pool_manager();
        const auto in_use = [&] {
            pellum::port::sleep(5); // tasks that have ended are buried
            log.clear();
            // The heap comes first because it is compared with a tolerance. The other seven
            // figures must match exactly.
            return std::array{
                __sanitizer_get_current_allocated_bytes(), host.memory().blocks().size(),
                CTaskPool::Instance()->Running(),          CSemaphorePool::Instance()->Available(),
                CSignalPool::Instance()->Available(),      CQueuePool::Instance()->Available(),
                CMailboxPool::Instance()->Available(),     CResourcePool::Instance()->Available()};
        };
        auto before = in_use();
        for (unsigned seed = 0; seed < sequences; ++seed) {
            auto flow = std::make_unique<Flow>(manager.get());
            Sequence(*flow, grants, seed).run();
            // The flow has to be gone before the count, or its own memory and tasks would be taken
            // for a leak.
            flow.reset();
            const auto after = in_use();
            // The host's own lists grow to their size at first, and rarely later.
            constexpr std::size_t heap = 0, growth_of_lists = 4096;
            // The first sequence sets the mark for the heap, so a heap leak shows from the second
            // on. The mark then stays put, and a small leak in each sequence adds up until it
            // passes 4096 bytes. The other figures are held to their values from before the first
            // flow.
            if (seed == 0) before[heap] = after[heap];
            ASSERT_LE(after[heap], before[heap] + growth_of_lists) << "sequence " << seed;
            ASSERT_TRUE(
                std::ranges::equal(std::span(after).subspan(1), std::span(before).subspan(1)))
                << "sequence " << seed << testing::PrintToString(after)
                << testing::PrintToString(before);
        }
    });
}

} // namespace
} // namespace camera::test
