#pragma once

/// The firmware from its reset on, for tests that run it in their own process.
[[noreturn]] void encoder_main();
