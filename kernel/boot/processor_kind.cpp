#include "kernel/boot/processor_kind.h"

#include "arch/processor.h"
#include "kernel/abort.h"

namespace {

struct Model {
    std::uint32_t identification;
    std::uint8_t kind;
};
constexpr Model models[]{
    {0x610f00d0, 2}, {0x610f00f0, 2}, {0x610f0150, 3}, {0x610f2400, 4},
    {0x610f2410, 4}, {0x610f2430, 5}, {0x610f2440, 5}, {0x610f00e0, 6},
    {0x610f0140, 7}, {0x610f2420, 8}, {0x610f2450, 9},
};
constexpr std::uint64_t variant_and_revision = 0xf0000f;

} // namespace

unsigned _kor_arch_cpu_kind() {
    const std::uint64_t identification = arch::processor_identification();
    for (const Model& model : models)
        if (model.identification == (identification & ~variant_and_revision)) return model.kind;
    KOR_abort("!MIDR: 0x%llx", static_cast<unsigned long long>(identification));
}

void _kor_arch_cpu_tune() {
    // The processors that run these images need no settings of their own.
    _kor_arch_cpu_kind();
}
