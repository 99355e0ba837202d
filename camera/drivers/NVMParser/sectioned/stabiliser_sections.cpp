// The stabiliser's (Galdrin's) calibration, and its correction by a later station.

#include "camera/drivers/NVMParser/blocks/angles.h"
#include "camera/drivers/NVMParser/blocks/focus_sensor.h"
#include "camera/drivers/NVMParser/sectioned/hall_alignment.h"
#include "camera/drivers/NVMParser/sectioned/sections.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/objects/CLogger.h"

namespace nvm::galdrin {

namespace {

// The damping gel, counted from its first byte.
constexpr Row gel_first_term[] = {
    {0, f32, OIS(viscoElastic[0].tau1)},
    {4, f32, OIS(viscoElastic[0].rho1)},
    {8, f32, OIS(viscoElastic[1].tau1)},
    {12, f32, OIS(viscoElastic[1].rho1)},
};
// These offsets count from the same first byte as gel_first_term, not from the end of it, so both
// tables are decoded from one base. The second term starts at 16, right after the four floats of
// the first.
constexpr Row gel_second_term[] = {
    {16, f32, OIS(viscoElastic[0].tau2)},      {20, f32, OIS(viscoElastic[0].rho2)},
    {24, f32, OIS(viscoElastic[1].tau2)},      {28, f32, OIS(viscoElastic[1].rho2)},
    {32, f16, OIS(viscoElastic[0].resFreqHz)}, {34, f16, OIS(viscoElastic[1].resFreqHz)},
    {36, f16, OIS(viscoElastic[0].resFreqQ)},  {38, f16, OIS(viscoElastic[1].resFreqQ)},
};
constexpr std::size_t contacts_length = 32; ///< the drives at the four stops, then the readings
// Four more terms of three bytes each; read_more_quads steps through them by three.
constexpr std::size_t more_quads_length = 12;

/// What follows the common block, in this order.
struct Appendix : Body {
    // The members are set before the body runs, so the offset functions called there already see
    // the right flags and gel_terms.
    constexpr Appendix(bool quads, bool stops, unsigned terms)
        : Body{}, has_more_quads(quads), has_contacts(stops), gel_terms(terms) {
        // The length ends after the last part present. A gel ends with its temperature, a two-byte
        // f16, so two_terms is 206 + 2 = 208 bytes long; contacts without a gel end where the gel
        // would start.
        length = terms != 0 ? gel_temperature() + 2 : stops ? gel() : Block::length;
    }
    // Whatever follows the extra quadratic terms moves by their 12 bytes, so readers must ask for
    // these offsets rather than use fixed ones.
    constexpr std::size_t contacts() const {
        return Block::length + (has_more_quads ? more_quads_length : 0);
    }
    constexpr std::size_t gel() const { return contacts() + contacts_length; }
    constexpr std::size_t gel_temperature() const {
        // gel_second_term counts from the gel's first byte, so its length already spans the first
        // term too and the two lengths are not added.
        return gel() + nvm::length(gel_terms == 2 ? Layout(gel_second_term) : gel_first_term);
    }

