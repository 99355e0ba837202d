// Single registers and tables.

#include "camera/IspEngine/Fiske/image_internals.h"

#include <cstring>

// --- registers ----------------------------------------------------------------------------------

void CIspHWRegConfigFiske::WriteRegValue(std::uint32_t offset, std::uint32_t value) {
    PELLUM_CHECK(ASSERT, offset < sizeof(qispRegs_t));
    const int tableId = isp::map.table_at(offset);
    if (isHwMapped) {
        if (tableId >= 0 && offset != isp::map.tables[tableId].port)
            pTableList[tableId].version = CIspUUId::Get();
        return arch::write32(Address(offset), value);
    }
    if (tableId >= 0) return WritePort(tableId, offset, value);
    if (const int selIndex = isp::map.pipe_select_at(offset); selIndex >= 0)
        pipeSel[selIndex] = value;
    Word(offset) = value;
}

void CIspHWRegConfigFiske::ReadRegValue(std::uint32_t offset, std::uint32_t& value) {
    PELLUM_CHECK(ASSERT, offset < sizeof(qispRegs_t));
    if (isHwMapped) PELLUM_MESSAGE(debugLevel_, "\t\t\tRead HW\n");
    const int tableId = isHwMapped ? -1 : isp::map.table_at(offset);
    value = tableId >= 0 ? ReadPort(tableId, offset) : Load(offset);
}

bool CIspHWRegConfigFiske::IsMemConfigReg(std::uint32_t offset) const {
    const int tableId = isp::map.table_at(offset);
    if (tableId < 0 || offset != isp::map.tables[tableId].port) return false;
    PELLUM_MESSAGE(debugLevel_, "\t\t\tFound Table Config\n");
    return true;
}

void CIspHWRegConfigFiske::LoadRegisterSettings(const void* pairs, std::size_t size) {
    for (const _sRegActionPair& pair :
         std::span(static_cast<const _sRegActionPair*>(pairs), size / sizeof(_sRegActionPair)))
        WriteRegValue(pair.offset, pair.value);
}

std::uint32_t CIspHWRegConfigFiske::GetSectionIdFromOffset(std::uint32_t offset) const {
    return isp::map.section_at(offset);
}

// --- a memory image's ports ---------------------------------------------------------------------

void CIspHWRegConfigFiske::WritePort(unsigned int tableId, std::uint32_t offset,
                                     std::uint32_t value) {
    const isp::TableInfo& info = isp::map.tables[tableId];
    Table& table = pTableList[tableId];
    if (offset == info.port) {
        table.tableCurIndex = isp::port::index.of(value);
        table.autoIncrement = isp::port::auto_increment.of(value);
        table.component = isp::port::component.of(value);
        PELLUM_CHECK_TEXT(ASSERT, "pTableList[i].tableCurIndex < pTableInfo->compSize",
                          table.tableCurIndex < info.compSize);
        PELLUM_CHECK_TEXT(ASSERT, "config.field.comp <= pTableInfo->compNbr",
                          table.component <= info.compNbr);
        return;
    }
    PrepareTableChange(tableId);
    for (std::uint32_t component = 0; component < info.compNbr; ++component)
        if (table.component == 0 || table.component == component + 1)
            Entries(tableId, component)[table.tableCurIndex] = value;
    table.tableCurIndex = (table.tableCurIndex + 1) % info.compSize;
    SyncTableValueToRegSpace(tableId);
}

std::uint32_t CIspHWRegConfigFiske::ReadPort(unsigned int tableId, std::uint32_t offset) {
    const isp::TableInfo& info = isp::map.tables[tableId];
    Table& table = pTableList[tableId];
    if (offset == info.port) {
        PELLUM_MESSAGE(debugLevel_, "\t\t\tRead Table Config\n");
        return table.tableCurIndex | isp::port::auto_increment(table.autoIncrement).bits |
               isp::port::component(table.component).bits;
    }
    const std::uint32_t index =
        std::exchange(table.tableCurIndex, (table.tableCurIndex + 1) % info.compSize);
    return Entries(tableId, std::max(table.component, 1u) - 1)[index];
}

// --- tables -------------------------------------------------------------------------------------

