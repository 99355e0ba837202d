// The node that follows faces between the detector's runs.

#include "camera/filters/AICam/nodes/association.h"
#include "camera/filters/AICam/nodes/tracking_scores.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <new>

namespace {

constexpr char version[] = "2.0";
constexpr std::uint32_t state_version = 1;
// PreProcess and PostProcess must alternate, and the magic in the state says whose turn it is.
// PreProcess returns its errors before it changes the state, so the same turn can be tried again
// after one.
constexpr std::uint32_t awaits_pre_process = 0x721C1, awaits_post_process = 0x721C9;
// A result may hold more faces than there are slots. Above max_tracks nothing is followed in that
// frame, but the faces are still reported.
constexpr std::uint32_t max_results = CISP_AC_V1_MAX_RESULT_OBJECTS, max_tracks = 5;
constexpr std::uint32_t detection_period = 5;
constexpr std::uint32_t exemplar_size = 64, instance_size = 128, channels = 4;
constexpr std::uint32_t template_width = 49, template_height = 1, template_channels = 128;
constexpr float fresh_detection_iou = 0.25f, old_overlap_threshold = 0.5f;

/// Where one object's crop lies, in each batch.
BmBuffer crop_view(std::byte* data, std::uint32_t size) {
    // A row holds the channels side by side, one byte each, so an instance crop has rows of 4 *
    // 128 = 512 elements and 128 of them.
    return LaidOut(data, channels * size, size, kBmBufferPixelFormatType_UInt8);
}
BmBuffer instance_view(std::byte* data) { return crop_view(data, instance_size); }
BmBuffer exemplar_view(std::byte* data) { return crop_view(data, exemplar_size); }
BmBuffer template_view(std::byte* data) {
    return LaidOut(data, template_width, template_channels * template_height,
                   kBmBufferPixelFormatType_Half);
}
BmBuffer scores_view(std::byte* data) {
    return LaidOut(data, tracking::map_size, tracking::map_size, kBmBufferPixelFormatType_Half);
}

using View = BmBuffer(std::byte* data);

// Cuts a batch into max_tracks equal views that lie one after another, where the index of a view
// is the trackInd of the track that uses it. A null address or a batch too small for all the slots
// gives false, even if fewer tracks are alive.
bool lay_out(const AcV1Batch& batch, View view, BmBuffer* buffers) {
    auto* data = reinterpret_cast<std::byte*>(static_cast<std::uintptr_t>(batch.address));
    const std::uint32_t size = SizeOf(view(data));
    if (data == nullptr || batch.bytes < max_tracks * size) return false;
    for (std::uint32_t slot = 0; slot < max_tracks; ++slot, data += size)
        buffers[slot] = view(data);
    return true;
}

int check_version(const AcTrkV1NodeState& state) {
    if (state.version == state_version) return kAcV1Return_NoError;
    PELLUM_ERROR(10, "Incorrect trk node state version (%u vs %u)", state.version, state_version);
    return kAcV1Return_InvalidState;
}
// Accepts either turn, for calls that may come between PreProcess and PostProcess.
int check_state(const AcTrkV1NodeState& state) {
    if (const int error = check_version(state)) return error;
    return state.magic == awaits_pre_process || state.magic == awaits_post_process
               ? kAcV1Return_NoError
               : kAcV1Return_InvalidState;
}

} // namespace

// The handle holds settings and working space, while all that is known of the faces lies in the
// caller's AcTrkV1NodeState. The maps are overwritten for each track that is followed, so calls on
// one handle must not overlap.
struct AcTrkV1Handle {
    std::uint32_t detectionPeriod = detection_period;
    AcTrkV1ObjectAssocParams association;
    AcTrkV1Object reordered[max_results];
    tracking::Maps maps;

    int PreProcess(const AcTrkV1Control& control, const AcV1Result& detected,
                   AcTrkV1NodeState& state, AcTrkV1NetInputCropControls& crops);
    int PostProcess(AcTrkV1NodeState& state, const BmBuffer* netOutputs, AcV1Result& result);

