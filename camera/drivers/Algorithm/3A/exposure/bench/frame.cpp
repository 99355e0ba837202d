// The instructions of a frame, from SetStats to GetMetaData, and the frames that a step of the
// light takes. Fails above a tenth of a frame at 240 a second.

#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"

#include <cstdio>
#include <memory>

using namespace aaa;
using namespace aaa::test;

namespace {

constexpr u64 budget = 416'000;
/// The figures to beat: instructions on x86-64, and frames.
constexpr u64 to_beat = 66'000;
constexpr int frames_to_beat_brighter = 17, frames_to_beat_darker = 10;

/// The worst frame of a scene in which every tile is different and the light keeps changing.
bool measure(const char* name, void (*prepare)(Rig<>&), u64 most) {
    const auto rig = std::make_unique<Rig<>>();
    prepare(*rig);
    Random random(1);
    u64 worst = 0;
    for (int frame = 0; frame < 100; ++frame) {
        if (frame % 10 == 0) rig->scene.lux = exponential2(random.between(6, 14));
        for (auto& row : rig->scene.surface)
            for (chip::Rgb& patch : row)
                patch = chip::grey(exponential2(random.between(-4, 2)));
        rig->scene.Shoot();
        worst = std::max(worst, instructions_of([&] { rig->Iterate(); }));
        rig->Send();
    }
    std::printf("%-50s %9u %9u\n", name, u32(worst), u32(most));
    return worst <= most;
}

bool settle(const char* name, float factor, int most) {
    const auto rig = std::make_unique<Rig<>>(2000);
    rig->Frames(12);
    rig->scene.lux *= factor;
    int frames = 1;
    while (rig->Frame(), !rig->result.isStable && frames <= most)
        ++frames;
    std::printf("%-50s %9d %9d\n", name, frames, most);
    return frames <= most;
}

void ten_faces(Rig<>& rig) {
    sCIspFDProcFaceDescr faces[10];
    for (int i = 0; i < 10; ++i)
        faces[i] = SmallScene::Face(i, i % 5 * 2, 6, 7);
    rig.core.SetMeteringMode(METERING_MODE_FACES);
    rig.SetFaces(faces);
    rig.scene.stage = {0.5f, true};
}

} // namespace

int main() {
    std::printf("%-50s %9s %9s\n", "instructions of the worst frame", "", "to beat");
    bool met = measure(
        "plain", [](Rig<>&) {}, to_beat);
    met &= measure(
        "with outlier clipping", [](Rig<>& rig) { rig.core.SetOutlierClipCount(20); }, budget);
    met &= measure("with ten faces and a stage", ten_faces, budget);
    std::printf("\n%-50s %9s %9s\n", "frames until it is stable", "", "to beat");
    met &= settle("four times the light", 4, frames_to_beat_brighter);
    met &= settle("a quarter of the light", 0.25f, frames_to_beat_darker);
    std::printf("\na core takes %zu bytes\n", sizeof(CAEAFE));
    return met ? 0 : 1;
}
