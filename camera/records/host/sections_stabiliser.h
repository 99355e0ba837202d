#pragma once
// What the video stabiliser works in. The host gets these records as they are, in a debug section,
// so every byte has its place; it gets the warp of each frame in a section of its own. Rows are
// read as in rows.inc. Times are seconds by the camera's clock.

#include "camera/records/host/metadata.h"
#include "camera/records/lens/place.h"
#include "camera/records/motion.h"
#include "camera/records/owner.h"

#include <cstring>

inline constexpr std::size_t GVS_MAX_POSES = 6; ///< whose last place is the frame's centre
inline constexpr std::size_t GVS_MAX_SLICES = 48;
inline constexpr std::size_t GVS_MAX_SAMPLES = 128; ///< in a frame
inline constexpr std::size_t GVS_HISTORY = 256;

struct _sPosition {
    float x, y;
};

struct _sGvsRect {
    std::int32_t x, y, width, height;
};

/// From a point of the output to one of the input: three rows, the last one the divisor.
struct sHomography {
    float h[9];
};

/// By how many pixels the picture has moved with each of the last turns. Its owner zeroes it, and
/// advances the index after each call.
struct _sPanningRingBuffer {
    static constexpr std::int32_t length = 10;

    struct {
        float shiftX, shiftY;
    } entries[length];
    std::int32_t index, count;
};

#pragma pack(push, 4)
struct sGyroSample {
    double w, x, y, z;
    double time;
    std::uint8_t valid;
    std::uint8_t reserved[3];

    static sGyroSample of(const _sQuaternion& q, double time) {
        return {q.w, q.x, q.y, q.z, time, 1, {}};
    }
    _sQuaternion attitude() const { return {w, x, y, z}; }
};
#pragma pack(pop)
static_assert(sizeof(sGyroSample) == 44);

/// Where the optical stabiliser's lens was.
struct sHallSample {
    _sPosition position;
    double time;
};
static_assert(sizeof(sHallSample) == 16);

// clang-format off
#include "camera/records/rows.inc"

struct _sGVSOptionIn {
    BLOCK(_sGVSOptionIn, 0);
    FIXED(    0, algorithm_control, u8,           directMargins);
    FIXED(    1, algorithm_control, u8,           reserved1);                  ///< 1
    FIXED(    2, algorithm_control, u8,           binning);
    FIXED(    3, algorithm_control, u8[2],        reserved3);                  ///< 0, 1
    FIXED(    5, algorithm_control, u8,           limitToValidRect);
    FIXED(    6, algorithm_control, u8[2],        reserved6);                  ///< 1, 0
    FIXED(    8, algorithm_control, s32,          reserved8);                  ///< 80
    FIXED(   12, algorithm_control, s32,          captureTimeOffsetMs);
    FIXED(   16, algorithm_control, u32,          noCaptureHistory);
    FIXED(   20, algorithm_control, float,        lensPositionScalingFactor);
    FIXED(   24, algorithm_control, s32,          posesPerFrame);
    FIXED(   28, algorithm_control, s32,          derivedTransformStep);       ///< rows
    FIXED(   32, algorithm_control, u8,           stabilisationDisabled);
    FREE(    33, 36);
    FIXED(   36, algorithm_control, s32,          reserved36);                 ///< -1
    FIXED(   40, algorithm_control, u32,          inWidth);
    FIXED(   44, algorithm_control, u32,          inHeight);
    FIXED(   48, algorithm_control, float,        marginRatio);
    FIXED(   52, algorithm_control, s32,          marginMode);
    FIXED(   56, algorithm_control, u32,          outWidth);
    FIXED(   60, algorithm_control, u32,          outHeight);
    FIXED(   64, algorithm_control, u8,           galdrinControl);
    FREE(    65, 68);
};

