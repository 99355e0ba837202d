/*
 * Checks the link between sensor and receiver: its training, its auxiliary channel, its rate and
 * output level, and the lock between two cameras. Most tests attach a simulated chip to a bus,
 * call the driver and then compare three views of the result: the chip's registers, the signal of
 * the frames that it really sends, and what the driver itself reports. One test instead runs the
 * whole board with its receiver. A configuration has to be set before training, and training comes
 * before streaming.
 */
#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SENSOR/IMX257/CImageSensorIMX257.h"
#include "camera/drivers/SENSOR/family/CImageSensorLinked.h"
#include "camera/drivers/SENSOR/test/rig.h"
#include "chip/devices/camera/cameras.h"

namespace camera::test {

using SensorLink = SensorRig;

TEST_F(SensorLink, EachSensorTrainsOrSaysWhyNot) {
    with_bus([&] {
        for (const auto* kind :
             {&chip::imx303, &chip::imx313, &chip::imx343, &chip::imx353, &chip::imx356}) {
            SCOPED_TRACE(kind->name);
            attach(*kind);
            sensor->DbgLevelSet(10);
            sensor->ConfigSet(4);
            sensor->FullLinkTraining();
            EXPECT_THAT(said(), HasSubstr("LPDP full link training passed!"));
            // The configuration holds the number of lanes less one.
            EXPECT_EQ(model->programmed()->signal.lanes, sensor->ConfigGet(4)->lanes + 1);
            EXPECT_EQ(model->programmed()->signal.bits_a_second, sensor->LpdpFreqGet(0));

            // Set only after a passing run, so that the failure comes from the chip no longer
            // answering. The training still returns 0; the failure shows in the messages alone.
            model->stuck = chip::ImageSensor::Stuck::after_command;
            EXPECT_EQ(sensor->FullLinkTraining(), 0);
            EXPECT_THAT(said(),
                        testing::AllOf(HasSubstr("LPDP:AUX ready status stuck!"),
                                       HasSubstr("LPDP full link training had failed: 0x00")));
        }
    });
}

TEST_F(SensorLink, OnTheBoardFramesArriveUnlessALaneIsMissing) {
    chip::Cameras cameras(board, 194);
    powered([&](Configurator& system) {
        CLPDPFISKE& link = *system.LPDPInstanceGet();
        for (const auto& [channel, id] : {std::pair{0, 0x343u}, {1, 0x353u}}) {
            const sConnectivities& camera = *CSystemConfigurator::ConnectivitiesGet(channel);
            CPowerSupply::Instance()->TurnOnPower(channel, POWER_RAIL_ALL);
            // The bus has to be switched to this camera's channel before the search, which asks
            // the sensors over it.
            bus = system.SMBInstanceGet(camera.i2c[I2C_SENSOR]);
            bus->SetSMBRegisters(channel, false);
            sensor.reset(search(camera.sensors));
            ASSERT_EQ(sensor ? sensor->IDGet() : 0, id);
            sensor->DbgLevelSet(10);
            sensor->ModuleInfoGet();
            for (const bool cut : {false, true}) {
                // The shift sets the bit of the camera's first lane, or none when cut is false.
                board.link_receiver().cut_lanes = cut << camera.phys[0];
                const std::uint32_t before = board.link_receiver().frames(camera.decoder);
                sensor->ConfigSet(1);
                link.ResolSet(4032, 3024);
                // Follows ConfigSet, as the receiver must be told the rate of the configuration
                // that will be streamed.
                link.LinkRateSet(sensor->LpdpFreqGet(0));
                // The receiver's side is prepared first and succeeds even with a cut lane. The
                // loss comes out only when the sensor trains.
                ASSERT_EQ(link.LinkTraining(channel, 1, -1), LPDP_OK);
                sensor->FullLinkTraining();
                EXPECT_THAT(said(), HasSubstr(cut ? "training had failed" : "training passed!"));
                sensor->StreamingStart();
                pellum::port::sleep(100);
                sensor->StreamingStop();
                link.PowerOnOff(false, channel, 1);
                // The counter runs on over all rounds, hence the difference. With a lane missing
                // the sensor streams as usual, but no frame gets through.
                EXPECT_EQ(board.link_receiver().frames(camera.decoder) - before, cut ? 0u : 5u);
            }
        }
        // The driver still refers to a bus obtained from the configurator, so it is released
        // inside the callback.
        sensor = nullptr;
    });
}

TEST_F(SensorLink, TheAuxiliaryChannelCarriesFifteenBytes) {
    with_bus([&] {
        attach(chip::imx343);
        auto& linked = static_cast<CImageSensorLinked&>(*sensor);
        unsigned char bytes[16] = {};
        // One byte over the limit is refused before anything is read; the array keeps its zeros.
        EXPECT_EQ(linked.LPDPAuxRead(0x202, 16, bytes), -1);
        EXPECT_EQ(linked.LPDPAuxRead(0x12345, 15, bytes), 0);
        // The command holds the address in its upper 24 bits, 0x012345, and the length less one in
        // its lowest four: 15 - 1 = 0xE.
        EXPECT_EQ(reg(0x05E0, 4), 0x0123458Eu);
        EXPECT_EQ(bytes[14], 0x77);
        // The byte after the last one requested must stay untouched.
        EXPECT_EQ(bytes[15], 0);
    });
}

TEST_F(SensorLink, TheIMX257ComesUpAndGivesUpItsPolls) {
    with_bus([&] {
        attach(chip::imx257);
        sensor->FullLinkTraining();
        sensor->StreamingStart();
        ASSERT_TRUE(model->is_streaming());
        EXPECT_EQ(model->programmed()->width, 1920u);
        EXPECT_EQ(model->programmed()->height, 1080u);
        unsigned short gain = 512;
        sensor->SensorAnalogGainQuery(gain);
        EXPECT_EQ(gain, 256) << "it has none";
        // Without its first letter the word is found in both spellings, at the start of a message
        // or within it.
        EXPECT_THAT(said(), testing::AllOf(HasSubstr("Succeeded in reading dpcd 12 bytes"),
                                           Not(HasSubstr("ailed"))));

        model->stuck = chip::ImageSensor::Stuck::after_command;
        unsigned char byte;
        const std::size_t transfers = board.bus(bus_number).transfers();
        EXPECT_EQ(static_cast<CImageSensorIMX257&>(*sensor).imx257v_aux_read(0, 1, &byte), -1);
        // A chip that never becomes ready must cost a fixed number of transfers, after which the
        // read gives up with -1.
        EXPECT_EQ(board.bus(bus_number).transfers() - transfers, 1 + 4 + 1002u);
    });
}

// Requests are of two kinds. Small numbers choose from the sensor's list; larger ones are the rate
// itself in units of 200 kHz, so 32000 is 6.4 Gbit/s. For the IMX353 the border lies between 4096,
// which is refused, and 4097, which gives 819.4 Mbit/s. An answer of 1 means that the request
// wasn't met, and the table tells which rate applies then.
TEST_F(SensorLink, TheRateChangesWhileItStreams) {
    offer.platform = 180;
    const struct {
        const chip::SensorChip& chip;
        unsigned long request;
        int answer;
        std::uint64_t bits_a_second;
    } cases[] = {
        {chip::imx343, 1, 0, 6'100'000'000},     {chip::imx343, 5, 1, 6'216'000'000},
        {chip::imx343, 32000, 0, 6'400'000'000}, {chip::imx343, 29000, 1, 6'216'000'000},
        {chip::imx353, 3, 0, 5'990'000'000},     {chip::imx353, 4096, 1, 6'216'000'000},
        {chip::imx353, 4097, 0, 819'400'000},    {chip::imx303, 25000, 0, 5'000'000'000},
        {chip::imx303, 27100, 1, 5'150'000'000}, {chip::imx313, 25000, 0, 5'000'000'000},
        {chip::imx314, 16, 0, 1'545'000'000},    {chip::imx354, 17, 1, 1'555'000'000},
        {chip::imx229, 4, 0, 804'000'000},       {chip::imx403, 1, 0, 7'564'000'000},
        {chip::imx405, 1, 0, 6'010'000'000},     {chip::imx414, 27500, 0, 5'500'000'000},
        {chip::imx414, 7, 1, 5'400'000'000},     {chip::vd56g0, 1, 0, 784'875'000},
    };
    with_bus([&] {
        for (const auto& it : cases) {
            SCOPED_TRACE(std::string(it.chip.name) + " " + std::to_string(it.request));
            attach(it.chip, {NvmImage{1}});
            stream(0);
            const std::uint64_t usual = next_frame().signal.bits_a_second;
            // With the queue full the request must fail, and the same request must succeed once
            // the bus has had time to empty it.
            fill_bus();
            EXPECT_NE(sensor->MipiFreqConfigSet(it.request), 0);
            pellum::port::sleep(2);
            EXPECT_EQ(sensor->MipiFreqConfigSet(it.request), it.answer);
            // A setting that comes too late is dropped, and takes nothing along.
            bus->RegisterVBlankMargin([](void*, eDeviceI2CUpdateType) { return 0u; }, nullptr);
            sensor->DigitalGainUpdate(512);
            bus->RegisterVBlankMargin(nullptr, nullptr);
            EXPECT_EQ(next_frame().signal.bits_a_second, it.bits_a_second);
            // Sensors with the embedded link report their rate through another call than the
            // others, though with the same index.
            const auto told = [&] {
                const unsigned long index = sensor->MipiFreqConfigGet();
                return it.chip.has_link() ? sensor->LpdpFreqGet(index) : sensor->MipiFreqGet(index);
            };
            EXPECT_EQ(told(), it.bits_a_second);

            sensor->StreamingStop();
            // The chosen rate must outlast the stop, and the driver must still tell the one that
            // is really sent.
            stream(0);
            EXPECT_EQ(next_frame().signal.bits_a_second, told()) << "in the next stream";
            // Request 0 leads back to the rate from before the first choice.
            EXPECT_EQ(sensor->MipiFreqConfigSet(0), 0);
            EXPECT_EQ(next_frame().signal.bits_a_second, usual) << "by the host's choice";
        }
    });
}

/// Their receivers are set by the rate that they tell.
TEST_F(SensorLink, ASensorTellsItsRateAlsoWhereItStaysTheSame) {
    with_bus([&] {
        for (const auto* kind : {&chip::imx229, &chip::ov7736, &chip::ov7739}) {
            SCOPED_TRACE(kind->name);
            attach(*kind);
            stream(0);
            EXPECT_EQ(sensor->MipiFreqGet(0), next_frame().signal.bits_a_second);
        }
    });
}

// A rate chosen between two streams isn't covered by the configuration that the chip still holds,
// so the driver must no longer claim that it can be reused.
TEST_F(SensorLink, AVD56G0WithANewRateMustBeConfiguredAgain) {
    with_bus([&] {
        attach(chip::vd56g0);
        stream(0);
        sensor->StreamingStop();
        pellum::port::sleep(20); // the last frame
        EXPECT_TRUE(sensor->KeepsConfiguration());
        EXPECT_EQ(sensor->MipiFreqConfigSet(5), 0);
        EXPECT_FALSE(sensor->KeepsConfiguration());
    });
}

TEST_F(SensorLink, TheIMX353sLinkStaysAwakeUntilARateIsChosen) {
    with_bus([&] {
        attach(chip::imx353);
        stream(0);
        EXPECT_EQ(reg(0x0550), 1u);
        EXPECT_EQ(sensor->MipiFreqConfigSet(0xFFFF), 0);
        EXPECT_EQ(reg(0x0550), 0u);
        // In units of 200 kHz, 31080 is 6.216 Gbit/s.
        EXPECT_EQ(reg(0x0528, 2), 31080u); // as it was
        sensor->StreamingStop();

        // Puts the old value back behind the driver's back, so that the 0 after ConfigSet proves a
        // fresh write and not a leftover.
        model->set_number(0x0550, 1, 1);
        bool rate_written = false;
        board.bus(bus_number).listen([&](const chip::SmbusWire::Transfer& transfer) {
            // A transfer begins with the register's two address bytes. Only a longer one carries
            // data; one of just two bytes would merely select the register for reading.
            rate_written |= transfer.written.size() > 2 && transfer.written[0] == 0x05 &&
                            transfer.written[1] == 0x28;
        });
        sensor->ConfigSet(1);
        EXPECT_EQ(reg(0x0550), 0u);
        EXPECT_FALSE(rate_written);
        // The listener refers to a local variable and must be gone before that is.
        board.bus(bus_number).listen(nullptr);
        // A real choice reverses both effects: the next ConfigSet writes 1 to 0x0550 and the rate
        // along with it, 30020 * 200 kHz = 6.004 Gbit/s.
        EXPECT_EQ(sensor->MipiFreqConfigSet(2), 0);
        sensor->ConfigSet(1);
        EXPECT_EQ(reg(0x0550), 1u);
        EXPECT_EQ(reg(0x0528, 2), 30020u);
    });
}

TEST_F(SensorLink, ALinkThatIsToldToStayAwakeGoesBackToTheTablesRate) {
    with_bus([&] {
        for (const auto* kind : {&chip::imx405, &chip::imx414, &chip::imx514}) {
            SCOPED_TRACE(kind->name);
            attach(*kind);
            stream(0);
            const std::uint64_t usual = next_frame().signal.bits_a_second;
            // 0xFFFF mustn't be taken for a rate, though it is above 4096 and would mean 13.1
            // Gbit/s. It also has to undo the 31500 requested just before.
            for (const unsigned request : {31500, 0xFFFF})
                EXPECT_EQ(sensor->MipiFreqConfigSet(request), 0);
            EXPECT_EQ(next_frame().signal.bits_a_second, usual);
        }
    });
}

TEST_F(SensorLink, TheIMX403HasItsRatesAlsoWhileTheLinkStaysAwake) {
    with_bus([&] {
        attach(chip::imx403);
        stream(0);
        const std::uint64_t usual = sensor->LpdpFreqGet(1);
        EXPECT_NE(usual, 0u);
        EXPECT_EQ(sensor->MipiFreqConfigSet(0xFFFF), 0);
        EXPECT_EQ(sensor->LpdpFreqGet(1), usual);
        // The clock runs at half the bit rate.
        EXPECT_EQ(sensor->MipiFreqGet(1), usual / 2);

        fill_bus();
        EXPECT_NE(sensor->CurrAgileFreqArraySet(1), 0);
        // A change that didn't get onto the bus mustn't alter what the driver tells, or a receiver
        // set by it would expect a rate that the chip doesn't send.
        EXPECT_EQ(sensor->LpdpFreqGet(1), usual);
        pellum::port::sleep(2);
        EXPECT_EQ(sensor->CurrAgileFreqArraySet(1), 0);
        EXPECT_EQ(next_frame().signal.bits_a_second, 4'146'000'000u);
    });
}

TEST_F(SensorLink, AnIndexBeyondTheTableHasNoRate) {
    offer.platform = 180;
    with_bus([&] {
        for (const auto* kind : all_chips) {
            attach(*kind);
            EXPECT_EQ(sensor->MipiFreqGet(17), 0u) << kind->name;
            // If the index were cut to 32 bits, 1 << 40 would become 0 and find a rate.
            EXPECT_EQ(sensor->LpdpFreqGet(1ul << 40), 0u) << kind->name;
            EXPECT_EQ(sensor->ChargePumpFreqGet(17), 0u) << kind->name;
        }
    });
}

// On this revision a request is only noted. The first trigger writes the rate, the second finishes
// the change, and any further one has nothing to do.
TEST_F(SensorLink, TheFirstIMX303ChangesItsRateInTwoSteps) {
    with_bus([&] {
        attach(chip::imx303, {.revision = 1});
        stream(0);
        EXPECT_EQ(sensor->MipiFreqConfigSet(3), 1);
        EXPECT_EQ(sensor->MipiFreqConfigSet(25000), 0);
        // Still the old rate, 5.15 Gbit/s, although the request was accepted.
        EXPECT_EQ(reg(0x0528, 2), 25750u);
        sensor->SensorAgileMipiTrigger();
        EXPECT_EQ(reg(0x0528, 2), 25000u);
        EXPECT_EQ(reg(0x0551), 0x02u);
        EXPECT_EQ(reg(0x055C), 20u);
        sensor->SensorAgileMipiTrigger();
        EXPECT_EQ(reg(0x0551), 0x10u);
        const std::size_t transfers = board.bus(bus_number).transfers();
        sensor->SensorAgileMipiTrigger();
        reg(0);
        // A third trigger must not cause any traffic.
        EXPECT_EQ(board.bus(bus_number).transfers(), transfers);

        EXPECT_EQ(sensor->MipiFreqConfigSet(0), 0);
        sensor->SensorAgileMipiTrigger();
        EXPECT_EQ(reg(0x0528, 2), 25750u);
        EXPECT_EQ(reg(0x0551), 0x12u);
    });
}

TEST_F(SensorLink, OutputLevelsComeInStepsOf25) {
    with_bus([&] {
        attach(chip::imx343);
        // 450 is a multiple of 25 and accepted, 226 is not. The refusal leaves 450 in force, which
        // ConfigSet then writes for each of the four lanes.
        EXPECT_EQ(sensor->SensorHsOutputLevelSet(450), 0);
        EXPECT_EQ(sensor->SensorHsOutputLevelSet(226), 1);
        sensor->ConfigSet(0);
        EXPECT_EQ(reg(0x0518, 4), 0x0E0E0E0Eu);

        attach(chip::imx303, {NvmImage{0, 13, 12}});
        // A multiple of 25 isn't enough: each sensor accepts only its own range.
        EXPECT_EQ(sensor->SensorHsOutputLevelSet(425), 1);
        sensor->ConfigSet(0);
        EXPECT_EQ(reg(0xC207), 0x30u);

        attach(chip::imx414);
        EXPECT_EQ(sensor->SensorHsOutputLevelSet(450), 0);
        EXPECT_EQ(sensor->SensorHsOutputLevelSet(500), 1);
        // Here the level reaches the chip at once, without ConfigSet, and the refused 500 has
        // changed nothing.
        EXPECT_EQ(reg(0x0518, 2), 0x0E0Eu);
        EXPECT_EQ(sensor->SensorHsOutputLevelSet(0xFFFF), 0) << "the board's own";
        EXPECT_EQ(reg(0x0518, 2), 0x0A0Au);
    });
}

TEST_F(SensorLink, TheOnlyRearCameraHasAnOutputLevel) {
    offer.platform = 196;
    with_bus([&] {
        attach(chip::imx353);
        sensor->ConfigSet(0);
        EXPECT_EQ(reg(0x0518, 4), 0x0A0A0A0Au);
    });
}

// The follower is found, configured and started first, while it is alone on the bus, and then
// waits for its leader. By itself it would fall behind by 3 µs a frame, or 3 ms over 1000 frames,
// so an equal distance at frames 0 and 1000 shows that it is really led.
TEST_F(SensorLink, AFollowerKeepsStepWithItsLeader) {
    // Declared before the sensor that writes to it, and so destroyed after it.
    FrameLog teleFrames;
    chip::ImageSensor tele(board.clock(), chip::imx353);
    with_bus([&] {
        tele.set(true);
        tele.connect(&teleFrames);
        board.bus(bus_number).connect(tele.chip().bus_address, &tele);
        const std::unique_ptr<CImageSensor> follower(search(sensorArray));
        follower->ModuleInfoGet();
        follower->PixFreqConfigSet(1); // so that its own frames would be 3 µs longer
        follower->SyncModeSet(2);
        follower->ConfigSet(3);
        follower->FullLinkTraining();
        follower->StreamingStart(follower->TotalVGet(), 100'000, 256);

        attach(chip::imx343);
        model->pair_with(tele);
        sensor->SyncModeSet(1);
        stream(3);
        // The leader's count bounds the wait: if the follower stands still, the assertion below
        // fails instead of the test hanging.
        while (teleFrames.frames.size() <= 1000 && model->frames() < 1100)
            pellum::port::sleep(100);
        ASSERT_GT(teleFrames.frames.size(), 1000u);
        EXPECT_EQ(teleFrames.frames[1000].start - receiver.frames[1000].start,
                  teleFrames.frames[0].start - receiver.frames[0].start);
    });
}

} // namespace camera::test
