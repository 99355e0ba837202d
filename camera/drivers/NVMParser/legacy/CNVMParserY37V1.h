#pragma once
// The parser of the Y37 module program, which is older than any header: build information at the
// image's start, and fixed-point numbers at fixed places. Its sensor's driver decodes the rest.

#include "camera/drivers/NVMParser/legacy/CNVMParserV1.h"

class CNVMParserY37V1 final : public CNVMParserV1 {
  public:
    // The image's first byte.
    static constexpr std::uint8_t teleProgram = 20, wideProgram = 243;
    static bool Fits(nvm::Bytes image) {
        return (image[0] == teleProgram || image[0] == wideProgram) && image[4] == 'P';
    }

    CNVMParserY37V1(const char* name, CObject* parent, std::span<std::uint8_t> image);

    using CObject::Info;
    int Info() const override;
    std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                            std::uint64_t) override;

    std::uint32_t GetRevision() const override;
    std::uint32_t GetBuildInfo(Item item) const override;

    // The layout has none of these. They leave their outputs alone and answer 0.
    Status GetABSColorCal(Word*, Word*, Word*, Word*) override { return Called(__func__); }
    Status GetAFLimits(Word*, Word*) override { return Called(__func__); }
    Status GetAFPeakLimits(Word*, Word*, Word* = nullptr) override { return 0; }
    std::uint32_t GetLSC(std::span<std::uint8_t>) override { return Called(__func__); }
    Status GetOISCalData(sOisCalData*) override { return Called(__func__); }
    Status GetAPSCalData(sApsCalData*) override { return Called(__func__); }

  private:
    bool IsWide() const { return Image()[0] == wideProgram; }
    Status Called(const char* operation) const;
    void ParseExtBaseCalData();
    void ParseDistCalData();
};
