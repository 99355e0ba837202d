/*
 * Answers questions about a legacy module from the blocks that the constructor has found. The
 * getters choose among the generations' blocks, newest first, apply overrides where a block grants
 * them, and leave the decoding to shared readers. Distortion and extrinsic data were decoded
 * during construction, so their getters just copy a record. Of the getters here, GetABSColorCal
 * alone changes the object, by noting which correction or override it used.
 */
#include "camera/drivers/NVMParser/legacy/CNVMParserV1.h"

#include "arch/saturate.h"
#include "camera/drivers/NVMParser/blocks/colour.h"
#include "camera/drivers/NVMParser/blocks/header.h"
#include "camera/drivers/NVMParser/legacy/focus_sensor.h"
#include "camera/drivers/NVMParser/legacy/stabiliser.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

namespace {

// Bits of the first byte of the override blocks.
constexpr std::uint8_t overrides_ratios = 1, overrides_limits = 2; // of the header's
constexpr std::uint8_t override_is_active = 2;                     // of the dual header's

} // namespace

// A virtual call during construction reaches this version and not a derived class's, which matters
// to FindFirstOptics.
std::uint32_t CNVMParserV1::GetRevision() const { return Image()[nvm::header_revision] == 1; }

std::uint32_t CNVMParserV1::GetBuildInfo(Item item) const {
    if (item == Item::Sensor) return nvm::has_header(Image()) && GetRevision() == 1;
    if (blocks_.v2.buildInfo) return nvm::header1_build_info.read(blocks_.v2.buildInfo, item);
    // FindGeneration1 takes this block whatever its revision, so the revision is tested here.
    const nvm::Bytes first = blocks_.v1.buildInfo;
    return first[0] == 1 ? nvm::header1_build_info.read(first, item) : 0;
}

// The blocks of generations 4 and 2 were kept only with revisions 3 and 2, but that of the first
// was taken untested, so its revision counts here.
nvm::Bytes CNVMParserV1::ColorAFCal() const {
    if (blocks_.v4.colorAFCal) return blocks_.v4.colorAFCal;
    if (blocks_.v2.colorAFCal) return blocks_.v2.colorAFCal;
    return blocks_.v1.colorAFCal[0] == 1 ? blocks_.v1.colorAFCal : nvm::Bytes();
}

/// Empty unless it is active.
nvm::Bytes CNVMParserV1::ColorCalOverride(nvm::Bytes dualHeader) const {
    const std::uint16_t offset = dualHeader.word(nvm::dual_header::OverrideCal);
    const nvm::Bytes block = Image().part(offset, nvm::ratios_length);
    // An offset of 0 would make the header itself the block. A block that isn't wholly in the
    // image is empty, reads as 0 and so isn't active either.
    const bool applies = blocks_.v4.colorAFCal && offset != 0 && (block[0] & override_is_active);
    return applies ? block : nvm::Bytes();
}

// The sixth generation's override comes first; failing that, a parser for generation 5 or later
// tries the second generation's dual header, for certain modules. The status is 1 if there is no
// block of ratios at all.
CNVMParserV1::Status CNVMParserV1::GetABSColorCal(Word* aBG, Word* d50BG, Word* aRG, Word* d50RG) {
    const nvm::Module module = Module();
    nvm::Bytes replacement = ColorCalOverride(blocks_.v6.dualHeader);
    overriddenByV6_ = static_cast<bool>(replacement);
    if (!replacement && blocks_.newest >= 5) {
        if (module.is_of({25, 26})) replacement = ColorCalOverride(blocks_.v2.dualHeader);
        overriddenByV5_ = static_cast<bool>(replacement);
    }
    const nvm::Bytes block = ColorAFCal();
    // ColorCalOverride needs a block of generation 4, whose revision is 3, so this displaces no
    // override found above.
    if (block[0] == 1 && (blocks_.overrideColorAFCal[0] & overrides_ratios))
        replacement = blocks_.overrideColorAFCal;

    nvm::read_ratios(replacement ? replacement : block, aBG, d50BG, aRG, d50RG);
    if (replacement || !blocks_.v4.colorAFCal) return !block;

    // One plant's station was off for one build.
    const bool is_off = module.is({.project = 25, .version = 14, .build = 0x30, .plant = 1});
    corrections_ = is_off ? Corrections{1.0168f, 0.99943f, 1.0156f, 0.99881f} : Corrections{};
    // A stored 512 becomes 4096, times 1.0168 gives 4164.8, and with 0.5 added it is cut to 4165.
    const auto correct = [block](std::size_t at, float factor) {
        const auto ratio = static_cast<float>(block.word(at) << 3);
        return static_cast<Word>(arch::saturate<std::int32_t>(ratio * factor + 0.5f));
    };
    *aRG = correct(2, corrections_.ARG);
    *aBG = correct(4, corrections_.ABG);
    *d50RG = correct(6, corrections_.D50RG);
    *d50BG = correct(8, corrections_.D50BG);
    return 0;
}

