// What the host sets for a camera ends with its session.

#include "camera/test/histories/Witness.h"

namespace camera::test {
namespace {

struct Setting : testing::Test {
    Sight answers() {
        // Two are measured, and odometry keeps its lists for as long as its filter lives.
        constexpr const char* others[] = {"PTS_RANGE", "TORCH_CURRENTS", "VIO_GET"};
        Sight sight;
        Witness(device, wide, sight).ask_all(others);
        return sight;
    }
    /// In all words of its record.
    void send(const wire::CommandRow& row, std::uint32_t value) {
        if (const Send table = sender_of_table(row.id)) return table(device, wide, value);
        std::vector<std::uint32_t> words(row.size / 4 + 1, value);
        words[0] = 0, words[1] = row.id, words[2] = wide;
        device.camera.ask(std::as_writable_bytes(std::span(words)).first(row.size));
    }

    /// Of all these settings, a few at once, in the session that `renew` begins.
    void expect_no_trace(auto ends, auto renew);

    Device device;
};

void Setting::expect_no_trace(auto ends, auto renew) {
    constexpr std::size_t at_once = 8;
    const unsigned value = count_from("CAMERA_SEED", 1);
    Sight before = answers();
    std::vector<std::string> sent;
    for (const wire::CommandRow& row : wire::commands) {
        if (is_setting(row) && ends(row)) {
            send(row, value);
            sent.emplace_back(row.name);
        }
        if (sent.size() < at_once && &row != std::end(wire::commands) - 1) continue;
        ASSERT_TRUE(renew());
        Sight after = answers();
        for (const auto& [name, answer] : before)
            EXPECT_EQ(after[name], answer)
                << name << " after one of " << testing::PrintToString(sent);
        before = std::move(after);
        sent.clear();
    }
}

TEST_F(Setting, LeavesNoTraceInTheNextSession) {
    expect_no_trace([](const auto&) { return true; },
                    [this] { return device.camera.stop() && device.open(); });
}

TEST_F(Setting, LeavesNoTraceWhileOtherCamerasGoOn) {
    expect_no_trace([](const auto& row) { return !outlives_its_camera(row.name); },
                    [this] { return device.renew(1 << wide | 1 << tele); });
}

} // namespace
} // namespace camera::test
