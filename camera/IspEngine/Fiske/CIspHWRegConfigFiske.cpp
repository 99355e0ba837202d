// The pools, and the life of an image.

#include "arch/tag.h"
#include "camera/IspEngine/Fiske/image_internals.h"
#include "camera/IspEngine/registers/blocks/configuration.h"
#include "camera/system/tunables/TunableManager.h"
#include "pellum/make.h"
#include "pellum/objects/CRoot.h"

#include <cstdio>

CIspHWRegConfigFiske::Shared* CIspHWRegConfigFiske::shared_ = nullptr;

unsigned int CPIODMA::GenPIOTableWriteMaximumSize(unsigned int tableId) {
    PELLUM_CHECK(ASSERT, tableId < ISPHWFISKETableId_MaxNbr);
    const isp::TableInfo& info = isp::map.tables[tableId];
    return piodma::table_write_size(info.compSize, info.compNbr);
}

std::size_t CIspHWRegConfigFiske::TableBufferSize(const isp::TableInfo& info) {
    return info.bytes() + 4 * componentHeader * info.compNbr;
}

std::size_t CIspHWRegConfigFiske::Shared::MemorySize(unsigned int depthTablePool,
                                                     unsigned int depthRegPool) {
    std::size_t size =
        isp::bank_count * sizeof(DmaSlots) + SharedPools::SizeOf(regSize, depthRegPool);
    for (const isp::TableInfo& info : isp::map.tables)
        size += SharedPools::SizeOf(TableBufferSize(info), depthTablePool);
    return size;
}

CIspHWRegConfigFiske::Shared::Shared(unsigned int depthTablePool, unsigned int depthRegPool)
    : pPioDma(pellum::make<CPIODMA>("NULL != pPioDma", "myPIODMA", CRoot::Instance(),
                                    reinterpret_cast<void*>(ISP_PIODMA_BASE_ADDR))),
      pPioDma2(pellum::make<CPIODMA>("NULL != pPioDma", "myPIODMA2", CRoot::Instance(),
                                     reinterpret_cast<void*>(ISP_PIODMA_BASE_ADDR_2))),
      pUUId(pellum::make<CIspUUId>("NULL != pUUId", "IspFiskeUUId", nullptr)),
      memory(MemorySize(depthTablePool, depthRegPool), arch::tag("CONF")),
      bankSlots(reinterpret_cast<DmaSlots*>(memory.Take(isp::bank_count * sizeof(DmaSlots)))) {
    std::uint32_t dumpSize = regSize;
    for (unsigned int id = 0; id < ppTablePool.size(); ++id) {
        char name[nameSize];
        std::snprintf(name, sizeof(name), "IspFiskeTablePool_%03d", id);
        const std::size_t size = TableBufferSize(isp::map.tables[id]);
        ppTablePool[id] = memory.Pool("NULL != ppTablePool[i]", name, size, depthTablePool);
        dumpSize +=
            static_cast<std::uint32_t>(CBufferPool::ContainerGet(size, SharedPools::alignment));
    }
    pRegPool = memory.Pool("NULL != pRegPool", "IspFiskeRegPool", regSize, depthRegPool);
    memory.CheckAllUsed();
    constexpr std::string_view name = "Config";
    pDumpBundle = pellum::make<CBundle>("NULL != pDumpBundle", 1u, 1 + ISPHWFISKETableId_MaxNbr,
                                        dumpSize, name.data(), std::uint32_t{name.size()});
}

void CIspHWRegConfigFiske::Init(unsigned int depthTablePool, unsigned int depthRegPool) {
    PELLUM_CHECK(ASSERT, depthTablePool >= 20 && depthRegPool >= 20);
    PELLUM_CHECK_TEXT(ASSERT, "0 == staticInit", shared_ == nullptr);
    shared_ = pellum::make<Shared>("NULL != ppTablePool", depthTablePool, depthRegPool).release();

    const auto image = [](const char* check, const char* name, unsigned int bank, bool mapped) {
        return pellum::make<CIspHWRegConfigFiske>(check, name, nullptr, bank, mapped).release();
    };
    PELLUM_CHECK(ASSERT, NULL == pDefaultHWRegValue);
    pHWBank = {image("NULL != pHWBank[0]", "DefaultFiskeHWBank0", 0, true),
               image("NULL != pHWBank[1]", "DefaultFiskeHWBank1", 1, true)};
    // A new image copies the default one, so the default one itself gets the hardware's values.
    pDefaultHWRegValue = pHWBank[0];
    pDefaultHWRegValue = image("NULL != pDefaultHWRegValue", "DefaultFiskeHWRegValue", 0, false);

    std::uint32_t words = 0;
    const TunableManager* const manager = TunableManager::mpInstance;
    if (manager != nullptr && manager->GetTunableTable(words, TUNABLE_MODE_DEFAULT) != nullptr) {
        ApplyTunables(TUNABLE_MODE_DEFAULT);
        return;
    }
    for (const isp::Triplet& it : isp::map.defaultTunables)
        ApplyToDefault(it.offset, it.mask, it.value);
}

