// What a frame costs the core, from SetStats to GetMetaData, and how soon it follows a new lamp.

#include "camera/drivers/Algorithm/3A/white_balance/test/rig.h"

#include <cstdio>

using namespace awb;
using namespace awb::test;

namespace {

constexpr u64 share = 833'000; ///< a tenth of a frame at 120 a second, one instruction a nanosecond
constexpr u64 to_beat = 345'000; ///< counted on x86-64

// Empty until start() builds it, and rebuilt there for each measurement, so that no run inherits
// the state of the one before.
std::optional<Rig<>> rig;

struct Cost {
    u64 mean, most;
    int frames; ///< until it was stable
};

/// A real scene's noise leaves no bin empty, and empty bins are cheap.
void fill_every_bin() {
    u32* const counts = rig->scene.At<u32>(rig->scene.Header().ColorHistOffset());
    for (std::size_t bin = 0; bin < FE_COLOR_HISTOGRAM_SIDE * FE_COLOR_HISTOGRAM_SIDE; ++bin)
        counts[bin] += 1;
}

void start() {
    rig.emplace();
    rig->scene.HangChart();
}

// Switches the scene to 2850 K and runs frames until the result is stable, at least one and at
// most 300. The rig has to be set up before, and the work must leave rig->result.stable up to
// date, because the loop reads it after each frame.
template <typename Work>
Cost change_lamp(Work frame) {
    rig->scene.kelvin = 2850;
    Cost cost = {};
    do {
        rig->scene.Shoot();
        fill_every_bin();
        // Only the work itself is counted: shooting the scene and filling its bins stay outside.
        const u64 instructions = aaa::test::instructions_of(frame);
        // Holds the sum until the division after the loop turns it into the mean.
        cost.mean += instructions;
        cost.most = std::max(cost.most, instructions);
    } while (++cost.frames < 300 && !rig->result.stable);
    cost.mean /= u64(cost.frames);
    return cost;
}

Cost plain(eAWBScheme scheme, bool greyBand) {
    start();
    if (greyBand) load_grey_band(rig->core);
    rig->StartHistogram();
    rig->core.SetScheme(scheme);
    return change_lamp([] { rig->Process(); });
}

Cost with_everything() {
    start();
    CAWBAFEFISKE& core = rig->core;
    load_grey_band(core);
    core.SetFDAWBEnable(true);
    core.SetFlickerAWBEnable(true);
    core.SetSpatialCCMEnable(true);
    core.SetCCMDesatForSkinEnable(true, 128);
    core.SetTemporalCoherenceFilter(true);
    rig->scene.channels_in_sync = 3;

    sCIspFDProcDescr descr = {};
    descr.faceCount = FD_FACE_COUNT_MAX;
    sCIspFDProcFaceDescr faces[FD_FACE_COUNT_MAX];
    for (int i = 0; i < int(std::size(faces)); ++i) {
        // Places step by 3 five times, then start again 11 further on: face 7 gets 6 and 11. The
        // scene and the descriptors are given the same numbers, so that both speak of the same
        // faces.
        rig->ShowFace(i % 5 * 3, i / 5 * 11, 4, 5);
        faces[i] = ColourScene::Face(i % 5 * 3, i / 5 * 11, 4, 5);
    }
    core.SetFaceData(descr, faces);
    rig->StartHistogram();

    static SensorConfigAWBParams slave;
    slave.colorConfig = slaveCameraColorConfigDefault;
    int left = 80; // the coherence filter may call the first frames stable
    return change_lamp([&] {
        core.SetFlickerDetectionResult(FLICKER_STATUS_FLICKERING, {}, 3000, 90, 0);
        rig->Process();
        rig->host.slaveCount = 0;
        core.ProcessMatchSlaveAWB(1, slave, rig->result.slaves[1], &rig->host);
        // Overrides the core's own verdict: false for 79 frames and true on the 80th, so that
        // change_lamp runs exactly 80.
        rig->result.stable = --left == 0;
    });
}

void print(const char* name, Cost cost, const char* beside = "", u64 figure = 0) {
    std::printf("%-52s %8u %8u", name, unsigned(cost.mean), unsigned(cost.most));
    if (figure != 0) std::printf("   %s %u", beside, unsigned(figure));
    std::printf("\n");
}

} // namespace

int main() {
    const Cost histogram = plain(AWB_SCHEME_2D_HISTOGRAM, false), everything = with_everything();
    std::printf("%-52s %8s %8s\n", "instructions a frame, while the lamp changes", "mean", "most");
    print("grey world", plain(AWB_SCHEME_GRAYWORLD, false));
    print("histogram", histogram, "to beat:", to_beat);
    print("histogram with masks and tints", plain(AWB_SCHEME_2D_HISTOGRAM, true));
    print("the same with ten faces, all assists and a slave", everything, "at most", share);
    std::printf(
        "from 6,500 to 2,850 K the histogram is stable after %d frames; to beat: 72 to 81\n",
        histogram.frames);
    std::printf("a core takes %u bytes\n", unsigned(sizeof(CAWBAFEFISKE)));
    // The exit code judges the worst frame with everything on, but the mean of the plain
    // histogram. The number of frames is only printed.
    return everything.most <= share && histogram.mean <= to_beat ? 0 : 1;
}
