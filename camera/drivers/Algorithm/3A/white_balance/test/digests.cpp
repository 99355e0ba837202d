// Prints a digest of each kind of loop. Both processors have to agree on them.

#include "camera/drivers/Algorithm/3A/white_balance/test/rig.h"

#include <cstdio>

using namespace awb::test;

namespace {

// Runs 100 frames with a jump from 6500 K to 2856 K at frame 30, so the digest covers the settled
// state as well as the way to the new lamp.
template <typename Core>
void change_lamp(const char* name, eAWBScheme scheme, bool assisted) {
    // The rig lives in static storage, not on the stack. There is one for each core type, built
    // anew by emplace at every call, so that nothing carries over from one scheme to the next.
    static std::optional<Rig<Core>> rig;
    rig.emplace();
    rig->scene.HangChart();
    rig->core.SetScheme(scheme);
    if (assisted) {
        load_grey_band(rig->core);
        rig->core.SetFDAWBEnable(true);
        rig->core.SetFlickerAWBEnable(true);
        rig->core.SetTemporalCoherenceFilter(true);
        rig->core.SetCCMDesatForSkinEnable(true, 128);
        rig->ShowFace(1, 1, 6, 6);
    }
    for (int frame = 0; frame < 100; ++frame) {
        const bool day = frame < 30;
        rig->scene.kelvin = day ? 6500 : 2856;
        // The flicker report changes in the same frame as the lamp, so both tell the same story.
        rig->core.SetFlickerDetectionResult(day ? FLICKER_STATUS_DAYLIGHT
                                                : FLICKER_STATUS_FLICKERING,
                                            {}, day ? 32768 : 3000, day ? 10 : 90, 0);
        rig->Run();
    }
    std::printf("%-32s %08x\n", name, unsigned(rig->digest.value()));
    rig.reset();
}

template <typename Core>
void random_runs(const char* name) {
    // One rig serves all twelve seeds: each starts from the state that the last one left, and the
    // printed digest covers them together.
    static Rig<Core> rig;
    for (awb::u64 seed = 0; seed < 12; ++seed)
        if (const char* const fault = random_run(seed, rig)) std::printf("%s\n", fault);
    std::printf("%-32s %08x\n", name, unsigned(rig.digest.value()));
}

} // namespace

int main() {
    change_lamp<CAWBAFEFISKE>("grey world", AWB_SCHEME_GRAYWORLD, false);
    change_lamp<CAWBAFEFISKE>("tap", AWB_SCHEME_TAP_TO_WB, false);
    change_lamp<CAWBAFEFISKE>("histogram", AWB_SCHEME_2D_HISTOGRAM, false);
    change_lamp<CAWBAFEFISKE>("histogram with assists", AWB_SCHEME_2D_HISTOGRAM, true);
    change_lamp<CAWBAFE>("the same in the base class", AWB_SCHEME_2D_HISTOGRAM, true);
    random_runs<CAWBAFEFISKE>("random");
    random_runs<CAWBAFE>("random in the base class");
    return 0;
}
