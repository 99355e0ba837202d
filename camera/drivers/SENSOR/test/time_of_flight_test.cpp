/*
 * Runs the depth sensor driver against a chip model on a simulated bus, and checks the driver's
 * pure arithmetic without either. Tests on the fixture call attach first, which builds the model,
 * connects it and has the driver found on it. They then pass records to the driver and judge the
 * outcome by the model's memory, its triggers and the number of bus transfers, because a return
 * value alone can't show whether a write was skipped. Later steps often build on what the driver
 * remembers from earlier ones, so the order inside a test matters.
 */
#include "camera/common/SysUtil.h"
#include "camera/drivers/SENSOR/IMX590/arithmetic.h"
#include "camera/drivers/SENSOR/test/rig.h"
#include "chip/devices/sensor/depth_sensor.h"

#include <cstdio>

namespace camera::test {

struct TimeOfFlight : SensorRig {
    // The default parameters of set. Tests that need others copy these and alter a field, or
    // define their own.
    static constexpr sCIspTofBankCommandParams checked = {
        .bank = 1, .context = 4, .checksumCheck = 1, .reserved = 0, .checksum = 0};

    /// Spots that lie as the projector sends them.
    static sCIspTofBankConfig bank_config() {
        sCIspTofBankConfig config = {};
        for (unsigned i = 0; i < config.spots.spots; ++i) {
            // The column works out as 7 * (i % 12) and the row moves on after twelve spots: spot 2
            // is at (14, 1), spot 11 at (77, 1) and spot 12 at (0, 10). The refusal test moves
            // single spots off these places.
            config.spots.spx[i] = static_cast<std::uint8_t>(14 * (i % 12 / 2) + 7 * (i % 2));
            config.spots.spy[i] = static_cast<std::uint8_t>(1 + 9 * (i / 12));
        }
        // The period is stored high byte first: 60,000 is 0xEA60, so byte 2 is 0xEA and byte 3 is
        // 0x60.
        config.vbdPeriod[2] = 60'000 >> 8;
        config.vbdPeriod[3] = 60'000 & 0xFF;
        return config;
    }
    static sCIspTofGlobalConfig global_config(std::uint8_t frequency) {
        sCIspTofGlobalConfig config = {};
        config.modulation.entries[0][1] = frequency;
        return config;
    }
    void attach(std::uint8_t revision = 2) {
        // The old driver has to go before emplace destroys the chip model that it talks to; some
        // tests attach more than once.
        sensor = nullptr;
        depth.emplace(board.clock(), revision);
        depth->set(true);
        board.bus(bus_number).connect(chip::DepthSensor::bus_address, &*depth);
        sensor.reset(search(sensorArrayQ8xQuiven));
        PELLUM_CHECK(ASSERT, sensor != nullptr);
        sensor->ModuleInfoGet();
    }
    std::uint32_t depth_reg(std::uint16_t address) { return depth->number(address, 4); }
    // The parameters come by value, so the driver gets a pointer to a private copy and the shared
    // constant stays as it is. The fixture's changed flag holds the answer of the latest call.
    int set(const sCIspTofBankConfig& config, sCIspTofBankCommandParams params = checked) {
        return sensor->TofBankConfigSet(&params, &changed, &config);
    }

