// The section of the focus actuator's position sensor (APS), in two series: under header revision
// 1 it continues the legacy block, under revisions 2 and 3 it has layouts of its own.

#include "camera/drivers/NVMParser/blocks/focus_sensor.h"
#include "camera/drivers/NVMParser/sectioned/sections.h"
#include "pellum/objects/CLogger.h"

namespace nvm::aps {

namespace {

// Both series, counted from their first bytes.

constexpr Row coupling_words[] = {{0, u16, APS(ApsCouplingWord0).run(2)}};
constexpr Row linear_region[] = {
    {0, u16, APS(aps_topFullLinearRegionDAC)},
    {2, u16, APS(aps_bottomFullLinearRegionDAC)},
    {4, u16, APS(aps_topFullLinearRegionADC)},
    {6, u16, APS(aps_bottomFullLinearRegionADC)},
    {8, f16_q8, APS(aps_topFullLinearRegionZPos)},
    {10, f16_q8, APS(aps_bottomFullLinearRegionZPos)},
};
constexpr Row saddle[] = {{0, f16, APS(AFResFrequencyQSaddle)},
                          {2, f16, APS(AFResFrequencyPhaseSaddle)}};
constexpr Row creep[] = {
    {0, f32, APS(ViscoElasticLowTemp.Tau1).run(4)},   {16, f16, APS(ViscoElasticLowTemp.Temp)},
    {18, f32, APS(ViscoElasticHighTemp.Tau1).run(4)}, {34, f16, APS(ViscoElasticHighTemp.Temp)},
    {36, f16, APS(AFResFrequencyHTemp).run(2)},       {40, f16, APS(AFResFrequencyQSaddleHTemp)},
};
// These three follow the coil's values and each other.
constexpr std::size_t to_linear_region = length(coil);
// A running sum, so a table that grows moves the ones behind it. With 18 bytes for the coil, the
// linear region is at 18, the saddle at 30, the creep at 34 and the end at 76, counted from the
// coil's first byte.
constexpr std::size_t to_saddle = to_linear_region + length(linear_region);
constexpr std::size_t to_creep = to_saddle + length(saddle);
constexpr std::size_t to_end = to_creep + length(creep);

// The second series.

constexpr Row second_head[] = {
    {3, u8, APS(ApsSectionFlags)},        {18, s16, APS(AFCalDistanceInf)},
    {24, f16, APS(AFCalTempInfInt)},      {24, f16, APS(AFCalTempInf)},
    {32, s16, APS(AFCalDistanceMacro)},   {38, f16, APS(AFCalTempMacroInt)},
    {38, f16, APS(AFCalTempMacro)},       {46, f16, APS(AFResFrequency).run(2)},
    {58, f24, APS(APS_Delta_C).first(3)}, {67, f24, APS(APS_Lin_C)},
};
/// At their places in revision 2.
constexpr Row second_middle[] = {
    {91, f16, APS(pAps_B_zPos)},
    {97, f24, APS(beta_Delta)},
    {100, f24, APS(alpha_Delta)},
    {103, f24, APS(APS_Delta_A).first(2)},
    {109, f24, APS(rho_Delta)},
    {112, f16, APS(ApsInitialTemp_Delta)},
    {112, f16, APS(coilInitialTemp_Delta)},
    {114, u16, APS(endstop_MI_Delta)},
    {120, u16, APS(linearBottomRaw).run(2)},
    {124, u16, APS(topEndStopRaw)},
    {130, f16, APS(endstop_APS_Delta_temp)},
    {132, f16, APS(linearBottomTemp).run(2)},
    {136, f16, APS(topEndStopTemp)},
    {138, u16, APS(Bottom_endStop_DAC)},
    {140, u16, APS(linear_Bottom_Delta_DAC).run(2)},
    {144, u16, APS(Top_endStop_DAC)},
    {146, f16, APS(aps_bottomEndStop_zPos)},
    {148, f16_q8, APS(linear_zLaser_BottomLin).run(2)},
    {152, f16, APS(aps_topEndStop_zPos)},
    {154, f24, APS(Bz_emCoupling_p_Delta).run(2)},
    {160, u16, APS(ApsCouplingWord0).run(2)},
    {170, f24, APS(ois_inter_b1).run(2)},
};
// Also places of revision 2: a middle_shift of 8 moves them to 178 and 190.
constexpr std::size_t second_interaction = 170, second_first_set = 182;
// Three bytes that end where the coil's other values begin, so they are found by counting back
// from the coil: at 263 for a coil at 266.
constexpr Row coil_current[] = {{0, f24, APS(aps_vcm_c_mAum)}}; ///< before the coil's other values

// GetAPSCalData takes the reader from the body, so each body in the revisions table has to be a
// Series. A body with read_second must be a Second as well, because that reader fetches it as one
// to get at the layout.
struct Series : Body {
    Status (*read)(const Section&, sApsCalData&);
};

/// What a project's actuator needs that its section doesn't say.
struct Settings {
    int project;
    Camera camera;
    std::uint8_t controllers[3];
    float macro_distance;
    bool moves = false, bottom_stop = false;
    float move_scale_low = 0.8f, move_scale_high = 1.2f;
    /// The coil's scale is `saddle_target` over a saddle quality between 0.75 and `saddle_limit`.
    float saddle_target = 0;
    // With the default of 0 no quality can lie above 0.75 and below the limit, so the scale stays
    // 1.
    double saddle_limit = 0;
};
constexpr std::uint8_t no_controller = 23;
constexpr Settings no_settings = {
    0, Camera::wide, {no_controller, no_controller, no_controller}, 0};
constexpr Settings first_settings[] = {
    {23, Camera::wide, {8, no_controller, no_controller}, 100, false, true},
    {24, Camera::tele, {9, no_controller, no_controller}, 400, false, true},
    {25, Camera::wide, {10, no_controller, no_controller}, 100},
    {26, Camera::tele, {11, no_controller, no_controller}, 400},
    {35, Camera::wide, {15, 16, 18}, 100, true, false, 0.8f, 1.25f, 0.85f, 0.95},
    {36, Camera::tele, {9, 17, no_controller}, 400, false, true},
    {44, Camera::wide, {15, 16, 18}, 100, true, false, 0.8f, 1.25f, 0.85f, 0.95},
};
constexpr Settings second_settings[] = {
    {44, Camera::wide, {15, 22, 19}, 100, true, false, 0.9f, 1.2f, 0.85f, 0.95},
    {54, Camera::tele, {15, 21, 20}, 400, true, false, 0.8f, 1.25f, 0.91f, 1.05},
};

void set_controllers(const std::uint8_t (&controllers)[3], sApsCalData& record) {
    record.ApsControllerVersion = controllers[0];
    record.ApsControllerVersionIL = controllers[1];
    record.ApsControllerVersionParvo = controllers[2];
}

// Sets fixed starting values besides the settings. It must run before the steps that change some
// of them, such as the focal offset in read_first and useHybridZFeedback in read_second, or it
// would undo their work.
void apply(const Settings& settings, sApsCalData& record) {
    set_controllers(settings.controllers, record);
    record.macroLimitDistance = settings.macro_distance;
    record.useOffsetFeedback = settings.moves;
    record.useBescDirect = settings.bottom_stop;
    record.gainClampLow = settings.move_scale_low;
    record.gainClampHigh = settings.move_scale_high;
    record.focusGainMultiplier = 1;
    record.hwSelfInterComp = 1;
    record.topStopSide = record.ApsOptionByte0 = 0;
    record.bottomStopRawAlt = 0;
    record.useHybridZFeedback = record.adaptiveGain = 0;
    record.EFL_Temp_Delta_Offset = 0;
}

void read_saddle(Bytes from_coil, const Settings& settings, sApsCalData& record) {
    decode(saddle, from_coil.from(to_saddle), record);
    const float quality = record.AFResFrequencyQSaddle;
    // Both bounds are exclusive. With a target of 0.85 and a limit of 0.95, a quality of 0.8 gives
    // 0.85 / 0.8 = 1.0625, while 0.7 or 1.0 gives a scale of 1. The lower bound also keeps a
    // quality of zero out of the division.
    const bool applies = quality > 0.75f && quality < settings.saddle_limit;
    record.calGain = applies ? settings.saddle_target / quality : 1;
    if (settings.saddle_target != 0) record.useCalGain = 1;
}

void read_creep(Bytes from_coil, sApsCalData& record) {
    decode(creep, from_coil.from(to_creep), record);
    record.ApsViscoElasticEnable = record.ApsViscoElasticValid = 1;
}

void set_common(sApsCalData& record) {
    set_chart_distances(record);
    record.Cross_AF_emCoupling_C[0] = record.Cross_AF_emCoupling_C[1] = 0;
}

void take_peak_limits(const Section& section, sApsCalData& record) {
    // Cleared first, so a limit that the parser doesn't supply reads as 0 and not as a value from
    // an earlier use of the record.
    record.infdPeak = record.mcupPeak = record.infUpPeak = 0;
    section.parser.GetAFPeakLimits(&record.infdPeak, &record.mcupPeak, &record.infUpPeak);
}

Status refuse(const Section& section, const char* what, int value) {
    PELLUM_ERROR(section.DbgLevelGet(), "%s: Unsupport %s 0x%02x", "GetAPSCalData", what, value);
    return 1;
}

Status read_first_6(const Section& section, sApsCalData& record) {
    const Module module = section.Module();
    const Settings* const settings =
        module.project != 44 ? row_of(first_settings, module) : nullptr;
    const bool is_prototype = module.is({.project = 35, .version = 0x19, .build = 0x50});
    // Of project 35 just version 0x19 with build 0x50 gets through. Version 0x1B is refused for
    // its version, and version 0x19 with build 0x51 for its build, before anything is read from
    // the section.
    if (module.project == 35 && !is_prototype)
        return module.version != 0x19 ? refuse(section, "Mv6 project version", module.version)
                                      : refuse(section, "Mv6 build", module.build);

    const bool in_image = is_prototype || module.is({.project = 25, .build = 0x30});
    read_revision_6(section.data, section.parser.Image(), module,
                    {in_image, module.is_of({23, 24})}, record);
    set_common(record);
    // Stays 0 for a project without settings and for project 36, both of which return below with
    // success and without the registers and the interaction.
    record.macroLimitDistance = 0;
    if (settings == nullptr) return 0;
    record.ApsControllerVersion = is_prototype ? 8 : settings->controllers[0];
    if (module.project == 36) return 0;
    record.macroLimitDistance = settings->macro_distance;
    decode(module.project == 26 ? Layout(registers_short) : registers_full, section.data, record);
    read_interaction(section.data.from(interaction_place), settings->camera, record);
    return 0;
}

/// The first version of the Mv6 module has its controllers only in some builds.
Status choose_mv6_controllers(const Section& section, sApsCalData& record) {
    const Module module = section.Module();
    if (module.version == 0x1B) return 0;
    if (module.version != 0x19) return refuse(section, "Mv6 project version", module.version);
    if (module.build != 0x51) {
        // The mask lets through builds whose last hex digit is 0 or 1: 0x30 and 0x41 pass and keep
        // the controllers of their settings, while 0x32 and 0x50 are refused.
        const bool is_known = module.build < 0x50 && (module.build & 0x0E) == 0;
        return is_known ? 0 : refuse(section, "Mv6 build", module.build);
    }
    const std::uint32_t actuator = section.parser.GetBuildInfoActuator();
    // Build 0x51 depends on its actuator: 1 gives controller 12, 2 gives 14, both without the
    // other two controllers. Another actuator leaves no controller, and the reading still goes on.
    set_controllers(no_settings.controllers, record);
    if (actuator == 1 || actuator == 2) record.ApsControllerVersion = actuator == 1 ? 12 : 14;
    return 0;
}

/// Revisions 7, 8, 9 and 16, each of which adds to the one before.
Status read_first(const Section& section, sApsCalData& record) {
    const Module module = section.Module();
    const Settings* const settings = row_of(first_settings, module);
    const unsigned revision = section.revision.number;
    // Comes before the check for null, so a project without a row leaves with neutral settings in
    // its record.
    apply(settings ? *settings : no_settings, record);
    if (settings == nullptr) return section.Unsupported("GetAPSCalData");
    if (module.is_of({35, 44}) && choose_mv6_controllers(section, record) != 0) {
        // Nothing is read that a controller could work with.
        set_controllers(no_settings.controllers, record);
        return 1;
    }
    // True for builds 0x00, 0x01, 0x10, 0x11, 0x20, 0x21 and 0x31; build 0x30 itself isn't among
    // them.
    const bool is_early =
        (module.build & 0x0E) == 0 && (module.build < 0x30 || module.build == 0x31);
    if (module.is({.project = 36, .plant = 1}) && is_early) record.EFL_Temp_Delta_Offset = 2.25f;

    const Bytes data = section.data, from_coil = data.from(coil_place);
    decode(module.project == 26 ? Layout(registers_short) : registers_full, data, record);
    read_revision_6(data, section.parser.Image(), module,
                    {module.is({.project = 25, .build = 0x30}), module.is_of({23, 24})}, record);
    set_common(record);
    decode(coupling_words, data.from(0xAE), record);
    read_interaction(data.from(interaction_place),
                     module.is(reversed_interaction) ? Camera::tele : settings->camera, record);
    decode(linear_region, from_coil.from(to_linear_region), record);
    take_peak_limits(section, record);

    if (revision >= 8) read_saddle(from_coil, *settings, record);
    // From revision 9 on, just these three projects are accepted. Another one gets the status of
    // an unsupported section although much of the record is filled by now, so the caller has to
    // heed the status.
    if (revision >= 9 && !module.is_of({35, 36, 44})) return section.Unsupported("GetAPSCalData");
    if (revision >= 16) read_creep(from_coil, record);
    return 0;
}

struct Second : Series {
    std::uint16_t middle_shift, coil;
    bool has_both_sets;
    bool is_revised;
    /// Which projects take the word behind the creep values.
    enum : std::uint8_t { nobody, tele, all } option_word;
};

Status read_second(const Section& section, sApsCalData& record) {
    const Module module = section.Module();
    const auto& layout = section.Body<Second>();
    const Settings* const settings = row_of(second_settings, module);
    apply(no_settings, record);
    if (settings == nullptr) return section.Unsupported("GetAPSCalData");
    const bool is_tele = settings->camera == Camera::tele;
    // Just the wide project is tied to versions 16 and 21; the tele one is taken in whatever
    // version.
    if (!is_tele && module.version != 21 && module.version != 16)
        return refuse(section, "project version", module.version);
    // The project's settings go in after the version check, so a refused module is left without
    // controllers.
    apply(*settings, record);
    record.useHybridZFeedback = 1;
    record.topStopSide = is_tele;

    // The registers, the lens and the head are read at fixed places, while the middle moves with
    // the layout: the row at 91 is read from byte 99 when the shift is 8.
    const Bytes data = section.data, middle = data.from(layout.middle_shift);
    const Bytes from_coil = data.from(layout.coil);
    decode(registers_full, data, record);
    decode(lens, data, record);
    decode(second_head, data, record);
    decode(second_middle, middle, record);
    decode(coil_current, data.from(layout.coil - length(coil_current)), record);
    decode(coil, from_coil, record);
    decode(linear_region, from_coil.from(to_linear_region), record);
    read_saddle(from_coil, *settings, record);
    read_creep(from_coil, record);
    set_common(record);
    take_peak_limits(section, record);
    // A layout without both sets has its one set at second_first_set, 12 bytes behind the place
    // where the two together would begin, and needs the reader for a single set.
    if (layout.has_both_sets)
        read_interaction(middle.from(second_interaction), settings->camera, record);
    else
        read_interaction_set(middle.from(second_first_set), settings->camera, record);

    record.ApsOptionByte0 = layout.is_revised;
    // The word lies right behind the creep values, so a layout that names takers must reach 2
    // bytes past them, as h2v7 and h2v16 do. In h2v7 the wide project leaves the word alone.
    if (layout.option_word == Second::all || (layout.option_word == Second::tele && is_tele))
        record.bottomStopRawAlt = from_coil.word(to_end);
    // One plant measured the creep at the position sensor's temperature, whatever it wrote.
    if (layout.is_revised && module.is({.project = 44, .version = 16, .plant = 11}))
        record.ViscoElasticLowTemp.Temp = record.ViscoElasticHighTemp.Temp =
            record.ApsInitialTemp_Delta;
    return 0;
}

constexpr Series v6 = {{revision_6_length}, read_first_6};
// This length and the two below end with the last table that the revision has. read_first decides
// by revision number what to read, so the two must agree: 7 stops before the saddle, 8 and 9
// before the creep.
constexpr Series v7 = {{coil_place + to_saddle}, read_first};
constexpr Series v8 = {{coil_place + to_creep}, read_first};
constexpr Series v16 = {{coil_place + to_end}, read_first};
// Without a reader GetAPSCalData returns success and leaves the record as it was.
constexpr Series empty = {{1}, nullptr};
constexpr Second h2v2 = {{{266 + to_end}, read_second}, 0, 266, false, false, Second::nobody};
constexpr Second h2v7 = {{{266 + to_end + 2}, read_second}, 0, 266, false, true, Second::tele};
constexpr Second h2v3 = {{{274 + to_end}, read_second}, 8, 274, true, false, Second::nobody};
constexpr Second h2v16 = {{{274 + to_end + 2}, read_second}, 8, 274, true, true, Second::all};
constexpr Second h2v19 = {{{238 + to_end}, read_second}, 8, 238, false, true, Second::nobody};
// Pins the sums, such as 266 + 76 + 2 = 344, so a change in the size of a shared table stops the
// build instead of silently moving the places behind it.
static_assert(h2v7.length == 344 && h2v3.length == 350 && h2v19.length == 314);

// Versions 17 and 18 are read exactly like 16, because read_second goes by the layout and not by
// the number. Version 9 shares a body with 8 and differs in read_first, which does look at the
// number.
constexpr Revision revisions[] = {
    {"CNVMParserAPSComCalV6", 6, H1, v6},
    {"CNVMParserAPSComCalV7", 7, H1, v7},
    {"CNVMParserAPSComCalV8", 8, H1, v8, 7},
    {"CNVMParserAPSComCalV9", 9, H1, v8, 8, ", NOTE only name change to version 0x%x\n"},
    {"CNVMParserAPSComCalV16", 16, H1, v16, 9},
    {"CNVMParserAPSComCal_H2V1", 1, H2_H3, empty, 0, nullptr},
    {"CNVMParserAPSComCal_H2V2", 2, H2_H3, h2v2},
    {"CNVMParserAPSComCal_H2V3", 3, H2_H3, h2v3},
    {"CNVMParserAPSComCal_H2V7", 7, H2_H3, h2v7, 2},
    {"CNVMParserAPSComCal_H2V16", 16, H2_H3, h2v16, 3},
    {"CNVMParserAPSComCal_H2V17", 17, H2_H3, h2v16, 3},
    {"CNVMParserAPSComCal_H2V18", 18, H2_H3, h2v16, 3},
    {"CNVMParserAPSComCal_H2V19", 19, H2, h2v19},
};

} // namespace

const Kind kind = {.tag = "APSCal",
                   .member = "pNVMParserAPSComCal",
                   .pointer = "pAPSCommonCal",
                   .listing = "  pAPSCommonCal       %p / %3d\n",
                   .revisions = revisions};

Status GetAPSCalData(const Section& section, sApsCalData& record) {
    const auto read = section.Body<Series>().read;
    if (read == nullptr) return 0;
    set_identity(section.Module(), record);
    return read(section, record);
}

} // namespace nvm::aps
