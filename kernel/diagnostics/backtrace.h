#pragma once

#include <cstddef>
#include <cstdint>

struct kor_frame;

/// Return addresses from the innermost call outwards, of a stopped thread or, without a frame, of
/// the caller. Answers how many of the entries were written.
std::size_t _kor_arch_backtrace(const kor_frame* frame, std::uint64_t* entries,
                                std::size_t max_entries);
