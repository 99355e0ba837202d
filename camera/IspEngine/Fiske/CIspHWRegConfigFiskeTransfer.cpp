// To and from the banks. Runs of registers and tables go by DMA, and each transfer is waited for.

#include "arch/cache.h"
#include "arch/processor.h"
#include "camera/IspEngine/Fiske/image_internals.h"
#include "camera/IspEngine/registers/blocks/configuration.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "pellum/board.h"

namespace {

void maintain_words(arch::CacheOperation operation, const void* addr, std::size_t words) {
    arch::data_cache_range(operation, reinterpret_cast<std::uintptr_t>(addr), 4 * words);
    arch::barrier();
}

/// Calls `visit` with each header of a list of classic packets.
template <typename Visitor>
void for_each_packet(std::uint32_t* packets, unsigned int pioSizeInDW, unsigned int packNbr,
                     Visitor visit) {
    for (; packNbr != 0 && pioSizeInDW != 0; --packNbr) {
        PIODMA_PacketHeader_u header = {*packets};
        const unsigned int segSizeInDW = 1 + header.count();
        PELLUM_CHECK(ASSERT, pioSizeInDW >= segSizeInDW);
        visit(header);
        *packets = header.word;
        packets += segSizeInDW;
        pioSizeInDW -= segSizeInDW;
    }
    PELLUM_CHECK(ASSERT, (0 == packNbr) && (0 == pioSizeInDW));
}

/// Appends classic packets to a buffer.
struct PacketList {
    void Add(std::uint32_t offset, bool consecutive, std::span<const std::uint32_t> values) {
        const auto count = static_cast<unsigned int>(values.size());
        std::uint32_t* const place = static_cast<std::uint32_t*>(buffer) + pioSize / 4;
        pioSize += 4 * (1 + count);
        PELLUM_CHECK(ASSERT, pioSize <= cfgSize);
        PIODMA_PacketHeader_u header;
        CPIODMA::GeneratebackPIO(CPIODMA::PIODMA_BASE_QISP, count, offset, consecutive, false,
                                 header);
        *place = header.word;
        std::ranges::copy(values, place + 1);
        ++packNbr;
    }

    void* buffer;
    unsigned int cfgSize;
    unsigned int pioSize = 0;
    unsigned int packNbr = 0;
};

} // namespace

void CIspHWRegConfigFiske::PIOCompleteNotify(void* image) {
    pellum::port::signal(*static_cast<CIspHWRegConfigFiske*>(image)->piodmanotify);
}

void CIspHWRegConfigFiske::PIOCompleteNotify2(void* image) {
    pellum::port::signal(*static_cast<CIspHWRegConfigFiske*>(image)->piodmanotify2);
}

/// The same packet serves both directions: the command says which is meant.
CIspHWRegConfigFiske::DmaSlots& CIspHWRegConfigFiske::Describe(const void* memory,
                                                               std::uintptr_t hwRegAddr,
                                                               std::uint32_t words,
                                                               bool increment) {
    CPIODMA::GeneratebackGenericPIO(&pPIODMAGenric->header, true, increment, false, true,
                                    pellum::board.address_of(memory), hwRegAddr - QISP_BASE_ADDR(0),
                                    4 * words);
    return *pPIODMAGenric;
}

void CIspHWRegConfigFiske::Update(const void* packets, unsigned int sizeInDW) {
    const int rc = shared_->pPioDma->UpdatePIO(reinterpret_cast<std::uintptr_t>(packets), sizeInDW,
                                               this, PIOCompleteNotify, true);
    PELLUM_CHECK(ASSERT, rc == 0);
    pellum::port::wait(*piodmanotify, PELLUM_FOR_EVER);
}

// --- to a bank ----------------------------------------------------------------------------------

void CIspHWRegConfigFiske::WriteSection(CIspHWRegConfigFiske& source, unsigned int sectionId) {
    const isp::SectionInfo& section = isp::map.sections[sectionId];
    source.SyncWholeSectionTableValueToRegSpace(sectionId);
    for (const isp::Range& item : section.hwCopyItems)
        HWCopyRegFromDram(Address(item.first), &source.Word(item.first), item.words());
    for (const std::uint8_t tableId : section.tables)
        if (!isp::map.tables[tableId].isResult) CopyTableFrom(&source, tableId, false);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tFinished section copy now %d From DRAM to HW\n", sectionId);
}

