/*
 * Gives tests a fixture that creates the services, runs a body while they exist and destroys them
 * afterwards; `serve` expects no stop, while `stop_while_serving` returns the stop's text.
 */
#pragma once
// Runs a test's code while the services exist.

#include "camera/common/services/CServices.h"
#include "camera/test/rig.h"

#include <gmock/gmock.h>

namespace camera::test {

struct WithServices : Rig {
    void serve(const std::function<void()>& body) {
        EXPECT_EQ(stop_while_serving(body), "") << log;
    }
    std::string stop_while_serving(const std::function<void()>& body) {
        return stop_of([&] {
            const CServices services("Services", nullptr);
            body();
        });
    }
};

} // namespace camera::test

using camera::test::WithServices;
using testing::ElementsAre;
