/*
 * Drives the focus core through random scenes, settings, modes and interruptions, and counts what
 * must never happen. Each round chooses all of these, starts a kind of focus, sometimes interrupts
 * it and then lets it finish. A hook around each frame may spoil the statistics first, and
 * afterwards restores the header and adds the results to the digest. All choices come from one
 * seeded generator, so adding, dropping or reordering a draw changes everything after it, and the
 * digest too.
 */
#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"

namespace aaa::test {

namespace {

class Chaos {
  public:
    Chaos(u64 seed, Digest& digest) : random_(seed), digest_(digest) {
        rig_.core.SetPeakTrackingSpeedTable(&speeds_);
        // Statistics are spoiled after the scene has filled them and before the core reads them.
        // The header is put right straight afterwards, ahead of the next frame.
        rig_.around = [this](const auto& work) {
            if (noisy_) SpoilStatistics();
            work();
            SpoilHeader(false);
            digest_.add(rig_.out.lensPosition, rig_.out.done, u64(rig_.host.weightedScore));
            // A position beyond the last code is a fault.
            faults_ += rig_.out.lensPosition > focus::last_code;
        };
    }

    int Run(int rounds) {
        for (int round = 0; round < rounds; ++round) {
            // With 300 rounds this is round 37, so the core runs both without and with its history
            // buffers.
            if (round == rounds / 8) rig_.core.AllocateAFHistoryBuffers(1);
            if (OneIn(20)) rig_.core.Reset();
            ChooseScene();
            ChooseSettings();
            ChooseModes();
            Start();
            // A change in whatever state a few steps have reached.
            if (OneIn(3)) {
                rig_.Finish(random_.below(24));
                Interrupt();
            }
            rig_.Finish();
            // A focus that is still busy after Finish() counts as a fault.
            faults_ += rig_.Busy();
        }
        return faults_;
    }

  private:
    bool OneIn(u32 count) { return random_.below(count) == 0; }
    /// Mostly below `usual`; now and then 0, or anything.
    u32 Value(u32 usual) {
        return OneIn(12) ? 0 : OneIn(12) ? random_.next() : random_.below(usual);
    }
    u16 Half(u32 usual) { return u16(Value(usual)); }
    u8 Byte(u32 usual) { return u8(Value(usual)); }
    // One time in eight the bits themselves are random, which can give a NaN, an infinity or a
    // tiny number.
    float Real(float usual) {
        return OneIn(8) ? std::bit_cast<float>(Value(2)) : random_.between(0, usual);
    }

    /// No thin lens: the last bit of its scores depends on the C library.
    void ChooseScene() {
        FocusScene& scene = rig_.scene;
        scene.Place({random_.between(-40, 300), OneIn(5) ? 0 : random_.between(0, 1)});
        scene.window[random_.below(16)].position = random_.between(0, 255);
        // From no window to all 16, with 15 more often than the rest.
        scene.UseWindows(OneIn(4) ? 15 : random_.below(17));
        StatsView::Header& head = scene.Header();
        const sStatSize tiny = {Half(9),
                                Half(9)}; // apart: compilers differ in which side comes first
        head.afWindowSize[random_.below(16)] = tiny;
        head.afExtensions[2] = Half(2);
        head.faceAFSize = head.floatingAFSize = {};
        if (OneIn(3)) scene.UseFaceWindow(Half(16));
        head.floatingAFWindow = Half(64);
        std::ranges::fill(head.afRoiEnable, 0);
        // The draw is part of the condition, so a grid is only used when those before it are.
        for (std::size_t grid = 0; grid < focus::tile_grids && OneIn(3); ++grid) {
            scene.UseGrid(grid, 0, 0, 1 + random_.below(5));
            // Set after UseGrid(), so that the count and one corner may disagree with the rest of
            // the grid.
            head.afRoi.cellCount[grid] = Value(18);
            head.afRoi.corner[random_.below(4)].y[grid][0] = Value(20);
        }
        scene.blur = {};
        for (const eBlurMObject object : {BLURM_DEFAULT, BLURM_FD, BLURM_TTF, BLURM_OTHER})
            if (OneIn(2)) scene.UseBlurObject(object);
        if (OneIn(8)) scene.blur.frame.levels[1].maxTilesX[random_.below(4)] = Real(9);
        if (OneIn(16)) scene.blur.frame.useLvl = Byte(4);
        noisy_ = OneIn(3);

        sAFMetaData& af = scene.meta.af;
        // The narrowing cast also lets negative steps through.
        for (s16* const step : {&af.afStepSizeFine, &af.afStepSizeMedium, &af.afStepSizeCoarse})
            *step = s16(Value(60));
        af.apsSensitivity = Real(3);
        af.apsLogicalPosition = s32(Value(256));
        scene.meta.frameRate = Half(65536);
        scene.meta.ae.luxLevel = Half(30);
    }

