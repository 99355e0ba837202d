#pragma once
// What a channel's blocks are set up from, in the groups of the pipeline. The initialisers are the
// values after a reset. Each group starts with the part that a stream's end resets as well; the
// rest is the host's, and outlives the stream.
//
// Knobs have their middle at 128. Gains have 8 fraction bits, matrices 12.

#include "camera/bases/HeldBuffer.h"
#include "camera/common/HeapArray.h"
#include "camera/drivers/Algorithm/LTM/ltm_blocks.h"
#include "camera/filters/AlgoControl/Frame.h"
#include "camera/filters/Flow/flow_settings.h"
#include "camera/numerics/curves.h"
#include "camera/records/faces/detection.h"
#include "camera/records/focus_pixels/sensor.h"
#include "camera/records/pipeline/config.h"
#include "camera/records/pipeline/defect_settings.h"
#include "camera/records/pipeline/outputs.h"
#include "camera/records/pipeline/tone_tables.h"
#include "camera/records/pipeline/tuning_controls.h"
#include "camera/records/statistics/statistics.h"

namespace algo {

using Gains = std::array<u16, 4>; ///< red, the two greens, blue; 12 fraction bits
using Matrix3 = std::array<s16, 9>;

inline constexpr u8 neutral_knob = 128;
inline constexpr std::size_t ALGOCTRL_FLOW_TOT = 2;
inline constexpr std::size_t MOTION_TABLE_SIZE = 325;
inline constexpr u32 TONE_CURVE_SQRT = 1, TONE_CURVE_709 = 2;
inline constexpr u32 MBNR_MODE_OFF = 2;

/// Hosts send knobs in three sets. No frame takes the third.
enum UseCase : u8 { USE_CASE_VIDEO, USE_CASE_STILL, USE_CASE_THIRD, USE_CASE_TOT };

struct Region {
    u32 startX, startY, endX, endY;

    static constexpr Region of(const sBTRect& rect) {
        return {u16(rect.x), u16(rect.y), u16(rect.x + rect.width), u16(rect.y + rect.height)};
    }
    constexpr sBTRect rect() const {
        return {s32(startX), s32(startY), endX - startX, endY - startY};
    }
};

template <typename T, std::size_t n>
constexpr std::array<T, n> filled(const T& value) {
    std::array<T, n> all;
    all.fill(value);
    return all;
}

inline constexpr sIspMBNRConfigInfo neutral_bands = {
    {}, 0, {{128, 128}, {128, 128}, {128, 128}, {128, 128}, {128, 128}}};

/// What the frame in hand is tuned with: its use case's knobs, or its bracket's.
struct FrameTuning {
    UseCase useCase = USE_CASE_VIDEO;
    u8 rnfKnobCurr = neutral_knob, yshKnobCurr = neutral_knob, lceKnobCurr = neutral_knob;
    u8 cnfKnobCurr = neutral_knob;
    bool mbnrEnableCurr = false;
    sIspMBNRConfigInfo mbnrConfigCurr = neutral_bands;
    u32 toneCurveType = TONE_CURVE_709;
    bool bPreservePedestal = false;
    bool bSqrtToneCurveCurr = false;
    // The host also gets the raw frame with its defects mended, and the focus pixels' values.
    bool pdcRawEnableCurr = false, fpcDataEnableCurr = false;
    u32 frameTotalGain = 256, frameNormGain = 256, frameDGain = 256;
    float fsclScale = 1; ///< of the full-size scaler, along one side
};

// --- raw pixels ----------------------------------------------------------------------------------

struct RawStream {
    bool bFHSEnabled = false; ///< the width is halved
    bool bDualRsclEnabled = false;
    bool bFSCL = false; ///< video frames go through the full-size scaler
    u8 rnfKnob = neutral_knob;
    std::array<u8, USE_CASE_TOT> rnfStrength = filled<u8, USE_CASE_TOT>(neutral_knob);
    std::array<bool, USE_CASE_TOT> mbnrEnable = {true, true, true};
    std::array<sIspMBNRConfigInfo, USE_CASE_TOT> mbnr =
        filled<sIspMBNRConfigInfo, USE_CASE_TOT>(neutral_bands);
    bool mbnrConfigChanged = false;
    /// Whether the last noise reduction in bands had several scales. Empty: it was off.
    std::optional<bool> mbnrMultiScale;
    bool rvfConfigured = false, demosaicInitDone = false;
    /// How the raw noise filter was last applied. Empty: it has to be computed first.
    std::optional<bool> rnfBesideTF;

