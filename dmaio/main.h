#pragma once

namespace dmaio {

/// The firmware, from the boot context on. Never returns.
void dma_app_main();

} // namespace dmaio
