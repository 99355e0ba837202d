#pragma once
// A firmware with its host: the kernel, the models of the hardware, and the host's drivers.

#include "chip/devices/core/wrapper.h"
#include "chip/host/korvo/korvo_services.h"
#include "chip/native/machine.h"
#include "kernel/demo/demo.h"

#include <chrono>
#include <functional>
#include <gmock/gmock.h>
#include <optional>
#include <string>
#include <vector>

namespace kernel_test {

using Power = chip::KorvoHost::Power;
using chip::Mailbox;

inline constexpr std::uint32_t endpoint = korvo_demo::endpoint;
/// For hosts that start the firmware's own endpoint later.
inline constexpr std::uint64_t all_but_own = ~(std::uint64_t{1} << endpoint);

/// A message; the addresses of lent memory count as 0.
struct Said {
    char sender;
    std::uint64_t payload;
    std::uint32_t endpoint;
    bool operator==(const Said&) const = default;
};
void PrintTo(const Said& said, std::ostream* out);
constexpr Said F(std::uint64_t payload, std::uint32_t to = 0) { return {'F', payload, to}; }
constexpr Said H(std::uint64_t payload, std::uint32_t to = 0) { return {'H', payload, to}; }

/// What the platform's hook has heard.
extern std::vector<std::uint32_t> minimum_power_states;

struct Link : testing::Test {
    void start(std::function<void()> firmware, const chip::KorvoHost::Settings& settings = {});
    void start_demo(const chip::KorvoHost::Settings& settings = {}) {
        start(korvo_demo::main, settings);
    }
    /// A firmware whose main thread does what the test wants, once the platform has started.
    void start_thread(std::function<void()> body);
    /// From now on another host drives the firmware.
    void meet(const chip::KorvoHost::Settings& settings);

    /// Has the firmware sleep until it has no power, and starts it again after some time.
    void sleep_and_wake(Power power, std::chrono::seconds asleep = {});
    /// Lets the firmware run to its end. Answers with its last words.
    std::string finish();
    /// What was said since the last call.
    std::vector<Said> take_heard() { return std::exchange(heard, {}); }

    /// A firmware that has stopped says why.
    void TearDown() override;

    std::optional<chip::Machine> machine;
    std::optional<chip::Wrapper> wrapper;
    std::optional<chip::KorvoHost> host;
    std::optional<chip::KorvoServices> services;
    std::vector<Said> heard;
};

} // namespace kernel_test
