/*
 * Writes a mode's register settings into the ISP's banks and fixed settings into the blocks around
 * it, and adds up the bandwidth that real-time DMA takes. A load looks up the mode's tables,
 * merges the triplets into the registers and makes that mode's DMA table the expected one.
 * InitRTDmaConfig() and ConfigRTDma() turn expected entries into live ones, and GetRTBWR() sums
 * those that are enabled. The constructor loads the default mode, so there is an expected table
 * before the first DMA call.
 */
#include "camera/system/tunables/FiskeTunableManager.h"

#include "arch/mmio.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CPowerControlService.h"
#include "camera/system/tunables/default_tunables.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

namespace {

/// Some of the tuned registers lie in a domain that is often off. It is on while this lives, and a
/// picture that is to be developed meanwhile waits, as it would lose its power in the end.
class BackEndPower {
  public:
    explicit BackEndPower(CPowerControlService& service)
        : service_(service), lock_(service.Mutex()), wasOff_(!service.GetPowerStatus(domain)) {
        if (wasOff_) service_.PowerControl(domain, true);
    }
    // This body runs before lock_ is destroyed, so the domain is switched back with the mutex
    // still held. A domain that was on already is left on.
    ~BackEndPower() {
        if (wasOff_) service_.PowerControl(domain, false);
    }

  private:
    static constexpr _ePowerDomainId domain = PowerDomain_Id_Fiske_BACK_END;
    CPowerControlService& service_;
    // Must stay declared before wasOff_: members are initialised in this order, so the power
    // status is read under the lock.
    const CScopedLock lock_;
    const bool wasOff_;
};

} // namespace

FiskeTunableManager::FiskeTunableManager(const char* name, CObject* parent, std::uint32_t sets)
    : TunableManager(name, parent, sets, MAX_TUNABLES_COUNT_FISKE) {
    FiskeTunableManager::ReLoadAllTunables();
}

// --- tables -------------------------------------------------------------------------------------

void FiskeTunableManager::UnsupportedMode(std::uint32_t mode) const {
    PELLUM_ERROR(debugLevel_, "unsupported tunableMode=%d", mode);
}

// A mode without tables of its own is reported and gets the default ones, so callers needn't test
// for null.
const fiske::ModeTables& FiskeTunableManager::TablesOf(std::uint32_t mode) const {
    if (const fiske::ModeTables* const tables = fiske::tables_of(mode)) return *tables;
    UnsupportedMode(mode);
    // The host can choose these two. This chip isn't tuned for them, but it works.
    PELLUM_CHECK_TEXT(ASSERT, "0",
                      mode == TUNABLE_MODE_THREE_CAMERAS || mode == TUNABLE_MODE_FOUR_CAMERAS);
    return *fiske::tables_of(TUNABLE_MODE_DEFAULT);
}

const TunableTriplet* FiskeTunableManager::GetTunableTable(std::uint32_t& count,
                                                           std::uint32_t mode) const {
    const TunableTable table = TablesOf(mode).tunables;
    // In 32-bit words, not triplets: a mode table of 401 triplets gives 1203.
    count = static_cast<std::uint32_t>(table.size_bytes() / sizeof(std::uint32_t));
    return table.data();
}

