// Comparisons, dumps and the tables' self-test. The pauses after lines keep the log from
// overflowing.

#include "camera/IspEngine/Fiske/image_internals.h"
#include "camera/IspEngine/common/bundle_files.h"

#include <cstdio>

bool CIspHWRegConfigFiske::CmpSegmentFrom(CIspHWRegConfig* Src, unsigned int segmentId) {
    PELLUM_CHECK(ASSERT, segmentId < ISPHWFISKESegmentId_MaxNbr);
    const CIspHWRegConfigFiske& source = Source(Src);
    PELLUM_CHECK_TEXT(ASSERT, "0", !isHwMapped && !source.isHwMapped);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tComparing Segment No %d\n", segmentId);
    const isp::Range range = isp::map.segments[segmentId].range;
    bool equal = true;
    for (std::uint32_t offset = range.first; offset <= range.last; offset += 4) {
        if (Word(offset) == source.Word(offset)) continue;
        PELLUM_MESSAGE(debugLevel_, "\t\t\tSeg No %u Offset 0x%x Dst 0x%x Src 0x%x\n", segmentId,
                       offset, Word(offset), source.Word(offset));
        pellum::port::sleep(1);
        equal = false;
    }
    return equal;
}

bool CIspHWRegConfigFiske::CmpTableFrom(CIspHWRegConfig* Src, unsigned int tableId) {
    const isp::TableInfo& info = TableInfo(tableId);
    bool equal = true;
    for (std::uint32_t component = 0; component < info.compNbr; ++component) {
        const std::uint32_t* const mine = Entries(tableId, component);
        const std::uint32_t* const theirs = Source(Src).Entries(tableId, component);
        for (std::uint32_t index = 0; index < info.compSize; ++index) {
            if (mine[index] == theirs[index]) continue;
            PELLUM_MESSAGE(debugLevel_,
                           "\t\t\tTable %u Component %u Index 0x%x Dst 0x%x Src 0x%x\n", tableId,
                           component, index, mine[index], theirs[index]);
            pellum::port::sleep(1);
            equal = false;
        }
    }
    return equal;
}

bool CIspHWRegConfigFiske::CmpSectionFrom(CIspHWRegConfig* Src, unsigned int sectionId, bool all) {
    const isp::SectionInfo& section = SectionInfo(sectionId);
    PELLUM_CHECK_TEXT(ASSERT, "0", !Source(Src).isHwMapped && !isHwMapped);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tComparing Section No %d\n", sectionId);
    bool equal = true;
    for (const std::uint16_t segmentId : section.segments)
        if (all || !isp::map.segments[segmentId].isDma) equal &= CmpSegmentFrom(Src, segmentId);
    for (const std::uint8_t tableId : section.tables)
        equal &= CmpTableFrom(Src, tableId);
    return equal;
}

void CIspHWRegConfigFiske::DumpSectionRegister(unsigned int sectionId) {
    const isp::SectionInfo& section = SectionInfo(sectionId);
    PELLUM_MESSAGE(debugLevel_, "\t\t\tDumping Section %d Registers with base %p\n", sectionId,
                   isHwMapped ? reinterpret_cast<void*>(Address(0)) : baseAddr);
    int linesLeft = 20;
    for (const std::uint16_t segmentId : section.segments) {
        const isp::Range range = isp::map.segments[segmentId].range;
        for (std::uint32_t offset = range.first; offset <= range.last; offset += 4) {
            std::uint32_t value = 0;
            ReadRegValue(offset, value);
            PELLUM_MESSAGE(debugLevel_, "\t\t\tOffset is 0x%x Value 0x%x\n", offset, value);
            pellum::port::sleep(2);
            if (--linesLeft == 0) return;
        }
    }
    for (const std::uint8_t tableId : section.tables)
        DumpTableRegister(tableId);
}

