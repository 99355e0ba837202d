#pragma once
// The record that travels with each frame. The capture filter starts it as a copy of the frame
// before, so a value holds until somebody changes it; the filters behind it fill their own blocks.
//
// A row is a field: its byte in the whole record, who writes it, its type and its name. Behind it
// stand its meaning and, after "also", what others call it: look there before you add a field.
// Every byte has a row, and the compiler checks each position.
//
//   FIXED   several filters count on the position; it doesn't move
//   FIELD   is known by its name only, and may make way
//   FREE    up to the second position; a new field takes its bytes from here
//
// Gains and ratios have 8 fraction bits unless a row says otherwise.

#include "camera/records/geometry.h"

#include <cstddef>
#include <cstdint>
#include <type_traits>

enum class eMetaDataOwner {
    capture,
    exposure,
    focus,
    white_balance,
    shading,
    algorithm_control,
    lens
};

/// Where a frame comes from, and how its pixels lie.
struct alignas(8) sCaptureFormat {
    std::uint8_t input;
    std::uint8_t path; ///< 1: DMA, 2: on the fly, 4: both, 5 and 6: processed anew; also sourceKind
    std::uint8_t pixelFormat; ///< eFEPixelFormat
    std::uint8_t firstPixel;  ///< eFEFirstPixelType; also Bayer order
    std::uint8_t packType : 4, compandType : 4;
    std::uint8_t bit40 : 1, : 7;
    std::uint8_t compressed : 1, : 7;
    std::uint8_t unused;
};
static_assert(sizeof(sCaptureFormat) == 8);

/// Frames of different cameras that belong together have the same tag.
struct sSyncTag {
    std::uint32_t tag : 24;
    std::uint32_t chInSync : 4; ///< also the frame's kind
    std::uint32_t : 3;
    std::uint32_t msEnabled : 1; ///< master and slave
};
static_assert(sizeof(sSyncTag) == 4);

// A class is complete only in the bodies of its functions: that is where its checks stand.
#define BLOCK(Name, first)                                                                         \
    using u8 = std::uint8_t;                                                                       \
    using u16 = std::uint16_t;                                                                     \
    using u32 = std::uint32_t;                                                                     \
    using u64 = std::uint64_t;                                                                     \
    using s16 = std::int16_t;                                                                      \
    using s32 = std::int32_t;                                                                      \
    using Self = Name;                                                                             \
    static constexpr std::size_t start = first
#define CHECK_POSITION(name, position)                                                             \
    static void name##_lies_at_##position() {                                                      \
        static_assert(start + offsetof(Self, name) == position);                                   \
    }
#define FIELD(position, owner, Type, name)                                                         \
    CHECK_POSITION(name, position)                                                                 \
    static constexpr auto name##_owner = eMetaDataOwner::owner;                                    \
    std::type_identity_t<Type> name
