// Channels from their set-up over their streams to their tear-down.

#include "arch/tag.h"
#include "camera/IspEngine/registers/blocks/statistics.h"
#include "camera/bases/command.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/records/host/metadata.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/lens/place.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/wire/properties.h"
#include "chip/host/camera/depth_camera.h"
#include "chip/host/camera/phase_engine.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/shading.h"
#include "chip/host/pellum/debug_client.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CTaskPool.h"

#include <random>

namespace camera::test {

using chip::CameraStream;
using testing::HasSubstr;

namespace {

// Takes the channels of a whole device through set-up, configuration, streaming, standby, stop and
// sleep, and checks what each of these must keep, end or refuse. A test starts the camera for a
// mask of channels, configures a stream, starts it and waits for its frames, and it stops the
// stream before the camera where it ends both. Many tests run the same steps twice, so that the
// second pass shows what the first has left behind. Results are read from answers, deliveries, the
// log, the firmware's own objects and the simulated chips. Later fixtures add a projector and
// other boards.
struct LifeCycle : WholeCamera {
    /// From the start to the stop, with a rest in between.
    void round(std::initializer_list<std::uint16_t> channels) {
        std::uint32_t mask = 0;
        // A deque leaves its elements in place when it grows at the end, so no stream has to be
        // moved after it was built for its channel.
        std::deque<CameraStream> streams;
        for (const std::uint16_t channel : channels) {
            mask |= 1u << channel;
            streams.emplace_back(camera, channel);
        }
        ASSERT_TRUE(camera.start(mask));
        // The first stream is told by its address and gets the small configuration, the others get
        // configuration 0.
        for (CameraStream& stream : streams)
            ASSERT_TRUE(stream.configure(&stream == &streams[0] ? small_configuration : 0) &&
                        stream.start());
        // Every stream is put to rest before the first one is woken below, so for a while the
        // whole device is without frames.
        for (CameraStream& stream : streams)
            ASSERT_TRUE(stream.wait_for_frames(1) && stream.standby(true));
        pass(100);
        // The streams wake one after the other. From the second on, a resting stream is watched
        // while an earlier one already delivers again, so waking one must not wake its neighbour.
        for (CameraStream& stream : streams) {
            unsigned deliveries = 0;
            stream.on_delivery = [&](const auto&) { ++deliveries; };
            pass(100);
            // The callback refers to a counter that ends with this pass of the loop, so it has to
            // go before the stream delivers again.
            stream.on_delivery = nullptr;
            ASSERT_EQ(deliveries, 0u);
            ASSERT_TRUE(stream.standby(false) && stream.wait_for_frames(1));
        }
        for (CameraStream& stream : streams)
            ASSERT_TRUE(stream.stop());
        ASSERT_TRUE(camera.stop());
        pass(10); // for tasks to end
    }
    void rounds_leave_nothing(std::initializer_list<std::uint16_t> channels) {
        // Tasks that run and semaphores that are free, taken as a pair so that one comparison
        // covers both.
        const auto in_use = [] {
            return std::pair(CTaskPool::Instance()->Running(),
                             CSemaphorePool::Instance()->Available());
        };
        ASSERT_NO_FATAL_FAILURE(round(channels));
        // The measure is taken after one full round and not before it, so what the first round
        // sets up for good doesn't count as a loss.
        const auto first = in_use();
        // The first round is already done, so the default of 2 runs one more here, and a count of
        // 1 runs none.
        for (unsigned left = count_from("CAMERA_ROUNDS", 2); left > 1; --left)
            ASSERT_NO_FATAL_FAILURE(round(channels));
        EXPECT_EQ(in_use(), first);
    }
};

} // namespace

TEST_F(LifeCycle, RoundsWithOneCamera) { rounds_leave_nothing({wide}); }
TEST_F(LifeCycle, RoundsWithTwoCameras) { rounds_leave_nothing({wide, front}); }

TEST_F(LifeCycle, RoundsThroughTheStreamsStateMachine) {
    // The switch is thrown before any channel starts, so the streams go through each of their
    // changes with it off.
    CSystemConfigurator::Instance()->SysConfigGet()->directMode = false;
    rounds_leave_nothing({wide, front});
}

TEST_F(LifeCycle, ARestingCameraResumesAfterTheOtherHasStopped) {
    CSystemConfigurator::Instance()->SysConfigGet()->directMode = false;
    ASSERT_TRUE(camera.start(1 << wide | 1 << front));
    CameraStream one(camera, wide), other(camera, front);
    ASSERT_TRUE(one.configure(0) && other.configure(0) && one.start() && other.start());
    // The other camera stops while this one rests. What the two share must remain usable for the
    // one that comes back.
    EXPECT_TRUE(one.standby(true) && other.stop());
    EXPECT_TRUE(one.standby(false) && one.wait_for_frames(1) && one.stop());
}

TEST_F(LifeCycle, AllFourChannelsAreSetUpWithOrWithoutASensor) {
    ASSERT_TRUE(camera.start(0b1111));
    // The infrared channel has no sensor here. Its set-up and the choice of a configuration still
    // succeed, and it is the start that fails.
    EXPECT_EQ(camera.ask<CISP_CMD_CH_INFO_GET>(infrared)->sensorPresent, 0);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(infrared));
    EXPECT_EQ(camera.ask<CISP_CMD_CH_START>(infrared).status, failed);
    EXPECT_TRUE(camera.stop());
}

TEST_F(LifeCycle, EachChannelMayHaveEverySimulatedSensor) {
    constexpr std::uint32_t simulated_sensor = 0x5B0;
    system.cameras.fit(wide, chip::actuators::ad5844); // a stabilised lens needs a timer, too
    ASSERT_TRUE(camera.start(0b1111));
    for (const std::uint16_t channel : {wide, tele, front, infrared})
        for (const std::uint32_t sensor : {0x303, 0x314})
            EXPECT_TRUE(
                camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(channel, {{}, simulated_sensor, sensor}));
    CameraStream stream(camera, wide);
    EXPECT_TRUE(stream.configure(0) && stream.start() && stream.wait_for_frames(2));
}

TEST_F(LifeCycle, AnInstalledSensorHasItsOwnConfigurations) {
    ASSERT_TRUE(camera.start(1 << front));
    const auto install = [&](std::uint32_t sensor) {
        return bool{camera.ask<CISP_CMD_CH_SENSOR_INSTALL>(front, {.value = sensor})};
    };
    const auto select = [&](std::uint32_t it) {
        return bool{camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(front, {.configuration = it})};
    };
    // Each installed sensor brings its own list: 6 can be selected with the first, and 2 but not 4
    // with the second.
    EXPECT_TRUE(install(0x303) && select(6));
    EXPECT_TRUE(install(0xBEEF) && select(2));
    EXPECT_FALSE(select(4));
    // The refused choice of 4 must leave the earlier choice of 2 in force.
    EXPECT_EQ(camera.ask<CISP_CMD_CH_CAMERA_CONFIG_CURRENT_GET>(front)->configuration, 2u);
}

TEST_F(LifeCycle, TheFrontPairInStepCostsTheRearCamerasNoFrames) {
    constexpr std::uint32_t with_front_pair = 2;
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele | 1 << front));
    chip::PreviewStream stream(camera, tele);
    ASSERT_TRUE(stream.configure(0, 528, 378) && stream.start() && stream.wait_for_pictures(3));
    // Counts the pictures of a fixed span by difference, so those from before the call don't
    // matter.
    const auto in_half_a_second = [&] {
        const unsigned before = stream.pictures();
        pass(500);
        return stream.pictures() - before;
    };
    const unsigned usual = in_half_a_second();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(front, {.value = with_front_pair}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide));
    // One picture more or less is allowed, because half a second may begin just before or just
    // after a picture.
    EXPECT_NEAR(in_half_a_second(), usual, 1);
    EXPECT_TRUE(stream.stop());
}

TEST_F(LifeCycle, TheSearchForACamerasDevicesCostsItsNeighbourNoFrame) {
    ASSERT_TRUE(camera.start(1 << wide));
    chip::PreviewStream stream(camera, wide);
    std::vector<std::uint64_t> starts;
    stream.on_picture = [&](const auto& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        starts.push_back(block.header()->timestamp.value());
    };
    ASSERT_TRUE(stream.configure(binned, 528, 378) && stream.start() &&
                stream.wait_for_pictures(10));
    // The distance between the last two starts before the search serves as the measure, so the
    // test needs no frame rate of its own.
    const std::uint64_t usual = starts.back() - starts[starts.size() - 2];
    ASSERT_TRUE(camera.start(1 << tele) && stream.wait_for_pictures(10));
    // Index 10 is the first start after the ten pictures awaited above, and its distance reaches
    // back to the ninth index. A lost frame would double a distance, which is well over the limit
    // of one and a half.
    for (std::size_t i = 10; i < starts.size(); ++i)
        EXPECT_LT(starts[i] - starts[i - 1], usual * 3 / 2) << i;
    EXPECT_TRUE(stream.stop());
}

TEST_F(LifeCycle, CamerasOfOneSlotDontStreamAtOnce) {
    ASSERT_TRUE(camera.start(1 << tele | 1 << front));
    CameraStream one(camera, tele), other(camera, front);
    ASSERT_TRUE(one.configure(0) && other.configure(0) && one.start() && one.wait_for_frames(1));
    EXPECT_EQ(camera.ask<CISP_CMD_CH_START>(front).status, failed);
    // Standby gives the slot away: the front camera, refused a moment ago, can start now.
    ASSERT_TRUE(one.standby(true));
    EXPECT_TRUE(other.start() && other.wait_for_frames(1));
    // The slot is taken in the other direction too, so the resting camera can't wake until the
    // front camera has stopped.
    EXPECT_FALSE(one.standby(false));
    EXPECT_TRUE(other.stop() && one.standby(false) && one.wait_for_frames(1) && one.stop());
}

TEST_F(LifeCycle, ACameraJoinsOneWithSmallerFrames) {
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    chip::PreviewStream one(camera, wide), other(camera, tele);
    ASSERT_TRUE(one.configure(binned, 528, 378) && other.configure(binned, 528, 378));
    // The wide camera's front end is set to 1008 by 756 after the configuration, so the two
    // cameras come with frames of different sizes.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, 1008, 756}));
    // Each camera is made a member just before its own start. The second one therefore joins while
    // the first is already delivering.
    for (chip::PreviewStream* const stream : {&one, &other}) {
        ASSERT_TRUE(
            camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(stream == &one ? wide : tele, {.value = 1}));
        EXPECT_TRUE(stream->start() && stream->wait_for_pictures(2));
    }
    EXPECT_TRUE(other.stop() && one.stop());
}

