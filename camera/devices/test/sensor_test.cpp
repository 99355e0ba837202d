// A sensor's base: on the model of its bus, with its module's memory, and simulated.

#include "camera/devices/test/devices.h"
#include "camera/drivers/NVSTORAGE/CNVStorageColorCal.h"
#include "camera/drivers/NVSTORAGE/CNVStorageLscCal.h"
#include "camera/drivers/NVSTORAGE/CNVStorageSerialNumber.h"
#include "camera/test/rig.h"
#include "pellum/memory/stored_data.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CTaskPool.h"

#include <gmock/gmock.h>
#include <numeric>

namespace {

using namespace camera::test;
namespace port = pellum::port;
using testing::ElementsAre;
using testing::HasSubstr;
using Bytes = std::vector<std::uint8_t>;
using Table = std::vector<unsigned short>;

// Puts a model of the sensor's registers on bus 1 and records the bytes written by each transfer,
// so a test can check both what arrived and how it was divided up.
struct SensorOnABus : Rig {
    void with_sensor(const std::function<void(Sensor&, CSMBusController&)>& body) {
        board.bus(1).connect(Sensor::address, &registers);
        board.bus(1).listen([this](const auto& transfer) { seen.push_back(transfer.written); });
        run([&] {
            // The bus outlives the sensor that points to it, being declared first.
            CSMBusController bus("Smb", nullptr, reinterpret_cast<void*>(0x22BAB1000), 1, 20);
            Sensor sensor(&bus);
            body(sensor, bus);
        });
    }
    chip::SmbusRegisters registers;
    std::vector<Bytes> seen;
};

/// Each gets the value 0x1200 plus its place.
Table consecutive(unsigned first, unsigned count) {
    Table table;
    // The table is flat: address, value, address, value. Addresses wrap at 16 bits, so 0xFFFF is
    // followed by 0. The 0x12 in the upper half of each value must not show up on the bus, where
    // just the low byte goes.
    for (unsigned i = 0; i < count; ++i)
        table.insert(table.end(), {std::uint16_t(first + i), std::uint16_t(0x1200 + i)});
    return table;
}

// Builds the bytes expected on the bus: the register address, high byte first, then count data
// bytes that rise from first. transfer(0x303B, 59, 1) is 0x30, 0x3B, 59.
Bytes transfer(unsigned address, std::uint8_t first, std::size_t count) {
    // This fills the whole vector with the high byte; the next two lines overwrite all but the
    // first element.
    Bytes bytes(2 + count, std::uint8_t(address >> 8));
    bytes[1] = std::uint8_t(address);
    std::iota(bytes.begin() + 2, bytes.end(), first);
    return bytes;
}

TEST_F(SensorOnABus, ConsecutiveRegistersGoInOneTransferAtOnceOrQueued) {
    // One transfer carries at most 59 values, so 60 registers need two. Crossing from 0x30FF to
    // 0x3100 does not split a transfer, but the wrap from 0xFFFF to 0 does, and so does a gap or a
    // repeated address. Both writes to 0x3010 are kept, in their order.
    const std::pair<Table, std::vector<Bytes>> cases[] = {
        {consecutive(0x3000, 60), {transfer(0x3000, 0, 59), transfer(0x303B, 59, 1)}},
        {consecutive(0x30F0, 59), {transfer(0x30F0, 0, 59)}},
        {consecutive(0xFFFF, 2), {{0xFF, 0xFF, 0}, {0, 0, 1}}},
        {{0x3000, 1, 0x3001, 2, 0x3002, 3, 0x3010, 4, 0x3010, 5},
         {{0x30, 0x00, 1, 2, 3}, {0x30, 0x10, 4}, {0x30, 0x10, 5}}},
    };
    with_sensor([&](Sensor& sensor, CSMBusController& bus) {
        // An empty configuration succeeds without a table.
        EXPECT_EQ(sensor.sendSensorConfig(0, nullptr), 0);
        // The case is copied, so table.data() points to memory that is not const.
        for (auto [table, transfers] : cases) {
            // The count is in registers, half the number of table elements.
            EXPECT_EQ(sensor.sendSensorConfig(table.size() / 2, table.data()), 0);
            EXPECT_EQ(std::exchange(seen, {}), transfers);
            EXPECT_EQ(sensor.sendSensorConfigQueued(table.size() / 2, table.data()), 0);
            // The queued transfers have to be waited for before what was seen is compared.
            bus.Wait(10, 0);
            EXPECT_EQ(std::exchange(seen, {}), transfers);
        }
        // 0x303B is the last of the 60 registers from 0x3000, and 59 is the low byte of its
        // 0x123B.
        EXPECT_EQ(registers[0x303B], 59);
    });
}

TEST_F(SensorOnABus, FailuresComeBackAndTheRestIsStillTried) {
    with_sensor([&](Sensor& sensor, CSMBusController& bus) {
        // The addresses are not consecutive, so each register has a transfer of its own, which can
        // fail by itself.
        Table table = {0x10, 1, 0x20, 2};
        board.bus(1).connect(Sensor::address, nullptr);
        board.bus(1).listen([&](const auto&) {
            // Every attempt adds an empty entry, used for counting alone. The sensor is put back
            // once the write to 0x10 is lost, so the one to 0x20 can succeed.
            if (seen.emplace_back(); seen.size() == 5) // the first has had all its tries
                board.bus(1).connect(Sensor::address, &registers);
        });
        // The later success must not hide the earlier failure, nor may the failure stop the later
        // write.
        EXPECT_EQ(sensor.sendSensorConfig(2, table.data()), SMB_FAILED);
        EXPECT_EQ(registers[0x20], 2);

        // With a margin this small the queued write is turned down, and the caller has to be told
        // so.
        bus.RegisterVBlankMargin([](void*, auto) { return 1u; }, nullptr);
        EXPECT_EQ(sensor.sendSensorConfigQueued(2, table.data()), SMB_NO_TIME);
    });
}

TEST_F(SensorOnABus, TheLogHasWhatWasSentAndNoMore) {
    with_sensor([](Sensor& sensor, CSMBusController& bus) {
        Table table = {0x3001, 0x11, 0x3002, 0x22, 0x3003, 0x33, 0x4005, 0x7744};
        sensor.sendSensorConfig(4, table.data());
        sensor.sendSensorConfigQueued(4, table.data());
        bus.Wait(10, 0);
        // Three consecutive registers and a single one make two transfers, sent once directly and
        // once through the queue.
        EXPECT_EQ(sensor.evtCount_, 4u);
        for (unsigned i = 0; i < 4; ++i) {
            const auto& event = sensor.evtLog_[i];
            EXPECT_EQ(event.type, Sensor::EVT_REGISTER_WRITE);
            // Events hold the bytes in bus order, read with the low byte first: 0x30, 0x01 becomes
            // 0x0130. Two data bytes have room, so 0x11, 0x22 becomes 0x2211 and 0x33 is left out.
            // The second transfer has a single data byte, and the other place must be 0, not 0x77
            // from the table.
            EXPECT_EQ(event.narrow.first, i % 2 == 0 ? 0x0130u : 0x0540u);
            EXPECT_EQ(event.narrow.second, i % 2 == 0 ? 0x2211u : 0x0044u);
        }
        // The log is a ring of 256 entries: events 4 to 255 fill it, and number 256 lands in entry
        // 0 while entry 1 keeps its old content. The value 1 << 40 shows that a wide event holds
        // more than 32 bits.
        for (unsigned i = 4; i <= 256; ++i)
            sensor.EventLog(Sensor::evtType{3}, 1ull << 40, i);
        EXPECT_EQ(sensor.evtLog_[0].wide.first, 1ull << 40);
        EXPECT_EQ(sensor.evtLog_[0].wide.second, 256u);
        EXPECT_EQ(sensor.evtLog_[1].type, Sensor::EVT_REGISTER_WRITE);
    });
}

TEST_F(SensorOnABus, TheHostsOverridesGoOverTheBusInUse) {
    with_sensor([&](Sensor& sensor, CSMBusController&) {
        // Both arrays are temporaries that are gone after this statement, while the settings are
        // programmed later, so the sensor has to keep its own copy.
        sensor.CustomSettingsSet(2, Table{0x0102, 0x0103}.data(), Bytes{7, 9}.data());
        NoBus other;
        sensor.IOControllerSet(&other);
        // This goes to the other bus, so nothing of it may appear in seen.
        sensor.CustomSettingsProgram(true);
        sensor.IOControllerRestore();
        sensor.CustomSettingsProgram(true);
    });
    // Overrides are written one by one, even though 0x0102 and 0x0103 are consecutive.
    EXPECT_THAT(seen, ElementsAre(Bytes{1, 2, 7}, Bytes{1, 3, 9}));
    EXPECT_THAT(log, HasSubstr("Sensor: sensor setting overwritten! address=0x103, value=0x9.\n"));
}

using Sensors = Rig;

/// It may do so while the sensor is being set up.
TEST_F(Sensors, WhatTheHostHasWrittenByItselfCountsUntilThePowerIsLost) {
    run([] {
        Sensor sensor;
        // A write to a neighbouring address is not this sensor's business and must not be counted.
        EXPECT_FALSE(sensor.HostWrites(Sensor::address + 1) || sensor.HasCustomSettings());
        EXPECT_TRUE(sensor.HostWrites(Sensor::address));
        // Programming the settings does not forget what the host has written; the loss of power
        // does.
        sensor.CustomSettingsProgram(true);
        EXPECT_TRUE(sensor.HasCustomSettings());
        sensor.PowerLost();
        EXPECT_FALSE(sensor.HasCustomSettings());
    });
}

TEST_F(Sensors, ASearchFindsTheFirstValueOrTheDefault) {
    run([] {
        Sensor sensor;
        const Table table = {0x20, 0x101, 0x10, 2, 0x20, 3};
        // Each entry holds an address, a place in the output and a default.
        const sRegSearchEntry wanted[] = {{0x20, 0, 7}, {0x30, 1, 8}, {0x10, 2, 9}};
        Bytes out(3, 0xEE);
        sensor.RegisterListSearch(wanted, 3, table.data(), 3, out.data(), false);
        // The first 0x20 counts, not the later one with 3, and 0x101 is cut to its low byte 1.
        // Address 0x30 is missing, and without defaults its place keeps the 0xEE.
        EXPECT_THAT(out, ElementsAre(1, 0xEE, 2));
        // Just one pair is searched now, so 0x10 is out of reach and takes its default like 0x30.
        sensor.RegisterListSearch(wanted, 3, table.data(), 1, out.data(), true);
        EXPECT_THAT(out, ElementsAre(1, 8, 9));
    });
}

/// As real drivers do, it loads nothing that is there already.
struct SensorWithMemory : Sensor {
    SensorWithMemory() {
        nvmDataSize_ = 8;
        nvmData_ = new std::uint8_t[nvmDataSize_]();
    }
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int length) override {
        // The base keeps the flag, so a reload works only if the base clears it before it calls
        // this.
        if (nvmLoadedWhole_ || !answers) return answers;
        ++loads;
        // Each byte tells which load it came from: byte 5 of the third load is 10 * 3 + 5 = 35.
        std::iota(nvmData_ + offset, nvmData_ + offset + length, 10 * loads + offset);
        return true;
    }
    unsigned loads = 0;
    bool answers = true;
};

