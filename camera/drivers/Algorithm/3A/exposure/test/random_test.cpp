// Whatever the host sends: the sanitizers see nothing, and the core recovers.
// EXPOSURE_ROUNDS in the environment makes the run longer.

#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"

#include <cstring>

namespace aaa::test {
namespace {

// Puts one core through sixty steps of random settings, frames and captures, then asks it to
// expose an ordinary scene. The choices come from one generator seeded with the round number, so a
// failing round can be repeated by that number.
template <typename Core>
class Abuser {
  public:
    explicit Abuser(u64 seed) : random(seed) {}

    // Settings pile up over the steps, so each frame and capture runs under whatever has been set
    // so far. Afterwards the rig's own state is put back but the core stays the same object:
    // Initialize and Configure have to clear what the abuse left in it.
    void Run() {
        for (int step = 0; step < 60; ++step) {
            Setting();
            Frame();
            Capture();
        }
        const auto fresh = std::make_unique<SmallScene>();
        rig.scene = *fresh;
        rig.sent = 0;
        // Hertz with sixteen fractional bits. One of the random settings writes an arbitrary word
        // here, which would otherwise carry over into the final check.
        rig.mains = 60 << 16;
        rig.core.Initialize();
        rig.Configure();
        rig.scene.lux = 1200;
        // Read before the frames run, so the core is held to the target it has right after
        // Configure; twenty frames must bring it within 8 of that.
        const u32 target = rig.core.GetTargetBrightness();
        EXPECT_NEAR(rig.Frames(20), target, 8);
    }

  private:
    /// A word of any size, and often at an end of the range.
    u32 Word() {
        // One draw in eight gives 0 or -1, which as u32 is all ones. The others are shifted right
        // by 0 to 31 bits, which spreads them over the magnitudes: without the shift, small
        // numbers would hardly come up.
        return random.below(8) == 0 ? -random.below(2) : random.next() >> random.below(32);
    }
    u16 Half() { return u16(Word()); }
    template <typename T>
    T Any() {
        // Rounded up to whole words: a type of 10 bytes draws 3 words, and the copy below leaves
        // out the 2 spare bytes.
        u32 words[(sizeof(T) + 3) / 4];
        std::ranges::generate(words, [&] { return Word(); });
        T value;
        // The bits go in as drawn, so a float may turn out NaN or infinite, and a count may exceed
        // the array that goes with it.
        std::memcpy(static_cast<void*>(&value), words, sizeof(value));
        return value;
    }
    // Gives -1 to 5. The cast comes before the subtraction, so that a draw of 0 becomes -1 and not
    // a huge unsigned number.
    auto Context() { return eContextSwitchConfiguration(s32(random.below(7)) - 1); }

