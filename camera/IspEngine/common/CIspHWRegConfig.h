#pragma once
// An image of the ISP's registers and tables: in memory, or one of the hardware's two banks.
// Settings are written into a memory image; the engine moves them to a bank, section by section.
//
// Not thread-safe: an image belongs to one task at a time.

#include "pellum/objects/CObject.h"

#include <array>

class CBundle;

class CIspHWRegConfig : public CObject {
  public:
    CIspHWRegConfig(const char* name, CObject* parent, unsigned int bankIdIn, bool isHwMappedIn)
        : CObject(name, parent), isHwMapped(isHwMappedIn), bankId(bankIdIn) {}

    // --- registers; a memory image answers at a table's ports as the hardware does ---
    virtual void WriteRegValue(std::uint32_t offset, std::uint32_t value) = 0;
    virtual void ReadRegValue(std::uint32_t offset, std::uint32_t& value) = 0;
    /// Whether a table's configuration port is there.
    virtual bool IsMemConfigReg(std::uint32_t offset) const = 0;
    /// Prints a difference. A configuration port is written first.
    virtual bool CheckRegValue(std::uint32_t offset, std::uint32_t value);
    /// Pairs of an offset and a value; `size` is in bytes.
    virtual void LoadRegisterSettings(const void* pairs, std::size_t size) = 0;
    /// 0xFFFFFFFF where there is no register.
    virtual std::uint32_t GetSectionIdFromOffset(std::uint32_t offset) const = 0;

    // --- tables ---
    /// From entry 0 on, whatever `start` says. Components count from 1; 0 writes all of them and
    /// reads the first. Answers 0.
    virtual int AccessTable(unsigned int tableId, std::uint32_t* data, unsigned int tableLen,
                            unsigned int start, unsigned int compIndex, bool write) = 0;
    virtual int AccessTable(unsigned int tableId, std::uint16_t* data, unsigned int tableLen,
                            unsigned int start, unsigned int compIndex, bool write) = 0;
    virtual int AccessTable(unsigned int tableId, std::uint8_t* data, unsigned int tableLen,
                            unsigned int start, unsigned int compIndex, bool write) = 0;
    /// AccessTable() for constant data.
    template <typename Element>
    int WriteTable(unsigned int tableId, const Element* data, unsigned int tableLen,
                   unsigned int compIndex = 0) {
        return AccessTable(tableId, const_cast<Element*>(data), tableLen, 0, compIndex, true);
    }
    /// Only for reading: other images may share the entries. Of a bank, the table's port.
    virtual const void* GetTableBaseAddress(unsigned int tableId) const = 0;
    /// Makes the words at a table's ports harmless for a copy of the register space: they then
    /// write the table's first entry again.
    virtual void SyncTableValueToRegSpace(unsigned int tableId) = 0;
    virtual void SyncWholeSectionTableValueToRegSpace(unsigned int sectionId) = 0;
    virtual void ResetTableCfg(unsigned int sectionId) = 0;

    // --- copies, from `Src` into this image; equal versions are skipped unless told otherwise ---
    virtual void CopySectionFrom(CIspHWRegConfig* Src, unsigned int sectionId, bool lastTable,
                                 bool includeResultTables, bool noVersionCheck) = 0;
    virtual void CopyTableFrom(CIspHWRegConfig* Src, unsigned int tableId, bool noVersionCheck,
                               bool lastTable = false) = 0;
    /// Back to the default image's values, but for the DMA channels.
    virtual void ResetSection(unsigned int sectionId) = 0;
    /// Gives new versions to the parts that the section's dirty range touches.
    virtual void UpdatePartVer(unsigned int sectionId) = 0;

    // --- the hardware ---
    virtual void WritePipeSelToHW(unsigned int sectionId, unsigned int bankId) = 0;
    /// For a bank. The packets are classic ones for bank 0, in shared memory.
    virtual void WriteRegisterFromPIOPackets(std::uint32_t* /*packets*/, unsigned int /*sizeInDW*/,
                                             unsigned int /*packNbr*/,
                                             unsigned int /*packetBank*/) {}
    /// For operations, when their job has ended.
    virtual void ReadAllResultFromHW(unsigned int /*bankId*/, void* /*pUserData*/) {}
    /// For a bank: the section has lost its contents.
    virtual void PowerOffSection(unsigned int sectionId) = 0;
    virtual void PowerOnSection(unsigned int sectionId) = 0;

    // --- diagnostics; comparisons answer whether all is equal ---
    virtual bool CmpTableFrom(CIspHWRegConfig* Src, unsigned int tableId) = 0;
    virtual bool CmpSegmentFrom(CIspHWRegConfig* Src, unsigned int segmentId) = 0;
    virtual bool CmpSectionFrom(CIspHWRegConfig* Src, unsigned int sectionId, bool all) = 0;
    virtual void DumpSectionRegister(unsigned int sectionId) = 0;
    virtual void DumpTableRegister(unsigned int tableId) = 0;
    /// Null: into the class's own bundle.
    virtual void DumpConfig(CBundle* /*pBundle*/) {}
    /// For a bank: tests its tables, and prints what fails. Their contents are lost.
    virtual void CheckTableInfo() {}

    const bool isHwMapped;
    const unsigned int bankId;

    static inline std::array<CIspHWRegConfig*, 2> pHWBank = {};
    /// Reset values and tunables: what every new memory image starts from.
    static inline CIspHWRegConfig* pDefaultHWRegValue = nullptr;
};