TEST_F(Sensors, OnlyAReadOfTheWholeMemoryFillsTheCache) {
    run([] {
        SensorWithMemory sensor;
        // Cuts the buffer to the length returned, so the result also shows how many bytes were
        // given.
        const auto read = [&](unsigned offset, unsigned length, bool reload = false) {
            Bytes bytes(length);
            bytes.resize(sensor.NVMDataGet(offset, bytes.data(), length, reload));
            return bytes;
        };
        // A read that starts at the end gives nothing and does not touch the sensor: the next one
        // still gets bytes of load 1.
        EXPECT_THAT(read(8, 1), ElementsAre());
        // Two bytes remain from offset 6, so the length of 8 is cut to 2.
        EXPECT_THAT(read(6, 8), ElementsAre(16, 17)); // as long as the whole, but not the whole
        EXPECT_THAT(read(0, 2), ElementsAre(20, 21));
        // A null buffer is allowed and just fills the cache. This is load 3, and the next read is
        // answered from it.
        EXPECT_EQ(sensor.NVMDataGet(0, nullptr, 8, false), 8u);
        EXPECT_THAT(read(5, 2), ElementsAre(35, 36));
        EXPECT_THAT(read(5, 2, true), ElementsAre(45, 46));
        // Reloading a part ended the validity of the whole, so this byte comes from a fifth load.
        EXPECT_THAT(read(0, 1), ElementsAre(50));
        // A sensor without a memory gives 0 bytes.
        EXPECT_EQ(Sensor().NVMDataGet(0, nullptr, 1, false), 0u);
    });
}

