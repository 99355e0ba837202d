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
#include <set>
#include <sstream>

namespace camera::test {
namespace {

using chip::Numbers, chip::Range;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

// One bit for each camera, bit 0 for camera 0 and bit 1 for camera 1; the masks in Capture, Frames
// and Shoot are built the same way.
constexpr u32 both = 0b11;

/// A host, with what the controller and the capture filter see to.
struct Player : TimeMachine {
    // A frame's timestamp is its tag times this, so dividing a timestamp by it gives the tag back.
    // Look and Take rely on that.
    static constexpr u64 frameTime = 33 * ISP_TIME_CODES_PER_MS;

    // What the player knows of one sensor. A resting camera is woken again with Awake, a stopped
    // one needs ChannelStart and its depth set anew, which is why the depth is remembered here.
    struct Camera {
        enum { streams, rests, stopped } state = streams;
        bool wantsStill = false;
        int lost = 0; ///< so many of its next frames
        u16 depth = 3;
        u32 bursts = 0; ///< that it has taken
        // Moves on only with frames that aren't lost. Settle keeps a shot open until this has
        // passed the shot's tag.
        u32 newest = 0; ///< tag
    };
    /// A burst or a flash. All sensors in step take part in it.
    struct Capture {
        bool flash;
        // A mask. An order for one camera names the leader of that moment, and the other camera
        // then takes part without its pictures being wanted.
        u32 cameras; ///< whose pictures the host wants
        std::size_t sender;
        u32 due; ///< from that tag on
        int frames;
        bool twice = false;     ///< each with its second exposure, or without red eyes
        bool moves = false;     ///< the lens, in a frame ahead of them
        // The live pictures are numbered on from here: with 2 from the history, the first live one
        // is number 2.
        int first = 0;          ///< so many are from the history
        // Settled when the first frame is taken. If it is false, the wanted camera is the one that
        // leads at that frame, not the sender.
        bool marked = true;     ///< its frames tell whose it is
        bool disturbed = false; ///< nobody knows what comes of it
        int taken = 0;
        u32 lost = 0;                                       ///< of these cameras a frame
        std::map<int, std::pair<int, CBuffer*>> looks = {}; ///< by camera
    };
    // One frame that a camera has delivered, with what must come out of it and what has come so
    // far. It lives in `shots` from Shoot until Settle drops it.
    struct Shot {
        std::size_t ch;
        u32 tag;
        enum { anything, follows, preview, still } due; ///< it follows: maybe a preview
        std::shared_ptr<Capture> of;
        bool leads, triggered = false;
        int index = 0, outputs = 1, previews = 0, stills = 0;
    };

    explicit Player(chip::Sight& it) : sight(it) {}
    void TestBody() override {}
    void Complain(const char* what, const std::string& text = "") { sight.note(what, "!" + text); }

    // --- the sensors ---
    bool Streams(std::size_t ch) const { return cameras[ch].state == Camera::streams; }
    // The other camera stands in only if the chosen one doesn't stream and the other does. With
    // lead 0 and camera 0 at rest, camera 1 leads; with both at rest it stays 0.
    std::size_t Leader() const { return Streams(lead) || !Streams(1 - lead) ? lead : 1 - lead; }
    // Cameras that aren't joined each lead themselves, so both may be true at once.
    bool Leads(std::size_t ch) const { return !joined || ch == Leader(); }

