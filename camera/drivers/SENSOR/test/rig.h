#pragma once
// A sensor's model on a bus of the camera, always powered, with a receiver that takes every frame;
// and the driver that a probe list finds for it.

#include "camera/devices/CImageSensor.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/system/probe_lists.h"
#include "camera/system/test/board.h"
#include "chip/devices/sensor/image_sensor.h"
#include "chip/devices/sensor/test/frame_log.h"

#include <random>

namespace camera::test {

/// A module's memory, as the factory writes it.
struct NvmImage : std::vector<std::uint8_t> {
    NvmImage(std::initializer_list<std::uint8_t> head = {}) : vector(head) { resize(4096); }

    /// High byte first.
    NvmImage& put(std::size_t at, std::uint64_t value, unsigned bytes = 1) {
        return put_bits(8 * at, value, 8 * bytes);
    }
    NvmImage& words(std::size_t at, std::initializer_list<int> values) {
        for (const int value : values)
            put(std::exchange(at, at + 2), value, 2);
        return *this;
    }
    NvmImage& put_bits(std::size_t position, std::uint64_t value, unsigned bits) {
        for (; bits-- > 0; ++position) {
            const int mask = 0x80 >> position % 8;
            at(position / 8) = (at(position / 8) & ~mask) | (value >> bits & 1 ? mask : 0);
        }
        return *this;
    }
};

struct SensorRig : PoweredBoard {
    static constexpr unsigned bus_number = 2;

    SensorRig() { offer.platform = 194; }

    void with_bus(const std::function<void()>& body) { EXPECT_EQ(stop_with_bus(body), "") << log; }
    std::string stop_with_bus(const std::function<void()>& body) {
        return stop_while_powered([&](Configurator& system) {
            bus = system.SMBInstanceGet(bus_number);
            bus->SetSMBRegisters(bus_number, false);
            body();
            sensor = nullptr;
        });
    }

    /// In place of the chip that is there.
    void fit(const chip::SensorChip& kind, chip::SensorModule module = {}) {
        sensor = nullptr;
        if (model) board.bus(bus_number).connect(model->chip().bus_address, nullptr);
        model.emplace(board.clock(), kind, std::move(module));
        model->set(true);
        model->connect(&receiver);
        board.bus(bus_number).connect(kind.bus_address, &*model);
    }

    CImageSensor* search(const sSensorProbe* list, const sSensorModuleDeviceData* data = nullptr) {
        for (; list->IsAttached != nullptr; ++list)
            if (auto* const found = list->IsAttached(bus, "Sensor", nullptr, data, 0, 0))
                return found;
        return nullptr;
    }

    /// Fitted, found, and with its module's data read. One transfer may get lost.
    void attach(const chip::SensorChip& kind, chip::SensorModule module = {},
                std::size_t lost = ~std::size_t{0}) {
        fit(kind, std::move(module));
        model->miss(lost);
        sensor.reset(search(sensorArray));
        if (!sensor) sensor.reset(search(sensorArrayQ3x_CH2));
        PELLUM_CHECK(ASSERT, sensor != nullptr);
        sensor->ModuleInfoGet();
    }

    void stream(unsigned mode) {
        sensor->ConfigSet(mode);
        if (sensor->InterfaceType() == 1) sensor->FullLinkTraining();
        sensor->StreamingStart();
        next_frame();
    }

    /// Returns within a millisecond of its start.
    chip::SensorFrame next_frame() {
        const std::uint32_t before = model->frames();
        for (int ticks = 0; ticks < 2000 && model->frames() == before; ++ticks)
            pellum::port::sleep(1);
        EXPECT_NE(model->frames(), before) << "no frame";
        return model->frame();
    }

    /// For a millisecond it refuses every other burst.
    void fill_bus() {
        static constexpr unsigned char reg[] = {0xE2, 0x00}, zeros[116] = {};
        EXPECT_EQ(bus->Wait(10, 0), SMB_OK);
        bus->EnqueueWrite(model->chip().bus_address, reg, sizeof(reg), zeros, sizeof(zeros), 0);
        EXPECT_EQ(bus->Trigger(false, I2C_UPDATE_UNTIMED, 0), SMB_OK);
    }

    /// A register's value, once the bus is done.
    std::uint32_t reg(std::uint16_t address, unsigned bytes = 1) {
        pellum::port::sleep(2);
        return model->number(address, bytes);
    }

    sCImageSensorModuleInfo module_info() {
        sCImageSensorInfo info;
        sensor->InfoGet(&info);
        return info.moduleInfo;
    }

    CSMBusController* bus = nullptr;
    FrameLog receiver;
    std::optional<chip::ImageSensor> model;
    std::unique_ptr<CImageSensor> sensor;
};

inline const chip::SensorChip* const all_chips[] = {
    &chip::imx229, &chip::imx257, &chip::imx303, &chip::imx313, &chip::imx314, &chip::imx343,
    &chip::imx353, &chip::imx354, &chip::imx356, &chip::imx403, &chip::imx405, &chip::imx505,
    &chip::ov7736, &chip::ov7739, &chip::imx414, &chip::imx514, &chip::vd56g0, &chip::vd56g2};

/// How often a random test goes round: SENSOR_TEST_ROUNDS, or `usually`.
inline unsigned sensor_test_rounds(unsigned usually) {
    const char* const wanted = std::getenv("SENSOR_TEST_ROUNDS");
    return wanted != nullptr ? std::atoi(wanted) : usually;
}

} // namespace camera::test