/// What is known of a frame.
struct _sGVSMetaIn {
    BLOCK(_sGVSMetaIn, 0);
    FIXED(    0, algorithm_control, u32,          inWidth);                    ///< stretched to the output's shape
    FIXED(    4, algorithm_control, u32,          inHeight);
    FIXED(    8, algorithm_control, float,        digitalZoomFactor);          ///< that the warp adds
    FIXED(   12, algorithm_control, u32,          focusPosition);
    FIXED(   16, algorithm_control, sLensCharacterizationData, lens);
    FIXED(   72, algorithm_control, double,       exposureTime);
    FIXED(   80, algorithm_control, u32,          readoutTime);                ///< µs
    FIXED(   84, algorithm_control, u16,          cropHeightScaler);           ///< these four in rows of the sensor
    FIXED(   86, algorithm_control, u16,          rawHeight);
    FIXED(   88, algorithm_control, u16,          cropHeight);
    FIXED(   90, algorithm_control, u16,          yCropOffset);
    FIXED(   92, algorithm_control, float,        acclerationZ);
    FIXED(   96, algorithm_control, double,       frameTime);
    FIXED(  104, algorithm_control, s32,          extraOffset);                ///< ns, from the middle's rows to the crop's
    FIXED(  108, algorithm_control, u32,          gyroSampleCount);
    FIXED(  112, algorithm_control, sGyroSample[GVS_MAX_SAMPLES], gyroSample);
    FREE(  5744, 5908);
    FIXED( 5908, algorithm_control, u32,          hallSampleCount);
    FIXED( 5912, algorithm_control, sHallSample[GVS_MAX_SAMPLES], hallSample);
    FIXED( 7960, algorithm_control, u32,          marginX);
    FIXED( 7964, algorithm_control, u32,          marginY);
};

/// The same as the stabiliser takes it.
struct _sGVSPicInData {
    BLOCK(_sGVSPicInData, 0);
    FIXED(    0, algorithm_control, s32,          focusPosition);
    FIXED(    4, algorithm_control, s32,          focusPositionRaw);
    FIXED(    8, algorithm_control, float,        focalLength);                ///< pixels of the input
    FIXED(   12, algorithm_control, float,        digitalZoomFactor);
    FIXED(   16, algorithm_control, double,       frameTime);                  ///< of the first row that is used
    FIXED(   24, algorithm_control, double,       exposureTime);
    FIXED(   32, algorithm_control, double,       readoutTime);
    FIXED(   40, algorithm_control, double,       captureCenterTime);
    FIXED(   48, algorithm_control, double,       captureStartTime);
    FIXED(   56, algorithm_control, float,        cropRatio);
    FIXED(   60, algorithm_control, sGyroSample[GVS_MAX_SAMPLES], gyroSample);
    FREE(  5692, 5700);
    FIXED( 5700, algorithm_control, float,        acclerationZ);
    FIXED( 5704, algorithm_control, s32,          gyroSampleCount);
    FREE(  5708, 5872);
    FIXED( 5872, algorithm_control, _sQuaternion[GVS_MAX_POSES + 1], captureAttitude); ///< then the corrections
    FIXED( 6096, algorithm_control, u32,          inWidth);
    FIXED( 6100, algorithm_control, u32,          inHeight);
    FIXED( 6104, algorithm_control, u32,          marginX);
    FIXED( 6108, algorithm_control, u32,          marginY);
    FIXED( 6112, algorithm_control, sHallSample[GVS_MAX_SAMPLES], hallSample);
    FIXED( 8160, algorithm_control, u32,          hallSampleCount);
    FIXED( 8164, algorithm_control, _sPosition[GVS_MAX_POSES + 1], poseLensShift);
    FIXED( 8220, algorithm_control, u32,          channel);
};

