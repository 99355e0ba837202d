// A host that sends whatever comes to its mind, much at once, looks at the answers late, and is
// short of memory.

#include "camera/bases/command.h"
#include "camera/controller/test/any_property.h"
#include "camera/controller/test/whole_camera.h"
#include "chip/host/camera/preview_stream.h"
#include "pellum/board.h"

namespace camera::test {

namespace {

struct RandomHost : WholeCamera {
    void SetUp() override {
        WholeCamera::SetUp();
        std::cout << "CAMERA_SEED=" << seed << std::endl;
        system.host.serve("SHAREDMALLOC", [this](const chip::RingMessage& request) {
            const bool asks = request.address == 0 && request.size != 0;
            if (isShort && asks && ++requests % 2 == 0)
                return chip::RingMessage{0, 0, request.argument};
            return system.host.memory().answer(request);
        });
    }
    void look_away() {
        machine.run_until(below(50) * 24'000ull, [] { return false; });
    }
    /// Sends them all before it looks. False: some answer is missing. A second one for the same
    /// command stops the host.
    bool ask_all(const std::vector<std::vector<std::byte>>& commands) {
        for (const auto& it : commands)
            waitsFor += camera.commands().send(it, it.size(), [this](auto) { --waitsFor; });
        if (below(4) == 0) look_away();
        return system.host.wait([this] { return waitsFor == 0; });
    }
    std::vector<std::vector<std::byte>> several() {
        std::vector<std::vector<std::byte>> commands(1 + below(4));
        std::ranges::generate(commands, [this] { return command(); });
        return commands;
    }

    std::uint32_t below(std::uint32_t limit) {
        return static_cast<std::uint32_t>(random() % limit);
    }

    /// No address in the window that has no memory: that is a bus error, which no firmware
    /// foresees.
    std::uint32_t anywhere() {
        const auto word = static_cast<std::uint32_t>(random());
        return pellum::board.shares(word, 1) ? 0 : word;
    }

    /// Commands that name the chip's registers or end the firmware, or stage faults on purpose.
    static bool is_spared(const wire::CommandRow& row) {
        constexpr eCIspCmdID spared[] = {CISP_CMD_POWER_DOWN, CISP_CMD_SUSPEND,
                                         CISP_CMD_CH_MC_ZEPH_ISP_INFO_SET,
                                         CISP_CMD_SET_ISP_PMU_BASE, CISP_CMD_PMP_CTRL_SET};
        return std::ranges::count(spared, row.id) != 0;
    }

    static constexpr std::uint32_t to_group = 1u << 31; ///< below it, the mask of the cameras

    /// Most have a record, since the others share one road; most words are small.
    std::vector<std::byte> command() {
        const wire::CommandRow* row;
        do
            row = below(5) == 0 ? wire::find(CISP_CMD_CH_PROPERTY_WRITE + below(2))
                                : &wire::commands[below(std::size(wire::commands))];
        while (is_spared(*row) ||
               (row->size == sizeof(wire::Bare) && row->id > 0x130 && below(20) != 0));
        std::vector<std::uint32_t> words(row->size / 4 + 4);
        for (std::uint32_t& word : words)
            word = below(8) == 0 ? anywhere() : below(3) == 0 ? below(1500) : below(4);
        words[1] = row->id;
        if (!row->is(wire::system)) words[2] = below(4) == 0 ? below(6) : wide;
        const bool hasGroup = !row->is(wire::system) && row->id != CISP_CMD_REG_FILE_LOAD;
        if (hasGroup && below(4) == 0) words[2] |= to_group | below(16) << 16;
        if (row->id == CISP_CMD_CH_PROPERTY_WRITE || row->id == CISP_CMD_CH_PROPERTY_READ)
            words[3] = any_property([this](std::uint32_t limit) { return below(limit); });
        const auto bytes = std::as_bytes(std::span(words));
        const std::size_t size = below(8) == 0 ? 8 + below(row->size) : row->size;
        return {bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(size)};
    }

    const unsigned seed = count_from("CAMERA_SEED", 2);
    std::mt19937 random{seed};
    unsigned requests = 0, waitsFor = 0;
    bool isShort = false; ///< it refuses every second request for memory
};

} // namespace

TEST_F(RandomHost, NothingStopsTheFirmwareAndTheCameraStillStreams) {
    system.host.patience *= 4; // up to four commands at once may wait for a silent sensor
    for (unsigned step = 0; step < count_from("CAMERA_COMMANDS", 1500); ++step) {
        if (step % 50 == 0) {
            ASSERT_TRUE(camera.start(1 | below(16)));
            camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide,
                                                         {.configuration = small_configuration});
        }
        const auto next = several();
        ASSERT_TRUE(below(10) == 0 ? camera.load_set_file(wide, {}, next).has_value()
                                   : ask_all(next))
            << "step " << step << ": " << testing::PrintToString(next);
    }

