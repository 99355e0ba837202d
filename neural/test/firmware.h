#pragma once
// The whole firmware with its host, in this process: one test a process, as ctest runs them.

#include "chip/host/neural/neural_host.h"
#include "chip/native/machine.h"

#include <gmock/gmock.h>

struct NeuralFirmware : testing::Test {
    NeuralFirmware();
    void SetUp() override { ASSERT_TRUE(host.start()) << machine.stop_text() << log; }

    /// Has a task of the firmware's run it, less urgent than all others; the first comes back at
    /// once.
    void begin_on_firmware(std::function<void()> body);
    void on_firmware(std::function<void()> body);
    bool firmware_is_done() const { return !body_; }

    std::string log;
    chip::Machine machine{[this](std::uint64_t) { firmware(); }, chip::Starts::again};
    chip::NeuralHost host{machine};

  private:
    void firmware();
    static void task();

    std::function<void()> body_;
    long wake_ = 0;
};
