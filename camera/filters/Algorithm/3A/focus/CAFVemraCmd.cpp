// The focus filter's commands and properties. A handler is a function of a camera's state, or a
// method of its core; one that answers false has refused.

#include "camera/drivers/Algorithm/3A/focus/report_rows.h"
#include "camera/filters/Algorithm/3A/focus/state.h"
#include "camera/system/traits/board_traits.h"
#include "camera/wire/properties.h"

#include <functional>

namespace af {
namespace {

using State = sCAFCameraFocusState;

// --- what the core searches with -----------------------------------------------------------------

void CmdWindowWeightSet(State& it, sAFWindowWeights weights) {
    // A C array can't be passed by value, so it is copied into a std::array first.
    it.core.SetWindowWeight(std::to_array(weights.weights));
}
void CmdWindowWeightGet(State& it, sAFWindowWeights& weights) {
    std::ranges::copy(it.core.GetWindowWeight(), weights.weights);
}

// A list is taken only between searches. Answering false makes Run refuse the command, whether a
// search is in the way or the core rejects the list.
bool CmdSearchPositionSet(State& it, sAFSearchPos list) {
    if (it.core.CanSetOneShotSearchPositions()) {
        // The plan's whole range doesn't describe the host's list. The next setupSearchPositions
        // fills it again.
        it.plan.whole.count = 0;
        if (!it.core.SetSearchPosition(list.positions, list.count)) return false;
        it.slave.saved.count = 0; // else an older list would come back
        return true;
    }
    CLogger::Print("CAFVemra::CmdSearchPositionSet: Setting pos array while scanning! ch=%zu\n",
                   it.channel);
    return false;
}
void CmdSearchPositionGet(State& it, sAFSearchPos* list) {
    it.core.GetSearchPosition(list->positions, &list->count);
}

void CmdEarlyOutParamSet(State& it, sAFEarlyOutParams params) {
    // The cast compiles only while the host's record and the core's have the same size. What is
    // set here lasts until the next search is set up, as CAFProcess::ConfigureCore then writes its
    // own values.
    it.core.SetEarlyOutParam(std::bit_cast<aaa::focus::EarlyOutParam>(params));
}
void CmdEarlyOutParamGet(State& it, sAFEarlyOutParams& params) {
    params = std::bit_cast<sAFEarlyOutParams>(it.core.GetEarlyOutParam());
}

void CmdFocusModeGet(State& it, u16& mode) { mode = it.core.FocusModeGet(); }

void CmdMatrixModeConfigSet(State& it, sAFMatrixModeConfig config) {
    // As with the early-out values, ConfigureCore replaces these settings whenever it prepares a
    // search.
    it.core.MatrixModeConfigSet(std::bit_cast<aaa::focus::MatrixSettings>(config));
}
void CmdMatrixModeConfigGet(State& it, sAFMatrixModeConfig& config) {
    config = std::bit_cast<sAFMatrixModeConfig>(it.core.MatrixModeConfigGet());
}
void CmdMatrixModeDebugGet(State& it, sAFMatrixModeDebug* out) {
    using aaa::focus::put;
    const aaa::focus::MatrixFocusDebug& debug = it.core.MatrixModeDebugGet();
    put(out->windowPeakPos, debug.windowPeakPos);
    put(out->windowWeight, debug.windowWeightOut);
    put(out->windowIndex, debug.windowIndexOut);
    put(out->scanPos, debug.scanPosOut);
    put(out->windowScores, debug.windowScores);
    out->finalPosition = debug.finalPosition;
    out->numWindows = debug.numWindowsOut;
    out->numPositions = debug.numPositionsOut;
}

void CmdAllocateAFHistoryBuffers(State& it, u32 count) {
    // Kept here as well, because the pre-flash hint is never given while the count is 0.
    it.historyCount = count;
    it.core.AllocateAFHistoryBuffers(count);
}

// --- the switches --------------------------------------------------------------------------------

/// For the commands whose record is the value of one switch.
template <auto which>
void CmdSwitchSet(State& it, auto record) {
    // The switch is picked at compile time by a pointer to member. The cast demands a record of
    // exactly one byte, so a command with a larger record needs a handler of its own.
    it.all.switches.*which = std::bit_cast<u8>(record);
}
template <auto which, typename Record>
void CmdSwitchGet(State& it, Record& record) {
    record = {u8(it.all.switches.*which)};
}

void CmdNewCBAFStatsParamsSet(State& it, sAFNewCBAFStatsParams params) {
    const camera::BoardTraits& board = camera::traits_of(it.all.services.board());
    Switches& to = it.all.switches;
    // One flag sets the whole group, over whatever was chosen for a single switch before. The
    // properties can change them one by one afterwards. The firmware hint, the range restriction
    // and plintor are left as they are.
    to.filterBank = to.adaptiveSearch = to.adaptiveTracking = to.probe = to.hintV2 = params.enable;
    // The board has the last word here: with enable at 1 on a board that doesn't focus by tiles,
    // filterBank becomes 1 and tiles 0.
    to.tiles = board.focus_by_tiles ? params.enable : 0;
    // Without results of the blur measurement the core goes by contrast.
    to.blur = board.focus_by_blur ? params.enable : 0;
}

void CmdNewCBAFSearchParamsSet(State& it, sAFNewCBAFSearchParams params) {
    Switches& to = it.all.switches;
    // Entries 1 and 3 are not stored, and the getter answers 0 for them: 1,1,1,1,1 reads back as
    // 1,0,1,0,1.
    to.adaptiveSearch = params.enable[0];
    to.probe = params.enable[2];
    to.tiles = params.enable[4];
}
void CmdNewCBAFSearchParamsGet(State& it, sAFNewCBAFSearchParams& params) {
    const Switches& from = it.all.switches;
    params = {{from.adaptiveSearch, 0, from.probe, 0, from.tiles}};
}

// --- starting to focus ---------------------------------------------------------------------------

void CmdOneShot(State& it) {
    // Continuous focus survives a one-shot only if it is on, the host wants it kept and phase
    // detection is requested. Otherwise the one-shot ends it below.
    const bool goesOn = it.phase.requested && it.wishes.keepContinuous && it.wishes.continuous;
    // Only continuous focus would start it later.
    if (goesOn && it.wishes.deferOneShot && !it.Follows()) {
        // Only noted here. CAFProcess::Start takes the flag up when no other search is in the way,
        // and widens the range then.
        it.stream.oneShotAsked = true;
    } else {
        it.EndSlaveSearch();
        // The range is set before the core starts, the same order that CAFProcess::Start keeps.
        it.SearchWholeRange();
        it.stream.settingsChanged = false;
        it.core.SingleAF(false);
    }
    it.ContinuousSet(goesOn);
}

void CmdManualPositionSet(State& it, u16 position, u32 tag) {
    it.stream.manualRunning = true;
    // A one-shot that still waits is older than this position. Left standing, it could move the
    // lens away again once continuous focus returns.
    it.stream.oneShotAsked = false;
    it.ContinuousSet(false);
    it.core.ManualPositionSet(tag, position, it.all.switches.filterBank);
}

void CmdPeakTrackingStart(State& it, u32 direction, u32 speed) {
    // Direction and speed are stored before the core starts. Continuous tracking works out its own
    // direction in CAFProcess::Start and replaces this one.
    it.stream.direction = direction;
    it.stream.speed = speed;
    it.stream.settingsChanged = true;
    it.stream.oneShotAsked = false;
    it.ContinuousSet(false);
    // Contrast only, even with phase detection active, unlike the tracking that continuous focus
    // starts.
    it.core.PeakTrackingAFStart(AF_TRACKING_TYPE_CONTRAST);
}

void continuous_changed(State& it) {
    it.ContinuousSet(it.wishes.continuous);
    // Back to the default of a fresh Stream, so a speed from CmdPeakTrackingStart or from its
    // property doesn't outlive a change of continuous focus.
    it.stream.speed = Stream().speed;
    it.stream.settingsChanged = true;
}

void CmdContinuousFocusEnable(State& it, bool enable, u8 mode) {
    // Only the step from off to on counts. A host that repeats the command while focus is on
    // doesn't put off a search that is due.
    if (enable && !it.wishes.continuous) {
        it.hint.ReviewLastSearch();
        // Phase detection may have been off as well, and gets its time before a search that is due.
        it.request.timingSince = it.all.services.time_code();
    }
    it.wishes.continuousRequested = it.wishes.continuous = enable;
    // A mode beyond peak tracking is taken as 0 and not refused.
    it.stream.continuousMode = mode <= AF_CONTINUOUS_PEAK_TRACKING ? mode : 0;
    continuous_changed(it);
}

void CmdPDAFEnable(State& it, bool enable) {
    // This is the request alone. Reading the property answers with phase.active, which can differ
    // from what was just written.
    it.phase.requested = enable;
    it.stream.settingsChanged = true;
}

void CmdFocusHint(State& it) {
    const auto hint = [](State& camera) {
        // A camera whose phase detection is requested, but marked as being without continuous
        // focus, gets no search from a hint.
        const bool guided = camera.phase.requested && camera.phase.noContinuousFocus;
        if (!guided) camera.AskForSearch();
    };
    // The hint goes to the camera that leads, as a follower takes its focus from there. Only when
    // the cameras are to focus together is a second one asked as well.
    hint(it.Lead());
    if (it.all.multi.behavior != CAF_FOCUS_MULTICAM_ALL) return;
    // The wide camera also takes a front camera's for its own.
    hint(it.all.state[it.channel == WIDE_CAM_CH ? TELE_CAM_CH : WIDE_CAM_CH]->Lead());
}

bool CmdFocusNow(State& asked, const sAFFocusNow& command) {
    State& it = asked.Lead();
    // Checked before anything is changed, so a refused command leaves the earlier request in force
    // on both cameras.
    if (command.intent > AF_INTENT_LAST) {
        PELLUM_ERROR(it.core.DbgLevelGet(), "%s: no intent %u", it.core.NameGet(), command.intent);
        return false;
    }
    // Read before the loop overwrites it, so that both cameras note the same predecessor. If 7 was
    // current and 8 arrives, completed becomes 7 and current 8, and the request counts as open
    // while the two differ.
    const u32 before = it.request.current;
    for (State* const camera : {&it, &it.Paired()}) {
        Request& request = camera->request;
        camera->wishes.focusNow = command;
        // The partner learns of the request in any case, but has to fulfil it only if all cameras
        // focus together.
        request.pending = camera == &it || it.all.multi.behavior == CAF_FOCUS_MULTICAM_ALL;
        request.completed = before;
        request.current = command.id;
        request.searched = request.slaveSearched = false;
        request.time = it.all.services.time_code();
        // Without the firmware's hint the request is only recorded. With it, both cameras are
        // triggered, and what one was about to pass to the other is dropped as older than this
        // request.
        if (!it.all.switches.firmwareHint) continue;
        camera->stream.trigger = true;
        camera->hinting.toPass = camera->hinting.received = false;
    }
    return true;
}

/// A flash needs a search unless phase detection sees enough and no search is under way, or the
/// lens is locked. It isn't while its lock still looks for focus.
void CmdFocusNowHintPreFlashFWGet(State& it, sAFFocusNowHintPreFlashFWParams& params) {
    // The limit itself suffices: 66 percent is enough, 65 is not.
    constexpr u16 enough_valid_percent = 66;
    State& paired = it.Paired();
    // Set before it is used below, and kept afterwards, so this getter changes state as well.
    it.all.flashPairing = params.dualCamera != 0;
    const bool unsure = !it.phase.active || it.pdaf.status < PDAF::Status::TRACKING ||
                        it.pdaf.validPercent < enough_valid_percent ||
                        it.stream.oneShotFromContinuous ||
                        (it.all.flashPairing && paired.stream.oneShotFromContinuous);
    // The lock still looks for focus while a search runs, or while continuous focus has a request
    // that isn't completed.
    const bool seeks =
        it.Searches() || (it.wishes.continuous && it.request.current != it.request.completed);
    // Both cameras keep the answer, and property 0x0740 can read or replace it. If phase detection
    // tracks with 80 percent valid and no search runs, nothing is unsure and the hint is false.
    // With 50 percent it is true, unless the lens is locked and at rest or there are no history
    // buffers.
    params.hint = paired.preFlashHint = it.preFlashHint =
        unsure && (seeks || !it.wishes.focusNow.lock) && it.historyCount != 0;
}

void CmdFocusMultiCamBehaviorSet(State& it, u32 behavior) {
    it.all.multi.behavior = eCAF_FOCUS_MULTICAM_BEHAVIOR{behavior};
    // Follows from the behavior, but property 0x0738 can set it separately. A host that wants both
    // must write the behavior first, or it overwrites the other.
    it.all.multi.slaveFollows = behavior == CAF_FOCUS_MULTICAM_MASTER_ONLY;
}

// --- properties ----------------------------------------------------------------------------------

/// Bytes are flags.
template <typename T>
void store(T& field, u32 value) {
    // Writing 256 to a byte gives 1, where a plain cast would give 0. Wider fields take the value
    // converted to their type.
    field = sizeof(T) == 1 ? T(value != 0) : T(value);
}
// These lambdas capture nothing, so they can serve as plain function pointers in a constexpr
// table. BOTH expands to two entries of a row, first the writer and then the reader.
#define WRITE(field) [](State& it, u32 value) { store(it.field, value); }
#define READ(field) [](const State& it) { return u32(it.field); }
#define BOTH(field) WRITE(field), READ(field)

void write_continuous(State& it, u32 value) {
    // One number carries both switch and mode: 0 turns continuous focus off, 1 selects mode 0, 2
    // selects mode 1, up to peak tracking. A larger value leaves the setting as it is and only
    // applies it anew. Reading the property tells whether focus is on, not its mode.
    if (value <= AF_CONTINUOUS_PEAK_TRACKING + 1)
        CmdContinuousFocusEnable(it, value != 0, u8(value != 0 ? value - 1 : 0));
    else
        continuous_changed(it);
}

void suspend_for_bracket(State& it, u32) {
    // Begins the same wait as CmdFocusAndSuspendForBracket, but the write is answered at once, so
    // no timer is started. The host can follow it by reading: 0x0711 gives 1 while the lens is
    // waited for, focus_hold gives 1 once the bracket runs.
    it.all.bracket.state = Bracket::waitingForLens;
    it.all.bracket.camera = it.channel;
    it.all.bracket.since = it.all.services.time_code();
}

u32 read_slave_position(const State& it) {
    // The lowest 8 bits are the fraction: 384 is 1.5 mm. The log shows the converted value, while
    // the host gets the raw number.
    const s32 position = it.slave.sync.position[0];
    CLogger::Print("slaveFocusPosition %f mm (0x%08x)\n\n", position / 256.0, position);
    return u32(position);
}
u32 read_slave_distance(const State& it) {
    // The same format in centimetres: 25600 is 100 cm.
    const s32 distance = it.slave.sync.objectDistance;
    CLogger::Print("slaveObjectDistance %f cm (0x%08x)\n\n", distance / 256.0, distance);
    return u32(distance);
}

u32 read_any_one_shot(const State& it) {
    bool any = false;
    // Answers for all started cameras together, whichever channel the host names.
    it.all.EachStarted([&](State& camera) { any = any || camera.stream.oneShotFromContinuous; });
    return any;
}

void write_plintor(State& it, u32 value) {
    it.all.switches.plintor = value != 0;
    CLogger::Print("CAFVemra::CmdPropertyWrite plintorEnable=[%d]\n", value != 0);
}

// This id has no row in the table. Reading or writing it prints the state through Info.
constexpr u32 info_property = 0x0714;
// A row holds the id, the writer and the reader, with nullptr for a direction that isn't offered.
// Fields under "all" are shared, so writing them through one channel changes them for every
// camera.
constexpr camera::Property<State> properties[] = {
    {AF_PROPERTY_SLAVE_POSITIONAL_FOCUS, WRITE(all.multi.positional), nullptr},
    {AF_PROPERTY_SLAVE_CONTRAST_FOCUS, WRITE(all.multi.contrast), nullptr},
    {0x0701, write_continuous, READ(wishes.continuous)},
    {0x0702, BOTH(stream.speed)},
    {0x0703, WRITE(phase.requested), READ(phase.active)},
    {0x070D, BOTH(phase.confidence)},
    {0x070E, BOTH(phase.abortDistance)},
    {0x0711, suspend_for_bracket, READ(all.bracket.state == Bracket::waitingForLens)},
    {camera::property::focus_hold, [](State& it, u32) { it.all.EndSuspension(); },
     READ(all.bracket.state == Bracket::running)},
    {AF_PROPERTY_DEFER_ONE_SHOT, BOTH(wishes.deferOneShot)},
    {AF_PROPERTY_KEEP_CONTINUOUS, BOTH(wishes.keepContinuous)},
    {0x0727, BOTH(stream.property727)},
    {0x0729, nullptr, read_slave_position},
    {0x072A, nullptr, read_slave_distance},
    {AF_PROPERTY_MULTI_CAMERA, BOTH(all.multi.enabled)},
    {0x0732, CmdFocusMultiCamBehaviorSet, READ(all.multi.behavior)},
    {0x0733, BOTH(all.multi.reportBusy)},
    {0x0734, BOTH(all.switches.recordRegions)},
    {camera::property::flash_hold,
     [](State& it, u32 value) {
         // There is a single hold for all cameras, so a later write replaces the camera that was
         // noted. The start of a channel clears it.
         it.all.hold.requested = value != 0;
         it.all.hold.camera = it.channel;
     },
     nullptr},
    {camera::property::single_search, nullptr, read_any_one_shot},
    {0x0738, BOTH(all.multi.slaveFollows)},
    {0x0739, BOTH(all.switches.filterBank)},
    {0x0740, BOTH(preFlashHint)},
    {AF_PROPERTY_FIRMWARE_HINT, BOTH(all.switches.firmwareHint)},
    {0x0742, BOTH(all.switches.rangeRestriction)},
    {0x0743, BOTH(all.switches.adaptiveSearch)},
    {0x0744, BOTH(all.switches.adaptiveTracking)},
    {0x0745, BOTH(all.switches.probe)},
    {0x0746, BOTH(all.switches.hintV2)},
    {0x0747, BOTH(all.switches.tiles)},
    {0x0748, BOTH(all.switches.blur)},
    {0x0749, BOTH(all.lowLightProfile)},
    {camera::property::reference_scan, BOTH(all.referenceScanEnable)},
    {camera::property::burst_hold,
     [](State& it, u32) {
         // Only the camera that the bracket belongs to can end it this way; a write from another
         // is ignored. focus_hold, by contrast, ends it from any channel.
         if (it.channel == it.all.bracket.camera) it.all.EndSuspension();
     },
     [](const State& it) {
         // Another camera reads 0 here even while the bracket runs.
         return u32{it.all.bracket.state == Bracket::running &&
                    it.channel == it.all.bracket.camera};
     }},
    {camera::property::lit_by_torch, [](State& it, u32 value) { it.TorchSet(value != 0); }},
    {0x0760, write_plintor, READ(all.switches.plintor)},
};
#undef WRITE
#undef READ
#undef BOTH

void CmdPropertyWrite(State& it, u32 id, u32 value) {
    if (id == info_property) it.core.Parent()->Info();
    camera::write_property(properties, it, id, value);
}
void CmdPropertyRead(State& it, u32 id, u32& value) {
    if (id == info_property) it.core.Parent()->Info();
    camera::read_property(properties, it, id, value);
}

// --- the rest ------------------------------------------------------------------------------------

void CmdUpdateSuspend(State& it) { it.all.updateSuspended = true; }
// The flag is shared, so a resume on one channel lifts a suspension that was set on another. A
// start of the filter clears it, too.
void CmdUpdateResume(State& it) { it.all.updateSuspended = false; }
// Accepted without effect; tracking begins with CmdPeakTrackingStart.
void CmdPeakTrackingEnable(State&, bool) {}
void CmdFocusAndSuspendForBracketParams(State& it, u32 us) { it.all.bracket.focusWaitUs = us; }
// The raw number with 8 fractional bits, as the property gives it, but without the log line.
void CmdFocusSlavePosGet(State& it, u32& position) { position = it.slave.sync.position[0]; }
void CmdFocusSlaveDistGet(State& it, u32& distance) { distance = it.slave.sync.objectDistance; }

} // namespace
} // namespace af

