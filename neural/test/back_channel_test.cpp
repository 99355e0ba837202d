#include "neural/common/Debug/CDebugUtility.h"
#include "neural/common/framework/CRPCClient.h"
#include "neural/test/firmware.h"

#include <numeric>

namespace {

struct NeuralBackChannel : NeuralFirmware {
    static CRPCClient& client() { return *CRPCClient::instance; }
    static void trace(std::uint32_t count) {
        static std::uint32_t number = 0;
        while (count-- != 0)
            client().TracePost2Host(3, 7, number++);
    }
    std::vector<std::size_t> group_sizes() const {
        std::vector<std::size_t> sizes;
        for (const auto& group : back.traces)
            sizes.push_back(group.size());
        return sizes;
    }
    chip::BackChannel& back = host.back_channel();
};

} // namespace

using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(NeuralBackChannel, CarriesNotifications) {
    on_firmware([] {
        std::uint16_t ids[16];
        std::ranges::fill(ids, 0xFFFF);
        ids[3] = 9, ids[15] = 4;
        client().ErrorNotification(2, 0x1122334455);
        client().signalResetNotification(true, false, ids);
        client().signalResetNotification(false, true, nullptr);
        client().PropertyWrite(neural::property::notify_power, 5);
    });
    ASSERT_EQ(back.errors.size(), 1u);
    EXPECT_EQ(std::uint64_t{back.errors[0].error}, 0x1122334455u);
    ASSERT_EQ(back.resets.size(), 2u);
    EXPECT_THAT(std::vector(back.resets[0].ids, back.resets[0].ids + back.resets[0].count),
                ElementsAre(9, 4));
    EXPECT_EQ(back.resets[0].flags, 1u);
    EXPECT_EQ(back.resets[1].flags, 2u);
    EXPECT_EQ(back.resets[1].count, 0);
    EXPECT_EQ(back.power, true);
}

TEST_F(NeuralBackChannel, KeepsMessagesInOrderWhileTheHostIsBusyAndFileNamesWithThem) {
    back.files["known"].resize(123);
    back.stall(true);
    std::uint32_t length = 0;
    int known = 1, unknown = 0;
    host.tell(CQEL_CMD_TRACE_ENABLE, 1 << 3);
    on_firmware([] { trace(1); });
    host.rest(11); // the host has the trace block, too
    begin_on_firmware([&] {
        for (std::uint64_t uuid = 0; uuid < 518; ++uuid)
            client().ProgramEvent(1, 2, 3, uuid, 1);
        known = client().FileInfo("known", 5, &length); // the last that the cache holds
        std::uint32_t ignored;
        unknown = client().FileInfo("unknown", 7, &ignored);
    });
    host.rest(50);
    EXPECT_EQ(back.waiting().size(), 8u);
    back.stall(false);
    ASSERT_TRUE(host.wait([&] { return firmware_is_done(); })) << machine.stop_text();
    ASSERT_EQ(back.events.size(), 518u);
    for (std::size_t n = 0; n < back.events.size(); ++n) {
        ASSERT_EQ(back.events[n].uuid, n);
        ASSERT_EQ(back.events[n].header.tag >> 16, n + 1);
    }
    EXPECT_EQ(std::tuple(known, length, unknown), std::tuple(0, 123u, -1));
}

TEST_F(NeuralBackChannel, BelievesNeitherTagsNorAddresses) {
    back.stall(true);
    std::uint32_t length = 77;
    int result = 0;
    begin_on_firmware([&] {
        for (std::uint64_t uuid = 0; uuid < 3; ++uuid)
            client().ProgramEvent(0, 0, 0, uuid, 1);
        result = client().FileInfo("any", 3, &length);
    });
    ASSERT_TRUE(host.wait([&] { return back.waiting().size() == 4; }));
    const auto held = std::exchange(back.waiting(), {});
    machine.memory(held[3].address, 4)[1] = std::byte{0xff}; // beyond the map
    chip::Channel& channel = host.link().channel("IO_T2H");
    for (const std::uint32_t address :
         {held[0].address, held[0].address, held[1].address + 4, held[3].address})
        channel.send({address, 32, 32});
    ASSERT_TRUE(host.wait([&] { return firmware_is_done(); })) << machine.stop_text();
    EXPECT_EQ(std::tuple(result, length), std::tuple(-1, 77u));
    EXPECT_THAT(log, HasSubstr("which it doesn't have"));

    back.stall(false);
    on_firmware([] { client().signalResetNotification(true, true, nullptr); });
    host.rest(1);
    EXPECT_EQ(back.resets.size(), 1u);
}

TEST_F(NeuralBackChannel, TracesGoInGroupsWhenFullOrAfterAWhile) {
    on_firmware([] { trace(5); }); // their class isn't enabled
    host.tell(CQEL_CMD_TRACE_ENABLE, 1 << 3);
    host.set(neural::property::trace_flush_time, 20);
    host.set(neural::property::trace_flush_time, 30); // too long
    on_firmware([] { trace(65); });
    host.rest(19);
    EXPECT_THAT(group_sizes(), ElementsAre(64));
    host.rest(2);
    ASSERT_THAT(group_sizes(), ElementsAre(64, 1));
    EXPECT_EQ(back.traces[1][0].code, 0x307u);
    EXPECT_EQ(back.traces[1][0].words[0], 69u);

    // While the host has the block, eight groups wait and the rest is dropped.
    back.traces.clear();
    back.stall(true);
    on_firmware([] { trace(9 * 64 + 10); });
    EXPECT_THAT(log, HasSubstr("[Can't post]"));
    EXPECT_THAT(log, HasSubstr("All 8 of trace buffer cache is used"));
    back.stall(false);
    host.rest(30);
    EXPECT_EQ(group_sizes(), std::vector<std::size_t>(9, 64));
    EXPECT_EQ(back.traces.back().back().words[0], 70u + 9 * 64 - 1);
}

TEST_F(NeuralBackChannel, SelfTestReturnsItsFilesIntact) {
    const std::pair<std::string, std::size_t> files[] = {{"operationbuf.bin", 320},
                                                         {"actionbuf.bin", 832},
                                                         {"iobuf0.bin", 256000},
                                                         {"iobuf1.bin", 1433600},
                                                         {"iobuf2.bin", 200704}};
    const std::size_t lent = host.link().memory().blocks().size();
    host.tell(CQEL_CMD_SET_QEL_RPC_CHECK_CMD, 1);
    host.tell(CQEL_CMD_PING);
    EXPECT_THAT(log, HasSubstr("CRPCClient is down")); // there are no files yet

    std::mt19937 random(3);
    for (const auto& [name, size] : files) {
        back.files[name].resize(size);
        std::ranges::generate(back.files[name], [&] { return static_cast<std::byte>(random()); });
    }
    EXPECT_EQ(host.tell(CQEL_CMD_SET_QEL_RPC_CHECK_CMD, 1), CQEL_STATUS_SUCCESS);
    for (int round = 0; round < 100; ++round)
        for (const auto& [name, size] : files) {
            const std::string copy = "ref" + std::to_string(round) + "/" + name;
            ASSERT_TRUE(host.wait([&] { return back.files.contains(copy); })) << copy << log;
            ASSERT_EQ(back.files[copy].size(), size);
            ASSERT_EQ(std::memcmp(back.files[copy].data(), back.files[name].data(), size), 0)
                << copy;
            back.files.erase(copy);
        }
    host.tell(CQEL_CMD_PING);
    EXPECT_EQ(back.files.size(), 5u);
    EXPECT_EQ(host.link().memory().blocks().size(), lent);
}