    // One turn is one moment of both sensors: find who delivers, shoot, decide what is owed, then
    // settle older shots. A capture's count goes up after both cameras have shot, so that both see
    // the same position in it.
    void Frames(int count) {
        for (; count > 0; --count) {
            ++tag;
            // Just the front of the queue is looked at, so a later order waits for it even when
            // its own tag has come.
            const auto capture = captures.empty() || captures[0]->due > tag ? nullptr : captures[0];
            // The player reckons with no history frame from a capture or from a suspended queue,
            // so Take expects an exact photograph only from later tags.
            if (capture || suspended) unfiled = tag;
            // Kept apart from Leader(), which an order may change before the next frame. Take
            // needs the one that led when the newest frame came.
            led = Leader();
            u32 coming = 0;
            // The leader delivers at each tag, the follower at multiples of the period or during a
            // capture. With period 3, the follower comes at tags 3, 6 and 9.
            for (const std::size_t ch : {0, 1})
                if (Streams(ch) && (Leads(ch) || capture || tag % period == 0)) coming |= 1u << ch;
            // If the lead has passed to the other camera between the order and its first frame,
            // the outcome is open.
            if (capture && capture->taken == 0) {
                capture->disturbed |= capture->sender != Leader();
                capture->marked = !(wideMeasures && lead == 1);
            }
            for (const std::size_t ch : {0, 1})
                if (coming >> ch & 1) Shoot(ch, coming, capture);
            // A follower's frame is owed as a preview only once both frames of its tag are there.
            // This can't be told in Shoot, where camera 0 comes before camera 1.
            for (auto& [_, it] : shots)
                if (it.tag == tag && it.due == Shot::follows && IsWhole(tag))
                    it.due = Shot::preview;
            if (IsWhole(tag)) pairs.insert(tag);
            // The count rises even if both cameras lose the frame, so a capture that is due always
            // ends and Finish can't run forever. Shots that belong to it keep it alive after it
            // leaves the queue.
            if (capture && ++capture->taken == capture->frames) captures.pop_front();
            // The effects last a little longer than the shortage: if it ends at tag 20, fed is 23,
            // and Starved() holds through tag 22.
            if (starved > 0 && --starved == 0) hoarded.clear(), fed = tag + 3;
            std::erase_if(shots, [&](const auto& it) { return Settle(it.second); });
        }
    }
    // The first frame after a start never counts as a pair: started at tag 10, woken is 11, and 12
    // is the first that can. Settled shots are gone from the map, so ask this for the current tag.
    bool IsWhole(u32 frame) const {
        return frame > woken &&
               std::ranges::count(shots, frame, [](const auto& it) { return it.second.tag; }) == 2;
    }
    void Shoot(std::size_t ch, u32 coming, const std::shared_ptr<Capture>& capture) {
        // Counted before the loss below, because the sensor has taken the burst even if its last
        // frame never arrives. Without joining, the sender alone counts it.
        if (capture && !capture->flash && capture->taken + 1 == capture->frames &&
            (joined || ch == capture->sender))
            ++cameras[ch].bursts;
        if (cameras[ch].lost > 0) {
            --cameras[ch].lost;
            if (capture) capture->lost |= 1u << ch;
            return;
        }
        const bool leads = Leads(ch);
        Shot shot = {ch, tag, leads ? Shot::preview : Shot::follows, nullptr, leads};
        frame([&](sMetaData& meta) {
            meta.channel = static_cast<std::uint8_t>(ch);
            meta.timestamp = tag * frameTime;
            meta.masterCamPreview = meta.tm.bEnqueueFrame = leads;
            // With measuring by camera 0, this mark stays on camera 0 even while camera 1 leads
            // the preview.
            meta.masterCam = joined && wideMeasures && Streams(0) ? ch == 0 : leads;
            // The number announced includes a camera whose frame is then lost, so the filter is
            // told of a partner that doesn't come.
            if (joined) meta.syncTag = {tag, u32(std::popcount(coming)), 1};
            if (Streams(0) && Streams(1)) meta.format.path = STREAMING_MODE_DMA;
            meta.isSifrOn = second;
            meta.ae.bracketsTaken = cameras[ch].bursts;
            meta.awb.frameCount = meta.frameCount;
            // The gain carries the tag: frame 20 has 1020. Look prints how old a picture's colours
            // are from it, and Picture compares it within a burst.
            meta.wbGains[0] = u16(1000 + tag);
            meta.awb.slaves[1 - ch].valid = 1;
            meta.awb.slaves[1 - ch].colors.combo[0] = 1000 + tag;
            if (capture) Trigger(meta, capture, shot);
            // The wish is taken back only if no capture has triggered this frame; otherwise it
            // stays for the camera's next one.
            if (!shot.triggered && std::exchange(cameras[ch].wantsStill, false)) {
                meta.tm.bCaptureNow = shot.triggered = true;
                shot.due = leads ? Shot::still : Shot::anything;
            }
        });
        if (capture && Starved()) capture->lost |= 1u << ch;
        if (Starved()) shot.due = Shot::anything;
        // Filed before Look, which finds the shot by the frame count of what was sent.
        shots[number] = shot;
        cameras[ch].newest = tag;
        Look();
    }
    void Trigger(sMetaData& meta, const std::shared_ptr<Capture>& of, Shot& shot) {
        const Capture& it = *of;
        const std::size_t ch = meta.channel;
        // The count is still that of the frames before this one. A burst of 3 has its last at
        // taken 2.
        const bool last = it.taken + 1 == it.frames, marked = it.marked || it.flash;
        const bool wanted = it.cameras == both || (marked ? ch == it.sender : shot.leads);
        if (!joined && ch != it.sender) return;
        if (it.flash) {
            meta.strobeActive = 1;
            // The earlier frames only light the scene and stay plain previews; of the 4 frames of
            // a flash, the fourth is captured.
            if (!last) return;
            meta.tm.bFlashCapture = 1;
            meta.flash.kind = wanted;
            meta.flash.redEyeMode = it.twice;
        } else {
            meta.ae.firstBracket = it.taken == 0;
            // Bit 0 says that both are wanted, bit 1 that this is the marked sender. In a burst of
            // both the sender gets 3 and its partner 1; in a marked burst of one they get 2 and 0.
            meta.ae.bracketFlag = (it.cameras == both) | (marked && ch == it.sender) << 1;
            // The lens moves in the first frame, which carries the first-bracket mark but triggers
            // nothing and so remains a preview.
            if (it.taken < it.moves) return;
            meta.ae.bracketingCapture = 1;
            meta.ae.bracketMode = AE_BRACKET_MODE_HDR;
            meta.ae.lastBracket = last;
            if (it.twice) meta.tm.reqCaptureFrameType = CISP_CAPTURE_FRAME_BOTH;
        }
        shot.triggered = true;
        shot.of = of;
        shot.outputs = 1 + it.twice;
        // For 2 from the history, a lens move and two exposures, the frame with taken 2 gets 2 +
        // (2 - 1) * 2 = 4, and its two outputs are numbers 4 and 5.
        shot.index = it.first + (it.taken - it.moves) * shot.outputs;
        // A frame that is triggered but not wanted still owes what it would have owed without the
        // capture.
        shot.due = it.disturbed ? Shot::anything
                   : wanted     ? Shot::still
                   : shot.leads ? Shot::preview
                                : Shot::follows;
    }