  private:
    static void AssignSlots(AcTrkV1NodeState& state, std::uint32_t refreshed);
    static void CutInstances(const AcTrkV1Control& control, AcTrkV1NodeState& state,
                             std::uint32_t first, AcTrkV1NetInputCropControls& crops);
    static void CutExemplars(const AcTrkV1Control& control, AcTrkV1NodeState& state,
                             std::uint32_t count, AcTrkV1NetInputCropControls& crops);
    bool Follow(const AcTrkV1NodeState& state, const BmBuffer& scores, AcTrkV1Object& track);
};

namespace {

// The span keeps the count of the moment it was made, so take a new one after numTrkObjects
// changes.
std::span<AcTrkV1Object> tracks_of(AcTrkV1NodeState& state) {
    return {state.trkObjects, state.numTrkObjects};
}

// Closes the gaps and keeps the order of the rest. The survivors keep their trackInd, so a track's
// place in the array need not be its slot.
void drop_killed(AcTrkV1NodeState& state) {
    const auto tracks = tracks_of(state);
    const auto end = std::remove_if(tracks.begin(), tracks.end(), [](const AcTrkV1Object& track) {
        return track.killFlag == kAcTrkV1ObjectKillFlag_Kill;
    });
    state.numTrkObjects = static_cast<std::uint32_t>(end - tracks.begin());
}

/// Marks the track by whether its window can be cut.
void cut(const AcTrkV1Control& control, const AcV1Rect& window, std::uint32_t size,
         AcTrkV1Object& track, AcV1CropResizeCfg* crops, std::uint32_t& count) {
    // The crop is written at the track's slot, so slots must be assigned before anything is cut.
    const bool exists = acCropResizeGenerateConfig(control.width, control.height, control.pyramid,
                                                   size, size, window, &crops[track.trackInd]);
    track.killFlag = exists ? kAcTrkV1ObjectKillFlag_None : kAcTrkV1ObjectKillFlag_Kill;
    // This is the highest slot in use plus one, not the number of crops: tracks in slots 0 and 3
    // give 4. The entries between them stay as PreProcess cleared them.
    count = std::max(count, track.trackInd + 1);
}

} // namespace

/// New and refreshed tracks take the slots that the others leave.
void AcTrkV1Handle::AssignSlots(AcTrkV1NodeState& state, std::uint32_t refreshed) {
    // The first tracks, as many as refreshed says, are given slots, and those behind them keep
    // theirs, since the templates made for them earlier lie there. With three tracks, one of them
    // refreshed and the others in slots 0 and 2, the refreshed one gets slot 1.
    bool used[max_tracks] = {};
    const auto tracks = tracks_of(state);
    for (const AcTrkV1Object& track : tracks.subspan(refreshed)) {
        PELLUM_CHECK_TEXT(ASSERT, "Invalid trackInd!", track.trackInd < max_tracks);
        used[track.trackInd] = true;
    }
    std::uint32_t slot = 0;
    for (AcTrkV1Object& track : tracks.first(refreshed)) {
        // The search ends inside the array only because the caller makes sure that there are no
        // more than max_tracks tracks in all.
        while (used[slot])
            ++slot;
        track.trackInd = slot++;
    }
}

