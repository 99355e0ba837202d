// What the graph costs.

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/bench/figures.h"
#include "camera/common/MemUtil.h"
#include "camera/filters/AlgoControl/CAlgoControlFiske.h"
#include "camera/filters/Flow/CVideoFlowFiske.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/CSyncSink.h"
#include "camera/imageflow/bench/words.h"
#include "camera/records/frame_info.h"
#include "camera/records/host/sections.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "pellum/filters/CPipe.h"
#include "pellum/lending/CBufferPoolDynamicManagerSynch.h"
#include "pellum/memory/heap.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

namespace {

// The flow gets this priority and the sink one less, 55. The lower number runs first, so the sink
// interrupts whatever posts to it.
constexpr int controller_priority = 56;
// One second / 240 is about 4.17 million nanoseconds, rounded down here. Instruction counts are
// reported against multiples and fractions of it just as times are.
constexpr std::size_t frame_at_240_fps = 4'100'000;

// What is in use is the difference of the two counts: with 40 managed and 15 available it reports
// 25 of 40. The singleton must exist already, as it is dereferenced at once.
template <typename Pool>
void report_pool(const char* what) {
    const Pool& pool = *Pool::Instance();
    report(what, pool.Managed() - pool.Available(), pool.Managed());
}

// Opens all channels of a new flow, reads the kernel's pools while they are open, then closes
// channel 0 and deletes the flow. The manager has to outlive the flow, which is given its address.
void measure_graph(CBufferPoolDynamicManager& manager) {
    auto* const flow = new (std::nothrow)
        CImageFlowFiske("Flow", nullptr, controller_priority, &manager, ISP_CAMERA_CHANNEL_TOT);
    flow->CreateProcessBackEnd();
    flow->Setup();
    flow->SetupAE();
    flow->SetupAWB();
    // Counts the four calls as one figure, so a channel's cost is that of its whole opening.
    const auto open = [&](std::size_t ch) {
        return instructions_of([&] {
            flow->Init(ch);
            flow->BindICMotionCapture(ch);
            flow->ChannelSetup(ch, 3);
            flow->Bind(ch);
        });
    };
    // The first one also loads the scaler's two cores, word by word, and waits a tick for each.
    report("nanoseconds: the first channel, with the scaler's cores", open(0),
           4 * frame_at_240_fps);
    // Starts at channel 1, because the first channel's one-time loading would hide what an
    // ordinary one costs. The slowest counts, not the mean.
    std::size_t longest = 0;
    for (std::size_t ch = 1; ch < ISP_CAMERA_CHANNEL_TOT; ++ch)
        longest = std::max(longest, open(ch));
    // That has included the block drivers, which fill their tables in the channel's register image.
    CAlgoControl& algo = *flow->BackEnd().mpAlgoControl;
    // Undoes the drivers' part of channel 1's opening, outside the count, so that the same step
    // can be repeated and counted alone.
    algo.DownstreamExit(1);
    const std::size_t drivers = instructions_of([&] {
        algo.DownstreamInit(1, flow->VideoFlowGet(), flow->StillFlowGet(),
                            flow->FiskeChannelGet(1).pIspEngClient);
    });
    report("instructions: a channel's block drivers", drivers, 2 * frame_at_240_fps);
    // The slowest opening may be another channel's than 1, whose drivers were counted, so this
    // split takes the drivers to cost about the same in each.
    report("instructions: a channel's filters, pipes, pools and bindings", longest - drivers,
           frame_at_240_fps);

    // These readings have to come before channel 0 is taken apart, or they would miss its share.
    report("with four channels: tasks", CTaskPool::Instance()->Running(),
           pellum::profile.pools.tasks);
    report_pool<CMailboxPool>("with four channels: mailboxes");
    report_pool<CQueuePool>("with four channels: queues");
    report_pool<CResourcePool>("with four channels: mutexes");
    report_pool<CSemaphorePool>("with four channels: semaphores");
    report_pool<CSignalPool>("with four channels: signals");
    // The shift turns bytes into whole KiB, rounding down: 3,000,000 bytes give 2929. Used and
    // free space together are the total.
    report("with four channels: KiB of heap", heap_space_allocated() >> 10,
           (heap_space_allocated() + heap_space_free()) >> 10);

    // Goes backwards through the opening: what was bound last is unbound first. The other channels
    // are still open when the flow is deleted.
    report("instructions: taking a channel apart", instructions_of([&] {
               flow->Unbind(0);
               flow->ChannelTearDown(0);
               flow->DeInit(0);
           }),
           frame_at_240_fps);
    delete flow;
    pellum::port::sleep(5); // its tasks are buried
}

// Sends all buffers in one message, so that an image arrives together with its metadata. The
// header's size includes the extra frame information, which stays zero. The copy checks no bound,
// so the list must fit the message's array.
void post(CPipe& pipe, std::initializer_list<CBuffer*> buffers) {
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, 0,
                                     PELLUMMSG_REF_SIZE + sizeof(sFrameExtraInfo));
    message.references.count = buffers.size();
    std::ranges::copy(buffers, message.references.buffers);
    pipe.Post(&message, 0);
}

