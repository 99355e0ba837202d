// Whatever a host orders of two cameras, and whenever: each frame of the preview comes once, what
// is ordered comes once and is of the right moment, nobody waits for a partner's frame that doesn't
// come, and at the end the history does what one does that was never disturbed.
//
// HISTORY_SEED and HISTORY_STORIES choose others than the usual stories, and HISTORY_STORY plays
// one again, as a failure has printed it.

#include "camera/common/SysUtil.h"
#include "camera/filters/TimeMachine/test/history_rig.h"
#include "camera/wire/command_header.h"
#include "chip/native/events.h"

#include <deque>
#include <map>
#include <sstream>

namespace camera::test {
namespace {

using chip::Numbers, chip::Range;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

constexpr u32 both = 0b11;

/// A host, with what the controller and the capture filter see to.
struct Player : TimeMachine {
    static constexpr u64 frameTime = 33 * ISP_TIME_CODES_PER_MS;

    struct Camera {
        enum { streams, rests, stopped } state = streams;
        bool wantsStill = false;
        int lost = 0; ///< so many of its next frames
        u16 depth = 3;
        u32 bursts = 0; ///< that it has taken
        u32 newest = 0; ///< tag
    };
    /// A burst or a flash. All sensors in step take part in it.
    struct Capture {
        bool flash;
        u32 cameras; ///< whose pictures the host wants
        std::size_t sender;
        u32 due; ///< from that tag on
        int frames;
        int first = 0;          ///< so many are from the history
        bool marked = true;     ///< its frames tell whose it is
        bool disturbed = false; ///< nobody knows what comes of it
        int taken = 0;
        u32 lost = 0;                    ///< of these cameras a frame
        std::map<int, int> colours = {}; ///< by camera
    };
    struct Shot {
        std::size_t ch;
        u32 tag;
        enum { anything, no_still, preview, still } due;
        std::shared_ptr<Capture> of;
        bool leads, triggered = false;
        int index = 0, previews = 0, stills = 0;
    };

    explicit Player(chip::Sight& it) : sight(it) {}
    void TestBody() override {}
    void Complain(const char* what, const std::string& text = "") { sight.note(what, "!" + text); }

    // --- the sensors ---
    bool Streams(std::size_t ch) const { return cameras[ch].state == Camera::streams; }
    std::size_t Leader() const { return Streams(lead) || !Streams(1 - lead) ? lead : 1 - lead; }
    bool Leads(std::size_t ch) const { return !joined || ch == Leader(); }