    // The frame's way, from memory to the merge behind the two raw scalers.
    u16 inWidth = 0, inHeight = 0;
    sBTRect rawDMASrcCropRect = {};
    u16 inRsmWidth = 0, inRsmHeight = 0; ///< what each raw scaler takes
    sBTRect rsclCrop[2] = {};
    u16 rawOutWidth = 0, rawOutHeight = 0;
    sScaledWindow fscl = {{0, 0, 640, 480}, {640, 480}};
    u16 rsmOutWidth = 0, rsmOutHeight = 0;

    s16 blcOffsetAdjust = 0;
    HeldBuffer dpcParamsBuf;
    struct StaticDefects {
        HeldBuffer buffer;
        u32 count = 0;
        sBTRect window = {};
        const u32* source = nullptr;
    } staticDpc[2];
    u32 dynDpcOutputSize = 0;
    u32 fpcDmaSize[2] = {}, afeDmaSize[2] = {}; ///< by raw scaler

    /// With which the raw noise filter was last computed.
    struct {
        u16 totalGain = 256, gainAnalog = 256, gainSensor = 256, gainDigi = 256;
        std::array<u16, 3> awbNoiseWords = {4096, 4096, 4096};
        u16 ev0Ratio = 256, nrLevelWord = 256;
    } rnfFrameParams;

    CBuffer* lscBuffer = nullptr; ///< the frame's, as is its table
    sFlowTable lscTable = {};
    HeldBuffer lscStillTable;
    sFlowTable hrTable = {};
    HeldBuffer hueMap;
    sMsMbnrM$ConfigInfo msMbnrConfig = {};
};

struct FocusPixelSwitches {
    bool bPdpEnable = false; ///< in the statistics
    bool bFPXEnable = false, bFPCEnable = false, bAFEEnable = false;
    bool bFPCDMAEnable = false, bAFEDMAEnable = false;
};

struct RawParams : RawStream {
    bool bBLCEnable = true, bRawPdpEnable = false, bDPCEnable = true;
    bool rnfEnable = false, rvfEnable = true, hrdEnable = true, lscEnable = false;
    bool bSBSEnabled = false; ///< side-by-side: the picture goes on at half its size
    std::array<bool, USE_CASE_TOT> hrEnable = {true, true, true};
    std::array<u16, 4> rawBlackLevel = {}, rawBlcPostOffset = {}; ///< by eColorChannel
    bool rnfGainAdaptationEnable = false; ///< kept only: this generation's knob doesn't adapt
    bool pdcRawEnable = false, fpcDataEnable = false; ///< photographs' copies for the host
    FocusPixelSwitches focusPixels;
    u16 zeroBias = 0x2100;
    u8 rnfRadiusScale = 4; ///< a shift
    sRNFGainAdaptationTable rnfGainAdaptation = {1, filled<u16, 8>(256), filled<u8, 8>(128)};
    std::array<u16, 257> rnfRadialGains = filled<u16, 257>(4096); ///< over half the diagonal
    sSize16 fullImage = {}; ///< of the lens's calibration; empty until there is one
    PDAF::Sensor pdafSensor = {};
    eLSMode lsMode = {};
    eALSCOpMode alsMode = {};