/// The windows in which faces are looked for.
void AcTrkV1Handle::CutInstances(const AcTrkV1Control& control, AcTrkV1NodeState& state,
                                 std::uint32_t first, AcTrkV1NetInputCropControls& crops) {
    // The search window has twice the sides of the exemplar, just as its crop has. Both are
    // therefore scaled alike, and the face has the same size in each.
    constexpr float larger = static_cast<float>(instance_size) / exemplar_size;
    for (AcTrkV1Object& track : tracks_of(state).subspan(first)) {
        const AcV1Object& face = track.object;
        const float width = larger * track.exemplarRoi.width;
        const float height = larger * track.exemplarRoi.height;
        // The window shares its middle with the face. For a face at x = 10 that is 40 wide, with
        // an exemplar 60 wide, the window is 120 wide and x = 10 + (40 - 120) / 2 = -30.
        const float x = face.x + (face.width - width) / 2, y = face.y + (face.height - height) / 2;
        // A window that would begin left of or above the image is moved to its edge with its size
        // unchanged, and the offset remembers how far. In the example the window begins at 0 and
        // the offset is 30, which Follow needs to find the face's old place in it.
        track.instanceOffsetX = std::max(0.0f, -x);
        track.instanceOffsetY = std::max(0.0f, -y);
        track.instanceRoi = {std::max(0.0f, x), std::max(0.0f, y), width, height};
        cut(control, track.instanceRoi, instance_size, track, crops.instanceCrops,
            crops.numInstanceCrops);
    }
}

// Only refreshed tracks get a new exemplar; the others go on with the template in their slot. This
// has to run after CutInstances: cut sets the kill flag anew, so a track whose search window
// failed is left out here, or a good exemplar would bring it back.
void AcTrkV1Handle::CutExemplars(const AcTrkV1Control& control, AcTrkV1NodeState& state,
                                 std::uint32_t count, AcTrkV1NetInputCropControls& crops) {
    for (AcTrkV1Object& track : tracks_of(state).first(count))
        if (track.killFlag != kAcTrkV1ObjectKillFlag_Kill)
            cut(control, track.exemplarRoi, exemplar_size, track, crops.exemplarCrops,
                crops.numExemplarCrops);
}