    void Frames(int count = 1) {
        for (; count > 0; --count) {
            ++tag;
            const auto capture = captures.empty() || captures[0]->due > tag ? nullptr : captures[0];
            if (capture || suspended) unfiled = tag;
            led = Leader();
            u32 coming = 0;
            for (const std::size_t ch : {0, 1})
                if (Streams(ch) && (Leads(ch) || capture || tag % period == 0)) coming |= 1u << ch;
            if (capture && capture->taken == 0) {
                capture->disturbed |= capture->sender != Leader();
                capture->marked = !(wideMeasures && lead == 1);
            }
            for (const std::size_t ch : {swapped, 1 - swapped})
                if (coming >> ch & 1) Shoot(ch, coming, capture);
            if (capture && ++capture->taken == capture->frames) captures.pop_front();
            if (starved > 0 && --starved == 0) hoarded.clear(), fed = tag;
            std::erase_if(shots, [&](const auto& it) { return Settle(it.second); });
        }
    }
    void Shoot(std::size_t ch, u32 coming, const std::shared_ptr<Capture>& capture) {
        if (capture && !capture->flash && capture->taken + 1 == capture->frames &&
            (joined || ch == capture->sender))
            ++cameras[ch].bursts;
        if (cameras[ch].lost > 0) {
            --cameras[ch].lost;
            if (capture) capture->lost |= 1u << ch;
            return;
        }
        const bool leads = Leads(ch);
        Shot shot = {ch, tag, leads ? Shot::preview : Shot::anything, capture, leads};
        frame([&](sMetaData& meta) {
            meta.channel = static_cast<std::uint8_t>(ch);
            meta.timestamp = tag * frameTime;
            meta.masterCamPreview = meta.tm.bEnqueueFrame = leads;
            meta.masterCam = joined && wideMeasures && Streams(0) ? ch == 0 : leads;
            if (joined) meta.syncTag = {tag, u32(std::popcount(coming)), 1};
            if (Streams(0) && Streams(1)) meta.format.path = STREAMING_MODE_DMA;
            meta.ae.bracketsTaken = cameras[ch].bursts;
            meta.awb.frameCount = meta.frameCount;
            meta.wbGains[0] = u16(1000 + tag);
            meta.awb.slaves[1 - ch].valid = 1;
            meta.awb.slaves[1 - ch].colors.combo[0] = 1000 + tag;
            if (capture) Trigger(meta, *capture, shot);
            if (!shot.triggered && std::exchange(cameras[ch].wantsStill, false)) {
                meta.tm.bCaptureNow = shot.triggered = true;
                shot.due = leads ? Shot::still : Shot::anything;
            }
        });
        if (capture && Starved()) capture->lost |= 1u << ch;
        shots[number] = shot;
        cameras[ch].newest = tag;
        Look();
    }
    void Trigger(sMetaData& meta, const Capture& it, Shot& shot) {
        const std::size_t ch = meta.channel;
        const bool last = it.taken + 1 == it.frames, marked = it.marked || it.flash;
        const bool wanted = it.cameras == both || (marked ? ch == it.sender : shot.leads);
        if (!joined && ch != it.sender) return;
        if (it.flash) {
            meta.strobeActive = 1;
            if (!last) return;
            meta.tm.bFlashCapture = 1;
            meta.flash.kind = wanted;
        } else {
            meta.ae.bracketingCapture = 1;
            meta.ae.bracketMode = AE_BRACKET_MODE_HDR;
            meta.ae.firstBracket = it.taken == 0;
            meta.ae.lastBracket = last;
            meta.ae.bracketFlag = (it.cameras == both) | (marked && ch == it.sender) << 1;
        }
        shot.triggered = true;
        shot.index = it.first + it.taken;
        shot.due = it.disturbed ? Shot::anything
                   : wanted     ? Shot::still
                   : shot.leads ? Shot::preview
                                : Shot::no_still;
    }

    // --- what comes out ---
    bool Starved() const { return starved > 0 || tag < fed + 3; }
    void Look() {
        std::map<std::pair<u32, bool>, int> partners;
        for (const Sent& it : sent()) {
            const bool still = it.info.kind == FRAME_KIND_STILL;
            const sSyncTag& sync = it.meta.syncTag;
            if (sync.chInSync > 1) ++partners[{sync.tag, still}];
            tale << ' ' << "wt"[it.meta.channel] << tag - it.meta.timestamp / frameTime
                 << (still ? "*" : "") << (sync.chInSync > 1 ? "" : "!");
            if (still)
                tale << it.meta.tm.uBracketingCount << ',' << std::hex << it.info.multiPass
                     << std::dec << ',' << int(it.info.syncMask) << it.info.bRetain
                     << it.info.bUseRefFrame << ',' << 1000 + tag - it.meta.wbGains[0];
            const auto found = shots.find(it.info.frameCount);
            Shot* const shot = found != shots.end() ? &found->second : nullptr;
            if (still && (!shot || !shot->triggered || shot->previews != 0)) {
                Photograph(it);
            } else if (shot) {
                ++(still ? shot->stills : shot->previews);
                if (still && shot->of && !shot->of->flash) Picture(it, *shot->of, shot->index);
            }
        }
        for (const auto& [frame, count] : partners)
            if (count != 2 && !Starved())
                Complain("a partner doesn't come", frame.second ? " for a still" : "");
    }
    void Picture(const Sent& it, Capture& burst, int index) {
        if (burst.disturbed || Starved()) return;
        const int colour = it.meta.wbGains[0], ch = it.meta.channel;
        if (burst.first != 0 && burst.colours.try_emplace(ch, colour).first->second != colour)
            Complain("a burst's colours differ", " of camera " + std::to_string(ch));
        if (index >= 0 && !(burst.lost >> ch & 1) && int(it.meta.tm.uBracketingCount) != index)
            Complain("a burst is numbered wrong", std::to_string(index));
    }
    void Photograph(const Sent& it) {
        if (it.meta.channel == photo.ch) --photo.due;
        if (photo.of) Picture(it, *photo.of, -1);
        if (it.meta.timestamp < photo.at && photo.isExact) Complain("a photograph is too old");
        if (it.meta.timestamp > photo.at && photo.isExact && !photo.several)
            Complain("a photograph is too new");
        if (photo.due < 0) Complain("a photograph that nobody wants");
    }
    /// False: it may wait for a partner until its camera's next frame comes.
    bool Settle(const Shot& it) {
        if (it.tag >= cameras[it.ch].newest) return false;
        const int stills = it.due == Shot::still, previews = it.due == Shot::preview;
        const bool previewed = it.previews == previews || it.due == Shot::no_still;
        if (Starved() || it.due == Shot::anything || (it.stills == stills && previewed))
            return true;
        Complain(!it.triggered        ? "a preview doesn't come once"
                 : it.stills > stills ? "a picture that nobody wants"
                                      : "an ordered picture is lost");
        return true;
    }