    // --- what comes out ---
    bool Starved() const { return starved > 0 || tag < fed; }
    void Look() {
        // Partners share kind, tag, exposure and red-eye pass. They must come within the same
        // Look, so an odd count means that one is waiting or lost.
        std::map<std::array<u32, 4>, int> partners;
        for (const Sent& it : sent()) {
            const bool still = it.info.kind == FRAME_KIND_STILL;
            const sSyncTag& sync = it.meta.syncTag;
            if (sync.chInSync > 1)
                ++partners[{still, sync.tag, it.meta.tm.captureFrameType, it.meta.tm.rerPass}];
            // Ages are told instead of tags, so that tales of stories of different length can be
            // compared. A lone preview of tag 18 from camera 1 at tag 20 reads "t2!"; a still has
            // a star.
            tale << ' ' << "wt"[it.meta.channel] << tag - it.meta.timestamp / frameTime
                 << (still ? "*" : "") << (sync.chInSync > 1 ? "" : "!");
            if (still)
                tale << int{it.meta.tm.uBracketingCount} << ',' << std::hex << it.info.multiPass
                     << std::dec << ',' << int{it.info.syncMask} << int{it.info.bRetain}
                     << int{it.info.bUseRefFrame} << ',' << 1000 + tag - it.meta.wbGains[0];
            const auto found = shots.find(it.info.frameCount);
            Shot* const shot = found != shots.end() ? &found->second : nullptr;
            // A still counts as a photograph from the history if its frame wasn't triggered or has
            // already gone out as a preview. Other stills belong to the shot's own capture.
            if (still && (!shot || !shot->triggered || shot->previews != 0)) {
                Photograph(it);
            } else if (shot) {
                ++(still ? shot->stills : shot->previews);
                if (still && shot->of && !shot->of->flash) Picture(it, *shot->of, shot->index++);
            }
        }
        for (const auto& [frame, count] : partners)
            if (count % 2 != 0 && !Starved())
                Complain("a partner doesn't come", frame[0] ? " for a still" : "");
    }
    void Picture(const Sent& it, Capture& burst, int index) {
        const int ch = it.meta.channel;
        if (burst.disturbed || Starved() || burst.lost >> ch & 1) return;
        const std::pair look(int(it.meta.wbGains[0]), it.buffers[8]);
        // The first picture of a camera, from the history or live, sets the look, and try_emplace
        // leaves it in place for the later ones to match. Bursts without history aren't held to
        // this.
        if (burst.first != 0 && burst.looks.try_emplace(ch, look).first->second != look)
            Complain("a burst's colours or tones differ", " of camera " + std::to_string(ch));
        // Photograph passes -1, as pictures from the history are checked for their look but not
        // for their number. After a loss, only the sender's numbers are foreseeable.
        if (index < 0 || (burst.lost != 0 && ch != int(burst.sender))) return;
        if (int(it.meta.tm.uBracketingCount) != index)
            Complain("a burst is numbered wrong", std::to_string(index));
    }
    void Photograph(const Sent& it) {
        // Counted for one camera, so a photograph of both takes one off, not two. Below zero, more
        // have come than were ordered.
        if (it.meta.channel == photo.ch) --photo.due;
        if (photo.of) Picture(it, *photo.of, -1);
        if (photo.isExact && it.meta.timestamp != photo.at)
            Complain("a photograph is of another moment");
        if (photo.isExact && photo.several && it.meta.syncTag.chInSync < 2)
            Complain("a photograph is alone");
        if (photo.due < 0) Complain("a photograph that nobody wants");
    }
    /// False: it may wait for a partner until its camera's next frame comes.
    bool Settle(const Shot& it) {
        // Its camera's next frame is the deadline. True means that the shot can be forgotten.
        if (it.tag >= cameras[it.ch].newest) return false;
        const int stills = it.due == Shot::still ? it.outputs : 0,
                  previews = it.due == Shot::preview;
        // A leader's that goes on alone doesn't tell that the burst is its partner's.
        const bool unsure = it.due != Shot::still && it.of && it.of->lost != 0;
        // A still that is due allows no preview of the same frame, while a follower whose partner
        // is missing may come either way.
        const bool previewed = it.previews == previews || it.due == Shot::follows;
        if (Starved() || unsure || it.due == Shot::anything || (it.stills == stills && previewed))
            return true;
        Complain(!it.triggered        ? "a preview doesn't come once"
                 : it.stills > stills ? "a picture that nobody wants"
                                      : "an ordered picture is lost");
        // Dropped after the complaint too, so each failure is told once.
        return true;
    }