void CIspHWRegConfigFiske::DumpTableRegister(unsigned int tableId) {
    const isp::TableInfo& info = TableInfo(tableId);
    const std::uint32_t dataPort = info.port + isp::port::data;
    for (std::uint32_t component = 0; component < info.compNbr; ++component) {
        WriteRegValue(info.port, isp::port::start(component, info.compNbr));
        for (std::uint32_t index = 0; index < info.compSize; ++index) {
            std::uint32_t value = 0;
            ReadRegValue(dataPort, value);
            PELLUM_MESSAGE(debugLevel_, "\t\t\tOffset is 0x%zx Value 0x%x\n", std::size_t{dataPort},
                           value);
            pellum::port::sleep(2);
        }
    }
}

void CIspHWRegConfigFiske::DumpConfig(CBundle* pBundle) {
    constexpr std::uint32_t dumpedRegisters = 0x10000; // bytes
    PELLUM_CHECK(ASSERT, !isHwMapped);
    CBundle& bundle = pBundle != nullptr ? *pBundle : *shared_->pDumpBundle;
    const std::uint32_t dirId = isp::add_directory(bundle, "FiskeConfig");
    isp::add_file(bundle, dirId, "Bank", baseAddr, dumpedRegisters);
    for (unsigned int tableId = 0; tableId < pTableList.size(); ++tableId) {
        const isp::TableInfo& info = isp::map.tables[tableId];
        char name[nameSize];
        std::snprintf(name, sizeof(name), "Table_%d", tableId);
        const std::uint32_t fileId =
            isp::add_file(bundle, dirId, name, nullptr, info.bytes(),
                          {tableId, info.compNbr, info.compSize, info.port, info.isResult});
        for (std::uint32_t component = 0; component < info.compNbr; ++component)
            bundle.WriteFile(fileId, 4 * info.compSize, Entries(tableId, component),
                             4 * info.compSize * component, 0);
    }
    bundle.FlushAll();
}

void CIspHWRegConfigFiske::CheckTableInfo() {
    PELLUM_CHECK(ASSERT, isHwMapped);
    for (unsigned int tableId = 0; tableId < pTableList.size(); ++tableId) {
        if (isp::map.tables[tableId].isResult) continue;
        CheckTable(tableId, false);
        CheckTable(tableId, true);
        pTableList[tableId].version = CIspUUId::Get();
    }
}

/// With `overrun` it writes one entry too many, which tells whether the table ends where it should.
void CIspHWRegConfigFiske::CheckTable(unsigned int tableId, bool overrun) {
    constexpr std::uint32_t extra = 0xA5;
    const auto pattern = [](std::uint32_t item) { return item * item & 0xFF; };
    const isp::TableInfo& info = isp::map.tables[tableId];
    const std::uintptr_t port = Address(info.port), data = port + isp::port::data;

    for (std::uint32_t component = 0; component < info.compNbr; ++component) {
        arch::write32(port, isp::port::start(component, info.compNbr));
        for (std::uint32_t item = 0; item < info.compSize; ++item)
            arch::write32(data, pattern(item));
        if (overrun) arch::write32(data, extra);
    }
    for (std::uint32_t component = 0; component < info.compNbr; ++component) {
        arch::write32(port, isp::port::start(component, info.compNbr));
        bool wrapped = false;
        for (std::uint32_t item = 0; item < info.compSize; ++item) {
            const std::uint32_t value = arch::read32(data);
            if (overrun && value == extra && (item == 0 || item + 1 == info.compSize)) {
                wrapped = true;
            } else if (value != pattern(item)) {
                CLogger::Print("table %d comp %d item %d (0x%x 0x%x)\n", tableId, component, item,
                               value, pattern(item));
                pellum::port::sleep(2);
            }
        }
        if (overrun && !wrapped && arch::read32(data) == extra) {
            CLogger::Print("Extra : table %d Comp %d item %d (0x%x 0x%x)\n", tableId, component,
                           info.compSize, extra, extra);
            pellum::port::sleep(2);
        }
    }
}
