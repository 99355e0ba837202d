#pragma once
// The parser of the sectioned format: a header of offsets, and sections that each state their own
// revision. It keeps one CNVMSectionParser for each section whose revision it knows, and passes
// every question to the sections that can answer it.

#include "camera/common/HeapArray.h"
#include "camera/drivers/NVMParser/CNVMParserBase.h"

#include <array>

class CNVMSectionParser;

class CNVMParserDualCamera final : public CNVMParserBase {
  public:
    /// A parser of the image, or null if this sensor doesn't use one on this board.
    static CNVMParserDualCamera* IsSupported(const char* name, CObject* parent,
                                             std::span<std::uint8_t> nvmData,
                                             std::uint32_t sensorID);
    /// Parses the image at once.
    CNVMParserDualCamera(const char* name, CObject* parent, std::span<std::uint8_t> nvmData);

    /// A second image, from the host, of which a copy is kept. It adds the sections that the module
    /// lacks; under header revision 2 it can also replace the extrinsic one.
    Status ParseSyscfgData(std::span<const std::uint8_t> syscfg);

    using CObject::Info;
    int Info() const override;
    /// (0, 0) dumps the extrinsic record, (0, 1) the distortion record.
    std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                            std::uint64_t) override;

    std::uint32_t GetBuildInfo(Item item) const override;
    Status GetABSColorCal(Word* aBG, Word* d50BG, Word* aRG, Word* d50RG) override;
    std::uint32_t GetColorCalOverride(Word* aBG, Word* d50BG, Word* aRG, Word* d50RG) override;
    Status GetDualColorReCalData(sDualColorReCalData* record) override;
    Status GetAFLimits(Word* first, Word* second) override;
    Status GetAFPeakLimits(Word* first, Word* second, Word* third = nullptr) override;
    std::uint32_t GetLSC(std::span<std::uint8_t> grid) override;
    Status GetLSCRevision(std::uint8_t* revision) override;

    std::span<const std::uint8_t> GetFocusPixelGainMap() const override;
    std::span<const std::uint8_t> GetFocusPixelXtalk() const override;
    std::uint32_t GetFocusPixelXtalkAddress() const override;
    Status GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coefficients,
                         std::uint32_t* crcOk) override;

    // These three answer 1 when a section doesn't know the module's project.
    Status GetOISCalData(sOisCalData* record) override;
    Status GetAPSCalData(sApsCalData* record) override;
    Status GetDistortionCalData(sDistortionCalData* record) override;
    std::uint32_t GetExtBaseCalData(sExtBaseCalData* record) override;

    std::uint32_t GetD50HermitDefectCount() const override;
    std::uint32_t GetDarkHermitDefectCount() const override;
    Status GetD50HermitDefecList(HermitList list) const override;
    Status GetDarkHermitDefecList(HermitList list) const override;

    /// Up to FPDC in the order in which Info lists them.
    enum Slot : std::uint8_t {
        BuildInfo,
        ColorAFCal,
        ColorShading,
        APSComCal,
        GaldrinCal,
        DualBuildInfo,
        GaldrinReCal,
        DistCal,
        ExtCal,
        OverrideCal,
        FPDC,
        ColorReCal,
        MultiBuildInfo,
        MultiDPCTagging,
        sectionSlots,
        // Only located, not parsed.
        DefectMap = sectionSlots,
        FPCGainTable,
        FPCXTalkMap,
        DualHeader,
        slots
    };

  private:
    // Walking a header, in CNVMParserDualCameraParse.cpp.
    struct Walk;
    Status ParseData(std::span<std::uint8_t> image);
    void Visit(const Walk& walk, Slot slot, std::uint16_t offset);
    void VisitTable(const Walk& walk, Slot slot, std::uint16_t offset);
    void VisitDualHeader(const Walk& walk);
    CNVMSectionParser* Create(const Walk& walk, Slot slot, std::uint16_t offset);
    void ReplaceExtrinsic(const Walk& walk, std::uint16_t offset);
    void ParseDistortion(const Walk& walk);
    bool RefersTo(const std::uint8_t* image, std::size_t size) const;

    nvm::Bytes Table(Slot slot) const { return tables_[slot - sectionSlots]; }

    std::array<CNVMSectionParser*, sectionSlots> sections_ = {}; ///< children of this object
    std::array<nvm::Bytes, slots - sectionSlots> tables_;

    /// Each slot keeps at most one of the host's images alive, and one more is being parsed.
    struct Copy {
        HeapArray<std::uint8_t> bytes;
        std::size_t size = 0;
    };
    std::array<Copy, slots + 1> copies_;

    sDistortionCalData distortionCalData = {};
    Status distortionStatus_ = 0;
    sExtBaseCalData extBaseCalData = {};
};