    std::optional<chip::DepthSensor> depth;
    bool changed = false;
};

TEST(TimeOfFlightArithmetic, ChecksumsAgreeWithAnotherImplementation) {
    std::vector<std::uint8_t> bytes(sizeof(sCIspTofBankConfig));
    std::ranges::generate(bytes, std::mt19937(1));
    std::string command = "/usr/bin/python3 -c \"import crcmod; crc = crcmod.mkCrcFun(0x1002D, 0, "
                          "True); print(crc(b'123456789'), crc(bytes.fromhex('";
    for (const std::uint8_t byte : bytes) {
        // Two hex digits and the terminating null.
        char digits[3];
        std::snprintf(digits, sizeof(digits), "%02x", byte);
        command += digits;
    }
    // The tail closes the hex string, then fromhex, crc and print, and finally the shell's
    // quotation mark.
    std::FILE* const judge = popen((command + "')))\"").c_str(), "r");
    int known = 0, random = 0;
    // If Python or crcmod can't run, there is nothing to read and the test fails here instead of
    // comparing zeros.
    EXPECT_EQ(std::fscanf(judge, "%d %d", &known, &random), 2);
    pclose(judge);
    // A fixed value for the usual check string proves that the other implementation is set up as
    // intended before its answer for the random bytes counts.
    EXPECT_EQ(known, 0x4287);
    EXPECT_EQ(tof::checksum(bytes), random);
    EXPECT_EQ(tof::checksum(std::span(reinterpret_cast<const std::uint8_t*>("123456789"), 9)),
              known);
}

TEST(TimeOfFlightArithmetic, TheMonitorMeasuresWithinItsPeriod) {
    // Turns a missing result into four zeros, so that refused and accepted timings can be compared
    // in the same way.
    const auto at = [](std::uint32_t period, std::uint8_t frequency) {
        const auto it = tof::monitor_timing(period, frequency);
        return it ? std::array{it->settle, it->idle, it->end, it->recharge}
                  : std::array<std::uint32_t, 4>{};
    };
    using testing::ElementsAre;
    // In these rows settle is 1,392,000 / frequency, idle is what remains of the period after
    // settle, 144,000 / frequency and 1 more, and end is the period less 1. For 60,000 and 60 that
    // gives 23,200, then 60,000 - 23,200 - 2400 - 1 = 34,399, and 59,999.
    EXPECT_THAT(at(60'000, 60), ElementsAre(23'200, 34'399, 59'999, 7222));
    EXPECT_THAT(at(60'000, 48), ElementsAre(29'000, 27'999, 59'999, 0));
    EXPECT_THAT(at(80'000, 48), ElementsAre(29'000, 47'999, 79'999, 15'000));
    // Just too short: 29,000 to settle and 3001 more make 32,001.
    EXPECT_THAT(at(32'000, 48), ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(at(60'000, 0), ElementsAre(0, 0, 0, 0));
    EXPECT_EQ(tof::celsius(24), -5);
    EXPECT_EQ(tof::celsius(255), 90);
}

TEST_F(TimeOfFlight, ABankIsWrittenOnceAndThenByItsChanges) {
    with_bus([&] {
        attach();
        sCIspTofBankConfig config = bank_config();
        config.registers[200] = 7;
        ASSERT_EQ(set(config), 0);
        EXPECT_TRUE(changed);
        EXPECT_EQ(std::memcmp(depth->bank(1).data(), &config, sizeof(config)), 0);

        const auto transfers_of = [&](const sCIspTofBankConfig& it) {
            const std::size_t before = board.bus(bus_number).transfers();
            EXPECT_EQ(set(it), 0);
            return board.bus(bus_number).transfers() - before;
        };
        // Sending the same record again gives the cost of a call that has nothing to write, the
        // baseline for the counts below.
        const std::size_t unchanged = transfers_of(config);
        EXPECT_FALSE(changed);
        EXPECT_LE(unchanged, 6u); // select, commit, and the sensor's answers
        config.registers[200] = 8;
        EXPECT_EQ(transfers_of(config), unchanged + 1);
        EXPECT_EQ(std::memcmp(depth->bank(1).data(), &config, sizeof(config)), 0);

        // The sensor disagrees: then nobody knows what it has, and all of it goes there again.
        config.registers[200] = 9;
        depth->fall_silent(2);
        EXPECT_NE(set(config), 0);
        depth->speak_again();
        // Had the driver still trusted its memory of the bank, one changed byte would have cost a
        // single transfer more than the baseline.
        EXPECT_GT(transfers_of(config), unchanged + 10);
        EXPECT_EQ(std::memcmp(depth->bank(1).data(), &config, sizeof(config)), 0);
    });
}

TEST_F(TimeOfFlight, WhatTheSensorHasLostIsWrittenAgain) {
    with_bus([&] {
        attach();
        const sCIspTofBankConfig bank = bank_config();
        const sCIspTofGlobalConfig usual = global_config(60);
        // Looks into the chip after both calls, since a driver that wrongly believes its values
        // are still there would also return 0.
        const auto set_both = [&] {
            EXPECT_EQ(set(bank), 0);
            EXPECT_EQ(sensor->TofGlobalConfigSet(&usual, &changed, 0x20), 0);
            EXPECT_EQ(std::memcmp(depth->bank(1).data(), &bank, sizeof(bank)), 0);
            // The frequency is the second of four bytes, read with the highest first, hence the
            // shift by 16.
            EXPECT_EQ(depth_reg(0x0130), 60u << 16);
            // This value needs both records: the period of 60,000 from the bank and the frequency
            // of 60 from the global one.
            EXPECT_EQ(depth_reg(0x011C), 23'200u);
        };
        set_both();

        depth->set(false);
        // The driver can't notice the loss by itself; without this call it would compare with what
        // it wrote before and skip the bank.
        sensor->PowerLost();
        depth->set(true);
        set_both();

        for (const unsigned test : {8, 7}) {
            sensor->ConfigSet(test);
            sensor->ConfigSet(5);
            set_both();
        }

        // The host goes back to it when another one has come only in part.
        sCIspTofGlobalConfig other = global_config(70);
        // The index of the last entry in use, so this record has two, with 70 and 80.
        other.modulation.last = 1;
        other.modulation.entries[1][1] = 80;
        // Breaks off at two different depths. If the driver still took the usual record for the
        // one in the chip, it would skip it afterwards and leave parts of the other behind.
        for (const int written : {2, 5}) {
            depth->fall_silent(written);
            EXPECT_NE(sensor->TofGlobalConfigSet(&other, &changed, 0x20), 0);
            depth->speak_again();
            set_both();
        }
    });
}

TEST_F(TimeOfFlight, AShiftThatTheSensorHasMissedIsAnError) {
    with_bus([&] {
        attach();
        const sCIspTofBankConfig config = bank_config();
        ASSERT_EQ(set(config), 0);
        const sCIspTofBankCommandParams moved = {
            .bank = 1, .context = 1, .checksumCheck = 0, .reserved = 0, .checksum = 0};
        const auto shift = [&] {
            const sCIspTofBankXyShiftParams by = {3, 0};
            return sensor->TofBankXyShiftSet(&moved, &changed, &by, nullptr, 0x10000, 1);
        };
        EXPECT_EQ(shift(), 0);
        EXPECT_EQ(depth->bank(1)[2], 3);

        unsigned missed = 0;
        // Brings the chip back once five transfers have gone unanswered, so one write uses up its
        // attempts and the ones after it succeed. A driver that looked at the last result alone
        // would report success.
        board.bus(bus_number).listen([&](const auto& transfer) {
            constexpr unsigned attempts = 5;
            if (!transfer.acknowledged && ++missed == attempts) depth->speak_again();
        });
        depth->fall_silent(1);
        EXPECT_NE(shift(), 0) << "all behind it would go well";
        // The failed shift leaves the bank in doubt, so the plain record must restore all of it,
        // including the byte that the first shift set to 3.
        ASSERT_EQ(set(config), 0);
        EXPECT_EQ(std::memcmp(depth->bank(1).data(), &config, sizeof(config)), 0);

        (*depth)[0x01E4] = 1; // busy for good
        // Both calls must give up with an error; a wait without a bound would hang the test here.
        EXPECT_NE(shift(), 0);
        EXPECT_NE(set(config), 0);
    });
}

TEST_F(TimeOfFlight, WhatCannotBeIsRefusedBeforeAnythingIsWritten) {
    with_bus([&] {
        attach();
        // The temporary array lends the record an address that is valid for this call only.
        ASSERT_EQ(sensor->TofGlobalConfigSet(std::array{global_config(60)}.data(), &changed, 0x20),
                  0);
        ASSERT_EQ(set(bank_config()), 0);
        EXPECT_EQ(depth_reg(0x011C), 23'200u);
        EXPECT_EQ(depth_reg(0x4408), 7222u);

        const std::size_t before = board.bus(bus_number).transfers();
        // Starts from a good record each time and spoils one thing, so a refusal can have no other
        // cause.
        const auto refuses = [&](auto change) {
            sCIspTofBankConfig config = bank_config();
            sCIspTofBankCommandParams params = checked;
            change(config, params);
            EXPECT_EQ(set(config, params), 1);
        };
        refuses([](auto&, auto& params) { params.bank = 4; });
        refuses([](auto& config, auto&) { config.spots.spx[2] = 13; });
        refuses([](auto& config, auto&) { config.spots.spy[12] = 9; });
        refuses([](auto& config, auto&) { config.spots.refSpx[1] = 140; });
        // Makes the period 0x4060, or 16,480, which is less than the 23,200 that the monitor needs
        // to settle at 60.
        refuses([](auto& config, auto&) { config.vbdPeriod[2] = 0x40; });
        sCIspTofGlobalConfig global = global_config(30);
        global.modulation.last = 16;
        EXPECT_EQ(sensor->TofGlobalConfigSet(&global, &changed, 0x20), 1);
        // Back to a valid index, so that the frequency alone is to blame next: at 20 settling
        // would take 1,392,000 / 20 = 69,600, more than 60,000.
        global.modulation.last = 0;
        global.modulation.entries[0][1] = 20; // its monitor needs longer than the banks' period
        EXPECT_EQ(sensor->TofGlobalConfigSet(&global, &changed, 0x20), 1);
        // An equal count shows that the checks come before any traffic, reads included.
        EXPECT_EQ(board.bus(bus_number).transfers(), before);
    });
}

TEST_F(TimeOfFlight, EachFrameFollowsItsTimeStamp) {
    constexpr double ticks_in_ms = chip::ticks_a_second / 1000;
    with_bus([&] {
        attach();
        EXPECT_EQ(sensor->InterfaceType(), 1u);
        sensor->SpecialFn(0, 0, 0, 0); // frames by register
        sensor->FSyncDelaySet(10'000'000);
        sensor->ConfigSet(5);
        sensor->FullLinkTraining();
        sensor->StreamingStart();
        EXPECT_TRUE(depth->triggers().empty());
        for (std::size_t frame = 0; frame < 10; ++frame) {
            const std::uint64_t begun = board.clock().now();
            sensor->TriggerManualSync(IspTimeCodeGet());
            // Longer than the delay of 10 ms, so each frame has gone out before the next is asked
            // for and the count rises by exactly one.
            pellum::port::sleep(16);
            ASSERT_EQ(depth->triggers().size(), frame + 1);
            const double ms = static_cast<double>(depth->triggers().back() - begun) / ticks_in_ms;
            EXPECT_GE(ms, 9.99);
            EXPECT_LE(ms, 10.5);
        }
        // One that is already late goes out at once.
        const std::uint64_t begun = board.clock().now();
        // With the delay of 10 ms added, a stamp 20 ms old was due 10 ms ago.
        sensor->TriggerManualSync(IspTimeCodeGet() - 20 * ISP_TIME_CODES_PER_MS);
        pellum::port::sleep(2);
        ASSERT_EQ(depth->triggers().size(), 11u);
        EXPECT_LE(static_cast<double>(depth->triggers().back() - begun) / ticks_in_ms, 0.5);
        sensor->StreamingStop();
    });
}

TEST_F(TimeOfFlight, AFrameThatIsDueAfterTheLastOneIsDropped) {
    with_bus([&] {
        attach();
        sensor->FSyncDelaySet(10'000'000);
        // Covers two ways to end frames by register, on the same chip and driver, so the second
        // round also shows that streaming can start again.
        for (const bool stops : {true, false}) {
            sensor->SpecialFn(0, 0, 0, 0); // frames by register
            sensor->ConfigSet(5);
            sensor->FullLinkTraining();
            sensor->StreamingStart();
            // The first has taken the timer, so the sensor's task itself waits for the second.
            sensor->TriggerManualSync(IspTimeCodeGet());
            sensor->TriggerManualSync(IspTimeCodeGet());
            // Half of the delay, so both frames are still pending when they are called off.
            pellum::port::sleep(5);
            if (stops)
                sensor->StreamingStop();
            else
                sensor->SpecialFn(0, 1, 0, 0); // frames from outside
            pellum::port::sleep(10);
            // By now 15 ms have passed and both frames would have been due at about 10.
            EXPECT_EQ((*depth)[0x01F8], 0);
        }
    });
}

TEST_F(TimeOfFlight, RandomRecordsAndSilentChipsDoNoHarm) {
    machine.limit_time(std::chrono::hours(10));
    with_bus([&] {
        // The fixed seed makes a failing round repeatable.
        std::mt19937 random(1);
        const auto make_up = [&](auto& record) {
            for (auto& byte : std::span(reinterpret_cast<std::uint8_t*>(&record), sizeof(record)))
                byte = static_cast<std::uint8_t>(random());
        };
        for (unsigned round = 0; round < sensor_test_rounds(8); ++round) {
            attach(static_cast<std::uint8_t>(random() % 5));
            // Odd rounds lose the chip at a random point and it stays silent until the next
            // attach; even rounds keep it answering.
            if (round % 2 != 0) depth->fall_silent(random() % 40);
            sCIspTofBankCommandParams params;
            sCIspTofBankConfig config = bank_config();
            sCIspTofBankConfigES1 first;
            sCIspTofBankXyShiftParams shift;
            sCIspTofGlobalConfig global;
            sCIspTofGlobalConfigES1 global_first;
            sTofCalData calibration;
            std::vector<std::uint8_t> memory(15'359);
            std::ranges::generate(memory, [&] { return random(); });
            make_up(params), make_up(first), make_up(shift), make_up(global), make_up(global_first);
            // No result is checked from here on: the test asks that the calls come back, whatever
            // they return. This first one gets the bank number unmasked.
            sensor->TofBankConfigSet(&params, &changed, &first);
            // Brings the bank into 0 to 3, so the calls below aren't turned away for that reason.
            params.bank &= 3;
            sensor->TofBankConfigSet(&params, &changed, &config);
            const unsigned char references[] = {10, 139};
            sensor->TofBankXyShiftSet(&params, &changed, &shift, references, 0x10000, 3);
            sensor->TofGlobalConfigSet(&global, &changed, 0xFFFF);
            sensor->TofGlobalConfigSet(&global_first, &changed, 0xFFFFFFFF);
            sensor->TofSetExternalNVM(memory.data());
            sensor->TofCalDataGet(&calibration);
            for (unsigned number = 0; number < 12; number += 1 + random() % 4)
                sensor->ConfigSet(number);
            sensor->StreamingStart();
            sensor->ModuleInfoGet(); // its own, shorter memory takes over
            sensor->TofCalDataGet(&calibration);
            sensor->StreamingStart();
            sensor->ValidateConfig();
            sensor->TofI2CCutoffDetectionVerify();
            log.clear();
        }
        // Destroys the driver while the bus and the chip model still exist.
        sensor = nullptr;
    });
}

} // namespace camera::test
