#pragma once
// The camera's whole firmware in this process, on a board with its cameras, and its host.

#include "chip/host/camera/camera_stream.h"
#include "chip/host/camera/camera_system.h"
#include "chip/native/machine.h"
#include "pellum/version.h"
#include "platform/lindu/native/reset.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace camera::test {

inline constexpr std::uint16_t wide = 0, tele = 1, front = 2, infrared = 3;
inline constexpr std::uint32_t small_configuration = 6; ///< of the wide camera
inline constexpr std::uint32_t binned = 8; ///< likewise; it has a quarter of the pixels
inline constexpr eCIspCmdStatus done = CISP_STATUS_DONE, failed = CISP_STATUS_FAILED,
                                not_now = CISP_STATUS_NOT_NOW;

struct CameraDevice {
    explicit CameraDevice(std::uint32_t board_id) : system(machine, version_record, board_id) {
        system.host.log().listen([this](LogKind, std::string_view line) { log += line; });
    }
    /// Lets the firmware run, and the host fetch its log.
    void pass(unsigned milliseconds) {
        const std::uint64_t end = machine.now() + milliseconds * 24'000ull;
        while (machine.now() < end && !machine.stopped())
            system.host.wait([&] { return machine.now() >= end; });
    }

    chip::Machine machine{lindu::reset, chip::Starts::again};
    chip::CameraSystem system;
    chip::CameraHost& camera = system.camera;
    std::string log;
};

template <std::uint32_t board_id>
struct OnBoard : testing::Test, CameraDevice {
    OnBoard() : CameraDevice(board_id) {}
    void SetUp() override { ASSERT_TRUE(system.boot()); }
    void TearDown() override {
        EXPECT_EQ(machine.stop_text(), "");
        constexpr std::size_t shown = 4000;
        if (HasFailure()) std::cout << log.substr(log.size() - std::min(log.size(), shown));
    }
};
using WholeCamera = OnBoard<194>;

/// A command as a set file holds it.
template <eCIspCmdID id>
std::vector<std::byte> bytes_of(std::uint16_t channel, wire::RecordOf<id> record) {
    record.header.id = id;
    record.header.dest.channel = channel;
    const auto bytes = std::as_bytes(std::span(&record, 1));
    return {bytes.begin(), bytes.end()};
}

/// A long run takes its count from the environment.
inline unsigned count_from(const char* variable, unsigned usual) {
    const char* const text = std::getenv(variable);
    return text != nullptr ? static_cast<unsigned>(std::atoi(text)) : usual;
}

} // namespace camera::test
