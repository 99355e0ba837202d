#pragma once
// How the counting firmware reports to its host: once a second, a line for each task that has run.

inline constexpr char cost_mark[] = "cost: "; ///< then the count, and whose it is
inline constexpr char cost_report_ends[] = "cost: that is all\n";
inline constexpr char cost_of_allocations[] = "allocations";
// The most that a frame has cost the filter that finds faces, and by how many bytes of the heap it
// has grown.
inline constexpr char cost_of_faces[] = "faces in a frame", heap_of_faces[] = "heap for faces";
// Before a task's name: the most instructions from one wait to the next, and the bytes of stack
// used.
inline constexpr char cost_of_a_run[] = "longest run of ", cost_of_stack[] = "stack of ";
