// The node that describes faces: where their eyes are, whether these are open, and a smile.

#include "camera/filters/AICam/nodes/nodes.h"
#include "camera/filters/AICam/nodes/views.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <new>

struct AcAttrV1Handle {
    AcAttrV1NetBuffers buffers; ///< of a call; too large for a task's stack
};

namespace {

constexpr char version[] = "1.7.3";
constexpr std::uint32_t state_version = 1;
constexpr std::uint32_t most = CISP_AC_V1_MAX_RESULT_OBJECTS;
constexpr std::uint32_t input_size = 128, input_channels = 4;
constexpr float crop_scale = 1.1f, eye_size = 0.2f; ///< of the face, of the crop

// Percent.
constexpr std::uint32_t smile_threshold = 70, blink_threshold = 60, occluded_threshold = 10;

enum Slot { smile, blink_left, blink_right, pitch, yaw, roll, eyes };
struct Output {
    const char* name;
    std::uint32_t channels, format;
    float step;
};
constexpr Output outputs[] = {
    {"conv2d_sm/convolution/q", 2, kBmBufferPixelFormatType_Int8, 0.063269f},
    {"conv2d_lb/convolution/q", 3, kBmBufferPixelFormatType_Int8, 0.047911f},
    {"conv2d_rb/convolution/q", 3, kBmBufferPixelFormatType_Int8, 0.061097f},
    {"conv2d_pitch/convolution/q", 4, kBmBufferPixelFormatType_Int8, 0.141597f},
    {"conv2d_yaw/convolution/q", 10, kBmBufferPixelFormatType_Int8, 0.253249f},
    {"conv2d_roll/convolution/q", 10, kBmBufferPixelFormatType_Int8, 0.135982f},
    {"conv2d_eye/convolution/q", 4, kBmBufferPixelFormatType_UInt8, 0.003369f},
};
static_assert(std::size(outputs) == kAICamV1AttrNumSym);
constexpr std::uint32_t most_channels = 10;

/// Beyond these angles neither eyes nor a smile can be judged.
struct Angle {
    Slot slot;
    float range, limit; ///< degrees to both sides
};
constexpr Angle angles[] = {{pitch, 45, 20}, {yaw, 90, 28}};

BmBuffer input_view(std::byte* data) {
    return LaidOut(data, input_channels * input_size, input_size, kBmBufferPixelFormatType_UInt8);
}
BmBuffer output_view(std::byte* data, std::uint32_t slot) {
    return LaidOut(data, 1, outputs[slot].channels, outputs[slot].format);
}
std::uint32_t output_bytes() {
    std::uint32_t sum = 0;
    for (std::uint32_t slot = 0; slot < kAICamV1AttrNumSym; ++slot)
        sum += SizeOf(output_view(nullptr, slot));
    return most * sum;
}

int lay_out(std::uint32_t count, const AcAttrV1NetBufferPointers& pointers,
            AcAttrV1NetBuffers& buffers) {
    if (count > most) {
        PELLUM_ERROR(10, "Too many objects (%d)!", static_cast<int>(count));
        return kAcV1Return_InvalidArgument;
    }
    const auto data_of = [](const AcV1Batch& batch) {
        return reinterpret_cast<std::byte*>(static_cast<std::uintptr_t>(batch.address));
    };
    std::byte *const input = data_of(pointers.inputCrops), *const output =
                                                               data_of(pointers.netOutputs);
    const std::uint32_t inputSize = SizeOf(input_view(nullptr));
    if (input == nullptr || output == nullptr || pointers.inputCrops.bytes < most * inputSize ||
        pointers.netOutputs.bytes < output_bytes())
        return kAcV1Return_InvalidArgument;

    const std::uint64_t block =
        std::uint64_t{pointers.netOutputOffsets[eyes]} + SizeOf(output_view(nullptr, eyes));
    for (std::uint32_t face = 0; face < count; ++face) {
        buffers.inputCrops[face] = input_view(input + face * inputSize);
        for (std::uint32_t slot = 0; slot < kAICamV1AttrNumSym; ++slot) {
            const std::uint32_t size = SizeOf(output_view(nullptr, slot));
            const std::uint64_t offset =
                pointers.netOutputOffsets[slot] + face * (pointers.layout == 1 ? block : size);
            if (offset + size > pointers.netOutputs.bytes) {
                PELLUM_ERROR(10,
                             "Incorrect output offsets, or output batches buffer (%d) too small!",
                             static_cast<int>(pointers.netOutputs.bytes));
                return kAcV1Return_InvalidArgument;
            }
            buffers.netOutputs[face][slot] = output_view(output + offset, slot);
        }
    }
    return kAcV1Return_NoError;
}

int check_state(const AcAttrV1NodeState& state) {
    if (state.version == state_version) return kAcV1Return_NoError;
    PELLUM_ERROR(10, "Incorrect attr node state version (%u vs %u)", state.version, state_version);
    return kAcV1Return_InvalidState;
}

/// What a face's crop shows.
AcV1Rect enlarged(const AcV1Object& face) {
    const float width = crop_scale * face.width, height = crop_scale * face.height;
    return {face.x + (face.width - width) / 2, face.y + (face.height - height) / 2, width, height};
}

/// The output's values.
struct Values {
    float at[most_channels];