#define FIXED FIELD
#define FREE(position, end)                                                                        \
    CHECK_POSITION(free##position, position)                                                       \
    u8 free##position[end - position]
/// A block's own rows say where it starts.
#define NESTED(position, owner, Type, name)                                                        \
    static_assert(Type::start == position);                                                        \
    FIELD(position, owner, Type, name)

// clang-format off

/// The exposure that the frame has got. The AE filter's results have the same form.
struct sAEMetaData {
    BLOCK(sAEMetaData, 216);
    FIELD(   216, exposure, u16,    updateFlags);           ///< what is new; also request flags
    FREE(    218, 224);
    FIXED(   224, capture,  u32,    exposure);              ///< pixel clocks; also integration value
    FIXED(   228, capture,  u32,    integrationTimeUs);     ///< also exposure time
    FREE(    232, 236);
    FIXED(   236, capture,  u16,    gainAnalog);            ///< also analogGain, gA, frameGainA, aeGainA
    FIXED(   238, capture,  u16,    gainSensor);            ///< its digital one; also sensorDigitalGain, gDS, frameGainB, aeGainB
    FIXED(   240, capture,  u16,    gainDigi);              ///< the ISP's; also gD, gainDigi.v16
    FIELD(   242, capture,  u16,    intermediateGain);      ///< 1 in each new record
    FREE(    244, 256);
    FIELD(   256, capture,  u32,    vFrameSize);            ///< lines; also frame length
    FREE(    260, 272);
    FIXED(   272, exposure, u32,    blackLevelIndex);       ///< over gainSensor: where on its curve the black level is
    FREE(    276, 280);
    FIXED(   280, exposure, u16,    luxLevel);              ///< also lux
    FIELD(   282, exposure, u16,    luxLevelLow);
    FIELD(   284, exposure, u16,    luxLevelHigh);
    FREE(    286, 300);
    FIELD(   300, capture,  u8,     bracketMode);           ///< also bracketingMode, bracketing code
    FIELD(   301, capture,  u8,     bracketingCapture);     ///< the frame is one of a bracket
    FIELD(   302, capture,  u8[2],  bracketPlace);          ///< in it
    FIELD(   304, capture,  u32,    bracketingExpRatio);
    FREE(    308, 314);
    FIXED(   314, exposure, u8,     pdafInhibitA);          ///< either keeps phase detection away
    FREE(    315, 318);
    FIXED(   318, exposure, u8,     pdafInhibitB);
    FREE(    319, 1424);
    FIXED(  1424, capture,  u16,    hdrRatio);              ///< also hdrExposureRatio, noiseParamC
    FIELD(  1426, capture,  u16,    ev0Ratio);
    FIELD(  1428, exposure, u16,    exposureBias);
    FREE(   1430, 2640);
    FIELD(  2640, capture,  u64,    marker);                ///< 0xDEADBEEFDEADBEEF in the first record
    FIELD(  2648, capture,  u32[2], strobePattern);         ///< of a projector; also framePattern, pattern word
    // A second, shorter exposure within the frame.
    FIELD(  2656, capture,  u32,    sifrShutter);           ///< pixel clocks
    FIELD(  2660, capture,  u32,    sifrTimeUs);
    FIELD(  2664, capture,  u16,    sifrAG);
    FIELD(  2666, capture,  u16,    sifrSensorDigitalGain);
    FIELD(  2668, capture,  u16,    sifrDG);
    FREE(   2670, 2672);
    FIELD(  2672, capture,  u32,    sifrSkipRatio);
    FIXED(  2676, exposure, u32,    gainFactor32);          ///< also gain factor, aeGainC
    FREE(   2680, 2696);
};

/// Where the lens was, and why. The AF filter's results have the same form.
struct sAFMetaData {
    BLOCK(sAFMetaData, 2696);
    FIELD(  2696, capture, u16,      status);              ///< bits 0-2: requests that have yet to take effect
    FREE(   2698, 2702);
    FIELD(  2702, capture, u16,      appliedPosition);     ///< by the last update that was due
    FIXED(  2704, capture, u16,      lensPosition);        ///< logical; also sampled focus position
    FREE(   2706, 2710);
    FIXED(  2710, focus,   u8,       flashFocusCanStart);
    FREE(   2711, 2740);
    FIXED(  2740, focus,   s16,      lensGoal);            ///< also pdafTargetPos
    FREE(   2742, 2768);
    FIXED(  2768, lens,    u8,       byte2768);            ///< phase detection passes it on
    FIXED(  2769, lens,    u8,       lensMoving);
    FREE(   2770, 3540);
    FIXED(  3540, focus,   u32,      lensMode);
    FREE(   3544, 3562);
    FIXED(  3562, focus,   u8,       focusMapRequest);
    FREE(   3563, 3664);
    // In thousandths of the frame. The first window is the face's.
    FIXED(  3664, focus,   u16[16],  windowLeft);
    FIXED(  3696, focus,   u16[16],  windowTop);
    FIXED(  3728, focus,   u16[16],  windowWidth);
    FIXED(  3760, focus,   u16[16],  windowHeight);
    FIXED(  3792, focus,   u16,      defaultWindow);
    FIXED(  3794, focus,   u16,      faceWindow);
    FIXED(  3796, focus,   u16,      touchWindow);
    FIELD(  3798, capture, u8,       updatePending);
    FIELD(  3799, capture, u8,       updateApplied);
    FIELD(  3800, capture, u32,      focusState);
    FIELD(  3804, capture, float,    focusDistance);
    FIELD(  3808, capture, float,    apsSensitivity);      ///< µm for a logical position; also AF sensitivity
    FIELD(  3812, capture, float[3], defaultPositionInfo); ///< as the actuator has it
    FIELD(  3824, capture, s32,      apsLogicalPosition);  ///< also hyperfocal logical position
    FREE(   3828, 3840);
};

/// The last result of white balance.
struct sAWBMetaData {
    BLOCK(sAWBMetaData, 3840);
    FIELD(  3840, white_balance, u16,    version);
    // Red, the two greens and blue, with 12 fraction bits.
    FIELD(  3842, white_balance, u16[4], wbGains);
    FIELD(  3850, white_balance, u16[4], gains);     ///< with the module's calibration
    FIELD(  3858, white_balance, u16[4], normGains);
    FREE(   3866, 4752);
};

/// The part of the sensor whose pixels are read out as two halves, for their phase.
struct sShiftMapMeta {
    BLOCK(sShiftMapMeta, 5212);
    FIXED(  5212, capture, u16,    startX);
    FIXED(  5214, capture, u16,    startY);
    FIXED(  5216, capture, u16,    endX);
    FIXED(  5218, capture, u16,    endY);
    FIXED(  5220, capture, u16[3], offsets);
    FREE(   5226, 5228);
    FIXED(  5228, capture, u32,    word5228);
};

struct sSplitPDMeta {
    BLOCK(sSplitPDMeta, 5200);
    FIELD(  5200, capture, u32,           timeUs);
    FIELD(  5204, capture, u8,            enable);
    FIELD(  5205, capture, u8,            mode);
    FIELD(  5206, capture, u8,            format);
    FREE(   5207, 5210);
    FIXED(  5210, capture, u8,            on);      ///< also shift map enabled, bSplitPD
    FREE(   5211, 5212);
    NESTED( 5212, capture, sShiftMapMeta, pceMeta);
};

/// What of the sensor becomes the picture.
struct sZoomMeta {
    BLOCK(sZoomMeta, 7532);
    FIELD(  7532, capture, sBTRect,   binningRect);
    FIELD(  7548, capture, sBTRect,   zoomRect);
    FIELD(  7564, capture, sBTRect,   windowRect);
    FIELD(  7580, capture, sRectSize, scalerInput);
    FIELD(  7588, capture, sRectSize, scalerOutput);
    FIXED(  7596, capture, sBTRect,   crop);
    FIELD(  7612, capture, sBTRect,   sensorReadOutCropRect);
    FIELD(  7628, capture, u16[2],    readOutOffset);
    FIXED(  7632, capture, u8,        rawScaling);
    FIELD(  7633, capture, u8,        option);
    FREE(   7634, 7636);
    FIELD(  7636, capture, sBTRect,   rawDMASrcCropRect);
    FIELD(  7652, capture, u16[4],    inputCrop);             ///< x, y, width, height
    FIELD(  7660, capture, u16[2],    scale);
    FIELD(  7664, capture, u32,       ratio);
};

struct sProjectorMeta {
    BLOCK(sProjectorMeta, 8000);
    FIELD(  8000, capture, u32, kind);
    FIELD(  8004, capture, u32, evaluation);
    FIELD(  8008, capture, u32, status);
    FREE(   8012, 8064);
};

struct sHighResMeta {
    BLOCK(sHighResMeta, 8100);
    FIELD(  8100, algorithm_control, u16, downSampleY);
    FREE(   8102, 8164);
};

struct sMetaData {
    BLOCK(sMetaData, 0);
    FIELD(     0, capture,           u8,             valid);
    FREE(      1, 4);
    FIXED(     4, capture,           u32,            frameCount);          ///< also frame number
    FIXED(     8, capture,           u64,            timestamp);           ///< time code of its start; also timeStamp
    FIXED(    16, capture,           u32,            readoutTime);         ///< µs; also lens-lookup offset
    FIELD(    20, capture,           u32,            sensorHeight);        ///< also sensorOutHeight, sensor rows
    FIELD(    24, capture,           u32,            sensorWidth);         ///< also sensorOutWidth
    FIELD(    28, capture,           sBTRect,        imageDataRegion);
    FIELD(    44, capture,           u32,            statInputIndex);      ///< the sensor interface's, plus 14
    FIELD(    48, capture,           u16,            blackLevel);          ///< of 16 bits
    FIELD(    50, capture,           u16,            blackLevelRangeGain); ///< stretches what is above it to white
    FIXED(    52, capture,           u16,            frameRate);           ///< also mode rate word
    FREE(     54, 56);
    FIELD(    56, capture,           float,          scaleRatio);
    FIXED(    60, capture,           u8,             channel);             ///< also camera index, sensor index, roiChannel
    FIXED(    61, capture,           u8,             masterCam);           ///< for statistics; also isMasterChannel, first sync byte, pairing byte
    FIXED(    62, capture,           u8,             masterCamPreview);    ///< also isPrimaryChannel, second sync byte
    FREE(     63, 64);
    FIXED(    64, capture,           u8,             binW);                ///< with binH also sensor mode word
    FIXED(    65, capture,           u8,             binH);
    FIELD(    66, capture,           u8,             sifrActive);
    FIELD(    67, capture,           u8,             visionResizeRequest);
    FIELD(    68, capture,           u8,             skip);
    FREE(     69, 72);
    FIXED(    72, algorithm_control, float,          toneMapScale);        ///< from the local tone map's tables; 1 without
    // The shading words, with 13 fraction bits.
    FIELD(    76, shading,           u32,            lsNormGain);
    FIELD(    80, capture,           u32,            statGain);
    FIELD(    84, shading,           u32,            lsGainForWBG);
    FIELD(    88, capture,           u16[4],         wbGains);             ///< as applied, 12 fraction bits; also AWB gains
    FIELD(    96, capture,           u32,            inputPixelFormat);
    FREE(    100, 104);
    FIELD(   104, capture,           u64,            captureWords);        ///< the front end's input
    FIXED(   112, capture,           sCaptureFormat, format);              ///< also rawFormat, capture format word, input-source word
    FREE(    120, 164);
    FIXED(   164, capture,           u32,            flashSequenceState);  ///< 0 to 6, which is the main flash; also flash state word
    FIELD(   168, exposure,          u16,            strobeRequest);
    FIELD(   170, exposure,          u8,             strobeActive);        ///< it has lit the frame; also strobeFired
    FREE(    171, 172);
    FIELD(   172, capture,           u32,            compressedLinePitch);
    FREE(    176, 216);
    NESTED(  216, exposure,          sAEMetaData,    ae);
    NESTED( 2696, focus,             sAFMetaData,    af);
    NESTED( 3840, white_balance,     sAWBMetaData,   awb);
    // Where the focus pixels are, for each pipe of statistics.
    FIXED(  4752, algorithm_control, sBTRect[2],     rawPdpRect);          ///< also FPC records
    FIXED(  4784, algorithm_control, sBTRect[2][2],  pdcOutRect);          ///< also AFE rectangles, then maximum rectangles
    FIXED(  4848, algorithm_control, u32,            pdcOutFlag);          ///< also AFE word
    FIELD(  4852, capture,           u32[21],        statWindows);
    FREE(   4936, 5144);
    FIXED(  5144, algorithm_control, s32,            pdpLensPosX);
    FIXED(  5148, algorithm_control, s32,            pdpLensPosY);
    FREE(   5152, 5200);
    NESTED( 5200, capture,           sSplitPDMeta,   spd);
    FIXED(  5232, capture,           u8,             noiseFlagC);          ///< part of the noise model's key
    FREE(   5233, 7532);
    NESTED( 7532, capture,           sZoomMeta,      zoom);
    FREE(   7668, 7920);
    FIXED(  7920, capture,           u8,             alternateOutput);
    FREE(   7921, 7924);
    FIXED(  7924, capture,           u32,            sensorId);            ///< finds its tuning; also tuningParamId
    FREE(   7928, 7992);
    FIXED(  7992, capture,           u16,            configIndex);         ///< the sensor's; also sensorMode, noiseParamA, tuning argument
    FREE(   7994, 7996);
    FIXED(  7996, capture,           u16,            sensorModeAux);       ///< also noiseParamB
    FREE(   7998, 8000);
    NESTED( 8000, capture,           sProjectorMeta, projector);
    FIXED(  8064, capture,           sSyncTag,       syncTag);             ///< also frame identifier, frame index
    FIELD(  8068, capture,           sRectSize,      sensorSize);          ///< of its configuration, whatever the SIFR
    FREE(   8076, 8080);
    FIELD(  8080, capture,           u64,            pdpPreset);           ///< also phase-detection preset
    FIELD(  8088, capture,           u8,             isSifrOn);            ///< the configuration has it
    FIELD(  8089, capture,           u8,             binningChange);
    FREE(   8090, 8092);
    FIELD(  8092, capture,           u32,            binningMode);
    FIELD(  8096, capture,           s32,            binningKind);         ///< -1, 0, 1, 2 or 4
    NESTED( 8100, algorithm_control, sHighResMeta,   hr);
    FREE(   8164, 10424);
    FIXED( 10424, capture,           float[2],       msFovRatio);          ///< by channel; also scale of the paired camera
    FREE(  10432, 10501);
    FIXED( 10501, capture,           u8,             byte10501);           ///< phase detection passes it on
    FREE(  10502, 10744);
};

// clang-format on

#undef BLOCK
#undef CHECK_POSITION
#undef FIELD
#undef FIXED
#undef FREE
#undef NESTED

static_assert(sizeof(sMetaData) == 10744 && alignof(sMetaData) == 8);
static_assert(sizeof(sAEMetaData) == 2480);
static_assert(sizeof(sAFMetaData) == 1144);
static_assert(sizeof(sAWBMetaData) == 912);
static_assert(std::is_trivial_v<sMetaData>); // it lies in buffers, and is copied as bytes