    void Setting() {
        CAEAFE& core = rig.core;
        // One entry runs per step. Arguments are drawn inside the entries, so building the list
        // takes nothing from the generator and only the chosen entry does. Calls joined in one
        // entry always run together, in the order written.
        const std::function<void()> settings[] = {
            [&] { core.PropertyWrite(0x0100 + random.below(23), Word()); },
            [&] { core.PropertyWrite(AE_PROPERTY_MODE, random.below(10)); },
            [&] { core.PropertyWrite(AE_PROPERTY_TABLE_TYPE, random.below(16)); },
            [&] { core.SetEITBoundaries(Context(), Any<sEITParams>()); },
            [&] { core.SetEITBoundaries(Context(), sensor_limits()); },
            [&] { core.UpdateEITBoundaries(Context()); },
            [&] { core.SetVirtualFrameSize(Word(), Word(), Word(), Word()); },
            [&] { core.SetSensorBlanking(Word(), Word()); },
            [&] { core.SetAGCs(Word(), Word()), core.SetMinimumEIT(Word()), core.Configure(); },
            [&] { core.SetFlickerDetectionData(Word(), Word()), rig.mains = Word(); },
            [&] { core.SetGainCap(Word()), core.SetMaxDG(Word()); },
            [&] { core.SetGainCapMin(Word()), core.SetMinEITwGainCapInMicroSec(Word()); },
            [&] { core.SetMaxGainCapInIntegration(Word()), core.SetMaxIntegrationTime(Word()); },
            [&] { core.ConfigureContextSwitch(eContextSwitchMode(random.below(5))); },
            [&] { core.SetContextSwitchTransitionPoint(Word()), core.SetInitialEIT(Word()); },
            [&] { core.SetManualMode(eAEManualMode(random.below(3))); },
            [&] { core.SetIntegrationTime(Word(), true), core.SetGain(Half()); },
            [&] { core.SetTargetBrightness(Word()), core.SetExposureBias(Half(), 0, Word() & 1); },
            [&] { core.SetLockLimits(Half(), Half()), core.EVMinusMinMaxSet(Half(), Half()); },
            [&] {
                core.SetConvergenceSpeed(u8(Word()), u8(Word())), core.SetLuxTargetEnable(true);
            },
            [&] { core.SetMeteringMode(MeteringMode(random.below(5))); },
            [&] { core.SetMeteringMode(METERING_MODE_FACES), core.SetBodyDetection(true); },
            [&] { core.SetFDMeteringParams(Any<sCAEFDExposureParameters>()); },
            [&] { core.SetFdaeWeightMultiplier(Word()), core.SetOutlierClipCount(Word()); },
            [&] { core.SetSceneDynamicMeteringParams(Any<sCAESceneDynamicMeteringParams>()); },
            [&] { core.SetPseudoYWeight(Half(), Half(), Half()); },
            [&] {
                core.SetLuxCalcParams({Word(), random.below(40)}), core.SetSlowSyncFlash(true);
            },
            [&] { core.SetMainFlashParamsSet(Any<sAEMainFlashParams>()); },
            [&] { core.SetManualFlashExposure(Any<sAEFlashManualExposure>()); },
            [&] { core.Reset(), core.Info(); },
            [&] {
                // The counts reach 33 by 17, which makes 561 bytes against the 512 passed, so the
                // core has to turn down such a size before it reads any weight.
                const auto weights = Any<std::array<u8, 512>>();
                core.SetTileWeights(random.below(34), random.below(18), weights.data());
            },
            [&] {
                auto entries = Any<std::array<sCAEExpGainEntry, 17>>();
                // Seven entries in eight keep just the upper half of their 64-bit time, moved
                // down, and so stay below 2^32; the rest keep all their bits.
                for (sCAEExpGainEntry& entry : entries)
                    entry.integrationTime >>= random.below(8) != 0 ? 32 : 0;
                // Type 4 is drawn more than half the time. The count runs from 0 to 17, so it may
                // be empty but stays within the array.
                core.ExposureGainTableSet(Word(), eCAETableType(Word() % 2 ? 4 : random.below(16)),
                                          u16(random.below(18)), entries.data(),
                                          u8(random.below(4)));
            },
        };
        settings[random.below(std::size(settings))]();
    }

    void Frame() {
        SmallScene& scene = rig.scene;
        auto faces = Any<std::array<sCIspFDProcFaceDescr, 10>>();
        sCIspFDProcDescr list = Any<sCIspFDProcDescr>();
        // About half the lists become empty. The others keep an arbitrary count, often more than
        // the ten faces passed, which the core has to bound by itself.
        list.faceCount *= random.below(2);
        rig.core.SetFaceData(list, faces.data());
        // One rectangle in four is made of arbitrary bits. The others hold fractions, but the last
        // two may still be smaller than the first two.
        const auto rect = [&] {
            return random.below(4) == 0
                       ? Any<sFloatRect>()
                       : sFloatRect{random.between(0, 0.5f), random.between(0, 0.5f),
                                    random.between(0, 1), random.between(0, 1)};
        };
        scene.person = {Word(), Word(), random.below(5), rect(), rect(), true};
        scene.stage = {random.between(0, 0.4f), true};
        scene.lux = float(Half());
        scene.Paint(random.below(8), random.below(8), 8, 8, chip::grey(random.between(0, 2)));
        scene.Shoot();

        // Taken after Shoot and before any damage. The offsets for the writes below come from this
        // copy, so they stay within the buffer even once the header in it has been overwritten.
        const StatsView::Header header = scene.Header();
        sMetaData& meta = scene.meta;
        meta.channel = u8(random.below(5));
        meta.isSifrOn = random.below(2);
        meta.binningKind = Context();
        meta.irExposureLimitUs = Word();
        // Three frames in four keep sound statistics, so that the core also gets past its first
        // checks and carries odd state into later frames.
        if (random.below(4) == 0) {
            meta.ae = Any<sAEMetaData>();
            meta.controlROI = Any<sBTRect>();
            meta.statGain = Word();
            // Odd turns hit one of the first 53 words and even turns any word of the buffer, so
            // its start is damaged far more often than an even spread would do.
            for (int i = 0; i < 20; ++i)
                *scene.At<u32>(4 * random.below(i % 2 ? 53 : header.statBufferSizeTotal / 4)) =
                    Word();
            for (int i = 0; i < 500; ++i)
                *scene.At<u32>(header.tiles.offset + 4 * random.below(4096)) = Word();
        }
        rig.Iterate(random.below(8) == 0);
        rig.Send();
        // Put back only after the core has run on the damaged header, so that the next frame
        // starts from a usable one.
        scene.Header() = header;
        // Must hold for any settings and any damage: the frame length stays below 2^24.
        EXPECT_LT(rig.result.vFrameSize, 1u << 24);
    }

