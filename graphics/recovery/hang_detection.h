#pragma once

namespace graphics {

/// Looks at the progress registers of every data master that has work. Those that stand still are
/// reported to the recovery thread.
void detect_hangs();

} // namespace graphics
