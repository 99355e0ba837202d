/*
 * Checks how pins are counted, listed, mapped and shut down through a Configurator on board 194. A
 * test body runs inside powered() or run(), drives pins by number, and compares three witnesses:
 * the bytes seen on bus 0, the log text that said() returns, and the diary that a Pins bank keeps.
 * said() takes the text away, so an expectation on it covers what was logged since the call
 * before.
 */
#include "camera/system/test/board.h"
#include "camera/system/test/pins.h"

namespace camera::test {
namespace {

using testing::ElementsAre;
/// On a board that has names for them.
struct Gpios : PoweredBoard {
    Gpios() {
        offer.platform = 194;
        board.wire_as(194);
    }
};

TEST_F(Gpios, ASharedOneSwitchesOnFirstUseAndLastRelease) {
    powered([&](Configurator& system) {
        constexpr unsigned shared = 17, alone = 18;
        std::vector<int> written;
        board.bus(0).listen(
            [&](const auto& transfer) { written.push_back(transfer.written.back()); });
        // The users go 1, 2, 1, which gives a single write of 1. The next release brings the count
        // to 0 and writes 0.
        for (const bool on : {true, true, false})
            EXPECT_TRUE(system.GpioSet(shared, on));
        EXPECT_THAT(written, ElementsAre(1));
        system.GpioSet(shared, false);
        EXPECT_THAT(said(), Not(HasSubstr("unbalanced")));
        // A release too many is logged but writes nothing, so the list stays at 1, 0.
        system.GpioSet(shared, false);
        EXPECT_THAT(said(), HasSubstr("gpio 17 unbalanced ON/OFF"));
        EXPECT_THAT(written, ElementsAre(1, 0));
        EXPECT_EQ(board.power_chip()[0x30B], 0);

        written.clear();
        system.GpioSet(shared, true);
        system.GpioSuspend(); // forgets that user
        system.GpioSet(shared, true);
        system.GpioSet(shared, false);
        for (const bool on : {true, true, false})
            system.GpioSet(alone, on);
        // Pin 17 writes 1, then 1 again because the suspend put its count back to 0, then 0. Pin
        // 18 isn't counted, so its three calls write 1, 1, 0.
        EXPECT_THAT(written, ElementsAre(1, 1, 0, 1, 1, 0));
        // The listener holds a reference to `written`, which ends with this body.
        board.bus(0).listen(nullptr);
    });
}

TEST_F(Gpios, TheDebugAgentReachesThem) {
    powered([&](Configurator& system) {
        said();
        system.SpecialFn(9910, 5, 2, 0);
        EXPECT_EQ(wrapper.external_inputs()[4 * 5], 0x41u);
        system.SpecialFn(9910, 0, 2, 0);
        system.SpecialFn(9910, 1, 0, 0);
        EXPECT_EQ(wrapper.pins().word(0x220), 1u) << "its clock's gate is closed";
        system.SpecialFn(9911, 5, 0, 0);
        system.SpecialFn(9918, 0, 0, 0);
        EXPECT_EQ(said(), "gpio(5) = 1\n");
        system.SpecialFn(9918, 0x20180322, 0, 0);
        EXPECT_THAT(said(), testing::AllOf(testing::StartsWith("gpio(00) = 1\ngpio(01) = 0\n"),
                                           testing::EndsWith("gpio(25) = 1\n")));
        system.SpecialFn(9918, 0x20180323, 0, 0);
        EXPECT_THAT(said(), HasSubstr("20: {GPIODrvPirol.00 shared},           "
                                      "Q5x_CAMPMU_TO_STROBE_DRIVER_HWEN   1\n"));
        // The list above ends with pin 25, so 26 is the first number past it.
        for (const unsigned code : {9910, 9911}) {
            system.SpecialFn(code, 26, 1, 0);
            EXPECT_THAT(said(), HasSubstr("gpio 26 not exist!"));
        }
    });
}

TEST_F(Gpios, AMapMayNamePinsThatAreNotThere) {
    powered([&](Configurator& system) {
        // The map holds plain function pointers. A lambda without captures converts to one, and it
        // reaches the local bank through this static.
        static CGPIODriver* driver;
        static constexpr auto present = [] { return driver; };
        static constexpr sGPIOMapEntry map[] = {
            {present, 0, "SUPPLY"},
            {present, 2, "BEYOND"},
            {[]() -> CGPIODriver* { return nullptr; }, 0, "GONE"},
            {nullptr, 0, "NEVER"}};
        std::string diary;
        Pins pins("Pins", diary);
        driver = &pins;
        system.gpioCfg_.map = map;

        EXPECT_EQ(system.GpioIsrRegister(0, nullptr), 0);
        // Entry 1 asks a bank of two for its pin 2; entries 2 and 3 yield no driver. They fail
        // alike: false, or 1 from the interrupt calls.
        for (const unsigned gpio : {1, 2, 3}) {
            EXPECT_FALSE(system.GpioSet(gpio, true));
            EXPECT_FALSE(system.GpioRead(gpio));
            EXPECT_EQ(system.GpioIsrRegister(gpio, nullptr), 1);
            EXPECT_EQ(system.GpioIsrUnregister(gpio, nullptr), 1);
            EXPECT_THAT(said(), HasSubstr(gpio == 1 ? "Pins invalid gpio index 2" : "not exist!"));
        }
        EXPECT_EQ(diary, "isr0 Pins, ");
        system.GpioInfo();
        // GetAdcChannel gives 7 and -1 for pin 0; GetOutputs(7) is 2850.5, printed without its
        // fraction.
        EXPECT_THAT(said(), testing::AllOf(HasSubstr("SUPPLY   1    <2850 mV, -1 uA>\n"),
                                           Not(HasSubstr("GONE"))));
    });
}

TEST_F(Gpios, DriversOfOthersAreShutDownLastFirstButNotDeleted) {
    run([&] {
        std::string diary;
        // They must outlive the Configurator, whose end calls Deinit on them. Being locals, they
        // may not be deleted by it, hence the false in Append.
        Pins a("A", diary), b("B", diary);
        {
            Configurator system;
            system.gpioCfg_.Append(&a, false);
            system.gpioCfg_.Append(&b, false);
            // A's two pins start at 40, so B's start at 42.
            EXPECT_THAT(std::span(system.gpioCfg_.firstGpio).first<4>(),
                        ElementsAre(0, 14, 40, 42));
            system.GpioReset();
        }
        EXPECT_EQ(diary, "reset A, reset B, deinit B, deinit A, ");
        // B has index 3 and its Deinit returns 1, yet A is still shut down after it.
        EXPECT_THAT(said(), HasSubstr("Sys: GeneralGpioDeinit GPIO 3 deinit failed!"));
    });
}

} // namespace
} // namespace camera::test
