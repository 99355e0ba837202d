/*
 * Drives a core through frames with random settings, scenes and damaged statistics, and checks
 * that no gain becomes 0 and that the core finds a grey card again afterwards. Dice makes the
 * values, the table of changes applies them through the setters, and run_with ties both to the
 * rig's frames. All choices come from the seed, so a run can be repeated exactly as long as the
 * order of the rolls stays the same. A fault is returned as text, and a null pointer means
 * success.
 */
#include "camera/drivers/Algorithm/3A/white_balance/test/rig.h"

namespace awb::test {

namespace {

/// Makes values of any type, of small and of huge numbers alike.
class Dice : public aaa::Random {
  public:
    using Random::Random;

    bool one_in(u32 count) { return below(count) == 0; }
    u32 number() {
        const u32 bits = next();
        // Shifting by 0 to 31 bits makes every magnitude about equally likely; unshifted numbers
        // would nearly all be huge.
        return bits >> below(32);
    }

    template <typename T>
    T any() {
        std::array<u16, sizeof(T) / 2> halves;
        // One shift of 16 to 31 is shared by all halves, leaving each between 16 bits and 1, so
        // the fields of a value are large or small together.
        const u32 shift = 16 + below(16);
        for (u16& half : halves)
            half = u16(next() >> shift);
        // The cast needs both sides to have the same size, so a type with an odd number of bytes
        // doesn't compile here.
        return std::bit_cast<T>(halves);
    }

    /// A table for a setter, now and then too long or too short.
    template <typename T, std::size_t room>
    std::span<const T> table() {
        // The span returned points into this array, so it holds only until the next call with the
        // same type and room.
        static std::array<T, room + 1> entries;
        for (T& entry : entries)
            entry = any<T>();
        // The length is from 0 to room + 1: empty tables and tables with one entry too many both
        // occur.
        return std::span(entries).first(below(room + 2));
    }