/// Afterwards no other image has this buffer or this version.
void CIspHWRegConfigFiske::PrepareTableChange(unsigned int tableId) {
    Table& table = pTableList[tableId];
    table.version = CIspUUId::Get();
    if (table.tableBuf != nullptr && table.tableBuf->GetRetain() == 1) return;

    CBuffer* const pNewTableBuf = shared_->ppTablePool[tableId]->Get(PELLUM_FOR_EVER);
    PELLUM_CHECK(ASSERT, NULL != pNewTableBuf);
    if (CBuffer* const old = std::exchange(table.tableBuf, pNewTableBuf)) {
        std::memcpy(pNewTableBuf->DataPointer(), old->DataPointer(),
                    TableBufferSize(isp::map.tables[tableId]));
        old->Release();
    }
}

template <typename Element>
int CIspHWRegConfigFiske::Access(unsigned int tableId, std::span<Element> data,
                                 unsigned int compIndex, bool write) {
    const isp::TableInfo* const pTableInfo = &TableInfo(tableId);
    PELLUM_CHECK_TEXT(ASSERT, "tableLen <= pTableInfo->compSize",
                      data.size() <= pTableInfo->compSize);
    PELLUM_CHECK(ASSERT, compIndex <= pTableInfo->compNbr);
    if (isHwMapped) {
        const std::uintptr_t port = Address(pTableInfo->port);
        arch::write32(port,
                      isp::port::auto_increment(true).bits |
                          isp::port::component(pTableInfo->compNbr == 1 ? 0 : compIndex).bits);
        for (Element& element : data) {
            if (write)
                arch::write32(port + isp::port::data, element);
            else
                element = static_cast<Element>(arch::read32(port + isp::port::data));
        }
        if (write) pTableList[tableId].version = CIspUUId::Get();
    } else if (write) {
        PrepareTableChange(tableId);
        PELLUM_MESSAGE(debugLevel_, "\t\t\t Access a Table %u %d\n", TableVersion(tableId),
                       tableId);
        for (std::uint32_t component = 0; component < pTableInfo->compNbr; ++component)
            if (compIndex == 0 || compIndex == component + 1)
                std::ranges::copy(data, Entries(tableId, component));
    } else {
        std::copy_n(Entries(tableId, std::max(compIndex, 1u) - 1), data.size(), data.begin());
    }
    SyncTableValueToRegSpace(tableId);
    return 0;
}

int CIspHWRegConfigFiske::AccessTable(unsigned int tableId, std::uint32_t* data,
                                      unsigned int tableLen, unsigned int, unsigned int compIndex,
                                      bool write) {
    return Access(tableId, std::span(data, tableLen), compIndex, write);
}

int CIspHWRegConfigFiske::AccessTable(unsigned int tableId, std::uint16_t* data,
                                      unsigned int tableLen, unsigned int, unsigned int compIndex,
                                      bool write) {
    return Access(tableId, std::span(data, tableLen), compIndex, write);
}

int CIspHWRegConfigFiske::AccessTable(unsigned int tableId, std::uint8_t* data,
                                      unsigned int tableLen, unsigned int, unsigned int compIndex,
                                      bool write) {
    return Access(tableId, std::span(data, tableLen), compIndex, write);
}

const void* CIspHWRegConfigFiske::GetTableBaseAddress(unsigned int tableId) const {
    const isp::TableInfo& info = TableInfo(tableId);
    return isHwMapped ? reinterpret_cast<const void*>(Address(info.port)) : Entries(tableId);
}

void CIspHWRegConfigFiske::SyncTableValueToRegSpace(unsigned int tableId) {
    const isp::TableInfo& info = TableInfo(tableId);
    if (isHwMapped) return;
    Word(info.port) = isp::port::start(0, info.compNbr);
    Word(info.port + isp::port::data) = Entries(tableId)[0];
}

void CIspHWRegConfigFiske::SyncWholeSectionTableValueToRegSpace(unsigned int sectionId) {
    for (const std::uint8_t tableId : SectionInfo(sectionId).tables)
        SyncTableValueToRegSpace(tableId);
}

void CIspHWRegConfigFiske::ResetTableCfg(unsigned int sectionId) {
    SyncWholeSectionTableValueToRegSpace(sectionId);
}