TEST_F(Sensors, AMemoryThatDoesNotAnswerGivesAtMostWhatItOnceGave) {
    run([] {
        SensorWithMemory sensor;
        sensor.answers = false;
        EXPECT_EQ(sensor.NVMDataGet(0, nullptr, 8, false), 0u);
        sensor.answers = true;
        EXPECT_EQ(sensor.NVMDataGet(0, nullptr, 8, false), 8u);
        sensor.answers = false;
        // The failed reload reports 0 but must leave the old content usable: the byte read below
        // is 10 * 1 + 1 = 11, from the one load that worked.
        EXPECT_EQ(sensor.NVMDataGet(0, nullptr, 8, true), 0u);
        unsigned char byte = 0;
        EXPECT_EQ(sensor.NVMDataGet(1, &byte, 1, false), 1u);
        EXPECT_EQ(byte, 11);
    });
}

TEST_F(Sensors, WithoutAConfigurationAllTimesAreZero) {
    run([] {
        // The line length, the frame length and the clock are not set, so each quotient has a zero
        // to guard against.
        Sensor sensor;
        EXPECT_THAT(report_of(sensor),
                    HasSubstr("  ReadOutTime (us): 0.000000, VBlank (us) 0.000000 \n"
                              "  Frame rate 0.000000, Sensor Temperature -1\n"));
        EXPECT_EQ(sensor.MinFrameTimeGet(), 0.0f);
        EXPECT_EQ(sensor.GetMinVSizeForBracketing(), 0u);
        EXPECT_EQ(sensor.SensorShutterValueQuery(5000), 0u);
        EXPECT_EQ(sensor.UpdateHdrRatio(512), 0);
        // 256 is the ratio of a sensor without HDR; the 512 asked for is ignored without an error.
        EXPECT_EQ(sensor.HdrRatioGet(), 256);
        // Started at 1, so that a method that leaves them alone is noticed.
        unsigned short x = 1, y = 1;
        sensor.ReadOutOffsetGet(&x, &y, Sensor::theCurrentConfig);
        EXPECT_EQ(x + y, 0);
    });
}

