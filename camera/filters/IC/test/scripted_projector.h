/*
 * Stands in for projector hardware: orders end up in plain public fields, and queries are answered
 * from them. Both forms of ProjectorModeControl replace the one mode that the firing query, the
 * mode query and current() read. Power is a separate state, so a mode without power gives no
 * light. Tests set the temperature, the faults and the state directly and read the rest back.
 */
#pragma once
// A projector's driver that keeps what it is told.

#include "camera/devices/CStrobeDriver.h"
#include "camera/system/CSystemConfigurator.h"

namespace camera::test {

struct Projector final : CStrobeDriver {
    // The spec reports the first, the firing query returns the second as its count, and the third
    // is the flood's current at full level.
    static constexpr std::uint32_t longest = 2500, allowed = 5, flood_current = 500;

    explicit Projector(CObject* parent)
        : CStrobeDriver("Dots", parent, nullptr,
                        CSystemConfigurator::Instance()->DummyInstanceGet(), 0x55) {}
    int Reset() override { return 0; }
    // Forgets the mode as well as the power, whereas PowerOff keeps the mode for when power
    // returns.
    int Standby(bool) override { return mode = {}, powered = false, 0; }
    void PowerOff() override { powered = false; }
    int SetStrobe(unsigned int) override { return 0; }
    void DurationGet(unsigned int*, unsigned int*) override {}
    eFlashLEDType GetLEDType() const override { return FLASH_LED_TYPE_PROJECTOR; }
    int GetProjectorSpec(ProjectorSpec* made) override {
        *made = {1, 0x102, {900, 800, 700}, {0, 0, 600}, {220, 0, longest}, {}, 0};
        return 0;
    }
    // The low pulse goes first: the flood's width counts only if the low one's is 0.
    unsigned int GetPrimaryPulseWidth(ProjectorMode* it) override {
        return it->low.pulseWidth != 0 ? it->low.pulseWidth : it->flood.pulseWidth;
    }
    // Here the flood goes first: 0x1000 if it has current, else 2 for a low pulse, else 0. The
    // other outputs stay untouched.
    bool IsPDECompatible(ProjectorMode* it, eStrobeType*, unsigned short* pattern,
                         unsigned short*) override {
        *pattern = it->flood.current != 0 ? 0x1000 : it->low.current != 0 ? 2 : 0;
        return true;
    }

    int ProjectorModeControl(eStrobeType kind, unsigned int word, unsigned int level,
                             unsigned int width, ProjectorMode*) override {
        type = kind, codeWord = word, mode = {}, mode.mode = width;
        // Multiplied before it is divided, since level / 255 alone would be 0 below full level:
        // 500 * 128 / 255 = 250. Other kinds leave both currents at 0, so they don't count as
        // firing.
        if (kind == eStrobeType{3}) mode.flood = {flood_current * level / 255, 0, width};
        return 0;
    }
    bool ProjectorTemperatureReadGet(sProjectorTemperature* reading) override {
        reading->temperatures[0] = degrees;
        return true;
    }
    int ProjectorModeControl(const ProjectorMode* it) override { return mode = *it, 0; }
    const ProjectorMode* CurrentModeGet() override { return &mode; }
    // Only code 0 switches power on; other codes leave it as it is, and none switches it off.
    int LEDTorchControl(unsigned int code) override { return powered |= code == 0, 0; }
    unsigned int ProjectorState(bool) override { return powered ? state : 1; }
    int GetProjectorStatus(eProjectorComponent, bool) override { return 0x15; }
    /// It has been told to; protection may still keep it dark.
    bool ProjectorIsFiring(unsigned int, bool* flood, unsigned int* count) override {
        // Either output may be null if the caller doesn't want it.
        if (flood != nullptr) *flood = mode.flood.current != 0;
        if (count != nullptr) *count = allowed;
        return powered && mode.low.current + mode.flood.current != 0;
    }
    bool EnterProtectionMode(bool on, unsigned int) override { return protects = on, true; }
    bool ProtectionModeGet() override { return protects; }
    unsigned int InterruptCheck(CStrobeDriver*) override { return fault_code; }
    std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                            std::uint64_t) override {
        // Keeps the third argument of this one function, in the order of the calls; the others are
        // ignored.
        if (a == 9 && b == 3) capacitance_steps.push_back(c);
        return 0;
    }
    int GetProjectorErrors(ProjectorError* report) override { return *report = fault, 0; }

    /// The current of the pulse that a frame would get now.
    std::uint32_t current() const {
        // Unlike ProjectorIsFiring, this is 0 under protection.
        return powered && !protects ? mode.low.current + mode.flood.current : 0;
    }

    float degrees = 20;
    std::vector<std::uint64_t> capacitance_steps;
    std::uint32_t type = 0, codeWord = 0, fault_code = 0;
    std::uint32_t state = 3; ///< once it has power
    ProjectorMode mode = {};
    ProjectorError fault = {};
    bool powered = false, protects = false;
};

} // namespace camera::test
