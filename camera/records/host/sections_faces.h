#pragma once
// What the infrared camera's detectors tell the host of a frame: its faces, and whether somebody is
// looking at the device.

#include "camera/records/faces/detector_results.h"
#include "camera/records/host/metadata.h"

struct sCIspMetaDataSharedFD {
    static constexpr std::size_t section = 35;
    static constexpr std::uint16_t thisVersion = 16;

    enum Header : std::uint32_t {
        withValidData = 1 << 16,
        skipped = 1 << 17, ///< the frame was one of depths
    };
    enum Status : std::uint64_t {
        finished = 1 << 0,
        depthFrame = 1 << 1,
        refined = 1 << 2, ///< the chosen face's box, by its landmarks
    };
    struct Face {
        static constexpr std::uint32_t chosenForKVZ = 1, isNewTrack = 1 << 5, ours = 0x3F;
        static constexpr unsigned orientation_bit = 1;

        eCIspFwDetectorFaceOrientation Orientation() const {
            return eCIspFwDetectorFaceOrientation{flags >> orientation_bit & 0xF};
        }

        std::uint32_t flags;
        float pose[3], distance;
        float x, y, width, height; ///< pixels
        float score;
        std::uint32_t unused;
    };
    struct FaceExtra {
        std::uint32_t first;
        float x, y, width, height;
        std::byte reserved[6];
        std::uint8_t withLandmarkRegressor;
        std::byte reserved2[489];
    };
    /// As in sCIspFwDetectorFDResults. The checkpoint is for those who have the frame judged again.
    struct Judgement {
        float selectThreshold, detectThreshold;
        std::uint8_t singleFrameMode;
        float ocScale, ocOffset;
        sCIspFwDetectorFdPostProcCheckpoint checkpoint;
    };

    std::uint32_t header;     ///< the version in its lower half
    std::uint16_t numResults; ///< of the faces, those that could have been chosen
    Face fdInfo[CISP_FWDETECTOR_FD_MAX_RESULTS];
    FaceExtra fdExtraInfo[CISP_FWDETECTOR_FD_MAX_RESULTS];
    char modelVersion[8];
    std::byte reserved8976[12];
    char libVersion[19];
    Judgement judgement;
    std::byte reserved9124[128];
    TwoWords<std::uint64_t> timestamp; ///< that the faces were judged with
    std::uint32_t numDetectedFaces;
    TwoWords<std::uint64_t> status;
    TwoWords<std::uint64_t> startMicroseconds;
    TwoWords<std::uint64_t> outputPathUUID; ///< names the host's folder for dumps
    sCIspFwDetectorFdFov fieldOfView;
    TwoWords<std::uint64_t> startTime, writtenTime, networkTime; ///< time codes
    std::uint32_t pictureExtremes[2];
    TwoWords<std::uint64_t> pictureSum, pictureSquares; ///< of the small picture's pixels
    std::byte reserved9348[684];
};
static_assert(offsetof(sCIspMetaDataSharedFD, fdInfo) == 8);
static_assert(sizeof(sCIspMetaDataSharedFD::Face) == 44);
static_assert(offsetof(sCIspMetaDataSharedFD, fdExtraInfo) == 712);
static_assert(offsetof(sCIspMetaDataSharedFD::FaceExtra, withLandmarkRegressor) == 26);
static_assert(offsetof(sCIspMetaDataSharedFD, modelVersion) == 8968);
static_assert(offsetof(sCIspMetaDataSharedFD, libVersion) == 8988);
static_assert(offsetof(sCIspMetaDataSharedFD, judgement) == 9008);
static_assert(offsetof(sCIspMetaDataSharedFD, timestamp) == 9252);
static_assert(offsetof(sCIspMetaDataSharedFD, status) == 9264);
static_assert(offsetof(sCIspMetaDataSharedFD, networkTime) == 9316);
static_assert(sizeof(sCIspMetaDataSharedFD) == host_sections[sCIspMetaDataSharedFD::section].size);

struct sCIspMetaDataSharedAttention {
    static constexpr std::size_t section = 40;
    static constexpr std::uint16_t thisVersion = 20;