    Values(const BmBuffer* views, std::uint32_t slot) {
        const std::uint32_t count = outputs[slot].channels;
        const BmBuffer floats{reinterpret_cast<std::byte*>(at), count, 1, sizeof(float),
                              kBmBufferPixelFormatType_Float};
        if (outputs[slot].format == kBmBufferPixelFormatType_Int8)
            bmBufferConvertInt8ToFloat(views[slot], floats, outputs[slot].step, 0);
        else
            bmBufferConvertUInt8ToFloat(views[slot], floats, outputs[slot].step, 0);
    }
};

/// Logits as probabilities.
struct Probabilities : Values {
    Probabilities(const BmBuffer* views, std::uint32_t slot) : Values(views, slot) {
        const std::span<float> all(at, outputs[slot].channels);
        const float largest = *std::ranges::max_element(all);
        float sum = 0;
        for (float& it : all)
            sum += it = std::exp(it - largest);
        for (float& it : all)
            it /= sum;
    }
};

/// 1 to 100 from the threshold on.
std::uint32_t reduce(float probability, std::uint32_t percent) {
    constexpr std::uint32_t below = 0xFFFFFFFF;
    const float threshold = static_cast<float>(percent) / 100;
    if (probability < threshold) return below;
    const float share = 100 * (probability - threshold) / (1 - threshold);
    return static_cast<std::uint32_t>(std::clamp(share + 0.5f, 1.0f, 100.0f));
}

/// False for an eye that can't be seen.
bool reduce_blink(const BmBuffer* views, Slot slot, std::uint32_t& blink) {
    const Probabilities it(views, slot); // open, closed, occluded
    if (it.at[2] > occluded_threshold / 100.0f) return false;
    blink = reduce(it.at[1], blink_threshold);
    return true;
}

bool faces_camera(const BmBuffer* views) {
    return std::ranges::all_of(angles, [&](const Angle& angle) {
        const Probabilities bins(views, angle.slot);
        const std::uint32_t count = outputs[angle.slot].channels;
        const float step = 2 * angle.range / static_cast<float>(count);
        float sum = 0;
        for (std::uint32_t bin = 0; bin < count; ++bin)
            sum += bins.at[bin] * (step * (static_cast<float>(bin) + 0.5f) - angle.range);
        return std::abs(std::round(sum)) < angle.limit;
    });
}

/// Its centre as shares of the crop.
AcV1Rect eye_rect(const AcV1Rect& crop, float x, float y) {
    const auto clip = [](float first, float size, float share) {
        const float middle = first + size * std::clamp(share, 0.0f, 1.0f),
                    half = size * eye_size / 2;
        return std::array{std::max(middle - half, first), std::min(middle + half, first + size)};
    };
    const auto [left, right] = clip(crop.x, crop.width, x);
    const auto [top, bottom] = clip(crop.y, crop.height, y);
    return {left, top, right - left, bottom - top};
}

void describe(const BmBuffer* views, AcV1Object& face) {
    face.hasEyeData = face.hasBlinkData = face.hasSmileData = 1;
    face.smile = face.blinkLeft = face.blinkRight = 0;
    face.eyeRectLeft = face.eyeRectRight = {};
    if (!faces_camera(views)) return;
    face.smile = reduce(Probabilities(views, smile).at[1], smile_threshold);
    std::uint32_t left, right;
    if (!reduce_blink(views, blink_left, left) || !reduce_blink(views, blink_right, right)) return;
    face.blinkLeft = left;
    face.blinkRight = right;
    const Values centres(views, eyes);
    const AcV1Rect crop = enlarged(face);
    face.eyeRectRight = eye_rect(crop, centres.at[0], centres.at[1]);
    face.eyeRectLeft = eye_rect(crop, centres.at[2], centres.at[3]);
}

} // namespace

