// Colour ratios with the focus limits, what overrides and refines them, and the shading grid.

#include "camera/drivers/NVMParser/blocks/colour.h"
#include "camera/drivers/NVMParser/sectioned/sections.h"
#include "pellum/objects/CLogger.h"

namespace nvm::colour_af {

namespace {

// Offsets from the start of the section. Zero can stand for "none" because byte 0 holds the
// revision, so no limits could begin there.
struct Places : Body {
    std::uint8_t limits; ///< 0: it has none
    std::uint8_t resonance, sag;
};
constexpr Places first = {{62}, 10, 52, 60};
// The fields sit four bytes further on than in the header 1 layout, and the length grows by the
// same four.
constexpr Places later = {{66}, 14, 56, 64};
constexpr Places without_limits = {{66}, 0, 56, 64};
constexpr std::size_t later_peak_limits = 20;

constexpr const char* renamed = ", NOTE only name change to version 0x%x\n";
// Revisions 3, 4 and 5 share one layout, so the rows differ only in name, number and log text. A
// section read as revision 5 logs three lines, for 3, 4 and 5.
constexpr Revision revisions[] = {
    {"CNVMParserColorAFCalV3", 3, H1, first},
    {"CNVMParserColorAFCalV4", 4, H1, first, 3, renamed},
    {"CNVMParserColorAFCalV5", 5, H1, first, 4, renamed},
    {"CNVMParserColorAFCal_H2V1", 1, H2_H3, later},
    {"CNVMParserColorAFCal_H2V2", 2, H2_H3, without_limits, 1, ", NOTE based on version 0x%x\n"},
};

void created(const Section& section) {
    // The kind takes the whole first byte as the revision, so a difference means that the row was
    // chosen by something other than that byte, as corrected_revision does when it answers 4 for a
    // stored 1.
    if (section.data[0] != section.revision.number)
        CLogger::Print(
            "%s Sharp GZ-R C5052 revision is written incorrectly as 0x%x, changing to 0x4\n",
            section.revision.name, section.data[0]);
}

bool has_centred_codes(const Section& section) {
    // The two header families have separate project lists, and only 44 is in both. Adding a
    // project to one leaves the other unchanged.
    return section.IsUnderHeader1() ? section.Module().is_of({23, 24, 25, 35, 36, 44})
                                    : section.Module().is_of({44, 54});
}

} // namespace

const Kind kind = {.tag = "ClrAFCal",
                   .member = "pNVMParserColorAFCal",
                   .pointer = "pColorAFCal",
                   .listing = "  pColorAFCal         %p / %3d\n",
                   .revisions = revisions,
                   .created = created};

// Gives the revision to look up without touching the section, which must hold at least two bytes.
// Only a section starting 1, 0x23 from the one module build below becomes 4. With any other module
// it stays 1, a number that has no row under header 1.
std::uint8_t corrected_revision(const CNVMParserBase& parser, Bytes section) {
    if (section[0] != 1 || section[1] != 0x23) return section[0];
    CLogger::Print("%s hack for C5052 GZ-R\n", "ParseData");
    if (!parser.Module().is(
            {.project = 35, .version = 27, .build = 80, .plant = 2, .config = 82})) {
        CLogger::Print("Unexpected build info for ColorAFCal\n");
        return section[0];
    }
    CLogger::Print("%s Forcing V4 version of ColorAFCal parser\n", "ParseData");
    return 4;
}

void GetAFLimits(const Section& section, Word* first_limit, Word* second_limit) {
    // Revision 2 under headers 2 and 3 has place 0, so both limits come out as zero instead of
    // being read from the section's first bytes.
    if (const std::size_t place = section.Body<Places>().limits; place != 0)
        read_focus_codes(section.data, place, has_centred_codes(section),
                         {first_limit, second_limit});
    else
        *first_limit = *second_limit = 0;
}

Status GetAFPeakLimits(const Section& section, Word* one, Word* two, Word* three) {
    const bool centred = has_centred_codes(section);
    if (section.IsUnderHeader1())
        return read_peak_limits(section.data, section.Module().project, centred, one, two, three);
    // For a project without centred codes, empty bytes go in place of the section, so nothing
    // stored there can pass for a peak limit.
    read_focus_codes(centred ? section.data : Bytes(), later_peak_limits, centred,
                     {one, two, three});
    // The bool becomes the status: 0 for a project with centred codes, 1 for the rest.
    return !centred;
}

void GetOISCalFromColorAFCal(const Section& section, sOisCalData& record) {
    // The rows of focus_resonance count from the start of the resonance block, so the section is
    // first advanced to it, by 52 or 56 bytes depending on the layout.
    decode(focus_resonance, section.data.from(section.Body<Places>().resonance), record);
}

void GetAPSCalFromColorAFCal(const Section& section, sApsCalData& record) {
    const bool is_26 = section.IsUnderHeader1() && section.Module().project == 26;
    // The stereo sag is always the fitted one, and it has to be set first because the next
    // statement may copy it. VCMSag_um takes the fit only for project 26 under header 1, and only
    // if charts_tell_sag accepts the record; otherwise it is the value stored in the section. Both
    // helpers read the record, so its chart data must be filled in before this call.
    record.VCMSag_um_Stereo = fit_sag(record, is_26 ? focus_code_middle : 0);
    record.VCMSag_um = is_26 && charts_tell_sag(record)
                           ? record.VCMSag_um_Stereo
                           : single(f16, section.data, section.Body<Places>().sag);
    GetAFPeakLimits(section, &record.infdPeak, &record.mcupPeak, &record.infUpPeak);
}

} // namespace nvm::colour_af

