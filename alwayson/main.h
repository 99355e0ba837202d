#pragma once

/// The firmware, on the boot context. It never returns.
void OSPRY_main();