TEST_F(LifeCycle, ACameraWithASecondOutputOfTenBitsJoinsOneWithout) {
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    chip::PreviewStream one(camera, tele), other(camera, wide);
    ASSERT_TRUE(one.configure(binned, 528, 378) && other.configure(binned, 528, 378) &&
                other.set_output(other.second, 528, 378));
    // This changes the second output that was set above to 264 by 190 in ten bits. Even at two
    // bytes a sample a row takes 528 bytes and fits into the stride of 576.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET>(
        wide, {.width = 264,
               .height = 190,
               .format = CISP_OUTPUT_FORMAT_YUV420_10,
               .stride = {576, 576},
               .bufferHeight = 378}));
    // The tele camera starts first and has no second output. The wide camera then brings one into
    // the running pair.
    for (chip::PreviewStream* const stream : {&one, &other})
        EXPECT_TRUE(stream->start() && stream->wait_for_pictures(2));
    EXPECT_TRUE(other.stop() && one.stop());
}

TEST_F(LifeCycle, AHostWithoutMemoryHasNoCamerasUntilItHasSome) {
    enum { refuses, refuses_every_second, gives } host = refuses;
    unsigned requests = 0;
    system.host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        // A message with no address but a size asks for memory. Others go on to the host's memory,
        // so blocks can be given back even while it refuses new ones.
        const bool asks = request.address == 0 && request.size != 0;
        // Requests are counted only in the middle state, since the conditions before it cut the
        // expression short. The 1st, 3rd and 5th are then refused and the 2nd and 4th granted.
        if (asks && (host == refuses || (host == refuses_every_second && ++requests % 2 != 0)))
            return chip::RingMessage{0, 0, request.argument};
        return system.host.memory().answer(request);
    });
    EXPECT_FALSE(camera.start(1 << wide));
    host = refuses_every_second;
    // The start must succeed although half of the answers are refusals, and although the start
    // before it has failed on the same device.
    ASSERT_TRUE(camera.start(1 << wide));
    host = gives;
    chip::PreviewStream stream(camera, wide);
    EXPECT_TRUE(stream.configure(small_configuration, 1008, 756) && stream.start() &&
                stream.wait_for_pictures(2) && stream.stop());
}

TEST_F(LifeCycle, AHostWhoseMemoryRunsOutAnywhereInAStartGetsAllOfItBack) {
    unsigned granted = 0, asked = 0;
    system.host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        const bool asks = request.address == 0 && request.size != 0;
        // Grants the first requests of a start up to the limit and refuses every later one. With a
        // limit of 3, the 4th request is the first to fail.
        if (asks && ++asked > granted) return chip::RingMessage{0, 0, request.argument};
        return system.host.memory().answer(request);
    });
    const std::size_t before = system.host.memory().blocks().size();
    unsigned refusals = 0;
    // Each failed start raises the limit by 3 and counts its requests from zero again, so the
    // refusal moves step by step through the whole start. A success leaves the loop before either
    // number changes, and both still describe that start below.
    for (; refusals < 100; ++refusals, granted += 3, asked = 0) {
        if (camera.start(1 << wide | 1 << front)) break;
        // As many blocks must be lent after a failed start as before the first one, wherever it
        // broke off.
        EXPECT_EQ(system.host.memory().blocks().size(), before) << granted;
        // The firmware must answer with a failure and not stop altogether.
        EXPECT_EQ(machine.stop_text(), "") << granted;
    }
    // More than ten refusals mean that a limit of 30 was still too small. The loop has thus failed
    // the start at more than ten different depths.
    EXPECT_GT(refusals, 10u);
    // The start that succeeds must not have been refused anything, so asked has to stay within the
    // limit.
    EXPECT_LE(asked, granted) << "what it has, it has before it begins";
    // The limit is lifted for the stream, which asks for memory of its own.
    granted = ~0u;
    chip::PreviewStream stream(camera, wide);
    EXPECT_TRUE(stream.configure(small_configuration, 1008, 756) && stream.start() &&
                stream.wait_for_pictures(2) && stream.stop());
}

TEST_F(LifeCycle, AStartWithoutTheHostsMemoryFailsAndLeavesNothing) {
    ASSERT_TRUE(camera.start(1 << wide));
    unsigned granted = 0; ///< requests; the host refuses the others
    system.host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        const bool asks = request.address == 0 && request.size != 0;
        if (asks && granted == 0) return chip::RingMessage{0, 0, request.argument};
        // The flag counts as 1 or 0, so only a request for memory uses up a grant.
        granted -= asks;
        return system.host.memory().answer(request);
    });
    const auto lent = [&] { return system.host.memory().blocks().size(); };
    // Repeats an action with 0, 1, 2 and so on grants until it succeeds, and returns how often it
    // failed, or 100 if it never succeeded. The grants must be 0 on entry, because the first try
    // takes them as they are.
    const auto refusals_of = [&](auto ask) {
        const std::size_t before = lent();
        for (unsigned refusals = 0; refusals < 100; granted = ++refusals) {
            if (ask()) return refusals;
            // Compared with the count from before the first try, so a block left behind by any
            // failed try shows up at once.
            EXPECT_EQ(lent(), before) << refusals;
        }
        return 100u;
    };

    chip::PreviewStream stream(camera, wide);
    const auto configure = [&] { return stream.configure(binned, 528, 378); };
    ASSERT_TRUE(configure());
    EXPECT_GT(refusals_of([&] {
                  return camera.ask<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_START>(wide).status == done;
              }),
              0u);
    camera.ask<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_STOP>(wide);
    // Ample grants let the preparations through. They are set to 0 again before the next action is
    // tried, as refusals_of needs it.
    granted = 100;
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_MBNR_ENABLE>(
        wide, {.mbnrMode = CISP_MBNR_MODE_MULTI_SCALE, .enChrom = 1})); // with buffers of its own
    EXPECT_TRUE(configure() && stream.set_output(stream.still, 1008, 756));
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_LED_TORCH_ON>(wide, {.value = 255}));
    granted = 0;
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(wide)); // the stream comes anyway
    EXPECT_GT(refusals_of([&] {
                  constexpr std::uint32_t lit_for_focus = 0x749;
                  const bool started = camera.ask<CISP_CMD_CH_START>(wide).status == done;
                  pass(10); // for the flash to hear of it
                  // The property must agree with the torch itself after each try, whether the
                  // start failed or not. The pass before it gives the flash time to change.
                  const auto torch = system.cameras.flash(0).torch();
                  EXPECT_EQ(camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {{}, lit_for_focus})->value,
                            torch.cool + torch.warm > 0);
                  return started;
              }),
              0u);
    granted = 100;
    EXPECT_TRUE(stream.start() && stream.wait_for_pictures(2) && stream.take_still() &&
                stream.stop());
}

TEST_F(LifeCycle, AFailedStartBesideAFastStreamLeavesItsStagesThinnedOut) {
    constexpr std::uint32_t at_240 = 3;
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    chip::PreviewStream fast(camera, wide), slow(camera, tele);
    // Only the fast stream starts here. The slow one is configured and waits for the loop, which
    // starts it with too little memory.
    ASSERT_TRUE(fast.configure(at_240, 528, 378) && slow.configure(0, 528, 378) && fast.start());
    unsigned granted = 0, refusals = 0;
    system.host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        const bool asks = request.address == 0 && request.size != 0;
        if (asks && granted == 0) return chip::RingMessage{0, 0, request.argument};
        granted -= asks;
        return system.host.memory().answer(request);
    });
    // The first start has no grant, and each failure allows one more to the next. The body runs
    // only after a failure, and the stages must then still be set for the 240 of the running
    // stream.
    for (; !camera.ask<CISP_CMD_CH_START>(tele) && refusals < 100; granted = ++refusals)
        EXPECT_EQ(CPipelineDecimationService::instance->CurrentRateGet(), 240) << refusals;
    EXPECT_GT(refusals, 0u);
    EXPECT_TRUE(slow.stop() && fast.stop());
}

TEST_F(LifeCycle, ABufferThatIsLentTooLateComesBackUnused) {
    ASSERT_TRUE(camera.start(1 << wide));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(small_configuration));
    bool stopped = false;
    const sCIspCmdStop stop = {.header = {.id = CISP_CMD_STOP}, .mode = 1, .channelMask = 0xF};
    // The stop is sent without waiting for its answer, so the loop below lends its buffers before,
    // during and after it.
    camera.commands().send(std::as_bytes(std::span(&stop, 1)), sizeof(stop),
                           [&](auto) { stopped = true; });
    for (int i = 0; i < 40; ++i) {
        ASSERT_TRUE(camera.lend(wide, CISP_POOL_META, 1, {stream.info().metaData.size}));
        pass(1);
    }
    // Both must come true: the stop is answered, and none of the forty buffers is still out,
    // whenever it was lent.
    EXPECT_TRUE(system.host.wait([&] { return stopped && camera.lent(wide) == 0; }));
}

TEST_F(LifeCycle, ABufferForAnOutputThatIsntConfiguredComesBack) {
    ASSERT_TRUE(camera.start(1 << wide));
    // None of these three pools belongs to an output that was set up, and the channel has never
    // streamed. Its stop must hand their buffers back all the same.
    for (const std::uint32_t pool :
         {CISP_POOL_CAPTURE_FULL_RES, CISP_POOL_RENDERED_SCL1, CISP_POOL_VIO})
        ASSERT_TRUE(camera.lend(wide, pool, 1, {1 << 16, 1 << 15}));
    EXPECT_TRUE(camera.stop_channel(wide));
    EXPECT_EQ(camera.lent(wide), 0u);
}