void CIspHWRegConfigFiske::HWCopyRegFromDram(std::uintptr_t hwRegAddr, const void* addr,
                                             unsigned int nbrReg) {
    PELLUM_MESSAGE(debugLevel_, "HWCopyRegFromDram(): hwRegAddr=%p, nbrReg=%d\n",
                   reinterpret_cast<void*>(hwRegAddr), nbrReg);
    PELLUM_CHECK_TEXT(
        ASSERT, "(size_t)hwRegAddr>= QISP_BASE_ADDR(0) && (size_t)hwRegAddr < QISP_BASE_ADDR(2)",
        hwRegAddr >= QISP_BASE_ADDR(0) && hwRegAddr < QISP_BASE_ADDR(2));
    if (nbrReg == 0) return;
    PELLUM_CHECK(ASSERT, addr != NULL);
    maintain_words(arch::CacheOperation::clean, addr, nbrReg);
    Update(&Describe(addr, hwRegAddr, nbrReg, true).header, sizeof(DmaSlots::header) / 4);
}

void CIspHWRegConfigFiske::WriteTableToHW(const CIspHWRegConfigFiske& source,
                                          unsigned int tableId) {
    const isp::TableInfo& info = isp::map.tables[tableId];
    for (std::uint32_t component = 0; component < info.compNbr; ++component) {
        const std::uint32_t* const entries = source.Entries(tableId, component);
        arch::write32(Address(info.port), isp::port::start(component, info.compNbr));
        maintain_words(arch::CacheOperation::clean, entries, info.compSize);
        Update(
            &Describe(entries, Address(info.port + isp::port::data), info.compSize, false).header,
            sizeof(DmaSlots::header) / 4);
    }
    pTableList[tableId].version = source.TableVersion(tableId);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tFinished table copy now %d From DRAM to HW\n", tableId);
}

void CIspHWRegConfigFiske::HWCriticalPathCopy(CIspHWRegConfig* Src, unsigned int sectionId, bool) {
    using isp::raw_scaler::critical_path;
    if (sectionId != isp::raw_scaler::merge.id) return;
    for (std::uint32_t offset = critical_path.first; offset <= critical_path.last; offset += 4)
        arch::write32(Address(offset), Source(Src).Word(offset));
}

void CIspHWRegConfigFiske::WritePipeSelToHW(unsigned int sectionId, unsigned int bankIdIn) {
    CIspHWRegConfigFiske& bank = Bank(bankIdIn);
    for (const std::uint8_t selIndex : SectionInfo(sectionId).pipeSelects)
        bank.WriteRegValue(isp::configuration::pipe_selects[selIndex], pipeSel[selIndex]);
}

void CIspHWRegConfigFiske::WriteRegisterFromPIOPackets(std::uint32_t* packets,
                                                       unsigned int sizeInDW, unsigned int packNbr,
                                                       unsigned int packetBank) {
    PELLUM_CHECK(ASSERT, 1 == isHwMapped);
    PELLUM_CHECK(ASSERT, 0 == packetBank);
    if (sizeInDW == 0) return;
    for_each_packet(packets, sizeInDW, packNbr, [this](PIODMA_PacketHeader_u& header) {
        CPIODMA::PacketPIOUpdateBank(bankId, header);
        if (const int tableId = isp::map.table_at(header.offset()); tableId >= 0)
            pTableList[tableId].version = CIspUUId::Get();
    });
    Update(packets, sizeInDW);
    for_each_packet(packets, sizeInDW, packNbr,
                    [](PIODMA_PacketHeader_u& header) { CPIODMA::PacketPIOUpdateBank(0, header); });
}

