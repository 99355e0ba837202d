#pragma once

#include <cstdlib>
#include <random>
#include <vector>

using Bytes = std::vector<std::uint8_t>;

/// The same numbers in every run. BUS_ROUNDS in the environment makes the runs longer.
struct RandomRun {
    static unsigned rounds(unsigned usual) {
        const char* const wish = std::getenv("BUS_ROUNDS");
        return wish != nullptr ? static_cast<unsigned>(std::atoi(wish)) : usual;
    }
    unsigned below(unsigned limit) { return static_cast<unsigned>(numbers() % limit); }
    Bytes bytes(std::size_t size) {
        Bytes result(size);
        for (std::uint8_t& byte : result)
            byte = static_cast<std::uint8_t>(numbers());
        return result;
    }
    std::mt19937 numbers;
};
