// Where the module's camera stands relative to the others, and how its focal length drifts.

#include "camera/drivers/NVMParser/blocks/focus_sensor.h"
#include "camera/drivers/NVMParser/blocks/optics.h"
#include "camera/drivers/NVMParser/layout/printing.h"
#include "camera/drivers/NVMParser/sectioned/sections.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>

namespace nvm::extrinsic {

namespace {

constexpr const char* pair_names[] = {"TELE_WIDE", "WIDE_SWIDE"};

struct Pairs : Body {
    PosePairs places;
    std::uint8_t serial = 0; ///< 0: the section doesn't name its module
};
constexpr Body v2 = {length(extrinsic_v2)};
constexpr Pairs h2v2 = {{77}, {{false, true}, 51, 75}};
constexpr Pairs h2v3 = {{62}, {{true, true}, 51, 60}};
constexpr Pairs h2v4 = {{50}, {{true, false}, 33, 48}};
constexpr Pairs h2v5 = {{72}, {{true, false}, 33, 42}};
// Places as in h2v3, with the serial number behind them: it begins at byte 62 and takes 4 + 3 + 4
// = 11 bytes, which gives the length of 73.
constexpr Pairs h2v7 = {{73}, {{true, true}, 51, 60}, 62};

// Version 6 has the body of version 5 and so is read in the same way. Version 7 has a body of its
// own, because that must also say where the serial number is.
constexpr Revision revisions[] = {
    {"CNVMParserExtCalV2", 2, H1, v2},
    {"CNVMParserExtCal_H2V2", 2, H2_H3, h2v2},
    {"CNVMParserExtCal_H2V3", 3, H2_H3, h2v3},
    {"CNVMParserExtCal_H2V4", 4, H2_H3, h2v4},
    {"CNVMParserExtCal_H2V5", 5, H2_H3, h2v5},
    {"CNVMParserExtCal_H2V6", 6, H2, h2v5, 5, "\n"},
    {"CNVMParserExtCal_H2V7", 7, H2, h2v7, 3, ", NOTE same as version 0x%x with moudle serial\n"},
};

using Serial = std::array<unsigned, 3>;

bool names_its_module(const Section& section) {
    // The header test must come first: under header revision 1 the body is v2, a plain Body
    // without the fields of Pairs.
    return !section.IsUnderHeader1() && section.Body<Pairs>().serial != 0;
}

// Call it just for a section that names its module. With a serial place of 0 it would take the
// section's first bytes for a serial number.
Serial named_serial(const Section& section) {
    const Bytes serial = section.data.from(section.Body<Pairs>().serial);
    return {static_cast<unsigned>(serial.big(0, 4)), static_cast<unsigned>(serial.big(4, 3)),
            static_cast<unsigned>(serial.big(7, 4))};
}

Serial own_serial(const Section& section) {
    return {section.parser.GetBuildInfoPPPYWW(), section.parser.GetBuildInfoDSSSS(),
            section.parser.GetBuildInfoEEEERX()};
}

void created(const Section& section) {
    if (Valid(section)) return;
    const Serial named = named_serial(section), own = own_serial(section);
    PELLUM_ERROR(section.DbgLevelGet(), "%s: inval %#08x%06x%08x != %#08x%06x%08x (BldInf)",
                 section.NameGet(), named[0], named[1], named[2], own[0], own[1], own[2]);
}

/// Such a section is used all the same, unless it is to replace another.
void warn_if_invalid(const Section& section, const char* operation) {
    if (!Valid(section))
        PELLUM_WARNING(section.DbgLevelGet(), "%s: %s: Calibration invalid", section.NameGet(),
                       operation);
}

void read_single_pair(const Section& section, sExtBaseCalData& record) {
    record.version = EXTRINSIC_V2;
    decode(extrinsic_v2, section.data, record);
    const Module module = section.Module();
    // This and the next replacement must follow decode, so that the section's own values don't
    // overwrite them.
    if (module.is({.project = 35, .version = 27})) record.single.wideTempCorrectedTemp = 0;
    const std::uint32_t lens = section.parser.GetBuildInfoLens();
    // Lens 1 gets 0.0008 and lens 2 gets 0.0009, which GetAPSCalData scales to 0.8 and 0.9 for a
    // wide module. Another lens keeps the section's value.
    if (module.is({.project = 35, .version = 25, .build = 48}) && (lens == 1 || lens == 2))
        record.single.wideDEFLdt = lens == 1 ? 0.0008f : 0.0009f;
}

void read_pairs(const Section& section, sExtBaseCalData& record) {
    const auto& layout = section.Body<Pairs>();
    // Clears the record just for the layout with a serial number. With the others, a field that
    // read_pose_pairs leaves alone keeps the caller's value, so print passes in an empty record.
    if (layout.serial != 0) record = {};
    read_pose_pairs(section, section.data, layout.places, record);
}

void print(const Section& section) {
    warn_if_invalid(section, "SpecialFn");
    sExtBaseCalData record = {};
    read_pairs(section, record);
    const sExtDualPair& pairs = record.dual;
    const PellumPrinter out = section.Printer();
    out("  Distortion model number %u converted to %u\n", GetModelNumber(section),
        pairs.modelNumber);
    for (unsigned pair = 0; pair < 2; ++pair) {
        if (!pairs.pairValid[pair]) continue;
        out("  %s transX %f\n", pair_names[pair], pairs.transX[pair]);
        out("  %s transY %f\n", pair_names[pair], pairs.transY[pair]);
        out("  %s transZ %f\n", pair_names[pair], pairs.transZ[pair]);
        out("  %s rotX   %f\n", pair_names[pair], pairs.rotX[pair]);
        out("  %s rotY   %f\n", pair_names[pair], pairs.rotY[pair]);
        out("  %s rotZ   %f\n", pair_names[pair], pairs.rotZ[pair]);
    }
    const char* const gap = section.revision.number == 2 ? " " : "  ";
    out("  refTemp %f\n", pairs.refTemp);
    out("  DEFLdt%s%f\n", gap, pairs.DEFLdt);
    out("  tempCorrectedEFL%s%f\n", gap, pairs.tempCorrectedEFL);
    out("  tempCorrectedTemp %f\n", pairs.tempCorrectedTemp);
    char name[64];
    std::snprintf(name, sizeof name, "unsigned char EXTRINSIC_CAL_H2V%u", section.data[0]);
    CStyleByteMapDump(out, section.data.data(), static_cast<int>(section.revision.body.length),
                      name);
}

} // namespace

const Kind kind = {.tag = "Ext",
                   .member = "pNVMParserExtCal",
                   .pointer = "pExtCal",
                   .listing = "  pExtCal             %p / %3d\n",
                   .revisions = revisions,
                   .created = created,
                   .print = print};

bool Valid(const Section& section) {
    // A section that names no module, as under header revision 1, counts as valid: there is
    // nothing to compare. Otherwise all three parts of the serial number must agree.
    if (!names_its_module(section)) return true;
    const Serial named = named_serial(section), own = own_serial(section);
    PELLUM_MESSAGE(section.DbgLevelGet(), "%s: %s: inval %#08x%06x%08x != %#08x%06x%08x (BldInf)",
                   section.NameGet(), __func__, named[0], named[1], named[2], own[0], own[1],
                   own[2]);
    return named == own;
}

std::uint8_t GetModelNumber(const Section& section) {
    return section.IsUnderHeader1() ? 0 : section.data[coordinate_model_at];
}

void ParseExtBaseCalData(const Section& section, sExtBaseCalData& record) {
    warn_if_invalid(section, __func__);
    PELLUM_MESSAGE(section.DbgLevelGet(), "%s %s %p\n", __func__, section.NameGet(), record.bytes);
    (section.IsUnderHeader1() ? read_single_pair : read_pairs)(section, record);
}

void GetAPSCalData(const Section& section, sApsCalData& record) {
    // The later layouts give the drift straight from their bytes, at the offsets of the
    // focal_drift rows counted from the layout's drift place. No full record is parsed, and the
    // measured distances aren't set on this path.
    if (!section.IsUnderHeader1()) {
        warn_if_invalid(section, __func__);
        const Bytes terms = section.data.from(section.Body<Pairs>().places.drift);
        record.EFL_Model_Temp_COE = single(f24, terms, focal_drift[0].offset) * 1000;
        record.aps_EFL_Model_T = record.EFL_Temp_Delta = single(f16, terms, focal_drift[2].offset);
        return;
    }
    // Going through read_single_pair brings in its replacements for certain modules, so the drift
    // here agrees with what ParseExtBaseCalData delivers.
    sExtBaseCalData parsed = {};
    read_single_pair(section, parsed);
    const sExtSinglePair& pair = parsed.single;
    aps::set_measured_distances(pair, record);
    const Module module = section.Module();
    const bool wide = is_wide(module);
    // A module that is neither wide nor tele has been through set_measured_distances by now, but
    // this function leaves its drift and temperature fields alone.
    if (!wide && !is_tele(module)) return;
    record.EFL_Model_Temp_COE =
        static_cast<float>((wide ? pair.wideDEFLdt : pair.teleDEFLdt) * 1000);
    // For this module read_single_pair has put 0 in place of the wide temperature, so no
    // temperature is passed on and both fields are left alone.
    if (module.is({.project = 35, .version = 27})) return;
    record.aps_EFL_Model_T = record.EFL_Temp_Delta =
        static_cast<float>(wide ? pair.wideTempCorrectedTemp : pair.teleTempCorrectedTemp);
}

void PrintData(const Section& section) {
    // Compares the addresses of the bodies, not their contents, so just versions 3 and 7 get
    // printed; the others return without output.
    if (&section.revision.body == &h2v3 || &section.revision.body == &h2v7) section.PrintData();
}

} // namespace nvm::extrinsic