/// From the history's message to the host's doorbell. The sink is more urgent than this task, so it
/// has done its work when a call comes back.
void measure_sink(CBufferPoolDynamicManager& manager) {
    constexpr std::size_t size = lent_buffer_size, alignment = 64, rounds = 100;
    // Both pools have four buffers of 20480 bytes. The numbers come from words.h because the host
    // has to use the same ones.
    const auto pool = [&](std::size_t id) {
        return new (std::nothrow)
            CBufferPoolDynamic("Pool", nullptr, &manager, false, id, lent_buffers, 1, &size,
                               &alignment, nullptr, false, true, false);
    };
    CBufferPool *const blocks = pool(CIMAGEFLOW_POOL_ID_META), *const images = pool(
                                                                   CIMAGEFLOW_POOL_ID_RENDERED);
    auto* const sink =
        new (std::nothrow) CSyncSink("Sink", nullptr, controller_priority - 1,
                                     ISP_CAMERA_CHANNEL_TOT, 1, CSyncSink::INPUT_TOT, &manager);
    auto *const history = new (std::nothrow) CPipe("History", nullptr, 2), *const video =
                                                                               new (std::nothrow)
                                                                                   CPipe("Video",
                                                                                         nullptr,
                                                                                         2);
    // Both inputs are bound before the sink and its channel start.
    sink->BindInput(0, 0, CSyncSink::INPUT_HISTORY, history);
    sink->BindInput(0, 0, CSyncSink::INPUT_VIDEO, video);
    sink->Start();
    sink->ChannelStart(0);
    // Has to precede the first Get below, which waits without limit for a buffer.
    CLogger::Print("%s", pools_ready);

    std::size_t counts[rounds];
    for (std::size_t& count : counts) {
        CBuffer *const block = blocks->Get(PELLUM_FOR_EVER), *const image =
                                                                 images->Get(PELLUM_FOR_EVER);
        HostLayout layout;
        // The section is enabled before the directory is written, so that the directory lists it.
        layout.enable(CISP_META_DATA_CRC, true);
        layout.write_directory(*HostBlock(block).header());
        const HostBlock metadata(block);
        const auto* const input =
            reinterpret_cast<const std::uint32_t*>(metadata.bytes(CISP_META_DATA_INPUT).data());
        constexpr std::uint16_t covered = CISP_META_CRC_MAX_NUM_BYTES;
        // Stores the checksum along with the number of bytes it covers. This happens before the
        // count starts, so computing it isn't part of the sink's figure.
        metadata.section<sCIspMetaDataSharedCrc>()->crcInfo[0] = {
            CRC16Truncated(input, covered, covered), covered};
        pellum::port::sleep(1); // the host has nothing left to do
        count = instructions_of([&] {
            // The block goes to the history first and then again beside its image. This task's own
            // references are given up within the count, too.
            post(*history, {block});
            post(*video, {image, block});
            image->Release();
            block->Release();
        });
    }
    // Sorted, the middle of 100 rounds is the median, which a few disturbed rounds can't move. It
    // is held against 4,100,000 / 100 = 41,000.
    std::ranges::sort(counts);
    report("instructions: a frame through the sink", counts[rounds / 2], frame_at_240_fps / 100);
}

void measure() {
    (new (std::nothrow) CSystemConfiguratorFiske("Sys", nullptr, false))->CreateISPEngine(42);
    auto& manager = *new (std::nothrow) CBufferPoolDynamicManagerSynch(
        "PoolMan", nullptr, 40, CEnvironment::ChannelManagerGet("BUF_H2T"),
        CEnvironment::ChannelIndexGet("BUF_H2T"), CEnvironment::ChannelManagerGet("BUF_T2H"),
        CEnvironment::ChannelIndexGet("BUF_T2H"), CIMAGEFLOW_POOL_ID_TOT, false);
    // Read after the engine and the manager are made, so that only what the graph leaves behind
    // shows in the difference.
    const std::size_t before = heap_space_allocated();
    measure_graph(manager);
    report("bytes of heap that the deleted graph leaves behind", heap_space_allocated() - before,
           0);
    // Comes after the heap has been compared, since the sink, its pipes and its pools aren't
    // deleted.
    measure_sink(manager);
}

} // namespace

extern "C" void firmware_main() { run_benchmark(measure); }
