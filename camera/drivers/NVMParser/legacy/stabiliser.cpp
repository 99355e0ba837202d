#include "camera/drivers/NVMParser/legacy/stabiliser.h"

#include "camera/drivers/NVMParser/blocks/angles.h"
#include "camera/drivers/NVMParser/blocks/colour.h"
#include "camera/drivers/NVMParser/blocks/stabiliser.h"

namespace nvm::galdrin {

namespace {

/// One design of the stabiliser, as one generation of the parser reads it. Pairs are by axis.
struct Design {
    int project;
    unsigned hall[2]; ///< which sensor measures the axis
    int sign[2];      ///< and in which direction
    float gain_factor;
    int coupling_sign[2];
    int field_at_stop[OIS_STOPS][2]; ///< how the coil's field counts in the readings there
};

// clang-format off
constexpr Design first_designs[] = {
    {23, {1, 0}, {+1, -1}, 1.22f, {+1, -1}, {{+1, +1}, {-1, -1}, {-1, +1}, {+1, -1}}},
    {24, {0, 1}, {-1, +1}, 1.22f, {-1, +1}, {{+1, +1}, {-1, -1}, {-1, -1}, {+1, +1}}},
};
constexpr Design later_designs[] = {
    {23, {1, 0}, {+1, -1}, 1.22f, {+1, +1}, {{+1, -1}, {-1, +1}, {-1, -1}, {+1, +1}}},
    {24, {0, 1}, {-1, +1}, 1.0f,  {+1, +1}, {{ 0, -1}, { 0, +1}, {+1,  0}, {-1,  0}}},
    {25, {0, 1}, {+1, +1}, 1.22f, {-1, +1}, {{+1, +1}, {-1, -1}, {-1, +1}, {+1, -1}}},
};
/// By generation, design (23 to 25) and actuator (1, 2, any other).
constexpr std::uint8_t controllers[4][3][3] = {
    {{ 7,  7,  7}, { 8,  8,  8}, {}},
    {{ 8,  8,  8}, { 7,  7,  7}, { 8, 8, 8}},
    {{15, 12, 11}, {19, 17, 16}, {10, 9, 9}},
    {{15, 13, 13}, {19, 17, 17}, {10, 9, 9}},
};
// clang-format on

class LegacyDecoder {
  public:
    LegacyDecoder(unsigned generation, Bytes block, Bytes recal, const Design& design,
                  const Module& module, sOisCalData& record)
        : generation_(generation), block_(block), recal_(recal), design_(design), module_(module),
          record_(record) {}

    /// `extension` may be empty.
    void run(Bytes extension) {
        read_centres();
        if (generation_ >= 2) read_focus_coupling();
        for (unsigned axis = 0; axis < 2; ++axis) {
            read_gains(axis);
            if (extension) read_extended_gains(extension, axis);
        }
        if (!extension && generation_ >= 3)
            for (float* const quad : {record_.gld_H0_quad_y, record_.gld_H1_quad_x,
                                      record_.gld_B1_quad_y, record_.gld_B2_quad_x})
                quad[0] = quad[1] = 0;
        for (unsigned stop = 0; stop < OIS_STOPS; ++stop)
            record_.hardStop[stop] = hard_stop(stop);

        const unsigned actuator = record_.focusActuatorID;
        record_.controllerVersion = controllers[generation_ - 1][design_.project - 23]
                                               [actuator == 1 || actuator == 2 ? actuator - 1 : 2];
        set_flag(record_, OIS_CAL_STOP_DETECTION, design_.project != 25);
    }

  private:
    float signed_for(unsigned axis, float value) const {
        return design_.sign[axis] < 0 ? -value : value;
    }

    void read_centres() {
        // One plant's second station measured the centres of its first build wrongly.
        const bool is_wrong = module_.is_of({23, 24}) && module_.is({.build = 0x50, .plant = 2});
        const bool again = recal_.has_centres() && !is_wrong;
        for (unsigned axis = 0; axis < 2; ++axis) {
            const unsigned hall = design_.hall[axis];
            const double centre =
                signed_for(axis, again ? recal_.centre(hall) : block_.centre(hall));
            record_.neutralHallPosition[axis] =
                whole((again && generation_ >= 2 ? std::trunc(centre) : centre) * 256);
        }

        float& fudge = record_.calFudgeFactor;
        if (generation_ <= 2 && !again)
            fudge = 1;
        else if (generation_ == 2)
            fudge = design_.project == 23 ? 0.9637f : design_.project == 25 ? 0.9794f : 1;
        else if (generation_ == 3 && design_.project == 24 && module_.plant == 2)
            fudge = 0.87f;
    }

