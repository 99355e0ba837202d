#include "kernel/diagnostics/backtrace.h"

// Frames of this process follow its own compiler's rules; the sanitizers print them.
std::size_t _kor_arch_backtrace(const kor_frame*, std::uint64_t*, std::size_t) { return 0; }
