// How each generation of the legacy layout finds its blocks.

#include "camera/drivers/NVMParser/blocks/colour.h"
#include "camera/drivers/NVMParser/blocks/focus_sensor.h"
#include "camera/drivers/NVMParser/blocks/header.h"
#include "camera/drivers/NVMParser/blocks/optics.h"
#include "camera/drivers/NVMParser/blocks/stabiliser.h"
#include "camera/drivers/NVMParser/legacy/CNVMParserV1.h"
#include "camera/drivers/NVMParser/legacy/focus_sensor.h"
#include "pellum/objects/CLogger.h"

using nvm::Bytes;
namespace header1 = nvm::header1;
namespace dual_header = nvm::dual_header;
namespace first_dual = nvm::first_dual;

namespace {

// Fixed places in the image, from before the header had offsets for them.
constexpr std::size_t first_dual_header = 1008, second_galdrin_recal = 1104;
constexpr std::size_t extrinsic_of_build_0x40 = 1116;

constexpr std::size_t posture_place = 25;                ///< in the dual-camera block
// Generations 1, 2 and 4 look for revisions 1, 2 and 3 in turn, so the index is not the
// generation.
constexpr std::size_t color_af_lengths[] = {20, 36, 62}; ///< by revision, from 1 on
constexpr std::size_t build_info_length = nvm::header1_build_info.length();

} // namespace

// The steps build on each other: generations 3 and 4 start from the dual header that generation 2
// kept, and later finds replace earlier ones in the shared blocks. Without a header no step runs,
// and every block stays empty.
CNVMParserV1::CNVMParserV1(const char* name, CObject* parent, std::span<std::uint8_t> image,
                           unsigned generation)
    : CNVMParserBase(name, parent, image) {
    blocks_.newest = generation;
    if (!nvm::has_header(Image())) {
        CLogger::Print("%s:  NVM is old format\n", "CNVMParserV1");
        return;
    }
    FindGeneration1();
    if (generation >= 2) FindGeneration2();
    if (generation >= 3) FindGeneration3();
    if (generation >= 4) FindGeneration4();
    if (generation >= 6) FindGeneration6();
}

/// An offset of 0 is that of the header, and so of no block.
Bytes CNVMParserV1::BlockAt(Bytes header, std::size_t field) const {
    // What is returned reaches to the end of the image, as Keep needs it. With an empty header the
    // offset reads as 0, so the result is empty, too.
    const std::uint16_t offset = header.word(field);
    return offset != 0 ? Image().from(offset) : Bytes();
}

/// The block, if its revision is known and the image has all of it.
Bytes CNVMParserV1::Keep(Bytes block, bool known, std::size_t length, const char* what) const {
    // The block's offset is worked out from its size, so it must reach to the image's end: with an
    // image of 2048 bytes, a block of 1040 starts at 1008. A block already cut to its length would
    // give a wrong offset.
    return block && known ? Locate(Image(), Image().size() - block.size(), length, what) : Bytes();
}