void FiskeTunableManager::LoadTunables(std::uint32_t bankId, std::uint32_t mode) {
    PELLUM_CHECK(PRE, bankId < mBankTot);
    // There may be more sets than banks. With two banks, set 3 would write to bank 1, while its
    // original values are still kept under set 3.
    const std::size_t bank = bankId % fiske::isp_banks.size();
    if (mode != tunableMode_) {
        // No bank has the new mode yet, so the marks of all are dropped. A bank that isn't loaded
        // now is written when LoadTunables() is next called for it.
        hasMode_ = {};
        DefaultHWRegTunablesApply(mode);
    }
    if (hasMode_[bank]) return;

    const fiske::ModeTables& tables = TablesOf(mode);
    const std::uintptr_t base = fiske::isp_banks[bank];
    // The requested mode is recorded even if TablesOf() fell back to the default tables, so a
    // repeated request for it isn't taken for a change.
    tunableMode_ = mode;
    expectedDma_ = tables.realTimeDma;
    PELLUM_ENTER(debugLevel_,
                 " bankId=%d, tunableMode=%d, bank_base_addr=%#zx, tunable_entry_cnt=%d", bankId,
                 mode, base, static_cast<int>(tables.tunables.size()));
    const auto write = [&] {
        for (const TunableTriplet& triplet : tables.tunables) {
            // Read afresh for each triplet, as several may share a register: those at offset 0x4
            // of an engine have the masks 0x7FF and 0x07FF0000, and the second must build on what
            // the first wrote.
            const std::uint32_t value =
                triplet.AppliedTo(TunableRegisterRead(bankId, base, triplet.offset));
            arch::write32(base + triplet.offset, value);
            PELLUM_TRACE(debugLevel_, " regAddr=%#lx, value=%#x", base + triplet.offset, value);
        }
    };
    if (CPowerControlService* const service = CPowerControlService::instance) {
        // Held for the whole table, so that the domain isn't switched for each register.
        const BackEndPower power(*service);
        write();
    } else {
        write();
    }
    hasMode_[bank] = true;
    // Closes the set's record of original values, so later loads don't add values that the
    // tunables themselves have put there.
    CompleteLoading(bankId);
}

void FiskeTunableManager::RestoreTunables(std::uint32_t bankId) {
    LoadTunables(bankId, TUNABLE_MODE_DEFAULT);
}

void FiskeTunableManager::Load(const fiske::StaticTable& table) const {
    for (const std::uintptr_t block : table.blocks) {
        if (table.wideTunables.empty())
            LoadStaticTunables(block, table.tunables);
        else
            LoadStaticTunables(block, table.wideTunables);
    }
}

void FiskeTunableManager::ReLoadAllTunables() {
    Load(fiske::isp_table(ChipRevGet()));
    for (const fiske::StaticTable& table : fiske::surrounding_tables())
        Load(table);
    // Without this, LoadTunables() would skip a bank marked as having the default mode, though its
    // registers may have lost it.
    hasMode_ = {};
    tunableMode_ = TUNABLE_MODE_DEFAULT;
    LoadTunables(0, TUNABLE_MODE_DEFAULT);
    // The manager therefore needs at least two sets, as LoadTunables() checks the number against
    // mBankTot.
    LoadTunables(1, TUNABLE_MODE_DEFAULT);
}

void FiskeTunableManager::ReLoadStaticTunables(eStaticTunables which) {
    switch (which) {
    case STATIC_TUNABLES_ISP:
        return Load(fiske::isp_table(0));
    case STATIC_TUNABLES_TARSA:
        return Load(fiske::tarsa_table());
    }
    PELLUM_ERROR(debugLevel_, "unsupported staticTunable=%d", which);
    PELLUM_CHECK_TEXT(ASSERT, "0", false);
}

void FiskeTunableManager::DumpDmaInfo(bool all) {
    if (tunableMode_ != TUNABLE_MODE_DEFAULT) return UnsupportedMode(tunableMode_);
    int running = 0;
    for (const TunableTriplet& triplet : TablesOf(TUNABLE_MODE_DEFAULT).tunables) {
        const std::uint32_t bank0 = arch::read32(fiske::isp_banks[0] + triplet.offset);
        const std::uint32_t bank1 = arch::read32(fiske::isp_banks[1] + triplet.offset);
        // An engine counts once if bit 0 is set in either bank: 0x0C0000E1 and 0x0C0000E0 make one
        // running engine.
        const bool runs = triplet.mask == fiske::dma_config_mask && ((bank0 | bank1) & 1) != 0;
        running += runs;
        if (all)
            CLogger::Print("%#x: %#x, %#x\n", triplet.offset, bank0, bank1);
        else if (runs)
            CLogger::Print("DMACfg=%#x:\t(%#x,%#x)\n", triplet.offset, bank0, bank1);
    }
    CLogger::Print("%d DMA Chanels Enabled\n", running);
}