    bool has_more_quads, has_contacts;
    // 0, 1 or 2. Zero means that there is no gel, and gel() and gel_temperature() then point at
    // nothing that belongs to the section.
    unsigned gel_terms;
};
constexpr Appendix plain{false, false, 0}, contacts{false, true, 0};
constexpr Appendix one_term{false, true, 1}, two_terms{false, true, 2};
constexpr Appendix quads_one_term{true, true, 1}, quads_two_terms{true, true, 2};
// Pins the offsets against a change to any table or length above. The two sums differ by 12, which
// is more_quads_length.
static_assert(two_terms.gel_temperature() == 206 && quads_two_terms.gel_temperature() == 218);

// Numbers 5 and 6 occur under header 1 and again under the later headers, so a number identifies a
// row only together with its header. The number after the body fills the 0x%x of the note.
constexpr Revision stabiliser_revisions[] = {
    {"CNVMParserGaldrinCalV4", 4, H1, plain},
    {"CNVMParserGaldrinCalV5", 5, H1, contacts, 4},
    {"CNVMParserGaldrinCalV6", 6, H1, contacts, 5, ", NOTE only name change from version 0x%x\n"},
    {"CNVMParserGaldrinCal_H2V5", 5, H2_H3, contacts},
    {"CNVMParserGaldrinCal_H2V6", 6, H2_H3, contacts, 5, ", NOTE based on version 0x%x\n"},
    {"CNVMParserGaldrinCal_H2V7", 7, H2_H3, one_term, 6},
    {"CNVMParserGaldrinCal_H2V8", 8, H2_H3, quads_one_term, 7},
    {"CNVMParserGaldrinCal_H2V9", 9, H2_H3, quads_two_terms, 8},
    {"CNVMParserGaldrinCal_H2V16", 16, H2_H3, two_terms, 7},
    {"CNVMParserGaldrinCal_H2V10", 10, H2, quads_two_terms, 9},
    {"CNVMParserGaldrinCal_H2V17", 17, H2, quads_two_terms, 9},
};

constexpr Body recal_body = {ReCalBlock::length};
constexpr Revision recal_revisions[] = {
    {"CNVMParserGaldrinReCalV4", 4, H1, recal_body},
    {"CNVMParserGaldrinReCal_H2V4", 4, H2_H3, recal_body},
};

// What depends on the project and is not stored in the module. The gain is the k of read_gains,
// and the rule goes to ComputeHardStop.
struct Project {
    int project;
    float gain;
    StopRule rule;
    /// With focus actuator 1, with any other, and of the inner loop.
    std::uint8_t controller_for_1, controller, inner_controller;
};
// Used in first_projects alone. No revision under header 1 has gel terms, so choose_controllers
// adds nothing to it and it reaches the record unchanged.
constexpr std::uint8_t no_controller = 26;
// For sections under header revision 1. Project 44 is in both tables with different controllers,
// so the header must choose the table before the project is looked up.
constexpr Project first_projects[] = {
    {23, 1.22f, {0, false}, 15, 13, no_controller},
    {24, 1.0f, {2, true}, 19, 17, no_controller},
    {25, 1.22f, {0, false}, 10, 9, no_controller},
    {35, 1.4f, {0, false}, 15, 13, 20},
    {36, 1.0f, {2, false}, 19, 17, 21},
    {44, 1.4f, {0, false}, 15, 13, 20},
};
constexpr Project later_projects[] = {
    {44, 1.4f, {0, false}, 22, 22, 22},
    {54, 1.0f, {2, false}, 23, 23, 23},
};
/// The controllers for a gel of two terms follow those for one.
constexpr std::uint8_t two_term_controllers = 2;

// The last two pairs are the couplings of each sensor with the coil of its own number, then with
// the other coil. Their order matters: swapped pairs would describe swapped sensors.
HallAlignment alignment_of(const Block& block) {
    return DetectHxBxAlignment({block.hall(0).angle,
                                block.hall(1).angle,
                                block.coil(0).angle,
                                block.coil(1).angle,
                                {block.coupling(0, 0), block.coupling(1, 1)},
                                {block.coupling(1, 0), block.coupling(0, 1)}});
}

template <typename Value>
void assign(Value (&target)[2], const std::array<Value, 2>& pair) {
    std::ranges::copy(pair, target);
}

// Fills one record from one section, in a single call of run. It keeps references to the project's
// row, the appendix and the record, so it must not outlive them; GetOISCalData uses it as a
// temporary.
class SectionReader {
  public:
    // Members are initialised in the order of their declaration. alignment_ is worked out from
    // block_, so block_ must stay declared before it.
    SectionReader(const Section& section, const Project& project, sOisCalData& record)
        : data_(section.data), block_(section.data), appendix_(section.Body<Appendix>()),
          is_first_(section.IsUnderHeader1()), module_(section.Module()), project_(project),
          alignment_(alignment_of(block_)), record_(record) {}

