#pragma once

#include <array>
#include <cstddef>
#include <future>

namespace trainer {

inline constexpr std::size_t workers = 4;

/// However fast each of them is, the result is the same.
void side_by_side(const auto& work) {
    std::array<std::future<void>, workers> running;
    for (std::size_t worker = 0; worker < workers; ++worker)
        running[worker] = std::async(std::launch::async, work, worker);
    for (std::future<void>& each : running)
        each.get();
}

} // namespace trainer
