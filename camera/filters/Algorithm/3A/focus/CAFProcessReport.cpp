// What a frame's result and the host's sections say besides the core's rows.

#include "camera/filters/Algorithm/3A/focus/CAFProcess.h"

namespace af {

namespace {

// Codes from phase detection become the host's. Only 33 to 35 should get past the switch, and
// those three share one answer, so a new code needs a case of its own above the check.
s32 region_type(u32 phaseRegion) {
    constexpr s32 other_object = 3;
    switch (phaseRegion) {
    case 0:
        return -1;
    case 15:
        return AF_ROI_SOME_WINDOWS;
    case 31:
        return AF_ROI_ALL_WINDOWS;
    case 32:
        return AF_ROI_FACE;
    }
    PELLUM_CHECK_TEXT(ASSERT, "false", phaseRegion >= 33 && phaseRegion <= 35);
    return other_object;
}

// Keeps the low 16 bits of each word: 70000 would come out as 4464.
sRect16 rect_of(const u32 (&words)[4]) {
    return {u16(words[0]), u16(words[1]), u16(words[2]), u16(words[3])};
}

} // namespace

void CAFProcess::ReportRegions() {
    const FocusWindows windows(stats.header(), meta, services);
    // The contrast windows come first, because the rectangles further down are read from the state
    // that this call fills.
    windows.ComputeFocusRoi(state.regions, core, pdaf.status == Status::NO_DATA && wishes.video());
    windows.UpdatePyrAFWin(out, host, blurFocus);

    const auto& found = pdaf.inFocusRoi;
    std::array rects = {rect_of(found.roi), rect_of(found.inFocus), rect_of(found.spare)};
    // Below TRACKING, phase detection has no region to show and the contrast windows replace its
    // rectangles. This relies on the order of the status values, and on the source having no more
    // entries than the three in `rects`.
    if (pdaf.status < Status::TRACKING)
        std::ranges::transform(state.regions.rects, rects.begin(),
                               [&](const sBTRect& it) { return windows.Normalised(it); });
    std::ranges::copy(std::bit_cast<std::array<u16, 4>>(rects[0]), out.focusRect);
    std::ranges::copy(std::bit_cast<std::array<u16, 4>>(state.phase.region), out.pdafRegion);
    // Drive() resets the type with each frame and only a following camera sets it again, so its
    // own search window takes precedence over phase detection's region.
    out.regionType = stream.singleRoiType != AF_ROI_UNKNOWN ? s32(stream.singleRoiType)
                                                            : region_type(found.roiType);
    if (host == nullptr) return;
    host->regionType = out.regionType;
    std::ranges::copy(rects, host->focusRegions);
    if (switches.recordRegions) windows.RecordFocusRoi(rects);
}

/// Tells the capture filter, once, that its flash can go on.
void CAFProcess::CompleteFlash() {
    // Only noted here. The flag outlives the frame, so a camera that is done early can wait for
    // the other, and a later frame of either one gives the answer for both.
    if (stream.bInFlash && out.done) {
        stream.flashFocusDone = true;
        state.hinting.flashStarted = state.hinting.flashSetUp = false;
    }
    const auto finish = [](State& it) { it.stream.flashFocusDone = it.stream.bInFlash = false; };
    const bool several = multi.enabled && all.totActiveCh() > 1;
    if (several && all.flashPairing) {
        // A slave that only searches after its master takes no part, nor does one that rests.
        bool any = false, waits = false;
        all.EachStarted([&](const State& it) {
            any = any || it.stream.flashFocusDone;
            waits = waits || (it.stream.bInFlash && !it.stream.flashFocusDone && !it.Rests());
        });
        if (!any || waits) return;
        all.flashPairing = false;
        // One that rests amid its search gets continuous focus back at the end of that.
        all.EachStarted([&](State& it) {
            if (it.stream.flashFocusDone || !it.core.IsOneShotFocusInProcess()) finish(it);
        });
    } else {
        if (!stream.flashFocusDone) return;
        // The flags are cleared even if the partner is still searching. This camera then stays
        // silent, and the partner answers when it is done itself.
        finish(state);
        const State& partner = state.Paired();
        const bool partnerSearches =
            partner.stream.bInFlash && partner.core.IsOneShotFocusInProcess() && !partner.Rests();
        // The previewed camera answers, or the last to search: another may be previewed by then.
        if (several && !meta.masterCamPreview && partnerSearches) return;
    }
    // The exchange comes first so that the answer is always noted. With several cameras only the
    // first one to get here reports it; a single camera reports each time.
    out.flashFocusDone = !std::exchange(all.flashAnswered, true) || !several;
}

void CAFProcess::CompleteFocusNow() {
    constexpr u64 grace_us = 500'000;
    Request& request = state.request;
    const sAFFocusNow& asked = wishes.focusNow;
    if (request.current == request.completed) return;
    // `searchStarted` holds for one frame only, but the request may take many, so it is gathered
    // here.
    request.searched = request.searched || searchStarted;

    const bool active = state.phase.active;
    const bool locked = active && pdaf.status == Status::LOCKED &&
                        pdaf.focusNow.lock == asked.lock && pdaf.focusNow.id == request.current;
    const bool searched =
        pdaf.status == Status::NO_DATA && (request.searched || request.slaveSearched);
    if (locked) request.pending = false; // no search may follow when phase detection falls silent
    // The time asked for is scaled to microseconds, in 64 bits so that the product can't wrap.
    // With 1000 the request is overdue after 1,500,000.
    const bool overdue = MicrosecondsSince(request.time) > u64{asked.time} * 1000 + grace_us;
    const State& lead = state.Lead(); // a follower is done behind it
    const bool waits = (switches.firmwareHint && lead.request.pending) || lead.Searches() ||
                       lead.stream.oneShotAsked || state.slave.task == Slave::search;
    // A request without a lock completes at once. One with a lock ends when phase detection
    // reports that same request as locked, when time runs out, or when nothing is searching or due
    // and active phase detection, if any, has fallen silent after a search.
    if (asked.lock && !locked && !overdue && (waits || state.Searches() || (active && !searched)))
        return;
    request.completed = request.current;
    request.searched = request.slaveSearched = false;
}

// The first started camera that searches, or has a slave search due for itself or its partner,
// stands for all. If both search, `channelBusy` is set for that one alone, while `anyChannelBusy`
// is set in the results of both.
void CAFProcess::FinishResult() {
    const State* busy = nullptr;
    all.EachStarted([&](const State& it) {
        const bool due = it.slave.task == Slave::search || it.Paired().slave.task == Slave::search;
        if (busy == nullptr && (it.Searches() || due)) busy = &it;
    });
    out.anyChannelBusy = busy != nullptr;
    out.channelBusy = busy == &state && multi.reportBusy != 0;
    out.panning = stream.panning;
    out.inFlash = stream.bInFlash;
    out.intent = wishes.focusNow.intent;
    out.restart = restart;
    // MoveApplied() compares this number when it comes back with a later frame, so it must be
    // taken after the step that may have raised it.
    out.counter = stream.counter;
}

// Needs a host section, which is not checked here, and runs after CompleteFocusNow() so that a
// request is answered in the frame that completes it.
void CAFProcess::ReportToHost() {
    core.GetScanHistoryMetaData(host);
    core.GetNewStatsScanHistoryMetaData(host, contrastDebug, blurDebug, applied,
                                        {.newStats = switches.filterBank != 0,
                                         .afTileMode = switches.tiles != 0,
                                         .blurMMode = switches.blur != 0});
    UpdateFocusHintHostMetaData(contrastDebug, switches.blur ? blurDebug : nullptr, state,
                                blurFocus);
    host->focusNowRequest = state.request.completed;
    host->continuousFocus = wishes.continuous;
    // The sums lose their low 16 bits to fit 32: 196608 is sent as 3, and anything below 65536 as
    // 0.
    for (std::size_t window = 0; window < CAF_WINDOWS; ++window)
        std::ranges::transform(stats.focus_windows()[window].filters.raw_7x1_hfir,
                               host->windowStatistics[window],
                               [](u64 sum) { return u32(sum >> 16); });
    ReportPhaseToHost();
}

void CAFProcess::ReportPhaseToHost() {
    constexpr std::size_t debug_start = 72, map_start = 4, map_head_end = 48;
    host->pdafActive = state.phase.active;
    host->pdafState = u32(pdaf.status);
    // In quarters of a lens code, with the sign giving the direction: target 103 and position 98
    // give 20. Large distances stop at the limits of 16 bits.
    host->pdafDefocus = aaa::saturate<s16>(std::round((pdaf.target - s16(pdaf.focusPos)) * 4));
    host->pdafWord = pdaf.validPercent;

    const std::span debug = block.bytes(CISP_META_DATA_FOCUS_PIXELS);
    if (!debug.empty() && (pdaf.debug[0] != 0 || pdaf.debug[1] != 0))
        std::memcpy(&debug[debug_start], pdaf.debug, sizeof(pdaf.debug));
    const std::span map = block.bytes(CISP_META_DATA_FOCUS_MAP);
    if (map.empty()) return;
    std::memcpy(map.data(), pdaf.focusMap, sizeof(pdaf.focusMap));
    // Has to follow the copy, which would otherwise bring the old bytes back. With a first entry
    // of zero, bytes 4 to 47 are cleared and the rest stays as copied.
    if (pdaf.focusMap[0] == 0) std::fill(&map[map_start], &map[map_head_end], std::byte{});
}

} // namespace af
