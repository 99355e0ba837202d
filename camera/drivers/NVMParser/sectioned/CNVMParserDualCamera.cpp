#include "camera/drivers/NVMParser/sectioned/CNVMParserDualCamera.h"

#include "camera/drivers/NVMParser/blocks/colour.h"
#include "camera/drivers/NVMParser/blocks/header.h"
#include "camera/drivers/NVMParser/blocks/optics_dump.h"
#include "camera/drivers/NVMParser/layout/printing.h"
#include "camera/drivers/NVMParser/sectioned/sections.h"
#include "pellum/objects/CLogger.h"

using Parser = CNVMParserDualCamera;

std::uint32_t Parser::GetBuildInfo(Item item) const {
    return sections_[BuildInfo] ? nvm::build_info::GetBuildInfo(*sections_[BuildInfo], item) : 0;
}

Parser::Status Parser::GetABSColorCal(Word* aBG, Word* d50BG, Word* aRG, Word* d50RG) {
    if (!sections_[ColorAFCal]) return 1;
    if (GetColorCalOverride(aBG, d50BG, aRG, d50RG) == 0)
        nvm::read_ratios(sections_[ColorAFCal]->data, aBG, d50BG, aRG, d50RG);
    return 0;
}

std::uint32_t Parser::GetColorCalOverride(Word* aBG, Word* d50BG, Word* aRG, Word* d50RG) {
    if (!sections_[OverrideCal]) return 0;
    return nvm::colour_override::GetColorCalOverride(*sections_[OverrideCal], aBG, d50BG, aRG,
                                                     d50RG);
}

Parser::Status Parser::GetDualColorReCalData(sDualColorReCalData* record) {
    if (!sections_[ColorReCal]) return 1;
    *record = nvm::colour_recal::GetDualColorReCalData(*sections_[ColorReCal]);
    return 0;
}

Parser::Status Parser::GetAFLimits(Word* first, Word* second) {
    if (!sections_[ColorAFCal]) return 1;
    nvm::colour_af::GetAFLimits(*sections_[ColorAFCal], first, second);
    return 0;
}

Parser::Status Parser::GetAFPeakLimits(Word* first, Word* second, Word* third) {
    if (!sections_[ColorAFCal]) return 1;
    return nvm::colour_af::GetAFPeakLimits(*sections_[ColorAFCal], first, second, third);
}

std::uint32_t Parser::GetLSC(std::span<std::uint8_t> grid) {
    return sections_[ColorShading] ? nvm::shading::GetLSC(*sections_[ColorShading], grid) : 0;
}

Parser::Status Parser::GetLSCRevision(std::uint8_t* revision) {
    if (!sections_[ColorShading]) return 1;
    *revision = nvm::shading::GetLSCRevision(*sections_[ColorShading]);
    return 0;
}

std::span<const std::uint8_t> Parser::GetFocusPixelGainMap() const {
    return Table(FPCGainTable).span();
}

std::span<const std::uint8_t> Parser::GetFocusPixelXtalk() const {
    return Table(FPCXTalkMap).span();
}

std::uint32_t Parser::GetFocusPixelXtalkAddress() const {
    return Image()[nvm::header_revision] == 1 ? Image().word(nvm::header1::FPC_XTALK_MAP) : 0;
}

Parser::Status Parser::GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coefficients,
                                     std::uint32_t* crcOk) {
    const Status status = CNVMParserBase::GetFPDCCoeffs(revision, coefficients, crcOk);
    if (const CNVMSectionParser* const section = sections_[FPDC]) {
        if (revision != nullptr) *revision = section->revision.number;
        if (coefficients != nullptr) *coefficients = nvm::fpdc::GetCoeffs(*section);
        if (crcOk != nullptr) *crcOk = nvm::fpdc::is_intact(*section);
    }
    return status;
}

Parser::Status Parser::GetOISCalData(sOisCalData* record) {
    PELLUM_CHECK_TEXT(ASSERT, "pOisCalData", record != nullptr);
    Status status = 0;
    if (sections_[GaldrinCal])
        status =
            nvm::galdrin::GetOISCalData(*sections_[GaldrinCal], sections_[GaldrinReCal], *record);
    if (sections_[ColorAFCal])
        nvm::colour_af::GetOISCalFromColorAFCal(*sections_[ColorAFCal], *record);
    return status;
}

