#pragma once

#include <gmock/gmock.h>

#include "chip/native/machine.h"
#include "encoder/target/main.h"
#include "encoder/test/recording.h"

// The whole firmware with its board and host. It starts once in a process: run these tests through
// ctest, or one at a time.
class EncoderFirmware : public testing::Test {
  protected:
    void SetUp() override { ASSERT_TRUE(system.boot()) << machine.stop_text() << system.log; }
    void TearDown() override { EXPECT_FALSE(machine.stopped()) << machine.stop_text(); }

    static chip::SessionSettings small(std::uint32_t client = 1) {
        return {.client = client, .width = 48, .height = 48};
    }
    // The firmware's status, or 0 when it doesn't answer.
    template <typename Command>
    std::uint32_t ask(const Command& command) {
        const auto answer = host.ask(command);
        return answer ? answer->error : 0;
    }
    void letTimePass(std::uint64_t ticks) {
        const std::uint64_t end = machine.now() + ticks;
        Waker waker;
        machine.set_alarm(waker, end);
        host.wait([&] { return machine.now() >= end; });
        machine.set_alarm(waker, chip::Clock::never);
    }

    chip::Machine machine{[](std::uint64_t) { encoder_main(); }};
    chip::EncoderSystem system{machine};
    chip::EncoderHost& host = system.host;

  private:
    struct Waker final : chip::Alarm {
        void ring() override {}
    };
};
