/*
 * Tests the motion sensors, compass and barometer from the host's side, against a simulated world
 * and chip whose true values are known. A test sets properties through the hub, moves the world or
 * disturbs the bus, lets simulated time pass and compares the reports with what physics or
 * arithmetic demands. Where a second client is needed, inside() runs code on the firmware's own
 * loop. Reports pile up in the rig until they are taken, so measurements mostly begin by
 * discarding the older ones. Times are in microseconds for the hub and in seconds for the world.
 */
#include "alwayson/OSPRY/sensors/Systick.h"
#include "alwayson/OSPRY/sensors/VemraAccelGyroCombo.h"
#include "alwayson/test/rig.h"
#include "chip/host/hub/ping_pong.h"
#include "kernel/sync/wait.h"

#include <complex>

namespace {

using namespace chip::hub;
using testing::ElementsAre;
using testing::HasSubstr;
namespace property = zeph::property;

// Samples are fixed point with 16 bits of fraction, so 1 g is 1 << 16. At rest, z reads -one_g.
constexpr std::int32_t one_g = 65536;

struct HubSensors : StartedHub {
    /// What the sensor reports in so many microseconds from now.
    std::vector<Heard> during(const char* sensor, std::uint64_t microseconds) {
        // Drops what was heard earlier, so that only reports from this span are returned.
        take(sensor);
        hub.pass(microseconds);
        return take(sensor);
    }
    std::string state(const char* sensor, std::uint32_t level) {
        return state_text(hub.get(sensor, property::state_text + level).reply);
    }
    /// Two g along x for so many seconds.
    void push(double length, double delay = 0) {
        // The position for a constant 2 g: while pushed it is g times t squared, whose second
        // derivative is 2 g. Afterwards it grows evenly, so the speed stays and the acceleration
        // is 0. The clamp keeps it at 0 before the start.
        world.add([start = now() + delay, length](double time) {
            const double t = time - start, pushed = std::clamp(t, 0., length);
            return chip::Pose{.position = chip::x_axis * (2 * chip::Surroundings::gravity * pushed *
                                                          (t - pushed / 2))};
        });
    }
};

TEST_F(HubSensors, AccelerationIsFilteredAndThinnedOutToTheClientsPeriod) {
    ASSERT_TRUE(hub.set("accel", property::interval, 10'000));
    // The chip runs at 800 Hz although the client wants 100, because the filter works on the full
    // rate before samples are dropped.
    EXPECT_EQ(board.inertial->period(), 1250u);
    hub.pass(100'000);
    for (const std::int32_t z : {-one_g, one_g}) {
        const auto samples = during("accel", 500'000);
        // 500 ms at one sample in 10 ms.
        ASSERT_NEAR(samples.size(), 50, 1);
        for (std::size_t i = 1; i < samples.size(); ++i) {
            EXPECT_NEAR(samples[i].time() - samples[i - 1].time(), 10'000, 1);
            EXPECT_NEAR(samples[i].axes().z, z, 16);
            // 25 degrees in the same fixed point. The + 0 passes a copy instead of a reference to
            // the field.
            EXPECT_EQ(samples[i].axes().temperature + 0, 25 << 16);
        }
        world.turn(now(), 0.3, chip::y_axis, 180);
        // The half turn takes 300 ms, and the other 100 let the filter settle on the new
        // direction.
        hub.pass(400'000);
    }
    EXPECT_EQ(io_report("Nulvar_BMI262", "Invalid_Packet_C")->values[0].value, 0u);
}

TEST_F(HubSensors, ShakingArrivesAsAButterworthFilterLetsIt) {
    ASSERT_TRUE(hub.set("accel", property::interval, 1250));
    // The gains of a second-order Butterworth low-pass with its corner at 50 Hz, sampled at 800
    // Hz. At the corner it is 1/sqrt(2). At 200 Hz the bilinear transform gives (tan(pi/4) /
    // tan(pi/16)) squared = 25.3, and 1/25.3 is 0.040.
    for (const auto& [hertz, gain] : {std::pair{50., 0.707}, {200., 0.040}}) {
        world.shake(now(), 1, chip::x_axis, hertz);
        hub.pass(300'000);
        auto samples = during("accel", 410'000);
        // 320 samples of 1.25 ms are 0.4 s: 20 periods at 50 Hz, 80 at 200 Hz. A broken period
        // would leak gravity and noise into the sum.
        samples.resize(320); // whole periods of both
        std::complex<double> sum;
        // Correlates x with a wave of the shaking's frequency, at the time each sample is stamped
        // with. Twice the sum's length over the count is the amplitude, whatever the phase.
        for (const Heard& each : samples)
            sum += std::polar(1., 360 * chip::degree * hertz * 1e-6 * each.time()) *
                   double(each.axes().x);
        EXPECT_NEAR(2 * std::abs(sum) / 320 / one_g, gain, 0.002) << hertz;
        hub.pass(300'000);
    }
}

TEST_F(HubSensors, AQuarterTurnAddsUpAndIsStampedWhenItHappened) {
    ASSERT_TRUE(hub.set("gyro", property::interval, 2500));
    for (const std::uint32_t range : {2000, 500}) {
        ASSERT_TRUE(hub.set("gyro", property::range, range));
        // The turn starts 0.1 s from now and lasts 0.5, so it lies wholly within the 0.7 s that
        // are recorded.
        const double middle = now() + 0.35;
        world.turn(middle - 0.25, 0.5, chip::z_axis, 90);
        double angle = 0, moment = 0;
        for (const Heard& each : during("gyro", 700'000)) {
            // Degrees per second times the 2.5 ms between samples gives the degrees turned in that
            // step.
            const double step = each.axes().z / 65536. * 0.0025;
            angle += step;
            moment += step * (1e-6 * each.time() - middle);
        }
        EXPECT_NEAR(angle, 90, 0.2) << range;
        // The mean time of the turn, weighted by its rate, measured from its true middle. A delay
        // left in the stamps would show up here directly; 50 us is a fiftieth of one sample
        // period.
        EXPECT_NEAR(moment / angle, 0, 50e-6) << "the chip's delay is taken out";
    }
}

TEST_F(HubSensors, TheChipRunsAtTheShortestPeriodUntilTheLastClientLeaves) {
    // Static because the callback below captures nothing and could not reach a local.
    static std::vector<int> types;
    // Makes the bexil service a second client of the accelerometer, or with 0 ends its wish. The
    // period may be a local, since inside() returns after the code has run.
    const auto ask_inside = [&](std::uint32_t period) {
        inside([&] {
            OSPRYServiceRecord* const accel = OSPRY_services::accel->record;
            const auto note = [](void*, const OSPRYReport& report) {
                types.push_back(report.header->type);
            };
            OSPRY_service_register_data_callback(accel, note, this, OSPRY_services::bexil);
            OSPRY_service_set_property(accel, property::interval, &period, 4,
                                       OSPRY_services::bexil);
        });
    };
    hub.set("accel", property::interval, 20'000);
    EXPECT_EQ(board.inertial->period(), 1250u);
    hub.set("accel", property::clamp_to_filter, 0);
    // Without the clamp to the filter's rate, the chip follows the client's own period.
    EXPECT_EQ(board.inertial->period(), 20'000u);
    ask_inside(15'000);
    // The chip has no period of 15 ms, so it takes the next shorter one, 10 ms.
    EXPECT_EQ(board.inertial->period(), 10'000u);
    hub.set("gyro", property::interval, 5000);
    // Both sensors share the chip's period, so the gyro's wish speeds up the accelerometer as
    // well; its clients still get their own rates.
    EXPECT_EQ(board.inertial->period(), 5000u);
    EXPECT_NEAR(during("accel", 400'000).size(), 20, 1);
    // Bexil hears two reports for each of its samples, one of each type: 400 / 15 samples, twice.
    EXPECT_NEAR(types.size(), 2 * 400 / 15, 4);
    EXPECT_THAT(std::span(types).first(2), ElementsAre(0xd3, 0xc2));

    // Entry 1 is the second client; the host came first.
    const auto entry = unpack<zeph::ClientEntry>(
        hub.command("accel", zeph::command::list_clients, pack(1u)).reply);
    EXPECT_STREQ(entry.name, "bexil");
    EXPECT_EQ(entry.period + 0, 15'000u);
    EXPECT_EQ(hub.shared_command("accel", zeph::command::list_clients, {}, 4096).reply.size(),
              9 * 31u);

    ASSERT_TRUE(hub.set("gyro", property::locked, 1));
    EXPECT_EQ(board.inertial->period(), 5000u) << "its clients stay";
    ASSERT_TRUE(hub.set("gyro", property::locked, 0));
    hub.set("gyro", property::interval, 0);
    // Back to what bexil's 15 ms need, now that the gyro has no client.
    EXPECT_EQ(board.inertial->period(), 10'000u);
    ask_inside(0);
    hub.set("accel", property::interval, 0);
    EXPECT_EQ(board.inertial->period(), 0u);
    const std::size_t runs = board.spi().runs();
    hub.pass(100'000);
    // With the last client gone, the bus must be silent too, not just the chip's period 0.
    EXPECT_EQ(board.spi().runs(), runs);
    EXPECT_THAT(state("accel", 0), testing::ContainsRegex("disabl: ts=[1-9]"));
    EXPECT_EQ(io_report("Nulvar_BMI262", "Mismatch_ODR_Pac")->values[0].value, 0u);
}

TEST_F(HubSensors, LatencyBatchesFramesAndDoorbells) {
    int doorbells = 0;
    hub.set("gyro", property::latency, 100'000);
    hub.set("gyro", property::interval, 10'000);
    EXPECT_EQ(hub.get("gyro", property::batch_interval).word(), 100'000u);
    hub.pass(250'000);
    // Counts the messages that call the host to endpoint 8. The samples themselves are counted
    // apart from them.
    host.listen(
        [&](chip::Sender, const chip::Message& message) { doorbells += message.endpoint == 8; });
    EXPECT_EQ(during("gyro", 1'000'000).size(), 100u);
    // 1 s at 100 ms of latency: ten doorbells for a hundred samples.
    EXPECT_EQ(doorbells, 10);

    // Another client's latency keeps the chip's batches, and the host's counts for its doorbells.
    inside([] {
        constexpr std::uint32_t latency = 20'000, period = 10'000;
        for (const auto& [id, value] :
             {std::pair(property::latency, latency), {property::interval, period}})
            OSPRY_service_set_property(OSPRY_services::gyro->record, id, &value, sizeof value,
                                       OSPRY_services::systick);
    });
    hub.set("gyro", property::latency, 0);
    hub.pass(250'000);
    doorbells = 0;
    during("gyro", 1'000'000);
    // The host now wants no delay, but the chip's batches last the other client's 20 ms: 1000 / 20
    // = 50.
    EXPECT_NEAR(doorbells, 50, 1);
}

TEST_F(HubSensors, EventsDoNotWaitForTheBatchesOfSamplesThatTheHostHasGivenUp) {
    // Another client keeps the sensor at work.
    inside([] {
        constexpr std::uint32_t latency = 20'000, period = 10'000;
        for (const auto& [id, value] :
             {std::pair(property::latency, latency), {property::interval, period}})
            OSPRY_service_set_property(OSPRY_services::accel->record, id, &value, sizeof value,
                                       OSPRY_services::systick);
    });
    // A batch of 1 s is still open when the host gives up its samples 250 ms later. If that
    // latency also held back events, the one below would come too late.
    hub.set("accel", property::latency, 1'000'000);
    hub.set("accel", property::interval, 10'000);
    hub.pass(250'000);
    hub.set("accel", property::interval, 0);
    hub.set("accel", property::motion_detector, 1, one_g * 3 / 2, 50'000);
    hub.pass(100'000);
    // 100 ms at 2 g exceed both the threshold of 1.5 g and the 50 ms it has to last. The host's
    // interval is 0, so whatever arrives is the event.
    push(0.1);
    EXPECT_FALSE(during("accel", 300'000).empty());
}

TEST_F(HubSensors, ASensorThatCouldNotBeSwitchedOffComesBack) {
    hub.set("accel", property::interval, 10'000);
    hub.pass(50'000);
    board.spi().stall(true);
    // The bus is held while the sensor should go off, so the chip may not hear of it. The later
    // request must still start the samples again.
    hub.set("accel", property::interval, 0);
    hub.pass(300'000);
    board.spi().stall(false);
    hub.set("accel", property::interval, 10'000);
    hub.pass(100'000);
    EXPECT_NEAR(during("accel", 200'000).size(), 20, 1);
}

TEST_F(HubSensors, ABusThatIsHeldForAMomentLeavesNoneSilentOrOn) {
    const auto ask_meanwhile = [&](const char* sensor, std::uint32_t interval) {
        board.spi().stall(true);
        // Posted without waiting for an answer, so that the bus can be freed 60 ms later, while
        // the firmware is still at work on the request.
        hub.post(*hub.find(sensor), ZephPacketKind::command, zeph::command::set_property,
                 pack(0u, property::interval, interval));
        hub.pass(60'000);
        board.spi().stall(false);
        hub.pass(100'000);
    };
    hub.set("accel", property::interval, 20'000);
    hub.set("gyro", property::interval, 20'000);
    ask_meanwhile("accel", 0);
    hub.set("gyro", property::interval, 0);
    // The chip goes off only when both sensors are off, so this also shows that the
    // accelerometer's request during the stall wasn't lost.
    EXPECT_EQ(board.inertial->period(), 0u);
    for (const char* const sensor : {"gyro", "compass", "pressure"}) {
        ask_meanwhile(sensor, 40'000);
        // 200 ms at 40 ms are five samples; one may fall outside.
        EXPECT_GE(during(sensor, 200'000).size(), 4u) << sensor;
    }
}

TEST_F(HubSensors, OneWhoseBusHasFailedGetsItsSettingsWhenAskedAgain) {
    for (const char* const sensor : {"compass", "gyro"}) {
        hub.set(sensor, property::latency, 20'000);
        hub.set(sensor, property::interval, 20'000);
        hub.pass(250'000);
        board.spi().stall(true);
        hub.set(sensor, property::interval, 5000);
        board.spi().stall(false);
        // The same value as the one that met the held bus. It must not be passed over as
        // unchanged, or the chip would keep its 20 ms.
        hub.set(sensor, property::interval, 5000);
        hub.pass(100'000);
        EXPECT_NEAR(during(sensor, 500'000).size(), 100, 4) << sensor;

        board.spi().stall(true);
        hub.set(sensor, property::latency, 100'000);
        board.spi().stall(false);
        // Only the interval is asked for again, and with its old value, yet the latency that
        // failed has to reach the chip with it.
        hub.set(sensor, property::interval, 5000);
        hub.pass(200'000);
        const std::size_t runs = board.spi().runs();
        const auto samples = during(sensor, 500'000);
        // One run on the bus for each batch: 500 ms / 100 ms.
        EXPECT_NEAR(board.spi().runs() - runs, 5, 1) << sensor;
        // The newest sample is no older than one batch of 100 ms plus one period of 5 ms.
        EXPECT_LT(now() - 1e-6 * samples.back().time(), 0.105) << sensor;
        hub.set(sensor, property::interval, 0);
    }
}

TEST_F(HubSensors, ABusyLoopLosesNoSamples) {
    hub.set("accel", property::interval, 1250);
    during("accel", 100'000);
    // Blocks the main loop ten times for 24 ms, about 19 samples each time, which must wait in the
    // chip.
    for (int i = 0; i < 10; ++i)
        inside([] { _kor_delay_us(24'000); });
    hub.pass(60'000);
    const std::vector<Heard> samples = take("accel");
    ASSERT_GT(samples.size(), 200u);
    // The count that the first and last stamps imply if nothing is missing: a span of 298,750 us
    // means 239 steps and 240 samples.
    EXPECT_NEAR(static_cast<double>(samples.back().time() - samples.front().time()) / 1250 + 1,
                static_cast<double>(samples.size()), 1);
}

TEST_F(HubSensors, ANewRateTellsAlsoASleepingHostOfTheSamplesBeforeOnce) {
    hub.set("accel", property::latency, 1'000'000);
    hub.set("accel", property::interval, 10'000);
    // The host sleeps with 250 ms of a 1 s batch still waiting.
    ASSERT_TRUE(hub.pass(250'000) && hub.sleep());
    inside([] {
        const std::uint32_t period = 10'000;
        OSPRY_service_set_property(OSPRY_services::gyro->record, property::interval, &period,
                                   sizeof period, OSPRY_services::systick);
    });
    hub.pass(100'000);
    // Exactly one: the samples from before the gyro came must be announced, but not a second time.
    EXPECT_EQ(hub.wake_requests().size(), 1u);
}

TEST_F(HubSensors, TwoClientsOfOneIdStopNothingWhenTheLaterOneCloses) {
    PingPongClient first(machine, hub, "accel", 7), second(machine, hub, "accel", 7);
    ASSERT_TRUE(hub.set("accel", property::interval, 10'000) && first.open(34));
    second.open(34);
    // Both have id 7. Closing one must leave the firmware running while samples still flow to the
    // accelerometer's clients.
    second.close();
    EXPECT_TRUE(hub.pass(50'000)) << machine.stop_text();
}

TEST_F(HubSensors, APingPongClientSeesEverySampleWhole) {
    PingPongClient client(machine, hub, "accel", 7);
    ASSERT_TRUE(client.open(hub.get("accel", property::fast_path_size).word()));
    // Opened but not yet fed, since no interval is set.
    EXPECT_FALSE(client.latest());
    EXPECT_TRUE(hub.command("accel", zeph::command::set_property_by_name, pack(7ull, 1u, 'n')));
    // The first number names the client by its id, and no client 8 is open.
    EXPECT_EQ(hub.command("accel", zeph::command::set_property_by_name, pack(8ull, 1u, 'n')).status,
              OSPRY_ERR_NOT_FOUND);
    hub.set("accel", property::interval, 1250);
    world.turn(now(), 0.3, chip::x_axis, 90);
    hub.pass(20'000);
    // Looks every 700 us at samples 1250 us apart, so the looks drift against the writes and some
    // come close to one. All 210 ms fall within the 300 ms of turning, when y keeps changing.
    for (int look = 0; look < 300; ++look, hub.pass(700)) {
        const auto latest = client.latest();
        ASSERT_TRUE(latest);
        const auto sample = unpack<zeph::FastPathSample>(latest->payload).sample;
        // The value is the sample's time in microseconds. A payload mixed from two samples, or
        // paired with the wrong time, would miss the world's acceleration at that moment.
        EXPECT_NEAR(sample.y, world.acceleration(1e-6 * latest->value).y * one_g, 32);
    }
    ASSERT_TRUE(hub.sleep());
    const std::uint64_t last = client.latest()->value;
    hub.pass(50'000);
    EXPECT_EQ(client.latest()->value, last) << "the host's memory sleeps too";
    ASSERT_TRUE(hub.wake() && hub.pass(50'000));
    EXPECT_GT(client.latest()->value, last);
    // Only a close ends a client, also when its host opens another under its id.
    PingPongClient again(machine, hub, "accel", 7);
    ASSERT_TRUE(again.open(hub.get("accel", property::fast_path_size).word()));
    hub.pass(10'000);
    EXPECT_EQ(client.latest()->value, again.latest()->value);
    EXPECT_TRUE(client.close() && again.close() && hub.pass(10'000));
    // Sixteen clients fit and the seventeenth is refused. This holds only if both closes above
    // gave their places back.
    for (std::uint64_t id = 1; id <= 17; ++id)
        EXPECT_EQ(hub.command("accel", zeph::command::open_client, pack(id, 1)).status,
                  id <= 16 ? OSPRY_OK : OSPRY_ERR_BUSY);
    // Comes last, because it ends the firmware.
    hub.command("accel", zeph::command::open_client,
                pack(zeph::OpenClient{8, 0, machine.lend(4096).address, 319, 100}));
    EXPECT_THAT(last_words(), HasSubstr("[PingPongBuffer:30]"));
}

TEST_F(HubSensors, RangeAndOrientationKeepTheUnits) {
    hub.set("accel", property::interval, 5000);
    const auto settled = [&] { return during("accel", 100'000).back().axes(); };
    // There is no range of 3 g, so the next greater one, 4 g, is taken and read back.
    ASSERT_TRUE(hub.set("accel", property::range, 3));
    EXPECT_EQ(hub.get("accel", property::range).word(), 4u);
    EXPECT_NEAR(settled().z, -one_g, 16);

    // Measured at 16 g, on a chip whose z lies along the device's x.
    using Matrix = std::array<std::int32_t, 9>;
    // At 16 g, 1 g is 32,768 / 16 = 2048 counts, and 2048 times 32 is 65,536. The matrix holds
    // that factor in thousandths, 32,000, and its first row makes x from the chip's z.
    ASSERT_TRUE(hub.set("accel", property::orientation, 1, 16,
                        Matrix{0, 0, 32'000, 0, 32'000, 0, -32'000, 0, 0}));
    // All zeros, so every sample would read 0 if it were used.
    EXPECT_TRUE(hub.set("accel", property::matrix, Matrix{})) << "the lesser kind is ignored";
    EXPECT_NEAR(settled().x, -one_g, 32);
    hub.set("accel", property::raw_output, 1);
    // Raw output skips the matrix: gravity is back on the chip's own z, in counts.
    EXPECT_NEAR(settled().z, -2048, 16);
}

TEST_F(HubSensors, RawSamplesAreWhatTheChipHasCounted) {
    hub.set("gyro", property::raw_output, 1);
    hub.set("gyro", property::interval, 10'000);
    const auto samples = during("gyro", 300'000);
    ASSERT_GE(samples.size(), 20u);
    for (const Heard& each : samples)
        ASSERT_NEAR(each.axes().x, 0, 2);
}

TEST_F(HubSensors, FramesThatWaitInTheChipAreNotScaledByANewRange) {
    // A batch is 60 ms, or 48 frames. After 430 ms some frames are likely still waiting, and those
    // were measured in the old range.
    hub.set("accel", property::latency, 60'000);
    hub.set("accel", property::interval, 1250);
    hub.pass(430'000);
    take("accel");
    hub.set("accel", property::range, 3);
    const std::vector<Heard> samples = during("accel", 150'000);
    ASSERT_GE(samples.size(), 48u);
    // Scaled by the new range, an old frame would be wrong by the ratio of the two ranges, far
    // beyond 16.
    for (const Heard& each : samples)
        ASSERT_NEAR(each.axes().z, -one_g, 16);
}

TEST_F(HubSensors, AnAccelerometerThatPausedForgetsWhatItMeasured) {
    ASSERT_TRUE(hub.set("accel", property::delivery, 1));
    inside([] { UmbelSensor::deliversAll = false; });
    hub.set("accel", property::interval, 1250);
    ASSERT_TRUE(hub.set("accel", property::motion_detector, 1, one_g * 3 / 2, 50'000));
    const struct {
        std::uint32_t property, pause, resume;
        // Gravity flips with each round's half turn: from -1 g to 1 g, back, and to 1 g again.
        std::int32_t z; ///< after another half turn
    } pauses[] = {{property::interval, 0, 1250, one_g},
                  {property::delivery, 0, 1, -one_g},
                  {property::raw_output, 1, 0, one_g}};
    for (const auto& [id, pause, resume, z] : pauses) {
        SCOPED_TRACE(id);
        // Only 40 ms of this push are seen before the pause, short of the detector's 50 ms.
        push(0.2);
        hub.pass(40'000);
        hub.set("accel", id, pause);
        hub.pass(500'000);
        world.turn(now(), 0.3, chip::y_axis, 180);
        hub.pass(500'000);

        // 30 ms are too short alone, but 40 + 30 would exceed 50 if the time from before the pause
        // still counted.
        push(0.03);
        hub.set("accel", id, resume);
        const std::vector<Heard> samples = during("accel", 100'000);
        ASSERT_GE(samples.size(), 5u);
        // A filter that kept its old state would start 2 g away from the new direction and creep
        // towards it.
        EXPECT_NEAR(samples[0].axes().z, z, one_g / 4) << "the filter begins anew";
        EXPECT_EQ(
            std::ranges::count_if(samples, [](const Heard& each) { return each.axes().index; }), 0)
            << "too short for the motion detector";
    }
}

TEST_F(HubSensors, ATimingCalibrationStretchesTheStampsOfABatch) {
    const auto expect_spacing = [&](std::uint32_t spacing) {
        const auto samples = during("accel", 110'000);
        ASSERT_GE(samples.size(), 2u);
        EXPECT_EQ(samples[1].time() - samples[0].time(), spacing);
    };
    hub.set("accel", property::latency, 50'000);
    hub.set("accel", property::interval, 1250);
    expect_spacing(1250);

    // It counts at once: someone always wants the accelerometer, so its period may never change.
    EXPECT_EQ(hub.set("accel", property::timing, 2, 6000, 200).status, OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(hub.set("accel", property::timing, 3, 5100, 200, 5200));
    EXPECT_TRUE(hub.set("accel", property::timing, 2, 5000, 200));
    // The calibration is given for a period of 5000 us, and the chip runs at a quarter of it: 5200
    // / 4 = 1300. The kind 2 set after it doesn't replace this.
    expect_spacing(1300);
    hub.set("gyro", property::latency, 50'000);
    hub.set("gyro", property::interval, 1250);
    // With the gyro running as well, the other value of the same calibration counts: 5100 / 4 =
    // 1275.
    expect_spacing(1275);
    EXPECT_TRUE(hub.set("accel", property::timing, 4, 5000, 200, 5000));
    expect_spacing(1250);
}

TEST_F(HubSensors, ATimingCalibrationKeepsTheUnits) {
    using Matrix = std::array<std::int32_t, 9>;
    // Switches the sensor on for each look and off again, so each one starts with the settings as
    // they stand.
    const auto settled = [&] {
        hub.set("accel", property::interval, 5000);
        const std::int32_t z = during("accel", 200'000).back().axes().z;
        hub.set("accel", property::interval, 0);
        return z;
    };
    ASSERT_TRUE(hub.set("accel", property::timing, 4, 5000, 200, 5000));
    EXPECT_NEAR(settled(), -one_g, 32) << "without a matrix of the host's";
    // 32,000 fits a range of 16 g, 2048 counts to 1 g. Used with samples of another range, it
    // would miss by the ratio of the two.
    ASSERT_TRUE(
        hub.set("accel", property::matrix, Matrix{32'000, 0, 0, 0, 32'000, 0, 0, 0, 32'000}));
    EXPECT_NEAR(settled(), -one_g, 32) << "with one for the calibration's range";
}

TEST_F(HubSensors, ATimingCalibrationLeavesAMatrixItsRange) {
    using Matrix = std::array<std::int32_t, 9>;
    ASSERT_TRUE(hub.set("accel", property::orientation, 1, 16,
                        Matrix{32'000, 0, 0, 0, 32'000, 0, 0, 0, 32'000}));
    // Set after the orientation, this must not change the 16 g at which the matrix was measured.
    ASSERT_TRUE(hub.set("accel", property::timing, 1, 5100));
    hub.set("accel", property::interval, 5000);
    EXPECT_NEAR(during("accel", 200'000).back().axes().z, -one_g, 32);
}

TEST_F(HubSensors, MotionThatLastsIsAnEventForEachSample) {
    hub.set("accel", property::interval, 20'000);
    ASSERT_TRUE(hub.set("accel", property::motion_detector, 1, one_g * 3 / 2, 50'000));
    EXPECT_EQ(hub.get("accel", property::motion_detector).reply, pack(1, one_g * 3 / 2, 50'000, 0));
    // Of the 100 ms of pushing, the first 50 only satisfy the detector. The other 50 give an event
    // for each of the chip's samples, 50,000 / 1250 = 40, although the client's own period is 20
    // ms.
    push(0.1, 0.1);
    const auto events = std::ranges::count_if(
        during("accel", 400'000), [](const Heard& each) { return each.axes().index == 1; });
    EXPECT_NEAR(events, 50'000 / 1250, 1);
}

TEST_F(HubSensors, TestModesAndTheLock) {
    ASSERT_TRUE(hub.set("gyro", property::test_mode, 4));
    EXPECT_EQ(board.inertial->period(), 10'000u);
    // A test mode excludes other modes and the lock until it is set back to 0.
    EXPECT_EQ(hub.set("gyro", property::test_mode, 2).status, OSPRY_ERR_EXCLUSIVE);
    EXPECT_EQ(hub.set("gyro", property::locked, 1).status, OSPRY_ERR_EXCLUSIVE);
    hub.set("gyro", property::test_mode, 0);
    EXPECT_EQ(board.inertial->period(), 0u);

    hub.set("gyro", property::interval, 10'000);
    hub.set("gyro", property::statistics_enabled, 1);
    hub.set("gyro", property::test_mode, 8, 0, 0x10000);
    EXPECT_EQ(during("gyro", 100'000).back().axes().y + 0, 3997);
    hub.set("gyro", property::test_mode, 0);
    using Rule = std::array<std::int32_t, 4>;
    // The two rules that aren't empty replace x by about 5 and z by about 100 degrees per second;
    // the tolerances are some 0.03 and 0.18.
    ASSERT_TRUE(hub.set("gyro", property::test_mode, 7, char{1}, 1, Rule{}, Rule{3, 0, 5 << 16, 0},
                        Rule{}, Rule{3, 1, 100 << 16, 0}));
    const zeph::AxisSample changed = during("gyro", 100'000).back().axes();
    EXPECT_NEAR(changed.x, 5 << 16, 2000);
    EXPECT_NEAR(changed.z, 100 << 16, 12'000);
    hub.set("gyro", property::test_mode, 0);
    const auto statistics =
        unpack<zeph::AxisStatistics>(hub.get("gyro", property::statistics).reply);
    // The statistics have been on since before the tests, so they include the replaced values.
    EXPECT_EQ(statistics.axes[0].most, 5 << 16);
    EXPECT_NEAR(statistics.interval.least, 10'000, 1);

    // A wish in the suspended mode is one for later.
    hub.set("gyro", property::test_mode, 2);
    hub.set("gyro", property::interval, 5000);
    EXPECT_EQ(board.inertial->period(), 0u);
    hub.set("gyro", property::test_mode, 0);
    // About 45 ms of the 145 go into starting up; the remaining 100 give 20 samples at 5 ms, and
    // 10 at the end of this test, at 10 ms.
    EXPECT_NEAR(during("gyro", 145'000).size(), 20, 2);
    hub.set("gyro", property::interval, 10'000);

    ASSERT_TRUE(hub.set("gyro", property::locked, 1));
    EXPECT_EQ(board.inertial->period(), 0u);
    // Powering off is refused while the lock holds.
    EXPECT_EQ(hub.set("gyro", property::power_off, 1).status, OSPRY_ERR_NOT_READY);
    ASSERT_TRUE(hub.set("gyro", property::locked, 0));
    EXPECT_NEAR(during("gyro", 145'000).size(), 10, 1);
}

TEST_F(HubSensors, ADitherTestsLevelEndsWithTheTest) {
    hub.set("gyro", property::interval, 10'000);
    // The level is 256 in fixed point. If any of it lasted beyond the test, x would be far outside
    // the 0.3 allowed below.
    hub.set("gyro", property::test_mode, 8, 0, 0x1000000);
    hub.set("gyro", property::test_mode, 0);
    const auto samples = during("gyro", 300'000);
    ASSERT_GE(samples.size(), 20u);
    for (const Heard& each : samples)
        ASSERT_NEAR(each.axes().x, 0, 20'000);
}

TEST_F(HubSensors, EightClientsLeaveRoomForARequestWithoutSenderButNotForANinth) {
    // Only the addresses matter, as the clients' identities. Static, so that they stay valid for
    // as long as the firmware may hold them.
    static char clients[8];
    const auto ask = [](const void* client) {
        const std::uint32_t period = 20'000;
        OSPRY_service_set_property(OSPRY_services::gyro->record, property::interval, &period, 4,
                                   client);
    };
    EXPECT_TRUE(inside([&] {
        for (const char& client : std::span(clients, 7))
            ask(&client); // the host's endpoint has the eighth entry
        // A request without a client still gets its place after eight others.
        ask(nullptr);
    }));
    // The ninth client ends the firmware, so inside() returns false here and the stop is read from
    // the last words.
    inside([&] { ask(&clients[7]); });
    EXPECT_EQ(last_words(), "mux table full");
}

// Has a rig of its own, since the chip must be chosen before the start.
TEST(HubSensorsOfTheBmi282, TheSlowerSensorSleepsBetweenItsSamples) {
    HubRig rig({.inertial = InertialChip::Settings{.id = bmi262_registers::bmi282}});
    ASSERT_TRUE(rig.start());
    rig.hub.set("accel", property::clamp_to_filter, 0);
    rig.hub.set("accel", property::interval, 20'000);
    rig.hub.set("gyro", property::interval, 5000);
    rig.hub.set("accel", property::power_mode_request, 2);
    EXPECT_EQ(rig.hub.get("accel", property::power_mode).reply, pack(2, 4, 0));
    rig.hub.pass(400'000);
    const auto samples = rig.take("accel");
    EXPECT_NEAR(samples.size(), 20, 1);
    EXPECT_NEAR(samples.back().axes().z, -one_g, 32);
    // The third state's time: over 390 of the 400 ms since the mode was chosen, so the
    // accelerometer is awake only briefly for its samples.
    EXPECT_GT(rig.io_report("accel power", "power mode")->values[2].value, 390'000u);

    // It is awake for each sample when the chip hears so, if only at the second time.
    for (const bool is_held : {true, false}) {
        // The first request meets a held bus and the second, with the same value, a free one.
        rig.board.spi().stall(is_held);
        rig.hub.set("accel", property::interval, 5000);
    }
    rig.hub.pass(100'000);
    rig.take("accel");
    rig.hub.pass(400'000);
    // 400 ms at 5 ms. A sensor still asleep between its former samples would give far fewer.
    EXPECT_NEAR(rig.take("accel").size(), 80, 2);
}

TEST_F(HubSensors, OneWhoseInterruptCouldNotBeEnabledDeliversWhenAskedAgain) {
    // Stands between the bus and the chip and holds the bus right after a write to the power
    // register. The chip has its power by then, but whatever the firmware sends next fails.
    struct FailsOncePowered final : SpiTarget {
        explicit FailsOncePowered(Board& its) : board(its) {}
        void exchange(std::span<std::uint32_t> words) override {
            // Read before the exchange, which may write its answers over the words.
            const bool powers = !words.empty() && words[0] == bmi262_registers::power;
            board.inertial->exchange(words);
            if (powers) board.spi().stall(true);
        }
        Board& board;
    } chip{board};
    constexpr std::uint32_t channel = zeph::board::inertial_channels.immediate;
    board.spi().connect(channel, &chip);
    hub.set("accel", property::interval, 10'000);
    // The chip is connected directly again before the second try, so that one meets no fault.
    board.spi().connect(channel, &*board.inertial);
    board.spi().stall(false);
    hub.set("accel", property::interval, 10'000);
    hub.pass(100'000);
    EXPECT_NEAR(during("accel", 200'000).size(), 20, 1);
}

struct Ticker final : SystickUser {
    void tick(std::uint64_t time) override { ticks.push_back(time); }
    std::vector<std::uint64_t> ticks;
};

TEST_F(HubSensors, ASystickClientTicksWithTheBatchesAndStopsTheHubWhenItStarves) {
    Ticker ticker;
    inside([&] {
        EXPECT_TRUE(Systick::addClient(&ticker));
        // The client exists only after addClient(), which is why its result is checked first.
        ticker.client->start({.period = 20'000, .watchdog = true});
    });
    hub.pass(110'000);
    // No sensor is running yet: 110 ms hold five periods of 20 ms.
    EXPECT_EQ(ticker.ticks.size(), 5u) << "by its own timer";
    hub.set("accel", property::latency, 60'000); // its batches are too rare
    const double began = now();
    // Each change comes after 15 ms, less than one tick, so the ticks have to carry on from one
    // source to the other without a reset; otherwise none would ever fall due.
    for (const std::uint32_t interval : {20'000, 0, 20'000, 0, 20'000, 0, 20'000, 0}) {
        hub.set("accel", property::interval, interval);
        hub.pass(15'000);
    }
    EXPECT_NEAR(ticker.ticks.size(), 5 + (now() - began) / 0.02, 3)
        << "through changes of its source";

    hub.set("accel", property::latency, 5000);
    hub.set("accel", property::interval, 1250);
    hub.pass(50'000);
    ticker.ticks.clear();
    hub.pass(200'000);
    // Batches every 5 ms are frequent enough to drive the ticks: 200 / 20 = 10.
    EXPECT_EQ(ticker.ticks.size(), 10u);
    // Compares with all reports heard so far. Ticks from a separate timer would fall between the
    // samples' stamps.
    for (const std::uint64_t time : ticker.ticks)
        EXPECT_EQ(std::ranges::count(heard, time, &Heard::time), 1) << "each is a sample's time";

    ASSERT_TRUE(hub.set("accel", property::locked, 1));
    ticker.ticks.clear();
    hub.pass(210'000);
    EXPECT_TRUE(ticker.ticks.empty()) << "while its source is off";
    ASSERT_TRUE(hub.set("accel", property::locked, 0));

    // No watchdog runs while a sensor is suspended.
    board.inertial->freeze();
    hub.set("gyro", property::locked, 1);
    // Longer than the watchdog's 2 s, so it would have struck if it were running.
    EXPECT_TRUE(hub.pass(3'000'000));
    hub.set("gyro", property::locked, 0);
    const double resumed = now();
    EXPECT_EQ(last_words(), "Systick Watchog0 not pet !");
    // The 2 s count from the unlocking, not from the moment the chip froze.
    EXPECT_NEAR(now() - resumed, 2, 0.01);
}

} // namespace
