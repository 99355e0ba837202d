// A subject moves about in the small scene, and the focus core finds it in each of its ways.

#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"

#include <cstdio>
#include <cstdlib>

using namespace aaa::test;

namespace {

/// Answers whether the lens has ended on the subject.
bool show(FocusRig& rig, bool tracks, std::initializer_list<int> subjects) {
    bool found = true;
    // Nothing puts the lens back between subjects, so each run starts where the last one ended,
    // and the order of the list decides which way the lens must go.
    for (const int subject : subjects) {
        rig.scene.Place({float(subject)});
        std::printf("  subject at %3d, %4.2f m:  %3d", subject,
                    1 / (subject * FocusScene::dioptres_a_code), rig.lens);
        // One code off still counts as found. The start was printed before this call, because the
        // call moves the lens.
        found &= std::abs((tracks ? rig.Track() : rig.Search()) - subject) <= 1;
        for (const int position : rig.path)
            std::printf(" %3d", position);
        std::printf("  (%d steps)\n", rig.steps);
    }
    return found;
}

} // namespace

int main() {
    std::puts("The lens's path, in codes from 0 (far) to 255 (10 cm).");
    std::puts("A preset search visits its list, and predicts the peak between the positions:");
    FocusRig plain;
    plain.core.PeakPredictionEnable(true);
    bool good = show(plain, false, {150});
    std::puts("With an early-out rule it stops once it is well past the peak:");
    // The rule stays with this rig, so the peak tracking at the end runs with it too.
    plain.UseEarlyOut();
    good &= show(plain, false, {100});

    std::puts(
        "An adaptive search probes for the direction, and takes steps that follow the curve:");
    FocusRig adaptive(adaptive_modes);
    adaptive.UseEarlyOut();
    // Nearer, farther, and nearer twice more, so that the probe has to find both directions.
    good &= show(adaptive, false, {150, 60, 200, 230});

    std::puts("Peak tracking climbs from where the lens is, and settles in shrinking steps:");
    good &= show(plain, true, {160, 200, 130, 50});
    return good ? 0 : 1;
}