// The commands' counterpart of Own. The lower bound is again checked first, since the subtraction
// would wrap.
sCAFCameraFocusState& CAFVemra::StateOf(const Head& head) const {
    PELLUM_CHECK_TEXT(ASSERT, "pCmd->ch >= h->channelBaseNumber",
                      head.channel >= channelBaseNumber);
    const std::size_t cafChannel = head.channel - channelBaseNumber;
    PELLUM_CHECK_TEXT(ASSERT, "cafChannel < h->cafChannelTot", cafChannel < cafChannelTot);
    return *cameras_->state[cafChannel];
}

template <auto function, typename... Values>
void CAFVemra::Run(const Head& head, Values&... values) {
    // The function's type decides at compile time how it is called. What can't take a camera's
    // state is called as a method of the core, and its result is ignored. A void handler can't
    // refuse. From any other, false refuses the command. The values go in by reference, which is
    // how the getters fill in their answers.
    sCAFCameraFocusState& state = StateOf(head);
    if constexpr (!std::is_invocable_v<decltype(function), af::State&, Values&...>)
        std::invoke(function, state.core, values...);
    else if constexpr (std::is_void_v<decltype(std::invoke(function, state, values...))>)
        std::invoke(function, state, values...);
    else if (!function(state, values...))
        CmdRefuse();
}

