#pragma once
// The register image of the Fiske generation; registers/map.h has its layout.
//
// Images share a table's buffer until one of them writes. Every change gives the table a new
// version, and a copy takes the version along: equal versions mean equal contents, so a table that
// a bank has already is not sent again.

#include "camera/IspEngine/common/CIspHWRegConfig.h"
#include "camera/IspEngine/registers/map.h"
#include "camera/common/PooledSemaphore.h"

#include <optional>

class CBuffer;

class CIspHWRegConfigFiske : public CIspHWRegConfig {
  public:
    /// Images can be built between these two. A memory image takes one buffer of the register pool,
    /// and waits when there is none; the default image is the first.
    static void Init(unsigned int depthTablePool, unsigned int depthRegPool);
    static void Destroy();
    /// Writes a mode's tunables into the default image. False when there is no table or no image.
    static bool ApplyTunables(unsigned int mode);

    /// Operations bring their own program and have `noRegBuffer`: no registers and no tables.
    CIspHWRegConfigFiske(const char* name, CObject* parent, unsigned int bankId, bool isHwMapped,
                         bool noRegBuffer = false);
    ~CIspHWRegConfigFiske() override;

    static CIspHWRegConfigFiske& Bank(unsigned int bankId);
    static const CIspHWRegConfigFiske& Default();

    void WriteRegValue(std::uint32_t offset, std::uint32_t value) override;
    void ReadRegValue(std::uint32_t offset, std::uint32_t& value) override;
    bool IsMemConfigReg(std::uint32_t offset) const override;
    void LoadRegisterSettings(const void* pairs, std::size_t size) override;
    std::uint32_t GetSectionIdFromOffset(std::uint32_t offset) const override;

    int AccessTable(unsigned int tableId, std::uint32_t* data, unsigned int tableLen, unsigned int,
                    unsigned int compIndex, bool write) override;
    int AccessTable(unsigned int tableId, std::uint16_t* data, unsigned int tableLen, unsigned int,
                    unsigned int compIndex, bool write) override;
    int AccessTable(unsigned int tableId, std::uint8_t* data, unsigned int tableLen, unsigned int,
                    unsigned int compIndex, bool write) override;
    const void* GetTableBaseAddress(unsigned int tableId) const override;
    void SyncTableValueToRegSpace(unsigned int tableId) override;
    void SyncWholeSectionTableValueToRegSpace(unsigned int sectionId) override;
    void ResetTableCfg(unsigned int sectionId) override;
    std::uint32_t TableVersion(unsigned int tableId) const { return pTableList[tableId].version; }

    void CopySectionFrom(CIspHWRegConfig* Src, unsigned int sectionId, bool lastTable,
                         bool includeResultTables, bool noVersionCheck) override;
    void CopyTableFrom(CIspHWRegConfig* Src, unsigned int tableId, bool noVersionCheck,
                       bool lastTable = false) override;
    void ResetSection(unsigned int sectionId) override;
    void UpdatePartVer(unsigned int sectionId) override;

    void WritePipeSelToHW(unsigned int sectionId, unsigned int bankId) override;
    void WriteRegisterFromPIOPackets(std::uint32_t* packets, unsigned int sizeInDW,
                                     unsigned int packNbr, unsigned int packetBank) override;
    /// For a bank: packets of either kind that are meant for it, and may write the section's
    /// tables.
    void WriteProgram(const void* packets, unsigned int sizeInDW, unsigned int sectionId);
    void PowerOffSection(unsigned int sectionId) override;
    void PowerOnSection(unsigned int sectionId) override;
    /// The section's result registers and result tables, into this memory image.
    void ReadResultFromHW(unsigned int sectionId, unsigned int bankId);
    /// For a bank: the registers of `Src`'s section that may be written only when its job starts.
    void HWCriticalPathCopy(CIspHWRegConfig* Src, unsigned int sectionId, bool = false);
    /// For a bank: a run of registers from shared memory, by DMA.
    void HWCopyRegFromDram(std::uintptr_t hwRegAddr, const void* addr, unsigned int nbrReg);

    // Classic packets for bank 0, which reach the offsets below 0x40000. Both answer their bytes.
    virtual unsigned int GenTablePIOCfg(unsigned int tableId, unsigned int& packNbr, void* buffer,
                                        unsigned int cfgSize);
    virtual unsigned int GenSectionPIOCfg(unsigned int sectionId, unsigned int& packNbr,
                                          void* buffer, unsigned int cfgSize);

