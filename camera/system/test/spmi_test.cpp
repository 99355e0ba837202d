// SPMI, and the buses behind its bridge.

#include "camera/drivers/I2C/CSMBusControllerHollinBridgeB0.h"
#include "camera/drivers/SPMI/CSpmiController.h"
#include "camera/system/test/board.h"
#include "camera/system/test/pins.h"
#include "chip/devices/spmi/i2c_bridge.h"

#include <cstring>

namespace camera::test {
namespace {

// The host's word 15 points to a description in lent memory, which names the addresses where the
// simulated controller sits. Members are built in order, the bus before the bridge on it, and the
// constructor's body fills in the description last.
struct Spmi : PoweredBoard {
    Spmi() {
        offer.platform = 80;
        offer.words = std::vector<std::uint32_t>(16);
        // The word has 32 bits, so the lent memory has to have an address that fits.
        offer.words[15] = static_cast<std::uint32_t>(description.address);
        describe(0xF1000000, 0xF2000000);
    }
    void describe(std::uint32_t csr, std::uint32_t bus) {
        const std::uint32_t words[] = {csr, 0, bus};
        std::memcpy(description.data, words, sizeof(words));
    }
    chip::SharedMemory description = machine.lend(12);
    chip::Line& line = wrapper.core().interrupt(chip::InterruptController::external + 25);
    chip::Spmi bus{machine, line, 0xF1000000, 0xF2000000};
    chip::I2cBridge bridge_chip{machine, bus, chip::I2cBridge::b0};
    std::string diary;
};

TEST_F(Spmi, IsWhereTheHostSaysAndFollowsItAfterSleep) {
    // A second controller waits at the new addresses, so that the reset finds one there.
    const chip::Spmi moved(machine, line, 0xF4000000, 0xF3000000);
    powered([&](Configurator& system) {
        CSpmiController* const spmi = system.SpmiInstanceGet(0);
        ASSERT_NE(spmi, nullptr);
        EXPECT_STREQ(spmi->NameGet(), "SysSpmi00");
        EXPECT_EQ(spmi->BaseAddressGet(), reinterpret_cast<void*>(0xF2000000));
        describe(0xF4000000, 0xF3000000);
        system.GpioReset();
        // The object stays the same and just its address changes, so a pointer taken before the
        // sleep still works.
        EXPECT_EQ(system.SpmiInstanceGet(0), spmi);
        EXPECT_EQ(spmi->BaseAddressGet(), reinterpret_cast<void*>(0xF3000000));
    });
}

TEST_F(Spmi, ABadDescriptionIsLogged) {
    describe(0xF1000000, 0);
    powered([&](Configurator& system) {
        // A bus address of 0 is logged and the call still returns 0. A CSR address of 0 makes it
        // return 1, and then there is no controller.
        EXPECT_EQ(system.SpmiControllerInit(), 0);
        EXPECT_THAT(said(), HasSubstr("Invalid SOC_SPMI_0 base address"));
        describe(0, 0xF2000000);
        EXPECT_EQ(system.SpmiControllerInit(), 1);
        EXPECT_THAT(said(), HasSubstr("Invalid SOC_SPMI_CSR base address"));
        EXPECT_EQ(system.SpmiInstanceGet(0), nullptr);
    });
}

TEST_F(Spmi, SoIsNoneAtAll) {
    offer.words[15] = 0;
    // The body calls nothing, so the message comes from the start itself.
    powered([&](Configurator&) { EXPECT_THAT(said(), HasSubstr("Fail to wire shared SOC_SPMI")); });
}

TEST_F(Spmi, ItsBoardsCantDoWithoutAPowerChip) {
    // Connecting nullptr takes the power chip off the bus before the start looks for it.
    board.bus(0).connect(board.power_chip_address, nullptr);
    EXPECT_EQ(stop_while_powered([](Configurator&) {}), "hPowerSupplyDrv");
}

TEST_F(Spmi, BridgedBusesGoByTheirFullNumber) {
    powered([&](Configurator& system) {
        const auto is_b0 = [&](unsigned bus) {
            // A missing controller gives false too, since dynamic_cast passes null on; the 0
            // expected from the init rules that out.
            return dynamic_cast<CSMBusControllerHollinBridgeB0*>(system.SMBInstanceGet(bus)) !=
                   nullptr;
        };
        CSMBusController* const own = system.SMBInstanceGet(1);
        EXPECT_EQ(system.SMBInstanceGet(5), nullptr);
        // Each round replaces the controller of bus 5: the answers go false, true, false, true.
        for (const std::uint32_t revision : {0, 16, 129, 201}) {
            Pins bridge("Bridge", diary, revision);
            EXPECT_EQ(system.SmbBridgeControllerInit(5, &bridge), 0);
            EXPECT_EQ(is_b0(5), revision == 16 || revision == 201);
        }
        CSMBusController* const bridged = system.SMBInstanceGet(5);
        EXPECT_STREQ(bridged->NameGet(), "SysSmb05");
        // Bus 5 is number 1 behind its bridge, the same as the board's own bus 1. Lookup by that
        // number would mix them up.
        EXPECT_EQ(bridged->IDGet(), 1u);
        EXPECT_EQ(system.SMBInstanceGet(1), own);

        Pins unknown("Bridge", diary, 0x11);
        // The bank's revision is unsupported in each row, yet 3, 16 and 9 complain of the bus: the
        // number and the SPMI are checked before the revision.
        const std::pair<unsigned, const char*> refusals[] = {
            {3, "Sys: Invalid I2C bus 3"},
            {16, "Sys: Invalid I2C bus 16"},
            {9, "Sys SPMI_1 missing, skip bus 9"},
            {5, "Sys Unsupported chip revision 0x11"},
            {6, "Sys Unsupported chip revision 0x11"}};
        for (const auto& [bus, text] : refusals) {
            EXPECT_EQ(system.SmbBridgeControllerInit(bus, &unknown), 1);
            EXPECT_THAT(said(), HasSubstr(text));
        }
        // A refusal leaves the slot as it was: 5 keeps its controller and 6 stays empty.
        EXPECT_EQ(system.SMBInstanceGet(5), bridged);
        EXPECT_EQ(system.SMBInstanceGet(6), nullptr);
    });
}

TEST_F(Spmi, TheBridgeComesBackBeforeThePinsBehindIt) {
    run([&] {
        // The banks are declared before the Configurator and so outlive it.
        Pins first("first", diary), bridge("bridge", diary), behind("behind", diary);
        Configurator system;
        system.GpioReset();
        EXPECT_EQ(wrapper.scratch()[4 * 6], 0x5A060280u);
        for (Pins* const pins : {&first, &bridge, &behind})
            system.gpioCfg_.Append(pins, false);
        system.SmbBridgeControllerInit(6, &bridge);
        system.GpioReset();
        EXPECT_EQ(diary, "reset first, reset bridge, reset behind, ");
        // The same word read 0x5A060280 after the reset without a bridge, so the second reset has
        // set up the bridge again.
        EXPECT_EQ(wrapper.scratch()[4 * 6], 0x5A060206u);
    });
}

} // namespace
} // namespace camera::test