/// What the stabiliser keeps from frame to frame.
struct _sGVSStorageCore {
    BLOCK(_sGVSStorageCore, 0);
    FREE(     0, 4);
    FIXED(    4, algorithm_control, u8,           firstFrame);
    FREE(     5, 8);
    FIXED(    8, algorithm_control, s32,          overscanWidth);              ///< of the input, on either side
    FIXED(   12, algorithm_control, s32,          overscanHeight);
    FIXED(   16, algorithm_control, float,        marginRatio);
    FIXED(   20, algorithm_control, u8,           parametersReady);
    FREE(    21, 96);
    FIXED(   96, algorithm_control, double,       maxDeviationCos);
    FREE(   104, 120);
    FIXED(  120, algorithm_control, s32,          marginMode);
    FREE(   124, 128);
    FIXED(  128, algorithm_control, u8,           forceBypass);
    FREE(   129, 136);
    FIXED(  136, algorithm_control, s32,          frameCounter);
    FREE(   140, 144);
    // What the warp is built from.
    FIXED(  144, algorithm_control, s32,          inWidth);
    FIXED(  148, algorithm_control, s32,          inHeight);
    FIXED(  152, algorithm_control, s32[2],       overscan);                   ///< the same again
    FIXED(  160, algorithm_control, s32,          mode);                       ///< 5
    FREE(   164, 168);
    FIXED(  168, algorithm_control, s32,          posesPerFrame);
    FIXED(  172, algorithm_control, s32,          derivedTransformStep);
    FIXED(  176, algorithm_control, float,        minBlend);                   ///< what the valid input leaves of the warp
    FIXED(  180, algorithm_control, u8,           limitToValidRect);
    FIXED(  181, algorithm_control, u8,           bypass);                     ///< only the zoom
    FREE(   182, 184);
    FIXED(  184, algorithm_control, _sGvsRect,    validRect);
    FREE(   200, 204);
    FIXED(  204, algorithm_control, sLensCharacterizationData, camera);
    // How the device has moved. A slot without a sample has time 0.
    FIXED(  260, algorithm_control, u32,          motionWriteIndex);
    FIXED(  264, algorithm_control, double[GVS_HISTORY], motionTime);
    FIXED( 2312, algorithm_control, _sQuaternion[GVS_HISTORY], motionAttitude);
    FIXED(10504, algorithm_control, u8,           stabilisationDisabled);
    FIXED(10505, algorithm_control, u8,           found);                      ///< a sample near the last time looked for
    FIXED(10506, algorithm_control, u8,           previousFound);
    FREE( 10507, 10508);
    // And the lens.
    FIXED(10508, algorithm_control, u32,          hallWriteIndex);
    FIXED(10512, algorithm_control, double[GVS_HISTORY], hallTime);
    FIXED(12560, algorithm_control, _sPosition[GVS_HISTORY], hallPosition);
    FREE( 14608, 14620);
    FIXED(14620, algorithm_control, u8,           resetBaseline);
    FIXED(14621, algorithm_control, u8,           absolutePosition);
    FREE( 14622, 14624);
    FIXED(14624, algorithm_control, float,        baselineX);
    FIXED(14628, algorithm_control, float,        baselineY);
    FIXED(14632, algorithm_control, u8,           galdrinControl);             ///< the lens's shifts count
    FREE( 14633, 14636);
    FIXED(14636, algorithm_control, float,        meanShiftX);                 ///< in the first frame
    FIXED(14640, algorithm_control, float,        meanShiftY);
    FIXED(14644, algorithm_control, float,        lensScale);
    FIXED(14648, algorithm_control, u8,           binning);
    FREE( 14649, 14652);
    FIXED(14652, algorithm_control, s32,          effectiveWidth);
    FIXED(14656, algorithm_control, s32,          effectiveHeight);
    FIXED(14660, algorithm_control, float,        restingX);                   ///< the baseline when places last counted from the middle
    FIXED(14664, algorithm_control, float,        restingY);
    FREE( 14668, 14765);
    FIXED(14765, algorithm_control, u8,           noCaptureHistory);
    FREE( 14766, 14768);
    FIXED(14768, algorithm_control, double,       captureTimeOffset);
    FIXED(14776, algorithm_control, u8,           directMargins);
    FREE( 14777, 14784);
    FIXED(14784, algorithm_control, u32,          derivedTransformCount);
    FIXED(14788, algorithm_control, sHomography[GVS_MAX_POSES + 1], poseTransform);
    FIXED(15040, algorithm_control, _sQuaternion[GVS_MAX_POSES + 1], virtualAttitude);  ///< of the steady camera
    FIXED(15264, algorithm_control, _sQuaternion[GVS_MAX_POSES + 1], trackingAttitude); ///< follows the device fast
    FIXED(15488, algorithm_control, _sQuaternion[GVS_MAX_POSES + 1], correction);       ///< from the device to the steady camera
    FREE( 15712, 15717);
    FIXED(15717, algorithm_control, u8,           stableRotation);
    FIXED(15718, algorithm_control, u8,           smallMotion);
    FIXED(15719, algorithm_control, u8,           panning);
    FIXED(15720, algorithm_control, u8,           allStable);
    FREE( 15721, 15724);
    FIXED(15724, algorithm_control, s32,          stillCount);
    // How much of the old attitude the steady camera keeps.
    FIXED(15728, algorithm_control, float,        decayStep);
    FIXED(15732, algorithm_control, float,        alpha);
    FIXED(15736, algorithm_control, float,        alphaFloor);
    FIXED(15740, algorithm_control, float,        alphaTarget);
    FIXED(15744, algorithm_control, float,        panNormalizer);              ///< pixels
    FIXED(15748, algorithm_control, float,        alphaMax);
    FIXED(15752, algorithm_control, double,       motionThreshold);
    FIXED(15760, algorithm_control, u8[60],       stableHistory);
    FIXED(15820, algorithm_control, s32,          stableIndex);
    FIXED(15824, algorithm_control, s32,          stableCount);
    FIXED(15828, algorithm_control, _sPanningRingBuffer, pan);
    FIXED(15916, algorithm_control, float,        blend);
    FIXED(15920, algorithm_control, double,       rateScale);                  ///< frames a second over 30
    FIXED(15928, algorithm_control, double,       previousFrameTime);
    FREE( 15936, 15996);
    FIXED(15996, algorithm_control, _sPosition[GVS_MAX_SLICES], lensShift);
    FREE( 16380, 16384);
};