// The record is written in any case, with zeros if neither generation has a block, and the status
// is 0 even then.
CNVMParserV1::Status CNVMParserV1::GetDualColorReCalData(sDualColorReCalData* record) {
    if (const nvm::Bytes daylight = blocks_.v4.dualColorReCal)
        *record = nvm::read_colour_recal(nvm::colour_recal_daylight, daylight, 1);
    else if (const nvm::Bytes both = blocks_.v2.dualColorReCal)
        *record = nvm::read_colour_recal(nvm::colour_recal_two_lamps, both, 2);
    else
        *record = {};
    return 0;
}

bool CNVMParserV1::HasCentredCodes() const { return Module().is_of({23, 24, 25, 35, 36}); }

CNVMParserV1::Status CNVMParserV1::GetAFLimits(Word* first, Word* second) {
    const nvm::Bytes block = ColorAFCal();
    // Just a block of revision 1 yields to the header's override, which has its codes at the same
    // byte 10.
    const bool overridden = block[0] == 1 && (blocks_.overrideColorAFCal[0] & overrides_limits);
    nvm::read_focus_codes(overridden ? blocks_.overrideColorAFCal : block, 10,
                          block && HasCentredCodes(), {first, second});
    if (overridden) CLogger::Print("override af limits %4x %4x\n", *first, *second);
    return !block;
}

CNVMParserV1::Status CNVMParserV1::GetAFPeakLimits(Word* first, Word* second, Word* third) {
    const nvm::Bytes block = ColorAFCal();
    return nvm::read_peak_limits(block, block ? Module().project : 0, block && HasCentredCodes(),
                                 first, second, third);
}

std::uint32_t CNVMParserV1::GetLSC(std::span<std::uint8_t> lsc) {
    PELLUM_CHECK_TEXT(ASSERT, "lsc", lsc.data() != nullptr);
    return nvm::read_shading(blocks_.colorShading, nvm::shading_15x11, 0, lsc);
}

std::span<const std::uint8_t> CNVMParserV1::GetFocusPixelGainMap() const {
    return blocks_.fpcGainTable.span();
}

std::span<const std::uint8_t> CNVMParserV1::GetFocusPixelXtalk() const {
    return blocks_.fpcXTalkMap.span();
}

// The offset as the header has it, whether or not a block was accepted there.
std::uint32_t CNVMParserV1::GetFocusPixelXtalkAddress() const {
    return Image().word(nvm::header1::FPC_XTALK_MAP);
}

CNVMParserV1::Status CNVMParserV1::GetOISCalData(sOisCalData* record) {
    return nvm::read_legacy_stabiliser(blocks_, Module(), GetBuildInfoActuator(), *record);
}

CNVMParserV1::Status CNVMParserV1::GetAPSCalData(sApsCalData* record) {
    if (!nvm::has_header(Image())) return 1;
    // The status is dropped, so a missing colour block doesn't make the APS data fail.
    GetAFPeakLimits(&record->infdPeak, &record->mcupPeak);
    if (!nvm::read_legacy_aps(blocks_, Image(), Module(), *record))
        Outputter()(
            "Some APS data not updated due to distortion calibration data not available.\n");
    return 0;
}

// The record is all zeros if no generation took a distortion block.
CNVMParserV1::Status CNVMParserV1::GetDistortionCalData(sDistortionCalData* record) {
    *record = DistCalData;
    return 0;
}

// Unlike a Status, 1 means that the record was written and 0 that it was left untouched.
std::uint32_t CNVMParserV1::GetExtBaseCalData(sExtBaseCalData* record) {
    if (extrinsicParsed_) *record = ExtBaseCalData;
    return extrinsicParsed_;
}