    // The order matters. read_gains divides by the fudge factor, so that is chosen first; the
    // stops need the coil angles that read_gains stores; read_more_quads overwrites quadratic
    // terms that read_gains has set.
    void run(ReCalBlock recal) {
        // The extended block of project 54's first build holds nothing of use.
        const bool is_prototype = !is_first_ && module_.is({.project = 54, .build = 80});
        const bool extended = block_.is_extended() && !is_prototype;
        set_flags(extended);
        choose_fudge_factor(recal);
        choose_controllers();
        read_plain_values();
        read_gains(extended);
        if (extended && appendix_.has_more_quads && module_.project == 54) read_more_quads();

        StopRule rule = project_.rule;
        // Works on a copy, so the project's row keeps its own count for other modules. Builds of
        // this kind with the extra terms or a two-term gel keep the rule as it stands.
        if (is_prototype && !appendix_.has_more_quads && appendix_.gel_terms < 2)
            rule.iterations = 0;
        read_hard_stops(rule);
        if (appendix_.has_contacts) read_contact_stops(rule);
        // Under header 1 there is no gel, but the call still clears the gel's fields. Under a
        // later header without a gel, those fields stay as the caller passed them.
        if (is_first_ || appendix_.gel_terms != 0) read_gel();
        // Comes last to replace the centre set by read_plain_values. The hard stops are not
        // affected, since compute_stops takes its centre from the stabiliser's own block.
        if (recal.has_centres()) set_neutral(recal.centre(0), recal.centre(1));
    }

  private:
    // Takes values in sensor order and gives them back in axis order. Signs are asked for only
    // where the value has not had them applied already.
    Pair by_axis(float h0, float h1, bool with_signs) const {
        return alignment_.CheckHxSignFlip(h0, h1, with_signs);
    }

    void set_flags(bool extended) {
        // This flag tells that the section has an extended block, the next one that the block is
        // used. They differ for the prototype of project 54.
        set_flag(record_, OIS_CAL_EXTENDED_SECTION, !is_first_ && block_.is_extended());
        set_flag(record_, OIS_CAL_EXTENDED, extended);
        set_flag(record_, OIS_CAL_NEW_CALCULATION, true);
        set_flag(record_, OIS_CAL_HALL_SWAP, alignment_.swapHx);
        set_flag(record_, OIS_CAL_CONTACT_STOPS, appendix_.has_contacts);
        set_flag(record_, OIS_CAL_STOP_DETECTION, module_.project != 25);
        // Cleared here and set again by read_contact_stops for some modules, so the flags must be
        // set before the stops are read.
        set_flag(record_, OIS_CAL_DYNAMIC_STOP_BUFFER, false);
        assign(record_.signHx, alignment_.signHx);
    }

    void choose_fudge_factor(ReCalBlock recal) {
        // has_fudge_factor is asked first, so an absent re-calibration is not read. A stored -1
        // counts as not given, and the block's own factor is used.
        const bool is_given = recal.has_fudge_factor() && recal.fudge_factor() != -1;
        record_.calFudgeFactor = is_given ? recal.fudge_factor() : block_.fudge_factor();
        // The shift keeps the high digit of the build, so builds 0x50 to 0x5F match. This outranks
        // both stored factors.
        if (is_first_ && module_.is_of({35, 44}) && module_.version == 25 &&
            module_.build >> 4 == 5)
            record_.calFudgeFactor = 1;
    }

    void choose_controllers() {
        // A two-term gel moves both controller numbers up by two: project 54 gets 23 + 2 = 25. One
        // term or none leaves the table's numbers as they are.
        const unsigned later = appendix_.gel_terms == 2 ? two_term_controllers : 0;
        record_.controllerVersion =
            later +
            (record_.focusActuatorID == 1 ? project_.controller_for_1 : project_.controller);
        record_.controllerVersionIL = later + project_.inner_controller;
    }

    void set_neutral(float h0, float h1) {
        const Pair centre = by_axis(h0, h1, true);
        // Stored in 256ths: a centre of 1.5 becomes 384.
        assign(record_.neutralHallPosition, {whole(centre[0] * 256), whole(centre[1] * 256)});
    }