void CNVMParserV1::FindGeneration1() {
    // Unlike Keep, this asks for no revision, so whoever reads these blocks has to look at the
    // first byte.
    const auto any = [this](std::size_t field, std::size_t length, const char* what) {
        const std::uint16_t offset = Image().word(field);
        return offset != 0 ? Locate(Image(), offset, length, what) : Bytes();
    };
    auto& v1 = blocks_.v1;
    v1.buildInfo = any(header1::BUILD_INFO, build_info_length, "pBuildInfo");
    v1.colorAFCal = any(header1::COLOR_AF_CAL, color_af_lengths[0], "pColorAFCal");
    v1.galdrinCal = any(header1::GALDRIN_CAL, nvm::galdrin::Block::plain_length, "pGaldrinCal");
    v1.apsCal = any(header1::APS_CAL, nvm::legacy_aps_length(1), "pAPSWideCal");
    blocks_.overrideColorAFCal = any(header1::COLOR_CAL_SPEC, 14, "pOverrideColorAFCal");
    blocks_.colorShading =
        any(header1::COLOR_SHADING, nvm::shading_head + nvm::shading_15x11, "pColorShading");
    // What follows has no length known here, so a single byte is asked for.
    blocks_.defectMap = any(header1::DEFECT_MAP, 1, "pDefectMap");
    blocks_.fpcGainTable = any(header1::FPC_GAIN_TABLE, 1, "pFPCGainTable");
    blocks_.fpcXTalkMap = any(header1::FPC_XTALK_MAP, 1, "pFPCXTalkMap");

    // Later modules have other bytes here, so what doesn't fit is no error.
    v1.dualHeader = Image().part(first_dual_header, dual_header::length);
    // Just long enough for the posture, the one byte that TakeDistortion reads from it.
    blocks_.dualCamera =
        BlockAt(v1.dualHeader, dual_header::DualBuildInfo).part(0, posture_place + 1);
    v1.galdrinReCal =
        BlockAt(v1.dualHeader, first_dual::GaldrinReCal).part(0, nvm::galdrin::ReCalBlock::length);
    // Comes last, since it needs the build info and the dual header, and TakeDistortion copies the
    // posture out of dualCamera.
    FindFirstOptics();
}

// Works in two rounds: the build decides where the two optics blocks may lie, then their first
// bytes decide whether they are decoded, dropped or left for a later generation.
void CNVMParserV1::FindFirstOptics() {
    auto& v1 = blocks_.v1;
    const std::uint32_t build = nvm::header1_build_info.read(v1.buildInfo, Item::CameraBuild);
    const std::uint16_t distortion = v1.dualHeader.word(first_dual::Distortion);
    const std::uint16_t extrinsic = v1.dualHeader.word(first_dual::Extrinsic);
    // Only with build info of revision 1 is a block of another revision an error and dropped.
    // Otherwise it stays where it is, and FindGeneration2 may still take an extrinsic block of
    // revision 2.
    const bool is_first = v1.buildInfo[0] == 1;

    if (build != 0x42 && build != 0x31) {
        if (distortion == 0)
            Outputter()("Distortion Calibration Data not available.\n");
        else
            v1.distCal = Image().from(distortion);
    }

    if (build == 0x40) {
        // This build's block has the second layout under the first one's number. Under a later
        // header, whose image the sectioned parser reads, other data are there.
        if (Image()[extrinsic_of_build_0x40] == 1 && GetRevision() == 1)
            pNVM[extrinsic_of_build_0x40] = 2;
        // Reads the byte that may just have been changed in the image, so a block that came with 2
        // and one changed from 1 are treated alike. With any other number this build gets no
        // extrinsic block here.
        if (Image()[extrinsic_of_build_0x40] == 2)
            SetExtrinsic(Image().from(extrinsic_of_build_0x40));
    } else if (build != 0x42 && extrinsic != 0) {
        SetExtrinsic(Image().from(extrinsic));
    }

    if (const Bytes block = blocks_.extBaseCal; block[0] == 1) {
        // If the block is too short, this leaves none, and ParseExtBaseCalData then does nothing.
        SetExtrinsic(Keep(block, true, nvm::length(nvm::extrinsic_v1), "pExtBaseCal"));
        ParseExtBaseCalData(false);
    } else if (block && is_first) {
        PELLUM_ERROR(debugLevel_, "Extrinsic data revision not match V1! %d(%x)", block[0],
                     extrinsic);
        SetExtrinsic({});
    }

    if (const Bytes block = v1.distCal; block[0] == 1) {
        v1.distCal = TakeDistortion(nvm::distortion_v1, block);
    } else if (block && is_first) {
        PELLUM_ERROR(debugLevel_, "Distortion data revision not match V1! %d(%x)", block[0],
                     distortion);
        v1.distCal = {};
    }
}

