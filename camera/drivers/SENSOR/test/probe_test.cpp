/*
 * Checks which sensor driver a probe list yields for a chip, and what else decides it: marks in
 * the module's memory, the board's platform number, data handed over by the host, or an empty bus.
 * A typical case fits a model to the bus, walks a list until one entry returns a driver, and gives
 * that driver to `sensor`, which owns it. A platform number has to be chosen before with_bus()
 * powers the board. The drivers live only inside with_bus(), which empties `sensor` while the bus
 * still has power.
 */
#include "camera/devices/CSensorTuningParam.h"
#include "camera/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camera/drivers/SENSOR/family/probe.h"
#include "camera/drivers/SENSOR/test/rig.h"

namespace camera::test {

using SensorProbe = SensorRig;

TEST_F(SensorProbe, EachChipIsTakenByItsDriver) {
    // Byte 52 carries the revision above its two lowest bits, so marked(3) stores 12 and marked(4)
    // stores 16. With either of them sensorArray gives an IMX353 to the 0x356 driver, while
    // marked(2), stored as 8, leaves it to 0x353.
    const auto marked = [](int revision) { return NvmImage{1}.put(52, revision << 2); };
    const struct {
        const sSensorProbe* list;
        const chip::SensorChip& chip;
        chip::SensorModule module;
        // What IDGet() must answer; 0 stands for a list in which no entry takes the chip.
        unsigned id;
    } cases[] = {
        {sensorArray, chip::imx343, {}, 0x343},
        {sensorArray, chip::imx356, {}, 0x356},
        {sensorArray, chip::imx353, {marked(3)}, 0x356},
        {sensorArray, chip::imx353, {marked(4)}, 0x356},
        {sensorArray, chip::imx353, {marked(2)}, 0x353},
        {sensorArrayQ5x_CH2, chip::imx353, {marked(3)}, 0x353},
        {sensorArray, chip::imx354, {}, 0x354},
        {sensorArray, chip::imx314, {}, 0},
        {sensorArrayQ5x_CH2, chip::imx314, {}, 0x314},
        {sensorArrayV6x_FCAM, chip::imx354, {}, 0},
        {sensorArray, chip::imx229, {.model = 0x1229}, 0x229},
        {sensorArrayV6x_RCAM, chip::imx229, {.model = 0x0228}, 0},
        {sensorArray, chip::imx257, {}, 0x257},
        {sensorArrayQ3x_CH2, chip::imx303, {}, 0x303},
        {sensorArrayQ3x_CH3, chip::imx313, {}, 0x313},
    };
    with_bus([&] {
        for (const auto& it : cases) {
            fit(it.chip, it.module);
            sensor.reset(search(it.list));
            EXPECT_EQ(sensor ? sensor->IDGet() : 0, it.id) << it.chip.name;
        }
    });
}

TEST_F(SensorProbe, OneBoardHasTheSlowIMX353) {
    offer.platform = 164;
    with_bus([&] {
        attach(chip::imx353);
        EXPECT_EQ(sensor->ConfigGet(0)->lineLength, 16512);
        sensor->ConfigSet(4);
        // reg() sleeps before it reads, so writes that ConfigSet() left in the queue have reached
        // the model.
        EXPECT_EQ(reg(0x015A, 2), 0x5100u);
        sensor->FullLinkTraining(); // with the one lane that the board has for it
        EXPECT_EQ(reg(0x0511), 0x81u);
    });
}

TEST_F(SensorProbe, AnEmptyBusCountsNoErrors) {
    with_bus([&] {
        // Nothing was fitted, so the probes go unanswered. That is an ordinary outcome of a search
        // and must not show up as bus errors.
        const std::uint32_t errors = bus->CounterGet();
        for (const sSensorProbe* list : {sensorArray, sensorArrayQ3x_CH2})
            EXPECT_EQ(search(list), nullptr);
        EXPECT_EQ(bus->CounterGet(), errors);
    });
}

TEST_F(SensorProbe, AModuleWhoseMemoryDoesNotAnswerIsLeftAlone) {
    with_bus([&] {
        fit(chip::imx343);
        // Has to follow fit(), which builds a new model and would lose the setting.
        model->bad_page = 0;
        EXPECT_EQ(search(sensorArray), nullptr);
        EXPECT_THAT(said(), HasSubstr("Sensor NVM Data not accessible"));
    });
}

TEST_F(SensorProbe, TheHostNamesTheSensorAndMaySupplyItsMemory) {
    struct {
        // Lies right behind the header, whose last field gives its size of 2. The second byte is
        // the project number: 26 here, against 23 in the fitted module's own memory.
        sSensorModuleDeviceData head = {0x313, 0, {}, 2};
        std::uint8_t nvm[2] = {1, 26};
    } data;
    with_bus([&] {
        fit(chip::imx343, {NvmImage{1, 23}});
        const std::size_t transfers = board.bus(bus_number).transfers();
        // The host's ID of 0x313 rules this entry out before it uses the bus, hence the unchanged
        // transfer count below.
        EXPECT_EQ(sensorArray[0].IsAttached(bus, "Sensor", nullptr, &data.head, 0, 0), nullptr);
        EXPECT_EQ(board.bus(bus_number).transfers(), transfers);

        data.head.sensorId = 0x343;
        sensor.reset(search(sensorArray, &data.head));
        sensor->ModuleInfoGet();
        EXPECT_EQ(sensor->GetProjectID(), 26);

        data.head.nvmSize = 0;
        sensor.reset(search(sensorArray, &data.head));
        sensor->ModuleInfoGet();
        EXPECT_EQ(sensor->GetProjectID(), 23) << "of the module's own memory";
    });
}

TEST_F(SensorProbe, FakeSensorsRunWithoutAChip) {
    with_bus([&] {
        for (const sSensorFakeProbe* fake = fakeSensorArray; fake->IsAttached != nullptr; ++fake) {
            const std::unique_ptr<CSensorTuningParam> tuning(fake->Create("Tuning", nullptr));
            const sSensorModuleDeviceData data = {tuning->IDGet(), 1, {}, 0};
            // The last argument names the wanted sensor; a fake refuses an ID other than its own,
            // even when the host's data matches.
            EXPECT_EQ(fake->IsAttached(bus, "Fake", nullptr, &data, 0, 0x343), nullptr);
            sensor.reset(fake->IsAttached(bus, "Fake", nullptr, &data, 0, data.sensorId));
            EXPECT_EQ(sensor->IDGet(), data.sensorId);
            EXPECT_EQ(sensor->ConfigSet(1), 0);
            sensor->ReadOutSizeSet(true, 0, 0, 100, 1099, false);
            if (data.sensorId != 0x303) continue;
            // Its link has no pattern to wait for, and the lasers' camera may have the same task.
            ASSERT_EQ(sensor->StreamingStart(), 0);
            const std::uint64_t before = board.clock().now();
            for (const unsigned pattern : {6, 7, 0})
                sensor->TestPatternSet(pattern, pattern != 0);
            // The clock runs at 24 ticks per microsecond, so all three changes together get less
            // than a millisecond.
            EXPECT_LT(board.clock().now() - before, 24'000u);
        }
        sensor = std::make_unique<CImageSensorDummy>("DummySensor", nullptr);
        EXPECT_EQ(sensor->ConfigGet(0)->width, 672);
        EXPECT_NEAR(sensor->MicrosecondPerHLineGet(), 83.5087, 1e-3);
    });
}

} // namespace camera::test
