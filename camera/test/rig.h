#pragma once
// Runs a test's code as a task of the camera's firmware: in the real environment, with a host, and
// with the models of wrapper and board. Link camera_test_rig in place of the firmware's own start.
// One run to a test; GoogleTest's checks work inside.

#include "chip/devices/camera/camera_board.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/native/machine.h"

#include <gtest/gtest.h>

namespace camera::test {

struct Rig : testing::Test {
    Rig();

    /// The body must come back.
    void run(const std::function<void()>& body) { EXPECT_EQ(stop_of(body), "") << log; }
    /// For a body that meets a failed check: its text.
    std::string stop_of(const std::function<void()>& body);

    chip::Machine machine;
    chip::CameraWrapper wrapper{machine};
    chip::CameraBoard board{machine, wrapper};
    chip::PellumHost host;
    chip::PellumHost::Offer offer; ///< with the board's identifier and the boot arguments
    std::string log;               ///< of the body, whole when it has come back
};

} // namespace camera::test