    // --- orders ---
    /// By their time, or else (`type` isn't 0) by their places, with those exposures.
    int Take(std::size_t ch, bool several, int count, int age, bool keep, int type,
             const std::shared_ptr<Capture>& burst = nullptr) {
        const sCIspCmdDestination dest = {.channel = u32(ch), .chBitMask = both, .group = 1};
        // The age is cut to the tag, so early in a story the time stops at 0: tag 2 and age 3 give
        // 0, not a huge unsigned number.
        const u64 time = (tag - std::min<u32>(age, tag)) * frameTime;
        const std::size_t from = several ? led : ch;
        sTimeMachineSnapShot request = at(time, keep, u16(count));
        request.multiBit = type != 0;
        // Types 1 to 3 become frame types 0 to 2. For type 0 the value wraps round, but multiBit
        // is then off and the request goes by its time.
        for (int i = 0; i < count; ++i)
            request.frameIndex[i] = std::uint8_t(age + i), request.frameType[i] = u32(type) - 1;
        if (burst) {
            request.bracketingMode = AE_BRACKET_MODE_HDR;
            request.captureFlags = CAPTURE_FLAG_BRACKET | CAPTURE_FLAG_MORE_REQUESTS;
        }
        const auto has = [&](std::size_t it) {
            u64 oldest = 0, newest = 0;
            tm->PTSRangeGet(it, &oldest, &newest);
            return oldest <= time && time <= newest;
        };
        // The moment can be foretold only for a single picture by time, from a leader whose
        // history reaches that far and lacks nothing since. For both cameras, that tag must also
        // have come as a pair.
        const bool isExact = type == 0 && count == 1 && has(from) && Leads(from) &&
                             time > unfiled * frameTime &&
                             (!several || (has(1 - from) && pairs.contains(time / frameTime)));
        // The expectation has to stand before the order, since Look counts against it right after.
        // A refused order brings the former one back.
        const Photo before = photo;
        // Type 3 gives two pictures for each place, so 2 places owe 4. A burst with nothing from
        // the history leaves the earlier photograph's count alone.
        if (count > 0)
            photo = {from, count * (1 + (type == 3)), time, isExact, several, burst, tag};
        const int rc = tm->SnapShot(several ? dest.word() : ch, request);
        Look();
        if (rc != 0) photo = before;
        return rc;
    }
    /// `who` may be both.
    void TakePhoto(std::size_t who, int count, int age, bool keep, int type) {
        // Without joining there is no photograph of both, and 2 then falls to camera 0.
        const bool several = who == 2 && joined;
        Take(several ? Leader() : who % 2, several, count, age, keep, type);
    }
    /// From what exposure control and the sensor take on.
    std::shared_ptr<Capture> Order(bool isFlash, bool ofBoth, int waits, int frames) {
        // Ordered at tag 10 with 2 to wait, the first frame is 15. The sender is fixed here and
        // doesn't follow a later change of the lead.
        return std::make_shared<Capture>(Capture{isFlash, ofBoth && joined ? both : 1u << Leader(),
                                                 Leader(), tag + 3 + waits, frames});
    }
    void Burst(bool ofBoth, int frames, int history, int waits, int kind) {
        // Another burst may be queued once the one before has taken two frames, but not while a
        // flash is pending.
        const auto hinders = [](const auto& it) { return it->taken < 2 || it->flash; };
        if (!Streams(Leader()) || std::ranges::any_of(captures, hinders)) return;
        const auto burst = Order(false, ofBoth, waits, frames);
        const bool several = burst->cameras == both;
        burst->twice = second && kind & 1;
        burst->moves = kind & 2;
        // The lens frame is added to those asked for: 3 pictures with a move take 4 frames.
        burst->frames += burst->moves;
        for (const std::size_t ch : {0, 1})
            if (burst->cameras >> ch & 1) tm->PropertyWrite(ch, ISP_PROPERTY_TM_NEW_BURST, 1);
        // Set before Take, because Picture reads it for the pictures that Take brings out. If the
        // order is refused, numbering starts at 0.
        burst->first = history;
        burst->disturbed = Starved();
        // A burst of both places this order even with a count of 0, for its destination names both
        // cameras.
        if ((history != 0 || several) &&
            Take(burst->sender, several, history, 0, true, 0, burst) != 0)
            burst->first = 0;
        captures.push_back(burst);
    }
    void Flash(bool ofBoth, int waits, bool twice) {
        const auto flashes = [](const auto& it) { return it->flash; };
        if (!Streams(Leader()) || std::ranges::any_of(captures, flashes)) return;
        const auto flash = Order(true, ofBoth, waits, 4);
        flash->twice = twice;
        // Both must be asked for before the flash comes; if that is refused, no flash is queued.
        if (flash->cameras == both &&
            tm->PropertyWrite(Leader(), ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, both) != 0)
            return;
        captures.push_back(flash);
    }
    void Still(std::size_t ch) { cameras[ch].wantsStill = Streams(ch); }
    void Lose(std::size_t ch, int frames) { cameras[ch].lost = frames; }
    /// Its frames that wait for a partner go with it.
    void Leaves(std::size_t ch) {
        // When a follower leaves, the leader's frames are still owed. In the other cases nothing
        // can be promised, neither for the one that leaves nor for its partner. Call this before
        // the state changes, as Leader() depends on it.
        for (auto& [_, shot] : shots)
            if (!shot.leads || !joined || ch == Leader()) shot.due = Shot::anything;
        // Captures not yet begun go with their sender; those under way run on, but their outcome
        // is open.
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
        Camera& camera = cameras[ch];
        if (camera.state == Camera::streams) return;
        if (camera.state == Camera::rests) tm->Awake(ch);
        // The depth is set again from what the player remembers, after the channel has started.
        if (camera.state == Camera::stopped) tm->ChannelStart(ch), Depth(ch, camera.depth);
        // A camera that comes back may have missed part of a queued capture, so its share is
        // treated as incomplete.
        for (const auto& it : captures)
            it->lost |= 1u << ch;
        camera.state = Camera::streams;
        woken = tag + 1;
    }
    void SessionEnds() {
        // Both stop while still joined, and the resets come last.
        Stop(0), Stop(1), Join(false);
        tm->Reset(0), tm->Reset(1);
        suspended = false;
    }
    void Depth(std::size_t ch, u16 depth) {
        tm->DepthSet(ch, cameras[ch].depth = depth, FRAME_SELECTION_NEAREST);
    }
    void Suspend(bool on) { tm->SuspendQueue(0, suspended = on); }
    void Tone() {
        const HeldBuffer map = HeldBuffer::From(raws.get());
        post(*ltm, std::array{map.get()});
    }
    void Map(std::size_t ch, bool on) { tm->PDEEnable(ch, on, false); }
    void Join(bool on) {
        if (std::exchange(joined, on) == on) return;
        // Who is wanted and who triggers depends on joining, so captures queued across the change
        // can't be foretold.
        for (const auto& it : captures)
            it->disturbed = true;
        tm->MSControlEnable(joined ? both : 0);
        tm->PropertyWrite(0, ISP_PROPERTY_TM_MS_SYNC_ENABLE, joined);
        tm->EnqueueFrameEnable(0, true, true);
        Look();
    }
    void Lead(std::size_t ch) { lead = ch; }
    void MeasureByWide(bool on) { wideMeasures = on; }
    void ExposeTwice(bool on) { second = on; }
    // Must not be 0, since Frames divides by it.
    void FollowEach(u32 frames) { period = frames; }
    /// Nobody gives buffers back for so long.
    void Starve(int frames) {
        // Takes free buffers until the pool gives none. Frames lets them go when the count runs
        // out, so the count must be at least 1.
        while (HeldBuffer buffer = HeldBuffer::From(copies.get()))
            hoarded.push_back(buffer);
        starved = frames;
    }
    void Finish() {
        while (!captures.empty())
            Frames(1);
        Frames(4);
    }