    void read_plain_values() {
        decode(trims, data_, record_);
        decode(resonance, data_, record_);
        record_.gld_Hall_Spin_Mode = data_[77];
        set_neutral(block_.centre(0), block_.centre(1));
        for (const bool positive : {false, true})
            assign(positive ? record_.gld_BzH_emCoupling_p : record_.gld_BzH_emCoupling_n,
                   by_axis(block_.focus_coupling(0, positive), block_.focus_coupling(1, positive),
                           true));
        // Must follow the loop above, which writes the couplings into the record.
        if (module_.project == 24) drop_unusable_couplings(module_, record_);
    }

    // F is the fudge factor and k the project's gain. The integer results are fixed-point, in
    // 256ths or 65536ths.
    void read_gains(bool extended) {
        const float F = record_.calFudgeFactor, k = project_.gain;
        const auto hall = [&](unsigned h) {
            return extended ? extended_hall(block_.extension(), h) : block_.hall(h);
        };
        Pair scaling, correction;
        for (unsigned axis = 0; axis < 2; ++axis) {
            // Swapped sensors are read crosswise: with swapHx set, axis 0 takes sensor 1 and axis
            // 1 takes sensor 0. The coils keep their own axis.
            const Element h = hall(axis ^ alignment_.swapHx);
            const Element b =
                extended ? extended_coil(block_.extension(), axis) : block_.coil(axis);
            const float r = alignment_.couplingHx[axis];
            const auto s = static_cast<float>(alignment_.signHx[axis]);
            // With F and k both 1, a coil gain of 2 is stored as 512. The field has 16 bits, so
            // the quotient must stay below 128.
            record_.micronsToB[axis] = static_cast<std::int16_t>(whole(b.gain / F / k * 256));
            record_.hToMicrons[axis] = whole(k * 65536 / (h.gain / F * r));
            // F cancels out here. Gains of 2 for the sensor and 4 for the coil with r = 0.75 give
            // 0.5 * 0.25 * 65536 = 8192.
            record_.emCoupling[axis] = whole(h.gain / F / (b.gain / F) * (1 - r) * 65536);
            // A negative sign is expressed as half a turn: a sensor at 190 degrees is stored as 10
            // degrees, in radians.
            record_.radiansFromXtoH[axis] =
                static_cast<float>(radians(h.angle - (s < 0 ? 180.0 : 0)));
            record_.radiansFromXtoB[axis] = static_cast<float>(radians(b.angle));
            scaling[axis] = b.gain / h.gain / r;
            // The part of the reading that is not from the sensor's own coupling, relative to the
            // part that is: r = 0.8 gives 0.25, with the sensor's sign.
            correction[axis] = (1 - r) * s / r;

            // The quadratic terms stay with their sensor, wherever it is mounted.
            const Pair quad = hall(axis).quad;
            // The second-order term is divided by k once more than the first. Without an extended
            // block the terms are zeroed, so that no values from an earlier use of the record
            // remain.
            assign(axis == 0 ? record_.gld_B1_quad_y : record_.gld_B2_quad_x,
                   extended ? Pair{b.quad[0] * F * 256, b.quad[1] * F / k * 256} : Pair{});
            assign(axis == 0 ? record_.gld_H0_quad_y : record_.gld_H1_quad_x,
                   extended ? Pair{quad[0] * s * F * 256 / r, quad[1] * s * F * 256 / k / r}
                            : Pair{});
            assign(axis == 0 ? record_.gld_H0_quad_x : record_.gld_H1_quad_y, Pair{});
        }
        assign(record_.hToBScaling, by_axis(scaling[0], scaling[1], false));
        // The correction already carries its sign from s, so by_axis must not apply signs again.
        assign(record_.emCorrection, by_axis(correction[0], correction[1], false));
    }