// Takes the blocks of the second revisions, first those that the main header or a fixed place
// leads to, then those behind the dual header. A block that doesn't qualify leaves its v2 entry
// empty, and the getters fall back on the first generation's.
void CNVMParserV1::FindGeneration2() {
    auto& v2 = blocks_.v2;
    const Bytes build = BlockAt(Image(), header1::BUILD_INFO);
    // Set before the module is asked for, because GetBuildInfo prefers this block to the first
    // generation's.
    v2.buildInfo = Keep(build, build[0] == 2 || build[0] == 3, build_info_length, "pBuildInfo");
    const nvm::Module module = Module();
    const bool is_early_25 = module.is({.project = 25, .version = 14, .build = 4});

    // These modules have the dual header at the fixed place 1008; for others the main header gives
    // the offset.
    const Bytes dual = module.build >= 0x40 || is_early_25 ? Image().from(first_dual_header)
                                                           : BlockAt(Image(), header1::DUAL_HEADER);
    v2.dualHeader = Keep(dual, dual[0] == 1 || dual[0] == 2, dual_header::length, "pDualHeader");
    const Bytes colour = BlockAt(Image(), header1::COLOR_AF_CAL);
    v2.colorAFCal = Keep(colour, colour[0] == 2, color_af_lengths[1], "pColorAFCal");
    const Bytes aps = BlockAt(Image(), header1::APS_CAL);
    v2.apsCal = Keep(aps, aps[0] == 3 || aps[0] == 4, nvm::legacy_aps_length(2), "pAPSCommonCal");
    const Bytes galdrin = blocks_.v1.galdrinCal;
    // No Keep is needed, as FindGeneration1 has already located this block. The early modules of
    // plant 2 are accepted whatever their revision byte says.
    if (galdrin[0] == 3 || (is_early_25 && module.plant == 2)) v2.galdrinCal = galdrin;
    const Bytes recal = Image().from(second_galdrin_recal);
    // The top three bits must be 001, so 0x20 to 0x3F pass, and 0x40 doesn't.
    v2.galdrinReCal =
        Keep(recal, (recal[0] & 0xE0) == 0x20, nvm::galdrin::ReCalBlock::length, "pGaldrinReCal");
    if (!v2.dualHeader) return;

    const Bytes pair = BlockAt(dual, dual_header::ColorReCal);
    v2.dualColorReCal =
        Keep(pair, pair[0] == 2, nvm::length(nvm::colour_recal_two_lamps), "pDualColorReCal");
    // Replaces the first generation's find and must come before TakeDistortion, which reads the
    // posture from it.
    blocks_.dualCamera =
        Keep(BlockAt(dual, dual_header::DualBuildInfo), true, posture_place + 1, "pDualCamera");
    if (!v2.buildInfo || module.build == 0x42) return;

    // This is the block that FindFirstOptics left, not one looked up anew. A block of revision 1
    // is dropped here even if it has been decoded, and GetExtBaseCalData then reports none.
    if (const Bytes block = blocks_.extBaseCal; block[0] == 2) {
        TakeExtrinsic(block);
    } else if (block) {
        PELLUM_MESSAGE(debugLevel_, "Extrinsic data revision not match V2! %d(%x)", block[0],
                       dual.word(dual_header::Extrinsic));
        SetExtrinsic({});
    }

    const Bytes block = BlockAt(dual, dual_header::Distortion);
    // Builds 0x40 to 0x4F may have this layout under revision 1: 0x42 & 0xF0 is 0x40, while 0x31 &
    // 0xF0 is 0x30. On a mismatch, distortion data that the first generation decoded stay in
    // force.
    if (block[0] == 2 || (block[0] == 1 && (module.build & 0xF0) == 0x40))
        v2.distCal = TakeDistortion(nvm::distortion_v2, block);
    else
        PELLUM_MESSAGE(debugLevel_, "Distortion data revision not match V2! %d(%x)", block[0],
                       dual.word(dual_header::Distortion));
}