    // --- orders ---
    int Take(std::size_t ch, bool several, int count, int age, bool keep,
             const std::shared_ptr<Capture>& burst = nullptr) {
        const sCIspCmdDestination dest = {.channel = u32(ch), .chBitMask = both, .group = 1};
        const u64 time = (tag - std::min<u32>(age, tag)) * frameTime;
        u64 oldest = 0, newest = 0;
        const std::size_t from = several ? led : ch;
        tm->PTSRangeGet(from, &oldest, &newest);
        sTimeMachineSnapShot request = at(time, keep, u16(count));
        if (burst) {
            request.bracketingMode = AE_BRACKET_MODE_HDR;
            request.captureFlags = CAPTURE_FLAG_BRACKET | CAPTURE_FLAG_MORE_REQUESTS;
        }
        const bool isExact = count == 1 && oldest <= time && time <= newest && Leads(from) &&
                             time > unfiled * frameTime;
        const Photo before = photo;
        if (count > 0) photo = {from, count, time, isExact, several, burst};
        const int rc = tm->SnapShot(several ? dest.word() : ch, request);
        Look();
        if (rc != 0) photo = before;
        return rc;
    }
    void TakePhoto(u32 who, int count, int age, bool keep) {
        const bool several = who == 2 && joined;
        Take(several ? Leader() : who % 2, several, count, age, keep);
    }
    /// Exposure control and the sensor take their time.
    u32 Due(int waits) const { return tag + 3 + u32(waits); }
    void Burst(bool ofBoth, int frames, int history, int waits) {
        const std::size_t sender = Leader();
        const auto waits_too = [](const auto& it) { return it->taken == 0 || it->flash; };
        if (!Streams(sender) || std::ranges::any_of(captures, waits_too)) return;
        const bool several = ofBoth && joined;
        const auto burst = std::make_shared<Capture>(
            Capture{false, several ? both : 1u << sender, sender, Due(waits), frames});
        for (const std::size_t ch : {0, 1})
            if (several || ch == sender) tm->PropertyWrite(ch, ISP_PROPERTY_TM_NEW_BURST, 1);
        burst->first = history;
        if ((history != 0 || several) && Take(sender, several, history, 0, true, burst) != 0)
            burst->first = 0;
        captures.push_back(burst);
    }
    void Flash(bool ofBoth, int waits) {
        const std::size_t sender = Leader();
        const auto flashes = [](const auto& it) { return it->flash; };
        if (!Streams(sender) || std::ranges::any_of(captures, flashes)) return;
        const bool several = ofBoth && joined;
        if (several && tm->PropertyWrite(sender, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, both) != 0)
            return;
        captures.push_back(std::make_shared<Capture>(
            Capture{true, several ? both : 1u << sender, sender, Due(waits), 4}));
    }
    /// Its frames that wait for a partner go with it.
    void Leaves(std::size_t ch) {
        for (auto& [_, shot] : shots)
            if (!shot.leads || !joined || ch == Leader()) shot.due = Shot::anything;
        std::erase_if(captures, [&](const auto& it) { return it->sender == ch && it->taken == 0; });
        for (const auto& it : captures)
            it->disturbed |= it->sender == ch;
        if (photo.ch == ch) photo = {};
        cameras[ch].wantsStill = false;
    }
    void Rest(std::size_t ch) {
        if (!Streams(ch)) return;
        Leaves(ch);
        cameras[ch].state = Camera::rests;
        tm->FlushMasterSlaveSyncFrames(ch);
        Look();
    }
    void Stop(std::size_t ch) {
        if (cameras[ch].state == Camera::stopped) return;
        Leaves(ch);
        cameras[ch].state = Camera::stopped;
        tm->FlushCapturedFrames(ch), tm->ChannelStop(ch);
        Look();
    }
    void Start(std::size_t ch) {
        if (cameras[ch].state == Camera::rests) tm->Awake(ch);
        if (cameras[ch].state == Camera::stopped)
            tm->ChannelStart(ch), Depth(ch, cameras[ch].depth);
        if (!Streams(ch))
            for (const auto& it : captures)
                it->lost |= 1u << ch;
        cameras[ch].state = Camera::streams;
    }
    void Depth(std::size_t ch, u16 depth) {
        tm->DepthSet(ch, cameras[ch].depth = depth, FRAME_SELECTION_NEAREST);
    }
    void Suspend(bool on) { tm->SuspendQueue(0, suspended = on); }
    void Join(bool on) {
        if (std::exchange(joined, on) == on) return;
        for (const auto& it : captures)
            it->disturbed = true;
        tm->MSControlEnable(on ? both : 0);
        tm->PropertyWrite(0, ISP_PROPERTY_TM_MS_SYNC_ENABLE, on);
        Look();
    }
    void Starve(int frames) {
        while (HeldBuffer buffer = HeldBuffer::From(copies.get()))
            hoarded.push_back(buffer);
        starved = frames;
    }
    void Finish() {
        while (!captures.empty())
            Frames();
        Frames(4);
    }

