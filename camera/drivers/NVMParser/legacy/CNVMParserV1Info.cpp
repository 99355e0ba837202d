// What the legacy parser prints.

#include "camera/drivers/NVMParser/blocks/colour.h"
#include "camera/drivers/NVMParser/blocks/header.h"
#include "camera/drivers/NVMParser/blocks/optics_dump.h"
#include "camera/drivers/NVMParser/layout/printing.h"
#include "camera/drivers/NVMParser/legacy/CNVMParserV1.h"

namespace {

void print_camera(PellumPrinter print, nvm::Bytes buildInfo) {
    print("  Camera Project                          0x%02X\n", buildInfo[2]);
    print("  Camera Version                          0x%02X\n", buildInfo[3]);
    print("  Camera Build                            0x%02X\n", buildInfo[5]);
    print("  Camera Config                           0x%02X\n", buildInfo[6]);
}

/// The first generation alone lists its override block and has no common APS block.
void print_blocks(PellumPrinter print, const nvm::LegacyBlocks& all,
                  const nvm::LegacyBlocks::Generation& own, unsigned generation) {
    using nvm::print_block;
    print("\n");
    print("  NVM pointer         addresses / Revision\n");
    print_block(print, "pBuildInfo", own.buildInfo, 0);
    print_block(print, "pColorAFCal", own.colorAFCal, 0);
    if (generation == 1) print_block(print, "pOverrideColorAFCal", all.overrideColorAFCal);
    print_block(print, "pColorShading", all.colorShading, 2);
    print_block(print, "pDefectMap", all.defectMap, 0);
    print_block(print, "pFPCGainTable", all.fpcGainTable);
    print_block(print, "pFPCXTalkMap", all.fpcXTalkMap);
    print_block(print, "pGaldrinCal", own.galdrinCal, 0);
    print_block(print, "pAPSWideCal", all.v1.apsCal, 0);
    print_block(print, "pAPSTeleCal", all.v1.apsCal, 0);
    if (generation > 1) print_block(print, "pAPSCommonCal", own.apsCal, 0);
    print_block(print, "pDualCamera", all.dualCamera, 0);
    print_block(print, "pDualHeader", own.dualHeader, 0);
    print_block(print, "pDualColorReCal", own.dualColorReCal, 0);
    print_block(print, "pGaldrinReCal", own.galdrinReCal, 4);
    print_block(print, generation < 3 ? "pDistCal" : "pDistCalV5", own.distCal, 0);
    print("\n");
}

/// The blocks that a later generation works with: its own, and those that it takes over.
nvm::LegacyBlocks::Generation blocks_in_use(const nvm::LegacyBlocks& all, unsigned generation) {
    nvm::LegacyBlocks::Generation used = all.v2;
    if (generation >= 3) {
        used.apsCal = all.v3.apsCal;
        used.galdrinReCal = all.v3.galdrinReCal;
        used.distCal = all.v3.distCal;
    }
    if (generation >= 4) {
        used.colorAFCal = all.v4.colorAFCal;
        used.galdrinCal = all.v4.galdrinCal;
        used.apsCal = all.v4.apsCal;
        used.dualColorReCal = all.v4.dualColorReCal;
        used.galdrinReCal = all.v4.galdrinReCal;
    }
    if (generation >= 6) {
        used.apsCal = all.v6.apsCal;
        used.dualHeader = all.v6.dualHeader;
    }
    return used;
}

} // namespace

int CNVMParserV1::Info() const {
    PrintFirstGeneration();
    for (unsigned generation = 2; generation <= blocks_.newest; ++generation)
        PrintGeneration(generation);
    return 0;
}

void CNVMParserV1::PrintFirstGeneration() const {
    const PellumPrinter print = Outputter();
    print("\n");
    print("CNVMParserV1\n");
    print("  FlagECC                                 0x%02X\n", Image()[0]);
    print("  NVM Type                                0x%02X\n", Image()[1]);
    print("  Revision                                0x%02X\n", Image()[2]);
    if (blocks_.v1.buildInfo[0] == 1) print_camera(print, blocks_.v1.buildInfo);
    nvm::print_header1_offsets(print, Image(), "ColorCalSpec");
    nvm::print_offset(print, "DualHeader", Image(), nvm::header1::DUAL_HEADER);
    nvm::print_offset(print, "Distortion", blocks_.v1.dualHeader, nvm::first_dual::Distortion);
    nvm::print_offset(print, "GaldrinReCal", blocks_.v1.dualHeader, nvm::first_dual::GaldrinReCal);
    print_blocks(print, blocks_, blocks_.v1, 1);
}

void CNVMParserV1::PrintGeneration(unsigned generation) const {
    const PellumPrinter print = Outputter();
    const auto used = blocks_in_use(blocks_, generation);
    print("\n");
    print("CNVMParserV%u\n", generation);
    if (used.buildInfo && (generation > 2 || used.buildInfo[0] == 2))
        print_camera(print, used.buildInfo);
    if (generation >= 5) print("\n");

    if (generation == 2) {
        nvm::print_header1_offsets(print, Image(), "OverrideColorAFCal");
        nvm::print_offset(print, "DualHeader", used.dualHeader, nvm::dual_header::DualBuildInfo);
    } else {
        nvm::print_header1_offsets(print, Image(), "ColorCalSpec");
        nvm::print_offset(print, "DualHeader", Image(), nvm::header1::DUAL_HEADER);
        nvm::print_offset(print, "Distortion", used.dualHeader, nvm::dual_header::Distortion);
        nvm::print_offset(print, "GaldrinReCal", used.dualHeader, nvm::dual_header::GaldrinReCal);
    }
    print_blocks(print, blocks_, used, generation);

    if (generation == 4) {
        print("    A R/G correctionFactor        %f\n", double{corrections_.ARG});
        print("    A B/G correctionFactor        %f\n", double{corrections_.ABG});
        print("  D50 R/G correctionFactor        %f\n", double{corrections_.D50RG});
        print("  D50 B/G correctionFactor        %f\n", double{corrections_.D50BG});
        print("\n");
    } else if (generation >= 5) {
        print("\n");
        if (generation == 5)
            print("    Override Color Cal                    %d\n", overriddenByV5_);
        else
            print("    Override Color Cal                      %d\n", overriddenByV6_);
        if (used.dualColorReCal)
            nvm::print_colour_recal(print, nvm::colour_recal_daylight, used.dualColorReCal);
        print("\n");
    }
}

std::uint64_t CNVMParserV1::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                                      std::uint64_t) {
    const nvm::DumpStyle style{Outputter(), Module().is_of({23, 25, 35}), c == nvm::raw_dump_code};
    if (a == 0 && b == 0) nvm::ShowExtBaseData(style, extrinsicParsed_ ? &ExtBaseCalData : nullptr);
    if (a == 0 && b == 1)
        nvm::ShowDistortionData(style, DistCalData, !style.wide && blocks_.dualCamera);
    return 0;
}
