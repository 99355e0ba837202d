/*
 * Drives the hub's I2C clients from inside the running firmware, against simulated chips whose
 * registers hold known bytes. One fixture talks to a script-driven bus, the other adds a plain
 * controller as the second bus, and some tests use a whole rig with its sensors. The tests make a
 * chip vanish, stall a block, jam a bus or cut its power, and then ask for the right bytes once
 * more. The simulated side and the firmware's side share their addresses, lines and pins, which
 * have to agree.
 */
#include "alwayson/OSPRY/bus/I2CDevice.h"
#include "alwayson/OSPRY/bus/I2CService.h"
#include "alwayson/OSPRY/bus/SCMClient.h"
#include "alwayson/test/rig.h"
#include "chip/devices/hub/i2c_controller.h"
#include "chip/host/hub/hid_host.h"

namespace {

using chip::hub::Bytes;
using chip::hub::pack;

constexpr std::uint8_t chip_address = 0x33;
// Bit 0 of an I2C address byte tells reading from writing, so the address moves up by one: 0x33
// becomes 0x66, and 0x67 when reading.
constexpr std::uint16_t chip_byte = chip_address << 1;

/// Registers of a chip, each of which holds its own address at first.
struct CountingChip : chip::SmbusRegisters {
    explicit CountingChip(std::size_t address_bytes) : SmbusRegisters(address_bytes) {
        // Only the low byte of the address fits, so register 0x122 holds 0x22 and register 0x100
        // holds 0 again.
        for (std::uint16_t address = 0; address < 0x400; ++address)
            (*this)[address] = static_cast<std::uint8_t>(address);
    }
};

// The bytes wrap like the registers' contents do: counting(2, 300) runs from 2 to 0xff, goes on
// from 0 and ends with 0x2d. So it fits a long read whether the chip's address goes on past 0xff
// or returns to 0.
Bytes counting(std::size_t first, std::size_t count) {
    Bytes bytes(count);
    std::ranges::generate(bytes, [&] { return std::byte(first++); });
    return bytes;
}

// Puts the counting chip on the first script bus and leads a pin to trigger 3 of its block. The
// device below gets the same pin and trigger number, without which a script started by the pin
// would not run.
struct HubScripts : StartedHub {
    static constexpr OSPRYPin pin = 17;
    HubScripts() {
        static OSPRYPlainService others[3]; // the test has the bus to itself
        replace("prox", others[0]);
        replace("als", others[1]);
        replace("als2", others[2]);
        board.scripts[0].i2c().connect(chip_address, &target);
        board.pins[0].connect_function(pin, board.scripts[0].trigger(3));
    }
    CountingChip target{1};
    SCMI2CDevice device{OSPRYBoard::get().scriptBus(0), chip_byte, 5, 3, pin};
};

// Covers plain reads, words with their byte order, raw command words and a queue of reads, all on
// one open device.
TEST_F(HubScripts, TransfersOfAnyLengthAndWidthReachTheChip) {
    EXPECT_TRUE(inside([&] {
        device.open();
        Bytes data(300);
        EXPECT_EQ(device.readRegister(2, data), OSPRY_OK);
        EXPECT_EQ(data, counting(2, 300));

        // The changed settings are submitted before the next transfer. From then on each four
        // bytes are one number, so the two words have to arrive at 0x10 and 0x14.
        device.settings.dataWidth = 4;
        device.settings.bigEndian = true;
        device.submit(SCMClient::immediate);
        EXPECT_EQ(device.writeRegister(0x10, pack(0x01020304, 0x05060708)), OSPRY_OK);
        EXPECT_EQ(std::pair(target.number(0x10, 4), target.number(0x14, 4)),
                  std::pair(0x01020304u, 0x05060708u));
        // The length of the buffer sets the length of the read, so it shrinks from 300 bytes to
        // the two words.
        data.resize(8);
        EXPECT_EQ(device.readRegister(0x10, data), OSPRY_OK);
        EXPECT_EQ(data, pack(0x01020304, 0x05060708));

        // The low bytes 0x66 and 0x67 address the chip for writing and then for reading. Between
        // them stands the register, 0x40, and the last word fetches two bytes.
        std::uint32_t words[] = {0x166, 0x40, 0x167, 0x602};
        data.resize(2);
        EXPECT_EQ(device.execute({words, 4}, data), OSPRY_OK);
        EXPECT_EQ(data, counting(0x40, 2));
        // A word with bit 24 set is refused as a whole instead of being cut down to a byte.
        words[1] = 1 << 24;
        EXPECT_EQ(device.execute({words, 4}, data), OSPRY_ERR_UNSUPPORTED);

        // Sixteen reads fit the queue. The seventeenth is refused without harm to the others,
        // which then deliver 0x80 to 0x8f in their order.
        for (std::uint32_t step = 0; step < 17; ++step)
            EXPECT_EQ(device.queueRegisterRead(0x80 + step, 1),
                      step < 16 ? OSPRY_OK : OSPRY_ERR_NO_SPACE);
        data.resize(16);
        EXPECT_EQ(device.runStepList(data), OSPRY_OK);
        EXPECT_EQ(data, counting(0x80, 16));
        device.close();
    }));
    EXPECT_EQ(board.power.state(zeph::board::script_blocks[0].power_key), 0u)
        << "the last channel takes the block's power along";
}

TEST_F(HubScripts, ARefusalAndASilenceFailOneTransferOnly) {
    EXPECT_TRUE(inside([&] {
        // The second bus resets its block after a silence.
        for (const std::size_t bus : {0, 1}) {
            chip::hub::ScriptController& block = board.scripts[bus];
            SCMI2CDevice client(OSPRYBoard::get().scriptBus(bus), chip_byte, 2);
            client.open();
            // The buffer starts with 1 and 2, so the zeros found after the refused read show that
            // a failure clears it.
            Bytes data = counting(1, 2);
            block.i2c().connect(chip_address, nullptr);
            EXPECT_EQ(client.readRegister(0, data), OSPRY_ERR_ABORTED);
            EXPECT_EQ(data, Bytes(2));
            block.i2c().connect(chip_address, &target);

            block.stall(true);
            // The heartbeat rests only while the stalled read is being waited for, and goes on
            // before the next transfer.
            RunLoop::pauseHeartbeat();
            const double start = now();
            EXPECT_EQ(client.readRegister(0, data), OSPRY_ERR_TIMEOUT);
            // The 0.1 seconds cover both tries together.
            EXPECT_NEAR(now() - start, 0.100, 0.001) << "it has been tried twice";
            RunLoop::resumeHeartbeat();
            block.stall(false);

            EXPECT_EQ(client.readRegister(7, data), OSPRY_OK);
            EXPECT_EQ(data, counting(7, 2));
            // Each round makes a client of its own, whose count starts afresh: both rounds end at
            // 4, not at 4 and 8.
            EXPECT_EQ(client.channel(SCMClient::immediate).errors.total, 4);
            client.close();
        }
    }));
}

// Starts the same periodic script at five phases of the period, 0 to 8000 microseconds. As a run
// takes longer than the step between two phases, some start is bound to fall into a time when the
// script is at work.
TEST_F(HubScripts, APeriodicOneMayBeAtWorkWheneverSomebodyLooks) {
    constexpr std::uint32_t period = 10'000, shift = 2000;
    const BusOperation steps[] = {BusOperation::with_value(BusOperation::address_to_read, 0),
                                  BusOperation::reading(250)}; // longer than a shift
    inside([&] { device.open(); });
    for (std::uint32_t phase = 0; phase < period; phase += shift) {
        const auto passed = static_cast<std::uint32_t>(std::fmod(now() * 1e6, period));
        // Moves the clock to the wanted phase of the next period. At 12,345 microseconds, 2345
        // have passed; for phase 2000 it waits 9655 and arrives at 22,000. Adding a whole period
        // keeps the unsigned difference from going below zero.
        hub.pass(period + phase - passed);
        inside([&] { device.startPeriodic({.steps = steps, .entries = 12}, period, true); });
        std::vector<std::uint64_t> times;
        // Each pass of 50 ms brings about five runs, well within the twelve entries of the ring,
        // so that none is lost between two visits.
        while (times.size() < 150) {
            ASSERT_TRUE(hub.pass(50'000)) << machine.stop_text();
            inside([&] {
                // The empty buffer asks for no data, only for the time. Dividing by 24 turns its
                // ticks into microseconds.
                for (std::uint64_t time; device.runScriptRead({}, &time);)
                    times.push_back(time / 24);
                device.kickScript();
            });
        }
        // A skipped run would show up as a gap of 20,000, and a doubled one as a gap near zero.
        for (std::size_t i = 1; i < times.size(); ++i)
            ASSERT_NEAR(times[i] - times[i - 1], period, 1) << phase;
    }
}

// The stall of one second covers two of the readings that are due every 500 ms. A command to the
// other light sensor then has to get through.
TEST(HubBus, IsFreeAgainWhenItsChipLetsGo) {
    HubRig rig;
    ASSERT_TRUE(rig.start());
    rig.hub.set("als", zeph::property::interval, 500'000);
    rig.hub.pass(3'000'000);
    rig.board.scripts[0].stall(true);
    rig.hub.pass(1'000'000);
    rig.board.scripts[0].stall(false);
    EXPECT_EQ(
        rig.hub.command("als2", zeph::command::read_registers, pack(zeph::RegisterAccess{0, 2}))
            .status,
        OSPRY_OK);
}

struct HeldBus : testing::TestWithParam<zeph::board::Barometer::Kind> {};

// Holds the script bus and the SPI bus together for three seconds, then gives the sensors three
// more to recover. It runs once for each kind of barometer.
TEST_P(HeldBus, KeepsNoSensorSilentAfterwards) {
    HubRig rig;
    rig.boot.barometer.kind = GetParam();
    ASSERT_TRUE(rig.start());
    ASSERT_TRUE(
        rig.hub.set("als", zeph::light::property::calibration, chip::hub::light_calibration()));
    const char* const sensors[] = {"accel", "gyro", "compass", "pressure", "als"};
    for (const char* const sensor : sensors)
        ASSERT_TRUE(rig.hub.set(sensor, zeph::property::interval, 40'000));
    for (const bool is_held : {true, false}) {
        for (chip::hub::ScriptController* const block : {&rig.board.scripts[0], &rig.board.spi()})
            block->stall(is_held);
        ASSERT_TRUE(rig.hub.pass(3'000'000)) << rig.machine.stop_text();
    }
    // Throws away what has come so far, so that the count below is of fresh samples only.
    for (const char* const sensor : sensors)
        rig.take(sensor);
    rig.hub.pass(1'000'000);
    // At 40 ms a second has room for 25 samples. Nine are enough to tell a working sensor from a
    // silent one.
    for (const char* const sensor : sensors)
        EXPECT_GE(rig.take(sensor).size(), 9u) << sensor;
}
INSTANTIATE_TEST_SUITE_P(Barometers, HeldBus,
                         testing::Values(zeph::board::Barometer::periodic,
                                         zeph::board::Barometer::triggered));

TEST(HubBus, ThatIsHeldForLongStopsNobody) {
    HubRig rig;
    ASSERT_TRUE(rig.start());
    // The free round comes first, so the sensors are running when the bus is held. The two
    // intervals alternate, so every request after the first changes the one in force.
    for (const bool is_held : {false, true}) {
        rig.board.scripts[0].stall(is_held);
        for (const std::uint32_t interval : {500'000, 150'000})
            for (const char* const sensor : {"als", "als2"})
                rig.hub.set(sensor, zeph::property::interval, interval);
        EXPECT_TRUE(rig.hub.pass(500'000)) << rig.machine.stop_text();
    }
}

TEST_F(HubScripts, ScriptsRunByPinAndByPeriodAndOutliveALossOfPower) {
    // The handler's function takes no captures, so it can only reach a variable that is static.
    static int interrupts;
    const dev_scm::Handler count{[](void*) { ++interrupts; }};
    // Empties the ring, checks the two bytes of each entry, and returns the times in microseconds.
    // It kicks the script afterwards, as every reader here does.
    const auto results = [&] {
        std::vector<std::uint64_t> times;
        Bytes data(2);
        for (std::uint64_t time; device.runScriptRead(data, &time); times.push_back(time / 24))
            EXPECT_EQ(data, counting(9, 2));
        device.kickScript();
        return times;
    };
    EXPECT_TRUE(inside([&] {
        device.open();
        device.queueRegisterRead(9, 2);
        // With a threshold of 2 and three entries, the first pulse brings no interrupt, the second
        // brings one, and the third adds an entry but no interrupt.
        device.commitScript({.completion = count, .threshold = 2, .entries = 3, .onPin = true});
        for (const int expected : {0, 1, 1, 1}) { // the last finds the ring full
            board.pins[0].input(pin).set(true);
            board.pins[0].input(pin).set(false);
            _kor_sleep(1000);
            EXPECT_EQ(interrupts, expected);
        }
        EXPECT_EQ(results().size(), 3u);

        const BusOperation steps[] = {BusOperation::with_value(BusOperation::address_to_read, 9),
                                      BusOperation::reading(2)};
        device.startPeriodic({.steps = steps, .completion = count, .entries = 8}, 2000, true);
        _kor_sleep(7000);
        const auto times = results();
        // Runs at 0, 2, 4 and 6 ms fit into the 7 ms, so the first and the last are 6000
        // microseconds apart. The size is asserted first because the next line reads the fourth
        // time.
        ASSERT_EQ(times.size(), 4u);
        EXPECT_NEAR(times[3] - times[0], 6000, 1);

        chip::Line& loss = board.wrapper.interrupt(zeph::board::line(91));
        KOR_dev_scm[0].operate(KOR_SCM_WATCH_POWER, zeph::board::line(91));
        // Interrupts stay off until the count is zero and the power switch is connected. Otherwise
        // the loss could be handled before there is anything to take its line back.
        const bool were_enabled = arch::irq_disable();
        loss.set(true);
        OSPRYBoard::get().scriptBus(0)->notificationCount = 0;
        // Passes the switching on to the block and ends the loss, which would otherwise stay
        // raised.
        board.power.connect(zeph::board::script_blocks[0].power_key,
                            [&](bool on) { board.scripts[0].set_power(on), loss.set(false); });
        arch::irq_restore(were_enabled);
        _kor_sleep(5000);
        EXPECT_EQ(OSPRYBoard::get().scriptBus(0)->notificationCount, 1u);
        // The ring was emptied before the loss, so these entries are new: the periodic script has
        // gone on without being started again.
        EXPECT_EQ(results().size(), 2u);
        device.stop();
    }));
}

/// A board whose second bus has a plain controller.
struct HubI2c : StartedHub {
    static constexpr std::uint64_t address = 0x24a850000;
    static constexpr std::uint32_t line = zeph::board::line(30);
    // The simulated controller and the firmware's object get the same address and line, which
    // makes them two ends of one device. The same chip hangs on both buses, and its two address
    // bytes suit the wide registers that the clients ask for.
    HubI2c() {
        machine.attach(address, 4096, block);
        block.connect(chip_address, &target);
        board.scripts[0].i2c().connect(chip_address, &target);
        OSPRYBoard::get().i2cControllers[1] = &controller;
    }
    chip::hub::I2cController block{machine, board.wrapper.interrupt(line)};
    CountingChip target{2};
    I2CController controller{{"i2c", address, line, 5, 60, {}}};
    I2CDevice device{&controller, chip_byte, I2CDevice::wide_registers | I2CDevice::retries_once};
};

TEST_F(HubI2c, RegistersAreReachedOnBothKindsOfBus) {
    EXPECT_TRUE(inside([&] {
        auto& service = *static_cast<I2CService*>(OSPRY_services::i2c);
        // Each bus writes a value of its own, 0xa0 or 0xa1, to register 0x123 of the shared chip,
        // so the second round can't pass on what the first has left. Reading from 0x122 also shows
        // that the neighbour still holds 0x22.
        for (const std::uint8_t bus : {0, 1}) {
            Bytes data = pack(std::uint8_t(0xa0 + bus));
            EXPECT_EQ(
                service.access({I2CDevice::wide_registers, bus, chip_address, 0x123}, data, false),
                OSPRY_OK);
            data.resize(2);
            EXPECT_EQ(
                service.access({I2CDevice::wide_registers, bus, chip_address, 0x122}, data, true),
                OSPRY_OK);
            EXPECT_EQ(data, pack('\x22', std::uint8_t(0xa0 + bus)));
        }
        EXPECT_EQ(service.access({0, 2, chip_address, 0}, {}, true), OSPRY_ERR_GENERAL);

        // A protected bus says how much it doesn't tell.
        const Bytes order = pack(I2CService::Request{0, 0, chip_address + 1, 5}, std::uint8_t{3});
        // The order asks for three bytes and the reply has room for four. Three are cleared, while
        // the last keeps its 9, so nothing is written beyond the length.
        Bytes reply(4, std::byte{9});
        OSPRYRequest request{.data = order, .reply = reply};
        EXPECT_EQ(service.processCommand(I2CService::read, request), OSPRY_ERR_NO_DEVICE);
        EXPECT_EQ(request.replyLength, 3u);
        EXPECT_EQ(reply, pack('\0', '\0', '\0', '\11'));

        // Two reads in one list: one byte from register 5, then two from register 9, which gives
        // 5, 9 and 10. The variants below drop the last word, drop the first, or offer two bytes
        // of room for three.
        std::uint32_t two[] = {0x166, 0, 5, 0x167, 0x601, 0x166, 0, 9, 0x167, 0x602};
        Bytes data(3);
        EXPECT_EQ(device.execute({two, 10}, data), OSPRY_OK);
        EXPECT_EQ(data, pack('\5', '\11', '\12'));
        EXPECT_EQ(device.execute({two, 9}, data), OSPRY_ERR_BAD_ARGUMENT) << "no stop";
        EXPECT_EQ(device.execute({std::span(two).subspan(1), 4}, data), OSPRY_ERR_BAD_ARGUMENT)
            << "no start";
        EXPECT_EQ(device.execute({two, 10}, std::span(data).first(2)), OSPRY_ERR_BAD_ARGUMENT);
    }));
    // The write and the read on bus 1 and the one good list make three. The lists that were
    // refused don't count, nor does the traffic of bus 0.
    EXPECT_EQ(io_report("i2c", "I2C traffic")->values[I2CController::success].value, 3u);
}

TEST_F(HubI2c, FailuresAreCountedAndRetriedOnce) {
    EXPECT_TRUE(inside([&] {
        Bytes data(1);
        block.connect(chip_address, nullptr);
        EXPECT_EQ(device.readRegister(1, data), OSPRY_ERR_NO_DEVICE);
        // One call counts twice here, for the first try and for its repetition.
        EXPECT_EQ(controller.count(I2CController::eNoDev), 2u);
        block.connect(chip_address, &target);
        block.is_jammed = true;
        EXPECT_EQ(device.writeRegister(1, data), OSPRY_ERR_BUS_JAMMED);
        block.is_jammed = false;
        // The transfer itself still works and only its interrupt is missing. The read ends well
        // all the same, but leaves a timeout in the count.
        block.loses_interrupts = true;
        EXPECT_EQ(device.readRegister(6, data), OSPRY_OK);
        EXPECT_EQ(data, counting(6, 1));
        EXPECT_EQ(controller.count(I2CController::eTimeout), 1u);
        // This counts calls and not tries: the read without a chip is one error, the jammed call
        // was a write, and the last read succeeded.
        EXPECT_EQ(device.getStatistics().reads.errors, 1u);

        std::uint32_t slot = 0;
        // Sixteen slots can be held at once, and the seventeenth request gets an error.
        for (int i = 0; i <= 16; ++i)
            EXPECT_EQ(controller.reserveSlot(255, &slot),
                      i < 16 ? OSPRY_OK : OSPRY_ERR_NO_CHANNELS);
        controller.freeSlot(slot);
    }));
    block.connect(chip_address, nullptr);
    // From here on a failure stops the firmware, so this comes last and only its last words are
    // examined.
    device.setFlags(I2CDevice::errors_are_fatal);
    inside([&] { device.writeRegister(0, {}); });
    EXPECT_THAT(last_words(), testing::EndsWith("I2C slave error"));
}

} // namespace
