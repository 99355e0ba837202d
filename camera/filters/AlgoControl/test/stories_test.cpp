// Whatever a host sets, in whatever order and amid whichever frames: the next frames are made, and
// told of, as by cameras that have had no other settings from their start.
//
// ALGO_SEED and ALGO_STORIES choose others than the usual stories, and ALGO_STORY plays one again,
// as a failure has printed it.

#include "camera/drivers/Algorithm/LensShading/test/grids.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/filters/AlgoControl/test/job_registers.h"
#include "camera/filters/DPCPROC/settings.h"
#include "camera/records/exposure/plans.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/wire/properties.h"
#include "chip/native/events.h"

#include <ranges>
#include <set>

namespace camera::test {
namespace {

using chip::Numbers, chip::Range;
using It = AlgoChannel;
using Algo = CAlgoControlCommands;
using Send = void (*)(It& it, Numbers n);

// A command as the host gave it, kept so that Pair and live can send it again to other cameras.
// The leading numbers name what is set: "size 0 30 20" and "size 1 30 20" stand side by side,
// while "size 0 24 18" replaces the first.
struct Setting {
    Send send;
    bool ofStream; ///< it ends with the stream
    std::vector<double> numbers;
};

/// What frames have come to: by the frame, its job or the section of its report, and the place.
using Facts = std::map<std::array<std::uint32_t, 3>, std::uint32_t>;
// These share the middle place of a key with the section numbers, so they must stay above
// CISP_META_DATA_TOT, or facts of different kinds overwrite each other. Jobs count up from 200:
// the second job of frame 1 has the key {1, 201, offset}.
constexpr std::uint32_t buffers = 100, first_job = 200; // behind the sections

/// For previews: a capture takes those that have its number.
void give_tables(It& it, Numbers n) {
    it.Give(CALGOCONTROL_INPUT_LTM, [&](void* data) {
        tables_for(0)(data);
        // Written after tables_for has filled the buffer, so that n[0] tells one set of tables
        // from another: 2 gives a gain of 2048 and a ratio of 2.
        sLTMMetaData& header = static_cast<sLTMMetaDataBuffer*>(data)->meta;
        header.outputGain = 1024 * n[0];
        header.exposureRatio = n[0];
    });
    pellum::port::sleep(1);
}
void give_curve(It& it, Numbers n) {
    it.Give(CALGOCONTROL_INPUT_TONE_CURVE,
            [&](void* data) { static_cast<sToneCurveMetaData*>(data)->curve.fill(1000 * n[0]); });
    pellum::port::sleep(1);
}

/// What lasts until it is set anew.
struct State {
    std::vector<Setting> set; ///< the newest comes last
    // TonesCome reads locked and stopped to tell whether new tones will count. No Setting holds
    // paired, halved, slow and leads, so live carries them over itself.
    bool paired = false, locked = false, stopped = false;
    bool halved = false; ///< the previews' lines
    bool slow = false;   ///< some stages are computed for every other frame
    std::size_t leads = 0;
};

/// A host that knows what it has set, and the filters around.
struct Player : State {
    // The grid is filled before Begin hands its address to the camera. Being declared ahead of
    // both cameras, shading outlives them.
    Player(PoweredBoard& bench, Pipeline& all, chip::Sight& complaints)
        : engine(bench.board.isp()), pipeline(all), sight(complaints), wide(all, 0) {
        fill_shading(*shading.as<sLensShadingMeta>());
        Begin(wide);
    }
    ~Player() {
        Stop();
        // Look leaves a handler that refers to its own locals, and the engine outlives the player.
        // The empty handler keeps the next player's jobs from writing to facts that are gone.
        engine.on_start = [](const chip::isp::Job&) {};
    }

