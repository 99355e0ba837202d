// The projector's two chips against their models.

#include "camera/drivers/CAPACITY/CBrell.h"
#include "camera/drivers/CAPACITY/CTuskin.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/test/hub_bus.h"
#include "camera/drivers/test/random_run.h"
#include "camera/system/test/board.h"
#include "chip/devices/projector/brell.h"
#include "chip/devices/projector/tuskin.h"

namespace camera::test {
namespace {

// Runs the drivers of two projector chips against chip models on a simulated board and compares
// readings, reports and log text with expected ones. A test first sets the model's mode and
// memory, then runs its body inside the fixture's bus setup, where each probe makes a new driver
// on the shared bus pointer. That pointer refers to a controller local to the setup, so neither it
// nor a driver may be used after the body. The last test builds its own hub bus instead and
// follows one driver from an unpowered chip to a conversion that takes too long.
struct Tuskin : PoweredBoard {
    void with_chip(const std::function<void()>& body) {
        model.set(true);
        board.bus(1).connect(model.bus_address, &model);
        run([&] {
            CSMBusController controller("Smb", nullptr, reinterpret_cast<void*>(0x22BAB1000), 1,
                                        20);
            bus = &controller;
            body();
        });
    }
    std::unique_ptr<CTuskin> probe() {
        return std::unique_ptr<CTuskin>(CTuskin::IsAttached(bus, "WK", nullptr));
    }
    // Repeated calls build up one image, because resizing to the same 216 bytes keeps what is
    // there. The offset plus the length must stay within 216.
    void program(std::size_t at, const Bytes& bytes) {
        model.otp.resize(216);
        std::ranges::copy(bytes, &model.otp[at]);
    }
    /// 1.129e-3, 2.341e-4 and 8.775e-8: the common thermistor of 10 kilohms.
    const Bytes thermistor = {0x88, 0xD2, 0x92, 0x4A, 0xC4, 0x8E, 0x34, 0x80};