// Joins the detections to the known tracks, gives out the slots and describes the crops that the
// networks need. The tracks' new places are found later, in PostProcess, from the scores.
int AcTrkV1Handle::PreProcess(const AcTrkV1Control& control, const AcV1Result& detected,
                              AcTrkV1NodeState& state, AcTrkV1NetInputCropControls& crops) {
    if (const int error = check_version(state)) return error;
    if (state.magic != awaits_pre_process) {
        PELLUM_ERROR(10, "Tracker pre-process must follow successful start or post-process");
        return kAcV1Return_InvalidState;
    }
    const AcV1InputPyramidInfo& pyramid = control.pyramid;
    if (pyramid.format > 1) {
        PELLUM_ERROR(10, "Invalid AcTrkV1Node input pyramid format (%d)",
                     static_cast<int>(pyramid.format));
        return kAcV1Return_InvalidArgument;
    }
    if (pyramid.numLevels < 1 || pyramid.numLevels > std::size(pyramid.widths)) {
        PELLUM_ERROR(10, "Invalid number of AcTrkV1Node input pyramid levels (%d)",
                     static_cast<int>(pyramid.numLevels));
        return kAcV1Return_InvalidArgument;
    }
    // Both the tracks in the state and the reordered array are sized for max_results objects.
    PELLUM_CHECK_TEXT(ASSERT, "Too many objects!", detected.numObjects <= max_results);

    // The counter is 0 on the frames for which the detector's results are expected. On the others
    // a detection is refused as an error, not ignored.
    const bool runs = state.frameCounter == 0;
    if (control.initWithDetResults && state.numTrkObjects != 0) {
        PELLUM_ERROR(10, "kAcTrkV1NodePreProcessFlag_InitWithDetResults allowed only at first "
                         "frame!");
        return kAcV1Return_Rejected;
    }
    if (!runs && detected.numObjects != 0) {
        PELLUM_ERROR(10,
                     "Detector not expected to run on this frame (frame counter is %d, number of "
                     "detected objects is %d)",
                     static_cast<int>(state.frameCounter), static_cast<int>(detected.numObjects));
        return kAcV1Return_InvalidState;
    }
    // The flags are kept in the state because PostProcess isn't given them: bit 0 tells it that
    // the tracks were started from the detections themselves.
    state.preProcessFlags = (control.initWithDetResults ? 1 : 0) | (control.trackAll ? 2 : 0);
    if (control.initWithDetResults) {
        state.numTrkObjects = detected.numObjects;
        for (std::uint32_t i = 0; i < detected.numObjects; ++i) {
            state.trkObjects[i] = {};
            state.trkObjects[i].object = detected.objects[i];
            state.trkObjects[i].trackInd = i;
        }
    }

    // An exemplar can be no more than halved at the smallest level.
    const std::uint32_t smallest = pyramid.numLevels - 1;
    // The smaller of the two ratios counts, so that the limit holds for both sides. An image 1280
    // wide with a smallest level 160 wide gives 160 / 1280 = 0.125.
    const float scale = std::min(
        static_cast<float>(pyramid.widths[smallest]) / static_cast<float>(control.width),
        static_cast<float>(pyramid.heights[smallest]) / static_cast<float>(control.height));
    crops = {};
    AcTrkV1Tracks tracks{state.trkObjects, state.numTrkObjects, 0, 0};
    // The size limit is the side of an exemplar that would still cover two crop sides at the
    // smallest level: 2 * 64 / 0.125 = 1024, less a little to stay below it. Without a detector
    // run the detections are passed as null. The steps below rely on the new and matched tracks
    // standing first afterwards.
    acTrkV1ObjectAssocTrkDet(&tracks, runs ? detected.objects : nullptr, detected.numObjects,
                             association, 2 * exemplar_size / scale - 0.01f, &state.nextObjectId,
                             reordered);
    state.numTrkObjects = tracks.count;
    for (AcTrkV1Object& track : tracks_of(state))
        track.killFlag = kAcTrkV1ObjectKillFlag_None;

    // With too many faces no slots are given out and no crops are made. PostProcess then reports
    // the tracks where they are and sets the counter to 0, so that the detector runs again on the
    // next frame.
    if (tracks.count > max_tracks) {
        state.trackingSkipped = 1;
    } else {
        // Behind a frame with too many faces to follow, no slot's template is that of its face.
        const std::uint32_t refreshed =
            state.trackingSkipped ? tracks.count : tracks.numNew + tracks.numMatched;
        AssignSlots(state, refreshed);
        state.trackingSkipped = 0;
        // Without trackAll a refreshed track isn't searched for, as the detector has just told
        // where it is. With it, every track gets a search window.
        CutInstances(control, state, control.trackAll ? 0 : refreshed, crops);
        CutExemplars(control, state, refreshed, crops);
        // The dead tracks go last, because refreshed counts places from the front of the array and
        // removing one earlier would shift them.
        drop_killed(state);
    }
    // PostProcess doesn't see the crops, so the state keeps which slots have scores to read. The
    // crops were cleared above, so unused slots, and all slots of a skipped frame, are marked as
    // not valid.
    for (std::uint32_t slot = 0; slot < max_results; ++slot)
        state.instanceCropValid[slot] = crops.instanceCrops[slot].isValid;
    state.magic = awaits_post_process;
    return kAcV1Return_NoError;
}

/// Moves the track to where its face is now. False when it is lost.
bool AcTrkV1Handle::Follow(const AcTrkV1NodeState& state, const BmBuffer& scores,
                           AcTrkV1Object& track) {
    BmBuffer map{reinterpret_cast<std::byte*>(maps.scores), tracking::map_size, tracking::map_size,
                 sizeof(maps.scores[0]), kBmBufferPixelFormatType_Float};
    // The view lies over maps.scores itself, so the conversion fills the array on which the steps
    // below work. Its shape must be that of the network's output.
    bmBufferConvertHalfToFloat(scores, map);
    // Steps of the score map per pixel of the image. With a window 120 wide this is 128 / 120 / 4
    // = 0.267, so an offset of 30 puts the preferred place 8 steps left of the map's middle, where
    // the face was.
    const float steps = instance_size / track.instanceRoi.width / tracking::map_stride;
    tracking::acTrkV1ScoreNormalizeApplyPenalty(
        maps, static_cast<int>(std::lround(-track.instanceOffsetX * steps)),
        static_cast<int>(std::lround(-track.instanceOffsetY * steps)));
    const tracking::Peak peak = tracking::FindPeak(maps);
    // The peak stays at minus infinity when no score is a number, and such a track is given up.
    if (!std::isfinite(peak.score)) return false;

    // The frame after the detector has confirmed a face shows how well it can be seen.
    if (state.frameCounter == 1 && track.missCount == 0)
        track.killThreshold = tracking::acTrkV1ScoreKillThreshold(maps, peak);
    else if (track.killThreshold > peak.score)
        return false;

    const tracking::Shift shift = tracking::FindShift(maps, peak);
    // Goes back from crop pixels to image pixels. In the example a face that has not moved gives a
    // shift of -32, and -32 * 120 / 128 + 30 = 0. Only the position changes here; the size of the
    // face stays as it was.
    const float pixels = track.instanceRoi.width / instance_size;
    track.object.x += pixels * shift.x + track.instanceOffsetX;
    track.object.y += pixels * shift.y + track.instanceOffsetY;
    return true;
}