    /// For what is done to both rear cameras.
    void Each(const std::function<void(It&)>& act) {
        act(wide);
        if (tele) act(*tele);
    }
    // None of this is recorded in set, so the constructor, Pair and Restart each have to call it
    // for a stream that begins.
    void Begin(It& camera) {
        camera.shading = shading.get();
        for (const auto section :
             {CISP_META_DATA_LTM_LUTS, CISP_META_DATA_SIFR, CISP_META_DATA_KEYPOINTS})
            camera.layout.enable(section, true);
        camera.Give(CALGOCONTROL_INPUT_DPC,
                    [](void* data) { std::memset(data, 0, sizeof(sRawProcDPCCreskParams)); });
    }
    /// The follower first: it has its leader's tones.
    void Stop() {
        if (!leads && tele) tele->Stop();
        wide.Stop();
        if (leads && tele) tele->Stop();
    }
    // Held answers are let go before the streams stop. Settings that end with a stream are then
    // dropped together with the flags that go with them, so that State again says what a new
    // camera must be given; paired, leads and slow stay as they were.
    void Restart() {
        Busy(false);
        Stop();
        Each([&](It& it) { it.Start(), Begin(it); });
        std::erase_if(set, &Setting::ofStream);
        locked = stopped = halved = false;
        kept = false, stills.clear(), capture.reset();
    }
    void Pair(bool on) {
        if (on == paired) return;
        Finish();
        // If the tele leads, one more preview is shot with the wide in the lead before the tele is
        // destroyed. leads must be 0 by then, as Shoot reads it to choose the order and the
        // master.
        if (std::exchange(leads, 0) != 0) Frame(FRAME_KIND_PREVIEW);
        tele.reset();
        pipeline.algo.MSControlEnable(on ? 0b11 : 0);
        paired = on;
        if (!on) return;
        tele = std::make_unique<It>(pipeline, 1);
        Begin(*tele);
        // The new camera has seen none of the settings and gets them all, oldest first. They go
        // past Set, which would send them to the wide again and change the vector during this
        // loop.
        for (const Setting& it : set)
            it.send(*tele, it.numbers);
    }
    void Slow() {
        slow = true;
        pipeline.decimation.TableSelect(0, 30);
        for (const auto slot : {algo::Slot::raw_noise, algo::Slot::noise_filter,
                                algo::Slot::full_scaler, algo::Slot::band_noise})
            pipeline.decimation.AddOrModifyOneConfig(std::uint16_t(slot), 1, 2);
    }

    // --- settings; the first `keys` numbers say what is set ---
    void Set(Send send, std::size_t keys, bool ofStream, Numbers n) {
        Each([&](It& it) { send(it, n); });
        // An older setting with the same keys goes and the new one is put last, so the order of
        // set is that in which the settings last came.
        Forget(send, n.first(keys));
        set.push_back({send, ofStream, {n.begin(), n.end()}});
    }
    // Without keys, equal compares nothing and is true, so all settings of the command go. The
    // stored numbers must be at least as many as the keys, since equal is given no end for them.
    void Forget(Send send, Numbers keys = {}) {
        std::erase_if(set, [&](const Setting& it) {
            return it.send == send && std::equal(keys.begin(), keys.end(), it.numbers.begin());
        });
    }
    bool Has(Send send) const { return std::ranges::count(set, send, &Setting::send) != 0; }
    // Tones that shouldn't take effect are sent all the same, but not recorded: tables while
    // stopped or just after a flash, and either kind when locked with an earlier one in force.
    // After tables 2, lock 1, tables 3 the record keeps 2. The first tones behind a lock do count,
    // hence Has; live relies on this when it sends the lock before the tables.
    void TonesCome(Send give, Numbers n) {
        if (((stopped || kept) && give == give_tables) || (locked && Has(give)))
            Each([&](It& it) { give(it, n); });
        else
            Set(give, 0, true, n);
    }