    /// The host's tables of defects, for video and for stills.
    struct DefectList {
        u32 id = 0, count = 0;
        std::array<u32, DPC_MAX_STATIC_DEFECTS> entries = {};
    } defectList[2];
};

// --- noise, tone and colour ----------------------------------------------------------------------

/// Where the grid of tone curves lies over the picture.
struct LtmGrid {
    Region region = {};
    s32 offsetX = 0, offsetY = 0; ///< in cells, with 16 fraction bits
    u16 intervalX = 0, intervalY = 0;
    bool borderReplication = true;
};

struct LtmState {
    HeldBuffer ltmBuf;       ///< the newest tables
    HeldBuffer ltmBufCurr;   ///< those of the frame in hand
    HeldBuffer flashOffBuf;  ///< from before a flash, to return to
    HeldBuffer ltmTableCopy; ///< a grid of the host's
    bool bNewLtmBuf = false;
    bool stopped = false; ///< the host wants none
    bool held = false;    ///< or no others
    bool new_ones_come() const { return !stopped && !held; }
    bool ltmOn = false, ltmCcmOn = false;
    CBuffer* tableOwner = nullptr;
    sFlowTable table = {}; ///< no address: none
    LtmGrid grid;
    LtmGrid previewGrid; ///< over the whole picture; a master's slaves lay theirs out by it
    u32 previewFrame = 0;

    u32 prevFrame = 0;               ///< whose statistics the tables in use were made from
    u32 frameDistance = 0;           ///< and how long ago that was
    float msExposureProduct[2] = {}; ///< a master's, for its slaves: of previews, of stills
    float linearGain = 1;            ///< the block's own
    u16 goc1Gain = 256;              ///< of the stage behind it
};

struct NoiClrStream {
    u16 inWidth = 0, inHeight = 0;   ///< of the noise block
    u16 outWidth = 0, outHeight = 0; ///< behind the side-by-side merge

    bool bypassTF = true;
    u32 ctfFrameCount = 0;
    u32 tnrAverageCount = 0;

    /// With which the noise filter was last computed.
    struct {
        u16 gainAnalog = 256, gainSensor = 256, gainDigi = 256, nrLevelWord = 256;
        u32 nrWords[2] = {};
    } nfFrameParams;

    LtmState ltm;
    HeldBuffer rgbToneBuf;
    std::optional<ToneCurve> takenOver; ///< with the lead, until it has a curve of its own
    bool curveAfresh = false;           ///< the next one is to owe nothing to the last
    u32 toneCurveFrame = 0, toneCurveSequence = 0;
    bool bSqrtToneCurve = false;
    bool ltmOption = false; ///< a panorama; kept only
    u8 hithOfStills = 0; ///< a bit for each of the last tone statistics sent; the newest is bit 0
    bool sbsUpdate = true;
    HeldBuffer hppGridBuf;
    sFlowTable hppTable = {};

    /// The colour block writes a picture of its own.
    bool streamYCCTapEnable = false, stillYCCTapEnable = false;
    bool ycc_tap(bool still) const { return still ? stillYCCTapEnable : streamYCCTapEnable; }
    sBTRect clrProcCroppedRectCurr = {};
};

struct sCLRProcColorRangeSetting {
    Matrix3 matrix = {1224, 2404, 466, -691, -1356, 2048, 2048, -1715, -333};
    sCLRProcCSCSettings levels = {{}, {0, 0x8000, 0x8000}, {}, {0xFFFF, 0xFFFF, 0xFFFF}};
};

struct HithConfig {
    std::array<bool, HITH_MAX_THUMBNAIL_COUNT> thumbnailEnable = {};
    bool localHistogram = true, globalHistogram = true;
    sLTMBlockSize layout = GetLTMBlockSize(640, 480);

    /// A bit for each thumbnail.
    u8 planes() const {
        u32 bits = 0;
        for (std::size_t i = 0; i < thumbnailEnable.size(); ++i)
            bits |= u32{thumbnailEnable[i]} << i;
        return static_cast<u8>(bits);
    }
};

struct NoiClrParams : NoiClrStream {
    bool tfBypassSettings = true; ///< the host has switched the temporal filter off
    bool tfHistory = false;
    u16 kSelect = 1, deltaSelect = 1;
    u8 CTFPixFmt = 3;
    bool tnrAverageEnable = false;
    u32 tnrAverageTarget = 0;
    std::optional<sCTFMotionParams> ctfMotionParams; ///< the host's, in place of the tuning's
    std::array<u16, MOTION_TABLE_SIZE> motionLUT = {};