int AcAttrV1Create(AcAttrV1Handle** handle, const void* configuration, AcAttrV1NodeState* state) {
    if (handle == nullptr || configuration == nullptr || state == nullptr)
        return kAcV1Return_InvalidArgument;
    *handle = new (std::nothrow) AcAttrV1Handle;
    if (*handle == nullptr) return kAcV1Return_Rejected;
    state->version = state_version;
    return kAcV1Return_NoError;
}

int AcAttrV1Destroy(AcAttrV1Handle* handle) {
    if (handle == nullptr) return kAcV1Return_InvalidArgument;
    delete handle;
    return kAcV1Return_NoError;
}

int AcAttrV1GetParams(AcAttrV1Handle* handle, AcAttrV1NodeState* state, AcAttrV1Params* params) {
    if (handle == nullptr || state == nullptr || params == nullptr)
        return kAcV1Return_InvalidArgument;
    *params = {};
    params->smileThreshold = smile_threshold;
    params->blinkThreshold = blink_threshold;
    params->inputWidth = params->inputHeight = input_size;
    params->inputChannels = input_channels;
    params->inputCropBatchBytes = most * SizeOf(input_view(nullptr));
    params->netOutputBatchBytes = output_bytes();
    for (std::uint32_t slot = 0; slot < kAICamV1AttrNumSym; ++slot) {
        params->outputWidths[slot] = params->outputHeights[slot] = 1;
        params->outputChannels[slot] = outputs[slot].channels;
        params->outputFormats[slot] = outputs[slot].format;
        params->outputScales[slot] = outputs[slot].step;
        std::strcpy(params->netOutputNames[slot], outputs[slot].name);
    }
    NameProcedures(params->netBatchProcedureNames, most);
    return kAcV1Return_NoError;
}

int AcAttrV1PreProcess(AcAttrV1Handle* handle, const AcAttrV1Control* control,
                       const AcV1Result* detected, AcAttrV1NodeState* state,
                       const AcAttrV1NetBufferPointers* pointers,
                       AcAttrV1NetInputCropControls* crops, AcAttrV1NetBuffers* buffers) {
    if (handle == nullptr || control == nullptr || detected == nullptr || state == nullptr ||
        pointers == nullptr || crops == nullptr || buffers == nullptr)
        return kAcV1Return_InvalidArgument;
    if (const int error = lay_out(detected->numObjects, *pointers, *buffers)) return error;
    if (const int error = check_state(*state)) return error;
    *crops = {};
    crops->numCrops = detected->numObjects;
    for (std::uint32_t face = 0; face < crops->numCrops; ++face) {
        crops->rects[face] = enlarged(detected->objects[face]);
        state->canCrop[face] = acCropResizeGenerateConfig(control->width, control->height,
                                                          control->pyramid, input_size, input_size,
                                                          crops->rects[face], &crops->crops[face]);
    }
    return kAcV1Return_NoError;
}

int AcAttrV1PostProcess(AcAttrV1Handle* handle, const AcAttrV1Control* control,
                        const AcAttrV1NetBufferPointers* pointers, AcAttrV1NodeState* state,
                        AcV1Result* result) {
    if (handle == nullptr || control == nullptr || pointers == nullptr || state == nullptr ||
        result == nullptr)
        return kAcV1Return_InvalidArgument;
    AcAttrV1NetBuffers& buffers = handle->buffers;
    if (const int error = lay_out(result->numObjects, *pointers, buffers)) {
        PELLUM_ERROR(10, "AcAttrV1Node::setUpNetBuffers failed!");
        return error;
    }
    if (const int error = check_state(*state)) {
        PELLUM_ERROR(10, "AcAttrV1Node::postProcess() failed!");
        return error;
    }
    for (std::uint32_t i = 0; i < result->numObjects; ++i) {
        AcV1Object& face = result->objects[i];
        if (state->canCrop[i])
            describe(buffers.netOutputs[i], face);
        else
            face.hasEyeData = face.hasBlinkData = face.hasSmileData = 0;
    }
    return AppendModel(result->modelInfo, "attr", version) ? kAcV1Return_NoError
                                                           : kAcV1Return_InvalidArgument;
}
