// The host's commands, as far as they run no program.

#include "chip/host/pellum/debug_client.h"
#include "kernel/native/start.h"
#include "neural/common/misc/CTimeProfiler.h"
#include "neural/target/firmware.h"
#include "neural/test/firmware.h"
#include "pellum/objects/CRoot.h"
#include "platform/kedri/host_mode.h"

using testing::HasSubstr;
using testing::Not;
using NeuralCommands = NeuralFirmware;

TEST_F(NeuralCommands, TellWhatTheFirmwareIs) {
    EXPECT_EQ(host.link().wishes().channels, 7u);
    EXPECT_EQ(host.link().wishes().table_size, 44'864u);
    const auto config = host.ask<sCQelCmdConfigGet>(CQEL_CMD_CONFIG_GET).value();
    EXPECT_EQ(config.timeStampFrequency, 6'000'000u);
    EXPECT_EQ(config.streams, 3u);
    const auto limits = host.ask<sCQelCmdResourceInfo>(CQEL_CMD_RESOURCE_INFO_GET).value();
    EXPECT_THAT((std::array{limits.maxProgram, limits.maxProcess, limits.maxCallPerProcess,
                            limits.maxRequestPerPriority, limits.maxProcPerProg}),
                testing::ElementsAre(240, 496, 32, 32, 128));
    EXPECT_EQ(host.ask<sCQelCmdWord>(CQEL_CMD_MCACHE_SIZE_GET)->value, 0x300000u);
    sCQelCmdBuildInfo question{};
    std::ranges::fill(question.platform, 'x');
    const auto build = host.ask(CQEL_CMD_BUILDINFO, question).value();
    EXPECT_EQ(build.platform[31], 0);
    EXPECT_STREQ(build.platform, "kedri");
    EXPECT_STREQ(build.toolChainName, "gcc");
}

TEST_F(NeuralCommands, AreAnsweredByTheirSizesAndRules) {
    struct Case {
        std::uint16_t id;
        std::uint32_t insize, outsize;
        std::uint16_t status;
        std::uint32_t answered;
        std::vector<std::pair<std::size_t, std::uint32_t>> words = {};
    };
    constexpr std::uint32_t none = neural::no_id;
    const chip::SharedMemory memory = machine.lend(4096);
    const auto lent = static_cast<std::uint32_t>(memory.address);
    const Case cases[] = {
        {CQEL_CMD_CONFIG_GET, 16, 64, 0, 16},
        {CQEL_CMD_CONFIG_GET, 16, 12, 1, 12},
        {CQEL_CMD_CONFIG_GET, 20, 20, 1, 20},
        {CQEL_CMD_BUILDINFO, 8, 200, 0, 168},
        {CQEL_CMD_BUILDINFO, 8, 164, 1, 164},
        {CQEL_CMD_RESOURCE_INFO_GET, 24, 24, 1, 24},
        {CQEL_CMD_MCACHE_SIZE_GET, 8, 8, 1, 8},
        {CQEL_CMD_LOAD_PROGRAM, 372, 372, 1, 372},
        {CQEL_CMD_LOAD_PROGRAM, 376, 376, 1, 376},
        {CQEL_CMD_PLATFORM_INFO, 48, 48, 0, 48},
        {CQEL_CMD_POWER_DOWN, 12, 12, 1, 12},
        {CQEL_CMD_SUSPEND, 12, 8, 1, 8},
        {CQEL_CMD_RESET, 8, 8, 2, 8}, // while started
        {CQEL_CMD_STOP, 8, 8, 0, 8},
        {CQEL_CMD_RESET, 8, 8, 2, 8},       // it stays started
        {CQEL_CMD_DSID_SET, 12, 12, 1, 12}, // after a load, although that has failed
        {CQEL_CMD_START, 8, 8, 0, 8},
        {CQEL_CMD_DSID_SET, 12, 12, 0, 12},
        {CQEL_CMD_PING, 8, 32, 0, 32},
        {0x1234, 8, 8, 0, 8},
        {CQEL_CMD_IPC_ENDPOINT_SET, 36, 36, 1, 36},
        {CQEL_CMD_SET_QEL_PMU_BASE, 12, 12, 1, 12, {{8, 0x8000}}}, // the firmware's own memory
        {CQEL_CMD_SET_QEL_PMU_BASE, 12, 12, 1, 12, {{8, lent}}},   // the host's
        {CQEL_CMD_STATS_BUFFER_SIZE_GET, 24, 24, 1, 24},
        {CQEL_CMD_STATS_BUFFER_SIZE_GET, 16, 16, 1, 16}, // no such program
        {CQEL_CMD_UNLOAD_PROGRAM, 12, 12, 0, 12, {{8, none}}},
        {CQEL_CMD_UNLOAD_PROGRAM, 12, 12, 1, 12, {{8, 5}}},
        {CQEL_CMD_CREATE_PROCESS, 16, 16, 1, 16, {{8, none}}},
        {CQEL_CMD_TERMINATE_PROCESS, 16, 16, 1, 16, {{8, none}}},
        {CQEL_CMD_TERMINATE_PROCESS, 16, 16, 1, 16},
        {CQEL_CMD_PROCEDURE_CALL, 2648, 8, 1, 8, {{24, 1}, {40, 1}}},
        {CQEL_CMD_PROCEDURE_CALL, 2648, 8, 1, 8, {{24, 8}, {40, 1}}},
        {CQEL_CMD_PROCEDURE_CALL, 2700, 8, 1, 8, {{24, 2}, {40, 65}}},
        {CQEL_CMD_PROCEDURE_CALL, 128, 8, 1, 8, {{24, 2}, {40, 2}}}, // it holds one buffer
        {CQEL_CMD_CH_PROPERTY_WRITE, 20, 20, 0, 20, {{12, 0xA0}, {16, 1}}},
        {CQEL_CMD_LOAD_PROGRAM, 376, 376, 2, 376},
        {CQEL_CMD_DSID_SET, 12, 12, 0, 12}, // that was no load
        {CQEL_CMD_START, 4, 4, 0xffff, 4},  // no room for a status
    };
    for (const Case& it : cases) {
        SCOPED_TRACE(&it - cases);
        const std::size_t size = std::max(it.insize, it.outsize);
        std::fill_n(memory.data, memory.size, std::byte{0x55});
        std::fill_n(memory.data, size, std::byte{});
        auto& header = *reinterpret_cast<sCQelCmdHeader*>(memory.data);
        header = {0, it.id, 0xffff};
        for (const auto& [offset, word] : it.words)
            std::memcpy(memory.data + offset, &word, sizeof(word));

        std::optional<chip::RingMessage> answer;
        host.commands().post({static_cast<std::uint32_t>(memory.address), it.insize, it.outsize},
                             [&](const chip::RingMessage& message) { answer = message; });
        ASSERT_TRUE(host.wait([&] { return answer.has_value(); })) << machine.stop_text();
        EXPECT_EQ(header.status, it.status);
        EXPECT_EQ(answer->size, it.answered);
        EXPECT_TRUE(std::all_of(memory.data + std::max(size, sizeof(header)),
                                memory.data + memory.size,
                                [](std::byte byte) { return byte == std::byte{0x55}; }));
    }
    EXPECT_THAT(host.back_channel().events, testing::IsEmpty());
}

TEST_F(NeuralCommands, ArePrintedWhileEnabledAndTheLastSixteenLogged) {
    const auto enable = [&](std::uint32_t on) {
        return host.ask(CQEL_CMD_PRINT_ENABLE, sCQelCmdPrintEnable{{}, on})->value;
    };
    EXPECT_EQ(enable(7), 0u);
    host.tell(CQEL_CMD_PING);
    EXPECT_EQ(enable(0), 1u);
    for (int n = 0; n < 14; ++n)
        host.tell(CQEL_CMD_BOOT);
    EXPECT_THAT(log, HasSubstr("[NEXO] CMD = 0x04 [CQEL_CMD_PRINT_ENABLE] 7\n"
                               "[NEXO] CMD = 0x11 [CQEL_CMD_PING]\n"
                               "[NEXO] CMD = 0x04 [CQEL_CMD_PRINT_ENABLE] 0\n"));
    EXPECT_THAT(log, Not(HasSubstr("CQEL_CMD_BOOT")));

    chip::DebugClient debug(host.link());
    const std::string info =
        debug.report_on(pellum::debug::Command::info, debug.find("NEXO")->handle).value();
    EXPECT_THAT(info, HasSubstr("first]:\n    [00000019] -> [CH 0] 0x000010 [CQEL_CMD_BOOT]\n"));
    EXPECT_THAT(info, testing::EndsWith("[00000004] -> [CH 0] 0x000011 [CQEL_CMD_PING]\n"));
    for (const char* const name : {"NEXONotifCh02", "NEXOPoolMan", "RPCDaemon", "QelDMBusManager"})
        EXPECT_TRUE(debug.find(name)) << name;
}

struct NeuralStart : NeuralFirmware {
    void SetUp() override {}
};

TEST_F(NeuralStart, AReportCanComeWhileTheFirmwareWaitsForMemory) {
    chip::DebugClient debug(host.link());
    int shown = 0;
    host.link().serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        const auto report = debug.report_on(pellum::debug::Command::info_recursive, 0);
        if (report && report->find("OBJECT: NEXOPoolMan") != report->npos) {
            EXPECT_THAT(*report, HasSubstr("Managed buffer pools = 0\n"));
            ++shown;
        }
        return host.link().memory().answer(request);
    });
    EXPECT_TRUE(host.start()) << machine.stop_text() << log;
    EXPECT_GT(shown, 0);
}