    void Tell(const char* what) { sight.note(what, std::exchange(tale, {}).str()); }
    void Judge() {
        Finish();
        for (const std::size_t ch : {0, 1})
            Start(ch), tm->PDEEnable(ch, false, false), cameras[ch].lost = 0;
        Join(true);
        Finish();
        if (photo.due > 0 && !Starved()) Complain("a photograph is lost");
        u32 owed = 0;
        tm->PropertyRead(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, &owed);
        if (owed != 0) Complain("a camera owes a frame");

        lead = swapped = 0, period = 1, wideMeasures = false;
        Suspend(false);
        Depth(0, 3), Depth(1, 3);
        Frames(5), tale.str(""), Frames(3), Tell("1 preview");
        TakePhoto(2, 2, 1, true), Tell("2 photograph of both");
        Burst(true, 3, 1, 1), Finish(), Tell("3 burst of both");
        Flash(false, 1), Finish(), Tell("4 flash");
        Burst(false, 2, 0, 0), Finish(), Tell("5 burst");
        Flash(true, 1), Finish(), Tell("6 flash of both");
        lead = 1, Frames(4), TakePhoto(2, 1, 0, false), Frames(2),
        Tell("7 photograph behind a zoom");
        Stop(1), Join(false), lead = 0, Frames(4), Burst(false, 2, 2, 0), Finish(), Tell("8 alone");
        hoarded.clear();
    }