    void SpoilStatistics() {
        FocusScene& scene = rig_.scene;
        for (std::size_t window = 0; window < focus::max_places; ++window)
            for (u32& word : std::span(reinterpret_cast<u32*>(&scene.WindowStats(window)),
                                       sizeof(_AF_Stat_Elem_Esko) / sizeof(u32)))
                word = random_.next() >> random_.below(32);
        for (sBlurMTileScores& tile : scene.blur.tiles)
            for (float* const measure :
                 {tile.sharpnessL1, tile.sharpnessL2, tile.blurConf, tile.blurExtent})
                measure[random_.below(4)] = Real(2);
        // Adds 1 in about one frame of five, so the position noted in the blur frame may disagree
        // with that of the lens.
        scene.blur.frame.lensPosition += OneIn(5);
        scene.Header().faceAFStartX += OneIn(9);
        scene.down = _sVector3d{Real(1), Real(1), Real(1)};
        SpoilHeader(OneIn(10));
    }

    /// Only while the core looks: the scene itself trusts its header.
    void SpoilHeader(bool spoils) {
        StatsView::Header& head = rig_.scene.Header();
        head.misc.offset = spoils ? Value(1 << 17) : misc_offset_;
        head.denseGrid.endX = spoils ? s32(Value(600)) : dense_.endX;
        head.denseGrid.tileWidth = spoils ? s32(Value(20)) : dense_.tileWidth;
    }

    void ChooseSettings() {
        CAFAFE& core = rig_.core;
        u8 codes[300];
        for (u8& code : codes)
            code = Byte(256);
        core.SetSearchPosition(codes, OneIn(30) ? 256 : Half(14));
        focus::Weights weights;
        for (u8& weight : weights)
            weight = Byte(256);
        core.SetWindowWeight(weights);
        const focus::PerPlace<float> votes = {Real(2), Real(2), 1};
        core.SetOneShotJitterWinWeights(votes.data(), votes.data(), Half(20));
        core.SetEarlyOutParam({Byte(2), Byte(2), Byte(3), Byte(64)});
        core.MatrixModeConfigSet({Half(100), Half(4), Half(64), Half(40), Half(256)});
        const focus::TensorSettings tensor = {
            Real(9000), OneIn(2), Real(9000), eAFTensorBestPosSelectMode(Value(3)),
            Half(6),    OneIn(2), Half(10),   Half(100),
            OneIn(2),   OneIn(2), OneIn(2)};
        // At most 299 bytes, within the 300 of the array.
        core.TensorModeConfigSet(tensor, std::span(codes, random_.below(300)));
        core.FocusModeSet(Half(2));
        core.PeakPredictionEnable(!OneIn(4));
        core.SetSlaveWindowID(OneIn(6) ? s32(Value(16)) : -1);
        core.MatrixModeOverrideDefaultPosition(s16(OneIn(2) ? -1 : Value(256)));
        core.SetInitialPosition(Half(256));
        // Rewrites in place the table whose address the constructor gave to the core.
        for (auto& speed : speeds_.speed)
            speed = {Value(30), Value(200)};
    }

    void ChooseModes() {
        rig_.modes = {!OneIn(4), OneIn(6), OneIn(2), OneIn(2), OneIn(2), OneIn(3), OneIn(6)};
        rig_.tracking = {{}, OneIn(3), Half(32), 0, Value(3), Value(12), OneIn(8), OneIn(12)};
        rig_.probe_direction = Value(3);
        // Debug sections last for one choice of modes at most, and are in use about once in
        // twenty.
        rig_.contrast_debug.reset();
        rig_.blur_debug.reset();
        if (OneIn(20)) rig_.UseDebugSections();
    }

    void Start() {
        // Of twelve, six search, four track, one moves by hand and one follows.
        const u32 kind = random_.below(12);
        const bool clears = OneIn(2);
        if (kind < 6)
            rig_.core.SingleAF(OneIn(3));
        else if (kind < 10)
            rig_.core.PeakTrackingAFStart(eAFPeakTrackingType(kind % 3));
        else if (kind < 11)
            rig_.core.ManualPositionSet(kind, Half(256), clears);
        else
            rig_.core.FollowPositionSet(Half(256), clears);
    }

    // Changes one thing in mid-course: an abort, a new start, or new modes, settings or scene.
    void Interrupt() {
        switch (random_.below(5)) {
        case 0:
            rig_.core.AbortFocus();
            // After an abort neither kind may still be running, even before the next step.
            faults_ +=
                rig_.core.IsOneShotFocusInProcess() || rig_.core.IsPeakTrackingFocusInProcess();
            return rig_.Step();
        case 1:
            return Start();
        case 2:
            return ChooseModes();
        case 3:
            return ChooseSettings();
        default:
            return ChooseScene();
        }
    }

    Random random_;
    Digest& digest_;
    // Declared before the rig and so destroyed after it, since the core was given its address.
    sFocusPeakTrackingSpeedTable speeds_ = {};
    FocusRig rig_;
    // Read from the rig's header, so this and the next member must stay below `rig_`: members are
    // initialised in the order of declaration.
    const u32 misc_offset_ = rig_.scene.Header().misc.offset;
    const sAFDenseGrid dense_ = rig_.scene.Header().denseGrid;
    bool noisy_ = false;
    int faults_ = 0;
};

} // namespace

// Returns the number of faults. The hook in the rig holds the object's address, so the object must
// not be moved once built.
int random_focus(u64 seed, int rounds, Digest& digest) {
    return std::make_unique<Chaos>(seed, digest)->Run(rounds);
}

} // namespace aaa::test