    void Tell(const char* what) { sight.note(what, std::exchange(tale, {}).str()); }
    // First the story is brought to an end and its debts are checked. Then a fixed programme is
    // played from the same settings, and its tales show whether the story has left a trace.
    void Judge() {
        Finish();
        for (const std::size_t ch : {0, 1})
            Start(ch), tm->PDEEnable(ch, false, false), cameras[ch].lost = 0;
        Join(true);
        Finish();
        // An order placed before the buffers had recovered isn't held against the filter.
        if (photo.due > 0 && photo.since >= fed) Complain("a photograph is lost");
        u32 owed = 0;
        tm->PropertyRead(0, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, &owed);
        if (owed != 0) Complain("a camera owes a frame");

        lead = 0, period = 1, wideMeasures = false, second = true;
        Suspend(false), Tone(), Depth(0, 3), Depth(1, 3);
        // Five frames push out what the story left behind; their tale is thrown away, and only the
        // next three are told.
        Frames(5), tale.str(""), Frames(3), Tell("1 preview");
        TakePhoto(2, 2, 1, true, 0), Tell("2 photograph of both");
        Burst(true, 3, 1, 1, 1), Finish(), Tell("3 burst of both");
        Flash(false, 1, 1), Finish(), Tell("4 flash");
        Burst(false, 2, 0, 0, 0), Finish(), Tell("5 burst");
        Flash(true, 1, 0), Finish(), Tell("6 flash of both");
        // Camera 1 takes the lead here, and the photograph asks for both exposures by place.
        lead = 1, Frames(4), TakePhoto(2, 1, 0, false, 3), Frames(2), Tell("7 behind a zoom");
        Stop(1), Join(false), lead = 0, Frames(4);
        Burst(false, 2, 2, 0, 2), Finish(), Tell("8 alone");
        hoarded.clear();
    }

