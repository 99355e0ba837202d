/*
 * Drives `CPowerControlService` against a simulated power manager and checks what reaches its
 * registers. A base address has to be named before a domain can be switched; after that, direct
 * switching and counted users both act on the same hardware state. Tests that end in a failed
 * assertion compare its text through `stop_while_serving`, and the offending call comes last
 * because nothing after it in the body runs.
 */
#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"
#include "camera/common/services/CPowerControlService.h"
#include "camera/common/services/test/services.h"
#include "chip/devices/core/register_memory.h"
#include "platform/lindu/memory.h"

namespace {

struct PowerDomains : WithServices {
    static constexpr auto depth = PowerDomain_Id_Fiske_TARSA,
                          back_end = PowerDomain_Id_Fiske_BACK_END;
    static CPowerControlService& service() { return *CPowerControlService::instance; }
    static void name_base() {
        // The service takes a pointer, but this is the address at which the simulated board
        // answers, not memory of the test.
        service().SetPMUBaseAddress(reinterpret_cast<void*>(chip::IspPowerManager::address));
    }

    // The board's own model of the hardware, which lets a test see switching and register accesses
    // without asking the service.
    chip::IspPowerManager& manager = board.power_manager();
};

TEST_F(PowerDomains, NothingIsTouchedWithoutABaseOrForADomainThatCannotBeSwitched) {
    EXPECT_EQ(
        stop_while_serving([&] {
            const auto expect_refused = [&](_ePowerDomainId domain) {
                const std::size_t before = manager.accesses();
                // One sum covers three refusals: it is 0 when switching, status and registration
                // all return 0.
                EXPECT_EQ(service().PowerControl(domain, false) + service().GetPowerStatus(domain) +
                              service().RegisterDomainClientPriv(domain, true),
                          0);
                // Returning 0 isn't enough; a refused call mustn't even read a register.
                EXPECT_EQ(manager.accesses(), before);
            };
            service().SetPMUBaseAddress(nullptr);
            expect_refused(depth);
            name_base();
            for (const unsigned domain : {5, 7, 9})
                expect_refused(_ePowerDomainId{domain});
            // One past the last domain isn't refused but fails the range assertion, which ends the
            // body.
            service().PowerControl(PowerDomain_Id_Fiske_END, true);
        }),
        "powerDomain >= PowerDomain_Id_Fiske_START && powerDomain < PowerDomain_Id_Fiske_END");
}

TEST_F(PowerDomains, TwoUsersOfTheDepthBlockSwitchItOnAndOffOnce) {
    EXPECT_EQ(stop_while_serving([&] {
                  name_base();
                  EXPECT_FALSE(manager.on(depth));
                  // The users number 1, 2 and 1 again, so the block has to stay on through all
                  // three rounds.
                  for (const bool use : {true, true, false}) {
                      EXPECT_EQ(service().RegisterDomainClientPriv(depth, use), 1);
                      EXPECT_TRUE(manager.depth_translates() && service().GetPowerStatus(depth));
                  }
                  service().RegisterDomainClientPriv(depth, false);
                  // One power-down precedes the first user, as the block is already off once the
                  // base is named; the other follows the last user. The second user causes no
                  // further power-up.
                  EXPECT_EQ(std::pair(manager.power_ups(depth), manager.power_downs(depth)),
                            std::pair(1u, 2u));
                  // The count is already 0, so one more release fails the assertion.
                  service().RegisterDomainClientPriv(depth, false);
              }),
              "domainUserCounts[powerDomain]>0");
}

TEST_F(PowerDomains, ABaseThatIsNamedAgainLeavesTheDepthBlockAtWork) {
    serve([&] {
        name_base();
        service().PowerControl(depth, true);
        // Naming the base for the first time leaves the depth block off; doing so again mustn't
        // switch off a block in use.
        name_base();
        EXPECT_TRUE(manager.on(depth));
    });
}

TEST_F(PowerDomains, ADepthBlockThatASleepHasSwitchedOnIsSwitchedOffOrUsed) {
    serve([&] {
        name_base();
        manager.sleep();
        // Without a user, `Resume` has to switch off what the sleep left on.
        EXPECT_TRUE(service().Resume() == 1 && !manager.on(depth));
        manager.sleep();
        // The status is what the service has asked for, not what the sleep did to the hardware.
        // Switching on must then still make the block translate, though it already has power.
        EXPECT_FALSE(service().GetPowerStatus(depth));
        EXPECT_TRUE(service().PowerControl(depth, true) == 1 && manager.depth_translates());
    });
}

TEST_F(PowerDomains, AnAddressWithoutThePowerManagerIsRefused) {
    constexpr std::uint64_t similar = chip::IspPowerManager::address + 0x1000;
    // These registers report both domains as on, like a real power manager, but sit 0x1000 further
    // on. Plausible contents alone mustn't be accepted.
    chip::RegisterMemory registers("similar registers", 56);
    for (const unsigned domain : {back_end, depth})
        registers.write(power_manager::control(domain), 4, power_manager::state_on);
    machine.attach(similar, 56, registers);
    serve([&] {
        const auto name = [](std::uint64_t address) {
            return service().SetPMUBaseAddress(reinterpret_cast<void*>(address));
        };
        // Besides the look-alike, the list has a misaligned address and the last aligned word of
        // the address space. After all the refusals the right address must still be accepted.
        for (const std::uint64_t address :
             {std::uint64_t{0x8000}, chip::IspPowerManager::address + 2,
              std::uint64_t{lindu::shared_base}, ~std::uint64_t{3}, similar})
            EXPECT_FALSE(name(address) || service().IsPMUValid()) << address;
        EXPECT_TRUE(name(chip::IspPowerManager::address) && !manager.on(depth));
    });
}

TEST_F(PowerDomains, ADisabledServiceStillSwitchesOnWhatItHasSwitchedOff) {
    serve([&] {
        name_base();
        service().PowerServiceEnable(true);
        service().PowerControl(back_end, false);
        service().PowerServiceEnable(false);
        // Disabled, the service still undoes its own switching off, but the later request to
        // switch off has no effect.
        service().PowerControl(back_end, true);
        EXPECT_TRUE(manager.on(back_end));
        service().PowerControl(back_end, false);
        EXPECT_TRUE(manager.on(back_end));
    });
}

TEST_F(PowerDomains, ASlowBackEndIsWaitedForAndGetsItsWarpCoreBack) {
    serve([&] {
        name_base();
        service().PowerServiceEnable(true);
        service().PowerControl(back_end, false);
        EXPECT_FALSE(manager.on(back_end));
        // The domain reports its new state only after this many reads, which forces the service to
        // wait.
        manager.reads_to_settle = 1000;
        service().PowerControl(back_end, true);
        EXPECT_TRUE(manager.on(back_end) && CISPBESProcDrvFiske::staticWarpM3Loaded);
    });
    // The wait is reported with its full length, and no report with 999 may appear.
    EXPECT_THAT(log, testing::HasSubstr("PowerControlSet: slow bootup,  Failed with 1000 ms\n"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("999 ms")));
}

} // namespace