TEST_F(LifeCycle, ListsItsPoolsAndAsksForAClock) {
    ASSERT_TRUE(camera.start(0b0001));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(0));
    const auto list = camera.ask<CISP_CMD_CH_BUFFER_POOL_CONFIG_GET>(wide);
    EXPECT_EQ(list->count, 25u);
    const auto few = camera.ask<CISP_CMD_CH_BUFFER_POOL_CONFIG_GET>(wide, {.count = 3});
    EXPECT_EQ(few->count, 3u);
    // The host asked for three, so the fourth entry must be left empty.
    EXPECT_EQ(few->pools[3].size, 0u);
    // In this list some types aren't the pools' own numbers.
    std::vector<int> types;
    for (const auto& pool : list->pools)
        types.push_back(pool.type);
    // The array has a fixed length, of which only the first entries are in use, so the rest is cut
    // off before the comparison.
    types.resize(list->count);
    // The numbers 4, 10, 11 and 27 don't occur. Those are also among the ones refused as missing
    // where a stream runs and a pool is to be changed.
    EXPECT_THAT(types, testing::ElementsAre(0, 1, 2, 3, 5, 6, 7, 8, 9, 14, 15, 16, 17, 21, 18, 12,
                                            13, 19, 20, 22, 23, 24, 25, 26, 28));

    for (const auto& [configuration, level, size] :
         {std::tuple(0u, "Vmid", 25'546'752u), {small_configuration, "Vmin", 24'385'536u}}) {
        ASSERT_TRUE(stream.configure(configuration) && stream.start(0) && stream.stop());
        const auto now = camera.ask<CISP_CMD_CH_BUFFER_POOL_CONFIG_GET>(wide);
        EXPECT_EQ(now->pools[CISP_POOL_RAW].size, size);
        pass(10);
        // The log is taken and emptied in one step, so the second configuration can't pass on the
        // report of the first.
        EXPECT_THAT(std::exchange(log, ""), HasSubstr("reported freq: " + std::string(level)));
    }
}

TEST_F(LifeCycle, TheClockFollowsTheFrontEndsSizeWithoutAnyZoom) {
    constexpr std::uint16_t twice = 0x800;
    ASSERT_TRUE(camera.start(1 << wide));
    chip::PreviewStream stream(camera, wide);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_SBS_ENABLE>(wide, {.value = 0}) &&
                stream.configure(1, 1056, 756) && stream.start() &&
                camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = twice}) &&
                stream.wait_for_pictures(3));
    // Cleared while the stream already runs, so the report sought below must come from the change
    // of the frame rate.
    log.clear();
    // Rates have eight fractional bits, so 30 frames a second are sent as 7680.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(wide, {.value = 30 << 8}));
    pass(10);
    EXPECT_THAT(log, HasSubstr("reported freq: Vmid"));

    // The stream and its zoom stay as they are, and just the size from the front end changes. The
    // smaller one must lower the clock and the larger one raise it again.
    for (const auto& [width, height, level] :
         {std::tuple(2112u, 1512u, "Vmin"), {3840u, 2800u, "Vmid"}}) {
        log.clear();
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, width, height}));
        pass(10);
        EXPECT_THAT(log, HasSubstr("reported freq: " + std::string(level)));
    }
    EXPECT_TRUE(stream.stop());
}

TEST_F(LifeCycle, ASlaveThatLeavesItsStepNeedsAFasterClock) {
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    CameraStream one(camera, wide), other(camera, tele);
    for (CameraStream* const it : {&one, &other}) {
        const std::uint16_t ch = it == &one ? wide : tele;
        ASSERT_TRUE(it->configure(0) &&
                    camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(ch, {.value = 30 << 8}));
    }
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_MS_SELECT_MASTER>(wide, {.value = wide}) && one.start() &&
                other.start() && one.wait_for_frames(3));
    pass(10);
    // Only the last report counts, since the start may have caused several. There must be at least
    // one, or substr is given a position beyond the end and throws.
    EXPECT_THAT(log.substr(log.rfind("reported freq")), testing::StartsWith("reported freq: Vmin"));
    const auto both_set = [&](std::uint32_t mode) {
        return camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = mode}) &&
               camera.ask<CISP_CMD_CH_MS_SYNC_SET>(tele, {.value = mode});
    };
    constexpr std::uint32_t alone = 0, with_group = 1, sensor_leads = 4;
    for (const std::uint32_t mode : {alone, sensor_leads}) {
        // Both cameras go back into step before each mode is tried, so the second mode doesn't
        // start from what the first has left.
        ASSERT_TRUE(both_set(with_group) &&
                    camera.ask<CISP_CMD_CH_MS_SELECT_MASTER>(wide, {.value = wide}));
        // The return into step may itself be reported. The log is cleared after it, so that the
        // higher clock has to come from leaving the step.
        log.clear();
        ASSERT_TRUE(both_set(mode));
        pass(10);
        EXPECT_THAT(log, HasSubstr("reported freq: Vmid")) << mode;
    }
    EXPECT_TRUE(other.stop() && one.stop());
}

TEST_F(LifeCycle, AFastStreamNeedsMoreRawBuffersAndThinsItsStagesOut) {
    // Each row gives a configuration, its frame rate and the raw buffers it needs without a
    // history. They rise from 6 to 10 between 60 and 120 frames a second.
    constexpr struct {
        std::uint32_t configuration;
        float rate;
        int buffers;
    } streams[] = {{small_configuration, 30, 6}, {7, 60, 6}, {4, 120, 10}, {3, 240, 10}};
    ASSERT_TRUE(camera.start(0b0001));
    for (const int history : {0, 2}) {
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
            wide, {.depth = static_cast<std::uint16_t>(history)}));
        for (const auto& it : streams) {
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(
                wide, {.configuration = it.configuration}));
            // The choice of a configuration is enough to set the rate. No stream is started in
            // this test.
            EXPECT_EQ(CPipelineDecimationService::instance->CurrentRateGet(), it.rate);
            // A history adds its depth to the count: at 120 frames a second, a depth of 2 makes 10
            // into 12.
            EXPECT_EQ(camera.ask<CISP_CMD_CH_RAW_BUFFER_COUNT_GET>(wide)->count,
                      it.buffers + history);
        }
    }
}

TEST_F(LifeCycle, AStreamThatGetsFasterThinsItsStagesOut) {
    constexpr std::uint32_t at_240 = 3;
    ASSERT_TRUE(camera.start(1 << wide));
    chip::PreviewStream stream(camera, wide);
    // Sets a new limit and returns the rate for which the stages are thinned out right afterwards.
    const auto table_at = [&](std::uint32_t limit) {
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(wide, {.value = limit << 8}));
        return CPipelineDecimationService::instance->CurrentRateGet();
    };
    ASSERT_TRUE(stream.configure(at_240, 528, 378));
    // The limit is lowered before the start, so the stream begins at 30 although its configuration
    // allows 240.
    table_at(30);
    ASSERT_TRUE(stream.start());
    EXPECT_EQ(table_at(30), 30);
    EXPECT_EQ(table_at(60), 60);
    EXPECT_EQ(table_at(240), 240);
    EXPECT_EQ(table_at(30), 240); // a lock may keep its frames as fast as they are
    EXPECT_TRUE(stream.wait_for_pictures(2) && stream.stop());
}

TEST_F(LifeCycle, AStreamHasNoRoomToKeepForTheHistoryOfTheLast) {
    constexpr std::uint32_t at_240 = 3;
    ASSERT_TRUE(camera.start(1 << wide));
    // The depth is asked for once, before the first stream. The second stream follows in the same
    // session, and at 240 frames a second it needs more raw buffers than the first.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(wide, {.depth = 4}));
    chip::PreviewStream stream(camera, wide);
    for (const std::uint32_t configuration : {small_configuration, at_240})
        EXPECT_TRUE(stream.configure(configuration, 528, 378) && stream.start() &&
                    stream.wait_for_pictures(1) && stream.stop());
}

TEST_F(LifeCycle, AStreamTakesAHistoryForWhichThereIsRoomBeforeItsStartOrLater) {
    constexpr std::uint16_t oldest = 0, newest = 2;
    constexpr std::uint32_t at_120 = 4;
    // Each row tells whether its history has room. The first two use the same configuration: the
    // larger depth of 8 fits with the oldest frame selected, while 7 with the newest doesn't.
    constexpr struct {
        std::uint32_t configuration;
        std::uint16_t depth, selection;
        bool fits;
    } histories[] = {{small_configuration, 8, oldest, true}, // of which it keeps one
                     {small_configuration, 7, newest, false},
                     {at_120, 4, newest, true}};
    ASSERT_TRUE(camera.start(1 << wide));
    for (const auto& it : histories) {
        SCOPED_TRACE(testing::Message() << it.configuration << ", " << it.depth);
        const auto ask = [&] {
            return bool(camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
                wide, {.depth = it.depth, .frameSelectionType = it.selection}));
        };
        chip::PreviewStream stream(camera, wide);
        ASSERT_TRUE(stream.configure(it.configuration, 528, 378) && ask());
        // The first way is to ask before the start. The request itself was accepted above, so a
        // history without room is found out only here.
        EXPECT_EQ(bool(camera.ask<CISP_CMD_CH_START>(wide)), it.fits);
        // The plain request for a depth takes the history back, so the stream starts without one
        // whatever the first try has given.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_STOP>(wide) &&
                    camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(wide) &&
                    stream.configure(it.configuration, 528, 378) && stream.start() &&
                    stream.wait_for_pictures(1));
        // The second way is to ask while the stream runs, in step and out of it. The answer must
        // now come with the request and be the same as at the start.
        for (const std::uint32_t inStep : {1, 0}) { // since the start
            EXPECT_TRUE(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = inStep}));
            EXPECT_EQ(ask(), it.fits) << inStep;
        }
        // The stream must also survive a rest after the request, whether it was granted or
        // refused.
        for (const std::uint8_t enter : {1, 0})
            EXPECT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = enter}));
        EXPECT_TRUE(stream.wait_for_pictures(8) && stream.stop());
        // Clears the history, so that the next row begins without it.
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(wide));
    }
}

TEST_F(LifeCycle, AHistoryTooDeepForTheSecondExposuresThumbnailsIsRefused) {
    constexpr std::uint32_t with_second_exposure = 9; // of the tele camera
    ASSERT_TRUE(camera.start(1 << tele));
    CameraStream stream(camera, tele); // raw frames in the host's own buffers
    ASSERT_TRUE(stream.configure(with_second_exposure));
    const auto history = [&](std::uint16_t depth) {
        return bool{camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
            tele, {.depth = depth, .frameSelectionType = 2})};
    };
    // The order counts: the depth of 8 is accepted, the start then fails because of it, and the
    // depth of 0 makes way for the start below.
    EXPECT_TRUE(history(8) && !stream.start() && history(0));
    // The configuration isn't chosen again after the failure. Taking the history away must be
    // enough.
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_START>(tele) && stream.wait_for_frames(2) && stream.stop());
}

