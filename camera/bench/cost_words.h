#pragma once
// How the counting firmware reports to its host: once a second, a line for each task that has run.

inline constexpr char cost_mark[] = "cost: "; ///< then the count, and whose it is
inline constexpr char cost_report_ends[] = "cost: that is all\n";
inline constexpr char cost_of_allocations[] = "allocations";
// Before a task's name: the most instructions from one wait to the next, and the bytes of stack
// used.
inline constexpr char cost_of_a_run[] = "longest run of ", cost_of_stack[] = "stack of ";
