#pragma once

/// Logs why something can't be done. Always false.
[[gnu::format(printf, 1, 2)]] bool fwDetectorRefuse(const char* format, ...);
