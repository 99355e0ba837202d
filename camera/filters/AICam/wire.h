#pragma once
// What the host gets for a frame: the faces, and on request the pictures and records from which
// they were found. Such a buffer, written to a file, can be replayed.

#include "camera/filters/AICam/nodes/results.h"
#include "camera/records/geometry.h"

struct sCIspKestoRect {
    std::int32_t x, y, width, height;
};
/// Thousandths of the raw frame.
struct sCIspKestoNormalized {
    std::int16_t x, y, width, height;
};

struct sCIspKestoFace {
    sCIspKestoRect face, leftEye, rightEye;
    sCIspKestoNormalized normalized[3]; ///< those three
    std::uint16_t present;
    std::int16_t smile;
    std::int32_t blink; ///< of both eyes
    std::uint32_t blinkLeft, blinkRight, roll, yaw, confidence, id;
};
static_assert(sizeof(sCIspKestoFace) == 104);

/// It starts as camera/records/faces/faces.h has it.
struct sCIspKestoResults {
    static constexpr std::uint32_t thisVersion = 0x10080000;
    static constexpr std::uint32_t maxFaces = 32;

    std::uint32_t version, frameNumber;
    std::uint64_t timeStamp;
    std::uint32_t outputWidth, outputHeight; ///< in whose pixels the faces are
    std::uint32_t numFaces;
    std::uint32_t constant28, constant32;
    std::uint32_t hasEyeData, hasBlinkData, hasSmileData;
    std::uint32_t dbgDataOffset; ///< 0: there is none
    sCIspKestoFace faces[maxFaces];
    sCIspKestoFace unscaledFaces[maxFaces]; ///< in pixels of the network's input
    float scale;                            ///< from those to the output's
    std::uint32_t isCarriedOver[CISP_AC_V1_MAX_RESULT_OBJECTS];
    std::byte reserved6752[88];
    std::byte modelInfo[213];
    std::byte reserved7053[5619];
};
static_assert(offsetof(sCIspKestoResults, faces) == 52 && sizeof(sCIspKestoResults) == 12672);
static_assert(offsetof(sCIspKestoResults, modelInfo) == 6840);

/// Goes with the buffer from filter to filter.
struct sCIspFDProcMsgExtraInfo {
    std::uint32_t frameNumber, outputWidth, outputHeight, numFaces;
};

// --- the debug data, behind the results ----------------------------------------------------------

enum eKestoDebugSection : std::uint32_t {
    KESTO_DEBUG_PYR0,
    KESTO_DEBUG_PYR1,
    KESTO_DEBUG_PYR2,
    KESTO_DEBUG_AC_RESULT,
    KESTO_DEBUG_TRK_EXT_STATE,
    KESTO_DEBUG_TOT = 24,
};

struct sCIspKestoDebugData {
    struct Section {
        std::uint32_t size, offset;
    };
    std::uint8_t version; ///< 1 once the pictures are there
    std::uint8_t reserved[3];
    std::uint32_t totSize;
    Section sections[KESTO_DEBUG_TOT];
};
static_assert(sizeof(sCIspKestoDebugData) == 200);

/// Where the planes of a level lie in its section.
struct sKestoPyramidRoom {
    std::uint32_t luma, chroma; ///< bytes; the header stands behind them
};
inline constexpr sKestoPyramidRoom kesto_pyramid_rooms[] = {
    {0x140000, 0xA0000}, {0x50000, 0x28000}, {0x15400, 0xAA00}};

struct sCIspKestoPyramidHeader {
    struct Plane {
        std::uint32_t width, height, stride, reserved;
    } luma, chroma;
};

enum eKestoAcResult : std::uint32_t {
    KESTO_AC_RESULT_DET_PRE,
    KESTO_AC_RESULT_DET_POST,
    KESTO_AC_RESULT_TRK_PRE,
    KESTO_AC_RESULT_TRK_POST,
    KESTO_AC_RESULT_ATTR_PRE,
    KESTO_AC_RESULT_ATTR_POST,
    CISP_KESTO_AC_RESULT_TOT,
};

/// The result as each stage of the frame has left it.
struct sCIspKestoDebugAcResult {
    std::uint8_t isWritten[CISP_KESTO_AC_RESULT_TOT];
    std::byte results[CISP_KESTO_AC_RESULT_TOT][8192];
};
static_assert(sizeof(sCIspKestoDebugAcResult) == 49158);

inline constexpr std::uint32_t CISP_AICAM_TRK_EXT_STATE_MAX_BYTES = 368640;

/// The tracker before the frame: its blocks of memory, one behind the other.
struct sCIspKestoDebugTrkExtState {
    struct Header {
        std::uint32_t numMemBlocks;
        struct {
            std::uint32_t offset, numBytes;
        } memBlocks[8];
    } header;
    std::byte data[CISP_AICAM_TRK_EXT_STATE_MAX_BYTES];
};
static_assert(offsetof(sCIspKestoDebugTrkExtState, data) == 68);

namespace kesto {

consteval sCIspKestoDebugData lay_out_debug_data() {
    constexpr auto level = [](std::size_t n) {
        return kesto_pyramid_rooms[n].luma + kesto_pyramid_rooms[n].chroma +
               static_cast<std::uint32_t>(sizeof(sCIspKestoPyramidHeader));
    };
    const std::uint32_t sizes[] = {level(0), level(1), level(2), sizeof(sCIspKestoDebugAcResult),
                                   sizeof(sCIspKestoDebugTrkExtState)};
    sCIspKestoDebugData it = {};
    it.totSize = 256;
    for (std::size_t i = 0; i < std::size(sizes); ++i) {
        it.sections[i] = {(sizes[i] + 63) & ~63u, it.totSize};
        it.totSize += it.sections[i].size;
    }
    return it;
}
inline constexpr sCIspKestoDebugData debug_layout = lay_out_debug_data();
static_assert(debug_layout.totSize == 3006592);

/// The size of a buffer with the debug data.
inline constexpr std::size_t size_with_debug_data =
    sizeof(sCIspKestoResults) + debug_layout.totSize;

} // namespace kesto