TEST_F(LifeCycle, ASessionForgetsHowTheLastOneTookItsFrames) {
    for (const bool first : {true, false}) {
        ASSERT_TRUE(camera.start(1 << wide));
        // Only the first session asks for another pixel format and a ratio. The second asks for
        // neither and must not inherit them.
        if (first) {
            EXPECT_TRUE(camera.ask<CISP_CMD_CH_SIF_PIXEL_FORMAT_SET>(
                wide, {.format = FE_PIXEL_FORMAT_RAW10, .packType = FE_PIXEL_PACKED}));
            EXPECT_TRUE(camera.ask<CISP_CMD_CH_FRAME_SKIPPING_RATIO>(wide, {.value = 3}));
        }
        chip::PreviewStream stream(camera, wide);
        ASSERT_TRUE(stream.configure(small_configuration, 528, 378) &&
                    camera.ask<CISP_CMD_CH_AUXSCL_PYR_CONFIG_SET>(wide, {.numberOfLevels = 1}) &&
                    stream.start());
        pass(500);
        // The configuration runs at 30 frames a second, so half a second brings about 15 pictures.
        // With the ratio of the first session it must be 8 or fewer, without it more.
        EXPECT_EQ(stream.pictures() > 8, !first) << stream.pictures();
        // Video HDR would have switched it on again.
        const auto& controller = dynamic_cast<CDSControllerBase&>(*CObject::GetByName("MSC"));
        EXPECT_FALSE(controller.channelInfo[wide].bAuxSclPyrEn);
        // Asked for only after the pyramid's switch was checked, as it would change what is
        // checked.
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_VHDR_ENABLE>(wide, {.value = 1}));
        ASSERT_TRUE(stream.stop() && camera.stop());
    }
}

TEST_F(LifeCycle, AStreamThatBeganWithoutAPyramidGetsItsBuffersWithIt) {
    constexpr std::uint32_t scene_analysis = 0x1420, of_levels = 0x1419;
    ASSERT_TRUE(camera.start(1 << wide));
    chip::PreviewStream stream(camera, wide);
    const auto write = [&](std::uint32_t property, std::uint32_t value) {
        return camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, property, value}).status;
    };
    const auto buffers = [&] {
        std::uint32_t tag = 0;
        // The host sees tags in the form in which the shared memory sends them, so the name is
        // encoded in the same way before blocks are compared with it.
        CSharedMemory::EncodeLegacy(arch::tag("PYRY"), &tag, CACHE_MODE_LEGACY);
        return std::ranges::count_if(system.host.memory().blocks(),
                                     [&](const auto& block) { return block.tag == tag; });
    };
    const auto start = [&] {
        // Scene analysis is switched off between the configuration and the start, so the stream
        // begins without a pyramid.
        return stream.configure(small_configuration, 528, 378) &&
               write(scene_analysis, 0) == done && stream.start();
    };
    ASSERT_TRUE(start());
    EXPECT_EQ(buffers(), 0);
    EXPECT_EQ(write(scene_analysis, 1), done);
    // The buffers must appear while the stream runs, and with the stop below none may remain.
    EXPECT_EQ(buffers(), 5);
    ASSERT_TRUE(stream.stop());
    EXPECT_EQ(buffers(), 0);

    // A small one leaves room for all levels.
    const auto configure = [&](std::uint8_t enable) {
        return camera
            .ask<CISP_CMD_CH_AUXSCL_PYR_CONFIG_SET>(wide, {.enable = enable, .numberOfLevels = 1})
            .status;
    };
    ASSERT_TRUE(start());
    // The same three changes are made to a running stream first and to a resting one after that.
    // Each must be accepted in both states.
    for (const std::uint8_t rests : {0, 1}) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = rests}));
        EXPECT_EQ(configure(1), done);
        EXPECT_EQ(write(of_levels, 1), done);
        EXPECT_EQ(write(scene_analysis, 1), done);
    }
    // The second pass has left the channel at rest, so it is woken before pictures are awaited.
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}) &&
                stream.wait_for_pictures(2) && stream.stop());
}

TEST_F(LifeCycle, ACameraWithASmallPyramidLeavesTheNextOneAllLevels) {
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    chip::PreviewStream one(camera, wide), other(camera, tele);
    ASSERT_TRUE(
        one.configure(small_configuration, 528, 378) && other.configure(binned, 504, 378) &&
        camera.ask<CISP_CMD_CH_AUXSCL_PYR_CONFIG_SET>(wide, {.enable = 1, .numberOfLevels = 2}) &&
        one.start());
    EXPECT_TRUE(other.start() && other.wait_for_pictures(2));
}

TEST_F(LifeCycle, ANewConfigurationOrASleepEndsTheSearchForFaces) {
    ASSERT_TRUE(camera.start(1 << wide));
    CameraStream stream(camera, wide);
    const auto& controller = dynamic_cast<CDSControllerBase&>(*CObject::GetByName("MSC"));
    // A reference into the controller's channel, so each check below reads the present state and
    // not a copy from the beginning.
    const bool& searches = controller.hFlow->ChannelGet(wide).aiCamBound;
    for (const bool sleeps : {false, true}) {
        ASSERT_TRUE(stream.configure(small_configuration));
        // In the second pass this also shows that the search which the first pass began has not
        // come back.
        EXPECT_FALSE(searches);
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(wide, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_FACE_DETECTION_START>(wide));
        EXPECT_TRUE(searches);
        // The same search is ended once by a configuration and once by a sleep.
        ASSERT_TRUE(sleeps ? system.sleep() : stream.configure(small_configuration));
        EXPECT_FALSE(searches);
    }
}

TEST_F(LifeCycle, ABurstThatIsRefusedDoesntHoldTheFocus) {
    ASSERT_TRUE(camera.start(1 << wide));
    chip::PreviewStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(binned, 528, 378) && stream.start() &&
                stream.wait_for_pictures(3));
    // Two exposures are given with their times alone, which makes the request invalid.
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET>(
        wide, {.count = 2, .times = {5000, 5000}})); // without gains
    // The hold belongs to a burst that runs. A refusal has to leave it at 0, or the focus would
    // wait for a burst that never comes.
    EXPECT_EQ(
        camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = property::focus_hold})->value, 0u);
    EXPECT_TRUE(stream.stop());
}

TEST_F(LifeCycle, ABurstThatIsRefusedLeavesTheFocusToTheOneUnderWay) {
    ASSERT_TRUE(camera.start(1 << wide));
    chip::PreviewStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(binned, 528, 378) && stream.start() &&
                stream.wait_for_pictures(3));
    // Eight exposures keep this burst under way while the two requests below are refused.
    sCIspCmdChAEBracketingManualSet burst = {.count = 8};
    std::ranges::fill(burst.times, 5000u);
    std::ranges::fill(burst.gains, std::uint16_t{0x100});
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET>(wide, burst));
    // The first of these is as valid as the accepted burst and is refused because that one still
    // runs. The second has gains of 0 and is invalid by itself. Neither may release the hold of
    // the running burst.
    for (const int gain : {0x100, 0}) {
        std::ranges::fill(burst.gains, static_cast<std::uint16_t>(gain));
        EXPECT_FALSE(camera.ask<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET>(wide, burst)) << gain;
        EXPECT_EQ(
            camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = property::focus_hold})->value,
            1u);
    }
    EXPECT_TRUE(stream.stop());
}

TEST_F(LifeCycle, RecycledBuffersReachTheHostAgainWhenThatEnds) {
    ASSERT_TRUE(camera.start(0b0001));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(small_configuration) && stream.start() &&
                stream.wait_for_frames(1));
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_BUFFER_RECYCLE_MODE_SET>(wide, {.emptyOnly = 0}));
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_BUFFER_RECYCLE_START>(wide));
    // Frames that were already on their way may still arrive, so the count is taken a little
    // later.
    pass(50);
    const unsigned before = stream.frames();
    pass(200);
    // While buffers are recycled, not a single frame may reach the host in 200 milliseconds.
    EXPECT_EQ(stream.frames(), before);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_BUFFER_RECYCLE_STOP>(wide));
    EXPECT_TRUE(stream.wait_for_frames(2) && stream.stop());
}

TEST_F(LifeCycle, WhatAStreamDependsOnCannotChangeUnderIt) {
    ASSERT_TRUE(camera.start(0b0001));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(small_configuration) && stream.start() &&
                stream.wait_for_frames(1));
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide));
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_SIF_PIXEL_FORMAT_SET>(wide));
    EXPECT_EQ(camera.ask<CISP_CMD_CH_BUFFER_POOL_CONFIG_SET>(wide, {.type = CISP_POOL_RAW}).status,
              failed);
    // The first four are numbers that the list of pools leaves out, and 99 lies beyond its end.
    for (const std::uint16_t missing : {4, 10, 11, 27, 99})
        EXPECT_EQ(camera.ask<CISP_CMD_CH_BUFFER_POOL_CONFIG_SET>(wide, {.type = missing}).status,
                  failed);
    // After all these refusals the stream must go on as if nothing had been asked.
    EXPECT_TRUE(stream.wait_for_frames(1));
}

TEST_F(LifeCycle, TheCamerasStopTakesAChannelOutOfStandby) {
    ASSERT_TRUE(camera.start(0b0001));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(small_configuration) && stream.start() && stream.standby(true));
    // The stream is neither woken nor stopped first, so the camera's stop has to deal with a
    // resting channel by itself.
    EXPECT_TRUE(camera.stop());
    EXPECT_FALSE(system.cameras[wide].is_streaming());
}

TEST_F(LifeCycle, FramesComeAgainAfterSleep) {
    ASSERT_TRUE(camera.start(0b0001));
    // The camera is started once for both lives. After a sleep it is enough to configure the
    // channel and start its stream again.
    for (int life = 0; life < 2; ++life) {
        CameraStream stream(camera, wide);
        ASSERT_TRUE(stream.configure(small_configuration) && stream.start());
        ASSERT_TRUE(stream.wait_for_frames(2) && stream.stop() && system.sleep());
        EXPECT_EQ(system.wrapper.scratch()[4 * 6], 0x5A060800u);
    }
}

TEST_F(LifeCycle, ASleepWithinASessionKeepsWhatItsSetUpAndItsHostHaveSet) {
    constexpr std::uint32_t distortion_by_focus = 0x1402;
    ASSERT_TRUE(camera.start(1 << wide));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, distortion_by_focus, 1}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_SLOW_SYNC_FLASH_SET>(wide, {.value = 1}));
    CameraStream stream(camera, wide);
    // The first pass takes the values without a sleep, and the second sleeps before it configures.
    // Both must read the same, though the host sets nothing in between.
    for (const bool sleeps : {false, true}) {
        ASSERT_TRUE((!sleeps || system.sleep()) && stream.configure(small_configuration));
        const auto speed = camera.ask<CISP_CMD_CH_AE_2WAYSPEED_GET>(wide);
        // The host never sets these speeds. They come with the set-up, which isn't repeated after
        // a sleep, so they must be kept like the host's own settings.
        EXPECT_EQ(speed->value[0], 128);
        EXPECT_EQ(speed->value[1], 128);
        EXPECT_EQ(
            camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = distortion_by_focus})->value,
            1u);
        EXPECT_EQ(camera.ask<CISP_CMD_CH_AE_SLOW_SYNC_FLASH_GET>(wide)->value, 1);
        ASSERT_TRUE(stream.start() && stream.wait_for_frames(2) && stream.stop());
    }
}