    chip::Sight& sight;
    std::array<Camera, 2> cameras;
    bool joined = true, wideMeasures = false;
    std::size_t lead = 0, led = 0, swapped = 0;
    u32 tag = 0, period = 1; ///< of the follower's frames
    bool suspended = false;
    u32 unfiled = 0; ///< the last tag that the histories lack
    std::deque<std::shared_ptr<Capture>> captures;
    std::map<u32, Shot> shots;
    struct Photo {
        std::size_t ch = 0;
        int due = 0;
        u64 at = 0;
        bool isExact = false, several = false;
        std::shared_ptr<Capture> of;
    } photo;
    std::ostringstream tale;
    std::vector<HeldBuffer> hoarded;
    int starved = 0;
    u32 fed = 0;
};

constexpr Range who = {0, 1, Range::whole}, few = {0, 4, Range::whole};

const chip::Event<Player> orders[] = {
    {"frames", 14, {{1, 6, Range::whole}}, [](Player& it, Numbers n) { it.Frames(int(n[0])); }},
    {"photo",
     6,
     {{0, 2, Range::whole}, {1, 3, Range::whole}, few, who},
     [](Player& it, Numbers n) { it.TakePhoto(u32(n[0]), int(n[1]), int(n[2]), n[3] != 0); }},
    {"burst",
     6,
     {who, {1, 4, Range::whole}, {0, 2, Range::whole}, few},
     [](Player& it, Numbers n) { it.Burst(n[0] != 0, int(n[1]), int(n[2]), int(n[3])); }},
    {"flash", 3, {who, few}, [](Player& it, Numbers n) { it.Flash(n[0] != 0, int(n[1])); }},
    {"still",
     3,
     {who},
     [](Player& it, Numbers n) {
         if (it.Streams(u32(n[0]))) it.cameras[u32(n[0])].wantsStill = true;
     }},
    {"lose",
     4,
     {who, {1, 2, Range::whole}},
     [](Player& it, Numbers n) { it.cameras[u32(n[0])].lost = int(n[1]); }},
    {"lead", 4, {who}, [](Player& it, Numbers n) { it.lead = u32(n[0]); }},
    {"measures", 1, {who}, [](Player& it, Numbers n) { it.wideMeasures = n[0] != 0; }},
    {"first", 1, {who}, [](Player& it, Numbers n) { it.swapped = u32(n[0]); }},
    {"period", 2, {{1, 4, Range::whole}}, [](Player& it, Numbers n) { it.period = u32(n[0]); }},
    {"rest", 3, {who}, [](Player& it, Numbers n) { it.Rest(u32(n[0])); }},
    {"stop", 2, {who}, [](Player& it, Numbers n) { it.Stop(u32(n[0])); }},
    {"start", 5, {who}, [](Player& it, Numbers n) { it.Start(u32(n[0])); }},
    {"join", 2, {who}, [](Player& it, Numbers n) { it.Join(n[0] != 0); }},
    {"depth",
     2,
     {who, {1, 6, Range::whole}},
     [](Player& it, Numbers n) { it.Depth(u32(n[0]), u16(n[1])); }},
    {"suspend", 2, {who}, [](Player& it, Numbers n) { it.Suspend(n[0] != 0); }},
    {"map",
     1,
     {who, who},
     [](Player& it, Numbers n) { it.tm->PDEEnable(u32(n[0]), n[1] != 0, false); }},
    {"starve", 1, {few}, [](Player& it, Numbers n) { it.Starve(int(n[0]) + 1); }},
};

chip::Story invent(std::mt19937& random) {
    return chip::invent_story<Player>(orders, random, 3 + random() % 14);
}

void live(const chip::Story& story, chip::Sight& sight) {
    Player player(sight);
    player.streaming([&] {
        player.tm->ChannelStart(1);
        player.tm->MSControlEnable(both);
        player.tm->PropertyWrite(0, ISP_PROPERTY_TM_MS_SYNC_ENABLE, 1);
        player.tm->EnqueueFrameEnable(0, true, true);
        player.Depth(0, 3), player.Depth(1, 3);
        chip::tell<Player>(player, orders, story);
        player.Judge();
    });
    if (testing::Test::HasFailure()) sight.note("a check", "fails");
}

TEST(HistoryStories, EndAsTheHostHasOrdered) {
    EXPECT_EQ((chip::Histories{"HISTORY", invent, live}.judge(
                  {"lead 1, measures 1, burst 0 4 0 0, frames 4, burst 1 2 0 0",
                   "period 4, frames 1, burst 1 3 1 0", "burst 1 2 0 0, frames 2, lose 0 1",
                   "burst 1 2 0 0, frames 2, lose 0 2", "flash 0 0, frames 6, flash 1 0",
                   "rest 0, frames 5, start 0, burst 1 2 1 1",
                   "frames 6, photo 2 2 1 1, flash 1 1, lose 1 1, still 0, frames 5, lead 1, "
                   "burst 0 3 2 0, photo 0 1 2 0, stop 0, frames 4, start 0, suspend 1, frames 6, "
                   "photo 2 1 0 1, join 0, starve 2, burst 1 2 1 1, frames 3, rest 1"})),
              0u);
}

} // namespace
} // namespace camera::test