TEST_F(NeuralCommands, DriveAProfilerIfThereIsOne) {
    on_firmware([] { new CTimeProfiler("profiler", CRoot::Instance(), 4); });
    for (const auto id :
         {CQEL_CMD_TIMEPROFILE_START, CQEL_CMD_START, CQEL_CMD_START, CQEL_CMD_TIMEPROFILE_SHOW})
        EXPECT_EQ(host.tell(id), CQEL_STATUS_SUCCESS);
    // The first START has ended the run.
    EXPECT_THAT(log,
                testing::ContainsRegex("start #0 .* end #2 .*CQEL_CMD_START @.*START PROCESSED @"));
}

TEST_F(NeuralCommands, PowerDownEndsTheFirmwareWithoutAnAnswer) {
    EXPECT_TRUE(host.power_down());
    EXPECT_EQ(host.wrapper().core().core()[0x140008], 0x10001BFC00000000u);
    EXPECT_FALSE(host.tell(CQEL_CMD_PING));
}

TEST(NeuralHostMode, BuildsItsControllerWithoutAHost) {
    chip::Machine machine([](std::uint64_t) {
        _kor_native_start();
        neural::start().Idle();
    });
    chip::NeuralHost host(machine); // only for its devices
    const chip::SharedMemory memory = machine.lend(20 << 20);
    kedri::memory_without_host = {reinterpret_cast<std::byte*>(memory.address), memory.size};
    host.hardware().power_on();
    machine.start();
    const std::string& console = host.wrapper().console().output();
    EXPECT_TRUE(host.wait([&] { return console.find("Heap used") != console.npos; })) << console;
    EXPECT_THAT(console, HasSubstr("mode = HOST"));
}