    void Capture() {
        CAEAFE& core = rig.core;
        sAEMetaDataExt& ae = rig.result;
        const sMetaData& meta = rig.scene.meta;
        // Widened to 64 bits before the shift of 0 to 32, so the upper bits survive and values may
        // come close to 2^64.
        const CAEAFE::Batch batch = {u64{Word()} << random.below(33),
                                     u8(random.below(3)),
                                     u8(random.below(15)),
                                     meta,
                                     ae,
                                     &rig.host};
        const auto sensor = [&] { return Any<SensorConfigParams>(); };
        // As with the settings, one entry runs per step. The calls for the flash are spread over
        // several entries, so they come in any order.
        const std::function<void()> captures[] = {
            [&] {
                auto params = Any<sAEBracketingParams>();
                params.plan.mode = random.below(8) == 0 ? 100 : random.below(16);
                params.plan.manual = random.below(8) == 0;
                core.SetBracketingConstraints(Word(), Half());
                const bool made =
                    random.below(4) == 0
                        ? core.GetMetaDataRGBIRBracketing(batch, params)
                        : core.GetMetaDataBracketing(batch, params, sensor(), sensor());
                // The result outlives the step and may hold the count of an earlier bracket, so a
                // refused request has to bring the count to zero for this to hold.
                EXPECT_EQ(made, ae.bracketFrameCount != 0);
                core.AdjustBracketingVsizeForFocus(batch, params);
                core.RestoreBracketingConstraints();
            },
            [&] {
                auto plan = Any<sAEUnifiedBracketingParams>();
                plan.mode = 14 + random.below(3);
                core.GetMetaDataUnifiedBracketing(batch, plan, sensor(), sensor());
            },
            [&] {
                auto plan = Any<sCIspCmdChChannelBracketingParams>();
                plan.channelMode = random.below(5);
                core.GetMetaDataMultiChUnifiedBracketing(batch, random.below(5), random.below(4),
                                                         plan, true);
                core.MultiChBracketingSetFrameTime(ae);
            },
            [&] { core.StoreAEParamsAmbient(), core.StoreAEParamsWithFlashOff(); },
            [&] { core.BeginFlash(); },
            [&] {
                // BeginFlash is an entry of its own, so this sequence may start without it, or
                // long after it.
                core.StoreAEParamsWithPreflash();
                core.GetBrightnessDiff(Word(), Half(), true);
                core.AdjustParamsForMainFlash(ae);
                core.ManualFlashExposureOverride(ae);
                core.AddRestoreParamsForMainFlash(ae, nullptr);
                core.CalculateFlashLTMAdjustment();
            },
            [&] { core.RestoreFlashOffAEParams(meta, ae, &rig.host, nullptr, &meta.flash); },
            [&] { core.GetMetaDataExpBias(meta, batch.reference, ae, &rig.host, true); },
            [&] {
                auto manual = Any<CAEManualExposureGainSet>();
                core.GetMetaDataExpManual(meta, ae, manual, &rig.host, sensor());
                core.GetIntermediateGain(meta, ae);
            },
            [&] {
                core.SetProjectorRepeatSequence(Any<sAEProjectorRepeatSequenceParams>(), ae,
                                                nullptr, meta);
            },
        };
        captures[random.below(std::size(captures))]();
        // Checked after each kind of capture, also those that make no bracket.
        EXPECT_LE(ae.bracketFrameCount, AE_BRACKETING_CAPTURE_MAX);
    }

    Random random;
    Rig<Core> rig;
};

TEST(ExposureRandom, NothingStopsTheCoreAndItSettlesAgain) {
    const char* const asked = std::getenv("EXPOSURE_ROUNDS");
    // A value that is no number reads as 0 and runs no rounds at all. The loop ends at the first
    // round that fails, so the trace names the seed to repeat.
    for (int round = 0; round < (asked ? std::atoi(asked) : 20) && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        // Rounds 0, 3, 6 and so on take the other core: 7 of the default 20.
        if (round % 3 != 0)
            Abuser<CAEAFE>(round).Run();
        else
            Abuser<CAEAFEIR>(round).Run();
    }
}

} // namespace
} // namespace aaa::test
