// Bursts of frames with different exposures. All families go the same way: check, place the focus,
// give the exposure filter its plan, and tell the history to keep the frames.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/stat_windows.h"
#include "camera/controller/commands/forward.h"
#include "camera/controller/commands/snapshot.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/FESTAT/CFEStat.h"
#include "camera/filters/LensController/CLensController.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/wire/properties.h"

namespace camera {

namespace {

using wire::u8, wire::u16, wire::u32;

/// From the host's numbers to eStrobeType.
constexpr u32 strobe_of(u32 pattern, bool withFlood = true) {
    // Indexed by the host's pattern: 3 gives 6. Flood is tested before the table, and only if the
    // caller allows it; what lies beyond the table gives 0.
    constexpr u32 strobes[] = {0, 5, 4, 6, 7};
    if (pattern == CISP_STROBE_PATTERN_FLOOD && withFlood) return STROBE_TYPE_FLOOD;
    return pattern < std::size(strobes) ? strobes[pattern] : 0;
}

// --- what all families share ---------------------------------------------------------------------

/// Logs why not.
bool burst_is_valid(CreskCall& call, const auto& record) {
    // One that begins in the picture is cut at its edge.
    constexpr u32 edge = 1000;
    // Only the window's index and its origin are checked. The origin may be 0 to 999 on both axes;
    // 1000 is already outside.
    const auto misplaced = [](const sCIspAFBracketCaptureRect& it) {
        return it.index >= AF_STATS_WINDOW_TOT || it.rect.x >= edge || it.rect.y >= edge;
    };
    // The number of windows is compared before the span is made from it, because any_of would
    // otherwise read past the array. The history's frames count only if the host wants the
    // history, so a stale number in an unused part refuses nothing.
    if (record.count > AE_BRACKETING_CAPTURE_MAX ||
        (record.historyEnable && record.history.frames > std::size(record.history.entries)))
        call.Refuse("too many frames");
    else if (record.afWindowCnt > AF_STATS_WINDOW_TOT ||
             std::ranges::any_of(std::span(record.afWindows, record.afWindowCnt), misplaced))
        call.Refuse("no such focus windows");
    else
        return true;
    return false;
}

/// If not, the command counts as not applied.
bool burst_can_start(CreskCall& call, std::size_t frames) {
    // A stopped channel or an empty burst is no error: the handler returns 0 and the host learns
    // of it from the status. A status that was already set stops the burst too.
    if (!call.channel.started || frames == 0) call.status = 1;
    return call.status == 0;
}

// Without synchronous streaming a channel is its own master, so its partner is left alone.
std::size_t burst_master(const CreskCall& call) {
    const std::size_t ch = call.channel.id;
    return call.controller.msSyncActive ? CSystemConfigurator::MasterChannelGet(ch) : ch;
}

/// Of those that take it.
u32 burst_cameras(const CreskCall& call) {
    // A mask with one bit for each channel. A grouped command on synchronous rear cameras gives
    // channels 0 and 1; otherwise the master stands alone, so master 2 gives 0b100.
    const std::size_t master = burst_master(call);
    const bool together = call.command.chHdr.dest.group && call.controller.msSyncActive;
    return together && is_rear(master) ? 0b11 : 1u << master;
}

/// Some of the stabiliser's modes have to be entered before the burst, and its last frame ends
/// them: so only a burst that will come may ask for one, and only for cameras that take it.
void burst_stabiliser_prepare(CreskCall& call) {
    // Nothing is prepared when the frames are replayed.
    if (call.channel.rawReprocessEnable == FrameSource::replay) return;
    const u32 mode = call.channel.oisBracketingMode, cameras = burst_cameras(call);
    // The mode comes from burst_mode_set. Only 1 and 8 are entered ahead of the burst; for the
    // others the lens controller gets nothing from here.
    if (mode != 1 && mode != 8) return;
    for (const sDSCChannelInfo& it : call.controller.Channels())
        if (has_channel(cameras, it.id) && it.oisSupported && it.started)
            call.controller.hLensController->PropertyWrite(it.id, property::still_mode, mode);
}

void burst_focus(CreskCall& call, const auto& record) {
    CDSControllerCresk& controller = call.controller;
    const sDSCChannelInfo& chDescr = call.channel;
    if (chDescr.rawReprocessEnable == FrameSource::replay) return;
    // The partner is that of the master, which in synchronous streaming may differ from the
    // channel that got the command.
    const sDSCChannelInfo& partner = controller.channelInfo[partner_of(burst_master(call))];
    // Focus follows the master only if the command is for the group, the cameras run in step, and
    // the partner is running with a frameSkipHostRatio of 1. If one of these is missing, the
    // channel's focus acts for itself.
    const bool followMaster = record.header.dest.group && controller.msSyncActive &&
                              partner.started && partner.frameSkipHostRatio == 1;
    if (chDescr.hAF != nullptr) chDescr.hAF->FocusAndSuspendForBracket(chDescr.id, followMaster);
}

/// They wait for the next burst, so only one that will come may have them.
int burst_windows_place(CreskCall& call, const auto& record) {
    CDSControllerCresk& controller = call.controller;
    const sDSCChannelInfo& chDescr = call.channel;
    if (chDescr.rawReprocessEnable == FrameSource::replay || record.afWindowCnt == 0) return 0;
    // Sets up one camera. The rectangles are mapped with the commanded channel's description even
    // when they go to the partner, as both calls below share this body.
    const auto place = [&](std::size_t ch) {
        CFEStat* const stat = controller.channelInfoCresk[ch].hFEStat;
        // A camera without this filter has nothing to place, which counts as success.
        if (stat == nullptr) return 0;
        int rc = 0;
        for (const sCIspAFBracketCaptureRect& it : std::span(record.afWindows, record.afWindowCnt))
            rc |= stat->AFWindow4BracketCaptureSet(int(it.index), StatWindowMap(chDescr, it.rect),
                                                   true);
        // Comes after the loop, so the windows are declared configured once all of them have been
        // handed over. An error from one window doesn't skip the rest or this call, but it stays
        // in the result.
        return rc | stat->AFWindow4BracketCaptureConfigured(true);
    };
    const int rc = place(chDescr.id);
    // The partner gets the same windows only if its statistics serve this channel's focus as well.
    return chDescr.bUseSecondaryStatAF ? rc | place(partner_of(chDescr.id)) : rc;
}

/// `send` gives the exposure filter its plan.
int burst_send(CreskCall& call, bool focuses, const auto& record, const auto& send) {
    // The order matters: the hold is read before focus is suspended, since afterwards it couldn't
    // be told whether it belonged to an earlier burst. Then focus is placed, and the plan is sent
    // last. If the filter refuses the plan and the hold was 0 before, it is released again; a hold
    // that was already there stays.
    CAFVemra* const focus = call.channel.hAF;
    const std::size_t ch = call.channel.id;
    u32 held = 0;
    if (focus != nullptr) focus->PropertyRead(ch, property::burst_hold, &held);
    if (focuses) burst_focus(call, record);
    const int rc = send();
    // Focus waits for each burst, and nothing else lets it go on before its time limit when none
    // comes. Another one may be under way.
    if (rc != 0 && focus != nullptr && held == 0)
        focus->PropertyWrite(ch, property::burst_hold, 0, PELLUM_FOR_EVER);
    // The history hears of a new burst only after the filter has taken the plan. Callers ask it
    // for frames after this function returns, so the notice comes before their request.
    if (rc != 0) return rc;
    // What the history has given for one that was dropped isn't this one's.
    for (const sDSCChannelInfo& it : call.controller.Channels())
        if (has_channel(burst_cameras(call), it.id))
            call.controller.hTimeMachine->PropertyWrite(it.id, ISP_PROPERTY_TM_NEW_BURST, 1);
    return 0;
}

// Keeps a running number in the low four bits, which goes from 15 back to 0. The flags are built
// anew each time, so those of the previous burst don't linger. The echoes below print bits 16 and
// 17 as AE and TM.
void burst_count(sDSCChannelInfo& chDescr, bool armed, bool kept) {
    chDescr.bracketState = ((chDescr.bracketState + 1) & 0xF) |
                           (armed ? u32{CAPTURE_FLAG_MORE_REQUESTS} : 0) |
                           (kept ? u32{CAPTURE_FLAG_BRACKET} : 0);
}

// Asks the history for the frames that go with a burst. It passes the channel's bracketState
// along, so burst_count has to run first, or the request would carry the previous burst's number.
int TimeMachineCapture(CreskCall& call, const sCIspCmdChTimeMachineCaptureNow& request) {
    const sDSCChannelInfo& chDescr = call.channel;
    const sCIspCmdDestination dest = call.command.chHdr.dest;
    const bool several = dest.group && call.controller.msSyncActive;
    // Checked here again because the callers' check leaves out the history's frames when
    // historyEnable is off, while a grouped unified burst comes here even then.
    if (request.frames > std::size(request.entries)) return call.Refuse("too many frames");
    // Written before the early return below, so the image controller knows the cameras even if no
    // frames are asked for.
    chDescr.hIC->PropertyWrite(chDescr.id, property::captured_cameras,
                               request.header.dest.chBitMask);
    // A grouped request in synchronous streaming goes on even with no frames of its own.
    if (request.frames == 0 && !several) return 0; // the burst's own frames are enough
    // For several cameras the history gets the whole destination word, otherwise the number of the
    // master channel.
    return call.controller.hTimeMachine->SnapShot(
        several ? dest.word() : burst_master(call),
        snapshot_of(request, chDescr, chDescr.bracketState));
}

// --- plans of steps, or of times and gains -------------------------------------------------------

/// The one that the host has set, as far as these plans have it.
u32 burst_mode(const sDSCChannelInfo& chDescr) {
    // Modes from AE_BRACKET_MODE_UNIFIED on have no meaning for plans of steps or times, so HDR
    // stands in for them.
    return chDescr.bracketingMode < AE_BRACKET_MODE_UNIFIED ? chDescr.bracketingMode
                                                            : AE_BRACKET_MODE_HDR;
}

// The part that all these plans share. The rest stays zero, so a field that a caller doesn't fill
// reaches the filter as 0. The count is narrowed to a byte here, before burst_arm checks the
// record's own count and sends the plan.
sAEBracketingParams burst_plan(const CreskCall& call, u32 mode, std::size_t count) {
    sAEBracketingParams params = {};
    params.plan.mode = mode;
    params.plan.hostFlag = call.command.chHdr.dest.group;
    params.plan.count = u8(count);
    return params;
}

// The dual records are accepted here as well, so their handlers add only what concerns the
// partner.
sAEBracketingParams burst_plan(const CreskCall& call, u32 mode,
                               const sCIspCmdChAEBracketingParamsSet& record) {
    sAEBracketingParams params = burst_plan(call, mode, record.count);
    params.plan.maxIntegrationTime = record.maxIntegrationTime;
    params.plan.maxGain = record.maxGain;
    params.plan.gainBase = record.gainBase;
    // The whole array is copied whatever the count is; plan.count tells how many entries are
    // meant. No copy here therefore depends on a number that hasn't been checked yet.
    std::ranges::copy(record.values, params.exposures.evSteps);
    return params;
}

// Takes times and gains in place of steps. The limits of the other overload stay zero, and
// plan.manual is left to the caller.
sAEBracketingParams burst_plan(const CreskCall& call, u32 mode,
                               const sCIspCmdChAEBracketingManualSet& record) {
    sAEBracketingParams params = burst_plan(call, mode, record.count);
    std::ranges::copy(record.times, params.exposures.times);
    std::ranges::copy(record.gains, params.exposures.gains);
    return params;
}

/// For a shallow depth of field the lens moves from frame to frame.
enum class Deltas { none, own, both };

// The common path of the plans above the unified ones. The checks come first, so a refused record
// changes nothing. Then the burst is counted, focus is placed and the plan is sent; the
// stabiliser, the focus windows and the history follow only if the filter took it. A result of 0
// may also mean that the burst was not applied, which the status tells.
int burst_arm(CreskCall& call, const auto& record, sAEBracketingParams& params, Deltas deltas) {
    sDSCChannelInfo& chDescr = call.channel;
    if (!burst_is_valid(call, record)) return -1;
    if (!burst_can_start(call, record.count)) return 0;
    if (!exposes_itself(chDescr)) return call.Refuse("nobody would expose it");
    // The deltas are those that burst_deltas_set left on the channel. They aren't used up, so they
    // serve later bursts until the host sets others.
    if (deltas != Deltas::none)
        std::ranges::copy(chDescr.bracketFocusDelta.focusDelta, params.focus.focusDelta);
    if (deltas == Deltas::both)
        std::ranges::copy(chDescr.bracketFocusDelta.focusDeltaPartner,
                          params.focus.focusDeltaPartner);
    // Goes before the send and so before TimeMachineCapture, which passes the new number on. A
    // plan that the filter refuses uses up a number too.
    burst_count(chDescr, true, record.historyEnable);
    // The history must not wait for a burst that doesn't come.
    const auto send = [&] { return chDescr.hAE->BracketingParamsSet(chDescr.id, &params, true); };
    // A burst with infrared doesn't move the focus; it skips the stabiliser and the windows below
    // for the same reason.
    if (const int rc = burst_send(call, !params.plan.withInfrared, record, send)) return rc;
    // Else the history would have its picture tuned as those of a unified burst before it.
    if (chDescr.bracketingMode >= AE_BRACKET_MODE_UNIFIED) chDescr.bracketingMode = no_override;
    int rc = 0;
    if (!params.plan.withInfrared) {
        burst_stabiliser_prepare(call);
        rc = burst_windows_place(call, record);
    }
    // The history is asked even if a focus window failed, and both results are joined.
    return rc | (record.historyEnable ? TimeMachineCapture(call, record.history) : 0);
}

// Takes its mode from the host's last setting. The template argument alone tells the plain command
// from the one with focus deltas.
template <Deltas deltas>
int step_burst(CreskCall& call, const sCIspCmdChAEBracketingParamsSet& it) {
    sAEBracketingParams params = burst_plan(call, burst_mode(call.channel), it);
    const int rc = burst_arm(call, it, params, deltas);
    // Read after burst_arm, so the echo shows the flags of this burst and not those of the one
    // before.
    const u32 state = call.channel.bracketState;
    call.Echo("AE Bracketing Set [count #%d, mode %d, GB 0x%x, MaxInt %d, maxGain 0x%x]\n",
              it.count, params.plan.mode, it.gainBase, it.maxIntegrationTime, it.maxGain);
    call.controller.Print("\t\t afWin #%d\n", it.afWindowCnt);
    call.controller.Print("\t\t TM brackets [en %d retain %d numFrames %d] AE %u, TM %u, %s\n",
                          it.historyEnable, it.history.retain, it.history.frames, state >> 16 & 1,
                          state >> 17 & 1, verdict(rc));
    return rc;
}

template <Deltas deltas>
int stabilised_burst(CreskCall& call, const sCIspCmdChAEBracketingParamsSet& it) {
    // The mode is fixed by the command; what burst_mode_set stored as bracketing mode isn't
    // consulted.
    sAEBracketingParams params = burst_plan(call, AE_BRACKET_MODE_OIS, it);
    const int rc = burst_arm(call, it, params, deltas);
    const u32 state = call.channel.bracketState;
    call.Echo("  OIS AE Bracketing Set [count #%d, mode %d, MaxInt %d, maxGain 0x%x], afWin #%d %s "
              "TM brackets [en %d retain %d numFrames %d] AE %u, TM %u\n",
              it.count, params.plan.mode, it.maxIntegrationTime, it.maxGain, it.afWindowCnt,
              verdict(rc), it.historyEnable, it.history.retain, it.history.frames, state >> 16 & 1,
              state >> 17 & 1);
    return rc;
}

template <Deltas deltas>
int dual_stabilised_burst(CreskCall& call, const sCIspCmdChAEBracketingDualParamsSet& it) {
    sAEBracketingParams params = burst_plan(call, AE_BRACKET_MODE_DUAL_OIS, it);
    // Only the partner's steps are added here; the master's came with burst_plan.
    std::ranges::copy(it.partnerValues, params.exposures.evStepsPartner);
    const int rc = burst_arm(call, it, params, deltas);
    call.controller.Print(
        "[%s] CH = %x %x Dual OIS AE Bracketing Set [count #%d, mode %d, type [%u, "
        "%u], MaxInt %d, maxGain 0x%x], afWin #%dTM %d [%d %d] %s\n",
        call.controller.NameGet(), it.header.dest.word(), u32(burst_master(call)), it.count,
        params.plan.mode, it.values[0], it.partnerValues[0], it.maxIntegrationTime, it.maxGain,
        it.afWindowCnt, it.historyEnable, it.history.retain, it.history.frames, verdict(rc));
    return rc;
}

// Expects call, it, params and rc under these names where it is used. `kind` must be a string
// literal, because it is joined to the format at compile time.
#define DUAL_BURST_ECHO(kind)                                                                      \
    call.Echo("%zu AE " kind " Bracketing Set [count #%d, mode %d, GB 0x%x, MaxInt %d, maxGain "   \
              "0x%x], afWin #%dTM %d [%d %d] %s\n",                                                \
              burst_master(call), it.count, params.plan.mode, it.gainBase, it.maxIntegrationTime,  \
              it.maxGain, it.afWindowCnt, it.historyEnable, it.history.retain, it.history.frames,  \
              verdict(rc))

// Unlike dual_stabilised_burst it keeps to the mode that the host has set.
template <Deltas deltas>
int BracketingDualRGBParamSet(CreskCall& call, const sCIspCmdChAEBracketingDualParamsSet& it) {
    sAEBracketingParams params = burst_plan(call, burst_mode(call.channel), it);
    std::ranges::copy(it.partnerValues, params.exposures.evStepsPartner);
    const int rc = burst_arm(call, it, params, deltas);
    DUAL_BURST_ECHO("DUAL");
    return rc;
}

int BracketingDualRGBIRParamSet(CreskCall& call, const sCIspCmdChAEBracketingDualParamsSet& it) {
    const u32 set = call.channel.bracketingMode;
    // Only the modes from DUAL_AUTO to DUAL_SIS suit this burst; for a setting outside that range
    // DUAL_SIS is taken.
    const bool dual = set >= AE_BRACKET_MODE_DUAL_AUTO && set <= AE_BRACKET_MODE_DUAL_SIS;
    sAEBracketingParams params = burst_plan(call, dual ? set : AE_BRACKET_MODE_DUAL_SIS, it);
    // Makes burst_arm leave out focus, stabiliser and focus windows.
    params.plan.withInfrared = 1;
    // The count hasn't been checked yet, as burst_arm does that later, so the loop is limited to
    // the arrays' size. The partner's values are strobe patterns here, not exposure steps: the low
    // 16 bits are looked up without flood, so 3 gives strobe 6.
    for (int i = 0; i < std::min<int>(it.count, AE_BRACKETING_CAPTURE_MAX); ++i) {
        params.infrared.irStrobe[i] = strobe_of(u16(it.partnerValues[i]), false);
        call.controller.Print("[%s] CH = 0x%x:RGB+IR BKT mode %d: IR pat[%i] = %d\n",
                              call.controller.NameGet(), it.header.dest.word(), params.plan.mode, i,
                              params.infrared.irStrobe[i]);
    }
    const int rc = burst_arm(call, it, params, Deltas::none);
    DUAL_BURST_ECHO("RGB+IR");
    return rc;
}

#undef DUAL_BURST_ECHO

// The same command serves two kinds of pairs. The configured master decides, whether or not
// synchronous streaming is active.
int dual_burst(CreskCall& call, const sCIspCmdChAEBracketingDualParamsSet& it) {
    return CSystemConfigurator::MasterChannelGet(call.channel.id) == RGB_CAM_CH
               ? BracketingDualRGBIRParamSet(call, it)
               : BracketingDualRGBParamSet<Deltas::none>(call, it);
}

template <Deltas deltas>
int manual_burst(CreskCall& call, const sCIspCmdChAEBracketingManualSet& it) {
    sAEBracketingParams params = burst_plan(call, burst_mode(call.channel), it);
    // Tells the filter that the plan has times and gains rather than steps.
    params.plan.manual = 1;
    const int rc = burst_arm(call, it, params, deltas);
    const u32 state = call.channel.bracketState;
    call.Echo("AE Bracketing Set [#%d, mode %d],%s TM [%d retain %d num %d] AE %u, TM %u\n",
              it.count, params.plan.mode, verdict(rc), it.historyEnable, it.history.retain,
              it.history.frames, state >> 16 & 1, state >> 17 & 1);
    // A result of 0 means that the count has passed the check in burst_arm. Without that condition
    // a refused count could lead the loop past the arrays.
    for (int i = 0; rc == 0 && i < it.count; ++i)
        call.controller.Print(" Bracketing [#%d, Exposure %d, Gain 0x%x]\n", i, it.times[i],
                              it.gains[i]);
    return rc;
}

template <Deltas deltas>
int dual_manual_burst(CreskCall& call, const sCIspCmdChAEBracketingDualManualSet& it) {
    sAEBracketingParams params = burst_plan(call, AE_BRACKET_MODE_DUAL_MANUAL, it);
    // The partner's times and gains go into fields of their own, beside those that burst_plan took
    // for the master.
    std::ranges::copy(it.partnerTimes, params.exposures.exposuresPartner);
    std::ranges::copy(it.partnerGains, params.exposures.gainsPartner);
    const int rc = burst_arm(call, it, params, deltas);
    call.Echo("  AE Dual Manual Bracketing Set [#%d, mode %d], %s\n", it.count, params.plan.mode,
              verdict(rc));
    for (int i = 0; rc == 0 && i < it.count; ++i)
        call.controller.Print(
            " Dual Manual Bracketing [#%d, M Exp %d, M Gain 0x%x, S Exp %d, S Gain 0x%x]\n", i,
            it.times[i], it.gains[i], it.partnerTimes[i], it.partnerGains[i]);
    return rc;
}

// --- unified plans -------------------------------------------------------------------------------

using Unified = sCIspCmdChUnifiedBracketingParamsSet;

/// `frames` are the channel's own; `send` gives the exposure filter its plan.
int unified_burst_arm(CreskCall& call, const Unified& it, u32 mode, const auto& frames,
                      const auto& send) {
    sDSCChannelInfo& chDescr = call.channel;
    const std::size_t ch = chDescr.id;
    const sCIspCmdDestination dest = it.header.dest;
    if (!burst_is_valid(call, it)) return -1;
    // Sets the status and returns 0, so the command counts as not applied rather than failed. An
    // empty plan isn't stopped here, unlike in burst_can_start.
    if (!chDescr.started) return call.status = 1, 0;

    // For the infrared channel, or with a count of 0, no plan is sent. The mode, the running
    // number and the history's request are still handled, so such a command can serve the history
    // alone.
    const bool armed = ch != IR_CAM_CH && it.count != 0;
    const bool focuses = armed && it.focusWait > 0 && chDescr.hAF != nullptr;
    if (armed) {
        if (!exposes_itself(chDescr)) return call.Refuse("nobody would expose it");
        // focusWait is widened before the multiplication; a wait of 5 is passed on as 5000. With a
        // wait of 0, focus isn't suspended at all.
        if (focuses) chDescr.hAF->FocusAndSuspendForBracketParams(ch, u32(it.focusWait) * 1000);
        // A refusal leaves here before the mode and the running number change, so the channel
        // stays as it was for the next burst.
        if (const int refused = burst_send(call, focuses, it, send)) return refused;
    }
    int rc = 0;
    if (armed) {
        // Tags are taken from all entries of the plan; the count passed below tells the image
        // controllers how many are meant.
        PerBracketFrame<u8> types;
        std::ranges::transform(frames, types, &sAEUnifiedFrame::frameTag);
        // The history takes the same exposures from each camera. They count from the burst's first
        // frame on, which may come soon.
        for (const sDSCChannelInfo& each : call.controller.Channels())
            if (has_channel(burst_cameras(call) | 1u << ch, each.id) && each.started)
                rc |= each.hIC->UBCaptureFramePropertySet(each.id, types, nullptr, u8(it.count));
    }
    // Has to be set before the history is asked below, and burst_count before it as well, since
    // the request describes the channel as it is then.
    chDescr.bracketingMode = AE_BRACKET_MODE_UNIFIED;
    burst_count(chDescr, armed, it.historyEnable);
    // A grouped command names its cameras in the destination's mask; otherwise the channel's own
    // bit is used, 0b100 for channel 2.
    chDescr.hIC->PropertyWrite(ch, property::captured_cameras,
                               dest.group ? dest.chBitMask : 1u << ch);
    if (armed) {
        burst_stabiliser_prepare(call);
        if (focuses) rc |= burst_windows_place(call, it);
    }
    // A group's request goes to the history even when the host didn't enable it for this burst,
    // and TimeMachineCapture then decides whether there is anything to ask for.
    if (it.historyEnable || dest.group) rc |= TimeMachineCapture(call, it.history);
    // Then the burst has all that it wants of the history, and the next request isn't its own.
    if (it.historyEnable) chDescr.bracketingMode = no_override;
    call.Echo("UB Set [count #%d, mode %d] %sTM brackets [retain %d numFrames %d] af %d\n",
              it.count, mode, verdict(rc), it.history.retain, it.history.frames, it.focusWait);
    return rc;
}

// The fields are filled by position, so their order has to match the structure. The frames are
// copied whole, before the count is checked; unified_burst_arm does that before the plan is sent.
sAEUnifiedBracketingParams unified_plan(const Unified& it, u32 mode) {
    sAEUnifiedBracketingParams plan = {mode, u8(it.header.dest.group), it.count, {}, {}};
    std::ranges::copy(it.frames, plan.frames);
    return plan;
}

int unified_plan_arm(CreskCall& call, const Unified& it, sAEUnifiedBracketingParams& plan) {
    // The lambda holds references to the caller's plan. That is sound because burst_send runs it
    // before this call returns.
    return unified_burst_arm(call, it, plan.mode, plan.frames, [&] {
        return call.channel.hAE->UnifiedBracketingParamsSet(call.channel.id, &plan, true);
    });
}

// Expands to five arguments, in the order in which the formats below print them.
#define UNIFIED_FIGURES(it) it.evStep, it.sifrStep, it.type, it.frameTag, it.sifrStepValid

int unified_burst(CreskCall& call, const Unified& it) {
    sAEUnifiedBracketingParams plan = unified_plan(it, AE_BRACKET_MODE_UNIFIED);
    const int rc = unified_plan_arm(call, it, plan);
    for (int i = 0; rc == 0 && i < it.count; ++i)
        call.controller.Print("  -- UB AeParam[%d] = eR 0x%x, sfR 0x%x, eTp %d, cTp %d, sfRM %d\n",
                              i, UNIFIED_FIGURES(it.frames[i]));
    return rc;
}

int dual_unified_burst(CreskCall& call, const sCIspCmdChDualUnifiedBracketingParamsSet& it) {
    sAEUnifiedBracketingParams plan = unified_plan(it, AE_BRACKET_MODE_DUAL_UNIFIED);
    // Fills all entries rather than only those that count, so the loop needs no trust in a count
    // that unified_burst_arm has yet to check.
    for (std::size_t i = 0; i < AE_BRACKETING_CAPTURE_MAX; ++i)
        plan.partnerFrames[i] = {it.partnerFrames[i], call.channel.id == RGB_CAM_CH,
                                 u8(strobe_of(it.partnerPatterns[i]))};
    const int rc = unified_plan_arm(call, it, plan);
    for (int i = 0; rc == 0 && i < it.count; ++i) {
        call.controller.Print(
            "  -- DUAL UB AeMaster[%d] = eR %d, sfeR %d, eTyp %d, cTyp %d, sfevMd %d\n", i,
            UNIFIED_FIGURES(it.frames[i]));
        call.controller.Print(
            "  -- DUAL UB Ae Slave[%d] = eR %d, sfeR %d, eTyp %d, cTyp %d, sferMd %d, p %d\n", i,
            UNIFIED_FIGURES(it.partnerFrames[i]), it.partnerPatterns[i]);
    }
    return rc;
}

#undef UNIFIED_FIGURES

int multi_unified_burst(CreskCall& call, const sCIspCmdChMultiUnifiedBracketingParamsSet& it) {
    sAEMultiChUnifiedBracketingParams plan = {
        AE_BRACKET_MODE_MULTI_CHANNEL, it.channelCount, it.count, {}, u8(it.header.dest.group)};
    // Has to precede the span below, which would otherwise reach past the plan's array. The number
    // of frames is checked later, in unified_burst_arm.
    if (it.channelCount > std::size(plan.channels)) return call.Refuse("too many cameras");
    std::ranges::copy(it.channels, plan.channels);
    const std::span cameras(plan.channels, it.channelCount);
    // Each entry names its camera in channelMode. The commanded channel needs one, because its
    // frames provide the tags that unified_burst_arm hands to the image controllers.
    const auto own = std::ranges::find(cameras, call.channel.id,
                                       &sCIspCmdChChannelBracketingParams::channelMode);
    if (own == cameras.end()) return call.Refuse("the plan has nothing for this camera");
    return unified_burst_arm(call, it, plan.mode, own->frames, [&] {
        return call.channel.hAE->MultiChUnifiedBracketingParamsSet(call.channel.id, &plan, true);
    });
}

// --- the infrared camera -------------------------------------------------------------------------

int infrared_burst_arm(CreskCall& call, const sAEBracketingParams& params) {
    // The infrared bursts take this shorter way: no focus, no stabiliser, no history, and
    // bracketState isn't counted on. A stopped channel or a count of 0 only sets the status.
    if (call.channel.id != IR_CAM_CH) return call.Refuse("it isn't the infrared camera");
    if (!burst_can_start(call, params.plan.count)) return 0;
    if (!exposes_itself(call.channel)) return call.Refuse("nobody would expose it");
    return call.channel.hAE->BracketingParamsSet(call.channel.id, &params, true);
}

int planned_projector_burst(CreskCall& call, const sCIspCmdChKVZProjectorBracketingManualSet& it) {
    // Checked at the start, since the loops below use the count as their bound for the record and
    // for the plan.
    if (it.count > AE_BRACKETING_CAPTURE_MAX) return call.Refuse("too many frames");
    sAEBracketingParams params = burst_plan(call, AE_BRACKET_MODE_IR_PLANNED, it.count);
    for (int i = 0; i < it.count; ++i) {
        params.exposures.times[i] = it.times[i];
        params.exposures.gains[i] = it.gains[i];
        params.infrared.irStrobe[i] = strobe_of(it.patterns[i]);
        params.infrared.irPairParam[i] = u16(it.probes[i]);
    }
    const int rc = infrared_burst_arm(call, params);
    call.Echo(" KVZ-Projector Manual Bracketing Set [#%d], %s\n", it.count, verdict(rc));
    for (int i = 0; i < it.count; ++i)
        call.controller.Print("\t\t [#%d, ExpTime %d, Gain 0x%x, strobePattern %u, probe %u]\n", i,
                              it.times[i], it.gains[i], it.patterns[i], it.probes[i]);
    return rc;
}

int doublet_burst(CreskCall& call, const sCIspCmdChKVZDoubletBracketingSet& it) {
    constexpr u16 usual_pairs = 5, at_random = 1, as_planned = 2;
    if (it.pairCount > std::size(it.pairs)) return call.Refuse("too many pairs");
    // Each pair takes two frames: 3 pairs give a count of 6. Without pairs from the host five are
    // assumed, which gives 10.
    sAEBracketingParams params = burst_plan(call, AE_BRACKET_MODE_IR_PROBE_PAIRS,
                                            2u * (it.pairCount != 0 ? it.pairCount : usual_pairs));
    sAEBracketingParams::Infrared& plan = params.infrared;
    // Random order wins over listed pairs: with 3 pairs the mode is 1 if random is set and 2 if
    // not. With neither it is 0. The listed pairs are copied in either case.
    plan.probeMode = it.random != 0 ? at_random : it.pairCount != 0 ? as_planned : 0;
    plan.strobeSelectA = it.powerProfile;
    plan.strobeSelectB = it.probeProfile;
    for (int i = 0; i < it.pairCount; ++i) {
        plan.irPairShortFirst[i] = u16(it.pairs[i].order);
        plan.irPairParam[i] = u16(it.pairs[i].probePattern);
    }
    const int rc = infrared_burst_arm(call, params);
    call.Echo(" KVZ-Projector Doublet Bracketing Set #%d, rnd %d, powerProfile %d(%d), %s\n",
              params.plan.count, it.random, it.powerProfile, it.probeProfile, verdict(rc));
    for (int i = 0; i < it.pairCount; ++i)
        call.controller.Print(" ---- pair[%i] order %d, probePattern %d\n", i, it.pairs[i].order,
                              it.pairs[i].probePattern);
    return rc;
}

int secret_burst(CreskCall& call, const sCIspCmdChKVZSecretValidation& it) {
    constexpr u16 last_profile = 4;
    // An unknown profile is logged but doesn't end the command; it goes on with profile 0. A 6 is
    // thus echoed first as invalid and at the end as 0.
    if (it.profile > last_profile)
        call.Echo(" KVZ-Projector secret validation Set: invalid profile %u\n", it.profile);
    sAEBracketingParams params =
        burst_plan(call, AE_BRACKET_MODE_IR_SECRET_PROBE, it.useDoublet != 0 ? 2 : 1);
    // The count above is 2 with the doublet and 1 without; the probe pattern is put into the first
    // entry only.
    params.infrared.strobeSelectA = it.profile <= last_profile ? it.profile : 0;
    params.infrared.irPairParam[0] = u16(it.probePattern);
    const int rc = infrared_burst_arm(call, params);
    call.Echo(
        " KVZ-Projector secret validation Set: useDoublet %u, profile %u, probePattern %u %s\n",
        it.useDoublet, params.infrared.strobeSelectA, it.probePattern, verdict(rc));
    return rc;
}

int repeat_sequence_set(CreskCall& call, const sCIspCmdChAEProjectorRepeatSequenceSet& it) {
    // On another camera both the status and the result report the failure, and the filter isn't
    // touched.
    if (call.channel.id != IR_CAM_CH) return call.status = 1, -1;
    if (it.count > AE_BRACKETING_CAPTURE_MAX) return call.Refuse("too many frames");
    const std::span patterns(it.patterns, it.count);
    // Filled by position; the strobes follow from the transform, and entries beyond the count stay
    // 0.
    sAEProjectorRepeatSequenceParams sequence = {u8(it.count), 0, u8(it.header.dest.group), {}};
    std::ranges::transform(patterns, sequence.repeatStrobe, [](u32 p) { return strobe_of(p); });
    const int rc = call.channel.hAE->ProjectorRepeatParamsSet(call.channel.id, &sequence, true);
    // A count of 0 still goes to the filter and is echoed as a clear. Flood is counted among the
    // host's patterns, before their translation.
    call.Echo(" Projector repeat sequence %s, [#%d] with %u flood, %s\n",
              it.count != 0 ? "set" : "clear", it.count,
              u32(std::ranges::count(patterns, CISP_STROBE_PATTERN_FLOOD)), verdict(rc));
    for (int i = 0; i < it.count; ++i)
        call.controller.Print("\t\t [#%d, strobePattern %u]\n", i, patterns[i]);
    return rc;
}

int repeat_sequence_cancel(CreskCall& call) {
    // Cancelling is the same call to the filter with a sequence of no entries.
    const sAEProjectorRepeatSequenceParams none = {0, 0, u8(call.command.chHdr.dest.group), {}};
    const int rc = call.channel.hAE->ProjectorRepeatParamsSet(call.channel.id, &none, true);
    call.Echo(" Projector repeat sequence canceled. Projector is off. %s\n", verdict(rc));
    return rc;
}

// --- settings for the next burst -----------------------------------------------------------------

int burst_mode_set(CreskCall& call, const sCIspCmdChAEBracketingModeSet& it) {
    // Accepts 0 to 9 except 3. With another value neither mode is stored, so the earlier settings
    // stay in force as a whole.
    const bool known = it.galdrinMode != 3 && it.galdrinMode <= 9;
    if (known) {
        call.channel.bracketingMode = u32(it.mode);
        // The master gets the bracketing mode as well; without synchronous streaming that is the
        // same channel again. The stabiliser's mode stays with the commanded channel, where
        // burst_stabiliser_prepare reads it.
        call.controller.channelInfo[burst_master(call)].bracketingMode = u32(it.mode);
        call.channel.oisBracketingMode = it.galdrinMode;
    } else {
        PELLUM_ERROR(call.controller.DbgLevelGet(), "Invalid OIS bracketing mode  0x%08x\n",
                     it.galdrinMode);
    }
    call.Echo("  AE Bracketing Mode %d, GaldrinMode %d %s\n", it.mode, it.galdrinMode,
              verdict(!known));
    return known ? 0 : -1;
}

int burst_deltas_set(CreskCall& call, const sCIspCmdChAEBracketingFocusDeltaSet& it) {
    // Clears the old deltas first, so entries beyond the new count are 0 and a count of 0 removes
    // them all. A count that is too large is cut to the arrays' size and not refused.
    sAEBracketingParams::Focus& deltas = call.channel.bracketFocusDelta = {};
    for (u32 i = 0; i < std::min<u32>(it.count, AE_BRACKETING_CAPTURE_MAX); ++i) {
        deltas.focusDelta[i] = it.first[i];
        deltas.focusDeltaPartner[i] = it.second[i];
        call.Echo("AE Bracketing focus delta Set #%u [%d, %d]\n", i, it.first[i], it.second[i]);
    }
    return 0;
}

// Only the second number is used. It goes to focus as it is, whereas unified bursts multiply their
// focusWait by 1000 for the same call. A channel without a focus filter accepts the command and
// does nothing.
int burst_focus_wait_set(CreskCall& call, const wire::Pair<u32>& it) {
    if (call.channel.hAF != nullptr)
        call.channel.hAF->FocusAndSuspendForBracketParams(call.channel.id, it.second);
    return 0;
}

// The command has an entry in the table so that the host gets a refusal with its reason.
int projector_records_burst(CreskCall& call) {
    return call.Refuse("the exposure filter has no such plan");
}

// Several commands share a handler and differ only in the deltas: the SDOF ones take the channel's
// own, and those for two cameras take both sets. A new variant needs only another entry with the
// right argument.
constexpr HostHandler<CreskCall> bracket_handlers[] = {
    on<CISP_CMD_CH_AE_BRACKETING_MODE_SET, burst_mode_set>,
    on<CISP_CMD_CH_AE_BRACKETING_FOCUS_DELTA_SET, burst_deltas_set>,
    on<CISP_CMD_CH_AE_BRACKETING_WAIT_FOR_FOCUS_PARAMS_SET, burst_focus_wait_set>,

    on<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET, step_burst<Deltas::none>>,
    on<CISP_CMD_CH_AE_BRACKETING_SDOF_PARAMS_SET, step_burst<Deltas::own>>,
    on<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET, manual_burst<Deltas::none>>,
    on<CISP_CMD_CH_AE_BRACKETING_SDOF_MANUAL_SET, manual_burst<Deltas::own>>,
    on<CISP_CMD_CH_AE_BRACKETING_OISPARAMS_SET, stabilised_burst<Deltas::none>>,
    on<CISP_CMD_CH_AE_BRACKETING_SDOF_OISPARAMS_SET, stabilised_burst<Deltas::own>>,
    on<CISP_CMD_CH_AE_BRACKETING_DUAL_PARAMS_SET, dual_burst>,
    on<CISP_CMD_CH_AE_BRACKETING_SDOF_DUAL_PARAMS_SET, BracketingDualRGBParamSet<Deltas::both>>,
    on<CISP_CMD_CH_AE_BRACKETING_DUAL_MANUAL_SET, dual_manual_burst<Deltas::none>>,
    on<CISP_CMD_CH_AE_BRACKETING_SDOF_DUAL_MANUAL_SET, dual_manual_burst<Deltas::both>>,
    on<CISP_CMD_CH_AE_BRACKETING_DUAL_OISPARAMS_SET, dual_stabilised_burst<Deltas::none>>,
    on<CISP_CMD_CH_AE_BRACKETING_SDOF_DUAL_OISPARAMS_SET, dual_stabilised_burst<Deltas::both>>,
    on<CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET, unified_burst>,
    on<CISP_CMD_CH_DUAL_UNIFIED_BRACKETING_PARAMS_SET, dual_unified_burst>,
    on<CISP_CMD_CH_MULTI_UNIFIED_BRACKETING_PARAMS_SET, multi_unified_burst>,

    on<CISP_CMD_CH_AE_BRACKETING_PROJECTOR_MANUAL_SET, projector_records_burst>,
    on<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_SET, repeat_sequence_set>,
    on<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL, repeat_sequence_cancel>,
    on<CISP_CMD_CH_KVZ_PROJECTOR_BRACKETING_MANUAL_SET, planned_projector_burst>,
    on<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET, doublet_burst>,
    on<CISP_CMD_CH_KVZ_SECRET_VALIDATION, secret_burst>,
};

} // namespace

HostHandlers<CreskCall> bracket_commands() { return bracket_handlers; }

} // namespace camera
