// What becomes of commands on their way to a handler.

#include "camera/controller/test/whole_camera.h"

namespace camera::test {

namespace {

bool has_no_answer(std::uint32_t id) {
    return id == CISP_CMD_POWER_DOWN || id == CISP_CMD_CH_MC_ZEPH_ISP_INFO_SET;
}

struct Intake : WholeCamera {
    /// A record of zeros, as long as the list says.
    chip::CameraHost::Status ask_blank(std::uint32_t id, std::uint16_t channel = 0) {
        const wire::CommandRow* const row = wire::find(id);
        std::vector<std::byte> command(row != nullptr ? row->size : sizeof(wire::Bare));
        const sCIspControllerCmdHdrCh header = {.id = static_cast<std::uint16_t>(id),
                                                .dest = {channel}};
        std::memcpy(command.data(), &header, std::min(sizeof(header), command.size()));
        return camera.ask(command);
    }
    void ask_every_identifier() {
        const unsigned step = count_from("CAMERA_IDENTIFIER_STEP", 61); // between unnamed ones
        for (std::uint32_t id = 0; id <= 0xFFFF; ++id) {
            const bool changes_state =
                id == CISP_CMD_START || id == CISP_CMD_STOP || id == CISP_CMD_SUSPEND;
            if (has_no_answer(id) || changes_state || (wire::find(id) == nullptr && id % step != 0))
                continue;
            ASSERT_TRUE(ask_blank(id).has_value()) << std::hex << id;
        }
    }
};

} // namespace

TEST_F(Intake, BeforeTheStartMostCommandsAreNotAccepted) {
    unsigned refused = 0, early = 0;
    for (const wire::CommandRow& row : wire::commands) {
        if (row.is(wire::system)) continue;
        const auto status = ask_blank(row.id);
        refused += status == not_now;
        if (!row.is(wire::early) || row.is(wire::now)) continue;
        ++early;
        EXPECT_EQ(status, failed) << row.name;
    }
    EXPECT_EQ(std::size(wire::commands), 851u);
    EXPECT_EQ(refused, 779u);
    EXPECT_EQ(early, 10u);
}

TEST_F(Intake, EveryIdentifierIsAnswered) {
    ask_every_identifier();
    ASSERT_TRUE(camera.start(0b0001));
    ask_every_identifier();
}

TEST_F(Intake, TwoCommandsGetNoAnswer) {
    EXPECT_EQ(ask_blank(CISP_CMD_CH_MC_ZEPH_ISP_INFO_SET), std::nullopt);
    EXPECT_TRUE(camera.ask<CISP_CMD_CONFIG_GET>());
    bool answered = false;
    const sCIspControllerCmdHdr command = {.id = CISP_CMD_POWER_DOWN};
    camera.commands().send(std::as_bytes(std::span(&command, 1)), sizeof(command),
                           [&](auto) { answered = true; });
    EXPECT_TRUE(system.host.wait_for_sleep());
    EXPECT_FALSE(answered);
}

TEST_F(Intake, TellsItsConfiguration) {
    const auto config = camera.ask<CISP_CMD_CONFIG_GET>();
    ASSERT_TRUE(config);
    EXPECT_EQ(config->timestampFrequency, 6'000'000u);
    EXPECT_EQ(config->channels, 4u);
    EXPECT_THAT(config->protocol, testing::ElementsAre(7, 0, 1));
}

TEST_F(Intake, WhatTheCameraTellsOfItselfIsAsLongAsItsRecordAndAllElseAsTheHostsRoom) {
    sCIspControllerCmdHdr header = {};
    const auto answer_size = [&](std::uint16_t id, std::size_t room) {
        std::vector<std::byte> command(wire::find(id)->size);
        header = {.id = id};
        std::memcpy(command.data(), &header, sizeof(header));
        std::size_t size = 0;
        camera.commands().send(command, room, [&](std::span<const std::byte> answer) {
            size = answer.size();
            std::memcpy(&header, answer.data(), sizeof(header));
        });
        EXPECT_TRUE(system.host.wait([&] { return size != 0; }));
        return size;
    };
    for (const std::uint16_t id : {0x03, 0x04, 0x06, 0x0F, 0x16, 0x19, 0x1A, 0x1B, 0x1D}) {
        const std::size_t size = wire::find(id)->size;
        EXPECT_EQ(answer_size(id, size + 100), size) << wire::find(id)->name;
    }
    ASSERT_TRUE(camera.start(0b0001));
    for (const std::uint16_t id : {0x3200, 0x3201, 0x4605})
        for (const std::size_t room : {sizeof(header), std::size_t{64}}) {
            EXPECT_EQ(answer_size(id, room), room) << wire::find(id)->name;
            EXPECT_EQ(header.status, id == 0x4605 ? failed : done) << "no hub knows the rate";
        }
}

TEST_F(Intake, NobodyElseCommandsTheBridgeToTheCamerasBuses) {
    const auto write = [&](std::uint8_t slave, std::uint16_t address) {
        return camera
            .ask<CISP_CMD_SPMI_WRITE>(
                {.slave = slave, .address = address, .addressLength = 2, .dataLength = 2})
            .status;
    };
    for (const std::uint16_t fifo : {0x30DF, 0x32E1}) {
        EXPECT_EQ(write(9, fifo), failed);
        EXPECT_EQ(write(8, fifo), done);
    }
    EXPECT_EQ(write(9, 0x32E2), done);
}

TEST_F(Intake, WithoutAStatisticsMasterOrBuffersThereIsNothingToDo) {
    EXPECT_TRUE(camera.ask<CISP_CMD_STATS_MASTER_SET>({.channel = 0xFFFFFFFF, .mode = 1}));
    for (const eCIspCmdID id : {CISP_CMD_CH_BUFFER_RETURN, CISP_CMD_CH_BUFFER_RECYCLE_START,
                                CISP_CMD_CH_BUFFER_RECYCLE_STOP})
        EXPECT_EQ(ask_blank(id, tele), done) << wire::find(id)->name;
}

TEST_F(Intake, WrongSizesChannelsAndMissingSubsystemsFailAndLeaveThePayload) {
    ASSERT_TRUE(camera.start(0b0001));
    auto select = bytes_of<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {});
    EXPECT_EQ(camera.ask(select, select.size() - 1), failed);
    EXPECT_EQ(camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(4).status, failed);
    EXPECT_EQ(camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(tele).status, failed); // not set up
    EXPECT_EQ(camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = 99}).status,
              failed);
    EXPECT_EQ(camera.ask<CISP_CMD_CH_START>(wide).status, failed); // without a configuration

    for (const std::uint16_t id : {0x4603, 0x4604, 0x4605, 0x300A, 0x300B}) {
        std::vector<std::byte> command(wire::find(id)->size + 16, std::byte{0x5A});
        const sCIspControllerCmdHdrCh header = {.id = id};
        std::memcpy(command.data(), &header, sizeof(header));
        EXPECT_EQ(camera.ask(command), failed) << std::hex << id;
        EXPECT_THAT(std::span(command).subspan(sizeof(header)), testing::Each(std::byte{0x5A}));
    }
}