    u8 nfKnob = neutral_knob, cnfKnob = neutral_knob;
    bool cnfEnable[2] = {}; ///< for video; for stills and around them
    std::array<u8, USE_CASE_TOT> yshKnob = filled<u8, USE_CASE_TOT>(neutral_knob);
    std::array<u8, USE_CASE_TOT> lceKnob = filled<u8, USE_CASE_TOT>(neutral_knob);
    bool luxSuspended[5] = {};
    u32 sdofWord = 0;

    bool ltmLocked = false; ///< new tables are ignored
    u32 ltmProcMode = 0;
    bool bUseLtmRgbGTC = false;
    bool ltmMetaDataPadded = false;
    /// Saturated colours keep their room; the colour look-up table makes up for it. Some boards
    /// start so.
    bool ccmHalfScale = false;
    bool gamma1Bypass = false, gamma2Bypass = false, goc1Bypass = false, gammaBypass = false;
    bool bHistEnable = false;
    HithConfig hith;
    ToneCurve toneCurveDefault = camera::baseGammaTable1;

    /// Of previews, of flash stills and of the host's pictures.
    std::array<Gains, 3> lastWbGains = filled<Gains, 3>({7611, 4096, 4096, 9183});
    /// Of the camera's frames, and of the host's pictures.
    std::array<Matrix3, 2> lastCcm =
        filled<Matrix3, 2>({6876, -2423, -357, -1144, 6600, -1361, 189, -3088, 6996});
    sCLRProcColorRangeSetting colorRange[ALGOCTRL_FLOW_TOT], colorRangeCurr;
    u32 clrProcOutFormat = 0; ///< eCIspOutputFormats
    bool clrProcOutCmp = false;
    sBTRect clrProcCroppedRect[ALGOCTRL_FLOW_TOT] = {};
};

// --- the back end's scalers ----------------------------------------------------------------------

struct BESStream {
    u16 inWidth = 0, inHeight = 0;
    std::array<bool, IMAGE_BE_OUTPUT_TOT> outEnable = {};
    /// Off for the frame in hand alone, as that can't make them.
    std::array<bool, IMAGE_BE_OUTPUT_TOT> outLeftOut = {};
    bool auxOutRequested = false; ///< both video outputs
    bool auxOutSkipped = false;   ///< the second is decimated, and the frame in hand goes without
    std::array<sBTRect, IMAGE_BE_OUTPUT_TOT> cropRect =
        filled<sBTRect, IMAGE_BE_OUTPUT_TOT>({0, 0, 640, 480});
    u16 zoomRatio[2] = {1024, 1024}; ///< 10 fraction bits
    sRect16 stillOutStrmRect = {};   ///< where a still lies in its buffer
    sBTRect stillCropInIsp = {};

    bool bVIOReplay = false; ///< finished pictures come back, for their pyramid
    bool pyrEnable = false, pyrEnableChroma = false;
    u8 pyrNumberOfLevels = 0;
    sFlowBasePyramidConfig pyramid = {};
    HeldBuffer warperM3Buf;
    u32 warperM3BufWords = 0;

    bool makes(std::size_t output) const {
        return outEnable[output] && !(output == IMAGE_BE_OUTPUT_1 && auxOutSkipped);
    }
};

struct BESParams : BESStream {
    struct Output {
        u16 outWidth = 640, outHeight = 480;
        u16 paddingRows = 0;
        u16 refHeight = 480; ///< of its buffer
        eBESProcOutputFormat outFormat = BES_PROC_OUTPUT_YCC420;
        eBESProcOutputPackType packType = BES_PROC_OUTPUT_UNPACKED;
        bool cmpEnable = false;
        u8 chromaOffsetH = 0, chromaOffsetV = 0;
        sBTRect zoom1xCrop = {};

