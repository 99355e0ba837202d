/*
 * Runs the focus filter in a closed loop. AFStation is the filter's clock and services; each pass
 * moves the time on and then gives the cameras a frame. An AFCamera posts the statistics and
 * metadata of its scene at the present lens position, takes the filter's result and writes it back
 * into the metadata, so the next frame sees the lens where the filter sent it. BracketCaller makes
 * the one call that has to wait while those frames go on.
 */
#pragma once
// The focus filter with two cameras in front of the small scene, and what its neighbours would
// send. It is more urgent than its caller, so it has answered when a call comes back. A lens is in
// place for the next frame. It links no test framework.

#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/drivers/Algorithm/3A/focus/test/FocusScene.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/records/focus/pdaf_result.h"
#include "camera/records/host/sections_3a.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/tasks/CTaskPool.h"

namespace af::test {

using aaa::u16, aaa::u32, aaa::u64, aaa::u8;

struct AFPool : CBufferPoolStatic {
    AFPool(std::size_t buffers, std::size_t size)
        : CBufferPoolStatic("Pool", nullptr, buffers, size) {}

    // Copies `size` bytes into a buffer from the pool, so the size mustn't exceed the one the pool
    // was made with. The buffer is held by what is returned: a caller has to keep that until the
    // buffer is posted.
    HeldBuffer copy_of(const void* record, std::size_t size) {
        HeldBuffer it = HeldBuffer::From(this);
        std::memcpy(it->DataPointer(), record, size);
        return it;
    }
};

struct AFCamera {
    AFCamera(CAFVemra& filter, std::size_t number) : channel(number) {
        // The directory goes into the host block first, since block() finds its sections in that
        // buffer. Pipes, pools and history are all in place before the channel starts.
        layout.write_directory(*block().header());
        for (const std::size_t pin : {CAF_INPUT_0, CAF_INPUT_PDAF, CAF_INPUT_BLUR})
            filter.BindInput(channel, 0, pin, &in[pin]);
        out.AttachFilter(&results);
        filter.BindOutput(channel, 0, CAF_OUTPUT_0, &out);
        filter.BindBufferPool(channel, 0, CAF_POOL_0, &results);
        filter.AllocateAFHistoryBuffers(channel, 1, true);
        filter.ChannelStart(channel);
        filter.PeakPredictEnable(channel, true, true);
        meta.channel = u8(channel);
        // Both cameras begin as master with a stable exposure. A test that needs a slave has to
        // change this in `meta`.
        meta.masterCam = meta.masterCamPreview = meta.ae.isStable = 1;
        meta.af.apsSensitivity = 0.5f;
    }
    ~AFCamera() {
        out.Drop();
        out.AttachFilter(nullptr);
    }

    void send(std::size_t pin, std::initializer_list<CBuffer*> buffers) {
        camera::post_buffers(&in[pin], sent, buffers, 0);
    }
    /// The inputs of the frame that has been looked at.
    std::array<HeldBuffer, 2> prepare() {
        // Phase and blur results are posted here, ahead of the statistics that frame() sends
        // afterwards, so they have arrived when the filter works on the frame they belong to.
        if (phase) send(CAF_INPUT_PDAF, {phases.copy_of(phase.get(), sizeof(*phase)).get()});
        if (measuresBlur)
            send(CAF_INPUT_BLUR, {blurs.copy_of(&scene.blur, sizeof(scene.blur)).get()});
        return {statistics.copy_of(&scene.Header(), statisticsSize),
                metas.copy_of(&meta, sizeof(meta))};
    }
    /// As the capture filter would. False: there is no result.
    bool take_result() {
        const HeldBuffer buffer = camera::drop_oldest(out);
        if (!buffer) return false;
        result = *buffer.as<sAFMetaData>();
        // A result moves the lens only if it carries a request. From 100, a request for 120 puts
        // 120 into the next frame's metadata and onto `path`; with request 0 the lens stays at
        // 100, whatever position the result names.
        const u16 before = lens(), to = result.request != 0 ? result.lensPosition : before;
        // The whole record is carried over, so the sensitivity set in the constructor lasts until
        // the first result replaces it. The two positions are then set again from the rule above.
        meta.af = result;
        meta.af.lensPosition = meta.af.targetPosition = to;
        if (to != before) path.push_back(to);
        return true;
    }
    bool frame() {
        // Has to come before prepare(), which copies the scene as it is at that moment.
        scene.LookAt(lens());
        const auto [stats, metadata] = prepare();
        send(CAF_INPUT_0, {stats.get(), metadata.get(), hostBuffer.get()});
        return take_result();
    }

    u16 lens() const { return meta.af.lensPosition; }
    bool busy() const { return result.focusStatus != AF_STATUS_IDLE; }
    HostBlock block() const { return HostBlock(hostBuffer.get()); }
    const sCIspMetaDataSharedAF& host() const { return *block().section<sCIspMetaDataSharedAF>(); }
    /// From now on each frame brings it.
    CPDAFResult& expect_phase(PDAF::Status status, float target = 0) {
        // Replaces what an earlier call set up, so a reference from that call is no longer valid.
        phase = std::make_unique<CPDAFResult>();
        phase->status = status;
        phase->target = target;
        phase->levelFloor = 10;
        std::ranges::fill(phase->outputCurve, PDAF::CurvePoint{0, 0.5f});
        return *phase;
    }

