// Binding the camera's link, without a camera. camera/neighbour/ has both firmwares.

#include "chip/host/neural/program_writer.h"
#include "neural/test/firmware.h"
#include "pellum/hardware/CMMU.h"

namespace {

struct NeuralLink : NeuralFirmware {
    std::uint16_t status_of(eCQelCmdID id, const sCQelCmdIpcEndpoint& it) {
        return host.ask(id, it).value().header.status;
    }
    sCQelCmdIpcEndpoint endpoint() {
        constexpr std::uint32_t length = 0x4000;
        const auto ring = [this] {
            return static_cast<std::uint32_t>(machine.lend(length).address);
        };
        return {{}, 0, ring(), length, ring(), length, 0xfb40090c, 0x40};
    }
    std::size_t wired_ranges() {
        host.rest(1);
        return CMMU::Instance()->WiredRanges();
    }
};

TEST_F(NeuralLink, ANetworkWithoutRoomLeavesItsSlotEmpty) {
    const chip::NeuralProgram program = chip::write_program({{{1, 1, 1}, {{}}}});
    const sCQelCmdProgramLoad load = program.place(machine.lend(program.size()));
    for (int n = 0; n < 249; ++n)
        ASSERT_TRUE(host.load(load));
    const std::size_t blocks = host.link().memory().blocks().size();

    EXPECT_EQ(status_of(CQEL_CMD_IPC_ENDPOINT_SET, endpoint()), CQEL_STATUS_SUCCESS);
    host.set(neural::property::print_server_programs, 0);
    host.rest(1);
    EXPECT_THAT(log, testing::HasSubstr("slot 8 stays empty"));
    EXPECT_THAT(log, testing::HasSubstr("kesto_attr, compiler"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("z415_od, compiler")));
    // The TDs and the process of each of the seven.
    EXPECT_EQ(host.link().memory().blocks().size(), blocks + 2 * 7);
}

TEST_F(NeuralLink, OnlyTheRingsThatAreBoundStayWired) {
    ASSERT_EQ(status_of(CQEL_CMD_IPC_ENDPOINT_SET, endpoint()), CQEL_STATUS_SUCCESS);
    const std::size_t bound = wired_ranges();
    EXPECT_EQ(status_of(CQEL_CMD_IPC_ENDPOINT_UNSET, endpoint()), CQEL_STATUS_SUCCESS);
    EXPECT_EQ(wired_ranges(), bound - 2);

    using Endpoint = sCQelCmdIpcEndpoint;
    for (const auto& [field, value] : {std::pair{&Endpoint::writeBufAddr, 0x100u},
                                       {&Endpoint::readBufLen, 64},
                                       {&Endpoint::doorBellReg, 0xfffffff0}}) {
        Endpoint it = endpoint();
        it.*field = value;
        EXPECT_EQ(status_of(CQEL_CMD_IPC_ENDPOINT_SET, it), CQEL_STATUS_FAILURE) << value;
        EXPECT_EQ(wired_ranges(), bound - 2) << value;
    }
}

} // namespace
