// Enable registers and mask counts change with interrupts masked, so that handlers may change them
// too.

#include "camera/drivers/FE/CConfigDrvFiske.h"

#include "arch/processor.h"
#include "pellum/hardware/CISRManager.h"

#include <algorithm>
#include <ranges>

namespace {

/// The first source of each line, and the end of the last line's.
constexpr auto first_source_of_line = [] {
    std::array<std::uint8_t, PLATFORM_INT_QISP_LAST - PLATFORM_INT_QISP_FIRST + 2> first = {};
    for (std::uint8_t source = 0; const sISPInterruptMapping& mapping : FiskeISPInterruptMapping)
        first[mapping.platformIntSrc - PLATFORM_INT_QISP_FIRST + 1] = ++source;
    return first;
}();
static_assert(std::ranges::is_sorted(FiskeISPInterruptMapping, {},
                                     &sISPInterruptMapping::platformIntSrc));
static_assert(std::ranges::adjacent_find(first_source_of_line, std::greater_equal()) ==
                  first_source_of_line.end(),
              "every line has a source");

auto sources_of_line(int line) {
    const std::uint8_t* const first = &first_source_of_line[line - PLATFORM_INT_QISP_FIRST];
    return std::views::iota(unsigned{first[0]}, unsigned{first[1]});
}

const sISPInterruptMapping& mapping_of(eQispInterruptSource source) {
    PELLUM_CHECK_TEXT(
        ASSERT,
        "FiskeISPInterruptMapping[(size_t)qispSource]->platformIntSrc != PLATFORM_INT_INVALID",
        source < INTERRUPT_SRC_FISKE_TOTAL);
    return FiskeISPInterruptMapping[source];
}

} // namespace

void CConfigDrvFiske::RegisterLines() {
    for (unsigned cfgIndex = 0; cfgIndex < isrHandle.size(); ++cfgIndex) {
        isrHandle[cfgIndex] = CISRManager::Instance()->Register(PLATFORM_INT_QISP_FIRST + cfgIndex,
                                                                ISRCallbackWithSource,
                                                                static_cast<CConfigDrv*>(this));
        PELLUM_CHECK(ASSERT, isrHandle[cfgIndex]);
    }
}

void CConfigDrvFiske::UnregisterLines() {
    for (const std::uint32_t handle : isrHandle)
        CISRManager::Instance()->Unregister(handle);
}

void CConfigDrvFiske::ServiceRoutine(int isrSource) {
    PELLUM_CHECK(PRE, isrSource >= PLATFORM_INT_QISP_FIRST);
    PELLUM_CHECK(PRE, isrSource <= PLATFORM_INT_QISP_LAST);
    for (const unsigned source : sources_of_line(isrSource)) {
        const sISPInterruptMapping& mapping = FiskeISPInterruptMapping[source];
        const std::uint32_t status = Registers().read(mapping.status) & mapping.bits;
        if (status == 0) continue;
        Dispatch(eQispInterruptSource{source}, status);
        Registers().write(mapping.status, status);
    }
}

int CConfigDrvFiske::InterruptRegister(eQispInterruptSource source, Callback callback,
                                       void* context) {
    const CScopedLock guard(mutex_);
    return CConfigDrv::InterruptRegister(source, callback, context);
}

void CConfigDrvFiske::InterruptUnregister(int id) {
    const CScopedLock guard(mutex_);
    CConfigDrv::InterruptUnregister(id);
    const eQispInterruptSource source{ID_GET_SOURCE(id)};
    if (source < INTERRUPT_SRC_FISKE_TOTAL && !HasCallbacks(source)) IRQDisable(source, ~0u);
}

void CConfigDrvFiske::IRQSet(eQispInterruptSource source) {
    const sISPInterruptMapping& mapping = mapping_of(source);
    Registers().write(mapping.status, mapping.bits);
}

void CConfigDrvFiske::IRQEnable(eQispInterruptSource source, unsigned int bits) {
    const sISPInterruptMapping& mapping = mapping_of(source);
    const arch::IrqMask section;
    Registers().set(mapping.enable(), bits & mapping.bits);
}

void CConfigDrvFiske::IRQDisable(eQispInterruptSource source, unsigned int bits) {
    const sISPInterruptMapping& mapping = mapping_of(source);
    const arch::IrqMask section;
    Registers().clear(mapping.enable(), bits & mapping.bits);
}

void CConfigDrvFiske::Unmask(eQispInterruptSource qispSource) {
    const unsigned line = mapping_of(qispSource).platformIntSrc;
    const arch::IrqMask section;
    if (maskCount[qispSource]++ != 0) return;
    IRQEnable(qispSource, ~0u);
    CISRManager::Instance()->Unmask(line);
}

void CConfigDrvFiske::Mask(eQispInterruptSource qispSource) {
    const int line = mapping_of(qispSource).platformIntSrc;
    PELLUM_CHECK(ASSERT, maskCount[qispSource] > 0);
    const arch::IrqMask section;
    if (--maskCount[qispSource] != 0) return;
    // The line stays open for a neighbour that still uses it.
    if (std::ranges::all_of(sources_of_line(line),
                            [this](unsigned it) { return maskCount[it] == 0; }))
        CISRManager::Instance()->Mask(line);
    IRQDisable(qispSource, ~0u);
}