// --- real-time DMA ------------------------------------------------------------------------------

void FiskeTunableManager::InitRTDmaConfig(unsigned long ch, bool disable) {
    for (std::size_t id = 0; id < FISKERTDMA_ID_TOT; ++id) {
        const sRTDmaConfig& expected = (*expectedDma_)[id];
        sRTDmaConfig& live = liveDma_[id];
        // Cameras share the statistics pipes: one that ends gives back what it has used.
        if ((disable ? live : expected).channel != ch) continue;
        if (disable) {
            // The bandwidth stays in the entry, so a later ConfigRTDma() with a `bwr` of 0 can
            // enable the engine with it again.
            live.enabled = false;
        } else if (!live.enabled) {
            if (live.bwr > expected.bwr)
                PELLUM_WARNING(debugLevel_, "ch=%ld, actual BWR=%d is bigger than expected BWR=%d",
                               ch, live.bwr, expected.bwr);
            // This copies the expected `enabled` too, so an engine that works from memory in this
            // mode stays out of the sums. An engine that is already live keeps what it has.
            live = expected;
        }
    }
}

void FiskeTunableManager::ConfigRTDma(unsigned long ch, bool enable, std::uint32_t rtDmaId,
                                      std::uint32_t bwr) {
    PELLUM_CHECK(ASSERT, rtDmaId < FISKERTDMA_ID_TOT);
    PELLUM_TRACE(debugLevel_, " ch=%ld,enable=%d,rtDmaId=%d,bwr=%d", ch, enable, rtDmaId, bwr);
    sRTDmaConfig& live = liveDma_[rtDmaId];
    live.channel = static_cast<std::uint32_t>(ch);
    live.enabled = enable;
    if (bwr != 0) {
        live.bwr = bwr;
    } else if (live.bwr == 0) { // it has never run: another camera's table may name it
        const sRTDmaConfig& expected = (*expectedDma_)[rtDmaId];
        // In the default mode, enabling engine 21 for channel 1 with a `bwr` of 0 makes it a
        // writer of 110 MB/s on channel 1, though the table gives it to channel 0.
        live.reads = expected.reads, live.bwr = expected.bwr;
    }
}

// Without a channel, all enabled engines count. If just channel 0 has been set up in the default
// mode, its reads are 5 * 60 = 300 and its writes 900 + 20 + 4 * 40 + 8 * 110 = 1960, so 2260
// comes back.
std::uint32_t FiskeTunableManager::Sum(std::optional<unsigned long> ch, std::uint32_t& read,
                                       std::uint32_t& write) const {
    read = write = 0;
    for (const sRTDmaConfig& live : liveDma_)
        if (live.enabled && (!ch || live.channel == *ch)) (live.reads ? read : write) += live.bwr;
    return read + write;
}

std::uint32_t FiskeTunableManager::GetRTBWR(unsigned long ch, std::uint32_t& read,
                                            std::uint32_t& write) const {
    const std::uint32_t total = Sum(ch, read, write);
    PELLUM_TRACE(debugLevel_, " ch=%ld, rBWR=%d, wBWR=%d", ch, read, write);
    return total;
}

std::uint32_t FiskeTunableManager::GetRTBWR(std::uint32_t& read, std::uint32_t& write) const {
    const std::uint32_t total = Sum(std::nullopt, read, write);
    PELLUM_TRACE(debugLevel_, " rBWR=%d, wBWR=%d", read, write);
    return total;
}

std::uint32_t FiskeTunableManager::GetRTBWR() const {
    std::uint32_t read, write;
    const std::uint32_t total = Sum(std::nullopt, read, write);
    PELLUM_TRACE(debugLevel_, " BWR=%d", total);
    return total;
}

void FiskeTunableManager::DumpRTDmaConfig(unsigned long ch) const {
    for (std::size_t id = 0; id < FISKERTDMA_ID_TOT; ++id)
        if (liveDma_[id].enabled && liveDma_[id].channel == ch)
            Outputter()("    RTDmaId=%ld: BWR=%d\n", id, liveDma_[id].bwr);
}
