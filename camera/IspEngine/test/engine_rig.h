/*
 * Starts the engine on the modelled board and runs a test's body inside it. with_engine expects
 * that the body ends without a stop, while stop_with_engine returns the stop's text for tests that
 * provoke one. Both make a Configurator, wait for the hardware and create the engine before the
 * body runs, so system may be used only from within the body.
 */
#pragma once
// What the engine's tests share.

#include "camera/IspEngine/demo/EngineUser.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/system/test/board.h"

namespace camera::test {

using testing::ElementsAre;
using testing::EndsWith;

struct EngineRig : PoweredBoard {
    /// The stages of the pipeline have tests of their own: here the raw scalers only copy.
    EngineRig() {
        for (std::uint32_t section = 0; section < ISPHWFISKESectionId_MaxNbr; ++section)
            if (section == 15 || section == 16)
                model.plug(section, raw_copy);
            else
                model.plug(section, nothing);
    }

    void with_engine(const std::function<void()>& body) {
        EXPECT_EQ(stop_with_engine(body), "") << log;
    }
    std::string stop_with_engine(const std::function<void()>& body) {
        return stop_of([&] {
            BackEndSwitch power;
            // Made after the power switch, so that on a normal return it is destroyed first, while
            // the switch still exists.
            const auto owner = std::make_unique<Configurator>();
            system = owner.get();
            power.SetUp(chip::IspPowerManager::address);
            CPowerSupply::Instance()->WaitHWReady();
            system->CreateISPEngine(20);
            body();
        });
    }

    // An unset variable gives the usual count, and text that doesn't begin with a number makes
    // std::stoul throw.
    static unsigned count_from(const char* variable, unsigned usual) {
        const char* const wanted = std::getenv(variable);
        return wanted != nullptr ? static_cast<unsigned>(std::stoul(wanted)) : usual;
    }

    /// A stage that does what the test says.
    struct Probe : chip::isp::Stage {
        void finish(const chip::isp::Job& job, std::uint32_t) override { action(job); }
        // The default has to be a callable that does nothing, because calling an empty
        // std::function throws.
        std::function<void(const chip::isp::Job&)> action = [](const chip::isp::Job&) {};
    };

    chip::Isp& model = board.isp();
    Configurator* system = nullptr;
    chip::isp::RawCopy raw_copy;
    Probe nothing;
};

/// A memory image.
struct Image : CIspHWRegConfigFiske {
    Image() : CIspHWRegConfigFiske("Image", nullptr, 0, false) {}
    std::uint32_t operator[](std::uint32_t offset) {
        std::uint32_t value = 0;
        ReadRegValue(offset, value);
        return value;
    }
};

} // namespace camera::test
