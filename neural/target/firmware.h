#pragma once

namespace neural {

/// What the image's `main` does. Natively `_kor_native_start()` comes first.
[[noreturn]] void firmware_main();

} // namespace neural
