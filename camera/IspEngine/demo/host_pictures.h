#pragma once
// The part of the demonstration and of the benchmark in which the host has pictures of its own. The
// firmware borrows this record and says so; the host fills it in.

#include "arch/tag.h"

#include <cstddef>
#include <cstdint>

namespace isp_demo {

inline constexpr char wants_pictures[] = "the host's turn\n";

struct HostPictures {
    static constexpr std::uint32_t tag = arch::tag("HPIC");
    static constexpr std::size_t stride = 1920, luma = stride * 1080, chroma = luma / 2;

    std::byte input[luma + chroma], output[luma + chroma];
    std::byte parameters[4096], operations[4096], actions[8192], points[16384];
    volatile std::uint32_t filled;
};

} // namespace isp_demo

/// Has the agent warp the input, and then run the actions with the output and `points` as their
/// buffers. `mark` is called before and after each.
void work_for_the_host(void (*mark)());