struct sCIspMetaDataSharedVisTransform {
    SECTION(sCIspMetaDataSharedVisTransform, CISP_META_DATA_VIS_TRANSFORM);
    FIXED(    0, algorithm_control, u32,          version);
    FIXED(    4, algorithm_control, u32,          count);                      ///< 0: the frame hasn't been steadied
    FIXED(    8, algorithm_control, sHomography[GVS_MAX_SLICES], slices);
};

struct sCIspMetaDataSharedVisDebug {
    SECTION(sCIspMetaDataSharedVisDebug, CISP_META_DATA_VIS_DEBUG);
    /// A record whose doubles needn't be aligned here.
    template <typename Record>
    struct Image {
        alignas(4) u8 bytes[sizeof(Record)];
        void operator=(const Record& record) { std::memcpy(bytes, &record, sizeof(record)); }
    };
    FIXED(     0, algorithm_control, u32,          version);
    FIXED(     4, algorithm_control, u32,          flags);                     ///< bit 0: followed; bit 1: warped
    FIXED(     8, algorithm_control, _sGVSOptionIn, option);
    FIXED(  0x4C, algorithm_control, Image<_sGVSMetaIn>, metaIn);
    FIXED(0x1F6C, algorithm_control, sHomography[256], slices);
    FIXED(0x436C, algorithm_control, u8[3840],     reserved436C);
    FREE( 0x526C, 0x5274);
    FIXED(0x5274, algorithm_control, u8[3456],     reserved5274);
    FIXED(0x5FF4, algorithm_control, u32,          warpConfig);
    FIXED(0x5FF8, algorithm_control, Image<_sGVSPicInData>, picInBefore);
    FIXED(0x8018, algorithm_control, Image<_sGVSStorageCore>, core);
    FIXED(0xC018, algorithm_control, Image<_sGVSPicInData>, picInAfter);
    FREE( 0xE038, 65540);
};

#include "camera/records/rows_end.inc"
// clang-format on

static_assert(sizeof(_sGVSOptionIn) == 68);
static_assert(sizeof(_sGVSMetaIn) == 7968);
static_assert(sizeof(_sGVSPicInData) == 8224);
static_assert(sizeof(_sGVSStorageCore) == 16384);