TEST_F(LifeCycle, WhatIsSetForOneCameraEndsWithItsSession) {
    constexpr std::uint32_t continuous = 0x701, near_only = 0x742, given_channels = 1;
    ASSERT_TRUE(camera.start(1 << wide | 1 << front));
    for (const std::uint32_t property : {continuous, near_only, property::replay_rate})
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, property, 1}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_SLOW_SYNC_FLASH_SET>(wide, {.value = 1}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_MS_SELECT_MASTER>(wide, {.value = tele}));
    // Only the wide camera is stopped, and the front camera stays set up. The settings must end
    // with the one channel and not wait for the end of the whole device.
    ASSERT_TRUE(camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = 1 << wide}) &&
                camera.start(1 << wide));
    // Without a choice a camera is its own master.
    EXPECT_EQ(CSystemConfigurator::MasterChannelGet(wide), wide);
    for (const std::uint32_t property : {continuous, near_only, property::replay_rate})
        EXPECT_EQ(camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = property})->value, 0u);
    EXPECT_EQ(camera.ask<CISP_CMD_CH_AE_SLOW_SYNC_FLASH_GET>(wide)->value, 0);
}

TEST_F(LifeCycle, AChosenMasterStaysUntilBothCamerasOfItsPairHaveEnded) {
    constexpr std::uint32_t given_channels = 1;
    ASSERT_TRUE(camera.start(1 << wide | 1 << front | 1 << infrared) &&
                camera.ask<CISP_CMD_CH_MS_SELECT_MASTER>(front, {.value = infrared}));
    // The chosen master ends first, and the front camera still names it. Once that camera has
    // ended as well, it is its own master again.
    for (const std::uint16_t channel : {infrared, front}) {
        ASSERT_TRUE(
            camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = 1u << channel}));
        EXPECT_EQ(CSystemConfigurator::MasterChannelGet(front),
                  channel == infrared ? infrared : front);
    }
}

TEST_F(LifeCycle, DepthStaysSetUpBetweenStreamsUntilBothRearCamerasHaveEnded) {
    constexpr std::uint32_t given_channels = 1;
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele | 1 << front));
    // A row of 320 values has a stride of 640 bytes, which is two bytes for each.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_PDE_OUTPUT_CONFIG>(
        wide, {.output = 3, .width = 320, .height = 240, .stride = 640}));
    CameraStream other(camera, front), stream(camera, wide);
    // The front camera streams throughout, so depth must end with the rear pair and not with the
    // last camera of the device.
    ASSERT_TRUE(other.configure(0) && other.start());
    ASSERT_TRUE(stream.configure(small_configuration) && stream.start() && stream.stop());
    const auto& depth = dynamic_cast<const CPDEProc&>(*CObject::GetByName("PDE"));
    // After the tele camera's end the map must still be there, since the wide camera remains.
    // After the wide camera's end it must be gone.
    for (const std::uint16_t channel : {tele, wide}) {
        ASSERT_TRUE(
            camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = 1u << channel}));
        EXPECT_EQ(depth.requests[CPDEPROC_UC_SDOF].hasMap, channel == tele);
    }
    EXPECT_TRUE(other.stop());
}

TEST_F(LifeCycle, ABoostOfTheLensesVoltageEndsWithItsSessionOrASleep) {
    constexpr std::uint16_t lens_voltage = 0x1901;
    constexpr std::uint8_t boosted = 176;
    system.cameras.fit(wide, chip::actuators::ad5844);
    ASSERT_TRUE(camera.start(1 << wide) && // where the voltage followed the coils, it would fall
                camera.ask<CISP_CMD_CH_LC_DYNAMIC_VOLTAGE_ENABLE>(wide, {.value = 0}));
    // Two ways to end a boost: a new session, and a sleep within the session. Each runs on a fresh
    // boost, which is confirmed at the power chip first.
    const std::function<bool()> ends[] = {[&] { return camera.stop() && camera.start(1 << wide); },
                                          [&] { return system.sleep(); }};
    for (const auto& end : ends) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_OIS_BOOST_MODE>(wide, {.value = 1}));
        EXPECT_EQ(system.board.power_chip()[lens_voltage], boosted);
        CameraStream stream(camera, wide);
        ASSERT_TRUE(end() && stream.configure(small_configuration) && stream.start());
        EXPECT_EQ(camera.ask<CISP_CMD_CH_OIS_BOOST_MODE_GET>(wide)->value, 0u);
        // The place in the list names the way that failed: 0 for the restart and 1 for the sleep.
        EXPECT_NE(system.board.power_chip()[lens_voltage], boosted) << &end - ends;
        ASSERT_TRUE(stream.stop());
    }
}

/// The host switches it on once.
TEST_F(LifeCycle, TheSectionOfFocusPixelsIsFilledInTheNextSessionToo) {
    constexpr std::uint32_t correct_and_collect = 0x7E;
    constexpr std::size_t found = 72;
    chip::serve_phase_engine(camera.rpc());
    // Only the first session switches the section on, so the second can be filled only if that
    // switch outlives the stop.
    for (const bool first : {true, false}) {
        ASSERT_TRUE(camera.start(1 << wide));
        EXPECT_TRUE(!first || camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                                  wide, {.section = CISP_META_DATA_FOCUS_PIXELS, .enable = 1}));
        chip::PreviewStream stream(camera, wide);
        bool filled = false;
        stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
            const HostBlock block(it.metadata.data(), it.metadata.size());
            const auto pixels = block.bytes(CISP_META_DATA_FOCUS_PIXELS);
            // One picture with a value at this place is enough, because the flag keeps what an
            // earlier picture has set. The emptiness is tested first, as a picture may come
            // without the section.
            filled |= !pixels.empty() && pixels[found] != std::byte{};
        };
        ASSERT_TRUE(
            stream.configure(0, 528, 378) &&
            camera.ask<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>(wide, {.value = correct_and_collect}) &&
            stream.start() &&
            camera.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(wide, {.value = {.focusPixelsEnable = 1}}) &&
            stream.wait_for_pictures(9));
        EXPECT_TRUE(filled) << first;
        ASSERT_TRUE(stream.stop() && camera.stop());
    }
}

/// Their filters go on for the other cameras, and tell what they do.
TEST_F(LifeCycle, WhatIsAskedOfFacesEndsWithTheSession) {
    constexpr std::uint32_t given_channels = 1;
    ASSERT_TRUE(camera.start(0b1111) &&
                camera.ask<CISP_CMD_CH_ATTN_ENABLE>(infrared, {.value = 0}) &&
                camera.ask<CISP_CMD_CH_FACE_DETECTION_CONFIG_SET>(infrared, {.smile = 1}));
    pass(10);
    // Cleared after the host's own requests were reported, so the two lines below can come only
    // from the stop.
    log.clear();
    // The infrared camera alone ends. What it switched off and on must return to its usual state
    // while the other three stay set up.
    ASSERT_TRUE(camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = 1 << infrared}));
    pass(10);
    EXPECT_THAT(log, HasSubstr("Attn: Enable 1 skipAdNet 0"));
    EXPECT_THAT(log, HasSubstr("enableAttr = 0"));
}

TEST_F(LifeCycle, ASessionBeginsWithoutTheTestPatternAndTheRatioOfTheLast) {
    constexpr std::uint16_t test_pattern = 0x0600;
    for (const bool first : {true, false}) {
        CameraStream stream(camera, wide);
        ASSERT_TRUE(camera.start(0b0001) && stream.configure(small_configuration));
        ASSERT_TRUE(stream.start() && stream.wait_for_frames(2));
        const unsigned before = stream.frames();
        pass(500);
        // The checks stand before the changes, so the second session shows what the first has
        // left. At 30 frames a second half a second brings about 15 frames, and a ratio that was
        // still in force would bring it below this bound.
        EXPECT_GT(stream.frames() - before, 12u);
        EXPECT_EQ(system.cameras[wide].number(test_pattern, 2), 0u);
        if (first) {
            EXPECT_TRUE(camera.ask<CISP_CMD_CH_SENSOR_TEST_PATTERN_CONFIG>(wide, {.first = 1}));
            EXPECT_TRUE(camera.ask<CISP_CMD_CH_FRAME_SKIPPING_RATIO>(wide, {.value = 3}));
        }
        ASSERT_TRUE(stream.stop() && camera.stop());
    }
}

TEST_F(LifeCycle, ASleepEndsWhatWasTimedBefore) {
    ASSERT_TRUE(camera.start(0b0001));
    system.wrapper.isp_config().set_time_code(1ull << 32); // it has been awake for some minutes
    for (const std::uint8_t position : {100, 150}) {
        CameraStream stream(camera, wide);
        unsigned last = 0;
        stream.on_delivery = [&](const chip::CameraHost::Delivery& delivery) {
            const auto words = delivery.of(CISP_POOL_META);
            const auto lens =
                HostBlock(words.data(), words.size()).bytes(CISP_META_DATA_LENS_DEBUG);
            if (lens.empty()) return;
            const auto moves = load<sLensServiceDebugInfo>(lens.data());
            // Keeps the target of the latest move, and a delivery without moves leaves it as it
            // was.
            if (moves.count != 0) last = moves.records[moves.count - 1].targetPos;
        };
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
            wide, {.section = CISP_META_DATA_LENS_DEBUG, .enable = 1}));
        ASSERT_TRUE(stream.configure(small_configuration) && stream.start());
        ASSERT_TRUE(stream.wait_for_frames(1) &&
                    camera.ask<CISP_CMD_CH_FOCUS_POSITION_SET>(wide, {.position = position}));
        // Four frames leave time for the move to appear in what is delivered with them. The second
        // life asks for another position, so it can't pass on the first one's.
        ASSERT_TRUE(stream.wait_for_frames(4) && stream.stop());
        EXPECT_EQ(last, position);
        // These two leave a pair of clocks and the mode of reprocessing behind. The sleep below
        // must end both.
        EXPECT_TRUE(camera.ask<CISP_CMD_UMBEL2_CLOCK_SET>({.first = 1, .second = 1}));
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(wide));
        EXPECT_TRUE(CEnvironment::instance->reprocessMode);
        ASSERT_TRUE(system.sleep());
        EXPECT_FALSE(CEnvironment::instance->clockPairs.Latest());
        EXPECT_FALSE(CEnvironment::instance->reprocessMode);
    }
}