// Moves the tracks by the scores, drops the lost and doubled ones, reports the rest and advances
// the frame counter. netOutputs is indexed by slot, not by the track's place in the array, and
// isn't read when tracking was skipped.
int AcTrkV1Handle::PostProcess(AcTrkV1NodeState& state, const BmBuffer* netOutputs,
                               AcV1Result& result) {
    if (const int error = check_version(state)) return error;
    if (state.magic != awaits_post_process) {
        PELLUM_ERROR(10, "Tracker post-process must follow successful pre-process");
        return kAcV1Return_InvalidArgument;
    }
    // True when the detector's results were joined to older tracks. Tracks that were just started
    // from those results have nothing to be replaced by.
    const bool detected = state.frameCounter == 0 && (state.preProcessFlags & 1) == 0;
    const auto tracks = tracks_of(state);
    const auto is_fresh = [](const AcTrkV1Object& track) { return track.age == 1; };
    for (AcTrkV1Object& track : tracks) {
        // Without a search window a face stays where it is.
        if (state.trackingSkipped || !state.instanceCropValid[track.trackInd]) continue;
        bool lost = !Follow(state, netOutputs[track.trackInd], track);
        // A new detection of the same face takes over.
        if (!lost && detected && !is_fresh(track))
            lost = std::ranges::any_of(tracks, [&](const AcTrkV1Object& other) {
                // The track that is tested is not fresh itself, so it can't be found to overlap
                // with itself.
                return is_fresh(other) &&
                       Iou(RectOf(track.object), RectOf(other.object)) > fresh_detection_iou;
            });
        // The track is only marked here. It leaves the array after the loop, so that the span and
        // the comparisons of the other tracks stay valid.
        if (lost) track.killFlag = kAcTrkV1ObjectKillFlag_Kill;
    }
    drop_killed(state);
    state.numTrkObjects = acTrkV1ObjectRemoveOldOverlapObjects(
        state.trkObjects, state.numTrkObjects, old_overlap_threshold);
    result.numObjects = state.numTrkObjects;
    for (std::uint32_t i = 0; i < state.numTrkObjects; ++i)
        result.objects[i] = state.trkObjects[i].object;
    // With a period of 5 the counter goes 0, 1, 2, 3, 4 and back to 0. It moves only here, so
    // every call within one frame sees the same value.
    state.frameCounter = state.trackingSkipped ? 0 : (state.frameCounter + 1) % detectionPeriod;
    state.magic = awaits_pre_process;
    return kAcV1Return_NoError;
}

// The caller owns the handle and gives it back to AcTrkV1Destroy. The state is written only once
// the handle exists, so a failed call leaves it alone.
int AcTrkV1Create(AcTrkV1Handle** handle, const void* createParams, AcTrkV1NodeState* state) {
    if (handle == nullptr || createParams == nullptr || state == nullptr)
        return kAcV1Return_InvalidArgument;
    *handle = new (std::nothrow) AcTrkV1Handle;
    if (*handle == nullptr) return kAcV1Return_Rejected;
    // Only the first byte of the parameters is read. If it is not 0, the period becomes 1, which
    // makes every frame a detector frame.
    if (*static_cast<const std::uint8_t*>(createParams) != 0)
        (*handle)->detectionPeriod = (*handle)->association.maxMissCount = 1;
    *state = {};
    state->version = state_version;
    state->magic = awaits_pre_process;
    state->nextObjectId = 1;
    return kAcV1Return_NoError;
}