// Needs the build info and dual header of FindGeneration2. Without that dual header, only the APS
// block is looked for, and the optics stay as they are.
void CNVMParserV1::FindGeneration3() {
    auto& v3 = blocks_.v3;
    const bool has_build_info = static_cast<bool>(blocks_.v2.buildInfo);
    const Bytes aps = BlockAt(Image(), header1::APS_CAL);
    // Build 0x42 has the third layout under revision 4, so the same block can be in v2.apsCal as
    // well.
    const bool is_mislabelled = aps[0] == 4 && has_build_info && Module().build == 0x42;
    v3.apsCal =
        Keep(aps, aps[0] == 5 || is_mislabelled, nvm::legacy_aps_length(3), "pAPSCommonCal");

    const Bytes dual = blocks_.v2.dualHeader;
    if (!dual) return;
    const Bytes recal = BlockAt(dual, dual_header::GaldrinReCal);
    // The revision is in the upper four bits, so 0x30 to 0x3F pass. The extension starts at byte
    // 12 and has 48, which makes 60 bytes in all.
    v3.galdrinReCal = Keep(recal, recal[0] >> 4 == 3, 12 + nvm::galdrin::Block::extension_length,
                           "pGaldrinReCal");

    const Bytes block = BlockAt(dual, dual_header::Extrinsic);
    if (block[0] == 2) {
        TakeExtrinsic(block);
    } else if (block && has_build_info) {
        PELLUM_MESSAGE(debugLevel_, "Extrinsic data revision not match V2! %d(%x)", block[0],
                       dual.word(dual_header::Extrinsic));
        SetExtrinsic({});
    } else {
        // Without build info of the second generation the block is held but not decoded. If it is
        // the one that FindFirstOptics decoded, SetExtrinsic lets that record stand; an empty one
        // clears it.
        SetExtrinsic(block);
    }
    TakeDistortionV5(dual);
}

void CNVMParserV1::FindGeneration4() {
    auto& v4 = blocks_.v4;
    const Bytes colour = BlockAt(Image(), header1::COLOR_AF_CAL);
    v4.colorAFCal = Keep(colour, colour[0] == 3, color_af_lengths[2], "pColorAFCal");
    const Bytes galdrin = BlockAt(Image(), header1::GALDRIN_CAL);
    using Galdrin = nvm::galdrin::Block;
    // The top bit marks the extended form and isn't part of the revision: 0x04 needs 86 bytes,
    // 0x84 needs 86 + 48 = 134.
    v4.galdrinCal = Keep(galdrin, (galdrin[0] & 0x7F) == 4,
                         Galdrin(galdrin).is_extended() ? Galdrin::length : Galdrin::plain_length,
                         "pGaldrinCal");
    const Bytes aps = BlockAt(Image(), header1::APS_CAL);
    v4.apsCal = Keep(aps, aps[0] == 6, nvm::aps::revision_6_length, "pAPSCommonCal");
    // If there is no dual header, its offsets read as 0 and both blocks come out empty.
    TakeReCalibrations(blocks_.v2.dualHeader);
}

void CNVMParserV1::FindGeneration6() {
    auto& v6 = blocks_.v6;
    const Bytes aps = BlockAt(Image(), header1::APS_CAL);
    // Revision 7 is held to the same length as revision 6.
    v6.apsCal = Keep(aps, aps[0] == 7, nvm::aps::revision_6_length, "pAPSCommonCal");
    const Bytes dual = BlockAt(Image(), header1::DUAL_HEADER);
    v6.dualHeader = Keep(dual, dual[0] == 3, dual_header::length, "pDualHeader");
    // Without a dual header of revision 3, all that earlier generations found behind theirs stays
    // valid.
    if (!v6.dualHeader) return;

    // Stricter than FindGeneration3: whatever isn't revision 2 is dropped, with or without build
    // info.
    const Bytes extrinsic = BlockAt(dual, dual_header::Extrinsic);
    if (extrinsic[0] == 2)
        TakeExtrinsic(extrinsic);
    else
        SetExtrinsic({});
    // Must come before TakeDistortionV5, so that the posture is this generation's.
    blocks_.dualCamera =
        Keep(BlockAt(dual, dual_header::DualBuildInfo), true, posture_place + 1, "pDualCamera");
    TakeDistortionV5(dual);
    TakeReCalibrations(dual);
}

