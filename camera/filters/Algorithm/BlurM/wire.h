#pragma once
// Everything that one run of the blur measurement works on. The host can run it as well: it gets
// this record and leaves its results there. Dumps are images of it.

#include "camera/records/focus/blur_measure.h"

namespace BlurM {

/// Its number for the host, which gets the record and the pyramid's levels.
inline constexpr std::uint32_t remote_procedure = 18;

struct Input {
    std::uint8_t level;
    std::uint32_t width, height, size, stride;
};

inline constexpr std::size_t window_tot = 16, largest_tile = 256;

/// Planes of one tile, or of half of it in each direction, or of a quarter.
struct Scratch {
    static constexpr std::size_t whole = largest_tile * largest_tile, half = whole / 4,
                                 quarter = whole / 16;
    /// The transform's first step halves a tile only once. The largest tiles need twice the room.
    union {
        struct {
            std::int16_t reserved[half], deviations[half];
        };
        std::int16_t wideL[2 * half];
    };
    std::int16_t window[4];
    union {
        struct {
            std::int16_t L[half], H[half];
        };
        std::int16_t wideH[2 * half];
    };
    std::uint8_t image[whole];
    std::int16_t tile[whole];
    std::int16_t a1[half], hd1[half], vd1[half], d1[half], emap1[half], clean1[half];
    std::int16_t emax1[quarter];
    std::int16_t a2[quarter], hd2[quarter], vd2[quarter], d2[quarter], emap2[quarter],
        clean2[quarter];
};
static_assert(sizeof(Scratch) == 581'640);

inline constexpr std::uint32_t context_version = 1;

enum Status : std::int32_t { not_measured = -1, measured = 0, wrong_version = 1 };

/// The initialiser lets Context begin its planes in the padding of this one's end.
struct Record {
    std::uint32_t version = 0, unused;
    Status status;
    // What the frame's record says. The windows are in thousandths of the frame.
    std::uint16_t channel;
    std::uint32_t frameNumber;
    std::uint16_t lensPosition, lensMoving, lux;
    std::uint16_t winX[window_tot], winY[window_tot], winW[window_tot], winH[window_tot];
    std::uint16_t isDEFAULT, isFD, isTTF;

    sBlurMFrame frame; ///< what is to be measured

    std::uint8_t logFlags; ///< bit 0: every step
    std::uint32_t inputCount;
    Input inputs[BLURM_LEVELS];
    std::uint32_t frameWidth, frameHeight;

    sBlurMTileScores tiles[BLURM_TILES];
    std::byte measuredFrame[sizeof(sBlurMFrame)]; ///< a copy of `frame`
};
static_assert(offsetof(Record, winX) == 26 && offsetof(Record, isDEFAULT) == 154);
static_assert(offsetof(Record, frame) == 160 && offsetof(Record, logFlags) == 4608);
static_assert(offsetof(Record, inputs) == 4616 && offsetof(Record, frameWidth) == 4676);
static_assert(offsetof(Record, tiles) == 4684 && offsetof(Record, measuredFrame) == 5708);

struct Context : Record {
    static constexpr std::size_t size = 591'796; ///< without the padding of its end

    Scratch scratch;
};
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"
static_assert(offsetof(Context, scratch) + sizeof(Scratch) == Context::size);
#pragma GCC diagnostic pop

} // namespace BlurM