// The argument types come from the command's own declaration, so a handler that doesn't fit its
// command fails to compile.
template <auto function, typename... Arguments>
constexpr camera::Handler CAFVemra::Row(const camera::Command<Head, Arguments...>& command) {
    return command.template on<&CAFVemra::Run<function, camera::detail::Value<Arguments>...>>();
}

int CAFVemra::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    using namespace af;
    namespace cmd = af_command;
    using Hint = sAFFocusNowHintFWParams;
    using Restriction = sAFFocusRangeRestrictionModeParams;
    // Built at compile time and indexed by opcode. The bracket command doesn't go through Row,
    // because it needs the filter itself, to start the timer and to leave its caller waiting.
    static constexpr camera::Handlers<cmd::opcodes> handlers{
        Row<&State::ChannelResetState>(Commands::Reset),
        Row<&State::StreamEnded>(cmd::StreamEnded),
        Row<CmdUpdateSuspend>(Commands::UpdateSuspend),
        Row<CmdUpdateResume>(Commands::UpdateResume),
        Row<CmdPropertyWrite>(Commands::PropertyWrite),
        Row<CmdPropertyRead>(Commands::PropertyRead),
        Row<CmdWindowWeightSet>(cmd::WindowWeightSet),
        Row<CmdWindowWeightGet>(cmd::WindowWeightGet),
        Row<CmdSearchPositionSet>(cmd::SearchPositionSet),
        Row<CmdSearchPositionGet>(cmd::SearchPositionGet),
        Row<CmdEarlyOutParamSet>(cmd::EarlyOutParamSet),
        Row<CmdEarlyOutParamGet>(cmd::EarlyOutParamGet),
        Row<CmdOneShot>(cmd::OneShot),
        Row<&CAFAFE::PeakPredictionEnable>(cmd::PeakPredictEnable),
        Row<CmdManualPositionSet>(cmd::ManualPositionSet),
        Row<CmdSwitchSet<&Switches::firmwareHint, Hint>>(cmd::FocusNowHintFWParamsSet),
        Row<CmdSwitchGet<&Switches::firmwareHint, Hint>>(cmd::FocusNowHintFWParamsGet),
        Row<CmdNewCBAFStatsParamsSet>(cmd::NewCBAFStatsParamsSet),
        Row<CmdSwitchGet<&Switches::filterBank, sAFNewCBAFStatsParams>>(cmd::NewCBAFStatsParamsGet),
        Row<CmdNewCBAFSearchParamsSet>(cmd::NewCBAFSearchParamsSet),
        Row<CmdNewCBAFSearchParamsGet>(cmd::NewCBAFSearchParamsGet),
        Row<CmdSwitchSet<&Switches::plintor, sAFPlintorParams>>(cmd::PlintorParamsSet),
        Row<CmdSwitchGet<&Switches::plintor, sAFPlintorParams>>(cmd::PlintorParamsGet),
        Row<CmdSwitchSet<&Switches::rangeRestriction, Restriction>>(
            cmd::FocusRangeRestrictionModeSet),
        Row<CmdSwitchGet<&Switches::rangeRestriction, Restriction>>(
            cmd::FocusRangeRestrictionModeGet),
        Row<CmdFocusNowHintPreFlashFWGet>(cmd::FocusNowHintPreFlashFWGet),
        Row<CmdAllocateAFHistoryBuffers>(cmd::AllocateAFHistoryBuffers),
        Row<&CAFAFE::FocusPosOverride>(cmd::FocusPosOverride),
        Row<CmdPeakTrackingEnable>(cmd::PeakTrackingEnable),
        Row<CmdPeakTrackingStart>(cmd::PeakTrackingStart),
        Row<&CAFAFE::FocusModeSet>(cmd::FocusModeSet),
        Row<CmdFocusModeGet>(cmd::FocusModeGet),
        Row<CmdMatrixModeConfigSet>(cmd::MatrixModeConfigSet),
        Row<CmdMatrixModeConfigGet>(cmd::MatrixModeConfigGet),
        Row<CmdMatrixModeDebugGet>(cmd::MatrixModeDebugGet),
        Row<&CAFAFE::ScanHistoryGet>(cmd::ScanHistoryGet),
        Row<CmdContinuousFocusEnable>(cmd::ContinuousFocusEnable),
        Row<CmdPDAFEnable>(cmd::PDAFEnable),
        Row<CmdFocusHint>(cmd::FocusHint),
        cmd::FocusAndSuspendForBracket.on<&CAFVemra::CmdFocusAndSuspendForBracket>(),
        Row<CmdFocusAndSuspendForBracketParams>(cmd::FocusAndSuspendForBracketParams),
        Row<CmdFocusNow>(cmd::FocusNow),
        Row<CmdFocusSlavePosGet>(cmd::FocusSlavePosGet),
        Row<CmdFocusSlaveDistGet>(cmd::FocusSlaveDistGet),
        Row<CmdFocusMultiCamBehaviorSet>(cmd::FocusMultiCamBehaviorSet),
        Row<&CAFAFE::SetPeakTrackingSpeedTable>(cmd::FocusPeakTrackingSpeedTableSet),
    };
    // An opcode without a row has a null handler, which must not reach the queue.
    PELLUM_CHECK_TEXT(ASSERT, "false", handlers[opcode] != nullptr);
    const bool now = camera::load<Head>(arguments).now;
    // The host's flag says whether the command is to run now or may wait for the next frame. If
    // the queue has no room left, the caller is told by a refusal, so that a command isn't lost
    // unnoticed.
    if (commands_.Process(now, opcode, size, arguments, handlers[opcode]) != 0)
        CAMERA_REFUSE("%s: too many commands wait for the next frame", NameGet());
    return 0;
}
