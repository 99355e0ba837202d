/*
 * Writes this generation's register tables, and captures the control and engine registers so that
 * ReloadTunables can restore them. The constructor does all of it in one pass, while Reset repeats
 * the coprocessor's two tables alone. Those are never captured: Reset writes them from the
 * constants again.
 */
#include "neural/common/misc/tunable/FiskeTunableManager.h"

#include "arch/mmio.h"
#include "neural/common/Debug/CTraceBuffer.h"

namespace tunables = neural::tunables;

namespace {
constexpr std::size_t captured_max = 150;
}

TunableManager* HxTunableManager(CObject* parent, int versionType) {
    return new (std::nothrow) FiskeTunableManager("BelvinTunableMgr", versionType, parent);
}

FiskeTunableManager::FiskeTunableManager(const char* name, int versionType, CObject* parent)
    : TunableManager(name, parent, captured_max) {
    NEURAL_TRACE(debugLevel_, "[Belvin] Tunable manager version %d", versionType);
    Reset();
    WriteTunables(&tunables::control);
    WriteTunables(&tunables::engine);
    // Captured after both writes, so the copies hold the merged values. `true` starts the list and
    // `false` appends to it, which gives 5 + 41 entries.
    LoadTunables(&tunables::control, true);
    LoadTunables(&tunables::engine, false);
    CompleteLoading();
}

void FiskeTunableManager::Reset() {
    writeWispRassel();
    WriteTunables(&tunables::wrapper);
}

void FiskeTunableManager::writeWispRassel() const {
    constexpr std::span<const sTunable> rows = tunables::core.regSettings;
    static_assert(rows.size() % 2 == 0, "mTunableTable_WispRassel->regSettingsSize % 2 == 0");
    using Wide = unsigned long long;
    for (std::size_t i = 0; i < rows.size(); i += 2) {
        const sTunable &low = rows[i], &high = rows[i + 1];
        const std::uintptr_t address = tunables::core.base + low.offset;
        const Wide before = arch::read64(address);
        // Widened first, as shifting a 32-bit word by 32 is undefined. The second pair's high row,
        // mask 7 and value 4, turns 0x700000000 into 0x400000000.
        const Wide mask = Wide{high.mask} << 32 | low.mask;
        const Wide value = Wide{high.value} << 32 | low.value | (before & ~mask);
        arch::write64(address, value);
        NEURAL_TRACE(debugLevel_, "[%d] addr=(%#lx) value=(%#llx, %#llx, %#llx)",
                     static_cast<int>(i), address, before, value, Wide{arch::read64(address)});
    }
}