namespace nvm::colour_override {

namespace {

constexpr Body ratios = {ratios_length};
constexpr Revision revisions[] = {
    {"CNVMParserOverrideCalV2", 2, H1, ratios},
    {"CNVMParserOverrideCal_H2V1", 1, H2_H3, ratios},
};

} // namespace

// The revision starts at bit 2, while bit 0 is the blank flag. A first byte of 0x08 is revision 2
// with ratios, and 0x09 is the same revision left blank.
const Kind kind = {.tag = "OvrdCal",
                   .member = "pNVMParserOverrideCal",
                   .pointer = "pOverrideCal",
                   .listing = "  pOverrideCal         %p / %3d\n",
                   .revisions = revisions,
                   .shift = 2};

std::uint32_t GetColorCalOverride(const Section& section, Word* aBG, Word* d50BG, Word* aRG,
                                  Word* d50RG) {
    const bool is_blank = (section.data[0] & 1) != 0;
    // A blank section leaves the four outputs unwritten, so callers must check for 1 before using
    // them.
    if (is_blank) return 0;
    read_ratios(section.data, aBG, d50BG, aRG, d50RG);
    CLogger::Print("%s line %d Overriding color cal\n", __func__, __LINE__);
    return 1;
}

} // namespace nvm::colour_override

namespace nvm::colour_recal {

namespace {

struct Rows : Body {
    // The length is computed from the layout, so adding or moving a row can't leave the two
    // disagreeing.
    constexpr explicit Rows(Layout layout) : Body{nvm::length(layout)}, rows(layout) {}
    Layout rows;
};
constexpr Rows first{colour_recal_daylight}, later{colour_recal_header2};

constexpr Revision revisions[] = {
    {"CNVMParserColorReCalV3", 3, H1, first},
    {"CNVMParserColorReCal_H2V1", 1, H2_H3, later},
};

void info(const Section& section) {
    print_colour_recal(section.Printer(), section.Body<Rows>().rows, section.data);
}

} // namespace

const Kind kind = {.tag = "ClrReCal",
                   .member = "pNVMParserColorReCal",
                   .pointer = "pDualColorReCal",
                   .listing = "  pDualColorReCal     %p / %3d\n",
                   .revisions = revisions,
                   .info = info};

sDualColorReCalData GetDualColorReCalData(const Section& section) {
    return read_colour_recal(section.Body<Rows>().rows, section.data, 1);
}

} // namespace nvm::colour_recal

namespace nvm::shading {

namespace {

// Bytes 2 and 3 are the grid's dimensions, at four bytes a cell: 17 and 13 give 884. The count
// excludes the head, and the section must have at least four bytes before this is called.
std::size_t stated_grid(Bytes section) { return std::size_t{4} * section[2] * section[3]; }

constexpr Body small = {shading_head + shading_15x11}, large = {shading_head + shading_17x13};
// Here the length covers the head alone, and stated_grid supplies the rest.
constexpr Body any_size = {shading_head, stated_grid};

constexpr Revision revisions[] = {
    {"CNVMParserColorShadingV1", 33, H1, small},
    {"CNVMParserColorShadingV2::CNVMParserColorShadingV2", 34, H1, large},
    {"CNVMParserColorShading_H2V1", 1, H2_H3, small},
    {"CNVMParserColorShading_H2V2", 2, H2_H3, any_size},
    {"CNVMParserColorShading_H2V3", 3, H2_H3, any_size},
};

} // namespace

// Header 1 keeps all six bits above the shift, the later headers only five. A first byte of 0x84
// shifts to 33, which is revision 33 under header 1 but revision 1 under headers 2 and 3. Info
// applies no mask and lists 33 for both.
const Kind kind = {.tag = "ClrShade",
                   .member = "pNVMParserColorShading",
                   .pointer = "pColorShading",
                   .listing = "  pColorShading       %p / %3d\n",
                   .revisions = revisions,
                   .shift = 2,
                   .later_mask = 0x1F,
                   .listing_shift = 2};

std::uint32_t GetLSC(const Section& section, std::span<std::uint8_t> grid) {
    const Body& body = section.revision.body;
    // Fixed layouts count the head in their length, so it is taken off to leave the grid; layouts
    // with a more function give the grid's size directly.
    const std::size_t size = body.more ? body.more(section.data) : body.length - shading_head;
    // One build's checksum also covers what follows the grid.
    const bool covers_more =
        section.revision.number == 3 && section.Module().is({.project = 0x35, .build = 0x50});
    // Revision 3 exists only under headers 2 and 3, so its number alone is enough in the test
    // above.
    return read_shading(section.data, size, covers_more ? 640 : 0, grid);
}

std::uint8_t GetLSCRevision(const Section& section) {
    if (!section.IsUnderHeader1())
        CLogger::Print("%d,%s, 0x%x\n", __LINE__, __func__, section.revision.number);
    return section.revision.number;
}

} // namespace nvm::shading
