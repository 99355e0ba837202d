#pragma once
// The camera's firmware in this process, with its registers and its host.

#include "camera/test_controller/test_commands.h"
#include "chip/devices/camera/camera_wrapper.h"
#include "chip/host/pellum/command_sender.h"
#include "chip/native/machine.h"
#include "pellum/version.h"
#include "platform/lindu/native/reset.h"

#include <gtest/gtest.h>

namespace camera::test {

struct CameraMachine : testing::Test {
    CameraMachine() {
        host.log().listen([this](LogKind, std::string_view line) { log += line; });
    }
    /// The answer's value.
    std::uint32_t ask(TestOpcode opcode, std::uint32_t value = 0) {
        const auto answer = io.ask(TestCommand{opcode, value});
        EXPECT_TRUE(answer.has_value());
        return answer ? answer->value : 0;
    }

    /// What the firmware does; the whole image unless a test says otherwise before the start.
    std::function<void(std::uint64_t)> firmware = lindu::reset;
    chip::Machine machine{[this](std::uint64_t argument) { firmware(argument); },
                          chip::Starts::again};
    chip::CameraWrapper wrapper{machine};
    chip::PellumHost host{machine, {wrapper.scratch(), wrapper.doorbells()}, version_record};
    chip::CommandSender io{host, "IO"};
    std::string log;
};

} // namespace camera::test