TEST_F(LifeCycle, ASleepOrARestartEndsTheHoldOfTheExposure) {
    const auto set_by_hand = [&] {
        return camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(wide,
                                                               {.time = 4000, .analogGain = 512});
    };
    ASSERT_TRUE(camera.start(0b0001));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(small_configuration));
    for (const bool sleeps : {true, false}) {
        // By hand the exposure can be set only while the automatic one is suspended, so a refusal
        // here shows that the automatic one is at work.
        EXPECT_EQ(set_by_hand().status, failed);
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide) && set_by_hand());
        // The hold is left in place on purpose, and it is the sleep or the restart that has to end
        // it.
        ASSERT_TRUE(sleeps ? system.sleep() : camera.stop() && camera.start(0b0001));
        ASSERT_TRUE(stream.configure(small_configuration));
        EXPECT_EQ(set_by_hand().status, failed) << "exposure is automatic again";
    }
}

/// It would share its partner's raw buffers.
TEST_F(LifeCycle, NoCameraStaysInStepThatWasNeverStartedOrHasLeft) {
    constexpr std::uint32_t sensor_leads = 4;
    // A stop, a sleep, or a mode in which the sensor leads. Each must take the wide camera out of
    // step, and the mask is then empty.
    const std::function<bool()> ends[] = {
        [&] { return camera.stop(); },
        [&] { return system.sleep(); },
        [&] { return bool{camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = sensor_leads})}; },
    };
    for (const auto& end : ends) {
        ASSERT_TRUE(camera.start(1 << wide) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = 1}) && end());
        EXPECT_EQ(CSystemConfigurator::Instance()->SysConfigGet()->syncChannelMask, 0u)
            << &end - ends;
    }
    ASSERT_TRUE(camera.start(1 << wide | 1 << front) &&
                camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = 1}) &&
                camera.ask<CISP_CMD_CH_MS_SYNC_SET>(front, {.value = 0}));
    // The mask has the bits of the wide and the tele camera. The tele camera was never started
    // here but counts as a partner, because another camera is still set up. The front camera's
    // request for no step changes nothing in this.
    EXPECT_EQ(CSystemConfigurator::Instance()->SysConfigGet()->syncChannelMask, 0b11u)
        << "its own partner may still come";
}

TEST_F(LifeCycle, ASessionsRolesEndWithTheLastStopAlsoForWhoWasNeverSetUp) {
    // Plays one whole session with the wide camera and returns the mode it had, so the sessions
    // before and after can be compared.
    const auto streaming_mode = [&] {
        EXPECT_TRUE(camera.start(1 << wide) &&
                    camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = 0}));
        const auto it =
            camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {{}, property::streaming_mode})->value;
        EXPECT_TRUE(camera.stop());
        return it;
    };
    const std::uint32_t usual = streaming_mode();
    // The session names the wide and the front camera, but only the front camera is started. The
    // wide camera's role must end with the stop too.
    const sCIspCmdMultiCamSessionCreate both = {.numCh = 2, .chMask = 1 << wide | 1 << front};
    ASSERT_TRUE(camera.start(1 << front) && camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(both) &&
                camera.stop());
    EXPECT_EQ(streaming_mode(), usual);
}

TEST_F(LifeCycle, AFrontCamerasFocusLeavesTheRearPairsTogether) {
    constexpr std::uint32_t focus_together = 0x072B;
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele | 1 << front));
    CameraStream first(camera, wide), other(camera, front);
    // The front camera has a step of its own, too.
    for (const std::uint16_t ch : {front, wide, tele})
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = 1}));
    ASSERT_TRUE(first.configure(0) && other.configure(0) && first.start() && other.start());
    // The step is asked for again by the tele or by the front camera, so that each pair is once
    // the last to have formed.
    for (const std::uint16_t last : {tele, front}) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(last, {.value = 1}));
        for (const std::uint16_t ch : {front, wide}) {
            // The property is set anew for each camera, because the focus by hand of the one
            // before may have cleared it.
            EXPECT_TRUE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, focus_together, 1}) &&
                        camera.ask<CISP_CMD_CH_FOCUS_POSITION_SET>(ch, {.position = 100}));
            // A focus position for the front camera leaves the property at 1. One for the wide
            // camera, which belongs to the pair, sets it to 0.
            EXPECT_EQ(camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {{}, focus_together})->value,
                      ch == front)
                << last << ch;
        }
    }
}

TEST_F(LifeCycle, ACameraThatHasStoppedIsNotInTheNextPairsGroup) {
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele | 1 << front));
    const auto enable = [&](std::uint16_t ch) {
        return bool{camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(ch, {.value = 1})};
    };
    CameraStream film(camera, front);
    // The front camera is a member and has streamed, but it has stopped again before the tele
    // camera joins the wide one.
    ASSERT_TRUE(film.configure(0) && enable(wide) && enable(front) && film.start() && film.stop());
    ASSERT_TRUE(enable(tele) && camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = 1}) &&
                camera.ask<CISP_CMD_CH_MS_SYNC_SET>(tele, {.value = 1}));
    for (const std::uint16_t ch : {tele, front}) {
        sCIspCmdChAEBiasExposureSet brighter = {.bias = 512};
        // The command goes to the group, with a mask of one camera. It is accepted for the tele
        // camera and refused for the front camera, which has left.
        brighter.header.dest.group = 1;
        brighter.header.dest.chBitMask = 1u << ch;
        EXPECT_EQ(camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(brighter).status,
                  ch == tele ? done : failed);
    }
}

TEST_F(LifeCycle, APairTakesItsRolesSinglyOrTogetherUntilItSleeps) {
    const auto read = [&](std::uint32_t property) {
        return camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = property})->value;
    };
    // The command for both roles at once: the tele camera leads the preview, and the one slave
    // gets a ratio of 2.
    sCIspCmdChMultiCamMasterSlaveParamsSet roles = {.header = {.dest = {.group = 1}},
                                                    .totalSlaves = 1};
    roles.master.previewMaster = tele;
    roles.slaves[0].frameSkippingRatio = 2; // the wide camera's
    for (const bool together : {false, true}) {
        ASSERT_TRUE(camera.start(1 << wide | 1 << tele) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = 1}));
        ASSERT_TRUE(together
                        ? camera.ask<CISP_CMD_CH_MULTICAM_MASTER_SLAVE_PARAMS_SET>(roles).status ==
                              done
                        : bool{camera.ask<CISP_CMD_CH_MS_SELECT_MASTER>(wide, {.value = tele})});
        EXPECT_EQ(read(property::preview_master), tele) << together;
        // The ratio travels only with the common command. In the first pass, where just the master
        // is chosen, it must not be 2.
        EXPECT_EQ(read(property::frame_skipping) == 2, together);
        // There is no stop here, so the sleep alone has to return the wide camera to being its own
        // master.
        ASSERT_TRUE(system.sleep());
        EXPECT_EQ(read(property::preview_master), wide);
    }
}

/// The host tells its table once.
TEST_F(LifeCycle, ATableWithItsOwnShadingHasThatInTheNextSessionToo) {
    for (const bool first : {true, false}) {
        ASSERT_TRUE(camera.start(1 << wide));
        // The table is told in the first session only, while the shading below is read and sent
        // back in both.
        EXPECT_TRUE(!first || camera.ask<CISP_CMD_CH_AE_INTEGRATION_TABLE_SET>(
                                  wide, {.type = 4, .format = 3}));
        const auto grids = chip::read_shading(camera, wide);
        ASSERT_TRUE(grids && chip::send_shading(camera, wide, *grids) == done);
        CameraStream stream(camera, wide);
        std::uint32_t mode = 0;
        stream.on_delivery = [&](const chip::CameraHost::Delivery& delivery) {
            // Deliveries without metadata are passed over, so the mode is that of the last frame
            // which told one.
            if (const std::span block = delivery.of(CISP_POOL_META); !block.empty())
                mode = HostBlock(block.data(), block.size())
                           .section<sCIspMetaDataSharedAWB>()
                           ->lscModulationMode;
        };
        ASSERT_TRUE(stream.configure(small_configuration) && stream.start() &&
                    stream.wait_for_frames(3));
        EXPECT_EQ(mode, 1u) << first;
        ASSERT_TRUE(stream.stop() && camera.stop());
    }
}

TEST_F(LifeCycle, AGainByHandEndsWithItsSession) {
    constexpr std::uint16_t none = 0x100, high = 0x1000;
    for (int session = 0; session < 2; ++session) {
        ASSERT_TRUE(camera.start(0b0001));
        CameraStream stream(camera, wide);
        std::optional<std::uint32_t> first;
        stream.on_delivery = [&](const chip::CameraHost::Delivery& delivery) {
            const std::span block = delivery.of(CISP_POOL_META);
            // Only the first frame counts. Later ones may already show what the automatic exposure
            // has chosen.
            if (!block.empty() && !first)
                first = HostBlock(block.data(), block.size())
                            .section<sCIspMetaDataSharedAE>()
                            ->gainAnalog;
        };
        ASSERT_TRUE(stream.configure(small_configuration) && stream.start() &&
                    stream.wait_for_frames(1));
        EXPECT_EQ(first, none);
        // Sixteen times the gain with which a session begins, set at the end of the session. The
        // first frame of the next must be back at 0x100.
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_AGC_PARAM_SET>(wide, {.value = high}));
        ASSERT_TRUE(stream.stop() && camera.stop());
    }
}

TEST_F(LifeCycle, PicturesComeAgainAfterSleep) {
    ASSERT_TRUE(camera.start(0b0001));
    std::vector<std::array<std::uint8_t, 3>> middles;
    std::vector<std::uint32_t> spaces; // of the statistics' colours, as their engine has it
    const auto space_told = [this] {
        return camera.ask<CISP_CMD_VEMRA_CH_CSC_CONFIG_GET>(wide)->value;
    };
    const sFEStatCSCConfig told = space_told();
    for (int life = 0; life < 2; ++life) {
        // Checked at the beginning of each life, so the second pass tells whether the register was
        // written again after the sleep.
        EXPECT_EQ(isp_config::chroma_alignment.of(
                      system.board.isp().bank(0).read(isp_config::back_end_interface)),
                  2u);
        chip::PreviewStream stream(camera, wide);
        stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
            // Takes one sample from the middle of the picture in each life, and the two are
            // compared at the end.
            if (stream.pictures() == 1) middles.push_back(it.ycc(it.width / 2, it.height / 2));
        };
        ASSERT_TRUE(stream.configure(small_configuration, 1008, 756) && stream.start());
        ASSERT_TRUE(stream.wait_for_pictures(2));
        // Read from the engine while the stream still runs, since the sleep below takes the
        // register's content with it.
        spaces.push_back(system.board.isp().bank(0).read(isp::statistics::bases[0] +
                                                         isp::statistics::csc.matrix[1].offset));
        ASSERT_TRUE(stream.stop() && system.sleep());
        EXPECT_TRUE(std::ranges::equal(space_told().csc, told.csc));
    }
    // Two registers left at zero would be equal as well, so the first one must hold something.
    EXPECT_NE(spaces[0], 0u);
    EXPECT_EQ(spaces[1], spaces[0]);
    for (std::size_t component = 0; component < 3; ++component)
        EXPECT_NEAR(middles.at(1)[component], middles.at(0)[component], 8);
}