    bool CmpTableFrom(CIspHWRegConfig* Src, unsigned int tableId) override;
    bool CmpSegmentFrom(CIspHWRegConfig* Src, unsigned int segmentId) override;
    bool CmpSectionFrom(CIspHWRegConfig* Src, unsigned int sectionId, bool all) override;
    void DumpSectionRegister(unsigned int sectionId) override;
    void DumpTableRegister(unsigned int tableId) override;
    void DumpConfig(CBundle* pBundle) override;
    void CheckTableInfo() override;

    // --- for block drivers, which go through driver/ImageRegisters.h ---
    static constexpr std::uint32_t regSize = isp::register_space;
    static constexpr std::uint32_t maxNbrSection = ISPHWFISKESectionId_MaxNbr;
    /// The word of a memory image, with no regard for ports and pipe selects.
    std::uint32_t& Word(std::uint32_t offset) { return baseAddr[offset / 4]; }
    const std::uint32_t& Word(std::uint32_t offset) const { return baseAddr[offset / 4]; }
    /// Whatever their section, drivers' writes widen the range of section 0.
    void MarkDirty(std::uint32_t offset) {
        isp::Range& dirty = pSectionList[0].dirty;
        dirty = {std::min(dirty.first, offset), std::max(dirty.last, offset)};
    }
    isp::Range DirtyRange(unsigned int sectionId) const { return pSectionList[sectionId].dirty; }

    /// What feeds each block; written to the bank when a job starts.
    std::array<std::uint32_t, ISPHWFISKEPipeSel_MaxNbr> pipeSel = {};
    const bool noRegBuffer;

  protected:
    // For the register DMA; the context is the image.
    static void PIOCompleteNotify(void* image);
    static void PIOCompleteNotify2(void* image);

    // Operations have none: the host may ask for hundreds, and the bank sends their programs.
    std::optional<PooledSignal> piodmanotify, piodmanotify2;

  private:
    static constexpr isp::Range clean = {0xFFFFFFFF, 0};
    /// Words before each component's entries, kept free for a packet's header.
    static constexpr std::uint32_t componentHeader = 4;
    struct Section {
        std::uint32_t version;
        isp::Range dirty = clean;
    };
    struct Table {
        CBuffer* tableBuf = nullptr;
        std::uint32_t version = 0;
        std::uint32_t tableCurIndex = 0;
        std::uint32_t component = 0;
        bool autoIncrement = false;
    };
    struct Shared;
    struct DmaSlots;

    static std::size_t TableBufferSize(const isp::TableInfo& info);
    static const isp::SectionInfo& SectionInfo(unsigned int sectionId);
    static const isp::TableInfo& TableInfo(unsigned int tableId);
    static CIspHWRegConfigFiske& Source(CIspHWRegConfig* Src);
    static void ApplyToDefault(std::uint32_t offset, std::uint32_t mask, std::uint32_t value);

    void CommonInitialization();
    std::uintptr_t Address(std::uint32_t offset) const { return QISP_BASE_ADDR(bankId) + offset; }
    std::uint32_t Load(std::uint32_t offset) const;

    /// Components count from 0.
    std::uint32_t* Entries(unsigned int tableId, std::uint32_t component = 0) const;
    void PrepareTableChange(unsigned int tableId);
    void ShareTable(const CIspHWRegConfigFiske& source, unsigned int tableId);
    void WritePort(unsigned int tableId, std::uint32_t offset, std::uint32_t value);
    std::uint32_t ReadPort(unsigned int tableId, std::uint32_t offset);
    template <typename Element>
    int Access(unsigned int tableId, std::span<Element> data, unsigned int compIndex, bool write);

    void CopyRegisters(const CIspHWRegConfigFiske& source, isp::Range range);
    void CopyParts(const CIspHWRegConfigFiske& source, unsigned int sectionId, bool noVersionCheck);
    void WriteSection(CIspHWRegConfigFiske& source, unsigned int sectionId);
    void WriteTableToHW(const CIspHWRegConfigFiske& source, unsigned int tableId);
    void ReadTableFromHW(CIspHWRegConfigFiske& bank, unsigned int tableId);
    DmaSlots& Describe(const void* memory, std::uintptr_t hwRegAddr, std::uint32_t words,
                       bool increment);
    void Update(const void* packets, unsigned int sizeInDW);
    void CheckTable(unsigned int tableId, bool overrun);

    static Shared* shared_; ///< between Init() and Destroy()

    CBuffer* pRegBuf = nullptr;
    std::uint32_t* baseAddr = nullptr; ///< of a memory image
    DmaSlots* pPIODMAGenric = nullptr;
    std::array<Section, ISPHWFISKESectionId_MaxNbr> pSectionList;
    std::array<Table, ISPHWFISKETableId_MaxNbr> pTableList;
    std::array<std::uint32_t, ISPHWFISKEPartId_MaxNbr> partVersion_;
};