void CIspHWRegConfigFiske::WriteProgram(const void* packets, unsigned int sizeInDW,
                                        unsigned int sectionId) {
    PELLUM_CHECK(ASSERT, 1 == isHwMapped);
    for (const std::uint8_t tableId : SectionInfo(sectionId).tables)
        pTableList[tableId].version = CIspUUId::Get();
    Update(packets, sizeInDW);
}

// --- from a bank --------------------------------------------------------------------------------

void CIspHWRegConfigFiske::ReadTableFromHW(CIspHWRegConfigFiske& bank, unsigned int tableId) {
    const isp::TableInfo& info = isp::map.tables[tableId];
    PrepareTableChange(tableId);
    for (std::uint32_t component = 0; component < info.compNbr; ++component) {
        std::uint32_t* const entries = Entries(tableId, component);
        arch::write32(bank.Address(info.port), isp::port::start(component, info.compNbr));
        DmaSlots& slots =
            Describe(entries, bank.Address(info.port + isp::port::data), info.compSize, false);
        maintain_words(arch::CacheOperation::clean_invalidate, entries, info.compSize);
        const int rc = shared_->pPioDma->ReadbackPIO(
            reinterpret_cast<std::uintptr_t>(&slots.header), sizeof(slots.header) / 4,
            reinterpret_cast<std::uintptr_t>(&slots.readBack), 1, this, PIOCompleteNotify2, true,
            true);
        PELLUM_CHECK(ASSERT, rc == 0);
        pellum::port::wait(*piodmanotify2, PELLUM_FOR_EVER);
        maintain_words(arch::CacheOperation::invalidate, entries, info.compSize);
    }
    SyncTableValueToRegSpace(tableId);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tFinished table copy now %d From HW to DRAM\n", tableId);
}

void CIspHWRegConfigFiske::ReadResultFromHW(unsigned int sectionId, unsigned int bankIdIn) {
    const isp::SectionInfo& section = SectionInfo(sectionId);
    CIspHWRegConfigFiske& bank = Bank(bankIdIn);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tRead Result for Section %d\n", sectionId);
    PELLUM_CHECK(ASSERT, !isHwMapped);
    for (const isp::Range& range : section.results)
        CopyRegisters(bank, range);
    for (const std::uint8_t tableId : section.tables)
        if (isp::map.tables[tableId].isResult) CopyTableFrom(&bank, tableId, true);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tFinished section Result Read now %d From HW to DRAM\n",
                   sectionId);
}

// --- programs -----------------------------------------------------------------------------------

unsigned int CIspHWRegConfigFiske::GenTablePIOCfg(unsigned int tableId, unsigned int& packNbr,
                                                  void* buffer, unsigned int cfgSize) {
    const isp::TableInfo& info = TableInfo(tableId);
    PacketList list = {buffer, cfgSize};
    for (std::uint32_t component = 0; component < info.compNbr; ++component) {
        list.Add(info.port, false, std::array{isp::port::start(component, info.compNbr)});
        for (std::uint32_t done = 0; done < info.compSize; done += PIODAM_PACKET_SIZE_MAX_VALUE)
            list.Add(info.port + isp::port::data, false,
                     {Entries(tableId, component) + done,
                      std::min(info.compSize - done, PIODAM_PACKET_SIZE_MAX_VALUE)});
    }
    packNbr = list.packNbr;
    return list.pioSize;
}

unsigned int CIspHWRegConfigFiske::GenSectionPIOCfg(unsigned int sectionId, unsigned int& packNbr,
                                                    void* buffer, unsigned int cfgSize) {
    const isp::SectionInfo& section = SectionInfo(sectionId);
    PacketList list = {buffer, cfgSize};
    for (const std::uint8_t part : section.parts)
        for (const isp::Range& range : isp::map.parts[part].ranges)
            list.Add(range.first, true, {&Word(range.first), range.words()});
    for (const std::uint8_t tableId : section.tables) {
        unsigned int packets = 0;
        list.pioSize +=
            GenTablePIOCfg(tableId, packets, static_cast<std::byte*>(buffer) + list.pioSize,
                           cfgSize - list.pioSize);
        list.packNbr += packets;
    }
    packNbr = list.packNbr;
    return list.pioSize;
}