    chip::Sight& sight;
    std::array<Camera, 2> cameras;
    bool joined = false, wideMeasures = false, second = false;
    std::size_t lead = 0, led = 0;
    u32 tag = 0, period = 1; ///< of the follower's frames
    bool suspended = false;
    u32 unfiled = 0; ///< the last tag that the histories lack
    u32 woken = 0;
    std::set<u32> pairs; ///< tags
    // Shared with the shots, which still need a capture after its last frame has left the queue.
    std::deque<std::shared_ptr<Capture>> captures;
    std::map<u32, Shot> shots;
    // Only the latest order is followed; a new one replaces it even if some of its pictures are
    // still to come.
    struct Photo {
        std::size_t ch = 0;
        int due = 0;
        u64 at = 0;
        bool isExact = false, several = false;
        std::shared_ptr<Capture> of;
        u32 since = 0;
    } photo;
    std::ostringstream tale;
    std::vector<HeldBuffer> hoarded;
    int starved = 0;
    u32 fed = 0;
};

constexpr auto whole = Range::whole;
constexpr Range who = {0, 1, whole}, on = who, few = {0, 4, whole}, any = {0, 3, whole};
constexpr Range some = {1, 4, whole};
using P = Player;
template <auto function>
constexpr auto call = chip::calls<P, function>;

// The ranges stand in the order of the method's parameters: "photo 2 2 1 1 0" is both cameras, 2
// pictures, from 1 frame back, kept, by time. A changed signature needs its ranges changed too,
// and the stories below use these names.
const chip::Event<Player> orders[] = {
    {"frames", 14, {{1, 6, whole}}, call<&P::Frames>},
    {"photo", 6, {{0, 2, whole}, {1, 3, whole}, few, on, any}, call<&P::TakePhoto>},
    {"burst", 6, {on, some, {0, 2, whole}, few, any}, call<&P::Burst>},
    {"flash", 3, {on, few, on}, call<&P::Flash>},
    {"still", 3, {who}, call<&P::Still>},
    {"lose", 4, {who, {1, 2, whole}}, call<&P::Lose>},
    {"lead", 4, {who}, call<&P::Lead>},
    {"measures", 1, {on}, call<&P::MeasureByWide>},
    {"second", 2, {on}, call<&P::ExposeTwice>},
    {"period", 2, {some}, call<&P::FollowEach>},
    {"rest", 3, {who}, call<&P::Rest>},
    {"stop", 2, {who}, call<&P::Stop>},
    {"start", 5, {who}, call<&P::Start>},
    {"join", 2, {on}, call<&P::Join>},
    {"session", 1, {}, call<&P::SessionEnds>},
    {"depth", 2, {who, {1, 6, whole}}, call<&P::Depth>},
    {"suspend", 2, {on}, call<&P::Suspend>},
    {"map", 1, {who, on}, call<&P::Map>},
    {"tone", 3, {}, call<&P::Tone>},
    {"starve", 1, {some}, call<&P::Starve>},
};

chip::Story invent(std::mt19937& random) {
    // From 3 to 16 orders.
    return chip::invent_story<Player>(orders, random, 3 + random() % 14);
}

// Each story gets a new player with both cameras streaming, joined and 3 deep, so nothing carries
// over from one to the next.
void live(const chip::Story& story, chip::Sight& sight) {
    Player player(sight);
    player.streaming([&] {
        player.tm->ChannelStart(1);
        player.Join(true);
        player.Depth(0, 3), player.Depth(1, 3);
        chip::tell<Player>(player, orders, story);
        player.Judge();
    });
    if (testing::Test::HasFailure()) sight.note("a check", "fails");
}

// The fixed stories aim at narrow cases. In "burst 1 2 0 0 0, frames 2, lose 0 1" the burst is due
// at tag 3, so camera 0 loses just its first frame; with "lose 0 2" it loses both.
TEST(HistoryStories, EndAsTheHostHasOrdered) {
    EXPECT_EQ(
        (chip::Histories{"HISTORY", invent, live}.judge(
            {"lead 1, measures 1, burst 0 4 0 0 0, frames 4, burst 1 2 0 0 0",
             "period 4, frames 1, burst 1 3 1 0 0", "burst 1 2 0 0 0, frames 2, lose 0 1",
             "burst 1 2 0 0 0, frames 2, lose 0 2", "flash 0 0 0, frames 6, flash 1 0 0",
             "rest 0, frames 5, start 0, burst 1 2 1 1 0",
             "frames 5, still 1, frames 1, burst 1 3 2 2 3",
             "frames 6, photo 2 2 1 1 0, flash 1 1 1, lose 1 1, still 0, frames 5, lead 1, "
             "burst 0 3 2 0 2, photo 0 1 2 0 0, stop 0, frames 4, start 0, suspend 1, "
             "frames 6, photo 2 1 0 1 3, join 0, starve 2, burst 1 2 1 1 0, frames 3, rest 1"})),
        0u);
}

} // namespace
} // namespace camera::test
