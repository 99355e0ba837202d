/*
 * Declares a parser that does its searching in the constructor: it finds the blocks, decodes the
 * distortion and extrinsic records, and keeps the rest as views for the getters to decode on
 * demand. The protected constructor takes the highest generation to look for, so a derived class
 * gets later ones through the same code. A later generation may replace what an earlier one found,
 * so the Find methods have to run in ascending order.
 */
#pragma once
// The parser of the legacy layout: header revision 1, in six generations. On an image without a
// header all values are 0 and all statuses 1.

#include "camera/drivers/NVMParser/CNVMParserBase.h"
#include "camera/drivers/NVMParser/legacy/blocks.h"

namespace nvm {
struct DistortionLayout;
}

class CNVMParserV1 : public CNVMParserBase {
  public:
    // Looks for the first generation's blocks and no others.
    CNVMParserV1(const char* name, CObject* parent, std::span<std::uint8_t> image)
        : CNVMParserV1(name, parent, image, 1) {}

    using CObject::Info;
    int Info() const override;
    /// (0, 0) dumps the extrinsic record, (0, 1) the distortion record.
    std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                            std::uint64_t) override;

    /// 1; 0 under another header.
    virtual std::uint32_t GetRevision() const;
    std::uint32_t GetBuildInfo(Item item) const override;

    Status GetABSColorCal(Word* aBG, Word* d50BG, Word* aRG, Word* d50RG) override;
    Status GetDualColorReCalData(sDualColorReCalData* record) override;
    Status GetAFLimits(Word* first, Word* second) override;
    Status GetAFPeakLimits(Word* first, Word* second, Word* third = nullptr) override;
    std::uint32_t GetLSC(std::span<std::uint8_t> lsc) override;

    std::span<const std::uint8_t> GetFocusPixelGainMap() const override;
    std::span<const std::uint8_t> GetFocusPixelXtalk() const override;
    std::uint32_t GetFocusPixelXtalkAddress() const override;

    Status GetOISCalData(sOisCalData* record) override;
    Status GetAPSCalData(sApsCalData* record) override;
    Status GetDistortionCalData(sDistortionCalData* record) override;
    std::uint32_t GetExtBaseCalData(sExtBaseCalData* record) override;

  protected:
    /// Knows the generations up to this one.
    CNVMParserV1(const char* name, CObject* parent, std::span<std::uint8_t> image,
                 unsigned generation);

    // Zero until the Take and Parse methods fill them, which happens during construction.
    sDistortionCalData DistCalData = {};
    sExtBaseCalData ExtBaseCalData = {};

  private:
    // Finding the blocks, in CNVMParserV1Blocks.cpp.
    void FindGeneration1();
    void FindFirstOptics();
    void FindGeneration2();
    void FindGeneration3();
    void FindGeneration4();
    // Generation 5 has no step of its own: it finds what generation 4 finds, and GetABSColorCal
    // then tries one more override.
    void FindGeneration6();
    nvm::Bytes BlockAt(nvm::Bytes header, std::size_t field) const;
    nvm::Bytes Keep(nvm::Bytes block, bool known, std::size_t length, const char* what) const;
    nvm::Bytes TakeDistortion(const nvm::DistortionLayout& layout, nvm::Bytes block);
    void TakeDistortionV5(nvm::Bytes dualHeader);
    void TakeReCalibrations(nvm::Bytes dualHeader);
    void TakeExtrinsic(nvm::Bytes block);
    // Change blocks_.extBaseCal through this method alone, or extrinsicParsed_ may vouch for the
    // wrong block.
    void SetExtrinsic(nvm::Bytes block);
    void ParseExtBaseCalData(bool second);

    nvm::Bytes ColorAFCal() const;
    nvm::Bytes ColorCalOverride(nvm::Bytes dualHeader) const;
    bool HasCentredCodes() const;

    void PrintFirstGeneration() const;
    void PrintGeneration(unsigned generation) const;

    // Views and no copies, so the bytes behind Image() must stay where they are.
    nvm::LegacyBlocks blocks_;
    // True only while ExtBaseCalData holds what was decoded from the block now in
    // blocks_.extBaseCal.
    bool extrinsicParsed_ = false;

    // What the last GetABSColorCal did, for Info.
    struct Corrections {
        // A factor of 1 stands for no correction.
        float ARG = 1, ABG = 1, D50RG = 1, D50BG = 1;
    } corrections_;
    bool overriddenByV5_ = false, overriddenByV6_ = false;
};