int AcTrkV1Destroy(AcTrkV1Handle* handle) {
    if (handle == nullptr) return kAcV1Return_InvalidArgument;
    delete handle;
    return kAcV1Return_NoError;
}

// Forgets the tracks and makes the next frame one for the detector. nextObjectId is not reset, so
// numbering goes on from where it was.
int AcTrkV1Start(AcTrkV1Handle* handle, AcTrkV1NodeState* state) {
    if (handle == nullptr || state == nullptr) return kAcV1Return_InvalidArgument;
    if (const int error = check_state(*state)) return error;
    state->numTrkObjects = state->frameCounter = 0;
    std::ranges::fill(state->instanceCropValid, 0);
    state->trackingSkipped = 0;
    // A frame whose networks never answered is forgotten.
    state->magic = awaits_pre_process;
    return kAcV1Return_NoError;
}

int AcTrkV1Stop(AcTrkV1Handle* handle, AcTrkV1NodeState*) {
    // Starting takes hold of nothing that would have to be released, so only the handle is
    // checked.
    return handle != nullptr ? kAcV1Return_NoError : kAcV1Return_InvalidArgument;
}

int AcTrkV1GetParams(AcTrkV1Handle* handle, AcTrkV1NodeState* state, AcTrkV1Params* params) {
    if (handle == nullptr || state == nullptr || params == nullptr)
        return kAcV1Return_InvalidArgument;
    // The sizes come from the shapes alone, so a null address will do. They follow the same sum as
    // lay_out, which makes a batch of this many bytes just large enough for it.
    const auto batch = [](View view) { return max_tracks * SizeOf(view(nullptr)); };
    *params = {
        .maxResultCount = max_results,
        .maxTrackCount = max_tracks,
        .instanceCropWidth = instance_size,
        .instanceCropHeight = instance_size,
        .instanceCropChannels = channels,
        .instanceCropBatchBytes = batch(instance_view),
        .exemplarCropWidth = exemplar_size,
        .exemplarCropHeight = exemplar_size,
        .exemplarCropChannels = channels,
        .exemplarCropBatchBytes = batch(exemplar_view),
        .scoreMapWidth = tracking::map_size,
        .scoreMapHeight = tracking::map_size,
        .scaleNum = 1,
        .netOutputBatchBytes = batch(scores_view),
        .netOutputFormat = kBmBufferPixelFormatType_Half,
        .templateWidth = template_width,
        .templateHeight = template_height,
        .templateChannels = template_channels,
        .templateBatchBytes = batch(template_view),
        .templateFormat = kBmBufferPixelFormatType_Half,
        .freshDetectionIou = fresh_detection_iou,
        .oldOverlapThreshold = old_overlap_threshold,
        .xcorrNetInputNames = {"Placeholder_1/q", "cc_kernel_input"},
        .netBatchProcedureNames = {},
    };
    for (auto& names : params->netBatchProcedureNames)
        NameProcedures(names, max_tracks);
    return kAcV1Return_NoError;
}

int AcTrkV1GetDetScheduleInfo(AcTrkV1Handle* handle, AcTrkV1NodeState* state,
                              AcTrkV1DetScheduleInfo* info) {
    if (handle == nullptr || state == nullptr || info == nullptr)
        return kAcV1Return_InvalidArgument;
    if (const int error = check_state(*state)) return error;
    // PreProcess leaves the counter alone, so the answer is the same before and after it. The
    // exception is control->restart, which sets the counter to 0 only inside AcTrkV1PreProcess.
    info->isDetRunningThisFrame = state->frameCounter == 0;
    return kAcV1Return_NoError;
}

