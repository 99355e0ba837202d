// Copies between images, and versions.

#include "camera/IspEngine/Fiske/hardware_blocks.h"
#include "camera/IspEngine/Fiske/image_internals.h"
#include "camera/IspEngine/registers/routes.h"

void CIspHWRegConfigFiske::CopySectionFrom(CIspHWRegConfig* Src, unsigned int sectionId, bool,
                                           bool includeResultTables, bool noVersionCheck) {
    const isp::SectionInfo& section = SectionInfo(sectionId);
    CIspHWRegConfigFiske& source = Source(Src);
    if (sectionId == isp::face_detection_section && !isp::has_face_detector()) return;
    PELLUM_MESSAGE(debugLevel_, "Copy Section %d : with noVersionCheck = %d\n", sectionId,
                   noVersionCheck);
    PELLUM_CHECK_TEXT(ASSERT, "0", !isHwMapped || !source.isHwMapped);
    if (isHwMapped) return WriteSection(source, sectionId);

    CopyParts(source, sectionId, noVersionCheck);
    if (source.isHwMapped) {
        for (const std::uint8_t tableId : section.tables)
            CopyTableFrom(Src, tableId, noVersionCheck);
        PELLUM_MESSAGE(debugLevel_, "\t\t\tFinished section copy now %d From HW to DRAM\n",
                       sectionId);
    } else {
        pSectionList[sectionId].dirty = clean;
        for (const std::uint8_t tableId : section.tables)
            if (includeResultTables || !isp::map.tables[tableId].isResult)
                ShareTable(source, tableId);
    }
    for (const std::uint8_t selIndex : section.pipeSelects)
        pipeSel[selIndex] = source.pipeSel[selIndex];
}

void CIspHWRegConfigFiske::CopyParts(const CIspHWRegConfigFiske& source, unsigned int sectionId,
                                     bool noVersionCheck) {
    for (const std::uint8_t part : isp::map.sections[sectionId].parts) {
        if (!noVersionCheck && partVersion_[part] == source.partVersion_[part]) continue;
        for (const isp::Range& range : isp::map.parts[part].ranges)
            CopyRegisters(source, range);
        if (!source.isHwMapped) partVersion_[part] = source.partVersion_[part];
    }
}

void CIspHWRegConfigFiske::CopyRegisters(const CIspHWRegConfigFiske& source, isp::Range range) {
    if (!source.isHwMapped) {
        std::copy_n(&source.Word(range.first), range.words(), &Word(range.first));
        return;
    }
    for (std::uint32_t offset = range.first; offset <= range.last; offset += 4)
        Word(offset) = source.Load(offset);
}

void CIspHWRegConfigFiske::CopyTableFrom(CIspHWRegConfig* Src, unsigned int tableId,
                                         bool noVersionCheck, bool) {
    PELLUM_CHECK(ASSERT, tableId < ISPHWFISKETableId_MaxNbr);
    CIspHWRegConfigFiske& source = Source(Src);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tCopy Table %d : with noVersionCheck = %d\n", tableId,
                   noVersionCheck);
    PELLUM_CHECK_TEXT(ASSERT, "0", !isHwMapped || !source.isHwMapped);
    // The hardware changes tables without a word, so a bank's version says nothing to a reader.
    if (source.isHwMapped) return ReadTableFromHW(source, tableId);
    if (!noVersionCheck && TableVersion(tableId) == source.TableVersion(tableId)) return;
    if (isHwMapped)
        WriteTableToHW(source, tableId);
    else
        ShareTable(source, tableId);
}

void CIspHWRegConfigFiske::ShareTable(const CIspHWRegConfigFiske& source, unsigned int tableId) {
    Table& mine = pTableList[tableId];
    const Table& theirs = source.pTableList[tableId];
    if (mine.tableBuf == theirs.tableBuf) return;
    theirs.tableBuf->Retain();
    if (mine.tableBuf != nullptr) mine.tableBuf->Release();
    mine = theirs;
    SyncTableValueToRegSpace(tableId);
}

void CIspHWRegConfigFiske::ResetSection(unsigned int sectionId) {
    PELLUM_CHECK(ASSERT, NULL != pDefaultHWRegValue);
    const isp::SectionInfo& section = SectionInfo(sectionId);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tReset Section %d\n", sectionId);
    PELLUM_CHECK_TEXT(ASSERT, "0", !isHwMapped && !pDefaultHWRegValue->isHwMapped);
    for (const std::uint16_t segmentId : section.segments)
        if (const isp::SegmentInfo& segment = isp::map.segments[segmentId]; !segment.isDma)
            CopyRegisters(Default(), segment.range);
    for (const std::uint8_t tableId : section.tables)
        ShareTable(Default(), tableId);
}

void CIspHWRegConfigFiske::UpdatePartVer(unsigned int sectionId) {
    const isp::SectionInfo& section = SectionInfo(sectionId);
    const isp::Range dirty = std::exchange(pSectionList[sectionId].dirty, clean);
    if (dirty.last < dirty.first) return;
    bool found = false;
    for (const std::uint8_t part : section.parts)
        for (const isp::Range& range : isp::map.parts[part].ranges) {
            if (!range.overlaps(dirty)) continue;
            partVersion_[part] = CIspUUId::Get();
            found = true;
        }
    PELLUM_CHECK(ASSERT, found);
}

void CIspHWRegConfigFiske::PowerOffSection(unsigned int sectionId) {
    PELLUM_CHECK(ASSERT, isHwMapped);
    for (const std::uint8_t tableId : SectionInfo(sectionId).tables)
        pTableList[tableId].version = CIspUUId::Get();
    pSectionList[sectionId].version = CIspUUId::Get();
    PELLUM_MESSAGE(debugLevel_, "\t\t\tPower Off Section %d Registers with base %p\n", sectionId,
                   reinterpret_cast<void*>(Address(0)));
}

void CIspHWRegConfigFiske::PowerOnSection(unsigned int sectionId) {
    PELLUM_CHECK(ASSERT, isHwMapped);
    CLogger::Print("Section %d is Powered On now\n", sectionId);
}
