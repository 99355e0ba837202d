// The lens's distortion.

#include "camera/common/HeapArray.h"
#include "camera/drivers/NVMParser/blocks/optics.h"
#include "camera/drivers/NVMParser/layout/printing.h"
#include "camera/drivers/NVMParser/sectioned/sections.h"
#include "camera/system/traits/board_traits.h"

#include <cstdio>

namespace nvm::distortion {

namespace {

// Offset 226 serves several fields: it ends the first run of three AFCalZPos values, starts the
// run for entries 3 and 4, and is also PFL_zEstimate. Entries 2 and 3 are therefore equal.
constexpr Row focus_rows[] = {
    {11, f32_q16, APS(EFL)},
    {222, f16, APS(AFCalZPos).first(3)},
    {226, f16, APS(AFCalZPos).slice(3, 2)},
    {226, f16, APS(PFL_zEstimate)},
    {238, f32, APS(dynamicDistortionFactor_m).run(2)},
    {246, f32, APS(focusOffsetOverride)},
};
constexpr Row focus_rows_of_3[] = {{433, u16, APS(ApsDistWord)}, {435, f16, APS(ApsDistValue)}};

struct Form : Body {
    std::uint16_t pixel_size;
    std::uint16_t later_pixel_size = 0, scale_factor = 0; ///< 0: it has neither
    // Told by length, so it is true of both 288-byte layouts, which revisions 4, 9 and 10 use.
    constexpr bool is_short() const { return length == 288; }
};
// A plain Body, not a Form: Body<Form>() must not be called on a header 1 section, since the cast
// is unchecked.
constexpr Body v5 = {442};
constexpr Form long_form = {{439}, 437}, longer_form = {{447}, 437};
constexpr Form short_form = {{288}, 275}, scaled_form = {{288}, 275, 271, 281};

// Revision 10 is listed for header 2 only, so a lookup under header 3 finds nothing. An extends
// number has to lead to a row that shares a header, as 10 does with 9, and 9 with 4.
constexpr Revision revisions[] = {
    {"CNVMParserDistCalV5", 5, H1, v5},
    {"CNVMParserDistCal_H2V1", 1, H2_H3, long_form},
    {"CNVMParserDistCal_H2V2", 2, H2_H3, long_form, 1},
    {"CNVMParserDistCal_H2V3", 3, H2_H3, long_form, 2},
    {"CNVMParserDistCal_H2V4", 4, H2_H3, short_form},
    {"CNVMParserDistCal_H2V6", 6, H2_H3, longer_form},
    {"CNVMParserDistCal_H2V9", 9, H2_H3, scaled_form, 4},
    {"CNVMParserDistCal_H2V10", 10, H2, scaled_form, 9},
};

struct Window {
    std::uint16_t width[2], height[2], wide_height[2];
};
constexpr Window small_window = {{640, 640}, {512, 512}, {400, 400}};
constexpr Window large_window = {{1224, 1224}, {936, 936}, {720, 720}};

struct Project {
    int project;
    Window window;
    bool follows_board;
    float pixel_size; ///< µm, where the section has none
    float scale_factor;
};
// A project without a row here is refused under headers 2 and 3. The pixel size and scale factor
// are fallbacks for sections that don't supply them.
constexpr Project projects[] = {
    {0x28, large_window, true, 1.0f, 0.5f},
    {0x2C, {{672, 1152}, {480, 864}, {360, 648}}, true, 1.4f, 1},
    {0x35, large_window, false, 0.9f, 1},
    {0x36, {{640, 640}, {480, 480}, {360, 360}}, false, 1.0f, 1},
};

/// The first builds left the offset out: it follows from where the lens was at the charts.
float estimate_focus_offset(Bytes section, const float (&z)[5]) {
    // The z values are divided by 1000 to match the unit of the focal length at offset 11, which
    // must not be zero.
    const float power = 1 / single(f32, section, 11), focal = 1 / power;
    const auto beyond = [&](unsigned chart) { return focal - z[chart] / 1000; };
    // Word 228 is the source of z[4]. When it is zero, the first three charts are averaged: a
    // focal length of 5 with z of 4900, 4950 and 5000 gives (0.1 + 0.05 + 0) / 3 = 0.05.
    if (section.word(228) == 0) return (beyond(0) + beyond(1) + beyond(2)) / 3;
    constexpr double nearest_chart_power = -0.008189136291795305;
    // Chart 0 gets a focal length corrected for its distance: 5 has a power of 0.2, which drops to
    // about 0.1918 and makes 5.2135.
    const auto nearest = static_cast<float>(1 / (power + nearest_chart_power) - z[0] / 1000);
    // Averages four charts and passes over z[3], which repeats z[2]. Regrouping the float
    // additions could change the last bits of the result.
    return 0.25f * (beyond(4) + (beyond(2) + (beyond(1) + nearest)));
}

void print(const Section& section) {
    // Too large for a task's stack.
    const HeapArray<sDistortionCalData> record(1, std::nothrow);
    // A failed allocation or an unsupported project ends the printout before its first line.
    // Reading h2 below relies on PrintData, which doesn't call this for header 1 sections.
    if (!record || ParseDistCalData(section, record[0]) != 0) return;
    const sDistortionH2V1& lens = record[0].h2;
    const PellumPrinter out = section.Printer();
    const bool is_precise = section.revision.number <= 3;
    for (const bool dynamic : {false, true}) {
        const char* const name = dynamic ? "dyn" : "base";
        const int digits = is_precise ? 15 : 6;
        for (unsigned i = 0; i < 8; ++i)
            out("  %sCoef[%u] %.*f\n", name, i, digits,
                dynamic ? lens.dynCoef[i] : lens.baseCoef[i]);
        for (unsigned i = 0; i < 8; ++i)
            out("  %sInverseCoef[%u] %.*f\n", name, i, digits,
                dynamic ? +lens.dynInverseCoef[i] : +lens.baseInverseCoef[i]);
        for (unsigned i = 0; i < 8; ++i)
            out("  %sPolynomialOrder[%u] %u\n", name, i,
                dynamic ? lens.dynPolynomialOrder[i] : lens.basePolynomialOrder[i]);
    }
    out("  Optical Center: X %f, Y %f, model number %u (1 for OC_X flipped)\n", lens.oc_X,
        lens.oc_Y, section.modelNumber);
    out("  focuslPFLChart: Min %f Max %f\n", lens.focusPFLChartMin, lens.focusPFLChartMax);
    out("  pixelSize:      %f um\n", lens.pixelSize);
    if (is_precise) out("  radius:      %f mm\n", lens.radius);
    char name[64];
    std::snprintf(name, sizeof name, "unsigned char RCAM_DISTORTION_H2V%u", section.data[0]);
    // This kind has no more function, so the body's length is the full extent of the dump.
    CStyleByteMapDump(out, section.data.data(), static_cast<int>(section.revision.body.length),
                      name);
}

} // namespace

const Kind kind = {.tag = "DistCal",
                   .member = "pNVMParserDistCal",
                   .pointer = "pDistCal",
                   .listing = "  pDistCal            %p / %3d\n",
                   .revisions = revisions,
                   .print = print};

Status ParseDistCalData(const Section& section, sDistortionCalData& record) {
    const Bytes data = section.data;
    // Header 1 sections have one layout and need no project row, so they are handled before the
    // lookup and the cast to Form.
    if (section.IsUnderHeader1()) {
        nvm::ParseDistCalData(distortion_v5, data, record);
        return 0;
    }
    const auto& form = section.Body<Form>();
    const Project* const project = row_of(projects, section.Module());
    // Project 0x35 is accepted only with the 288-byte layouts. Both refusals come before the first
    // write, so the record is left as it was.
    if (project == nullptr || (project->project == 0x35 && !form.is_short()))
        return section.Unsupported("ParseDistCalData");

    const Window& window = project->follows_board && camera::board_traits().modules_are_narrow
                               ? small_window
                               : project->window;
    std::ranges::copy(window.width, record.outputWindowWidth);
    std::ranges::copy(window.height, record.outputWindowHeight);
    std::ranges::copy(window.wide_height, record.outputWindowHeightWide);

    // modelNumber is 0 until it is set on this section, so that has to happen before parsing.
    read_distortion_h2(data, section.modelNumber, record);
    sDistortionH2V1& lens = record.h2;
    // Only project 0x35 falls back on the older place of the pixel size.
    const bool has_later_size = form.later_pixel_size != 0 &&
                                (data.word(form.later_pixel_size) != 0 || project->project != 0x35);
    // In revisions 9 and 10 the later place is 271 and the older 275. With a zero word at 271,
    // project 0x35 reads 275, while other projects go straight to their table value. If 275 is
    // zero too, 0x35 ends with 0.9.
    const std::size_t size_place = has_later_size ? form.later_pixel_size : form.pixel_size;
    lens.pixelSize = data.word(size_place) != 0 ? f16.read(data, size_place) : project->pixel_size;
    // A stored scale factor is taken as it is, even when zero; the table's value is only for
    // layouts that have no place for one.
    lens.scaleFactor =
        form.scale_factor != 0 ? f16.read(data, form.scale_factor) : project->scale_factor;
    return 0;
}

void GetAPSCalData(const Section& section, sApsCalData& record) {
    if (section.IsUnderHeader1()) {
        read_focus_from_distortion_v5(section.data, record);
        // Project and version come from the record here, not from the section's module, so the
        // record must carry them by this point.
        const Module named = {.project = record.CameraProject, .version = record.ProjectVersion};
        if (named.is({.project = 25, .version = 14}))
            decode(focal_drift_from_distortion, section.data, record);
        // These constants replace whatever factors the steps above left in the record, so they
        // must stay last.
        if (named.is({.project = 35, .version = 27})) {
            record.dynamicDistortionFactor_m = 0.0014017592f;
            record.dynamicDistortionFactor_b = 4.1389198f;
        }
        return;
    }
    decode(focus_rows, section.data, record);
    // Revisions 1 and 2 share this layout's length, yet these two fields are read for revision 3
    // alone.
    if (section.revision.number == 3) decode(focus_rows_of_3, section.data, record);
    const Module module = section.Module();
    // Must follow the decoding, which supplies both the zero that marks a left-out offset and the
    // z values for the estimate. A nonzero stored offset is kept.
    if (record.focusOffsetOverride == 0 && module.is_of({0x2C, 0x36}) && module.build == 0x50)
        record.focusOffsetOverride = estimate_focus_offset(section.data, record.AFCalZPos);
}

} // namespace nvm::distortion