    void read_focus_coupling() {
        for (unsigned axis = 0; axis < 2; ++axis) {
            const unsigned hall = design_.hall[axis];
            record_.gld_BzH_emCoupling_n[axis] =
                signed_for(axis, block_.focus_coupling(hall, false));
            record_.gld_BzH_emCoupling_p[axis] =
                signed_for(axis, block_.focus_coupling(hall, true));
        }
        if (generation_ == 4 && design_.project == 24) drop_unusable_couplings(module_, record_);
    }

    void set_angles_and_coupling(unsigned axis, const Element& hall, const Element& coil,
                                 int sign) {
        const float k = record_.calFudgeFactor, c = block_.coupling(design_.hall[axis], axis);
        const float coupling = hall.gain / k / (coil.gain / k) * (1 - c);
        record_.emCoupling[axis] = whole(double{coupling} * 65536 * sign);
        const double turn = design_.sign[axis] < 0 ? -std::numbers::pi : 0;
        record_.radiansFromXtoH[axis] = static_cast<float>(radians(hall.angle) + turn);
        record_.radiansFromXtoB[axis] = static_cast<float>(radians(coil.angle));
    }

    void read_gains(unsigned axis) {
        const Element hall = block_.hall(design_.hall[axis]), coil = block_.coil(axis);
        const float k = record_.calFudgeFactor, c = block_.coupling(design_.hall[axis], axis);
        record_.hToMicrons[axis] = whole(65536.0 / (hall.gain / k * c) * design_.gain_factor);
        record_.micronsToB[axis] =
            static_cast<std::int16_t>(whole(coil.gain / k / design_.gain_factor * 256));
        set_angles_and_coupling(axis, hall, coil, design_.coupling_sign[axis]);
    }

    /// Only tele modules have them, and there H0 measures X.
    void read_extended_gains(Bytes extension, unsigned axis) {
        const Element hall = extended_hall(extension, axis), coil = extended_coil(extension, axis);
        const float k = record_.calFudgeFactor, c = block_.coupling(axis, axis);
        record_.hToMicrons[axis] = whole(65536 / (c * (hall.gain / k)));
        record_.micronsToB[axis] = static_cast<std::int16_t>(whole(coil.gain / k * 256));
        for (unsigned order = 0; order < 2; ++order) {
            (axis == 0 ? record_.gld_B1_quad_y : record_.gld_B2_quad_x)[order] =
                coil.quad[order] * k * 256;
            (axis == 0 ? record_.gld_H0_quad_y : record_.gld_H1_quad_x)[order] =
                hall.quad[order] * k * signed_for(axis, 256) / c;
        }
        set_angles_and_coupling(axis, hall, coil, +1);
    }

    /// A sensor's reading at a stop, from the centre and without the coil's field.
    std::int32_t count(unsigned stop, unsigned axis) const {
        const unsigned hall = design_.hall[axis];
        const double centre = generation_ == 4 ? whole(signed_for(axis, block_.centre(hall)))
                                               : record_.neutralHallPosition[axis] / 256;
        const double reading = design_.sign[axis] * at_stop(block_.stop_readings(), stop, hall);
        const double field = static_cast<float>(record_.emCoupling[axis]) * full_drive;
        return whole(reading - centre + design_.field_at_stop[stop][axis] * field / 65536);
    }

