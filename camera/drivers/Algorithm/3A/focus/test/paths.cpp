// Every way to focus, on either processor: the digests must agree.

#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/drivers/Algorithm/ORNAF/CORNAFWrapper.h"

#include <cstdio>

using namespace aaa;
using namespace aaa::test;

namespace {

/// Searches and tracks, with each set of modes, in matrix mode and for a face.
void scenes(Digest& digest) {
    // Bits 0 to 6 choose the modes, and bit 7 adds a face window.
    for (int bits = 0; bits < 256; ++bits) {
        const auto bit = [=](int number) { return (bits >> number & 1) != 0; };
        // Built once and used for all rounds, hence the reset and the full set of modes each time.
        static FocusRig rig(bank_modes);
        rig.core.Reset();
        rig.modes = {bit(0), bit(1), bit(2), bit(3), bit(4), bit(5), bit(6)};
        rig.core.FocusModeSet(1);
        rig.UseEarlyOut();
        FocusScene& scene = rig.scene;
        scene.thin_lens = bits % 3 == 0;
        scene.UseWindows(15);
        scene.UseGrid(0, 0, 0, 4);
        scene.UseGrid(focus::face_grid, 4, 4, 1);
        std::fill_n(scene.Header().afRoiEnable, 2, rig.modes.afTileMode);
        scene.UseBlurObject(BLURM_DEFAULT);
        if (bit(7)) scene.UseFaceWindow(2);
        for (const bool tracks : {false, true}) {
            // Spreads the sharp position over 20 to 235: bits = 10 gives 174 for the search and
            // 234 for tracking.
            scene.Place({float(20 + (bits * 37 + tracks * 60) % 216)});
            // The window that serves as the face is sharp 20 codes further on, at most at 255.
            scene.window[2].position += 20;
            digest.add(tracks ? rig.Track() : rig.Search());
            digest.add(rig.steps);
            for (const int position : rig.path)
                digest.add(position);
        }
    }
}

void phases(Digest& digest) {
    FocusRig rig;
    Random random(2);
    for (int i = 0; i < 500; ++i) {
        // Targets also fall outside the range of the lens, to cover its limits.
        const float target = random.between(-20, 280), gain = random.between(0, 1);
        rig.ExpectPhase(target, gain, s16(i % 12)).rateFactor = random.between(0, 3);
        rig.Step();
        digest.add(rig.lens, rig.out.pdafTargetFiltered);
    }
}

void slave(Digest& digest) {
    CORNAFWrapper line("ORNAFDrv", nullptr);
    const MasterSlaveAFEstimatorConfigParams params = {.modeControl = 0};
    line.Initialize(&params);
    Random random(3);
    for (int i = 1; i < 500; ++i) {
        // Integer division makes this a step: samples 100 to 199 and 300 to 399 lie 0.04 higher.
        const float master = random.between(3.97f, 4.01f), jump = i / 100 % 2 * 0.04f;
        // The points follow a line of slope 2.72 and offset -4.2 with a little noise, a thirtieth
        // apart in the last argument.
        line.Update(master, 2.72f * master - 4.2f + jump + random.between(0, 0.01f), i / 30.0f);
        digest.add(line.GetSlope(), line.GetOffset(), line.GetOffsetCovariance(),
                   line.GetMeasurementStatus());
    }
}

// The count of faults is added after all that the run itself put into the digest.
void chaos(Digest& digest) { digest.add(random_focus(1, 300, digest)); }

} // namespace

int main() {
    for (const auto& [name, run] : {std::pair{"scenes", &scenes},
                                    {"phases", &phases},
                                    {"slave", &slave},
                                    {"random", &chaos}}) {
        // A fresh digest for each group, so a mismatch tells which group differs.
        Digest digest;
        run(digest);
        std::printf("%s %08x\n", name, digest.value());
    }
    return 0;
}