TEST_F(LifeCycle, ASensorThatFallsSilentIsReportedWithItsChannel) {
    ASSERT_TRUE(camera.start(0b0100));
    CameraStream stream(camera, front);
    ASSERT_TRUE(stream.configure(0) && stream.start() && stream.wait_for_frames(1));
    system.cameras[front].mute(true);
    // A reference to the host's list, so that the wait below sees what arrives later.
    const auto& heard = camera.rpc().notifications;
    ASSERT_TRUE(system.host.wait([&] { return !heard.empty(); }));
    EXPECT_EQ(heard[0].id, CISP_CMD_CH_FRAMEDONE_TIMEOUT);
    EXPECT_EQ(heard[0].dest.channel, front);
}

TEST_F(LifeCycle, AStreamThatWakesAsksForAsMuchMemoryBandwidthAsItsStart) {
    // Demand changes from moment to moment, so the highest of 100 samples, one each millisecond,
    // stands for the stream.
    const auto most_asked = [&] {
        std::uint64_t most = 0;
        for (int milliseconds = 0; milliseconds < 100; ++milliseconds) {
            pass(1);
            most = std::max(most, system.board.peek(chip::CameraBoard::performance_manager + 8));
        }
        return most;
    };
    ASSERT_TRUE(camera.start(1 << wide));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(small_configuration) &&
                camera.ask<CISP_CMD_CH_SIF_PIXEL_FORMAT_SET>(
                    wide, {.format = FE_PIXEL_FORMAT_RAW14, .packType = FE_PIXEL_UNPACKED}) &&
                stream.start() && stream.wait_for_frames(2));
    const std::uint64_t usual = most_asked();
    ASSERT_TRUE(stream.standby(true) && stream.standby(false) && stream.wait_for_frames(2));
    EXPECT_EQ(most_asked(), usual);
}

TEST_F(LifeCycle, AFrameThatNeverEndsNeedsNoMemoryBehindTheStop) {
    const auto bandwidth = [&] {
        return system.board.peek(chip::CameraBoard::performance_manager + 8);
    };
    ASSERT_TRUE(camera.start(1 << front));
    CameraStream stream(camera, front);
    ASSERT_TRUE(stream.configure(0) && stream.start());
    ASSERT_TRUE(system.host.wait([&] { return bandwidth() != 0; }));
    // The sensor is switched off while its frame is under way, so the end of that frame never
    // comes.
    system.cameras[front].set(false);
    pass(100);
    // The demand is still there after 100 milliseconds. It is the stop that has to withdraw it,
    // without waiting for the frame.
    EXPECT_NE(bandwidth(), 0u);
    EXPECT_TRUE(stream.stop());
    EXPECT_EQ(bandwidth(), 0u);
}

TEST_F(LifeCycle, AModuleMayHaveManyDefectivePixels) {
    constexpr std::size_t count_at = 0xB07, entries_at = 0xB0B;
    std::vector<std::uint8_t>& nvm = system.cameras[wide].module.nvm;
    nvm.resize(4096);
    nvm[count_at] = 200;
    // The 625 bytes for 200 entries come to 25 bits each. Their content is random but the same in
    // every run, because the seed is fixed.
    std::generate(&nvm[entries_at], &nvm[entries_at + 625], std::mt19937(1));
    ASSERT_TRUE(camera.start(1 << wide));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(small_configuration) && stream.start());
    EXPECT_TRUE(stream.wait_for_frames(2));
    const auto listed = camera.ask<CISP_CMD_CH_SENSOR_STATIC_DPC_INFO_GET>(wide);
    EXPECT_GT(listed->value.count, 50u);

    // The whole frame has more rows than a word of the table can tell.
    constexpr std::uint16_t rows = 3024;
    // Kept on the heap, with its table of defects, rather than on the stack of the test.
    auto asked = std::make_unique<sCIspCmdChSensorStaticDPCGet>();
    // The table goes out filled with ones, so an entry that the firmware left alone wouldn't pass
    // for a defect in row 0.
    std::memset(asked->defects, 0xFF, sizeof asked->defects);
    const auto all = camera.ask<CISP_CMD_CH_SENSOR_STATIC_DPC_GET>(wide, *asked);
    ASSERT_TRUE(all);
    for (std::uint32_t i = 0; i < listed->value.count; ++i)
        EXPECT_LT(all->defects[i].row, rows) << i;
}

TEST_F(LifeCycle, ALensAndAFlashThatWereSilentAtFirstAreFoundWithTheNextSession) {
    system.cameras.actuator(wide).fall_silent();
    system.cameras.flash(0).fall_silent();
    // The session must start without the two chips, and its end must not settle for good that they
    // are absent.
    ASSERT_TRUE(camera.start(1 << wide) && camera.stop());
    system.cameras.actuator(wide).speak_again();
    system.cameras.flash(0).speak_again();
    ASSERT_TRUE(camera.start(1 << wide));
    const auto limits = camera.ask<CISP_CMD_CH_FOCUS_NATIVE_LIMITS_GET>(wide);
    // An upper limit of 0 would mean that the answer came without a lens behind it.
    EXPECT_TRUE(limits && limits->value.upper != 0);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_LED_TORCH_ON>(wide, {.value = 255}));
    pass(10); // for the chip to hear of it
    const auto torch = system.cameras.flash(0).torch();
    EXPECT_GT(torch.cool + torch.warm, 0);
}

struct WithProjector : WholeCamera {
    // The temperature is used as a probe: the request succeeds only where a projector was found.
    bool has_projector() {
        return bool{camera.ask<CISP_CMD_CH_PROJECTOR_TEMPERATURE_GET>(chip::DepthCamera::channel)};
    }
    bool session() { return camera.start(1 << chip::DepthCamera::channel); }

    // Built with the fixture and so before SetUp runs, which is when the projector has to be in
    // place to be found.
    chip::DepthCamera depth{system};
};

TEST_F(WithProjector, ItIsFoundWithTheNextSessionUnlessTheHostHasTakenItAway) {
    // Silent during the first session only. The second must look for the projector again instead
    // of remembering that there was none.
    depth.projector.lasers.fall_silent();
    ASSERT_TRUE(session());
    EXPECT_FALSE(has_projector());
    ASSERT_TRUE(camera.stop());
    depth.projector.lasers.speak_again();
    ASSERT_TRUE(session());
    EXPECT_TRUE(has_projector());
    ASSERT_TRUE(depth.configure({}));
    ASSERT_TRUE(depth.start({}) && depth.light({chip::DepthCamera::sparse}));
    pass(200);
    EXPECT_GT(depth.projector.lasers.laser.pulses, 0u);
    // Two counts, two times in two words each, and their difference.
    const auto safety = camera.ask<CISP_CMD_CH_PROJECTOR_REQUEST>(
        chip::DepthCamera::channel,
        {.request = 3, .parameter = 4, .more = {9, 9, 9, 9, 9, 9, 9, 9}});
    // The request comes with eight nines. The answer fills seven words, two counts, four for the
    // times and one for the difference, and the eighth must keep its nine.
    EXPECT_THAT(safety->more, testing::ElementsAre(0, 0, 0, 0, 0, 0, 0, 9, 0, 0, 0, 0));
    ASSERT_TRUE(depth.stop());

    constexpr std::uint32_t errors = 0x05A1, without_projector = 4;
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(chip::DepthCamera::channel,
                                                       {{}, errors, without_projector}));
    // The host's word outlives the stop. The projector would answer now, and still the new session
    // must do without it.
    ASSERT_TRUE(camera.stop() && session());
    EXPECT_FALSE(has_projector());
}

TEST_F(WithProjector, WhatItsHostHasForcedOffStaysSoThoughItIsFoundAnew) {
    constexpr std::uint32_t errors = 0x05A1, without_projector = 4;
    chip::Fenwa& lasers = depth.projector.lasers;
    ASSERT_TRUE(session() && camera.ask<CISP_CMD_CH_PROJECTOR_FORCE_OFF>(infrared));
    // The word that takes the projector away is written and then cleared. After neither may the
    // host reach the lasers by itself.
    for (const std::uint32_t word : {without_projector, 0u}) {
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(infrared, {{}, errors, word}));
        // The chip is given power first, so a write can't fail merely because nobody is there to
        // answer it.
        lasers.set(true);
        EXPECT_FALSE(camera.ask<CISP_CMD_CH_I2C_WRITE>(
            infrared, {.address = lasers.bus_address, .subaddressLen = 1, .dataLen = 1}));
    }
    ASSERT_TRUE(camera.stop() && session());
    EXPECT_TRUE(has_projector());
    ASSERT_TRUE(depth.configure({}) && depth.start({}) && depth.light({chip::DepthCamera::sparse}));
    pass(200);
    // The projector is found, the stream starts and light is asked for, and yet no pulse may come,
    // since the host never allowed light again.
    EXPECT_EQ(lasers.laser.pulses, 0u);
}

TEST_F(WithProjector, InfraredFramesDontMeetATeleFilm) {
    ASSERT_TRUE(camera.start(1 << tele | 1 << infrared) && depth.configure({}));
    CameraStream film(camera, tele);
    // A film needs its configuration and its order anew for each start, so both are bundled here.
    const auto order = [&] {
        return film.configure(0) &&
               camera.ask<CISP_CMD_CH_REPLAY>(tele, {.name = "film", .frames = 1});
    };
    ASSERT_TRUE(order() && film.start());
    // While the film runs, the infrared camera is refused in both of its ways to bring frames, by
    // its sensor and by raw frames from the host.
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_START>(infrared));
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(infrared));
    ASSERT_TRUE(film.stop() && camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(infrared));
    ASSERT_TRUE(order());
    // The same holds in the other direction: while infrared raw frames may come, the film can't
    // start.
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_START>(tele));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STOP>(infrared));
    EXPECT_TRUE(film.start() && film.stop());
}