void CIspHWRegConfigFiske::Destroy() {
    PELLUM_CHECK_TEXT(ASSERT, "staticInit", shared_ != nullptr);
    delete std::exchange(pDefaultHWRegValue, nullptr);
    for (CIspHWRegConfig*& bank : pHWBank)
        delete std::exchange(bank, nullptr);
    delete std::exchange(shared_, nullptr);
}

bool CIspHWRegConfigFiske::ApplyTunables(unsigned int mode) {
    if (TunableManager::mpInstance == nullptr || pDefaultHWRegValue == nullptr) return false;
    std::uint32_t words = 0;
    const TunableTriplet* const table = TunableManager::mpInstance->GetTunableTable(words, mode);
    if (table == nullptr || words == 0) return false;
    for (const TunableTriplet& it : std::span(table, words / 3))
        ApplyToDefault(it.offset, it.mask, it.value);
    return true;
}

void CIspHWRegConfigFiske::ApplyToDefault(std::uint32_t offset, std::uint32_t mask,
                                          std::uint32_t value) {
    const TunableTriplet triplet = {offset, mask, value};
    pDefaultHWRegValue->WriteRegValue(offset, triplet.AppliedTo(Default().Word(offset)));
}

CIspHWRegConfigFiske& CIspHWRegConfigFiske::Bank(unsigned int bankId) {
    PELLUM_CHECK(ASSERT, bankId < 2);
    PELLUM_CHECK(ASSERT, NULL != pHWBank[bankId]);
    return *static_cast<CIspHWRegConfigFiske*>(pHWBank[bankId]);
}

const CIspHWRegConfigFiske& CIspHWRegConfigFiske::Default() {
    PELLUM_CHECK(ASSERT, NULL != pDefaultHWRegValue);
    PELLUM_CHECK_TEXT(ASSERT, "!isHwMapped", !pDefaultHWRegValue->isHwMapped);
    return *static_cast<CIspHWRegConfigFiske*>(pDefaultHWRegValue);
}

CIspHWRegConfigFiske::CIspHWRegConfigFiske(const char* name, CObject* parent, unsigned int bankIdIn,
                                           bool isHwMappedIn, bool noRegBufferIn)
    : CIspHWRegConfig(name, parent, bankIdIn, isHwMappedIn), noRegBuffer(noRegBufferIn) {
    CommonInitialization();
}

void CIspHWRegConfigFiske::CommonInitialization() {
    PELLUM_CHECK_TEXT(ASSERT, "staticInit", shared_ != nullptr);
    PELLUM_CHECK(ASSERT, bankId < 2);
    for (Section& section : pSectionList)
        section.version = CIspUUId::Get();
    for (Table& table : pTableList)
        table.version = CIspUUId::Get();
    for (std::uint32_t& version : partVersion_)
        version = CIspUUId::Get();
    if (noRegBuffer) return;

    piodmanotify.emplace("piodmanotify != (SEMA)0", "signalAvail == true");
    piodmanotify2.emplace("piodmanotify2 != (SEMA)0", "signalAvail == true");
    if (isHwMapped) {
        pPIODMAGenric = &shared_->bankSlots[bankId];
    } else {
        pRegBuf = shared_->pRegPool->Get(PELLUM_FOR_EVER);
        PELLUM_CHECK(ASSERT, NULL != pRegBuf);
        pRegBuf->PayloadSet(pRegBuf->Size());
        baseAddr = static_cast<std::uint32_t*>(pRegBuf->DataPointer());
        static_assert(sizeof(qispRegs_t) + sizeof(DmaSlots) <= regSize);
        pPIODMAGenric = reinterpret_cast<DmaSlots*>(&Word(regSize - sizeof(DmaSlots)));
        PELLUM_CHECK(ASSERT, NULL != pDefaultHWRegValue);
        for (unsigned int section = 0; section < maxNbrSection; ++section)
            CIspHWRegConfigFiske::CopySectionFrom(pDefaultHWRegValue, section, true, true, true);
    }
    for (const isp::SectionInfo& section : isp::map.sections)
        for (const std::uint8_t selIndex : section.pipeSelects)
            pipeSel[selIndex] = Load(isp::configuration::pipe_selects[selIndex]);
}

CIspHWRegConfigFiske::~CIspHWRegConfigFiske() {
    for (const Table& table : pTableList)
        if (table.tableBuf != nullptr) table.tableBuf->Release();
    if (pRegBuf != nullptr) pRegBuf->Release();
}