    ASSERT_TRUE(camera.stop() && system.sleep() && camera.start(0b0001));
    camera.ask<CISP_CMD_CH_YUV_REPLAY_ENABLE>(wide); // it outlives a stop
    chip::CameraStream stream(camera, wide);
    // A replay that the host has asked for lasts until a stop.
    stream.configure(small_configuration) && stream.start() && stream.stop();
    EXPECT_TRUE(stream.configure(small_configuration));
    // The capture filter keeps the host's wishes through a stop, and a slave stays one.
    constexpr std::uint32_t recovery = 0x500; // some of its bits ask for no frames
    constexpr std::uint32_t monitor_end = 0xF01, link_filter = 0x50A, sensor_interface = 0x508;
    camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, recovery, 1});
    for (const std::uint32_t property : {monitor_end, link_filter, sensor_interface})
        camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, property, 0});
    camera.ask<CISP_CMD_CH_SENSOR_CUSTOM_SETTING_CONFIG>(wide);
    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = 0});
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_FRAME_SKIPPING_RATIO>(wide, {.value = 1}) &&
                stream.start() && stream.wait_for_frames(2));
}

TEST_F(RandomHost, SettingsDontStopAStream) {
    // These end a stream, or starve it.
    const auto disturbs = [](const std::vector<std::byte>& bytes) {
        const auto id = load<sCIspControllerCmdHdr>(bytes.data()).id;
        return wire::find(id)->is(wire::system) ||
               (id >= CISP_CMD_CH_START && id <= CISP_CMD_CH_BUFFER_POOL_CONFIG_SET);
    };
    // A still's preparation waits up to 240 frames for a flash, and frames may come at 2 a second.
    system.host.patience *= 25;
    machine.limit_time(std::chrono::hours(10));
    chip::PreviewStream stream(camera, wide);
    system.board.front_end().set_detail(chip::Detail::none);
    system.board.isp().set_detail(chip::Detail::none);
    ASSERT_TRUE(camera.start(0b0011) && stream.configure(small_configuration, 1008, 756) &&
                stream.start());
    for (unsigned step = 0; step < count_from("CAMERA_COMMANDS", 1500); ++step) {
        std::vector<std::byte> next = command();
        if (disturbs(next)) continue;
        const std::string sent = testing::PrintToString(
            std::vector(next.begin(), next.begin() + std::min(std::ssize(next), 40l)));
        ASSERT_TRUE(camera.ask(next).has_value()) << "step " << step << ": " << sent;
        if (step % 20 == 0) pass(20);
    }
    EXPECT_GT(stream.pictures(), 0u);
    EXPECT_TRUE(camera.stop());
}

TEST_F(RandomHost, BuffersComeBackOnceWhateverBecomesOfTheirStream) {
    ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
    std::deque<chip::CameraStream> streams;
    for (const std::uint16_t channel : {wide, tele})
        ASSERT_TRUE(streams.emplace_back(camera, channel)
                        .configure(channel == wide ? small_configuration : 0));
    const auto bare = [](eCIspCmdID id, std::uint16_t channel) {
        std::vector<std::byte> bytes(wire::find(id)->size);
        const sCIspControllerCmdHdrCh header = {.id = id, .dest = {channel}};
        std::memcpy(bytes.data(), &header, sizeof(header));
        return bytes;
    };
    constexpr eCIspCmdID orders[] = {CISP_CMD_CH_START,
                                     CISP_CMD_CH_STOP,
                                     CISP_CMD_CH_BUFFER_RETURN,
                                     CISP_CMD_CH_BUFFER_RECYCLE_START,
                                     CISP_CMD_CH_BUFFER_RECYCLE_STOP,
                                     CISP_CMD_CH_STANDBY};
    isShort = true;
    for (unsigned step = 0; step < count_from("CAMERA_COMMANDS", 1500); ++step) {
        const std::uint16_t channel = below(2) ? wide : tele;
        if (below(3) == 0 && camera.lent(channel) < 24) {
            ASSERT_TRUE(camera.lend(channel, CISP_POOL_META, 1 + below(3),
                                    {streams[channel].info().metaData.size}));
        }
        std::vector<std::vector<std::byte>> next(1 + below(3));
        for (auto& each : next)
            each = bare(orders[below(std::size(orders))], channel);
        ASSERT_TRUE(ask_all(next)) << "step " << step;
        look_away();
    }
    isShort = false;
    for (const std::uint16_t channel : {wide, tele}) {
        EXPECT_TRUE(ask_all({bare(CISP_CMD_CH_BUFFER_RECYCLE_STOP, channel)}));
        EXPECT_TRUE(camera.stop_channel(channel));
    }
    ASSERT_TRUE(camera.stop() && camera.start(1 << wide));
    chip::CameraStream stream(camera, wide);
    EXPECT_TRUE(stream.configure(small_configuration) && stream.start() &&
                stream.wait_for_frames(3) && stream.stop());
}

} // namespace camera::test
