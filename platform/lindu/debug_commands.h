#pragma once
// What the debug agent can tell on this platform only: the heap, and the performance monitor.

#include "pellum/debug/Request.h"

namespace lindu {

pellum::debug::Status debug_commands(const pellum::debug::Request& request);

} // namespace lindu
