// Phase detection leads the lens, with all that lies between the sensor and the lens's actuator.

#include "camera/test/loop.h"

#include "camera/filters/Algorithm/PDAF/demo/PhaseFinder.h"

#include <cstdio>

namespace camera::test {

namespace {

using chip::CameraSystem, demo::PhaseFinder, demo::Viewfinder;

/// From the start of the stream until the lens is at the first card.
bool begins(PhaseFinder& it, CameraSystem& system, float metres, bool with_help = true) {
    // The order counts: the card stands there before the stream starts, and phase detection leads
    // only once the finder has started. The first step that fails ends it.
    it.show_card(metres);
    return system.camera.start(1 << Viewfinder::wide) && it.start() &&
           it.lead_by_phase(with_help) && it.comes_to(metres, 60);
}

bool goes_straight(CameraSystem& system) {
    PhaseFinder it(system);
    if (!begins(it, system, 2)) return false;
    // There and back, so that the lens is tried in both directions.
    for (const float metres : {0.3f, 2.0f}) {
        const double from = it.section.lensPosition, way = it.position_for(metres) - from;
        it.show_card(metres);
        // `way` has a sign, so one test serves both directions. From 100 with 50 to go, the first
        // step must reach at least 140; from 150 with -50 to go, at most 110. A second step must
        // end within 4 of the goal, and there may be no search.
        if (!it.comes_to(metres, 10) || it.searched || it.path.size() > 4 ||
            (it.path[1] - from) / way < 0.8 ||
            (it.path.size() > 2 && std::abs(it.path[2] - from - way) > 4))
            return false;
    }
    return it.stop();
}

bool goes_without_help(CameraSystem& system) {
    PhaseFinder it(system);
    if (!begins(it, system, 2, false)) return false;
    it.show_card(0.3f);
    // Only the arrival without a search is asked for here, not the shape of the path, and the
    // limit is 15 where goes_straight() has 10.
    return it.comes_to(0.3f, 15) && !it.searched && it.stop();
}

bool locks(CameraSystem& system) {
    PhaseFinder it(system);
    if (!begins(it, system, 2)) return false;
    for (const std::uint32_t id : {7, 8}) {
        // The first round locks at 0.3 and then moves the card to 0.2. The second finds the card
        // there with the lens still held at 0.3, so its new id must set the lens free for one more
        // move before it is locked again.
        const float here = id == 7 ? 0.3f : 0.2f, there = id == 7 ? 0.2f : 0.3f;
        it.show_card(here);
        // Arriving isn't enough: after 20 more pictures the section must name this very request.
        if (!it.focus({.focusPixelsEnable = 1, .lock = 1, .time = 500, .id = id}) ||
            !it.comes_to(here, 20) || !it.pass(20) || it.section.focusNowRequest != id)
            return false;
        it.show_card(there);
        // The card has gone, yet the lens must still be sharp for where it was.
        if (!it.pass(20) || !it.is_sharp(here)) return false;
    }
    return it.stop();
}

/// A phase tells nothing when the lens is too far away.
bool searches_from_afar(CameraSystem& system) {
    PhaseFinder it(system);
    if (!begins(it, system, 3)) return false;
    it.show_card(0.15f);
    // Both marks are needed: the phase must have had nothing to say, and a search must have taken
    // over. That takes longer, hence the limit of 150.
    if (!it.comes_to(0.15f, 150) || !it.searched || !it.without_data) return false;
    it.show_card(0.2f);
    // From 0.15 to 0.2 the lens is near enough for the phase, so this card must be reached without
    // a search.
    return it.comes_to(0.2f, 40) && !it.searched && it.stop();
}

bool taps_pick_their_cards(CameraSystem& system) {
    using namespace chip;
    constexpr float near = 0.3f, far = 1;
    system.board.scene().surfaces =
        subjects::wall(10) + subjects::textured_card(Area::around(-0.35f, 0, 0.68f, 1), near) +
        subjects::textured_card(Area::around(0.35f, 0, 0.68f, 1), far);
    PhaseFinder it(system);
    sCIspCmdVemraChAFWindowWeightSet weights = {};
    // The other weights stay 0, so the first window alone decides.
    weights.value[0] = 1;
    if (!system.camera.start(1 << Viewfinder::wide) || !it.start() || !it.lead_by_phase(true) ||
        !it.tell<CISP_CMD_VEMRA_CH_AF_WINDOW_WEIGHT_SET>(weights))
        return false;
    // The same windows must pick the same cards when the factor is doubled.
    for (const std::uint16_t zoom : {0x400, 0x800}) {
        if (!it.tell<CISP_CMD_CH_ZOOM_FACTOR_SET>({.value = zoom})) return false;
        // With a width of 120 the windows end at 120, 1000, 420 and 720, so none crosses 500,
        // where the near card gives way to the far one. Each tap changes sides, also from one zoom
        // to the next, so a lens that stays where it is fails.
        for (const std::uint16_t x : {0, 880, 300, 600}) {
            const sCIspRectNormalized window = {x, 450, 120, 120};
            if (!it.tell<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>({.window = window}) ||
                !it.comes_to(x < 500 ? near : far, 30))
                return false;
        }
    }
    return it.stop();
}

/// Phase detection has a state only for cameras that work. It is in the pictures some frames later.
bool two_cameras_share_the_work(CameraSystem& system) {
    constexpr std::uint32_t rule_property = 0x784;
    constexpr std::uint32_t rate = 30 << 8;     // one ISP can't keep up with 30 and 60 whole frames
    constexpr unsigned patience = 12, sure = 3; // pictures
    struct Rule {
        const char* name;
        std::uint32_t value;
        bool wide_works, tele_works;
    };
    // Each differs from the one before. Two cameras that aren't in step are both masters.
    constexpr Rule rules[] = {
        {"MASTER_ONLY", 0, true, true}, {"WIDE_ONLY", 1, true, false}, {"ANY", 4, true, true},
        {"TELE_ONLY", 2, false, true},  {"ALL", 5, true, true},        {"NONE", 3, false, false},
        {"WIDE_MASTER", 6, true, true},
    };
    PhaseFinder first(system), second(system, Viewfinder::tele);
    system.board.show_focus_pixels(0); // who works doesn't depend on what there is to see
    // Equal limits pin the tele camera to one rate, while the wide one keeps its own.
    if (!system.camera.start(1 << Viewfinder::wide | 1 << Viewfinder::tele) || !first.start() ||
        !second.start() || !second.tell<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>({.value = rate}) ||
        !second.tell<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>({.value = rate}) ||
        !first.use_focus_pixels() || !second.use_focus_pixels())
        return false;
    for (const Rule& rule : rules) {
        // The rule is told to the first camera only, but must hold for both.
        if (!first.tell<CISP_CMD_CH_PROPERTY_WRITE>(
                {.property = rule_property, .value = rule.value}))
            return false;
        std::printf("  %-12s", rule.name);
        unsigned agreed = 0;
        for (unsigned i = 0; i < patience && agreed < sure; ++i) {
            if (!first.pass(1)) return false;
            const auto wide = first.section.pdafState, tele = second.section.pdafState;
            std::printf(" %u%u", wide, tele);
            // A rule has to be seen in 3 pictures in a row, and one that disagrees starts the
            // count again. Agreement from the 10th picture on is just in time for the limit of 12;
            // from the 11th it is too late.
            agreed =
                (wide != 0) == rule.wide_works && (tele != 0) == rule.tele_works ? agreed + 1 : 0;
        }
        std::printf("\n");
        if (agreed < sure) return false;
    }
    return second.stop() && first.stop();
}

/// It may creep up to the last position, but doesn't hunt for it.
bool rests_at_the_card(CameraSystem& system) {
    PhaseFinder it(system);
    if (!begins(it, system, 2)) return false;
    for (const float metres : {0.5f, 0.3f, 0.25f}) {
        it.show_card(metres);
        if (!it.comes_to(metres, 12)) return false;
        // Forgets the way to the card, so that only what the lens does after its arrival is
        // judged.
        it.path.clear();
        // At most 3 more positions, all in one direction: 120, 121, 122 passes, but 120, 121, 120
        // is hunting. A lens that doesn't move leaves an empty path, which passes too.
        if (!it.pass(20) || it.path.size() > 3 ||
            !(std::ranges::is_sorted(it.path) || std::ranges::is_sorted(it.path, std::greater())))
            return false;
    }
    return it.stop();
}

constexpr Loop phase_loops[] = {
    {"TheLensGoesStraightToTheCard", goes_straight},
    {"TheFirmwareMeasuresByItself", goes_without_help},
    {"TheLensRestsAtTheCard", rests_at_the_card},
    {"ALockedLensStays", locks},
    {"ASearchHelpsFromAfar", searches_from_afar},
    {"TapsPickTheirCards", taps_pick_their_cards},
    {"TwoCamerasShareTheWork", two_cameras_share_the_work},
};

} // namespace

// The span takes its length from the table, so a new loop needs only a line there.
const std::span<const Loop> loops = phase_loops;

} // namespace camera::test
