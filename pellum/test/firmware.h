#pragma once
// Runs framework code in a test as an image does: on its kernel, with all pools. The body is the
// start-up context, the least urgent thread of all; it may wait like any other. GoogleTest's checks
// work inside. Each run has a process of its own: what the body leaves in variables stays there.

#include "pellum/test/kernel.h"
#include "pellum/types.h"

#include <functional>
#include <string>

namespace pellum::test {

/// The body must come back and have deleted what it has built: leaks are found.
void run(const std::function<void()>& body);

/// For a body that meets a failed check: its text. Empty when it has come back.
std::string stop_of(const std::function<void()>& body);

/// A task of the task pool that runs the body and ends.
TASK spawn(Urgency urgency, std::function<void()> body, const char* label = "TEST");

/// As a time-out of the image.
int milliseconds(int count);

/// What the logger has printed since the last run began.
std::string& log();

} // namespace pellum::test
