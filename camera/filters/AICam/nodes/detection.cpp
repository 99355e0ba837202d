// The node that finds faces.

#include "camera/filters/AICam/nodes/detection_decoder.h"
#include "camera/filters/AICam/nodes/detection_network.h"
#include "camera/filters/AICam/nodes/views.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

struct AcDetV1Handle {
    AcDetV1Rect candidates[detection::candidate_count];
};

namespace {

constexpr std::uint32_t state_version = 1, initialised = 0xDE71, first_frame = 0xDE7;

int check_state(const AcDetV1NodeState& state) {
    if (state.version != state_version) {
        PELLUM_ERROR(10, "Incorrect det node state version (%u vs %u)", state.version,
                     state_version);
        return kAcV1Return_InvalidState;
    }
    return state.magic == initialised ? kAcV1Return_NoError : kAcV1Return_InvalidArgument;
}

/// The faces among the candidates, best supported first.
std::uint32_t select(AcDetV1Rect* rects, std::uint32_t count) {
    using namespace detection;
    SortByRank(rects, count);
    if (count > overload_candidates && rects[overload_candidates].score >= overload_score) return 0;
    count = acDetV1RectWeightedMerge(rects, count, merge_threshold, merge_distance_weight);
    // Suppression sorts, too, and moves equals. Their order counts, so both stay.
    SortByScore(rects, count);
    count = acNonMaxSuppression(rects, count, nms_threshold);
    count =
        acDetV1RectSmallRectSuppression(rects, count, small_rect_overlap, small_rect_area_ratio);
    SortByMergeCount(rects, count);
    count = acDetV1RectLowMergeCountSuppression(rects, count, low_merge_iou, low_merge_gap,
                                                low_merge_min);
    AcDetV1Rect* const end = std::remove_if(
        rects, rects + count, [](const auto& it) { return !(it.score > detection_threshold); });
    return std::min(static_cast<std::uint32_t>(end - rects), max_results);
}

/// `scale`: pixels of the original image in one of the network's input.
AcV1Object object_of(const AcDetV1Rect& rect, float scale) {
    using namespace detection;
    const float certainty = (rect.score - detection_threshold) / (1 - detection_threshold);
    const float x = scale * (rect.x1 * input_width), y = scale * (rect.y1 * input_height);
    AcV1Object object = {};
    object.type = rect.category - 1;
    object.x = x;
    object.y = y;
    object.width = scale * (rect.x2 * input_width) - x;
    object.height = scale * (rect.y2 * input_height) - y;
    object.confidence =
        static_cast<std::uint32_t>(std::clamp(1000 * certainty + 0.5f, 1.0f, 1000.0f));
    object.yaw = static_cast<std::uint32_t>(std::lround(rect.yaw));
    object.roll = static_cast<std::uint32_t>(std::lround(rect.roll));
    object.hasPoseData = 1;
    return object;
}

} // namespace

int AcDetV1Create(AcDetV1Handle** handle, const void* configuration, AcDetV1NodeState* state) {
    if (handle == nullptr || configuration == nullptr || state == nullptr)
        return kAcV1Return_InvalidArgument;
    *handle = new (std::nothrow) AcDetV1Handle;
    if (*handle == nullptr) return kAcV1Return_Rejected;
    *state = {state_version, initialised, first_frame};
    return kAcV1Return_NoError;
}

int AcDetV1Destroy(AcDetV1Handle* handle) {
    if (handle == nullptr) return kAcV1Return_InvalidArgument;
    delete handle;
    return kAcV1Return_NoError;
}

int AcDetV1Start(AcDetV1Handle* handle, AcDetV1NodeState*) {
    return handle != nullptr ? kAcV1Return_NoError : kAcV1Return_InvalidArgument;
}
int AcDetV1Stop(AcDetV1Handle* handle, AcDetV1NodeState* state) {
    return AcDetV1Start(handle, state);
}