// Called for generation 4 and again for generation 6 with its own dual header. Both calls write
// the v4 entries, so the second replaces the first's finds, with nothing if its header has no such
// block.
void CNVMParserV1::TakeReCalibrations(Bytes dualHeader) {
    const Bytes colour = BlockAt(dualHeader, dual_header::ColorReCal);
    blocks_.v4.dualColorReCal =
        Keep(colour, colour[0] == 3, nvm::length(nvm::colour_recal_daylight), "pDualColorReCal");
    const Bytes galdrin = BlockAt(dualHeader, dual_header::GaldrinReCal);
    // The revision is again the upper four bits, so 0x40 to 0x4F pass.
    blocks_.v4.galdrinReCal =
        Keep(galdrin, galdrin[0] >> 4 == 4, nvm::galdrin::ReCalBlock::length, "pGaldrinReCal");
}

/// Returns the block, or nothing if it doesn't fit.
Bytes CNVMParserV1::TakeDistortion(const nvm::DistortionLayout& layout, Bytes block) {
    // Tested before anything is written, so a block that is too short leaves DistCalData as it
    // was.
    if (!Keep(block, true, layout.length(), "pDistCal")) return {};
    if (layout.version == DISTORTION_V1)
        PELLUM_MESSAGE(debugLevel_, "%s %s %p\n", "ParseDistCalData", NameGet(), &DistCalData.c3);
    DistCalData = {}; // an earlier generation may have taken other data for a block
    nvm::ParseDistCalData(layout, block, DistCalData);
    // Without that block it is 0, whatever an earlier generation took for one.
    DistCalData.dual_info_CalibrationPosture = blocks_.dualCamera[posture_place];
    return block;
}

// Generation 6 uses this as well, so its block, too, ends up in v3.distCal. With another revision
// that entry is emptied, but DistCalData keeps what an earlier generation decoded.
void CNVMParserV1::TakeDistortionV5(Bytes dualHeader) {
    const Bytes block = BlockAt(dualHeader, dual_header::Distortion);
    blocks_.v3.distCal = block[0] == 5 ? TakeDistortion(nvm::distortion_v5, block) : Bytes();
    if (block[0] != 5)
        PELLUM_MESSAGE(debugLevel_, "Distortion data revision not match V5! %d(%x)", block[0],
                       dualHeader.word(dual_header::Distortion));
}

void CNVMParserV1::SetExtrinsic(Bytes block) {
    // Has to precede the assignment, as it compares the new block with the old one. The record
    // stays valid if both start at the same byte; an empty block has a null address and so ends
    // the validity of a decoded one.
    extrinsicParsed_ = extrinsicParsed_ && block.data() == blocks_.extBaseCal.data();
    blocks_.extBaseCal = block;
}

/// For a block of revision 2. The first generation's modules have only its first field.
void CNVMParserV1::TakeExtrinsic(Bytes block) {
    SetExtrinsic(Keep(block, true, nvm::length(nvm::extrinsic_v2), "pExtBaseCal"));
    // The block must be set first, since the parsing reads it from blocks_. Build info of the
    // second generation decides on the full layout.
    ParseExtBaseCalData(static_cast<bool>(blocks_.v2.buildInfo));
}

void CNVMParserV1::ParseExtBaseCalData(bool second) {
    PELLUM_MESSAGE(debugLevel_, "%s %s %p\n", "ParseExtBaseCalData", NameGet(),
                   ExtBaseCalData.bytes);
    // Without a block neither the record nor the flag changes; SetExtrinsic has already cleared
    // the flag if a decoded block was dropped.
    if (!blocks_.extBaseCal) return;
    ExtBaseCalData.version = second ? EXTRINSIC_V2 : EXTRINSIC_V1;
    nvm::decode(second ? nvm::Layout(nvm::extrinsic_v2) : nvm::extrinsic_v1, blocks_.extBaseCal,
                ExtBaseCalData);
    // Set last, once the record is complete, as GetExtBaseCalData hands it out on the strength of
    // this flag.
    extrinsicParsed_ = true;
}
