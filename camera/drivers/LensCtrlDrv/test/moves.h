#pragma once
// The same moves for all who steer a lens.

#include "camera/devices/CAutoFocusDevice.h"
#include "camera/system/CSystemConfigurator.h"

#include <functional>
#include <gtest/gtest.h>
#include <string>

namespace camera::test {

/// Writes down what it is told. It wakes in three steps of 2 ms, and rests after as many.
struct RecordedLens : CAutoFocusDevice {
    RecordedLens()
        : CAutoFocusDevice("Lens", nullptr, CSystemConfigurator::Instance()->DummyInstanceGet(),
                           0x0C) {
        currentPosition_ = 0, resetStatus_ = 1;
    }

    int MoveToPosition(unsigned short position) override {
        say(std::to_string(currentPosition_ = position));
        return 0;
    }
    int MoveToPosition(unsigned short position, unsigned short fraction) override {
        currentPosition_ = position;
        say(std::to_string(position) + "+" + std::to_string(fraction / 16384));
        return 0;
    }
    int Standby(bool enter) override {
        say(enter ? "rests" : "wakes");
        resetStatus_ = enter ? 1 : 2;
        return 0;
    }
    bool StandbyToInfinity(unsigned int* delay) override { return ramp(delay); }
    bool InfinityToStandby(unsigned int* delay) override {
        if (never_rests) return *delay = excuse, false;
        if (!ramp(delay)) return false;
        Standby(true);
        return true;
    }
    int EnableAFRingingControlGet(unsigned char* on) override { return *on = 1, 0; }
    void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                          bool towardInfinity) override {
        CAutoFocusDevice::SoftwareSlewRateControlConfigGet(config, towardInfinity);
        config->stepControl = 1;
    }

    void say(const std::string& what) { told += (told.empty() ? "" : " ") + what; }
    std::string take() { return std::exchange(told, ""); }

    std::string told;
    bool never_rests = false;
    unsigned excuse = 0; ///< ns that it then asks for

  private:
    bool ramp(unsigned int* delay) {
        *delay = ++steps_ % 3 != 0 ? 2'000'000 : 0;
        return *delay == 0;
    }
    int steps_ = 0;
};

/// `move` comes back when the lens has arrived. It is awake, and at 0.
inline void expect_moves(RecordedLens& lens, const std::function<void(std::uint16_t)>& move) {
    constexpr struct {
        std::uint16_t target;
        const char* steps; ///< with quarters
    } moves[] = {{200, "200"},
                 {199, "199+3 199+2 199+1 199+0"},
                 {201, "199+2 200+0 200+2 201+0"},
                 {204, "204"},
                 {0, "0"}};
    lens.take();
    for (const auto& [target, steps] : moves) {
        move(target);
        EXPECT_EQ(lens.take(), steps) << target;
    }
}

} // namespace camera::test