    enum Header : std::uint32_t {
        valid = 1 << 16,
        isUserEngaged = 1 << 17,
        isCameraObstructed = 1 << 18,
        onlyDepth = 1 << 20,
        attentionSkipped = 1 << 21, ///< the landmarks alone have been looked for
    };
    enum FaceFlag : std::uint32_t {
        hasAttn = 1 << 0,
        hasOcclusion = 1 << 1,
        hasGlasses = 1 << 2,
        hasEyesClosed = 1 << 3,
    };
    /// How the frame has come through.
    enum Status : std::uint64_t {
        attentionDone = 1 << 0,
        landmarksOnly = 1 << 1,
        noContext = 1 << 2,
        hadContext = 1 << 3,
        preparationFailed = 1 << 10,
        judgementFailed = 1 << 11,
        noFace = 1 << 12,
        obstructionDone = 1 << 16,
        obstructionPreparationFailed = 1 << 17,
        obstructionFailed = 1 << 18,
    };
    /// As in sCIspFwDetectorADResults.
    struct Judgement {
        std::uint8_t hasAttnOutput, hasLoOutput;
        float eyesOpenThreshold;
        sCIspFwDetectorAdPostProcCheckpoint checkpoint;
        std::uint32_t flags;
    };

    std::uint32_t header;     ///< the version in its lower half
    std::uint32_t numResults; ///< 0 or 1
    std::uint32_t engagementStatus;
    std::uint32_t faceFlags;
    float attnScore;
    float occlusion[12][12];
    std::uint32_t faceId; ///< in sCIspMetaDataSharedFD
    float glassesScore;
    sCIspFwDetectorCrop crop;
    float angles[4];
    sCIspFwDetectorFacialLandmarks landmarks;
    std::byte reserved712[12];
    char modelVersion[8];
    std::byte reserved732[12];
    char libVersion[19];
    Judgement judgement;
    std::byte reserved812[160];
    TwoWords<std::uint64_t> status;
    std::uint32_t occlusionFlags;
    float eyesClosedScore;
    decltype(sCIspFwDetectorADResult::gazePoint) gazePoint;
    std::byte reserved1000[44];
    TwoWords<std::uint64_t> arrivalTime, writtenTime, networkTime; ///< time codes
    std::uint32_t uxFeedback;
    float gazeScore, eyesScore;
    std::uint32_t flags;      ///< that the attention was judged with
    std::uint32_t depthFrame; ///< the one that has told the distance
    sCIspFwDetectorUxFeedbackMetaData ux;
    float obstructionScore;
    sCIspFwDetectorOdPostProcCheckpoint obstructionCheckpoint;
    char obstructionVersion[8];
    std::byte reserved1252[12];
    char obstructionLibVersion[8];
    std::byte reserved1272[516];
};
static_assert(offsetof(sCIspMetaDataSharedAttention, faceId) == 596);
static_assert(offsetof(sCIspMetaDataSharedAttention, landmarks) == 628);
static_assert(offsetof(sCIspMetaDataSharedAttention, modelVersion) == 724);
static_assert(offsetof(sCIspMetaDataSharedAttention, libVersion) == 744);
static_assert(offsetof(sCIspMetaDataSharedAttention, judgement) == 764);
static_assert(offsetof(sCIspMetaDataSharedAttention, status) == 972);
static_assert(offsetof(sCIspMetaDataSharedAttention, arrivalTime) == 1044);
static_assert(offsetof(sCIspMetaDataSharedAttention, uxFeedback) == 1068);
static_assert(offsetof(sCIspMetaDataSharedAttention, ux) == 1088);
static_assert(offsetof(sCIspMetaDataSharedAttention, obstructionScore) == 1196);
static_assert(offsetof(sCIspMetaDataSharedAttention, obstructionVersion) == 1244);
static_assert(offsetof(sCIspMetaDataSharedAttention, obstructionLibVersion) == 1264);
static_assert(sizeof(sCIspMetaDataSharedAttention) ==
              host_sections[sCIspMetaDataSharedAttention::section].size);
