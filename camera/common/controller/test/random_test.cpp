// A host that sends whatever comes to its mind.

#include "camera/common/controller/test/whole_camera.h"

namespace camera::test {

namespace {

// Sends pseudo-random commands, singly or in pairs as a set file, and wants a status back at each
// step; a stop, a sleep and a new start must then still give a camera that streams. All choices
// come from one generator through below or directly, so a seed repeats its run only as long as the
// order of the draws stays the same.
struct RandomHost : WholeCamera {
    std::uint32_t below(std::uint32_t limit) {
        // The result runs from 0 to limit - 1; a limit of 0 would divide by zero.
        return static_cast<std::uint32_t>(random() % limit);
    }

    /// Commands that name the chip's registers or end the firmware, or stage faults on purpose.
    static bool is_spared(const wire::CommandRow& row) {
        constexpr eCIspCmdID spared[] = {CISP_CMD_POWER_DOWN,
                                         CISP_CMD_SUSPEND,
                                         CISP_CMD_CH_MC_ZEPH_ISP_INFO_SET,
                                         CISP_CMD_SET_ISP_PMU_BASE,
                                         CISP_CMD_PMP_CTRL_SET,
                                         CISP_CMD_CH_PROPERTY_WRITE,
                                         CISP_CMD_FRAME_COALESCE_FREQ_SET};
        return std::ranges::count(spared, row.id) != 0;
    }

    /// Most have a record, since the others share one road; most words are small.
    std::vector<std::byte> command() {
        const wire::CommandRow* row;
        do
            row = &wire::commands[below(std::size(wire::commands))];
        // A spared row is always drawn again, a bare one with an id above 0x130 in 19 of 20 cases.
        while (is_spared(*row) ||
               (row->size == sizeof(wire::Bare) && row->id > 0x130 && below(20) != 0));
        // Four spare words leave room for the longest cut below: a row of 40 bytes gets 56, and at
        // most 47 are sent.
        std::vector<std::uint32_t> words(row->size / 4 + 4);
        for (std::uint32_t& word : words)
            word = below(8) == 0 ? static_cast<std::uint32_t>(random()) : below(4);
        words[1] = row->id;
        // One command in four names a channel from 0 to 5, so 4 and 5 go beyond the four bits of
        // the start masks.
        if (!row->is(wire::system)) words[2] = below(4) == 0 ? below(6) : wide;
        const auto bytes = std::as_bytes(std::span(words));
        // One in eight has a wrong or chance length, but at least 8 bytes, so the id in the second
        // word is always sent.
        const std::size_t size = below(8) == 0 ? 8 + below(row->size) : row->size;
        return {bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(size)};
    }

    std::mt19937 random{count_from("CAMERA_SEED", 1)};
};

} // namespace

TEST_F(RandomHost, NothingStopsTheFirmwareAndTheCameraStillStreams) {
    for (unsigned step = 0; step < count_from("CAMERA_COMMANDS", 1500); ++step) {
        if (step % 50 == 0) {
            ASSERT_TRUE(camera.start(1 | below(16)));
            camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide,
                                                         {.configuration = small_configuration});
        }
        std::vector<std::byte> next = command();
        // Only the arrival of a status counts, not its value.
        const auto status = below(10) == 0
                                ? camera.load_set_file(wide, {}, std::vector{next, command()})
                                : camera.ask(next);
        ASSERT_TRUE(status.has_value()) << "step " << step << ": " << testing::PrintToString(next);
    }

    ASSERT_TRUE(camera.stop() && system.sleep() && camera.start(0b0001));
    chip::CameraStream stream(camera, wide);
    EXPECT_TRUE(stream.configure(small_configuration) && stream.start() &&
                stream.wait_for_frames(2));
}

} // namespace camera::test