    /// With both sensors' terms along both axes, these follow the mounting.
    void read_more_quads() {
        // h0 and h1 are the offsets of each sensor's first-order term, with the second-order term
        // three bytes on. No project gain is applied; run calls this for project 54 alone, whose
        // gain is 1.
        const auto read = [this](std::size_t h0, std::size_t h1, float* x, float* y) {
            for (unsigned order = 0; order < 2; ++order) {
                const Pair terms = by_axis(single(f24, data_, h0 + 3 * order),
                                           single(f24, data_, h1 + 3 * order), true);
                x[order] = terms[0] * record_.calFudgeFactor * 256 / alignment_.couplingHx[0];
                y[order] = terms[1] * record_.calFudgeFactor * 256 / alignment_.couplingHx[1];
            }
        };
        read(128, 134, record_.gld_H0_quad_y, record_.gld_H1_quad_y);
        read(140, 122, record_.gld_H0_quad_x, record_.gld_H1_quad_x);
    }

    // The tables hold a pair of values for each stop; this picks one value of each pair.
    static QuadParams column(Bytes table, unsigned which) {
        QuadParams values;
        for (unsigned stop = 0; stop < OIS_STOPS; ++stop)
            values[stop] = static_cast<float>(at_stop(table, stop, which));
        return values;
    }

    // ComputeHardStop is given the record as well, so the gains and angles must be in it by now.
    // The centre gets the sensors' signs and order to agree with them.
    void compute_stops(StopRule rule, const QuadParams (&drive)[2], Bytes readings,
                       std::int32_t* stops) const {
        const Pair centre = by_axis(block_.centre(0), block_.centre(1), true);
        std::ranges::copy(alignment_.ComputeHardStop(record_, rule, centre, drive,
                                                     {column(readings, 0), column(readings, 1)}),
                          stops);
    }

    /// The factory drove each coil fully toward the stop.
    void read_hard_stops(StopRule rule) {
        // The stops come in the order +x, -x, +y, -y. A coil at 120 degrees has a negative cosine
        // and a positive sine, so its drives are -full, +full, +full, -full.
        const auto drive = [this](unsigned coil) {
            const float x = cosine(record_.radiansFromXtoB[coil]) < 0 ? -full_drive : full_drive;
            const float y = sine(record_.radiansFromXtoB[coil]) < 0 ? -full_drive : full_drive;
            return QuadParams{x, -x, y, -y};
        };
        compute_stops(rule, {drive(0), drive(1)}, block_.stop_readings(), record_.hardStop);
    }

    void read_contact_stops(StopRule rule) {
        // Here the drives are stored rather than assumed: the first 16 bytes hold them, the other
        // 16 the readings.
        const Bytes drives = data_.from(appendix_.contacts());
        compute_stops(rule, {column(drives, 0), column(drives, 1)},
                      drives.from(contacts_length / 2), record_.contactHardStop);
        record_.videoHardStopMargin = module_.project == 35 ? 35 : 25;
        if (!module_.is({.project = 35, .version = 27}) ||
            !camera::board_traits().modules_are_narrow)
            return;
        // In 256ths and in the order of the stops. A positive stop of 25600 becomes 23040, a
        // negative one of -25600 becomes -20480, so both move toward the centre.
        constexpr int inward[] = {-10 * 256, 20 * 256, -10 * 256, 20 * 256};
        for (unsigned stop = 0; stop < OIS_STOPS; ++stop)
            record_.contactHardStop[stop] += inward[stop];
        set_flag(record_, OIS_CAL_DYNAMIC_STOP_BUFFER, true);
    }

    void read_gel() {
        // Cleared first, so that a one-term gel leaves zeros in the fields of the second term.
        record_.viscoElastic[0] = record_.viscoElastic[1] = {};
        record_.viscoElasticOrder = appendix_.gel_terms;
        record_.useViscoResFreq = appendix_.gel_terms == 2;
        if (appendix_.gel_terms == 0) return;
        decode(gel_first_term, data_.from(appendix_.gel()), record_);
        if (appendix_.gel_terms == 2) decode(gel_second_term, data_.from(appendix_.gel()), record_);
        // One temperature is stored for the gel, and both axes get it.
        record_.viscoElastic[0].temp = record_.viscoElastic[1].temp =
            single(f16, data_, appendix_.gel_temperature());
    }