    // --- frames ---
    /// Those of a pair go together, the leader's first.
    void Shoot(eFrameKind kind, const It::Edit& change) {
        // The halving follows the caller's change, so that it applies to a crop set there, too.
        // The bool is the shift, 0 or 1: with halved set, a crop at x = 96 moves to 48 and loses
        // half its width, while its y and height stay.
        const It::Edit edit = [&](sMetaData& meta) {
            if (change) change(meta);
            auto& windows = meta.zoom.windows;
            windows.fes.rect.width >>= halved, windows.fes.size.width >>= halved;
            for (sBTRect& it : std::span(windows.outputCrop).first(2))
                it.x >>= halved, it.width >>= halved;
        };
        if (!tele) return wide.Send(edit, kind);
        ++tag;
        // The wide's count numbers both frames of a pair; the tele may have begun later and is
        // brought into step here.
        tele->frameCount = wide.frameCount;
        for (It* const it : {leads ? tele.get() : &wide, leads ? &wide : tele.get()}) {
            const auto together = [&](sMetaData& meta) {
                meta.masterCam = meta.masterCamPreview = it->ch == leads;
                meta.syncTag = {.tag = tag, .chInSync = 2, .msEnabled = 1};
                edit(meta);
            };
            it->Send(together, kind);
        }
    }
    void Frame(eFrameKind kind, const It::Edit& edit = {}) {
        constexpr int most_waiting = 8;
        // Frames on their way keep their buffers, so answers can't be held without end. The ninth
        // frame while busy lets them go: Busy(false) sets waiting back to 0 and receives, and the
        // frame is then handled as usual.
        if (busy && ++waiting > most_waiting) Busy(false);
        if (kind == FRAME_KIND_PREVIEW) kept = false;
        Shoot(kind, edit);
        if (!busy) Receive();
    }
    void Still(const It::Edit& edit = {}) {
        // A single camera may have two stills on their way, but a pair just one, as its still
        // makes two entries.
        if (stills.size() >= 2) Finish(); // there are no more buffers
        // Entered before the frame is sent, since Frame may receive at once and Receive erases the
        // entries. wide.frameCount is the number the frame is about to get.
        Each([&](It& it) { stills.insert({it.ch, wide.frameCount}); });
        Frame(FRAME_KIND_STILL, edit);
    }
    /// Gives all buffers back, for which later frames may wait.
    void Receive() {
        // A buffer given back may let another frame finish, so the rounds go on until one brings
        // nothing from either camera.
        for (std::size_t count = 1; count != 0;) {
            count = 0;
            Each([&](It& camera) {
                for (const Output& it : camera.Receive())
                    stills.erase({camera.ch, it.number()}), ++count;
            });
        }
    }
    void Busy(bool on) {
        busy = on;
        Each([&](It& it) { it.HoldAnswers(on); });
        if (!on) waiting = 0, Receive();
    }
    /// The other filters do what the passes of a capture ask of them.
    void Answer() {
        if (!capture) return;
        const auto [frame, itsTag] = *capture;
        Each([&](It& camera) {
            camera.Give(CALGOCONTROL_INPUT_AWB, [&](void* data) {
                static_cast<sAWBMetaData*>(data)->frameCount = frame;
                static_cast<sAWBMetaData*>(data)->syncTag = itsTag;
            });
            for (const Message& it : camera.Sent(CALGOCONTROL_OUTPUT_LTM)) {
                // What it doesn't wait for isn't made: the host has stopped or held the tones.
                const algo::MultiPassInfo& pass = camera.Descriptor().currMultiPassInfo;
                const bool awaited = pass.dataExp & ~pass.dataAct & algo::PASS_DATA_LTM;
                if (it.frame.kind == FRAME_KIND_STILL && awaited)
                    camera.Give(CALGOCONTROL_INPUT_LTM, tables_for(frame));
            }
            for (const Message& it : camera.Sent(CALGOCONTROL_OUTPUT_RGBHIST)) {
                // Histograms of other frames, such as previews sent in between, get no curve here.
                if (it.buffers[2].as<sMetaData>()->frameCount != frame) continue;
                const auto fill = [](void* data) {
                    static_cast<sToneCurveMetaData*>(data)->curve.fill(1000);
                };
                camera.Give(CALGOCONTROL_INPUT_TONE_CURVE, fill, frame);
            }
        });
        pellum::port::sleep(1);
        Receive();
    }
    void Finish() {
        // An Answer serves what has been asked so far, which may lead to another pass with
        // requests of its own, so one call isn't enough. Without a capture, Answer returns at
        // once.
        constexpr int more_than_passes = 6;
        Busy(false);
        for (int i = 0; i < more_than_passes; ++i)
            Answer();
        // All answers have been let go and given by now, so a still that is left is noted as a
        // failure. The list is then emptied, and a later Finish doesn't note it again.
        for (const auto& [ch, frame] : stills)
            sight.note("still " + std::to_string(frame), "doesn't come");
        stills.clear(), capture.reset();
    }