// Lists the memory that carries the tracks on: the state, the exemplar crops and the templates.
// The instance crops and the network outputs are not part of it.
int AcTrkV1GetExtState(AcTrkV1Handle* handle, AcTrkV1NodeState* state,
                       const AcTrkV1NetBufferPointers* pointers, AcTrkV1ExtState* extState) {
    if (handle == nullptr || state == nullptr || pointers == nullptr || extState == nullptr)
        return kAcV1Return_InvalidArgument;
    *extState = {};
    // Blocks are joined only when the new one begins where an earlier one ends. After 200 bytes at
    // 1000, adding 50 bytes at 1200 leaves a single block of 250; in the other order there would
    // be two.
    const auto add = [&](std::uint64_t address, std::uint32_t bytes) {
        AcV1Batch* const end = extState->memBlocks + extState->numMemBlocks;
        // What directly follows another block is a part of it.
        for (AcV1Batch* block = extState->memBlocks; block != end; ++block)
            if (block->address + block->bytes == address) {
                block->bytes += bytes;
                return;
            }
        *end = {address, bytes};
        ++extState->numMemBlocks;
    };
    add(reinterpret_cast<std::uintptr_t>(state), sizeof(*state));
    for (const AcV1Batch& batch : {pointers->exemplarCrops, pointers->templates}) {
        if (batch.address == 0 || batch.bytes == 0) return kAcV1Return_InvalidArgument;
        add(batch.address, batch.bytes);
    }
    return kAcV1Return_NoError;
}

int AcTrkV1PreProcess(AcTrkV1Handle* handle, const AcTrkV1Control* control,
                      const AcV1Result* detected, AcTrkV1NodeState* state,
                      const AcTrkV1NetBufferPointers* pointers, AcTrkV1NetInputCropControls* crops,
                      AcTrkV1NetBuffers* buffers) {
    // The null checks stand first because the layouts read through the pointers. All this is done
    // before a restart, so a bad batch doesn't cost the caller the tracks in the state.
    if (handle == nullptr || control == nullptr || detected == nullptr || state == nullptr ||
        pointers == nullptr || crops == nullptr || buffers == nullptr ||
        !lay_out(pointers->instanceCrops, instance_view, buffers->instanceCrops) ||
        !lay_out(pointers->exemplarCrops, exemplar_view, buffers->exemplarCrops) ||
        !lay_out(pointers->templates, template_view, buffers->templates) ||
        !lay_out(pointers->netOutputs, scores_view, buffers->netOutputs))
        return kAcV1Return_InvalidArgument;
    // The restart comes first so that PreProcess finds no tracks, which initWithDetResults
    // demands, and so that a frame left without its post-process doesn't block this one.
    if (control->restart)
        if (const int error = AcTrkV1Start(handle, state)) return error;
    return handle->PreProcess(*control, *detected, *state, *crops);
}

int AcTrkV1PostProcess(AcTrkV1Handle* handle, const AcTrkV1Control* control,
                       const AcTrkV1NetBufferPointers* pointers, AcTrkV1NodeState* state,
                       AcV1Result* result) {
    if (handle == nullptr || control == nullptr || pointers == nullptr || state == nullptr ||
        result == nullptr)
        return kAcV1Return_InvalidArgument;
    BmBuffer netOutputs[max_tracks];
    // After a skipped frame the views stay unfilled and the batch isn't looked at, as PostProcess
    // passes over every track then.
    if (!state->trackingSkipped && !lay_out(pointers->netOutputs, scores_view, netOutputs))
        return kAcV1Return_InvalidArgument;
    if (const int error = handle->PostProcess(*state, netOutputs, *result)) return error;
    // The state has already moved on to the next frame here, so when the list of models is full
    // the call fails but can't be repeated for this frame.
    return AppendModel(result->modelInfo, "trk", version) ? kAcV1Return_NoError
                                                          : kAcV1Return_InvalidArgument;
}
