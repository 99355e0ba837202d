/*
 * Gives tests a concrete sensor, actuator and strobe driver, so that the behaviour of their base
 * classes can be watched. A test calls a base method, the base calls down into the overrides here,
 * and the sensor and the actuator append what they were asked to a trace string that the test
 * compares. Most other overrides do nothing and report success or zero. Using-declarations make
 * chosen base members public, so a test can preset or read state directly. The sensor has no
 * timing until ConfigSet copies one of its modes into the base.
 */
#pragma once
// The smallest driver of each kind. They write down what the base asks of them, and show what it
// keeps for its subclasses.

#include "camera/devices/CAutoFocusDevice.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/CStrobeDriver.h"
#include "camera/drivers/I2C/CSMBusControllerDummy.h"
#include "camera/system/test/board.h"

#include <string>

namespace camera::test {

struct NoBus : CSMBusControllerDummy {
    NoBus() : CSMBusControllerDummy("NoBus", nullptr, nullptr, 0, 0) {}
};

struct Sensor : CImageSensor {
    static constexpr std::uint8_t address = 0x10;
    // clang-format off
    static constexpr sSensorModeConfig modes[] = {
        {1, 4032, 3024, 0, 0, 256, 30 * 256, 256, 4000, 0, 3200, 400'000'000, 0, 16, 0, 0, 96,   0, 0, FE_PIXEL_FORMAT_RAW10},
        {1, 2112, 1188, 0, 1, 256,        0,   0, 2000, 0, 1500, 400'000'000, 1, 64, 0, 0,  0, 322, 0, FE_PIXEL_FORMAT_RAW12},
    };
    // clang-format on

    explicit Sensor(CSMBusController* bus = nullptr, bool fake = false)
        : CImageSensor("Sensor", nullptr, nullptr, bus, address, nullptr, fake) {
        // There are two modes, so 0 and 1 are the valid arguments of the methods below that index
        // the table.
        configTot_ = std::size(modes);
    }

    const sSensorModeConfig* ConfigGet(unsigned long config) const override {
        return &modes[config]; // the sanitizer sees to the range
    }
    // Hands the mode's timing to the base. A line of mode 0 takes 4000 / (400'000'000 / 1e6) = 10
    // µs, one of mode 1 takes 2000 / 400 = 5 µs.
    int ConfigSet(unsigned long config) override {
        currentConfig_ = static_cast<short>(config);
        totalH_ = modes[config].lineLength;
        totalV_ = modes[config].frameLength;
        mainClock_ = modes[config].pixClk;
        microsecondPerHLine_ = totalH_ / (mainClock_ / 1e6f);
        return 0;
    }
    bool IsHDRConfiguration(unsigned int config) override { return modes[config].index == 1; }
    int AnalogGainUpdate(uBTColorEntry16 gain) override { return asked("analog", gain); }
    int DigitalGainUpdate(uBTColorEntry16 gain) override { return asked("digital", gain); }
    int ExposureUpdate(unsigned int exposure) override { return asked("exposure", exposure); }
    int GetProjectID() override { return project; }

    int InitSettingsSet(unsigned int) override { return 0; }
    void ModuleInfoGet() override {}
    void InfoGet(sCImageSensorInfo*) const override {}
    unsigned short FrameRateSet(unsigned short fps) override { return fps; }
    int ExposureWithTotalVUpdate(unsigned int, unsigned int) override { return 0; }
    int StreamingStart() override { return 0; }
    int StreamingStop() override { return 0; }
    int OutputSizeSet(unsigned short, unsigned short) override { return 0; }
    int StartPositionSet(unsigned short, unsigned short) override { return 0; }
    int TotalVSizeSet(unsigned int) override { return 0; }
    unsigned int LatchPointLineCountGet(eImageSensorUpdateType) override { return 1; }
    unsigned int SensorAnalogGainQuery(unsigned short&) override { return 0; }

    using CImageSensor::AnalogGainUpdate, CImageSensor::DigitalGainUpdate;
    using CImageSensor::ExposureUpdate, CImageSensor::ExposureWithTotalVUpdate;
    using CImageSensor::StreamingStart, CImageSensor::TotalVSizeSet;

    /// It refuses a value of 0.
    int asked(const char* what, unsigned value) {
        // The parentheses make "=" part of a std::string first; what + "=" would add two pointers
        // and not compile.
        trace += what + ("=" + std::to_string(value)) + " ";
        return value == 0;
    }
    std::string trace;
    int project = 0;

    using CImageSensor::agileFreqArray_, CImageSensor::agileFreqArrayTot_;
    using CImageSensor::evtCount_, CImageSensor::evtLog_, CImageSensor::hdrRatioRequested_;
    using CImageSensor::lscCal_, CImageSensor::moduleInfo_, CImageSensor::prevAgileFreqArray_;
};

struct Actuator : CAutoFocusDevice {
    explicit Actuator(CSMBusController* bus) : CAutoFocusDevice("Focus", nullptr, bus, 0x0C) {}

    using CAutoFocusDevice::MoveToPosition;
    // Records the request and reports success, so the trace shows which moves the base really
    // asked for.
    int MoveToPosition(unsigned short position) override {
        trace += std::to_string(position) + " ";
        return 0;
    }
    // Answers with the height the test has preset, whatever is asked; the trace keeps the
    // argument.
    int APSGetPositionFromObjectDistance(int reciprocal) override {
        trace += std::to_string(reciprocal) + " ";
        return height;
    }
    std::string trace;
    int height = 0;
};

struct Strobe : CStrobeDriver {
    explicit Strobe(CSMBusController* bus) : CStrobeDriver("Strobe", nullptr, nullptr, bus, 0x63) {}

    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }
    void PowerOff() override {}
    int SetStrobe(unsigned int) override { return 0; }
    void DurationGet(unsigned int* first, unsigned int* second) override { *first = *second = 0; }

    // Denied and locked down look the same from here: anything but allowed is false.
    bool may_shine() const { return onState_ == OnState::allowed; }
    using CStrobeDriver::mainFlashCurrentLimit_, CStrobeDriver::wdtInterval_;
};

/// What an object says of itself, after the two lines that all objects have.
inline std::string report_of(CObject& object) {
    const std::string text = info_of(object);
    // The inner find ends the first line, the outer one the second. With fewer than two line ends
    // a find gives npos, npos + 1 is 0, and the whole text comes back.
    return text.substr(text.find('\n', text.find('\n') + 1) + 1);
}

} // namespace camera::test