    // Shoots the three frames that are compared. What depends on the past beyond the settings is
    // evened out first: stills are waited for, holds released, and the frame count and the
    // measuring of tones begun anew.
    Facts Look() {
        Finish();
        // Holds aren't part of State, so the player compared with has none. AUTO is right for
        // these types, because hold has dropped their manual setting from the record.
        for (const eControlType type : held)
            Each([&](It& it) { it.algo.ManualControlEnable(it.ch, type, CONTROL_MODE_AUTO); });
        // Both players count on from the same number, however many frames their stories took, so
        // that numbers in the reports agree.
        wide.frameCount = 100;
        // A follower's first tones are measured, and later ones now and then.
        Each([](It& it) { it.Descriptor().tonesMeasured = 0; });
        // The temporal filter needs a frame before it works, and other stages wait for their turn.
        if (slow || !wide.Descriptor().paramNoiClr.tfBypassSettings)
            for (int i = 0; i < 3; ++i)
                Frame(FRAME_KIND_PREVIEW);
        Facts facts;
        std::uint32_t frame = 0;
        for (const auto& [kind, edit] : {std::pair(FRAME_KIND_PREVIEW, It::Edit()),
                                         {FRAME_KIND_STILL, {}},
                                         {FRAME_KIND_PREVIEW, with_hue_map}}) {
            // Made anew for each frame, so that its jobs count from 200 again and the keys of both
            // players line up. job lives in the handler from call to call, hence mutable.
            engine.on_start = [&, job = first_job](const chip::isp::Job& it) mutable {
                Registers found;
                note_registers(it, found);
                for (const auto& [offset, value] : found)
                    facts[{frame, job, offset}] = value;
                ++job;
            };
            Shoot(kind, edit);
            // The tele's reports are filed as frames 10 to 12, apart from the wide's 0 to 2. The
            // registers of a pair share the frame's number and differ by job.
            Each([&](It& camera) {
                for (const Output& it : camera.Receive())
                    Note(it, frame + 10 * camera.ch, facts);
            });
            ++frame;
        }
        return facts;
    }
    static void Note(const Output& it, std::uint32_t frame, Facts& facts) {
        constexpr std::uint32_t age_of_tones = 0x234; // in section 8
        for (std::uint32_t slot = 0; const HeldBuffer& buffer : it.message.buffers)
            facts[{frame, buffers, slot++}] = bool(buffer);
        // A filter that is off tells the gains that it was last computed with.
        auto* const raw = it.host().section<sCIspMetaDataSharedRawProc>();
        if (raw != nullptr && !raw->rnfEnabled) {
            // The report itself is changed, so this must come before the sections are read below.
            raw->totalGain = raw->gainDigi = raw->gainAnalog = raw->gainSensor = 0;
            raw->ev0Ratio = raw->nrLevelWord = 0;
            std::ranges::fill(raw->awbNoiseWords, 0);
        }
        for (std::uint32_t section = 0; section < CISP_META_DATA_TOT; ++section) {
            const std::span<std::byte> bytes = it.host().bytes(section);
            // Whole words are read, so a section's size must be a multiple of 4. The age of the
            // tones depends on the frames that went before and may rightly differ between the
            // players.
            for (std::uint32_t at = 0; at < bytes.size(); at += 4)
                if (section != CISP_META_DATA_RGBPROC || at != age_of_tones)
                    facts[{frame, section, at}] = load<std::uint32_t>(&bytes[at]);
        }
    }