/// All boards that start an infrared camera.
struct ProjectorOfBoard : testing::TestWithParam<std::uint32_t>, CameraDevice {
    // The device is built for the board of the parameter but not booted. Each test boots it
    // itself, after the projector was fitted.
    ProjectorOfBoard() : CameraDevice(GetParam()) {
        system.board.front_end().set_detail(chip::Detail::none); // only its light matters
    }

    // Counts by difference, so the pulses of earlier streams don't matter.
    unsigned pulses_in(unsigned milliseconds) {
        const unsigned before = depth.projector.lasers.laser.pulses;
        pass(milliseconds);
        return depth.projector.lasers.laser.pulses - before;
    }
    chip::DepthCamera depth{system};
};

TEST_P(ProjectorOfBoard, IsDarkWhenItDoesntObeyUntilTheNextStreamInWhichItDoes) {
    ASSERT_TRUE(system.boot() && camera.start(1 << infrared) && depth.configure({}));
    for (const bool obeys : {false, true}) {
        ASSERT_TRUE(depth.start({}) && depth.light({chip::DepthCamera::sparse}));
        EXPECT_GT(pulses_in(300), 0u);
        // The lasers stop answering in the middle of the first stream, after they have been seen
        // to pulse.
        if (!obeys) depth.projector.lasers.fall_silent();
        // The firmware gets 100 milliseconds to notice the silence. After that no pulse may come
        // in the first stream, while in the second they must go on.
        pass(100);
        EXPECT_EQ(pulses_in(200) != 0, obeys);
        EXPECT_TRUE(depth.stop());
        // The chip answers again only after the stop, so it is the next stream that has to bring
        // the light back.
        depth.projector.lasers.speak_again();
    }
    EXPECT_EQ(machine.stop_text(), "");
}

/// It has no power then.
TEST_P(ProjectorOfBoard, TellsItsTemperatureAlsoBetweenTwoStreams) {
    ASSERT_TRUE(system.boot() && camera.start(1 << infrared) && depth.configure({}));
    ASSERT_TRUE(depth.start({}) && depth.stop());
    for (int i = 0; i < 4; ++i) {
        const auto it = camera.ask<CISP_CMD_CH_PROJECTOR_TEMPERATURE_GET>(infrared);
        ASSERT_TRUE(it);
        // The temperature comes in hundredths of a degree, so 2500 means 25, and it may be off by
        // 2. Four readings show that it can be asked for repeatedly.
        EXPECT_NEAR(it->value.values[0] / 100.0, depth.projector.lasers.surroundings, 2) << i;
    }
}
INSTANTIATE_TEST_SUITE_P(, ProjectorOfBoard, testing::Values(162, 164, 167, 194, 196),
                         [](const auto& board) { return std::to_string(board.param); });

// A type of its own, so that these tests can run on a different set of boards than those above.
struct ProjectorsRegisters : ProjectorOfBoard {};

/// Its host may write to them only after it has allowed light, and while no sensor brings any.
TEST_P(ProjectorsRegisters, AreItsDrivers) {
    constexpr std::uint32_t unused = 0xF0, board_without_infrared = 160;
    // The second address differs in its eighth bit only, and both must be closed alike.
    constexpr std::uint16_t address = chip::Fenwa::bus_address, same = address | 0x80;
    const auto bus = static_cast<std::uint16_t>(system.board.wiring().cameras[infrared].bus);
    chip::Fenwa& lasers = depth.projector.lasers;
    // Tries a write and a read at the bus and returns whether the write was accepted. It also
    // checks that the register agrees with the answer, so a refusal must have left the chip
    // untouched.
    const auto are_open = [&](std::uint16_t device) {
        sCIspCmdChI2C transfer = {.address = device, .subaddress = unused, .subaddressLen = 1};
        transfer.data = transfer.dataLen = 1;
        lasers.set(true);
        lasers[unused] = 0;
        const bool written{camera.ask<CISP_CMD_CH_I2C_WRITE>(bus, transfer)};
        // The read names the two-byte subaddress 0xF001. On the bus that is 0xF0 followed by 1,
        // the same bytes as a write of 1 to this register. It must therefore not get through where
        // the write is refused.
        transfer.subaddress = unused << 8 | 1, transfer.subaddressLen = 2;
        camera.ask<CISP_CMD_CH_I2C_READ>(bus, transfer);
        EXPECT_EQ(lasers[unused] != 0, written);
        return written;
    };
    ASSERT_TRUE(system.boot() && camera.start(1 << infrared));
    EXPECT_FALSE(are_open(address));
    EXPECT_FALSE(are_open(same));
    // This board has no infrared camera to allow light for, so for it the test ends with the
    // registers closed.
    if (GetParam() == board_without_infrared) return;
    ASSERT_TRUE(depth.configure({}) && camera.ask<CISP_CMD_CH_PROJECTOR_ALLOW_ON>(infrared));
    EXPECT_TRUE(are_open(address));
    ASSERT_TRUE(depth.start({}));
    // The same address was open a moment ago. The start of the sensor closes it although light is
    // still allowed.
    EXPECT_FALSE(are_open(address));
    EXPECT_TRUE(depth.stop());
}
INSTANTIATE_TEST_SUITE_P(, ProjectorsRegisters, testing::Values(160, 194),
                         [](const auto& board) { return std::to_string(board.param); });

using Board180 = OnBoard<180>;
TEST_F(Board180, EachSessionBeginsWithTheLimitsOfTheRearModulesActuator) {
    for (int session = 0; session < 2; ++session) {
        ASSERT_TRUE(camera.start(1 << wide));
        const auto limits = camera.ask<CISP_CMD_CH_FOCUS_NATIVE_LIMITS_GET>(wide);
        EXPECT_EQ(limits->value.lower, 96);
        EXPECT_EQ(limits->value.upper, 1023);
        // Changed after the limits were read, so the second session shows that it begins with the
        // actuator's own limits again.
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_FOCUS_CAL_BITSHIFT_SET>(wide, {{}, 1, 0}));
        EXPECT_TRUE(camera.stop());
    }
}

/// Only its memory says which lens the rear module has.
TEST_F(Board180, AModuleWhoseMemoryWasSilentHasItsLensAsSoonAsItSpeaks) {
    // The module's memory is silent and the actuator isn't, so the lens is missing only because
    // nothing tells its type.
    system.cameras[wide].fall_silent();
    ASSERT_TRUE(camera.start(1 << wide) && camera.stop());
    system.cameras[wide].speak_again();
    ASSERT_TRUE(camera.start(1 << wide));
    const auto limits = camera.ask<CISP_CMD_CH_FOCUS_NATIVE_LIMITS_GET>(wide);
    ASSERT_TRUE(limits);
    EXPECT_EQ(limits->value.upper, 1023);
}

TEST_F(Board180, AStartOfAllChannelsIsForTheCamerasThatItHas) {
    ASSERT_TRUE(camera.start(0b1111));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(0) && stream.start());
    EXPECT_TRUE(stream.wait_for_frames(2));
}

/// It takes a frame's length with an exposure only while it streams.
TEST_F(Board180, ARestartAfterAnErrorKeepsALongExposure) {
    constexpr double seconds = 0.1;
    ASSERT_TRUE(camera.start(1 << wide));
    CameraStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(0) && stream.start() && stream.wait_for_frames(4));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide) &&
                camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
                    wide, {.time = std::uint32_t(1e6 * seconds), .analogGain = 256}) &&
                stream.wait_for_frames(8));
    EXPECT_NEAR(system.cameras[wide].frame().exposure.seconds, seconds, 0.001);
    system.cameras[wide].mute(true);
    // One second without frames is long enough for the recovery to begin, which the log confirms
    // below.
    pass(1000);
    system.cameras[wide].mute(false);
    ASSERT_TRUE(stream.wait_for_frames(8));
    EXPECT_THAT(log, HasSubstr("Perform error recovery"));
    // The host sets the exposure once. The recovery starts the sensor anew and must give it the
    // same long exposure again.
    EXPECT_NEAR(system.cameras[wide].frame().exposure.seconds, seconds, 0.001);
}

struct Board80 : OnBoard<80> {
    Board80() { system.cameras.fit(front, chip::imx414); }
};

/// Nobody sets the bridge up. The front camera's board has no receiver for such a sensor's lanes.
TEST_F(Board80, ACameraThatItCannotReachIsAbsentOrRefused) {
    ASSERT_TRUE(camera.start(1 << wide | 1 << front));
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_HW_INFO_GET>(wide)->value.present);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_HW_INFO_GET>(front)->value.present);
    CameraStream stream(camera, front);
    // The configuration can still be chosen, as the sensor itself is found. It is the start that
    // is refused.
    EXPECT_TRUE(stream.configure(0));
    EXPECT_FALSE(stream.start());
}

struct HalfDeadLens : Board180 {
    HalfDeadLens() { system.cameras.actuator(0).fall_silent(3); } // it has answered its probe
};

TEST_F(HalfDeadLens, IsReportedOnceForEachSelectedConfiguration) {
    ASSERT_TRUE(camera.start(0b0001));
    CameraStream stream(camera, wide);
    for (std::size_t selected = 1; selected <= 2; ++selected) {
        ASSERT_TRUE(stream.configure(0));
        pass(100);
        // Each choice of a configuration adds exactly one report, so there is 1 after the first
        // and 2 after the second.
        EXPECT_EQ(camera.rpc().notifications.size(), selected);
    }
    // The failing lens must not keep the camera from streaming.
    EXPECT_TRUE(stream.start() && stream.wait_for_frames(2));
}

TEST(WholeLife, ObjectsCanBeListedWhileTheyComeAndGo) {
    // The device is built here and not by a fixture, so the handler below is in place before the
    // boot and sees its requests too.
    CameraDevice it(194);
    chip::PellumHost& host = it.system.host;
    chip::DebugClient debug(host);
    unsigned lists = 0;
    host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        // Each message about memory arrives while the firmware is in the middle of building or
        // removing something, and the list is asked for at that moment. Only lists that were
        // really answered are counted.
        lists += debug.report_on(pellum::debug::Command::info_recursive, 0).has_value();
        return host.memory().answer(request);
    });
    EXPECT_TRUE(it.system.boot() && it.camera.start(1 << wide) && it.camera.stop())
        << it.machine.stop_text();
    // Guards against a run in which the lists were hardly ever answered and the test would have
    // shown nothing.
    EXPECT_GT(lists, 50u);
}

} // namespace camera::test
