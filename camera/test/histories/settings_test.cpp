// What the host sets for a camera ends with its session.

#include "camera/test/histories/Witness.h"

namespace camera::test {
namespace {

/// How the module is built and driven, and the frequencies that leave the radio alone: the host
/// tells these once.
constexpr eCIspCmdID kept[] = {
    CISP_CMD_CH_CAMERA_MIPI_FREQ_SELECT,       CISP_CMD_CH_CAMERA_PIX_FREQ_SELECT,
    CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQ_SELECT, CISP_CMD_CH_AF_SOFTLANDING_SET,
    CISP_CMD_CH_FOCUS_STEP_SIZE_SET,           CISP_CMD_CH_CAMERA_APS_CLAMPING_MODE_SET};

struct Setting : testing::Test {
    static bool is_setting(const wire::CommandRow& row) {
        return !row.is(wire::query) && !row.is(wire::system) && row.size > sizeof(wire::Bare) &&
               (row.id < CISP_CMD_CH_START || row.id > CISP_CMD_CH_BUFFER_POOL_CONFIG_SET) &&
               std::ranges::count(kept, row.id) == 0;
    }
    Sight answers() {
        constexpr const char* measured[] = {"PTS_RANGE", "TORCH_CURRENTS"};
        Sight sight;
        Witness(device, wide, sight).ask_all(measured);
        return sight;
    }
    /// In all words of its record.
    void send(const wire::CommandRow& row, std::uint32_t value) {
        std::vector<std::uint32_t> words(row.size / 4 + 1, value);
        words[0] = 0, words[1] = row.id, words[2] = wide;
        device.camera.ask(std::as_writable_bytes(std::span(words)).first(row.size));
    }

    Device device;
};

TEST_F(Setting, LeavesNoTraceInTheNextSession) {
    constexpr std::size_t at_once = 8;
    const unsigned value = count_from("CAMERA_SEED", 1);
    Sight before = answers();
    std::vector<std::string> sent;
    for (const wire::CommandRow& row : wire::commands) {
        if (is_setting(row)) {
            send(row, value);
            sent.emplace_back(row.name);
        }
        if (sent.size() < at_once && &row != std::end(wire::commands) - 1) continue;
        ASSERT_TRUE(device.camera.stop() && device.open());
        Sight after = answers();
        for (const auto& [name, answer] : before)
            EXPECT_EQ(after[name], answer)
                << name << " after one of " << testing::PrintToString(sent);
        before = std::move(after);
        sent.clear();
    }
}

} // namespace
} // namespace camera::test