    chip::Isp& engine;
    Pipeline& pipeline;
    chip::Sight& sight;
    TestPool ownPictures{1, 2, Output::stride* It::height, Output::stride};
    TestPool grids{1, 1, sizeof(sLensShadingMeta), 0};
    HeldBuffer shading = grids.Take();
    It wide;
    // Present while paired is true; the code that asks for a pair tests this pointer.
    std::unique_ptr<It> tele;
    bool busy = false; ///< the engine is
    int waiting = 0;
    std::uint32_t tag = 0;
    std::set<eControlType> held;
    bool kept = false; ///< the tables from before a flash, whose own are of no use behind it
    std::set<std::pair<std::size_t, std::uint32_t>> stills;         ///< that haven't come yet
    std::optional<std::pair<std::uint32_t, std::uint32_t>> capture; ///< its number and tag
};

// --- events --------------------------------------------------------------------------------------

/// A command whose arguments are numbers.
template <auto method>
void command(It& it, Numbers n) {
    // The method's address lets the compiler deduce the parameters behind the channel, and each
    // number is cast to its parameter's type. Braces evaluate from left to right, so the numbers
    // are used in order: RNFStrengthSet with 0 9 is called with (ch, 0, 9). n must hold a number
    // for each of these parameters.
    const auto call = [&]<typename... Values>(int (Algo::*)(std::size_t, Values...)) {
        auto next = n.begin();
        std::tuple<Values...> values{static_cast<Values>(*next++)...};
        std::apply([&](auto... each) { (it.algo.*method)(it.ch, each...); }, values);
    };
    call(method);
}
template <std::uint32_t id>
void property(It& it, Numbers n) {
    it.algo.PropertyWrite(it.ch, id, n[0]);
}

// lasts and ends make an event of the player from a command for one camera; they differ in whether
// Restart drops the setting. With keys = 0 the command has one setting at a time, with 1 it has
// one for each first number.
template <Send send, std::size_t keys = 0>
void lasts(Player& it, Numbers n) {
    it.Set(send, keys, false, n);
}
template <Send send, std::size_t keys = 0>
void ends(Player& it, Numbers n) { // with the stream
    it.Set(send, keys, true, n);
}
template <auto method, std::size_t keys = 0>
constexpr auto sets = lasts<command<method>, keys>;
template <auto method, std::size_t keys = 0>
constexpr auto asks = ends<command<method>, keys>;

// The edit reaches this one preview and isn't recorded, so frames after it must come out as though
// it had not been.
template <auto edit>
void shows(Player& it, Numbers n) {
    it.Frame(FRAME_KIND_PREVIEW, [&](sMetaData& meta) { edit(meta, n); });
}

// The first number is the output, the others count in eights: size 0 30 20 asks for 240 by 160.
void size(It& it, Numbers n) {
    it.algo.OutputSizeSet(it.ch, 8 * n[1], 8 * n[2], 0, 8 * n[2], eBackEndOutput(int(n[0])));
}
void output(It& it, Numbers n) {
    it.algo.OutputStreamEnable(it.ch, eBackEndOutput(int(n[0])), n[1], 0);
}
/// From a frame on that is soon to come.
void output_later(Player& it, Numbers n) {
    // Recorded as if it were on already, because the frame should have come by the time of the
    // comparison: output-later 1 is kept as output 1 1. Forget gets the output's number alone and
    // so drops an earlier on or off of it.
    const double on[] = {n[0], 1};
    it.Each([&](It& each) {
        each.algo.OutputStreamEnable(each.ch, eBackEndOutput(int(n[0])), true,
                                     it.wide.frameCount + 2);
    });
    it.Forget(output, n);
    it.set.push_back({output, true, {on, on + 2}});
}
void focus_pixels(It& it, Numbers n) {
    // Static, because its address is handed over and has to stay valid after the return.
    static const PDAF::SensorUnit unit = {};
    std::array<bool, 7> switches;
    // The lowest seven bits are the switches: 5 turns on 0 and 2.
    for (std::size_t i = 0; i < switches.size(); ++i)
        switches[i] = int(n[0]) >> i & 1;
    it.algo.FocusPixelEnable(it.ch, switches);
    it.algo.PDAFSensorSet(
        it.ch, {PDAF::SensorDescr::Get(PDAF::ModB_IMX343_1x1HVC), &unit, {{}, 1, 1}, PDAF::VIDEO});
}
void lock(It& it, Numbers n) { it.algo.SubBlockLock(it.ch, 28, n[0]); }
void manual(It& it, Numbers n) {
    const auto mode = n[1] != 0 ? CONTROL_MODE_MANUAL : CONTROL_MODE_AUTO;
    it.algo.ManualControlEnable(it.ch, eControlType(int(n[0])), mode);
}
void balance(It& it, Numbers n) {
    const std::uint16_t gains[] = {std::uint16_t(n[1]), 4096, 5000};
    it.algo.ManualControlConfigWB(it.ch, gains, n[0]);
}
void own_tables(It& it, Numbers n) {
    // The first number goes up to 60, so the largest cell is 54000 and fits in 16 bits.
    const std::vector<std::uint16_t> cells(9000, 900 * n[0]);
    it.algo.ManualControlConfigLTM(it.ch, false, 2 * n[1], cells.data());
}
void range(It& it, Numbers n) {
    sCLRProcCSCSettings levels = {{}, {0, 0x8000, 0x8000}, {}, {0xFFFF, 0xFFFF, 0xFFFF}};
    levels.outputOffset[0] = 0x1000 * n[1];
    it.algo.CSCConfigSet(it.ch, levels, eAlgoControlFlowType(int(n[0])));
}
void bracket(It& it, Numbers n) {
    sCIspBracketingTuningInfo info = {};
    info.bracketCount = 1;
    info.brackets[0].yshKnob = info.brackets[0].rnfKnob = n[0];
    info.brackets[0].negativeEVMultiPass = info.brackets[0].hrEnable = 1;
    it.algo.BracketingTuningSet(it.ch, &info);
}
void lens(It& it, Numbers n) {
    it.algo.LsParamsFullImageSet(it.ch, shading_test::calibration().get());
    it.algo.LSParamsCroppedImageSet(it.ch, n[0] != 0 ? shading_test::zoomed()
                                                     : shading_test::whole_sensor());
}
void defects(It& it, Numbers n) {
    // The second number is 3 at most, which keeps 4 * n[1] within the 12 bytes of places.
    constexpr std::uint32_t places[] = {0x100010, 0x200020, 0x300030};
    const auto type = n[0] != 0 ? IMAGE_CAPTURE_STILL : IMAGE_CAPTURE_VIDEO;
    it.algo.DefectivePixelTableConfig(it.ch, places, 4 * n[1], type, 0);
}
void block(It& it, Numbers n) {
    // The event's first number is an index into this list, so its range, 0 to 6, has to follow the
    // list's length.
    constexpr int blocks[] = {4, 5, 9, 10, 11, 30, 34};
    it.algo.ComponentEnable(it.ch, blocks[int(n[0])], n[1]);
}

// One number of the event "lines" drives this and halve: 0 turns on the first, 2 the second, and 1
// neither.
void side_by_side(It& it, Numbers n) { it.algo.SBSEnable(it.ch, n[0] == 0); }
void halve(It& it, Numbers n) { it.algo.DualRsclEnable(it.ch, n[0] == 2, n[0] == 2); }

void hold(Player& it, Numbers n) {
    const eControlType type{std::uint32_t(n[0])};
    // Sent past Set and so not recorded. The manual setting of this type is forgotten, since Look
    // ends the hold with AUTO and not with the earlier mode.
    it.Each([&](It& each) { each.algo.ManualControlEnable(each.ch, type, CONTROL_MODE_HOLD); });
    it.Forget(manual, n);
    it.held.insert(type);
}
void lines(Player& it, Numbers n) {
    // The restart comes first, as it clears halved and drops the earlier halve; both are then set
    // for the new stream.
    it.Restart();
    lasts<side_by_side>(it, n);
    ends<halve>(it, n);
    it.halved = n[0] == 2;
}
void lit(Player& it, Numbers) {
    it.Frame(FRAME_KIND_PREVIEW, [](sMetaData& meta) { meta.flash.active = 1; });
    // This must follow Frame, which clears kept for a preview. Without earlier tables there is
    // nothing to keep, and the next ones count.
    it.kept = it.Has(give_tables);
}
void capture(Player& it, Numbers n) {
    it.Finish();
    // Both values are foretold: the number is the wide's next, and Shoot raises the tag by one for
    // a pair, so 6 becomes 7. Finish has emptied stills, so Still doesn't call it again, which
    // would reset capture.
    it.capture = {it.wide.frameCount, it.tag + it.paired};
    const eMultiPassMode mode{std::uint32_t(n[0])};
    it.Still([mode](sMetaData& meta) {
        in_passes(mode)(meta);
        meta.flash.active = mode == MULTI_PASS_MODE_FLASH_CAPTURE;
    });
}
void own_picture(Player& it, Numbers) {
    it.Finish();
    const HeldBuffer buffer = it.ownPictures.Take();
    it.wide.output = buffer.get();
    it.wide.Process(
        [](sMetaData& meta) {
            meta.zoom.windows.outputSize[0] = {576, 432};
        },
        FRAME_KIND_GENERAL_PROCESS);
    // Later frames mustn't refer to the buffer, which is held just until this function ends.
    it.wide.output = nullptr;
}
void replay(Player& it, Numbers) {
    if (it.paired) return;
    it.Finish();
    // Takes a copy of the preview's report, from which the second frame is made. Finish has
    // already received what was on its way, so what comes next belongs to this preview.
    std::vector<std::byte> record(it.wide.layout.size());
    it.Shoot(FRAME_KIND_PREVIEW, {});
    for (const Output& each : it.wide.Receive())
        std::memcpy(record.data(), each.host().header(), record.size());
    it.wide.Send([](sMetaData& meta) { meta.format.path = STREAMING_MODE_REPROCESS; },
                 FRAME_KIND_PREVIEW, record);
    it.wide.Receive();
    it.wide.algo.ReProcessingGo(0);
    it.wide.Receive();
}
void unseen(Player& it, Numbers n) {
    it.Finish();
    // The second round sets mode 0 again and shoots nothing, so there is no setting to record.
    for (const double mode : {n[0], 0.0}) {
        it.Each([&](It& each) { command<&Algo::CameraProcessingConfig>(each, {&mode, 1}); });
        if (mode != 0) it.Frame(FRAME_KIND_PREVIEW);
    }
}

constexpr Range up_to(double most) { return {0, most, Range::whole}; }
constexpr Range on = up_to(1), still = on, knob = up_to(255), some = {1, 60, Range::whole};

// clang-format off
const chip::Event<Player> events[] = {
    {"preview", 16, {}, [](Player& it, Numbers) { it.Frame(FRAME_KIND_PREVIEW); }},
    {"still", 5, {}, [](Player& it, Numbers) { it.Still(); }},
    {"capture", 4, {{1, 4, Range::whole}}, capture},
    {"answer", 4, {}, [](Player& it, Numbers) { it.Answer(); }},
    {"busy", 3, {on}, [](Player& it, Numbers n) { it.Busy(n[0]); }},
    {"zoomed", 3, {{1, 8, Range::whole}}, shows<[](sMetaData& meta, Numbers n) {
         // zoomed 3 cuts 96 from each side: the crop starts at (96, 96) and is 192 smaller than
         // the picture both ways.
         const unsigned by = 32 * n[0];
         const sBTRect crop = {int(by), int(by), It::width - 2 * by, It::height - 2 * by};
         std::ranges::fill(meta.zoom.windows.outputCrop, crop); }>},
    {"shrunk", 2, {{1, 3, Range::whole}}, shows<[](sMetaData& meta, Numbers n) {
         meta.zoom.windows.fes.rect.width -= 64 * n[0]; }>},
    {"dark", 3, {{1, 16}}, shows<[](sMetaData& meta, Numbers n) {
         meta.ae.gainAnalog = 256 * n[0]; }>},
    {"hues", 3, {}, shows<[](sMetaData& meta, Numbers) { with_hue_map(meta); }>},
    {"series", 3, {on}, shows<[](sMetaData& meta, Numbers n) {
         meta.ae.bracketingCapture = 1;
         meta.ae.bracketMode = n[0] != 0 ? AE_BRACKET_MODE_UNIFIED : AE_BRACKET_MODE_HDR; }>},
    {"lit", 2, {}, lit},
    {"own-picture", 3, {}, own_picture},
    {"replay", 2, {}, replay},
    {"unseen", 2, {{1, 2, Range::whole}}, unseen},
    {"pair", 2, {on}, [](Player& it, Numbers n) { it.Pair(n[0]); }},
    {"lead", 4, {on}, [](Player& it, Numbers n) {
         // Without a pair the number is ignored and leads is 0.
         it.leads = it.paired && n[0] != 0;
         it.Frame(FRAME_KIND_PREVIEW); }}, // until then its own tones may come, which don't count
    {"slow", 2, {}, [](Player& it, Numbers) { it.Slow(); }},
    {"restart", 2, {}, [](Player& it, Numbers) { it.Restart(); }},
    {"lines", 2, {up_to(2)}, lines},

    {"size", 4, {on, {20, 36, Range::whole}, {15, 27, Range::whole}}, lasts<size, 1>},
    {"output", 4, {up_to(2), on}, ends<output, 1>},
    {"output-later", 2, {on}, output_later},
    {"colour-output", 2, {on, up_to(0)}, asks<&Algo::ClrProcOutputEnable>},
    {"colour-still", 2, {on}, asks<&Algo::StillClrProcOutputEnable>},
    {"scaled", 2, {{1152, 1152}, {864, 864}}, asks<&Algo::FSCLOutputSizeSet>},
    {"sharpness", 1, {up_to(5)}, sets<&Algo::ScalerSharpnessKnobSet>},
    {"pyramid", 2, {on, on, {3, 3}}, asks<&Algo::AuxSclPyrConfig>},
    {"odometry", 2, {on}, asks<&Algo::VIOEnable>},
    {"depth", 2, {on, still}, asks<&Algo::PDEEnable>},
    {"keys", 2, {on}, sets<&Algo::KeyPointEnableSet>},
    {"steady", 2, {up_to(3)}, lasts<property<property::stabilisation>>},
    {"panorama", 1, {on}, ends<property<property::panorama_pipeline>>},
    {"raw-resize", 1, {on}, lasts<property<0x1410>>},
    {"section", 2, {still, up_to(61), on}, sets<&Algo::SetMetaDataRequired, 2>},
    {"raw-copy", 2, {on, still}, sets<&Algo::PDCRawEnable>},
    {"block", 3, {up_to(6), on}, lasts<block, 1>},
    {"focus-pixels", 4, {up_to(127)}, lasts<focus_pixels>},
    {"defects", 2, {still, up_to(3)}, lasts<defects, 1>},
    {"lens", 2, {on}, lasts<lens>},
    {"lens-mode", 2, {on}, sets<&Algo::LensShadingModeSet>},

    {"raw-noise", 2, {on}, sets<&Algo::RNFEnable>},
    {"raw-knob", 2, {still, knob}, asks<&Algo::RNFStrengthSet, 1>},
    {"bands", 2, {still, up_to(2), on}, asks<&Algo::MBNREnable, 1>},
    {"film-noise", 2, {on}, sets<&Algo::TFEnable>},
    {"noise-knob", 2, {knob}, sets<&Algo::NFKnobSet>},
    {"chroma", 2, {on}, sets<&Algo::CNFKnobSet>},
    {"chroma-by-light", 2, {{4, 4}, on}, sets<&Algo::LuxAdaptationOpModeSet>},
    {"sharpening", 2, {still, knob}, sets<&Algo::SHKnobSet, 1>},
    {"contrast", 2, {still, knob}, sets<&Algo::LCEKnobSet, 1>},
    {"recovery", 1, {still, on}, sets<&Algo::HREnable, 1>},
    {"bracket", 2, {knob}, ends<bracket>},

    {"tables", 4, {{1, 3}}, [](Player& it, Numbers n) { it.TonesCome(give_tables, n); }},
    {"curve", 4, {some}, [](Player& it, Numbers n) { it.TonesCome(give_curve, n); }},
    {"lock", 3, {on}, [](Player& it, Numbers n) { ends<lock>(it, n), it.locked = n[0]; }},
    {"tones", 3, {on}, [](Player& it, Numbers n) {
         asks<&Algo::LTMTablesEnable>(it, n), it.stopped = n[0] == 0;
         // Tables from before the stop aren't expected back when tones are turned on again, so
         // they leave the record; the curve stays in it.
         if (it.stopped) it.Forget(give_tables); }},
    {"root", 2, {on}, asks<&Algo::SqrtToneCurveEnable>},
    {"curve-of-tables", 2, {on}, sets<&Algo::LTMRGBToneCurveEnable>},
    {"half-scale", 2, {on}, lasts<property<0x1404>>},
    {"range", 2, {still, on}, lasts<range, 1>},
    {"manual", 4, {up_to(5), on}, [](Player& it, Numbers n) {
         // A manual setting ends a hold of its type. If the type stayed in held, Look would set it
         // to AUTO and undo the setting.
         lasts<manual, 1>(it, n), it.held.erase(eControlType(int(n[0]))); }},
    {"hold", 3, {up_to(5)}, hold},
    {"balance", 3, {still, {4096, 9000, Range::whole}}, lasts<balance, 1>},
    {"own-tables", 3, {some, {363, 900, Range::whole}}, lasts<own_tables>},
};
// clang-format on

chip::Story invent(std::mt19937& random) {
    return chip::invent_story<Player>(events, random, 3 + random() % 16);
}

struct Bench : AlgoBench {
    // The bench is created directly in live and not by a TEST, so the pure virtual body has to be
    // defined.
    void TestBody() override {}
};

// Plays a story, then lets a second player set just the State in which the first ended, and
// compares what Look finds. Each player has its own Pipeline; the board and the system are shared.
void live(const chip::Story& story, chip::Sight& sight) {
    Bench bench;
    bench.board.isp().set_detail(chip::Detail::none);
    bench.powered([&](Configurator& system) {
        system.CreateISPEngine(42);
        State end;
        const auto see = [&](const std::function<void(Player&)>& play) {
            const auto pipeline = std::make_unique<Pipeline>();
            Facts facts;
            pipeline->Run([&] {
                const auto player = std::make_unique<Player>(bench, *pipeline, sight);
                play(*player);
                // Copies the State base alone, which is all that the second player gets to know of
                // the story.
                end = *player;
                facts = player->Look();
            });
            return facts;
        };
        Facts found = see([&](Player& it) {
            it.Frame(FRAME_KIND_PREVIEW);
            chip::tell<Player>(it, events, story);
            it.Finish(); // what still comes counts, too
        });
        Facts expected = see([&, last = &end](Player& it) {
            const State wanted = *last;
            // Newest first, the reverse of the story, so that a result that hangs on the order
            // shows up. All numbers serve as keys, which keeps settings of one command from
            // dropping each other. The tele doesn't exist yet and gets them from Pair.
            for (const Setting& each : wanted.set | std::views::reverse)
                it.Set(each.send, each.numbers.size(), each.ofStream, each.numbers);
            if (wanted.slow) it.Slow();
            it.halved = wanted.halved;
            it.Pair(wanted.paired);
            // Set after Pair, which puts leads back to 0.
            it.leads = wanted.leads;
            it.Frame(FRAME_KIND_PREVIEW);
        });
        // A place that one side lacks counts as 0. This adds what found alone has, and found[at]
        // below does the opposite, so the places of both are compared.
        for (const auto& [at, value] : found)
            expected.try_emplace(at, 0);
        for (const auto& [at, value] : expected) {
            if (found[at] == value) continue;
            char name[64], text[64];
            // The numbers are a key of Facts: "frame 11, 100 at 0x2" is the third buffer of the
            // tele's still.
            std::snprintf(name, sizeof(name), "frame %u, %u at %#x", at[0], at[1], at[2]);
            std::snprintf(text, sizeof(text), "%#x instead of %#x", found[at], value);
            sight.note(name, text);
        }
    });
    // Expectations that fail inside the bench go to googletest, so they are passed on here to
    // count against the story.
    if (testing::Test::HasFailure()) sight.note("its bench", "complains");
}

TEST(AlgoStories, EndAsIfAllHadBeenSetBefore) {
    EXPECT_EQ(
        (chip::Histories{"ALGO", invent, live, true}.judge(
            {"manual 3 1, capture 2, own-tables 26 363, answer",
             "bands 0 1 1, root 1, still, pair 1, tables 2, preview, lead 1, lock 1, tables 3, "
             "hues, busy 1, raw-knob 0 9, preview, still, output 1 1, busy 0, hold 0, dark 4",
             "depth 1 1, film-noise 1, own-picture, lines 2, zoomed 3, replay, slow, noise-knob 7, "
             "lit, curve 9, capture 3, tones 0, restart, size 0 30 20, capture 4"})),
        0u);
}

} // namespace
} // namespace camera::test
