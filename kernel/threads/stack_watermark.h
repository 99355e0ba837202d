#pragma once
// Fresh stacks are filled with a pattern; how much of it is gone tells how deep the stack went.

#include <cstddef>

void _kor_stack_fill(void* stack_base, std::size_t stack_size);
std::size_t _kor_stack_used(const void* stack_base, std::size_t stack_size);