    std::int32_t hard_stop(unsigned stop) const {
        const bool along_x = stop < OIS_STOP_PY;
        std::int32_t counts[2];
        float shares[2];
        double gains[2], position = 0;
        for (unsigned axis = 0; axis < 2; ++axis) {
            counts[axis] = count(stop, axis);
            shares[axis] = (along_x ? cosine : sine)(record_.radiansFromXtoH[axis]);
            gains[axis] = record_.hToMicrons[axis] / 256.0;
            position += gains[axis] * counts[axis] * shares[axis];
        }
        if (design_.project != 24 || generation_ < 3) return whole(outward(position, stop));

        // In the tele module the other axis's sensor feels the position, too.
        const unsigned own = along_x ? 0 : 1, other = 1 - own;
        const float* const quad = along_x ? record_.gld_H1_quad_x : record_.gld_H0_quad_y;
        if (generation_ == 3) {
            const float u = static_cast<float>(whole(position)) / 256;
            const float correction = quad[0] * u + u * u * quad[1];
            return whole(outward(gains[own] * shares[own] * counts[own] +
                                     (gains[other] * shares[other] + correction) * counts[other],
                                 stop));
        }

        const float own_part =
            shares[own] * static_cast<float>(gains[own]) * static_cast<float>(counts[own]);
        const float gain = shares[other] * static_cast<float>(gains[other]);
        std::int32_t estimate = whole(position);
        for (int pass = 0; pass < 2; ++pass) {
            const float u = static_cast<float>(estimate) / 256 / record_.calFudgeFactor;
            // The second order doesn't count here, unless it is no number.
            const float correction = limited(quad[0] * u + u * (u * (quad[1] * 0)), gain, stop);
            estimate = whole(
                outward(own_part + (gain + correction) * static_cast<float>(counts[other]), stop));
        }
        return estimate;
    }

    const unsigned generation_;
    const Block block_;
    const ReCalBlock recal_;
    const Design& design_;
    const Module& module_;
    sOisCalData& record_;
};

const Design* design_of(unsigned generation, Module module) {
    // Projects 35 and 36 are the successors of 23 and 24.
    if (generation == 4 && module.is_of({35, 36})) module.project -= 35 - 23;
    return generation == 1 ? row_of(first_designs, module) : row_of(later_designs, module);
}

} // namespace

} // namespace nvm::galdrin

std::uint32_t nvm::read_legacy_stabiliser(const LegacyBlocks& blocks, const Module& module,
                                          std::uint32_t actuator, sOisCalData& record) {
    using namespace galdrin;
    // The second and third generation share a block, and differ in what they make of it.
    const unsigned generation = blocks.v4.galdrinCal   ? 4
                                : blocks.v2.galdrinCal ? std::min(blocks.newest, 3u)
                                                       : 1;
    const LegacyBlocks::Generation* const own[] = {&blocks.v1, &blocks.v2, &blocks.v3, &blocks.v4};
    const Bytes bytes = generation == 3 ? blocks.v2.galdrinCal : own[generation - 1]->galdrinCal;
    const Bytes recal_bytes = own[generation - 1]->galdrinReCal;
    if (!bytes) return 1;
    const Block block(bytes);
    const ReCalBlock recal(recal_bytes);

    set_flag(record, OIS_CAL_NEW_CALCULATION, true);
    set_flag(record, OIS_CAL_STOP_DETECTION, false);
    decode(trims, bytes, record);
    record.focusActuatorID = static_cast<std::uint8_t>(actuator);
    // The fourth generation may bring a factor without saying so, or leave the place empty.
    const bool is_refitted =
        recal.has_fudge_factor() || (generation == 4 && recal.fudge_factor() > 0);
    record.calFudgeFactor = is_refitted ? recal.fudge_factor() : block.fudge_factor();
    if (generation == 4 && module.is({.project = 35, .build = 0x50})) record.calFudgeFactor = 1;
    if (generation >= 3) decode(resonance, bytes, record);
    if (generation == 4 && blocks.v4.colorAFCal)
        decode(focus_resonance, blocks.v4.colorAFCal.from(52), record);

    const Design* const design = design_of(generation, module);
    if (design == nullptr) return 0;
    Bytes extension;
    if (design->project == 24 && generation == 4 && block.is_extended())
        extension = block.extension();
    if (design->project == 24 && generation == 3 && recal.has_centres() && blocks.v2.buildInfo &&
        module.build == 'B')
        extension = recal.extension();
    LegacyDecoder(generation, bytes, recal_bytes, *design, module, record).run(extension);
    return 0;
}
