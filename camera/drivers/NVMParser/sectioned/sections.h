#pragma once
// The kinds of sections, and what can be read from each. A source file a subject holds the kind's
// revisions and layouts. Results are statuses, as in CNVMParserBase.

#include "camera/drivers/NVMParser/sectioned/CNVMSectionParser.h"

namespace nvm {

using Section = CNVMSectionParser;
using Status = CNVMParserBase::Status;
using Word = CNVMParserBase::Word;

// identity_sections.cpp

namespace build_info {
extern const Kind kind;
std::uint32_t GetBuildInfo(const Section& section, BuildItem item);
} // namespace build_info

/// About the cameras that were calibrated together.
namespace group_build_info {
extern const Kind dual_kind, multi_kind;
void ParseDistCalData(const Section& section, sDistortionCalData& record);
} // namespace group_build_info

// colour_sections.cpp

namespace colour_af {
extern const Kind kind;
/// The revision to read a section by: one build of modules has a wrong number there.
std::uint8_t corrected_revision(const CNVMParserBase& parser, Bytes section);
void GetAFLimits(const Section& section, Word* first, Word* second);
Status GetAFPeakLimits(const Section& section, Word* first, Word* second, Word* third);
void GetOISCalFromColorAFCal(const Section& section, sOisCalData& record);
void GetAPSCalFromColorAFCal(const Section& section, sApsCalData& record);
} // namespace colour_af

namespace colour_override {
extern const Kind kind;
std::uint32_t GetColorCalOverride(const Section& section, Word*, Word*, Word*, Word*);
} // namespace colour_override

namespace colour_recal {
extern const Kind kind;
sDualColorReCalData GetDualColorReCalData(const Section& section);
} // namespace colour_recal

namespace shading {
extern const Kind kind;
std::uint32_t GetLSC(const Section& section, std::span<std::uint8_t> grid);
std::uint8_t GetLSCRevision(const Section& section);
} // namespace shading

// pixel_sections.cpp

namespace fpdc {
extern const Kind kind;
uCIspFPDCCoeff GetCoeffs(const Section& section);
bool is_intact(const Section& section);
} // namespace fpdc

namespace defect_tagging {
extern const Kind kind;
enum List : std::uint8_t { d50 = 4, dark = 26 };
std::uint32_t count(const Section& section, List list);
void copy(const Section& section, List list, CNVMParserBase::HermitList destination);
} // namespace defect_tagging

// focus_sensor_sections.cpp

namespace aps {
extern const Kind kind;
Status GetAPSCalData(const Section& section, sApsCalData& record);
} // namespace aps

// stabiliser_sections.cpp

namespace galdrin {
extern const Kind kind, recal_kind;
/// As colour_af's, for the re-calibration section under header revision 2.
std::uint8_t corrected_revision(const CNVMParserBase& parser, Bytes section);
/// `recal` may be null.
Status GetOISCalData(const Section& section, const Section* recal, sOisCalData& record);
void GetAPSCalData(const Section& section, sApsCalData& record);
} // namespace galdrin

// distortion_sections.cpp

namespace distortion {
extern const Kind kind;
Status ParseDistCalData(const Section& section, sDistortionCalData& record);
void GetAPSCalData(const Section& section, sApsCalData& record);
} // namespace distortion

// extrinsic_sections.cpp

namespace extrinsic {
extern const Kind kind;
/// False for a section that names another module's serial number.
bool Valid(const Section& section);
std::uint8_t GetModelNumber(const Section& section);
void ParseExtBaseCalData(const Section& section, sExtBaseCalData& record);
void GetAPSCalData(const Section& section, sApsCalData& record);
/// For a section that another is about to replace.
void PrintData(const Section& section);
} // namespace extrinsic

constexpr bool is_wide(const Module& module) { return module.is_of({13, 23, 25, 35, 44}); }
constexpr bool is_tele(const Module& module) { return module.is_of({14, 24, 26, 36, 54}); }

} // namespace nvm
