#pragma once

#include "arch/round_up.h"
#include "encoder/records/picture_management.h"

#include <cstdint>

// The DMA channels, resets and measures that both codecs' runs have. Rows are of macroblocks.

/// The rows of a run that begins at `startRow`, in whole fours. A rest of fewer than six is added
/// to the run before it. Each codec has a least height of its own on top of this.
std::uint32_t contextRows(std::uint32_t height, std::uint32_t startRow,
                          std::uint32_t contextHeight);
/// For the units that count rows in nine bits. They take 0 for all that are left.
constexpr std::uint32_t narrowRows(std::uint32_t rows) { return rows < 512 ? rows : 0; }
/// The row at which a search that has covered the picture stands.
constexpr std::uint32_t lastSearchRow(std::uint32_t height) {
    return arch::round_up(height, 4) - 1;
}

// --- resets ---

void resetSourceChannels();
/// The pipe's reset line, and what its first stages keep of the last run.
void resetPipe();
/// Whether the input stage works without the firmware's records of blocks.
void doWithoutRecords(bool isSo);
void resetReferenceSlots(bool hasSecondMotionUnit);
/// The search's reset line, its references and its result channels.
void resetSearch();
/// For frames that no other refers to: bLargeFrame, or where the host has lent no place.
void switchOffReconstruction(const MIREL_VIDEO_PARAMS& video);
/// For bLargeFrame.
void switchOffSearch();

// --- the motion search ---

/// What vectors cost, in whole samples and in parts of one.
void setVectorLambdas(std::uint32_t full, std::uint32_t sub);
void setSearchWindows(std::uint32_t first, std::uint32_t second);

// --- channels ---

/// Where the channels' own buffers lie.
void placePipeChannels();
void placeSearchChannels();
void placeSearchResultChannels();

/// Switches on a channel of the plain layout.
void openChannel(std::uint32_t channel, std::uint32_t address, std::uint32_t size);
void closeChannel(std::uint32_t channel);

struct SourceFormat {
    std::uint32_t chromaFormat; ///< chroma_format_idc
    std::uint32_t pixelFormat;
    std::uint32_t packing;
    bool isCompressed;
    bool isHuge = false; ///< beyond 4096 samples both ways: its compressed planes lie differently
};
/// Luma and chroma for the pipe.
void programSource(const MIREL_PICMGMT_PARAMS& picture, const SourceFormat& format);
/// Luma for the search, switched on.
void programSearchSource(const MIREL_PICMGMT_PARAMS& picture, const SourceFormat& format);

/// How reconstructed pictures lie in memory.
struct PictureLayout {
    std::uint32_t lumaStride;
    std::uint32_t chromaStride; ///< 0: there is no chroma
    std::uint32_t attributes;   ///< of the luma channels
    bool isCompressed;
    std::uint32_t headerStride; ///< the next three are for compressed luma
    std::uint32_t bodySize;
    std::uint32_t compressionLevel;
};
void programReference(std::uint32_t slot, const PICMGMT_REFERENCE_LIST& list, std::uint32_t index,
                      const PictureLayout& layout, std::uint32_t compressionWord);
/// `resume` tells a compressed picture where to go on.
void programReconstruction(const MIREL_PICMGMT_PARAMS& picture, const PictureLayout& layout,
                           const std::uint32_t (&resume)[2]);

/// What macroblocks leave for the rows below them: written by one run, read by the next.
struct NeighbourBuffer {
    std::uint32_t address;
    std::uint32_t size;
    std::uint32_t rowStride = 0; ///< these are for a resumed run
    std::uint32_t readOffset = 0;
    std::uint32_t writeOffset = 0;
};
void programNeighbours(std::uint32_t readChannel, std::uint32_t writeChannel,
                       const NeighbourBuffer& buffer);
