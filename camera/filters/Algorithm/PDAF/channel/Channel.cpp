/*
 * Measures focus for one camera and turns the results into a goal for its lens. For a frame,
 * process picks a region and a chunk of its tiles, and processFocusMap does the same for the focus
 * map; each fills the update of a pooled task and keeps it in a slot. A task ends at once or later
 * through handleSignal, and either way finish hands its update to processDone or
 * processDoneFocusMap and then resets the task. configure must succeed before anything is
 * measured, and getOutput gives the last result in relative coordinates.
 */
#include "camera/filters/Algorithm/PDAF/channel/Channel.h"

#include "camera/filters/Algorithm/PDAF/axes.h"
#include "camera/filters/Algorithm/PDAF/clock.h"
#include "camera/filters/Algorithm/PDAF/debug/Trace.h"
#include "camera/records/channels.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/objects/CLogger.h"

#include <cmath>
#include <cstring>

namespace PDAF {
namespace {

using PixelEngine::TaskPool;

// Stands for a lens position that isn't known; process tests for it before it reckons with
// focusPos.
constexpr int no_position = 9999;

/// A result that says nothing.
Output blank(std::size_t ch) {
    Output it;
    it.frameInfo.channel = static_cast<std::uint8_t>(ch);
    it.rateFactor = -1;
    it.focusPos = it.focusPosGoal = no_position;
    return it;
}

} // namespace

// --- its life ------------------------------------------------------------------------------------

Channel::Channel(std::size_t ch, ROIManager& roiManager)
    : ch_(ch), roiManager_(roiManager), focusMapSupported_(camera::board_traits().focus_maps) {
    PELLUM_CHECK(ASSERT, ch < ISP_CAMERA_CHANNEL_TOT);
    roiManager.channel = ch;
    reset();
}

Channel::~Channel() {
    // Whoever owns the channel has to empty the slots first, by stop or by an abort that every
    // task accepted.
    for (const Task* const pTask : tasks_)
        PELLUM_CHECK(ASSERT, pTask == nullptr);
}

bool Channel::configure(const Sensor& sensor) {
    reset(); // a start that has failed leaves the sensor of that
    intent = sensor.intent;
    sensor_ = sensor;
    // The channel stays disabled after this, which keeps process and processFocusMap away from the
    // null pointers.
    if (sensor.pDescr == nullptr || sensor.pUnit == nullptr) {
        if ((logging_ & LOG_FRAMES) != 0)
            CLogger::Print("PDAF:CH%zu %-10s Not found!\n", ch_, "SENSOR");
        return false;
    }
    if ((logging_ & LOG_FRAMES) != 0) {
        sensor.pDescr->log(ch_);
        sensor.pUnit->log(ch_);
    }
    roiManager_.objectCategoryMask = 7; // faces, people, pets
    roiManager_.intent = sensor.intent;
    enabled_ = true;
    request_.focusPixelsEnable = 1;
    // Replaces the blank result of reset: from here on the channel counts as working but without
    // data.
    output_ = {};
    output_.status = Status::NO_DATA;
    output_.frameInfo.channel = static_cast<std::uint8_t>(ch_);
    return true;
}

void Channel::reset() {
    // A task that can't be aborted keeps its slot, and process answers BUSY for it until its
    // signal comes. A suspension isn't lifted by a reset either.
    abortTasks();
    enabled_ = false;
    sensor_ = {};
    afeWindow_ = {};
    lastShiftMapTime_ = 0;
    intent = PHOTO;
    workload.clear();
    scene.clear();
    controller.reset();
    output_ = blank(ch_);
    // Differs from the -1 that blank gives and that focusNow sets after a lock.
    output_.rateFactor = 0;
    request_ = {.id = PDAFCommandFocusNow::ownTag};
    focusRequested_ = false;
    noDataCount_ = 0;
    flashFocusCanStart_ = false;
    focusMapEnabled_ = false;
    focusMapCursor_ = -1;
    focusMap_.clear();
    debugMetadata_.version = 0;
    ignoreUpdates = false;
}

sAFFocusNow Channel::usualRequest(Intent intent) {
    const bool video = intent == VIDEO;
    return {.focusPixelsEnable = 1,
            .secFocus = video ? AF_CONTINUOUS_PEAK_TRACKING : AF_CONTINUOUS_ONE_SHOT,
            .intent = video ? AF_INTENT_VIDEO : AF_INTENT_PHOTO,
            .id = PDAFCommandFocusNow::ownTag};
}

void Channel::focusNow(const sAFFocusNow& request) {
    // Whatever isn't a photo is treated as video. Intent and request are kept even while the
    // channel is disabled, but the controller isn't told then.
    intent = request.intent == AF_INTENT_PHOTO ? PHOTO : VIDEO;
    request_ = request;
    if (!enabled_) return;
    const FocusMethod contrast = request.secFocus == AF_CONTINUOUS_PEAK_TRACKING
                                     ? FocusMethod::CBAF_PEAKTRACKING
                                     : FocusMethod::CBAF_ONESHOT;
    // Phase detection comes first, the search for contrast second, for when the first can't lead
    // the lens.
    PDAFCommandFocusNow command = {
        .commandTag = request.id,
        .focusMethods = {FocusMethod::PDAF, contrast},
        .lensMotionSpeedHint = static_cast<std::uint8_t>(request.speed),
    };
    // Without focus pixels the contrast moves up to first place and leaves nothing behind it.
    if (request.focusPixelsEnable == 0) {
        command.focusMethods[0] = contrast;
        command.focusMethods[1] = FocusMethod::NONE;
    }
    if (request.lock != 0) {
        command.focusingMode = PDAFCommandFocusNow::LOCK_WHEN_DONE;
        command.timeLimit = request.time;
        command.minScanCoverage = 100;
    }
    controller.focusNow(milliseconds(), command);
    // Until the next result arrives getOutput would otherwise report the old lock as if it
    // answered this request.
    if (output_.status == Status::LOCKED) { // that was the request before
        output_.status = Status::PENDING;
        output_.focusStable = false;
        output_.rateFactor = -1;
    }
    focusRequested_ = true;
}

bool Channel::suspend(bool clearScene) {
    abortTasks();
    // True just for the call that made the change; suspending a channel twice gives false the
    // second time. Tasks that couldn't be aborted still finish, but getOutput hides their result.
    const bool worked = !std::exchange(suspended_, true);
    if (worked && enabled_ && clearScene) scene.clear();
    // Another camera leads this lens. A lock's time runs on, or it would focus anew after a zoom.
    if (clearScene) focusRequested_ = false;
    return worked;
}

bool Channel::abortTasks() {
    // A task that refuses stays in its slot, because its signal is still to come and handleSignal
    // must find it. The answer tells whether all slots are empty.
    for (Task*& task : tasks_)
        if (task != nullptr && task->abort()) task = nullptr;
    return std::ranges::all_of(tasks_, [](const Task* it) { return it == nullptr; });
}

void Channel::stop() {
    // Unlike abortTasks this doesn't ask: each slot is emptied and its task killed, which is what
    // the destructor relies on.
    for (Task*& task : tasks_)
        if (Task* const it = std::exchange(task, nullptr)) it->kill();
}

void Channel::setLogging(std::uint32_t mask) {
    logging_ = scene.logFlags = controller.logFlags = mask;
}

// --- a frame -------------------------------------------------------------------------------------

Channel::Result Channel::skip(const FrameInfo& frame, Result why) const {
    // Indexed by the result's distance from EMPTY, so the order must match that of Result, and
    // RUNNING or FINISHED mustn't be passed in.
    constexpr const char* reasons[] = {"skip, empty dmas",
                                       "SUSPENDED",
                                       "BYPASSED",
                                       "DISABLED",
                                       "skip, other task in progress",
                                       "skip, no task available in pool",
                                       "skip, no region"};
    if ((logging_ & LOG_FRAMES) != 0)
        CLogger::Print("PDAF:CH%d %-10s #%08lld (%s)\n", frame.channel, "DMARECV",
                       static_cast<long long>(frame.frameNumber), reasons[why - EMPTY]);
    return why;
}

/// Without a result the lens stays where it is.
void Channel::holdLens(const FrameInfo& frame) {
    // The goal becomes the present position, so there is no way left to go.
    output_.focusPos = output_.focusPosGoal = frame.focusPosition;
    output_.target = frame.focusPosition;
}

Channel::Result Channel::process(const FrameInfo& frame, std::uint32_t mode,
                                 CBuffer* const* buffers, TaskPool& pool) {
    constexpr std::uint32_t most_misses = 2;
    const bool shiftMap = mode == PixelEngine::SHIFTMAP;
    const Slot slot = shiftMap ? FROM_SHIFT_MAP : FROM_PIXELS;
    // A map of shifts covers the crop. Pixels are bounded by the cells collected: regions are laid
    // out within the maximum, but the next one to measure is sought within what this frame
    // processes.
    const Rect maximum = shiftMap ? frame.crop : frame.afe.maximum.intersected(frame.crop);
    const Rect clip = shiftMap ? maximum : frame.afe.processing.intersected(maximum);
    if (clip.isEmpty()) return skip(frame, EMPTY);
    if (suspended_) {
        // Passed on even while suspended, if a preflash frame finds the lens searching by
        // contrast.
        if (frame.flashState == FlashState::PREFLASH && frame.searches()) controller.yielded();
        return skip(frame, SUSPENDED);
    }
    // In contrast to a suspension, this also rewrites the output so that the lens holds still. A
    // disabled channel reports DISABLED even if the frame is inactive too.
    if (frame.active == 0 || !enabled_) {
        holdLens(frame);
        return skip(frame, enabled_ ? BYPASSED : DISABLED);
    }
    PELLUM_CHECK_TEXT(ASSERT, "this->_sensor.pDescr != nullptr", sensor_.pDescr != nullptr);
    // One task at a time for each source. Tested before the scene is asked for a region, so a busy
    // frame doesn't use up a turn.
    if (tasks_[slot] != nullptr) return skip(frame, BUSY);

    afeWindow_ = setupRegions(maximum, shiftMap ? 0 : frame.afe.verticalMode);
    Region* const region = scene.getNextRegionToUpdate(clip);
    // The region is settled before a task is taken; the other way round, a frame without a region
    // would leave an unstarted task in the slot.
    if (region == nullptr) return skip(frame, NO_REGION);
    tasks_[slot] = pool.getTask(frame.channel, frame.frameNumber);
    if (tasks_[slot] == nullptr) return skip(frame, NO_TASK);

    Update& update = tasks_[slot]->getUpdate();
    // Tasks come from a pool and still hold their last update, so it is wiped before the fields
    // are filled in.
    std::memset(static_cast<void*>(&update), 0, sizeof(update));
    const FocusTuning& tuning = sensor_.pDescr->focusTuning;
    Workload::Plan plan;
    if (shiftMap) {
        update.subsetTileRect = region->getNextChunk(tuning.engine, 0); // all of it
    } else {
        // Counts as local too if another protocol is set but the pool has no RPC to offer.
        const bool local =
            pool.protocol == PixelEngine::Protocol::LOCAL || pool.getRPC(false) == nullptr;
        // How far the lens has yet to go: at 400 with a target of 460 it is 60. An unknown
        // position gives 0, as 9999 would look like a very long way.
        const float way = output_.focusPos == no_position
                              ? 0
                              : std::abs(static_cast<float>(output_.focusPos) - output_.target);
        // The last argument turns true after three results in a row without data, the point at
        // which processDone stops counting.
        plan = workload.plan(tuning.power[intent], frame, local, way, noDataCount_ > most_misses);
        update.subsetTileRect = region->getNextChunk(tuning.engine, plan.tiles);
    }
    // Zero or more for a region; the focus map uses -1, and the two ends check for it.
    update.id = scene.indexOf(*region);
    update.subsetSensorRect = region->getSensorRectForTiles(update.subsetTileRect);
    update.sensorRect = region->sensorRect;
    update.tileSize = region->tileSize;
    update.tileCount = region->tileCount;
    update.frameInfo = frame;
    UpdateSetup(sensor_, mode, region->roiType, plan.correlation, 0, roiManager_.miniMap, update);
    // A chunk that covers the whole region has no tiles outside it to mark.
    if (update.subsetTileRect != Rect::WithSize(region->tileCount))
        region->setGainErrorsOutsideRect(update.subsetTileRect, update.context.output.flare);
    return run(slot, mode, buffers);
}

Rect Channel::setupRegions(const Rect& maximum, std::uint32_t afeIndex) {
    if ((logging_ & LOG_VISIBLE) != 0) {
        const Rect& it = roiManager_.visibleRect;
        CLogger::Print("PDAF:CH%zu VISIBLE    [ %4d x %4d @ (%+5d, %+5d) ]\n", ch_, it.size.x,
                       it.size.y, it.start.x, it.start.y);
    }
    Rect wanted;
    scene.setRegions(sensor_, afeIndex, maximum, roiManager_, wanted);
    // The focus map may lie outside the regions, so while it is on, cells are wanted from
    // everywhere.
    return focusMapEnabled_ ? maximum : wanted;
}

void Channel::processFocusMap(const FrameInfo& frame, std::uint32_t mode, CBuffer* const* buffers,
                              TaskPool& pool) {
    if (!enabled_) return;
    const SensorDescr& descr = *sensor_.pDescr;
    const Rect maximum = frame.afe.processing.intersected(frame.crop);
    const Vector2 size = {descr.focusMapSizeX, descr.focusMapSizeY};
    // Worked out anew for each frame. setupRegions and afeVerticalModeWanted read it too, so it
    // must be up to date even if no map is started below.
    focusMapEnabled_ = frame.focusMapRequest != 0 && size.x > 0 && size.y > 0 && !maximum.isEmpty();
    if (focusMapEnabled_ && !focusMapSupported_) {
        CLogger::Error("WRN: ", "channel", __LINE__,
                       "focus map enabled but not supported by this device\n");
        // Its buffers don't hold the whole frame's cells: nothing would be measured any more.
        focusMapEnabled_ = false;
    }
    if (!focusMapEnabled_) {
        if (focusMap_.valid != 0) focusMap_.clear();
        return;
    }
    // The cells must have been collected in the mode that the sensor's map needs.
    // afeVerticalModeWanted asks for that mode, and frames are passed over until it arrives.
    if (tasks_[FOR_FOCUS_MAP] != nullptr ||
        descr.focusMapType != static_cast<std::int32_t>(frame.afe.verticalMode))
        return;

    const Rect& whole = sensor_.config.rect;
    // Centred on the sensor and then cut to the cells there are: a map 1000 wide on a sensor of
    // 4000 starts at 1500.
    const Rect window = Rect{{whole.start.x + (whole.size.x - size.x) / 2,
                              whole.start.y + (whole.size.y - size.y) / 2},
                             size}
                            .intersected(maximum);
    Rect tiling;
    Vector2 tileCount, tileSize;
    GetTiling(sensor_, maximum, window, FocusMap::tilesMax, tiling, tileCount, tileSize);
    if (tileCount.x <= 0 || tileCount.y <= 0) return;
    Task* const task = pool.getTask(frame.channel, frame.frameNumber);
    // No map this time. The cursor hasn't moved yet, so no chunk is lost.
    if (task == nullptr) return;
    tasks_[FOR_FOCUS_MAP] = task;

    Update& update = task->getUpdate();
    std::memset(static_cast<void*>(&update), 0, sizeof(update));
    // Below zero the sensor decides how many tiles a frame measures; zero still gives one, so that
    // the map gets on.
    const int tiles = focusMapMaxWorkload < 0    ? descr.focusMapChunks
                      : focusMapMaxWorkload == 0 ? 1
                                                 : focusMapMaxWorkload;
    const Rect chunk = GetNextChunk(descr.focusTuning.engine, tileCount, tiles, focusMapCursor_);
    update.id = -1;
    update.subsetTileRect = chunk;
    // From tiles to sensor pixels: with a tiling from 100 and tiles of 64, a chunk of 3 tiles from
    // tile 2 starts at 228 and is 192 long.
    update.subsetSensorRect = Rect{
        {tiling.start.x + tileSize.x * chunk.start.x, tiling.start.y + tileSize.y * chunk.start.y},
        {tileSize.x * chunk.size.x,
         tileSize.y *
             chunk.size.y}}.intersected(tiling);
    update.sensorRect = tiling;
    update.tileSize = tileSize;
    update.tileCount = tileCount;
    update.frameInfo = frame;
    logFocusMap(update, "FOCUSMAP-");
    // A negative setting counts as unset here: no correlation, and merge method 0.
    UpdateSetup(sensor_, mode, RoiType::DEFAULT, focusMapCorrEnable > 0,
                static_cast<unsigned char>(std::max(focusMapMergeMethod, 0)), roiManager_.miniMap,
                update);
    run(FOR_FOCUS_MAP, mode, buffers);
}

void Channel::logFocusMap(const Update& it, const char* what) const {
    if ((logging_ & LOG_FOCUS_MAP) == 0) return;
    const Rect &all = it.sensorRect, &part = it.subsetSensorRect, &tiles = it.subsetTileRect;
    CLogger::Print("PDAF:CH%zu %-10s #%08lld [%04dx%04d @ (%04d, %04d) : %02dx%02d, %03dx%03d px] "
                   "[SUB %04dx%04d @ (%04d, %04d) : %02dx%02d @ (%02d, %02d)]\n",
                   ch_, what, static_cast<long long>(it.frameInfo.frameNumber), all.size.x,
                   all.size.y, all.start.x, all.start.y, it.tileCount.x, it.tileCount.y,
                   it.tileSize.x, it.tileSize.y, part.size.x, part.size.y, part.start.x,
                   part.start.y, tiles.size.x, tiles.size.y, tiles.start.x, tiles.start.y);
}

// --- the end of its work -------------------------------------------------------------------------

Channel::Result Channel::run(Slot slot, std::uint32_t mode, CBuffer* const* buffers) {
    // True if the task was done within the call; if not, it keeps its slot and handleSignal
    // finishes it.
    if (!tasks_[slot]->process(mode, buffers)) return RUNNING;
    finish(slot);
    return FINISHED;
}

void Channel::finish(Slot slot) {
    // The slot is freed first, but the task is reset last, since the update being read belongs to
    // it.
    Task* const task = std::exchange(tasks_[slot], nullptr);
    if (slot == FOR_FOCUS_MAP)
        processDoneFocusMap(task->getUpdate());
    else
        processDone(task->getUpdate());
    task->setState(Task::State::FINALIZED);
    task->reset();
}

// Answers whether the signal belonged to one of the tasks here. done tells more: that a result was
// taken in, which isn't so for an aborted task.
bool Channel::handleSignal(SEMA signal, bool& done) {
    done = false;
    for (const Slot slot : {FROM_PIXELS, FROM_SHIFT_MAP, FOR_FOCUS_MAP}) {
        if (tasks_[slot] == nullptr) continue;
        switch (tasks_[slot]->handleSignal(signal)) {
        case Task::Signal::NOT_MINE:
            continue;
        case Task::Signal::ABORTED:
            tasks_[slot] = nullptr;
            return true;
        case Task::Signal::DONE:
            finish(slot);
            done = true;
            return true;
        }
    }
    return false;
}

void Channel::processDone(const Update& update) {
    PELLUM_CHECK(ASSERT, update.id >= 0);
    constexpr std::uint32_t most_misses = 3;
    const PixelEngine::Params& params = update.context.params;
    const FrameInfo& frame = update.frameInfo;
    const bool corrEnabled = params.correlationEnabled != 0,
               shiftMapEnabled = params.shiftMap.enabled != 0;
    const auto tiles = static_cast<unsigned int>(area(update.subsetTileRect));
    // While maps of shifts come they know better.
    const bool wanted = shiftMapEnabled || frame.shiftMapExpected == 0 || !useShiftMap();
    if (shiftMapEnabled) lastShiftMapTime_ = milliseconds();
    // Correlation doubles the cost, and a map without it is free: 10 tiles count as 20, as 0, or
    // as 10 for plain pixels. Added before the return, as the work was done even if its result is
    // dropped.
    workload.add(tiles * (corrEnabled ? 2 : !shiftMapEnabled));
    if (!wanted) return;

    const FocusTuning& tuning = sensor_.pDescr->focusTuning;
    // The scene has to come first, because the controller is led by the defocus it works out.
    scene.update(intent, update, weightMapEnable >= 0, ignoreUpdates);
    if ((logging_ & LOG_SCENE) != 0) scene.info(ch_);
    output_ = controller.run(tuning, focusRequested_, intent, frame, scene.sceneInfo[0].defocus,
                             scene.sceneInfo[1].defocus, static_cast<int>(tiles), milliseconds());
    // The controller's result has replaced the whole output, so these fields have to be filled in
    // again each time.
    output_.workload = tiles;
    output_.shiftMapExpected = frame.shiftMapExpected != 0;
    output_.flowEnabled = !shiftMapEnabled;
    output_.corrEnabled = corrEnabled;
    output_.shiftMapEnabled = shiftMapEnabled;
    output_.avgWorkload = workload.average();
    output_.inFocusRoi = scene.inFocusRoi;
    // The area in focus is shown just while tracking or locked; the region itself stays.
    if (output_.status != Status::TRACKING && output_.status != Status::LOCKED) {
        output_.inFocusRoi.reserved = -1;
        output_.inFocusRoi.inFocus = output_.inFocusRoi.spare = {};
    }
    // Stops at 3, which is enough for the test in process; any other status starts it over.
    noDataCount_ = output_.status == Status::NO_DATA ? std::min(noDataCount_ + 1, most_misses) : 0;
    // Cleared here and not earlier, so a request outlasts skipped frames and results that were
    // dropped.
    focusRequested_ = false;
    if ((debug & 1) != 0)
        debugMetadata_.Save(sensor_, scene, roiManager_, controller, output_);
    else
        debugMetadata_.version = 0;
}

void Channel::processDoneFocusMap(const Update& update) {
    PELLUM_CHECK(ASSERT, update.id < 0);
    // The map may have been switched off while its task was running; the late result is dropped.
    if (!focusMapEnabled_ || sensor_.pDescr == nullptr) {
        if (focusMap_.valid != 0) focusMap_.clear();
        return;
    }
    focusMap_.update(sensor_, update);
    logFocusMap(update, "FOCUSMAP");
}

// --- what others ask -----------------------------------------------------------------------------

Output Channel::getOutput() const {
    Output it = output_;
    // The output itself stays untouched. A suspended channel still shows its region, but nothing
    // as in focus.
    if (!enabled_ || suspended_) {
        it = blank(ch_);
        it.inFocusRoi = enabled_ ? output_.inFocusRoi : InFocusRoi();
        it.inFocusRoi.inFocus = it.inFocusRoi.spare = {};
    }
    const Rect& whole = sensor_.config.rect;
    for (Rect* const rect : {&it.inFocusRoi.roi, &it.inFocusRoi.inFocus, &it.inFocusRoi.spare})
        for (const auto axis : axes) {
            const int size = std::max(whole.size.*axis, 1);
            // In thousandths of the sensor: 1000 on a sensor 4000 wide becomes 250. The size above
            // is at least 1 so that a channel without a sensor doesn't divide by zero.
            rect->start.*axis = std::max((rect->start.*axis - whole.start.*axis) * 1000 / size, 0);
            rect->size.*axis = std::min(rect->size.*axis * 1000 / size, 1000);
        }
    it.inFocusRoi.reserved = -1;
    return it;
}

bool Channel::useShiftMap() const {
    constexpr std::uint64_t fresh = 500; // ms
    const std::uint64_t now = milliseconds();
    // Zero means that no map has come since the reset. The middle test keeps the unsigned
    // difference from wrapping if the clock reads earlier than the map's time.
    return lastShiftMapTime_ != 0 && now >= lastShiftMapTime_ && now - lastShiftMapTime_ < fresh;
}

const Debug::Metadata* Channel::getDebug() const {
    // Points into the channel, so the next result overwrites what the caller sees.
    return (debug & 1) != 0 && enabled_ && !suspended_ ? &debugMetadata_ : nullptr;
}

void Channel::getTrace(std::size_t measure, Trace::Channel& trace) const {
    trace.Set(measure, sensor_, roiManager_, scene, output_);
}

std::uint16_t Channel::afeVerticalModeWanted() const {
    // A setting of zero or more overrides the sensor's choice; without a focus map the mode is 0.
    if (afeVerticalMode >= 0) return static_cast<std::uint16_t>(afeVerticalMode);
    return static_cast<std::uint16_t>(
        focusMapEnabled_ && sensor_.pDescr != nullptr ? sensor_.pDescr->focusMapType : 0);
}

} // namespace PDAF
