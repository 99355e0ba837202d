#pragma once
// Requests as a host might send them that is out of its mind: any command, any size, and words that
// are small, huge, or handles that the agent knows. Needs no test framework, so it serves for
// images.

#include "pellum/debug/wire.h"

#include <cstring>
#include <span>
#include <vector>

namespace pellum::test {

class RandomRequests {
  public:
    static constexpr std::size_t longest = 192;
    /// What lies behind a request.
    static constexpr std::byte guard{0xa5};

    RandomRequests(std::vector<std::uint32_t> handles, std::uint64_t seed)
        : handles_(std::move(handles)), state_(seed) {}

    /// Fills memory of more than the longest size. The size of the request.
    std::uint32_t next(std::span<std::byte> memory) {
        const std::uint32_t size = random(4) == 0 ? random(longest + 1) : 64 + random(longest - 63);
        const debug::Header header = {word(), command(), debug::Status{0xffff}, random(64) == 0};
        std::uint32_t words[13];
        for (std::uint32_t& it : words)
            it = word();
        if (random(8) == 0) std::strcpy(reinterpret_cast<char*>(words), "DEBUG AGENT");
        std::memcpy(memory.data(), &header, sizeof(header));
        std::memcpy(&memory[sizeof(header)], words, sizeof(words));
        std::memset(&memory[size], static_cast<int>(guard), memory.size() - size);
        return size;
    }

    /// Whether the agent has left a status if it could, and nothing behind the request.
    static bool is_answered(std::span<const std::byte> memory, std::uint32_t size) {
        debug::Header header;
        std::memcpy(&header, memory.data(), sizeof(header));
        const auto behind = memory.subspan(size);
        return (size < 8 || header.status <= debug::Status::unknown) && behind[0] == guard &&
               std::memcmp(behind.data(), behind.data() + 1, behind.size() - 1) == 0;
    }

  private:
    std::uint32_t random(std::uint64_t below) {
        state_ ^= state_ << 13;
        state_ ^= state_ >> 7;
        state_ ^= state_ << 17;
        return static_cast<std::uint32_t>(state_ % below);
    }

    /// A report takes a hundred times as long as the others, so most of them are drawn again.
    debug::Command command() {
        constexpr std::uint32_t reports = 0xf | 7 << 8 | 7 << 20 | 1 << 25;
        if (random(64) == 0) return static_cast<debug::Command>(random(1 << 16));
        for (;;) {
            const std::uint32_t code = random(31);
            if ((reports >> code & 1) == 0 || random(32) == 0)
                return static_cast<debug::Command>(code);
        }
    }

    std::uint32_t word() {
        const std::uint32_t handle = handles_[random(handles_.size())];
        const std::uint32_t choices[] = {handle,      handle,     handle + 8,        random(4),
                                         random(300), ~random(4), random(1ull << 32)};
        return choices[random(std::size(choices))];
    }

    std::vector<std::uint32_t> handles_;
    std::uint64_t state_;
};

} // namespace pellum::test
