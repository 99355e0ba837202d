#pragma once
// What the files of CIspHWRegConfigFiske share.

#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"
#include "camera/IspEngine/common/CIspUUId.h"
#include "camera/IspEngine/common/SharedPools.h"
#include "camera/drivers/PIODMA/CPIODMA.h"
#include "pellum/bundle/CBundle.h"
#include "pellum/objects/CLogger.h"

/// In shared memory, each in a cache line of its own: a memory image's behind its last register.
struct CIspHWRegConfigFiske::DmaSlots {
    alignas(SharedPools::alignment) PIODMA_Generic_PacketHeader_u header;
    alignas(SharedPools::alignment) std::uint32_t readBack;
};

struct CIspHWRegConfigFiske::Shared {
    Shared(unsigned int depthTablePool, unsigned int depthRegPool);
    static std::size_t MemorySize(unsigned int depthTablePool, unsigned int depthRegPool);

    const std::unique_ptr<CPIODMA> pPioDma, pPioDma2;
    const std::unique_ptr<CIspUUId> pUUId;
    SharedPools memory;
    DmaSlots* const bankSlots;
    std::array<std::unique_ptr<CBufferPoolStatic>, ISPHWFISKETableId_MaxNbr> ppTablePool;
    std::unique_ptr<CBufferPoolStatic> pRegPool;
    std::unique_ptr<CBundle> pDumpBundle;
};

inline const isp::SectionInfo& CIspHWRegConfigFiske::SectionInfo(unsigned int sectionId) {
    PELLUM_CHECK(ASSERT, sectionId < ISPHWFISKESectionId_MaxNbr);
    return isp::map.sections[sectionId];
}

inline const isp::TableInfo& CIspHWRegConfigFiske::TableInfo(unsigned int tableId) {
    PELLUM_CHECK(ASSERT, tableId < ISPHWFISKETableId_MaxNbr);
    return isp::map.tables[tableId];
}

inline CIspHWRegConfigFiske& CIspHWRegConfigFiske::Source(CIspHWRegConfig* Src) {
    PELLUM_CHECK_TEXT(ASSERT, "NULL!=Src", Src != nullptr);
    return *static_cast<CIspHWRegConfigFiske*>(Src);
}

inline std::uint32_t CIspHWRegConfigFiske::Load(std::uint32_t offset) const {
    return isHwMapped ? arch::read32(Address(offset)) : Word(offset);
}

inline std::uint32_t* CIspHWRegConfigFiske::Entries(unsigned int tableId,
                                                    std::uint32_t component) const {
    const CBuffer* const buffer = pTableList[tableId].tableBuf;
    PELLUM_CHECK_TEXT(ASSERT, "0", buffer != nullptr);
    return static_cast<std::uint32_t*>(buffer->DataPointer()) + componentHeader +
           component * (componentHeader + isp::map.tables[tableId].compSize);
}