    const std::size_t channel;
    aaa::test::FocusScene scene;
    // Refers into the scene, so setting a field here changes what the next frame copies. The scene
    // must stay declared before it, and before the sizes and pools that are worked out from it.
    sMetaData& meta = scene.meta;
    std::unique_ptr<CPDAFResult> phase;
    bool measuresBlur = false;
    sAFMetaData result = {};
    std::vector<int> path;

    const std::size_t statisticsSize = scene.Header().statBufferSizeTotal;
    const HostLayout layout = [] {
        HostLayout it;
        for (const auto section : {CISP_META_DATA_CBAF_DEBUG, CISP_META_DATA_BLUR_AF_DEBUG,
                                   CISP_META_DATA_FOCUS_PIXELS, CISP_META_DATA_FOCUS_MAP})
            it.enable(section, true);
        return it;
    }();
    AFPool results{2, sizeof(sAFMetaData)}, statistics{3, statisticsSize},
        metas{3, sizeof(sMetaData)};
    AFPool phases{3, sizeof(CPDAFResult)}, blurs{3, sizeof(sBlurMOutput)}, hosts{1, layout.size()};
    // Starts as zeros and is the pool's one buffer. Each frame sends it again, so host() shows
    // what the filter last wrote there.
    const HeldBuffer hostBuffer =
        hosts.copy_of(std::vector<u8>(layout.size()).data(), layout.size());
    CPipe in[CAF_INPUT_TOT] = {
        {"In", nullptr, 2}, {"In", nullptr, 2}, {"In", nullptr, 2}, {"In", nullptr, 2}};
    CPipe out{"Out", nullptr, 2};
    std::size_t sent = 0;
};

/// Its clock runs with the frames.
struct AFStation : aaa::Services {
    static constexpr int filter_priority = 10;
    static constexpr u64 frame_time = 200'000; ///< time codes, at 30 frames a second

    explicit AFStation(std::size_t cameras = 2)
        : filter(std::make_unique<CAFVemra>("AF", nullptr, filter_priority, 0, cameras, this)) {
        tunings.DefaultTuningParamRegister(tuning.get());
        filter->Start();
    }
    ~AFStation() override {
        // The filter has to go first. The cameras are declared after it and would otherwise be
        // destroyed before it, while it is still bound to their pipes and pools.
        filter->Stop();
        filter.reset();
    }

    u64 time_code() const override { return now; }
    u32 board() const override { return 194; }
    std::optional<aaa::BayerToLuma> bayer_to_luma(u32) const override {
        return {{4096, 8192, 4096}};
    }
    std::optional<_sVector3d> gravity() const override { return down; }
    sRectSize output_size(u8, eProcWindowSize, u32) const override { return {4032, 3024}; }

    void pass(unsigned frames = 1) {
        for (; frames != 0; --frames) {
            // Time moves before the frames, so both cameras' frames carry the same time code.
            now += frame_time;
            wide.frame();
            if (both) tele.frame();
        }
    }
    /// The number of the frame in which it holds, from 1. 0: it doesn't in so many.
    unsigned frames_until(auto condition, unsigned most = 100) {
        for (unsigned frame = 1; frame <= most; ++frame)
            if (pass(); condition()) return frame;
        return 0;
    }
    unsigned frames_to_start(unsigned most = 100) {
        return frames_until([&] { return wide.busy(); }, most);
    }
    /// Where the wide camera's lens is when its search has ended; -1 if it doesn't.
    int finish(unsigned most = 100) {
        // Call it once the search runs, for instance after frames_to_start(). With no search under
        // way it returns after one frame, with the lens where that frame left it.
        return frames_until([&] { return !wide.busy(); }, most) != 0 ? wide.lens() : -1;
    }
    void write(u32 property, u32 value, std::size_t channel = 0) {
        filter->PropertyWrite(channel, property, value, PELLUM_FOR_EVER);
    }
    u32 read(u32 property, std::size_t channel = 0) {
        // Comes back unchanged if the read writes nothing, so a test can tell that from a property
        // of 0.
        u32 value = 0xAAAA;
        filter->PropertyRead(channel, property, &value);
        return value;
    }

    // The time and gravity are declared before the filter and the cameras because starting a
    // channel already asks for both.
    u64 now = frame_time;
    std::optional<_sVector3d> down;
    bool both = false; ///< the tele camera gets frames, too
    const std::unique_ptr<CSensorTuningParam> tuning{CSensorTuningParam::Create("Tuning", nullptr)};
    CTuningParamService tunings{"Tunings", nullptr};
    CLensService lenses{"Lenses", nullptr, 16, 4};
    CMotionService motion{"Motion", nullptr, 64, 4};
    std::unique_ptr<CAFVemra> filter;
    AFCamera wide{*filter, 0}, tele{*filter, 1};
};

/// Asks from a task of its own, since the caller waits.
struct BracketCaller {
    BracketCaller(AFStation& station, bool all) : filter(*station.filter), everyCamera(all) {
        // The task gets `this`, so the object must stay where it is until the task has finished.
        // All members are set by the time it is spawned.
        CTaskPool::Instance()->Spawn("BRACKET", AFStation::filter_priority + 1, 4096, ask, this,
                                     true);
    }
    static void ask() {
        auto& it = *static_cast<BracketCaller*>(CTaskPool::InqTaskArg());
        // Blocks until the filter answers, and `answer` stays empty until then. The test passes
        // frames meanwhile and looks for a value.
        it.answer = it.filter.FocusAndSuspendForBracket(0, it.everyCamera);
        CTaskPool::Instance()->Terminate(0);
    }
    CAFVemra& filter;
    bool everyCamera;
    std::optional<int> answer;
};

} // namespace af::test
