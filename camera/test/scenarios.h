#pragma once
// Lending, debugging and dumps through the host's drivers: the same against the firmware in a
// test's process and against the image. Each says what has gone wrong.

#include "chip/host/pellum/command_sender.h"

namespace camera::test {

struct Started {
    chip::PellumHost& host;
    chip::CommandSender& io;
    const std::string& log;
    std::size_t rounds; ///< of random runs
    std::uint64_t seed; ///< not 0
};

struct Scenario {
    const char* name;
    bool (*is_so)(const Started& it);
    std::size_t rounds = 0;
};
extern const std::span<const Scenario> scenarios;

} // namespace camera::test