using TabletBoard = OnBoard<0xA7>;
TEST_F(TabletBoard, AStartWithoutAMaskTakesTheBoardsCameras) {
    ASSERT_TRUE(camera.ask<CISP_CMD_PRINT_ENABLE>({.enable = 1}));
    EXPECT_TRUE(camera.ask<CISP_CMD_START>());
    pass(10);
    EXPECT_THAT(log, testing::HasSubstr("mode 0 (0xd)"));
}

using UnknownBoard = OnBoard<0x26>;
TEST_F(UnknownBoard, AStartWithoutAMaskFails) {
    EXPECT_EQ(camera.ask<CISP_CMD_START>().status, failed);
}

TEST_F(Intake, ASetFileActsOnTheLoadingChannelUntilARecordFails) {
    ASSERT_TRUE(camera.start(0b0001));
    const auto ideal = [](std::uint16_t ratio) {
        return bytes_of<CISP_CMD_CH_COLOR_CAL_IDEAL_SET>(infrared,
                                                         {.ratios = {ratio, ratio, ratio, ratio}});
    };
    const auto ratio = [&] {
        return camera.ask<CISP_CMD_CH_COLOR_CAL_IDEAL_GET>(wide)->ratios.hiCCTbg;
    };
    EXPECT_EQ(camera.load_set_file(wide, {}, std::vector{ideal(1), ideal(2)}), done);
    EXPECT_EQ(ratio(), 2);
    EXPECT_EQ(camera.load_set_file(wide, {}, std::vector{ideal(3), ideal(0), ideal(4)}), failed);
    EXPECT_EQ(ratio(), 3);

    // A file that would load another, or has a stump of a record, doesn't begin.
    for (const auto& last :
         {bytes_of<CISP_CMD_CH_SET_FILE_LOAD>(wide, {}), std::vector<std::byte>(5)})
        EXPECT_EQ(camera.load_set_file(wide, {}, std::vector{ideal(5), last}), failed);
    EXPECT_EQ(camera.ask<CISP_CMD_CH_SET_FILE_LOAD>(wide, {.address = 16, .size = 100}).status,
              failed);
    EXPECT_EQ(ratio(), 3);
}

} // namespace camera::test