// A later section overwrites what an earlier one wrote.
Parser::Status Parser::GetAPSCalData(sApsCalData* record) {
    PELLUM_CHECK_TEXT(ASSERT, "pApsCalData", record != nullptr);
    const CNVMSectionParser* const own = sections_[APSComCal];
    const Status status = own ? nvm::aps::GetAPSCalData(*own, *record) : 0;
    if (sections_[GaldrinCal]) nvm::galdrin::GetAPSCalData(*sections_[GaldrinCal], *record);
    if (sections_[DistCal])
        nvm::distortion::GetAPSCalData(*sections_[DistCal], *record);
    else
        Outputter()(
            "Some APS data not updated due to distortion calibration data not available.\n");
    if (own && sections_[ColorAFCal])
        nvm::colour_af::GetAPSCalFromColorAFCal(*sections_[ColorAFCal], *record);
    if (own && sections_[ExtCal]) nvm::extrinsic::GetAPSCalData(*sections_[ExtCal], *record);
    return status;
}

Parser::Status Parser::GetDistortionCalData(sDistortionCalData* record) {
    if (record == nullptr) return 1;
    *record = distortionCalData;
    return distortionStatus_;
}

std::uint32_t Parser::GetExtBaseCalData(sExtBaseCalData* record) {
    if (!sections_[ExtCal]) return 0;
    *record = extBaseCalData;
    return 1;
}

namespace {

std::uint32_t count_defects(const CNVMSectionParser* section, nvm::defect_tagging::List list) {
    return section ? nvm::defect_tagging::count(*section, list) : 0;
}

Parser::Status copy_defects(const CNVMSectionParser* section, nvm::defect_tagging::List list,
                            Parser::HermitList destination) {
    if (section) nvm::defect_tagging::copy(*section, list, destination);
    return section == nullptr;
}

} // namespace

std::uint32_t Parser::GetD50HermitDefectCount() const {
    return count_defects(sections_[MultiDPCTagging], nvm::defect_tagging::d50);
}
std::uint32_t Parser::GetDarkHermitDefectCount() const {
    return count_defects(sections_[MultiDPCTagging], nvm::defect_tagging::dark);
}
Parser::Status Parser::GetD50HermitDefecList(HermitList list) const {
    return copy_defects(sections_[MultiDPCTagging], nvm::defect_tagging::d50, list);
}
Parser::Status Parser::GetDarkHermitDefecList(HermitList list) const {
    return copy_defects(sections_[MultiDPCTagging], nvm::defect_tagging::dark, list);
}

int Parser::Info() const {
    const PellumPrinter print = Outputter();
    const nvm::Bytes first = Image()[nvm::header_revision] == 1 ? Image() : nvm::Bytes();
    CNVMParserBase::Info();
    print("\n");
    print("CNVMParserDualCamera\n");
    print("\n");
    CLogger::Print("pHeadr_V1 = %p \n", first.data());
    if (first) {
        nvm::print_header1_offsets(print, first, "ColorCalSpec");
        nvm::print_offset(print, "DualHeader", first, nvm::header1::DUAL_HEADER);
        nvm::print_offset(print, "FPDC", first, nvm::header1::FPDC);
    }
    const nvm::Bytes dual = Table(DualHeader);
    nvm::print_offset(print, "DualBuildInfo", dual, nvm::dual_header::DualBuildInfo);
    nvm::print_offset(print, "DualOvrdColor", dual, nvm::dual_header::OverrideCal);
    nvm::print_offset(print, "GaldrinReCal", dual, nvm::dual_header::GaldrinReCal);
    nvm::print_offset(print, "Distortion", dual, nvm::dual_header::Distortion);
    nvm::print_offset(print, "Extrinsic", dual, nvm::dual_header::Extrinsic);
    nvm::print_offset(print, "Override", dual, nvm::dual_header::OverrideCal);

    print("\n");
    print("  NVM pointer         addresses / Revision\n");
    for (CNVMSectionParser* const section : std::span(sections_).first(FPDC + 1))
        if (section != nullptr) section->Info(print);
    print("\n");
    nvm::print_block(print, "pFPCGainTable", Table(FPCGainTable));
    print("\n");
    nvm::print_block(print, "pFPCXTalkMap", Table(FPCXTalkMap));
    print("\n");
    nvm::print_block(print, "pDualHeader", dual, 0);
    print("\n");
    return print("\n");
}

std::uint64_t Parser::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t) {
    if (a != 0 || b > 1) return 0;
    const nvm::DumpStyle style{Outputter(), nvm::is_wide(Module()), c == nvm::raw_dump_code};
    if (b == 0 && extBaseCalData.version == EXTRINSIC_DUAL_PAIR)
        sections_[ExtCal]->PrintData();
    else if (b == 0)
        nvm::ShowExtBaseData(style, sections_[ExtCal] ? &extBaseCalData : nullptr);
    else if (distortionCalData.version == DISTORTION_H2)
        sections_[DistCal]->PrintData();
    else
        nvm::ShowDistortionData(style, distortionCalData, nvm::is_tele(Module()));
    return 0;
}