    sTuningCurvePoint curve() {
        auto it = any<sTuningCurvePoint>();
        // A count taken from random bits would nearly always be far out of range, so it is rolled
        // apart, from 0 to 9.
        it.count = below(10);
        return it;
    }
};

/// Gives a setter a random value of its only parameter.
template <typename Result, typename T>
void call(Dice& dice, CAWBAFE& core, Result (CAWBAFE::*setter)(T)) {
    // A bool can't be made from halves of 16 bits, so it has its own branch, which switches things
    // on two times out of three.
    if constexpr (std::is_same_v<T, bool>)
        (core.*setter)(!dice.one_in(3));
    else
        (core.*setter)(dice.any<std::remove_cvref_t<T>>());
}

// Wraps a setter in a function without a setter parameter, so that setters of different types fit
// in one table of plain function pointers.
template <auto setter>
void with_any(Dice& dice, CAWBAFE& core) {
    call(dice, core, setter);
}

using Corners = sCIspCmdVemraChAWBProjectionPointEntry;
using Change = void (*)(Dice&, CAWBAFE&);

// The order in which a call's arguments are evaluated is open, so no call rolls the dice twice.
constexpr Change changes[] = {
    with_any<&CAWBAFE::UpdateCSCConfig>,
    with_any<&CAWBAFE::UpdateColorHistConfig>,
    with_any<&CAWBAFE::SetSensorClockFreq>,
    with_any<&CAWBAFE::SensorCalBiasSet>,
    with_any<&CAWBAFE::SetMixLightingXLoc>,
    with_any<&CAWBAFE::SetCCM2DCoefficient>,
    with_any<&CAWBAFE::SetCCMLuxClip>,
    with_any<&CAWBAFE::SetCCMDesatThreshold>,
    with_any<&CAWBAFE::SetTileStatsYThreshold>,
    with_any<&CAWBAFE::SetPFMixThreshold>,
    with_any<&CAWBAFE::SetRatioSpace2ndGainThreshold>,
    with_any<&CAWBAFE::SetHistogramTrimFilterV>,
    with_any<&CAWBAFE::SetHistogramTrimFilterH>,
    with_any<&CAWBAFE::SetHistogramTrimScaleProfile>,
    with_any<&CAWBAFE::SetSkinToWhiteLut>,
    with_any<&CAWBAFE::SetFlashProjectionConfig>,
    with_any<&CAWBAFE::SetSlaveCameraColorConfig>,
    with_any<&CAWBAFE::SetTemporalCoherenceFilter>,
    with_any<&CAWBAFE::SetFDAWBEnable>,
    with_any<&CAWBAFE::SetSpatialCCMEnable>,
    with_any<&CAWBAFE::SetFlickerAWBEnable>,
    with_any<&CAWBAFE::SetUnlockWPEnable>,
    with_any<&CAWBAFE::Suspend>,
    [](Dice& d, CAWBAFE& core) {
        core.SetHistogramWeight(d.table<sCIspCmdVemraChAWBHistogramWeightEntry, 6>());
    },
    [](Dice& d, CAWBAFE& core) { core.SetProjectionPoint(d.table<Corners, 30>()); },
    [](Dice& d, CAWBAFE& core) { core.SetDaylightProjectionPoint(d.table<Corners, 30>()); },
    [](Dice& d, CAWBAFE& core) { core.SetSnowSceneProjectionPoint(d.table<Corners, 6>()); },
    [](Dice& d, CAWBAFE& core) {
        core.SetHistogramXToCCTLut(d.table<sCIspCmdVemraChAWBHistogramXToCCTLutEntry, 8>());
    },
    [](Dice& d, CAWBAFE& core) {
        core.SetPostTintParam(d.table<sCIspCmdVemraChAWBPostTintParamEntry, 6>());
    },
    [](Dice& d, CAWBAFE& core) { core.SetLowLightWPBlending(d.curve()); },
    [](Dice& d, CAWBAFE& core) { core.SetCCMStrengthTuningTable(d.curve()); },
    [](Dice& d, CAWBAFE& core) { core.SetScheme(eAWBScheme(d.below(6))); },
    [](Dice& d, CAWBAFE& core) { core.SetRgbColorspace(eAWBColorspace(d.below(4))); },
    [](Dice& d, CAWBAFE& core) { core.PropertyWrite(0x0401 + d.below(4), 1); },
    [](Dice& d, CAWBAFE& core) { core.SetManualCCT(d.number(), 0); },
    [](Dice& d, CAWBAFE& core) { core.SetCCMDesatForSkinEnable(true, d.any<u16>()); },
    [](Dice& d, CAWBAFE& core) {
        // The gains are rolled as one array before the calls, which fixes their order whatever the
        // compiler does with arguments.
        const auto gains = d.any<std::array<u16, 5>>();
        core.SetManualWBGain(gains[0], gains[1], gains[2], 0);
        core.SetManualColorCalGain(gains[3], gains[4]);
    },
    [](Dice& d, CAWBAFE& core) {
        for (std::size_t channel = 0; channel < 5; ++channel) {
            core.SensorCalIdealChannelSet(channel, d.any<sCIspColorCalRatios>());
            core.SensorCalBiasChannelSet(channel, d.any<sCIspColorCalRatios>());
        }
    },
    [](Dice& d, CAWBAFE& core) {
        auto model = d.any<SlaveModel::Entry>();
        // The rest of the model stays random, but its count is kept between 0 and 5.
        model.numSlaveCamera = d.below(6);
        core.SetSlaveCameraColorMatchingModel(model);
    },
    [](Dice&, CAWBAFE& core) { load_grey_band(core); },
    [](Dice&, CAWBAFE& core) { core.SetScheme(AWB_SCHEME_2D_HISTOGRAM); },
    [](Dice&, CAWBAFE& core) { core.MinimalReset(); },
};

void tell_of_faces_and_flicker(Dice& dice, CAWBAFE& core) {
    const auto status = eAWBFlickerDetectionStatus(dice.below(5));
    // One value in eight may be any 32-bit number, negative ones included; the others are from 0
    // to 65535.
    const s32 infrared = dice.one_in(8) ? s32(dice.next()) : s32(dice.below(65536));
    core.SetFlickerDetectionResult(status, {infrared, -1}, infrared, dice.below(120), 7);
    // Faces are reported in about one frame in twelve, so the core also has to go on for many
    // frames with old ones.
    if (!dice.one_in(12)) return;

    sCIspFDProcDescr descr = {};
    descr.faceCount = dice.below(13);
    // From -1 to 10, so the index may be negative or beyond the number of faces.
    descr.focusFaceIndex = s32(dice.below(12)) - 1;
    sCIspFDProcFaceDescr faces[FD_FACE_COUNT_MAX];
    for (auto& face : faces) {
        face = ColourScene::Face(int(dice.below(10)), 3, 6, 6);
        // The face is a sound one first; in one case out of four its rectangle is replaced with
        // random numbers.
        if (dice.one_in(4)) face.rect = dice.any<sCIspFDRect>();
    }
    core.SetFaceData(descr, faces);
}

void change_scene(Dice& dice, ColourScene& scene) {
    scene.kelvin = dice.between(2000, 9000);
    scene.SetLux(float(1 + dice.number() % 30000));
    // Values within braces are evaluated from left to right, so several rolls are allowed here,
    // unlike in the arguments of a call.
    const chip::Rgb colour = {dice.between(0, 1), dice.between(0, 1), dice.between(0, 1)};
    const int rows = int(dice.below(17));
    // From 0 to 16 rows are painted, and one time in four they are black, which gives tiles
    // without any signal.
    scene.Paint(0, 0, 16, rows, dice.one_in(4) ? chip::Rgb{} : colour);
}

/// What a host could send back.
void spoil_frame(Dice& dice, ColourScene& scene) {
    const aaa::StatsView::Header& head = scene.Header();
    const auto spoil = [&](u32 offset, u32 bytes, u32 times) {
        while (times-- > 0) {
            // Damage is done in whole words of four bytes within the given block.
            const u32 word = dice.below(bytes / 4);
            scene.At<u32>(offset)[word] = dice.number();
        }
    };
    if (dice.one_in(2)) spoil(head.ColorHistOffset(), head.colorHistBytes, dice.below(3000));
    if (dice.one_in(3)) spoil(head.tiles.offset, head.tiles.size, dice.below(8));
    if (dice.one_in(3)) spoil(head.AEAWBWindowOffset(), 4 * sizeof(_AEAWB_Stat_Elem), 20);
    // The header comes last because the offsets used above are read from it through head. Only its
    // words before inputWidth are hit.
    if (dice.one_in(3)) spoil(0, offsetof(aaa::StatsView::Header, inputWidth), 6);

    sMetaData& meta = scene.meta;
    meta.ae = dice.any<sAEMetaData>();
    meta.statGain = dice.number();
    meta.frameRate = dice.any<u16>();
    meta.channel = u8(dice.below(6));
    meta.awb.carriedWB = {
        0, dice.one_in(3), 0, 0, dice.between(0, 32), dice.any<float>(), dice.any<float>()};
}

bool match_slave_and_flash(Dice& dice, CAWBAFE& core, sAWBMetaData& result,
                           sCIspMetaDataSharedAWB& host) {
    if (dice.one_in(4)) {
        constexpr u32 flashes[] = {0, 2, 3, 6, 7, 10};
        const auto type = eFlashLEDType(flashes[dice.below(std::size(flashes))]);
        const sPerModuleLEDCalibData leds = {
            0, dice.one_in(2), dice.between(0, 1), dice.between(0, 1), dice.between(0, 1), 0};
        core.ProjectFlashWP(dice.between(0, 2), 0.3f, type, leds);
        // Fetched again, so that the result and the host's copy are taken after the flash
        // projection.
        core.GetMetaData(result, &host);
    }
    auto slave = dice.any<SensorConfigAWBParams>();
    // Half of the slaves get a sound colour configuration; with random numbers alone, few would
    // get as far as valid gains.
    if (dice.one_in(2)) slave.colorConfig = slaveCameraColorConfigDefault;
    if (dice.one_in(3)) host.slaveCount = 0;
    core.ProcessMatchSlaveAWB(1, slave, result.slaves[1], &host);
    // Its result isn't checked: the call only has to get through with whatever settings the core
    // has now.
    core.GetCalibrationMatrix();
    // A slave that was turned down is fine; only one that claims to be valid must have no gain of
    // 0.
    return !result.slaves[1].valid || std::ranges::min(result.slaves[1].colors.awbGain) != 0;
}

template <typename Core>
const char* run_with(u64 seed, Rig<Core>& rig) {
    constexpr int frames = 50;
    Dice dice(seed);
    ColourScene& scene = rig.scene;
    // Sound copies of the meta data and the header are kept, to mend the frame after it has been
    // spoilt.
    const sMetaData soundMeta = scene.meta;
    const auto soundHeader = std::make_unique<aaa::StatsView::Header>(scene.Header());
    scene.channels_in_sync = 3;
    rig.core.SetScheme(AWB_SCHEME_2D_HISTOGRAM);
    rig.core.SetFDAWBEnable(true);

    for (int frame = 0; frame < frames; ++frame) {
        // Half of the frames change nothing, and on average there is one change a frame, so now
        // and then several pile up.
        while (dice.one_in(2))
            changes[dice.below(std::size(changes))](dice, rig.core);
        tell_of_faces_and_flicker(dice, rig.core);
        if (dice.one_in(6)) change_scene(dice, scene);
        if (dice.one_in(10)) rig.flashOn = !rig.flashOn;
        scene.Shoot();
        const bool spoilt = dice.one_in(3);
        // The damage is done between taking the picture and processing it, so that the core sees
        // it.
        if (spoilt) spoil_frame(dice, scene);

        rig.Process();
        if (!match_slave_and_flash(dice, rig.core, rig.result, rig.host))
            return "a slave's gain of 0";
        if (std::ranges::min(rig.result.gains) == 0) return "a gain of 0";
        if (std::ranges::min(rig.result.normGains) == 0) return "a normalised gain of 0";
        // Comes after the slave and flash calls, so that what they wrote to the result can enter
        // the digest too.
        rig.Digest();
        if (!spoilt) continue;
        scene.meta = soundMeta;
        scene.Header() = *soundHeader;
        // The meta data just put back date from the start of the run, so the scene's present
        // brightness has to be set again.
        scene.SetLux(scene.lux);
    }

    // From here on the scene is sound again: whatever the random frames did, 20 frames of a grey
    // card at 4000 K have to bring the point back.
    rig.core.InitialReset(true);
    rig.core.MinimalReset();
    rig.flashOn = false;
    scene.kelvin = 4000;
    scene.SetLux(1000);
    scene.Paint(0, 0, 16, 16, scene.greyCard);
    rig.Run(20);
    // The target is the white of the default locus at 4000 K, and the point has to be less than
    // one bin away.
    return distance(rig.core.GetWhitePoint(), {15.67f, 18.78f}) < 1 ? nullptr
                                                                    : "the grey card is lost";
}

} // namespace

// These overloads instantiate the template for both cores here, so callers need no more than the
// declarations.
const char* random_run(u64 seed, Rig<CAWBAFE>& rig) { return run_with(seed, rig); }
const char* random_run(u64 seed, Rig<CAWBAFEFISKE>& rig) { return run_with(seed, rig); }

} // namespace awb::test
