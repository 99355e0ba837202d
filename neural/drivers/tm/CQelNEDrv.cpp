/*
 * Resets the compute core by raising and then dropping its reset bit, and reads from the kernel
 * configuration whether a kernel is being kept.
 */
#include "neural/drivers/tm/CQelNEDrv.h"

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/drivers/registers.h"

namespace reg = neural::reg;

int CQelNEDrv::Reset() {
    arch::write32(reg::core_reset, reg::core_in_reset);
    arch::write32(reg::core_reset, 0);
    return 0;
}

bool CQelNEDrv::isRewindMode() const {
    // Chip revision 0 answers false without reading the register.
    if (chipRevision_ == 0) return false;
    const std::uint32_t config = Read(reg::kernel_config);
    const bool keeps = config & reg::keep_kernel, reuses = config & reg::use_previous_kernel;
    NEURAL_TRACE(debugLevel_, "kernelCfg 0x%x KeepKernel %d UsePrevKernel %d", config, keeps,
                 reuses);
    return keeps;
}