    const Bytes data_;
    const Block block_;
    const Appendix& appendix_;
    const bool is_first_; ///< under header revision 1
    const Module module_;
    const Project& project_;
    const HallAlignment alignment_;
    sOisCalData& record_;
};

void list_gel(const Section& section) {
    const auto& appendix = section.Body<Appendix>();
    const unsigned revision = section.revision.number;
    if (appendix.gel_terms == 0 || revision == 10 || revision == 17) return;
    const unsigned first_listed = revision == 9 ? 1 : 0;
    // Revision 9 lists its second term only, which begins 16 bytes into the gel and prints with a
    // 2 after the name. The resonance values are not listed.
    for (unsigned term = first_listed; term < appendix.gel_terms; ++term)
        for (std::size_t at = appendix.gel() + 16 * term;
             const char* const name : {"tau_x", "rho_x", "tau_y", "rho_y"}) {
            section.Printer()("  gld_ViscoElastic_%s%s = %.3f\n", name, term == 0 ? "" : "2",
                              f32.read(section.data, at));
            at += f32.bytes;
        }
    section.Printer()("  gld_ViscoElastic_temp  = %.1f\n",
                      f16.read(section.data, appendix.gel_temperature()));
}

void recal_created(const Section& section) {
    // A high digit of zero is not a revision in the table, so such a section gets here by way of
    // corrected_revision.
    if (section.data[0] >> 4 == 0)
        CLogger::Print(
            "%s C5.0 HK module revision is written incorrectly as 0x%x, changing to 0x4\n",
            section.revision.name, 0);
}

} // namespace

const Kind kind = {.tag = "GldCal",
                   .member = "pNVMParserGaldrinCal",
                   .pointer = "pGaldrinCal",
                   .listing = "  pGaldrinCal          %p / %3d\n",
                   .revisions = stabiliser_revisions,
                   .mask = 0x7F,
                   .info = list_gel};
// The revision is in the high four bits of the first byte, hence the shift: 0x40 is revision 4,
// while 0x04 reads as 0 and needs corrected_revision.
const Kind recal_kind = {.tag = "GldReCal",
                         .member = "pNVMParserGaldrinReCal",
                         .pointer = "pGaldrinReCal",
                         .listing = "  pGaldrinReCal         %p / %3d\n",
                         .revisions = recal_revisions,
                         .shift = 4,
                         .created = recal_created};

// A stated revision is returned unchanged. For a zero, project 44 with build 80 gets revision 4,
// and other modules get 0 again.
std::uint8_t corrected_revision(const CNVMParserBase& parser, Bytes section) {
    if (const std::uint8_t stated = recal_kind.revision_of(section, 2); stated != 0) return stated;
    CLogger::Print("%s: %s: hack for C5.0 HK module\n", parser.NameGet(), "ParseData");
    if (const Module module = parser.Module(); !module.is({.project = 44, .build = 80})) {
        CLogger::Print("Unexpected build info for GaldrinReCal on project %#x\n", module.project);
        return 0;
    }
    CLogger::Print("%s Forcing V4 version of GaldrinReCal parser\n", "ParseData");
    return 4;
}

// Both refusals come before the first write, so an unsupported section leaves the record
// untouched.
Status GetOISCalData(const Section& section, const Section* recal, sOisCalData& record) {
    const Module module = section.Module();
    const bool is_first = section.IsUnderHeader1();
    const Project* const project =
        is_first ? row_of(first_projects, module) : row_of(later_projects, module);
    // These projects are read only without contact readings: project 25 is accepted with revision
    // 4 but refused with revision 5.
    const bool lacks_contacts = module.is_of({23, 24, 25});
    if (project == nullptr || (lacks_contacts && section.Body<Appendix>().has_contacts))
        return section.Unsupported("GetOISCalData");
    // Must be set before run, because choose_controllers picks by this number.
    record.focusActuatorID = static_cast<std::uint8_t>(section.parser.GetBuildInfoActuator());
    // A null recal becomes an empty block, whose has_ functions are asked before its values are
    // read.
    SectionReader(section, *project, record).run(ReCalBlock(recal ? recal->data : Bytes()));
    return 0;
}

void GetAPSCalData(const Section& section, sApsCalData& record) {
    decode(aps::stabiliser_bias, section.data, record);
}

} // namespace nvm::galdrin