        /// Rows above the picture, which lies in the middle of its buffer.
        u16 margin() const { return static_cast<u16>((refHeight - outHeight) / 2 & ~1); }
    } output[IMAGE_BE_OUTPUT_TOT];
    /// An output's number, and the host's settings for it while the frame in hand has its own.
    std::optional<std::pair<std::size_t, Output>> setAside;
    u8 sharpnessKnob = 0;
    u32 visOn = 0; ///< stabilisation; bit 1: the host gets the valid rectangle
    u32 visEffect = 0;
    u32 auxSclCascade = 0;
    bool interleave = false;
    float gdcStrength[ALGOCTRL_FLOW_TOT] = {-1, -1};
};

// --- the vision pipe -----------------------------------------------------------------------------

inline constexpr std::size_t VISION_RES_TOT = 4;

struct VisionParams {
    /// It resizes the raw frame, and leaves the depth engine without input.
    bool rawResizeEnable = false;
    bool rawResizeForceScale = true;
    sRectSize rawResizeOutput = {216, 256};
    std::array<u8, 3> rawResizeLumaCoeff = {4, 8, 4}; ///< in sixteenths
    u8 visPipeProfileId = 0;
    sSize16 output = {}; ///< of the frame in hand

    // Key points are looked for in that picture, or in a smaller one.
    bool keyEnable = false;
    sKeyPointConfig keyConfig = {0, 0, 20, 20}; ///< the size to come near; the cells of its grid
    /// The filter's newest, or what the detector begins with.
    sKeypointSetting keySetting = [] {
        sKeypointSetting first = {};
        std::ranges::fill(first.threshold, u16{400});
        return first;
    }();
    sSize16 keySize = {}; ///< of the frame in hand

    /// The main scaler makes the depth input when it is free. Otherwise the vision pipe does, which
    /// can't enlarge. Only the wide camera starts so.
    bool bUseBESforPDEScaling = false;
    // The wide camera's is then freed of its lens's distortion.
    bool bDynamicGDC = false;      ///< with a table for each frame's focus
    bool pdeUseMappedCrop = false; ///< the host is told that input's crop, not the picture's
    bool bStaticGDCTableValid = false;
    bool bPDEWarpActive = false; ///< for the frame in hand
    bool pdeLeftOut = false;     ///< the last frame was no input for the depth engine
    unsigned gdcRadius = 0;
    std::array<s16, 256> gdcTable = {};

    // Only kept.
    struct Resolution {
        bool enable = false;
        sBTRect crop = {};
        sSize16 size = {};
    } resolution[VISION_RES_TOT];
    bool dpmEnable = false;
    bool option = false; ///< property 0x1403
};

struct FaceParams {
    sSize16 source = {};
    bool hSubsample = false; ///< the detector gets every other column
    std::array<u32, 2> beifPixelFormat = {};
    sSize16 map = {}, map2 = {}; ///< of level 0 and of level 1
    u32 mapTotalSize = 0;
    std::optional<sFDPreConfig> preConfig;

    // As the frame in hand has them.
    std::array<bool, FD_MAP_TOT> mapEnable = {};
    sFlowBaseFDProcBufferInfo buffers = {};
    bool done() const { return mapEnable[0]; }
};

// --- what the host sets by hand ------------------------------------------------------------------

struct ManualParams {
    std::array<eControlMode, CONTROL_TYPE_TOT> mode = {};
    Gains wbGains[2] = {{7611, 4096, 4096, 9183}, {7611, 4096, 4096, 9183}}; ///< the second: flash
    Matrix3 ccm = {6876, -2423, -357, -1144, 6600, -1361, 189, -3088, 6996};
    ToneCurve gtc = camera::baseGammaTable1;
    ToneCurve ltmGtc = [] {
        ToneCurve straight;
        for (u32 i = 0; i < straight.size(); ++i)
            straight[i] = static_cast<u16>(i * 65535 / 256);
        return straight;
    }();

    static constexpr u16 ltmColumns = 11, ltmRows = 9;
    HeapArray<u16> pLTMData;
    u32 ltmCapacity = 0; ///< bytes, as is the stride
    u16 ltmStride = 0;
    bool ltmCcm = false, ltmChanged = false;

    bool is_manual(eControlType type) const { return mode[type] == CONTROL_MODE_MANUAL; }
};

} // namespace algo
