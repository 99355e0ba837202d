#pragma once
// Lines that somebody prints before the host can take any. They wait in memory, where a debugger
// finds them if the start comes to no good end.

#include <cstdarg>

namespace lindu {

int print_early(const char* format, va_list arguments);
/// Hands them to the logger.
void print_waiting_lines();

} // namespace lindu