    chip::Tuskin model{machine};
    CSMBusController* bus = nullptr;
};

TEST_F(Tuskin, ItsModeDecidesWhetherAndHowItMeasures) {
    with_chip([&] {
        constexpr int refused = -1;
        // The mode starts at 0 and rises at the end of each pass, so the list is indexed by mode:
        // 0 and 6 measure 39529, 1 and 2 give a driver that measures 0, and 3 to 5 give no driver.
        for (model.mode = 0;
             const int capacitance : {39529, 0, 0, refused, refused, refused, 39529}) {
            const auto driver = probe();
            EXPECT_EQ(driver ? int(driver->Capacitance(WK_CAP_START_AND_WAIT)) : refused,
                      capacitance)
                << model.mode;
            ++model.mode;
        }
        EXPECT_THAT(said(), HasSubstr("WK CAP thresholds: 00100 00200 00800 01000\n"));
        model.mode = 0;
        EXPECT_FALSE(model.is_on());
        auto driver = probe();
        // A plain start returns 0 at once; the value is there for the later call, after the scan
        // has had its 10 ms.
        EXPECT_EQ(driver->Capacitance(WK_CAP_START), 0u);
        pellum::port::sleep(10);
        EXPECT_EQ(driver->Capacitance(WK_CAP_RESULT), 39529u);
        model.scan_never_ends = true;
        EXPECT_EQ(driver->Capacitance(WK_CAP_START_AND_WAIT), 0u);

        ++model.identity;
        EXPECT_EQ(probe(), nullptr);
        model.fall_silent();
        EXPECT_EQ(driver->Status(), 0u);
        EXPECT_EQ(probe(), nullptr);
        // The counter must read 0 after a failed probe, although the status read before it failed
        // too.
        EXPECT_EQ(bus->CounterGet(), 0u);
        EXPECT_THAT(said(), AllOf(HasSubstr("Bricked? 0"), HasSubstr("WK invalid: 15952a1"),
                                  HasSubstr("Read WK status FAIL 1")));
    });
}

TEST_F(Tuskin, TheFirstLayoutHasItsReportAndItsThermistor) {
    program(0, {4, 0, 0x2B, 0x4E});
    program(0x1C, {0x12, 0x34});
    program(0x25, {2});
    program(0x34, thermistor);
    // The twelfth group of eight bytes from 0x3C holds decimal digits, one to a nibble: 40 25
    // gives 940.25 nm, 12 34 gives 1.234 nm, 25 50 gives 25.50 C and 09 87 gives 0987 mW.
    program(0x3C + 11 * 8, {0x40, 0x25, 0x12, 0x34, 0x25, 0x50, 0x09, 0x87});
    program(0xA8, {0xAB, 0xCD, 0x14, 0x64, 0x10 + 35}); // 35 more than four digits hold
    with_chip([&] {
        const auto driver = probe();
        // With ln 10000 = 9.2103, 1/T = 1.129e-3 + 2.341e-4 * 9.2103 + 8.775e-8 * 781.3 =
        // 3.3537e-3, so T is 298.18 K or 25.03 C.
        EXPECT_NEAR(driver->TemperatureCal(10'000), 25.03, 0.005);
        EXPECT_NEAR(driver->TemperatureCal(25.0f), 25.03, 0.005);
        EXPECT_EQ(driver->GetBexilBuild(), 0x12);
        driver->OTPDataGet(nullptr);
        EXPECT_THAT(
            said(),
            AllOf(HasSubstr("version 4, Integrator 05, Plat 03\n"),
                  HasSubstr("Fesk vendor 02, Fesk version 03, Fesk variant 02\n"),
                  HasSubstr("FOL Number: 000abcd?011ABCDEF\n"), HasSubstr("Name: C1234B\n"),
                  HasSubstr("HCS:  PTOT 0987 mW, CWL 940.25 nm, TEMP 25.50 C, SPW 1.234 nm")));
        // The example's first coefficient is given in units of 1e-8. With the others at zero, 1/T
        // is 0.00341122 at any resistance, hence 20.0 C.
        driver->SpecialFn(3, 341'122, 0, 0); // 1 / 293.15
        driver->SpecialFn(2, 1, 500, 0);
        EXPECT_THAT(said(), HasSubstr("Example ntc R temp cal: 20.0"));
        // The example's coefficients must not leak into real readings: by the stored ones 500 ohms
        // is about 111 C, by the example's it would be 20 C.
        EXPECT_GT(driver->TemperatureCal(500), 100) << "the lasers' guard wouldn't see the heat";
    });
}

TEST_F(Tuskin, TheSecondLayoutIsShorterAndAFailedReadIsTriedAgain) {
    program(0, {5});
    program(0x0B, {0x51});
    program(0x14, {1, 2, 0xFF, 0xFF, 0xE0, 35});
    // 33 is the highest digit in base 34, which the serial number shows as Z.
    program(0x2E + 3, {33});
    program(0x40, thermistor);
    program(192, {9});
    model.mode = 2;
    with_chip([&] {
        EXPECT_EQ(probe()->GetBexilBuild(), 0x51);
        // A new driver has read nothing yet, so the serial number below really has to come over
        // the bus. A failed read gives an empty string, not null, and must not be remembered as
        // the answer.
        const auto driver = probe();
        unsigned long length = 0;
        model.fall_silent(1);
        EXPECT_STREQ(driver->GetBexilSN(&length), "");
        model.speak_again();
        EXPECT_STREQ(driver->GetBexilSN(&length), "00000Z00000000000");
        // The 9 programmed at 192 lies behind the end of this layout, so the driver's copy holds 0
        // there.
        EXPECT_EQ(driver->OTPDataGet(&length)[192], 0);
        EXPECT_THAT(said(), AllOf(HasSubstr("FOL Number: 000010200011ABCDE\n"),
                                  HasSubstr("b 0.0002341"), Not(HasSubstr("LHS"))));
    });
}

TEST_F(Tuskin, AnOtpThatWasNeverWrittenIsReadOnce) {
    model.mode = 2;
    with_chip([&] {
        const auto driver = probe();
        EXPECT_EQ(driver->TemperatureCal(10'000), CTuskin::noTemperature);
        model.fall_silent();
        driver->TemperatureCal(10'000);
        // A read from the silent chip would have raised the error counter; 0 shows that the blank
        // image is not fetched again.
        EXPECT_EQ(bus->CounterGet(), 0u) << "the thermometers are read in each frame";
        model.speak_again();
        program(0, {4});
        program(0x34, thermistor);
        driver->SetBexilParams(model.otp.data(), model.otp.size()); // the host has what it lacks
        EXPECT_NEAR(driver->TemperatureCal(10'000), 25.03, 0.005);
    });
}

TEST_F(Tuskin, AnyImageGivesAReport) {
    RandomRun random;
    with_chip([&] {
        for (unsigned round = random.rounds(24); round > 0; --round) {
            model.otp = random.bytes(216);
            // The first byte selects the layout, so the 24 usual rounds try each value from 0 to 7
            // three times.
            model.otp[0] = static_cast<std::uint8_t>(round % 8);
            const auto driver = probe();
            driver->OTPDataGet(nullptr);
            // 300 bytes are more than the 216 of the chip, which puts an oversized image to the
            // test as well.
            driver->SetBexilParams(random.bytes(300).data(), 300);
            driver->SpecialFn(2, 2, random.numbers(), 0);
            driver->SpecialFn(4, random.numbers(), random.numbers(), 0);
            EXPECT_THAT(said(), AllOf(HasSubstr("HCD:  PTOT"), HasSubstr("base34 SN: ")));
        }
    });
}

struct Brell : PoweredBoard {
    chip::Brell model{machine};
};

TEST_F(Brell, IsFoundLateAndConvertsSinglyOrPipelined) {
    run([&] {
        EXPECT_EQ(CBrell::IsAttached(nullptr, "BL", nullptr), nullptr);
        HubBus hub;
        hub.wire.connect(model.bus_address, &model);
        // The chip has no power yet, and still a driver must come back. Until then its status is
        // all ones and it has no temperature.
        const std::unique_ptr<CBrell> driver(CBrell::IsAttached(nullptr, "BL", nullptr));
        EXPECT_EQ(driver->Status(), ~0u);
        EXPECT_EQ(driver->GetTemperature(false), CBrell::noTemperature);

        model.set(true);
        model.status = 0x21;
        model.celsius = 55.8;
        EXPECT_EQ(driver->Status(), 0x21u);
        EXPECT_EQ(driver->GetTemperature(false), 55);
        model.celsius = 17.1;
        // A pipelined call hands out the previous conversion and starts the next, so the 55 from
        // before still comes although the model is at 17.1.
        EXPECT_EQ(driver->GetTemperature(true), 55);
        EXPECT_EQ(driver->GetTemperature(true), 55) << "that conversion isn't over";
        pellum::port::sleep(5);
        EXPECT_EQ(driver->GetTemperature(true), 17);
        model.celsius = 55.8;
        // The last pipelined call left a conversion of 17.1 degrees behind. After two seconds it
        // is too old to be handed out.
        pellum::port::sleep(2000);
        EXPECT_EQ(driver->GetTemperature(true), 55) << "a new session begins with its own";

        model.conversion_ticks *= 100;
        EXPECT_EQ(driver->GetTemperature(false), CBrell::noTemperature);
        EXPECT_THAT(said(), AllOf(HasSubstr("read BUSY. 54"), HasSubstr("read timeout.")));
    });
}

} // namespace
} // namespace camera::test