int AcDetV1GetParams(AcDetV1Handle* handle, AcDetV1NodeState* state, AcDetV1Params* params) {
    if (handle == nullptr || state == nullptr || params == nullptr)
        return kAcV1Return_InvalidArgument;
    if (const int error = check_state(*state)) return error;
    *params = {};
    params->inputWidth = detection::input_width;
    params->inputHeight = detection::input_height;
    for (std::uint32_t slot = 0; slot < kAICamV1NumSym; ++slot) {
        const detection::Output& output = detection::outputs[slot];
        const detection::Scale& scale = detection::scales[output.scale];
        params->widths[slot] = scale.width;
        params->heights[slot] = scale.height;
        params->channels[slot] = output.channels_a_box * scale.boxes;
        params->formats[slot] = kBmBufferPixelFormatType_Int8;
        params->scales[slot] = output.step;
        std::strncpy(params->names[slot], output.name, sizeof(params->names[slot]) - 1);
    }
    return kAcV1Return_NoError;
}

int AcDetV1PostProcess(AcDetV1Handle* handle, const AcDetV1Control* control, const void* netOutput,
                       std::uint32_t netOutputBytes, const std::uint32_t* netOutputOffsets,
                       std::uint32_t numNetOutputs, AcDetV1NodeState* state, AcV1Result* result) {
    if (netOutput == nullptr || netOutputOffsets == nullptr || numNetOutputs != kAICamV1NumSym)
        return kAcV1Return_InvalidArgument;
    BmBuffer views[kAICamV1NumSym];
    for (std::uint32_t slot = 0; slot < kAICamV1NumSym; ++slot) {
        const detection::Output& output = detection::outputs[slot];
        const detection::Scale& scale = detection::scales[output.scale];
        auto* const base = static_cast<std::byte*>(const_cast<void*>(netOutput));
        views[slot] = LaidOut(base + netOutputOffsets[slot], scale.width,
                              output.channels_a_box * scale.boxes * scale.height,
                              kBmBufferPixelFormatType_Int8);
        const std::uint64_t needed = std::uint64_t{netOutputOffsets[slot]} + SizeOf(views[slot]);
        if (needed > netOutputBytes) {
            PELLUM_ERROR(10, "Incorrect netOutput length (%d, needs at least %d)!",
                         static_cast<int>(netOutputBytes), static_cast<int>(needed));
            return kAcV1Return_InvalidArgument;
        }
    }
    return AcDetV1PostProcessMultiNetOutputs(handle, control, views, state, result);
}

int AcDetV1PostProcessMultiNetOutputs(AcDetV1Handle* handle, const AcDetV1Control* control,
                                      const BmBuffer* netOutputs, AcDetV1NodeState* state,
                                      AcV1Result* result) {
    if (handle == nullptr || control == nullptr || netOutputs == nullptr || state == nullptr ||
        result == nullptr)
        return kAcV1Return_InvalidArgument;
    if (control->width == 0 || control->height == 0) {
        PELLUM_ERROR(10, "Invalid original image size (%d x %d)!", static_cast<int>(control->width),
                     static_cast<int>(control->height));
        return kAcV1Return_InvalidArgument;
    }
    result->modelInfo = {};
    if (const int error = check_state(*state)) return error;
    result->detFrameCounter = state->frameCounter++;

    AcDetV1Rect* const rects = handle->candidates;
    result->numObjects = select(rects, acDetV1BboxCoderDecodeAll(netOutputs, rects));
    const float scale = 1 / std::min(detection::input_width / static_cast<float>(control->width),
                                     detection::input_height / static_cast<float>(control->height));
    for (std::uint32_t i = 0; i < result->numObjects; ++i) {
        result->objects[i] = object_of(rects[i], scale);
        result->objects[i].id = i + 1;
    }
    AppendModel(result->modelInfo, "det", detection::version);
    return kAcV1Return_NoError;
}
