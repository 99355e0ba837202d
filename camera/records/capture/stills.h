#pragma once
// How stills are asked for, and what tells the filters behind the history how to process one.

#include <bit>
#include <cstddef>
#include <cstdint>

enum eCIspCaptureFrameType : std::uint32_t {
    CISP_CAPTURE_FRAME_MAIN = 0,
    CISP_CAPTURE_FRAME_SIFR = 1, ///< the second, shorter exposure within the frame
    CISP_CAPTURE_FRAME_BOTH = 2,
};

enum eMultiPassMode : std::uint32_t {
    MULTI_PASS_MODE_NONE = 0,
    MULTI_PASS_MODE_CAPTURE = 1, ///< the channel takes all its stills in two passes
    MULTI_PASS_MODE_FLASH_CAPTURE = 2,
    MULTI_PASS_MODE_HDR_CAPTURE = 3, ///< a dark frame of a bracket, or a SIFR image
    MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE = 4,
};

struct sMultiPassProcessing {
    std::uint32_t passCount : 4;
    std::uint32_t passId : 4;
    std::uint32_t firstPass : 1, unused9 : 3;
    std::uint32_t multiPassMode : 4;     ///< eMultiPassMode
    std::uint32_t multiPassCapture : 1;  ///< the channel's capture mode
    std::uint32_t secondFlashOutput : 1; ///< for the removal of red eyes
    std::uint32_t secondBracketForm : 1, unused19 : 13;

    static constexpr sMultiPassProcessing of(std::uint32_t word) {
        return std::bit_cast<sMultiPassProcessing>(word);
    }
    constexpr std::uint32_t word() const { return std::bit_cast<std::uint32_t>(*this); }
};

enum eTimeMachineCaptureMode : std::uint32_t {
    TIMEMACHINE_CAPTURE_SINGLE_PASS = 0,
    TIMEMACHINE_CAPTURE_MULTI_PASS = 1,
    TIMEMACHINE_CAPTURE_SINGLE_PASS_2 = 2,
    TIMEMACHINE_CAPTURE_TOT
};
enum eTimeMachineSlaveCamProcMode : std::uint32_t {};

enum eFrameSelectionType : std::uint16_t {
    FRAME_SELECTION_OLDEST = 0,
    FRAME_SELECTION_NEAREST = 1,
    FRAME_SELECTION_NEWEST = 2,
};

/// Of a history with that depth. The oldest frame is that of a history of one.
constexpr std::uint16_t kept_frames(std::uint16_t depth, std::uint16_t frameSelectionType) {
    return depth != 0 && frameSelectionType == FRAME_SELECTION_OLDEST ? 1 : depth;
}

enum eCaptureFlag : std::uint32_t {
    CAPTURE_FLAG_MORE_REQUESTS = 1u << 16, ///< of the same capture follow: keep its reference frame
    CAPTURE_FLAG_BRACKET = 1u << 17,       ///< number the frames, and use the reference's settings
};

struct sTimeMachineSnapShot {
    static constexpr std::size_t maxEntries = 8;
    static constexpr std::uint32_t noBracketing = 0xFFFFFFFF;

    std::uint16_t stillCapture; ///< not 0: the frames stay in the history
    std::uint16_t numOfReqFrames;
    std::uint16_t frameSelectionType; ///< eFrameSelectionType
    std::uint64_t timestamp;
    std::uint32_t bracketingMode;
    std::uint32_t captureFlags; ///< eCaptureFlag
    std::uint32_t multiBit;     ///< not 0: the entries name the frames, and not the timestamp
    std::uint8_t frameIndex[maxEntries]; ///< 0 is the oldest
    std::uint32_t frameType[maxEntries]; ///< eCIspCaptureFrameType
};

/// From the host, for the next bracket.
struct sCIspBracketingTuningInfo {
    static constexpr std::size_t maxBrackets = 21;
    struct Bracket {
        std::uint8_t yshKnob, rnfKnob, lceKnob, hrEnable;
        /// Also the kind of tone curve: the square root, 1, needs a pass of its own.
        std::uint32_t negativeEVMultiPass;
        std::uint8_t bytes8[16];
        std::uint32_t mbnrMode;
        std::uint8_t mbnrChromaEnable, bytes29[3];
        std::uint8_t mbnrStrength[5][2]; ///< by band: luma, chroma
        std::uint8_t pdcRawEnable, fpcDataEnable;
        std::uint8_t preservePedestal;
        std::uint8_t multiPassOverride;
        std::uint32_t sdofWord;
    };

    std::uint32_t bracketCount;
    Bracket brackets[maxBrackets];
    std::uint32_t outputMode; ///< 1: the frame before the bracket is only a preview
};
static_assert(sizeof(sCIspBracketingTuningInfo) == 1100);
