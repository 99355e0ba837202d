/*
 * Merges tables of masked settings into hardware registers, captures what the registers then hold,
 * and writes the captures back on demand. The calls go in that order, with CompleteLoading after
 * the last capture; until then ReloadTunables refuses to run. A manager without a capture array
 * skips all three operations with a warning. mInstance holds the manager that Create has built
 * until the destructor clears it, and Create expects it to be clear.
 */
#include "neural/common/misc/tunable/TunableManager.h"

#include "arch/mmio.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "pellum/objects/CLogger.h"

TunableManager* TunableManager::mInstance = nullptr;

TunableManager* TunableManager::Create(eNexoVersionID version, CObject* parent) {
    constexpr std::uint32_t last_tuned_version = 5;
    PELLUM_CHECK_TEXT(ASSERT, "mInstance == __null", mInstance == nullptr);
    // Version 4 gets type 3, version 5 gets type 0, and version 6 gets the manager without
    // captures.
    mInstance = version > last_tuned_version
                    ? new (std::nothrow) TunableManager("dummy", parent, 0)
                    : HxTunableManager(parent, version == 1 || version == 4 ? 3 : 0);
    PELLUM_CHECK(ASSERT, mInstance);
    return mInstance;
}

TunableManager::TunableManager(const char* name, CObject* parent, std::size_t capturedMax)
    : CObject(name, parent), mLoadedTunablesSizeMax(capturedMax) {
    if (capturedMax != 0)
        mLoadedTunables = neural::make_array<Captured>("mLoadedTunables != 0", capturedMax);
}

TunableManager::~TunableManager() { mInstance = nullptr; }

bool TunableManager::Enabled() const {
    if (!mLoadedTunables) PELLUM_WARNING(debugLevel_, "Current NEXO doens't have tunables!");
    return mLoadedTunables != nullptr;
}

void TunableManager::WriteTunables(const sTunableTable* tunable_table) const {
    // Tested ahead of the precondition, so a manager that does nothing accepts even a null table.
    if (!Enabled()) return;
    PELLUM_CHECK(PRE, tunable_table);
    const auto& [name, base, rows] = *tunable_table;
    NEURAL_TRACE(debugLevel_, "Write tunable table [%s] base_addr=%#lx tunable_cnt=%d", name, base,
                 static_cast<int>(rows.size()));
    for (int i = 0; const sTunable& row : rows) {
        const std::uintptr_t address = base + row.offset;
        const std::uint32_t before = arch::read32(address);
        // With mask 0xFF01 and value 0x401, a register holding 0x1234 keeps 0x34 and ends as
        // 0x435.
        const std::uint32_t value = row.value | (before & ~row.mask);
        arch::write32(address, value);
        NEURAL_TRACE(debugLevel_, "[%d] addr=(%#lx) value=(%#x, %#x, %#x)", i, address, before,
                     value, arch::read32(address));
        ++i;
    }
}

void TunableManager::LoadTunables(const sTunableTable* tunable_table, bool reset) {
    if (!Enabled()) return;
    PELLUM_CHECK(PRE, tunable_table);
    if (reset) {
        // The count alone drops the old entries. Clearing loaded_ blocks a reload from a
        // half-filled list until CompleteLoading.
        mLoadedTunablesSize = 0;
        loaded_ = false;
    }
    const auto& [name, base, rows] = *tunable_table;
    NEURAL_TRACE(debugLevel_, "Load tunable table [%s] base_addr=%#lx tunable_cnt=%d", name, base,
                 static_cast<int>(rows.size()));
    for (int i = 0; const sTunable& row : rows) {
        PELLUM_CHECK(ASSERT, mLoadedTunablesSize < mLoadedTunablesSizeMax);
        Captured& captured = mLoadedTunables[mLoadedTunablesSize++];
        // The whole register is kept, including the bits outside the row's mask.
        captured = {base + row.offset, arch::read32(base + row.offset)};
        NEURAL_TRACE(debugLevel_, "[%d] addr:value=(%#lx:%#x)", i, captured.address,
                     captured.value);
        ++i;
    }
}

void TunableManager::ReloadTunables() const {
    if (!Enabled()) return;
    if (!loaded_) {
        PELLUM_ERROR(debugLevel_, "Tunable is not loaded!\n");
        return;
    }
    NEURAL_TRACE(debugLevel_, "---------- RELOAD TUNABLES ----------");
    for (std::size_t i = 0; i < mLoadedTunablesSize; ++i) {
        const auto [address, value] = mLoadedTunables[i];
        // Needs no read and no mask, since each capture is a full register value. The order is
        // that of loading.
        arch::write32(address, value);
        NEURAL_TRACE(debugLevel_, "[%d] addr:value=(%#lx:%#x)", static_cast<int>(i), address,
                     value);
    }
    NEURAL_TRACE(debugLevel_, "-------------------------------------");
}
