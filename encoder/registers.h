#pragma once
// The encoder's registers, for the firmware and for the model of the hardware. All are 32 bits
// wide; addresses are offsets in the encoder's register window. Words that only tune the hardware
// stand in tables beside the code that writes them.
//
// A frame passes the low-resolution search, the pipe and the transcode stage. Each stage takes its
// registers when it starts, so that the next frame may be programmed while it runs.

#include "arch/field.h"

#include <cstdint>

namespace encoder_reg {

using arch::Field;

/// Like registers or blocks at a fixed distance.
struct Array {
    std::uint32_t first;
    std::uint32_t count;
    std::uint32_t stride = 4;

    constexpr std::uint32_t operator[](std::uint32_t index) const { return first + index * stride; }
};

constexpr std::uint32_t referenceSlots = 4;
constexpr std::uint32_t go = 3; ///< what starts a unit, in its source-go word

// Sources of the interrupt controller. The sub-processors' are in `mcpu::units`.
namespace source {
constexpr std::uint32_t avcPipeDone = 1;
constexpr std::uint32_t avcTranscodeDone = 3;
constexpr std::uint32_t avcTranscode = 14;
constexpr std::uint32_t lrmeDone = 15;
constexpr std::uint32_t hevcPipeDone = 16;
constexpr std::uint32_t hevcTranscodeDone = 17;
constexpr std::uint32_t hevcTranscode[2] = {23, 25};
constexpr std::uint32_t hevcTranscodeThreshold[2] = {26, 27};
constexpr std::uint32_t decompressionError = 29;
constexpr std::uint32_t piodma = 32;
} // namespace source

// Setting a bit ends what the block is doing and clears its status. Its settings stay.
namespace reset {
constexpr std::uint32_t control = 0x1050000;
constexpr std::uint32_t options = 0x1050004;
constexpr std::uint32_t lrme = 1 << 3;
constexpr std::uint32_t pipe =
    1 << 4; ///< also clears the gates, the header FIFO, compressed planes
constexpr std::uint32_t avcTranscode = 1 << 5;
constexpr std::uint32_t hevcTranscode = 1 << 6;
constexpr std::uint32_t chip = 7 << 7; ///< any of the three: all stages
constexpr std::uint32_t avcTranscodeDma = 1 << 10;
constexpr std::uint32_t hevcTranscodeDma = 1 << 11;
} // namespace reset

// Words that several blocks have.
namespace size { // in macroblocks
constexpr Field width{0, 13}, height{16, 13};
}
namespace reference { // describes what a reference slot holds
constexpr std::uint32_t valid = 0xC0000000;
constexpr Field list{0}, index{16, 4}, globalMotion{20, 9}, active{31};
} // namespace reference
namespace weight { // three words a slot: luma, Cb, Cr
constexpr Field factor{0, 8}, offset{16, 10};
}

namespace common {
constexpr std::uint32_t control = 0x1110000; ///< `format`
namespace format {
constexpr Field hevc{0}, deepLuma{1}, deepChroma{2}, wide{4}, always{6}, sliceType{8, 2},
    chromaFormat{10, 2}, searchRange{12, 3}, monochrome{15};
}
constexpr std::uint32_t pictureSize = 0x1110004; ///< `size`
constexpr std::uint32_t lrmePictureSize =
    0x1110008; ///< `size`, not less one: the search goes by it
constexpr Array references{0x111000C, referenceSlots};
constexpr std::uint32_t version = 0x1110100;
constexpr std::uint32_t versionValue = 0x00010000;
constexpr std::uint32_t startRowByte = 0x1110108;
constexpr std::uint32_t rows = 0x111010C; ///< of a run, 9 bits; 0: see `rowsWide`
constexpr std::uint32_t lrmeMode = 0x1110110;
constexpr std::uint32_t startRow = 0x1110114; ///< of the pipe's run, for both codecs
constexpr std::uint32_t rowsWide = 0x1110118;
constexpr std::uint32_t lrmeStart = 0x111011C; ///< `start`; the search begins with this write
constexpr std::uint32_t pipeStart = 0x1110120; ///< `pipe_start`
constexpr std::uint32_t avcTranscodeStart =
    0x1110124; ///< `start`, before the unit's source-go word
constexpr std::uint32_t hevcTranscodeStart = 0x1110128; ///< the same
namespace start {
constexpr Field run{0}, context{1};
}
namespace pipe_start {
constexpr Field run{0}, lrmeContext{1}, context{2}, separateLrme{3};
}
constexpr std::uint32_t pipeStop = 0x111012C;
constexpr std::uint32_t transcodeStop = 0x1110130;
constexpr std::uint32_t interPreset = 0x1110134;
constexpr std::uint32_t interruptEnable = 0x1110138; ///< `done`
constexpr std::uint32_t interruptStatus = 0x111013C; ///< `done`; ones clear
namespace done {
constexpr std::uint32_t lrme = 1 << 1, avcPipe = 1 << 2, avcTranscode = 1 << 3, hevcPipe = 1 << 5,
                        hevcTranscode = 1 << 6;
}
constexpr std::uint32_t pipeEnable = 0x1110150; ///< before each run's other words
} // namespace common

// DMA channels, and the words within them.
namespace dma {
constexpr std::uint32_t enabled = 0x80000001, idle = 0x80000000;
constexpr Field on{0}, attributes{16, 8};

/// Most channels.
constexpr std::uint32_t control = 0x00, placement = 0x04, placement2 = 0x08, address = 0x0C;
constexpr std::uint32_t size = 0x10, stride = 0x10;

/// Source pictures are lines of luma, and lines of Cb and Cr in turn.
constexpr std::uint32_t sourceLuma = 0x1120000, sourceChroma = 0x1120080, lrmeSource = 0x1120100;
namespace source {
constexpr std::uint32_t format = 0x0C, address = 0x10, stride = 0x14, header = 0x18, body = 0x1C,
                        compression = 0x20, origin = 0x24, progress = 0x28, order = 0x40;
constexpr Field pixelFormat{8, 8}, packing{16, 8}; ///< of `format`
constexpr std::uint32_t eightBit420 = 20;
constexpr Field compressed{31};      ///< of `compression`
constexpr Field x{0, 16}, y{16, 16}; ///< of `origin`, in samples of one component
constexpr Field lastRow{16, 16};     ///< of `progress`: the last macroblock row that is done
} // namespace source
constexpr std::uint32_t pipeProgress = sourceLuma + source::progress;
constexpr std::uint32_t lrmeProgress =
    lrmeSource + source::progress; ///< ends at a multiple of 4, less 1

/// Reconstructed pictures lie macroblock by macroblock: 256 bytes of luma in one plane, 128 of Cb
/// and Cr in turn in the other. A stride is the distance of two rows of macroblocks, and a picture
/// is read as a reference with the stride that it was written with.
constexpr Array referenceLuma{0x1120180, referenceSlots, 0x40};
namespace reference_luma {
constexpr std::uint32_t address = 0x08, stride = 0x0C, body = 0x10, bodyEnd = 0x14,
                        compression = 0x18;
}
constexpr Array referenceChroma{0x11203C0, referenceSlots, 0x40};
constexpr Array referenceChromaLsb{0x11204C0, referenceSlots, 0x40};
constexpr std::uint32_t reconLuma = 0x1130240;
namespace recon_luma {
constexpr std::uint32_t address = 0x04, stride = 0x08, body = 0x0C, bodyEnd = 0x10, resume = 0x14,
                        resume2 = 0x18, compression = 0x2C;
}
constexpr std::uint32_t reconChroma = 0x1130300, reconChromaLsb = 0x1130340;

/// Scaled pictures lie in blocks of 16 by 16 in the same way. An address of 0 is no picture.
constexpr std::uint32_t lrmeScaled = 0x1130000; ///< its address is that of the run's first row
constexpr Array lrmeReference{0x11205C0, referenceSlots, 0x40};
constexpr Array lrmeResultsIn{0x11206C0, 8, 0x40}, lrmeResultsOut{0x1130040, 8, 0x40};
constexpr std::uint32_t contextCount = 0x14, contextOffset = 0x1C; ///< each + 4 for context 1

/// The pipe leaves its symbols in entropy buffers, a row in each in turn, and the transcode stage
/// takes them from there. Both need address and size.
constexpr Array avcEntropyOut{0x11303C0, 4, 0x40}, avcEntropyIn{0x11208C0, 4, 0x40};
constexpr Array hevcEntropyOut{0x11304C0, 2, 0x40}, hevcEntropyIn{0x11209C0, 2, 0x40};
constexpr std::uint32_t entropyBytesPerMacroblock = 912; ///< at most

/// They begin at multiples of 64. Nothing is written beyond the size, but all bytes are counted.
constexpr std::uint32_t avcBitstream = 0x1130540;
constexpr Array hevcBitstream{0x1130580, 2, 0x40};
constexpr std::uint32_t threshold = 0x18, written = 0x1C;

constexpr std::uint32_t colocatedIn = 0x1120A40, colocatedOut = 0x1130380;
constexpr std::uint32_t neighbourInfoIn = 0x1120A80, neighbourInfoOut = 0x1130600;
constexpr std::uint32_t neighbourPixelsIn = 0x1120AC0, neighbourPixelsOut = 0x1130640;
constexpr std::uint32_t rowStride = 0x14, rowOffset = 0x18; ///< of the neighbour channels
constexpr std::uint32_t avcNeighbourDataIn = 0x1120B40, avcNeighbourDataOut = 0x1130680;
constexpr std::uint32_t hevcNeighbourDataIn = 0x1120B80, hevcNeighbourDataOut = 0x11306C0;
constexpr std::uint32_t firmwareData = 0x1120B00, recordSize = 0x18;
constexpr std::uint32_t statistics = 0x1130700;
} // namespace dma

// The low-resolution search.
namespace lrme {
constexpr std::uint32_t sourceGo = 0x1150100;
constexpr std::uint32_t startRow = 0x1150104, rows = 0x1150108, pictureSize = 0x115010C;
constexpr std::uint32_t mode = 0x1150110;
constexpr Field hevc{0}, deep{2}, sliceType{4, 2}, searchRange{16, 3};
constexpr Array references{0x1150114, referenceSlots}; ///< `reference::active`
constexpr Array inverseWeights{0x1150124, referenceSlots};
constexpr Array lambdas{0x1150134, 16}; ///< four kinds, each for the four slots
constexpr std::uint32_t enable = 0x1150174;
/// The scaled picture's histogram. What fills it up to whole blocks of 16 by 16 counts as black.
constexpr Array histogram{0x115019C, 256};
/// Sums of the macroblocks' vectors into the first two references, in samples of the scaled
/// picture.
constexpr Array sumX{0x115059C, 2}, sumY{0x11505A4, 2}, vectors{0x11505AC, 2};
constexpr Array candidates[2] = {{0x11505B4, 8}, {0x11505D4, 8}}; ///< the commonest first
constexpr Field sumXBits{0, 21}, sumYBits{0, 20}, vectorsBits{0, 14};
constexpr Field candidateX{0, 7}, candidateY{8, 6}, candidateCount{16, 14};
} // namespace lrme

// The sub-processors. After `pipeStart` the pipe waits for its input stage: for `run` in the
// control word of `mbInput`, or for `go` in `inputGo`. Firmware that starts no sub-processors
// writes the latter last of all.
namespace mcpu {
enum Id : std::uint32_t {
    mbInput,
    intraEst,
    motionEst,
    modeDecision,
    reconLuma,
    reconChroma,
    cavlc,
    md5,
    rcr5,
    bef5,
    seb5,
    count
};
struct Unit {
    std::uint32_t instructions, data, dataSize, registers, source;
    std::uint32_t
        gate; ///< with 1 there, the unit's stage waits until the unit runs the codec's program
};
constexpr Unit units[count] = {
    {0x1160000, 0x1164000, 0x4000, 0x1168000, 4, 0x117027C},
    {0x1240000, 0x1241000, 0x1000, 0x1242000, 5, 0x124A394},
    {0x1180000, 0x1184000, 0x3000, 0x1188000, 6, 0x11902B4},
    {0x1260000, 0x1261000, 0x1000, 0x1262000, 7, 0x126A114},
    {0x1280000, 0x1281000, 0x1000, 0x1282000, 8, 0x128A498},
    {0x12A0000, 0x12A1000, 0x1000, 0x12A2000, 9, 0x12AA724},
    {0x12C0000, 0x12C4000, 0x1000, 0x12C8000, 13, 0x12DA10C},
    {0x1320000, 0x1324000, 0x2000, 0x1328000, 18, 0x1330954},
    {0x1360000, 0x1364000, 0x2000, 0x1368000, 20, 0x1370A04},
    {0x1380000, 0x1384000, 0x1800, 0x1388000, 21, 0x1390274},
    {0x13C0000, 0x13C4000, 0x2000, 0x13C8000, 22, 0x13D034C},
};
constexpr std::uint32_t control = 0x08, request = 0x0C, request2 = 0x10;
constexpr std::uint32_t status = 0x14, event = 0x2C;                     ///< ones clear the status
constexpr std::uint32_t halt = 0, run = 1, initialise = 3, bypass = 0xE; ///< of `control`
constexpr std::uint32_t fifoPush = 1 << 3; ///< in `request`, and in `status` when it is done

constexpr std::uint32_t inputGo = 0x1170100;

/// The first word of a program. Slot 0 is for H.264, 1 and 2 are for H.265.
constexpr std::uint32_t programLabel(std::uint32_t unit, std::uint32_t slot) {
    return 0x4D430000 | unit << 8 | slot;
}

/// A word of a unit's data memory.
constexpr std::uint32_t word(Id unit, std::uint32_t index) { return units[unit].data + 4 * index; }

/// Words that both codecs' programs have. Results count one run and are written at its end.
constexpr std::uint32_t features = word(mbInput, 0);
constexpr Field noIntraInInterSlices{9};
constexpr std::uint32_t blocksPerSlice = word(mbInput, 2); ///< 0: the map decides
constexpr std::uint32_t varianceSum = word(mbInput, 3);    ///< result: of the macroblocks' luma
constexpr std::uint32_t sliceCount = word(mbInput, 46);    ///< below 2 the map isn't read
constexpr Array sliceMap{word(mbInput, 47), 64};           ///< a byte for each row of the picture
} // namespace mcpu

// The pipe's stages, one behind the other. The model knows few of these words: the others only tune
// the hardware.
namespace input { // takes the source picture
constexpr std::uint32_t start = 0x1170108, control = 0x117010C, mode = 0x1170110, qp = 0x117011C;
constexpr std::uint32_t subsampling = 0x1170120,
                        depths = 0x1170124; ///< from the source's to the stream's
constexpr std::uint32_t rangeScale = 0x1170128, rangeOffsets = 0x117012C;
constexpr std::uint32_t meanVariance = 0x117013C;
constexpr std::uint32_t records = 0x1170270; ///< of the firmware's for each block
} // namespace input
namespace motion { // the second unit is for global motion
constexpr std::uint32_t sourceGo = 0x1190100, rows = 0x1190108;
constexpr std::uint32_t colocated = 0x119025C, slice = 0x1190268, sliceExtension = 0x119026C;
constexpr std::uint32_t searchFlags = 0x11902A0;
constexpr Array lanes{0x1190300, referenceSlots, 0x100}; ///< each begins with its lambdas
constexpr std::uint32_t windows = 0x1C, window2 = 0xD0;  ///< within a lane
constexpr Array inverseWeights{0x11903D4, referenceSlots, 0x100};
constexpr Array fineVectors{0x11903DC, 2, 0x100}; ///< where to begin, by global motion
constexpr std::uint32_t units[2] = {0x11E0000, 0x11F0000};
/// Within a unit. The second half refines what the first has found.
constexpr std::uint32_t unitReferences = 0xC, refinement = 0x4000, startVectors = 0x4118;
} // namespace motion
namespace decision { // how H.265 codes each block
constexpr std::uint32_t references = 0x133003C, satdScaling = 0x1330208;
constexpr std::uint32_t squaredLambdas = 0x1330218, lambdas = 0x133026C, chromaLambdas = 0x13302C0;
constexpr Array costTables[] = {{0x13302D4, 140}, {0x1330524, 9}, {0x1330554, 25}, {0x13305BC, 5}};
constexpr std::uint32_t intraModes = 0x1330504;
constexpr std::uint32_t intraShapes = 0x1330548, interShapes = 0x133054C, skipShapes = 0x1330550;
constexpr std::uint32_t predictions = 0x13305B8, blockSizes = 0x13305D0, blockCosts = 0x13305D4;
constexpr Array scaling4x4{0x13305E8, 2, 0x40}, scaling8x8{0x1330668, 2, 0x100};
constexpr Array scalingOfDc{0x133086C, 2}, chromaWeights{0x1330878, 4, 8};
constexpr std::uint32_t qp = 0x1330898, blockQps = 0x133089C;
constexpr std::uint32_t mergeCandidates = 0x13308B0, presets = 0x13308B8;
constexpr std::uint32_t singleReferencePreset = presets + 4 * 4;
constexpr std::uint32_t bypassShapes = 0x1330938, options = 0x133093C, pcmOption = 0x1330940;
} // namespace decision
namespace reconstruction {
constexpr std::uint32_t sourceGo = 0x1350200, gate = 0x1350234;
}
namespace residual {
constexpr std::uint32_t options = 0x1370208, lambdas = 0x137020C, costs = 0x1370214;
constexpr std::uint32_t blockMasks = 0x1370444, blockSizes = 0x1370454;
} // namespace residual
namespace loop_filter { // deblocking, then the offsets of samples
constexpr std::uint32_t blockMask = 0x139020C, offsetLimits = 0x1390210, lambdas = 0x1390214;
constexpr std::uint32_t offsetCosts = 0x139022C, offsetSwitches = 0x139025C,
                        offsetEnable = 0x1390264;
constexpr std::uint32_t sourceGo = 0x13B0200, enable = 0x13B020C, typeMasks = 0x13B0210;
} // namespace loop_filter

namespace avc {
/// The pipe words. The transcode stage has a copy of its own.
constexpr std::uint32_t pipe = 0x120A000, transcodeCopy = 0x12EA000, pipeWords = 32;
constexpr std::uint32_t options = 0x00, PicSizeInMbs = 0x04, profile = 0x08, ContextHeight = 0x0C;
constexpr std::uint32_t SPS = 0x10, PPS = 0x14, SliceHeader = 0x18, SkipDirectEnable = 0x1C;
constexpr Array references{0x20, referenceSlots};  ///< `reference`: the pipe goes by these
constexpr Array weights{0x30, referenceSlots, 12}; ///< `weight`
constexpr Array pictureOrder{0x60, referenceSlots};
constexpr std::uint32_t l0Count = 0x70, temporalDirect = 0x74;
namespace sps {
constexpr Field chromaFormat{0, 2}, transformBypass{2}, direct8x8{3}, profile{4, 2}, monochrome{6};
}
namespace pps {
constexpr Field cbQpOffset{0, 5}, crQpOffset{8, 5}, constrainedIntra{16}, transform8x8{17},
    weightedPred{18}, weightedBipred{20};
}
namespace slice {
constexpr Field type{0, 2}, directSpatial{2}, l0Minus1{4, 4}, l1Minus1{8, 4}, lumaDenom{12, 3},
    chromaDenom{16, 3}, qp{20, 6};
}
constexpr Field pSkip{0}, bDirect{1}; ///< of `SkipDirectEnable`

/// Intra 4x4, 8x8 and 16x16, on with bit 0. With all off, I slices are I_PCM.
constexpr Array intraModes{0x126A098, 3};
constexpr Array candidates{0x126A0A4, 25};
constexpr std::uint32_t DeblockControl = 0x12BA090;
constexpr Field deblockIdc{0, 2}, deblockAlpha{16, 4}, deblockBeta{20, 4};
/// Scaling lists of 4x4 blocks, column by column, each entry in the low byte of its word.
constexpr Array lumaScaling{0x128A0B4, 2, 0x40};   ///< intra, inter
constexpr Array chromaScaling{0x12AA0C0, 4, 0x40}; ///< intra Cb, inter Cb, intra Cr, inter Cr

/// Every run begins a slice. After `inputGo` the slice headers come from this FIFO, which takes
/// them word by word, each from a new word on, with preamble and first_mb_in_slice. One is enough;
/// each further one begins a slice at its macroblock.
constexpr std::uint32_t headerFifo = 0x12DA110, headerFifoWords = 1024;

/// Otherwise they come from the data memory of `cavlc`, every byte from its lowest bit on.
constexpr std::uint32_t nalHeader = mcpu::word(mcpu::cavlc, 16);
constexpr std::uint32_t headerBits = mcpu::word(mcpu::cavlc, 17);
constexpr Array headerBytes{mcpu::word(mcpu::cavlc, 18), 16}; ///< behind first_mb_in_slice
constexpr std::uint32_t preparedHeaderCount = mcpu::word(mcpu::cavlc, 34);
constexpr Array preparedHeaders{mcpu::word(mcpu::cavlc, 44), 16, 68}; ///< bits, then 64 bytes

/// Results, in the order of the coded-data header. Inter counts and sums include the skipped.
constexpr Array counters{mcpu::word(mcpu::cavlc, 0), 16};
enum Counter : std::uint32_t {
    intraCount = 0,
    interCount = 1,
    skippedCount = 3,
    bestInterSatd = 5,
    bestIntraSatd = 6,
    interNonSkippedSatd = 7,
    interSatd = 8,
    intraSatd = 9,
    cavlcHeaderBits = 12,
    cavlcResidualBits = 13,
    interQpSum = 14,
    intraQpSum = 15,
};
constexpr std::uint32_t varianceMax = mcpu::word(mcpu::mbInput, 4);
constexpr std::uint32_t varianceMin = mcpu::word(mcpu::mbInput, 5);
/// A bit for each inter macroblock without residual, in rows of whole words. With the switch a bit
/// stands for 2 by 2 of them. A frame's runs fill one map.
constexpr std::uint32_t halfSizeMap = mcpu::word(mcpu::reconChroma, 1);
constexpr Array zeroCbpMap{mcpu::word(mcpu::reconChroma, 43), 360};
} // namespace avc

// The status words of all transcode units. Ones clear; a unit goes on, and tells that it is done,
// only when its last report has been cleared. Bits 25 and 26 of its control word allow reports.
namespace transcode {
constexpr std::uint32_t error = 1 << 24, positionsReady = 1 << 25, sizesReady = 1 << 26;
enum Error : std::uint32_t { none, unsupported, noMemory, entropyOverflow, badSymbols };
} // namespace transcode

namespace avc_transcode {
constexpr std::uint32_t sourceGo = 0x12EA080; ///< the stage begins with this write
constexpr std::uint32_t control = 0x12EA088, status = 0x12EA08C;
constexpr std::uint32_t mode = 0x12EA090;
constexpr Field cabac{0};
constexpr std::uint32_t bytes = 0x12EA098, bins = 0x12EA09C;           ///< of the run
constexpr std::uint32_t errorCode = 0x12EA0AC, errorValue = 0x12EA0B0; ///< the register to blame
/// Where slices begin in the run's bytes. A report stays until the next one.
constexpr Array positions{0x12EA0B4, 17};
constexpr std::uint32_t positionCount = 0x12EA0F8;
constexpr std::uint32_t progress = 0x12EA114;
constexpr Field nextRow{0, 16};
} // namespace avc_transcode

// Pictures are coded in whole macroblocks, in coding tree blocks of 32.
namespace hevc {
constexpr std::uint32_t options = 0x1310000, PicSizeInMbs = 0x1310004, BitDepth = 0x1310008;
constexpr std::uint32_t SPS = 0x131000C, PPS = 0x1310010, SliceHeader = 0x131002C;
constexpr Array chromaQpOffsetList{0x1310014, 6};
constexpr std::uint32_t referenceCounts = 0x1310030, weighting = 0x1310034, qp = 0x1310038;
constexpr Array references{0x131003C, referenceSlots}; ///< `reference`: the pipe goes by these
constexpr Array pictureOrder{0x131004C, 35};
constexpr Array weights{0x13100D8, referenceSlots, 12}; ///< `weight`
namespace sps {
constexpr Field chromaFormat{0, 2}, minBlock{4, 2}, blockDepth{6, 2}, minTransform{8, 2},
    transformDepth{10, 2}, interHierarchy{12, 2}, intraHierarchy{14, 2}, pcm{17},
    strongSmoothing{28};
}
namespace pps {
constexpr Field cbQpOffset{0, 5}, crQpOffset{8, 5}, constrainedIntra{16}, transformSkip{17},
    qpDelta{18}, chromaQpOffsetList{19}, qpDeltaDepth{20, 2}, chromaQpOffsetDepth{22, 2},
    transquantBypass{24}, chromaQpOffsetsMinus1{28, 3}, wavefronts{31};
}
namespace slice {
constexpr Field dependent{0}, type{1, 2}, temporalMvp{3}, saoLuma{4}, saoChroma{5}, mvdL1Zero{6},
    signHiding{7}, cabacInit{8}, collocatedFromL0{9}, fiveMinusMergeCandidates{10, 3},
    chromaQpOffset{13};
}
constexpr Field l0Minus1{0, 4}, l1Minus1{4, 4}, collocatedIndex{16, 4}; ///< of `referenceCounts`
constexpr Field weightedPred{0}, weightedBipred{1}, lumaDenom{8, 3}, chromaDenomDelta{12, 4};

/// Scaling weights line by line: intra luma, intra chroma, inter luma, inter chroma.
constexpr Array scaling4x4{0x1370464, 4, 0x40}, scaling8x8{0x1370564, 4, 0x100};
constexpr std::uint32_t deblocking = 0x1390208;
constexpr Field deblockingOff{0}, deblockingAcrossSlices{1}, tcOffset{16, 4}, betaOffset{20, 4};

/// A segment begins with the run, where the slice map changes, and at every multiple of this.
constexpr std::uint32_t segmentRows = mcpu::word(mcpu::seb5, 18); ///< 0: no limit

/// Results. Counts are of 8x8 blocks; inter counts and sums include the skipped.
constexpr Array counters{mcpu::word(mcpu::seb5, 0), 30};
enum Counter : std::uint32_t {
    headerBits = 0,
    residualBits = 1,
    intraSatd = 7,
    interSatd = 8,
    intraCount = 9,
    interCount = 10,
    bestIntraSatd = 11,
    bestInterSatd = 12,
    skippedCount = 15,
};
constexpr std::uint32_t halfSizeMap = mcpu::word(mcpu::rcr5, 14);
constexpr Array zeroCbpMap{mcpu::units[mcpu::rcr5].data + 0xD00, 1088}; ///< as that of H.264
} // namespace hevc

// Two units, which take the run's rows of coding tree blocks in turn. They begin when both
// source-go words are written.
namespace hevc_transcode {
constexpr Array units{0x13F0000, 2, 0x400};
constexpr std::uint32_t sourceGo = 0x200, control = 0x204, status = 0x208;
constexpr std::uint32_t pictureSize = 0x20C, sequence = 0x210,
                        picture = 0x214; ///< `hevc::sps`, `pps`
constexpr std::uint32_t firstRow = 0x218, bytes = 0x220, referenceCounts = 0x224, bitDepth = 0x228;
constexpr std::uint32_t errorCode = 0x230, errorValue = 0x234;
/// Where segments begin in the run's joined bytes. Both units report in the words of unit 0.
constexpr Array positions{0x238, 17};
constexpr std::uint32_t positionCount = 0x27C;
/// The bytes of each of the unit's rows. The count grows row by row; the report comes at the unit's
/// end, and clearing it clears the count.
constexpr Array sizes{0x280, 128};
constexpr std::uint32_t sizeCount = 0x480;
/// Counts rows of macroblocks, each twice. Unit 0 counts one more when no sub-processor had a gate.
constexpr std::uint32_t rowsDone = 0x484;
constexpr Array state{0x488, 39}; ///< of unit 1: what a run that goes on with a slice begins with
constexpr std::uint32_t sliceWord = 0x524; ///< that of unit 1 serves both
constexpr std::uint32_t gate = 0x528;      ///< 0: no sub-processor holds the unit back
namespace slice {
constexpr Field saoLuma{8}, saoChroma{9}, type{10, 2}, mvdL1Zero{12}, qp{13, 6}, singleRows{19},
    mergeCandidates{20, 3}, cabacInit{23}, chromaQpOffset{24};
}
} // namespace hevc_transcode

// Copies the units' rows together.
namespace piodma {
constexpr std::uint32_t interruptStatus = 0x1060004; ///< ones clear
constexpr std::uint32_t interruptEnable = 0x1060008;
constexpr std::uint32_t done = 1, errors = 0x1E; ///< done: the transfer marked as the last
constexpr std::uint32_t badAddress = 1 << 1, overrun = 1 << 2, busError = 1 << 3;
constexpr std::uint32_t status = 0x106000C;
constexpr Field freeSlots{0, 6}, busy{31};
constexpr std::uint32_t destination = 0x1060044, source = 0x106004C, command = 0x1060054;
constexpr Field operation{0, 4}, last{4}, length{8, 22};
constexpr std::uint32_t copy = 5, cancel = 7; ///< after an error, nothing is copied until a cancel
} // namespace piodma

} // namespace encoder_reg