TEST_F(Sensors, TimesFollowTheConfiguration) {
    run([] {
        Sensor sensor;
        sensor.ConfigSet(0);
        // With 10 µs a line, the frame takes 3200 * 10 = 32000 µs and its 3024 rows 30240 µs,
        // which leaves 1760 µs blank.
        EXPECT_THAT(report_of(sensor),
                    HasSubstr("  Main Clock: 400000000\n"
                              "  TotalH: 4000, microsecondPerHLine (us) 10.000000\n"
                              "  TotalV: 3200, OneFrameTime (us) 32000.000000\n"
                              "  ReadOutTime (us): 30240.000000, VBlank (us) 1760.000000 \n"
                              "  Frame rate 31.250000,"));
        // The argument picks the mode, here not the one in use; 2000 clocks is its line length.
        EXPECT_EQ(sensor.MinEITGet(1), 2000u);
        // Mode 0 holds a rate of 30 * 256, so 1'000'000 / 30 = 33'333 µs. Mode 1 holds 0 there,
        // which must give 0 and not a division by zero.
        EXPECT_EQ(sensor.MaxIntegrationTimeGet(0), 33'333u);
        EXPECT_EQ(sensor.MaxIntegrationTimeGet(1), 0u);
        // Shutter values come in whole lines of 4000 clocks.
        EXPECT_EQ(sensor.SensorShutterValueQuery(3999), 4000u);
        EXPECT_EQ(sensor.SensorShutterValueQuery(8001), 8000u);
        sensor.ExposureTimeUpdate(30'000); // the product needs more than 32 bits
        // 30'000 µs at 400 clocks per µs.
        EXPECT_EQ(sensor.trace, "exposure=12000000 ");
    });
}

TEST_F(Sensors, AnUpdateEndsAtItsFirstFailure) {
    run([] {
        Sensor sensor;
        EXPECT_EQ(sensor.AESettingsUpdate(1, 2, 3), 0);
        // The exposure of 0 is refused, so the digital gain of 6 is never asked for. The analog
        // gain of 4 has been set by then and is not taken back.
        EXPECT_EQ(sensor.AESettingsUpdate(4, 0, 6), 1);
        EXPECT_EQ(sensor.trace, "analog=1 exposure=2 digital=3 analog=4 exposure=0 ");
    });
}

TEST_F(Sensors, TheHdrRatioIsLimitedByThePixelsBits) {
    run([] {
        Sensor sensor;
        const struct {
            unsigned config;
            unsigned short asked, requested, reported;
        } cases[] = {{0, 600, 256, 256}, {1, 600, 600, 500}, {1, 1025, 1024, 500}};
        // The ratio applied is kept apart from the one requested: mode 1 reports the 500 set here
        // whatever is asked, and mode 0, which is not HDR, reports 256.
        sensor.HdrRatioAppliedSet(500);
        for (const auto& [config, asked, requested, reported] : cases) {
            sensor.ConfigSet(config);
            sensor.UpdateHdrRatio(asked);
            EXPECT_EQ(sensor.hdrRatioRequested_, requested);
            EXPECT_EQ(sensor.HdrRatioGet(), reported);
        }
        sSensorHDRInfo info;
        EXPECT_EQ(sensor.HDRConfigGet(1, 0, &info), 12u);
        // The pixel format of mode 1 has 12 bits, and 4095 is the largest value they hold.
        EXPECT_THAT(info, testing::FieldsAre(0, 256, 64, 4095, 4095));
    });
}

TEST_F(Sensors, AFrequencyThatIsNotThereChangesNothing) {
    run([] {
        Sensor sensor;
        EXPECT_EQ(sensor.MipiFreqConfigSet(0), 0);
        // Cut to 16 bits this index would be 0, which exists, so it has to be checked at full
        // width.
        EXPECT_EQ(sensor.MipiFreqConfigSet(0x10000), 1);
        EXPECT_EQ(sensor.PixFreqConfigSet(0), 1);
        sensor.agileFreqArrayTot_ = 3;
        // With three entries the valid indices are 0 to 2. Setting 2 again must not turn the
        // previous index into 2, and the refused 3 must change neither.
        for (const unsigned index : {1, 2, 2, 3})
            EXPECT_EQ(sensor.CurrAgileFreqArraySet(index), index == 3);
        EXPECT_EQ(sensor.agileFreqArray_, 2);
        EXPECT_EQ(sensor.prevAgileFreqArray_, 1);
    });
}

TEST_F(Sensors, AGridSpansItsRange) {
    run([] {
        float xs[3], ys[1];
        // Both ends belong to the grid, so three points are (0.75 - 0.25) / 2 apart. A single
        // point would divide by 1 - 1 = 0 and has to be the start.
        Sensor().PerModuleComputeUniformLSCGridPos(3, 1, 0.25f, 0.75f, 0.5f, 1.0f, xs, ys);
        EXPECT_THAT(xs, ElementsAre(0.25f, 0.5f, 0.75f));
        EXPECT_THAT(ys, ElementsAre(0.5f));
    });
}

TEST(SensorCrc, GivesThePublishedCheckValues) {
    const auto* const digits = reinterpret_cast<const unsigned char*>("123456789");
    // The last argument is the polynomial with its x^8 term written and its final 1 left out:
    // 0x1D5 >> 1 = 0xEA here, and 0x107 >> 1 = 0x83 below.
    EXPECT_EQ(CImageSensor::ComputeCRC8(digits, 9, 0xEA), 0xBC); // CRC-8/DVB-S2
    EXPECT_EQ(CImageSensor::ComputeCRC8(digits, 9, 0x83), 0xF4); // CRC-8/SMBUS
    EXPECT_EQ(CImageSensor::ComputeCRC8(digits, 0, 0xEA), 0);
}

/// With its checksum, and no code for repairs.
Bytes section(Bytes bytes, std::size_t size) {
    // The padding is zeros. The size must be at least 2, to hold the checksum and the byte after
    // it.
    bytes.resize(size);
    // The low byte of the CRC-32 over everything before it; the last byte stays 0.
    bytes[size - 2] = std::uint8_t(CRC32(bytes.data(), size - 2));
    return bytes;
}

TEST_F(Sensors, LearnWhoTheyAreFromTheSoundSectionsOfAnEeprom) {
    run([] {
        Bytes identity = {2, 0x21, 0x49, 0x30, 0x50, 0, 0, 0, 0, 0, 0, 0x66, 0};
        unsigned __int128 number = 0;
        const std::string_view serial = "DN891A3001ZABCDE7";
        // The last character is the most significant digit. Seventeen digits in base 34 need 87
        // bits, hence the 128-bit number and the 11 bytes, lowest first, that follow the 13 above.
        for (auto digit = serial.rbegin(); digit != serial.rend(); ++digit)
            number = number * 34 + std::string_view(base34_digits).find(*digit);
        for (int i = 0; i < 11; ++i)
            identity.push_back(std::uint8_t(number >> 8 * i));
        // The section is a temporary that ends with this statement, so the constructor has to take
        // from it what is needed later.
        CNVStorageSerialNumber sn("Sn", nullptr, section(identity, 30).data(), 30, 1);
        Bytes ratios = section({1, 0x00, 0x04, 0x01, 0x02, 0, 0, 0x10, 0}, 18);
        CNVStorageColorCal color("Color", nullptr, ratios.data(), 18, 1);
        CNVStorageLscCal erased("Lsc", nullptr, Bytes(477, 0xFF).data(), 477, 1);

        Sensor sensor;
        sensor.NVStorageInit(&sn, &color, &erased, nullptr);
        const sCImageSensorModuleInfo& info = *sensor.moduleInfo_;
        EXPECT_EQ(info.SerialNumberString, serial);
        // The serial number's digits 1 and Z, with Z worth 33.
        EXPECT_EQ(info.ModuleId, 34u + 33);
        // The week is the 1A in the serial number, 34 + 10 = 44.
        EXPECT_EQ(std::tuple(info.BuildYear, info.BuildWeek, info.BuildDay),
                  std::tuple(2019, 44, 3));
        // The filter's 5 is the upper half of 0x50, just as the lens's 3 in the report is that of
        // 0x30.
        EXPECT_EQ(std::tuple(info.ModuleConfig0, info.IntegratorId, info.IRCFId, info.CameraBuild),
                  std::tuple(0x21, 0x49, 5, 0x66));
        EXPECT_EQ(info.NVMRevision, 2u);
        EXPECT_EQ(info.ColorCalMode, 1);
        // Ratios are stored with the low byte first and scaled by 8: 0x0400 becomes 0x2000, 0x0201
        // becomes 0x1008, and 0x10 becomes 0x80.
        EXPECT_THAT(info.ColorCal[1], testing::FieldsAre(0x2000, 0x1008, 0, 0x80));
        // A section that is 0xFF throughout gives no calibration.
        EXPECT_EQ(sensor.lscCal_, nullptr);
        EXPECT_THAT(report_of(sensor), testing::EndsWith("numTestPatterns 0\n  Lens Id: 3\n"));

        // The same ratios as before, but with the checksum bytes erased: now they must not be
        // used.
        ratios[16] = ratios[17] = 0xFF;
        CNVStorageColorCal unprotected("Color", nullptr, ratios.data(), 18, 1);
        Sensor other;
        // Sections may be absent, and the module's information must exist even so.
        other.NVStorageInit(nullptr, &unprotected, nullptr, nullptr);
        EXPECT_EQ(other.moduleInfo_->ColorCal[1].ARG, 0);
    });
}

TEST_F(Sensors, AFakeOneSignalsItsFramesAndLeavesNothingBehind) {
    run([] {
        CSemaphorePool& pool = *CSemaphorePool::Instance();
        const SEMA start = pool.ObjectAcquire(), end = pool.ObjectAcquire();
        const SEMA done = pool.ObjectAcquire();
        const auto taken = [&] {
            return std::pair(pool.Available(), CTaskPool::Instance()->Running());
        };
        // Taken after the three semaphores above, so it counts just what the sensor itself
        // acquires.
        const auto before = taken();
        {
            Sensor sensor(nullptr, true);
            sensor.AttachSema(start, end, done);
            sensor.StreamingStartSimulate();
            EXPECT_EQ(port::wait(start, 7), PELLUM_OK);
            // Each wait uses up one signal, so the order of these waits follows one frame: start,
            // end after half a second, done, and the next start.
            EXPECT_EQ(port::wait(end, 490), PELLUM_WAIT_TIMEOUT); // two frames a second
            EXPECT_EQ(port::wait(end, 10), PELLUM_OK);
            EXPECT_EQ(port::wait(done, 1), PELLUM_OK);
            EXPECT_EQ(port::wait(start, 5), PELLUM_OK);
            sensor.StreamingStopSimulate(); // within the frame
            // A wait of 0 succeeds only if the end was signalled before the stop returned: the
            // frame under way is closed, not left open.
            EXPECT_EQ(port::wait(end, 0), PELLUM_OK);
            // Longer than a frame, so a stream still running would have signalled here.
            EXPECT_EQ(port::wait(start, 600), PELLUM_WAIT_TIMEOUT);
            // The sensor is destroyed while it streams, so its destructor has to stop the task and
            // give back what it took.
            sensor.StreamingStartSimulate();
        }
        EXPECT_EQ(port::wait(start, 20), PELLUM_WAIT_TIMEOUT);
        EXPECT_EQ(taken(), before);
    });
}

} // namespace
