#pragma once
// What a benchmark's firmware that speaks through its log agrees on with its host.

inline constexpr char figure_mark[] = "| "; ///< begins a line of the results
inline constexpr char all_within_limits[] = "finished: good\n",
                      some_above_limits[] = "finished: bad\n";
