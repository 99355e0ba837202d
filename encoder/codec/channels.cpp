/*
 * Programs the hardware's channels and search registers by writing words through hw, and keeps no
 * state of its own, so a word holds its value until something overwrites it. The program functions
 * skip what a frame lacks, such as chroma or compression, and leave those words as they are. The
 * reset and switch-off functions therefore have to come before them in a run, or settings of an
 * earlier frame would still apply.
 */
#include "encoder/codec/channels.h"

#include "arch/round_up.h"
#include "encoder/registers.h"
#include "encoder/window.h"

#include <algorithm>
#include <array>

namespace {

namespace reg = encoder_reg;
namespace dma = encoder_reg::dma;

void programPlane(std::uint32_t channel, std::uint32_t address, std::uint32_t stride,
                  std::uint32_t x, std::uint32_t y, const PICMGMT_COMPRESSED_PLANE& plane,
                  const SourceFormat& format) {
    namespace source = dma::source;
    hw::write(channel + source::format,
              source::pixelFormat(format.pixelFormat) | source::packing(format.packing));
    hw::write(channel + source::address, address);
    hw::write(channel + source::stride, format.isCompressed ? plane.stride : stride);
    // The plane's own offsets are added for plain pictures too, so they have to be 0 there unless
    // a shift is meant.
    hw::write(channel + source::origin,
              source::x(x + plane.xOffset) | source::y(y + plane.yOffset));
    if (format.isCompressed) {
        hw::write(channel + source::header, plane.header);
        hw::write(channel + source::body, plane.header + plane.bodyOffset);
        const std::uint32_t usual =
            channel == dma::lrmeSource ? 0 : 0x400; // only the pipe's have it
        // For example, a pipe plane of mode 1 and format 2 in a huge picture adds 0x400, 0x100, 4
        // and 2 to the compressed bit, 0x506 in all. The search's channel gets 0x106.
        hw::write(channel + source::compression,
                  source::compressed(1) | usual | (plane.mode & 1) << 8 |
                      std::uint32_t{format.isHuge} << 2 | (plane.format & 3));
    }
    // Switched on last, when address, format and compression are in place.
    hw::write(channel + dma::control, dma::enabled);
}

void programLuma(std::uint32_t channel, const MIREL_PICMGMT_PARAMS& picture,
                 const SourceFormat& format) {
    programPlane(channel, picture.sourceLuma, picture.sourceLumaStride, picture.sourceX,
                 picture.sourceY, picture.compressedLuma, format);
}

} // namespace

// With a height of 68 and a contextHeight of 32, the run at row 0 has 68 rows left, not fewer than
// 38, and takes 32. The run at row 32 has 36 left, fewer than 38, and takes them all. A
// contextHeight of 0 means one run for everything. The sum is made in 64 bits so that a huge
// contextHeight can't wrap, but startRow must not exceed height. Rounding can give more rows than
// are left: 35 become 36.
std::uint32_t contextRows(std::uint32_t height, std::uint32_t startRow,
                          std::uint32_t contextHeight) {
    const std::uint32_t left = height - startRow;
    const std::uint32_t rows =
        contextHeight == 0 || left < std::uint64_t{contextHeight} + 6 ? left : contextHeight;
    return arch::round_up(rows, 4);
}

// --- resets ---

void resetSourceChannels() {
    // programPlane writes this word for compressed planes only, so without the reset a plain frame
    // would inherit the setting of a compressed one.
    for (const std::uint32_t channel : {dma::lrmeSource, dma::sourceLuma, dma::sourceChroma})
        hw::write(channel + dma::source::compression, 0x400);
}

void resetPipe() {
    hw::pulse(reg::reset::control, reg::reset::pipe);
    for (const std::uint32_t word :
         {dma::sourceChroma, 0x1190110u, 0x1190114u, 0x1190150u, 0x1190154u, 0x1190190u, 0x1190194u,
          0x1190198u, 0x119019Cu, 0x11901D0u, 0x11901D4u, 0x11901D8u, 0x11901DCu, 0x1190250u,
          0x119025Cu, reg::common::startRow})
        hw::write(word, 0);
    // What the run before had switched on, perhaps another client's, for the other codec.
    for (const std::uint32_t word :
         {dma::sourceLuma + dma::source::order, dma::sourceChroma + dma::source::order,
          dma::reconChroma, dma::reconChromaLsb, reg::input::mode, reg::input::qp,
          reg::input::subsampling, reg::input::depths, reg::input::rangeScale,
          reg::motion::searchFlags, reg::motion::fineVectors[0], reg::motion::fineVectors[1]})
        hw::write(word, 0);
    hw::clear(reg::input::start, 2);
    hw::clear(reg::input::control, 2);
}

void doWithoutRecords(bool isSo) {
    constexpr std::uint32_t without = 2;
    // Writes the bit both ways, so a run that wants the records gets them back after one that did
    // without.
    hw::change(reg::input::records, without, isSo ? without : 0);
}

// Goes over every slot, not just those in use, because programReference touches only the slot it
// is given. A run with fewer references than the last would otherwise keep old ones switched on.
void resetReferenceSlots(bool hasSecondMotionUnit) {
    for (std::uint32_t slot = 0; slot < reg::referenceSlots; ++slot) {
        for (const std::uint32_t first : {reg::common::references.first, 0x117000Cu, 0x119000Cu,
                                          0x11E000Cu, 0x11E400Cu, 0x11E4118u, 0x11E800Cu})
            hw::write(first + 4 * slot, 0);
        hw::write(dma::referenceLuma[slot], dma::idle);
        hw::write(dma::referenceChroma[slot], dma::idle);
        hw::write(dma::referenceChromaLsb[slot], dma::idle);
        // The second unit's registers are left alone when it has no part in the session.
        if (!hasSecondMotionUnit) continue;
        for (const std::uint32_t word : {reg::motion::unitReferences, reg::motion::startVectors})
            hw::write(reg::motion::units[1] + word + 4 * slot, 0);
    }
}

void resetSearch() {
    hw::pulse(reg::reset::control, reg::reset::lrme);
    hw::write(dma::lrmeSource + dma::source::order, 0);
    for (std::uint32_t slot = 0; slot < reg::referenceSlots; ++slot) {
        hw::write(reg::lrme::references[slot], 0);
        hw::write(dma::lrmeReference[slot], dma::idle);
    }
    for (std::uint32_t channel = 0; channel < dma::lrmeResultsOut.count; ++channel)
        hw::write(dma::lrmeResultsOut[channel], 0);
}

void switchOffReconstruction(const MIREL_VIDEO_PARAMS& video) {
    // The level sits from bit 9 up, as in programReconstruction, but the other bits differ: level
    // 1 gives 0x302 here and 0x703 there.
    if (video.PipeFlags.compressedReferences)
        hw::write(dma::reconLuma + dma::recon_luma::compression,
                  std::uint32_t{video.PipeFlags.compressionLevel} << 9 | 0x102);
    for (const std::uint32_t channel : {dma::reconLuma, dma::reconChroma, dma::reconChromaLsb})
        hw::write(channel, 0);
}

void switchOffSearch() {
    hw::write(dma::lrmeSource, dma::idle);
    hw::write(dma::lrmeScaled, 0);
    // No search will run, so its completion must not be waited for through this interrupt.
    hw::clear(reg::common::interruptEnable, reg::common::done::lrme);
}

// --- the motion search ---

void setVectorLambdas(std::uint32_t full, std::uint32_t sub) {
    // The last four words take ever narrower values, so the cost is capped instead of cut: a sub
    // of 5000 is written as 5000, 4095, 1023 and 255. Cutting off the high bits could make a dear
    // vector look cheap. The value for whole samples isn't capped here, so the caller has to keep
    // it in range.
    for (std::uint32_t lane = 0; lane < reg::motion::lanes.count; ++lane)
        hw::writeWords(reg::motion::lanes[lane],
                       std::array{full, full, full, std::min(sub, 0x3FFFu), std::min(sub, 0xFFFu),
                                  std::min(sub, 0x3FFu), std::min(sub, 0xFFu)});
}

void setSearchWindows(std::uint32_t first, std::uint32_t second) {
    for (std::uint32_t lane = 0; lane < reg::motion::lanes.count; ++lane) {
        // Only the last of these five words varies; the second window has a register apart from
        // them. Each lane gets the same pair.
        hw::writeWords(reg::motion::lanes[lane] + reg::motion::windows,
                       std::array{0x40u, 0xC0u, 0xC0u, 0x3FFFFu, first});
        hw::write(reg::motion::lanes[lane] + reg::motion::window2, second);
    }
}

// --- channels ---

void placePipeChannels() {
    static constexpr hw::Word words[] = {
        {0x1120008, 0x00000C0}, {0x1120084, 0x0C00140}, {0x1120088, 0x0C000C0},
        {0x1130308, 0x2F60028}, {0x1130304, 0x0780070}, {0x1120A44, 0x3A00010},
        {0x1120A48, 0x2B40003}, {0x1120A84, 0x3B00010}, {0x1120A88, 0x2B70006},
        {0x1120AC4, 0x3C00010}, {0x1120AC8, 0x2BD0008}, {0x1120B04, 0x3D00010},
        {0x1120B08, 0x2C50003}, {0x1130384, 0x1100008}, {0x1130388, 0x33C0003},
        {0x1130604, 0x1A80008}, {0x1130608, 0x3630006}, {0x1130644, 0x1B00010},
        {0x1130648, 0x3690008}, {0x1130704, 0x1D00008}, {0x1130708, 0x3790003},
        {0x1130004, 0x0000008}, {0x1130008, 0x2D00006},
    };
    hw::writeAll(words);
}

void placeSearchChannels() {
    // The two words at 0x1130004 and 0x1130008 are in the pipe's table as well, with the same
    // values, so the order of the two calls doesn't matter. A change to one table has to be made
    // in the other.
    static constexpr hw::Word words[] = {
        {0x11205C8, 0x240000F}, {0x1120608, 0x24F000F}, {0x1120648, 0x25E000F},
        {0x1120688, 0x26D000F}, {0x1130004, 0x0000008}, {0x1130008, 0x2D00006},
        {0x1120104, 0x20000C0}, {0x1120108, 0x18000C0},
    };
    hw::writeAll(words);
}

void placeSearchResultChannels() {
    for (std::uint32_t i = 0; i < dma::lrmeResultsIn.count; ++i) {
        // Each channel's place lies 16 units after the one before, counted from bit 16, and 4
        // units in the second word. Channel 1 thus gets 0x2D00010 and 0x2800004.
        hw::write(dma::lrmeResultsIn[i] + dma::placement, 0x2C00010 + (i << 20));
        hw::write(dma::lrmeResultsIn[i] + dma::placement2, 0x27C0004 + (i << 18));
    }
}

// Address and size go in before the channel is enabled, so it can't start on the values of an
// earlier run.
void openChannel(std::uint32_t channel, std::uint32_t address, std::uint32_t size) {
    hw::write(channel + dma::address, address);
    hw::write(channel + dma::size, size);
    hw::write(channel + dma::control, dma::enabled);
}

void closeChannel(std::uint32_t channel) {
    hw::write(channel + dma::size, 64);
    hw::write(channel + dma::control, 0);
}

void programSource(const MIREL_PICMGMT_PARAMS& picture, const SourceFormat& format) {
    programLuma(dma::sourceLuma, picture, format);
    // Without chroma the channel isn't touched; resetPipe has already zeroed its first word.
    if (format.chromaFormat == 0) return;
    // The origin is given in luma samples and halved where chroma is coarser. From (64, 32),
    // format 1 gives (32, 16), format 2 gives (32, 32) and format 3 keeps (64, 32).
    programPlane(dma::sourceChroma, picture.sourceChroma, picture.sourceChromaStride,
                 picture.sourceX >> (format.chromaFormat < 3),
                 picture.sourceY >> (format.chromaFormat < 2), picture.compressedChroma, format);
}

void programSearchSource(const MIREL_PICMGMT_PARAMS& picture, const SourceFormat& format) {
    // programPlane leaves this word alone for a plain picture, and for a compressed one it writes
    // the whole word itself.
    if (!format.isCompressed) hw::write(dma::lrmeSource + dma::source::compression, 0x400);
    programLuma(dma::lrmeSource, picture, format);
}

void programReference(std::uint32_t slot, const PICMGMT_REFERENCE_LIST& list, std::uint32_t index,
                      const PictureLayout& layout, std::uint32_t compressionWord) {
    namespace word = dma::reference_luma;
    const std::uint32_t luma = dma::referenceLuma[slot];
    hw::write(luma, dma::enabled | dma::attributes(layout.attributes) | 0x10000000);
    // For compressed pictures the Lsb field holds the address that goes with headerStride, and the
    // Msb field that of the body. programReconstruction reads its fields the same way, so a
    // picture written there can be read here later.
    hw::write(luma + word::address,
              layout.isCompressed ? list.lumaLsb[index] : list.lumaMsb[index]);
    hw::write(luma + word::stride, layout.isCompressed ? layout.headerStride : layout.lumaStride);
    if (layout.isCompressed) {
        hw::write(luma + word::body, list.lumaMsb[index]);
        hw::write(luma + word::bodyEnd, list.lumaMsb[index] + layout.bodySize);
        hw::write(luma + word::compression, compressionWord);
    }
    // The size word of a chroma channel carries the stride. With a stride of 0 the channel stays
    // idle, as resetReferenceSlots left it.
    if (layout.chromaStride != 0)
        openChannel(dma::referenceChroma[slot], list.chromaMsb[index], layout.chromaStride);
}

void programReconstruction(const MIREL_PICMGMT_PARAMS& picture, const PictureLayout& layout,
                           const std::uint32_t (&resume)[2]) {
    namespace word = dma::recon_luma;
    const std::uint32_t luma = dma::reconLuma, body = picture.reconstructedLumaMsb;
    hw::write(luma + word::address, layout.isCompressed ? picture.reconstructedLumaLsb : body);
    hw::write(luma + word::stride, layout.isCompressed ? layout.headerStride : layout.lumaStride);
    hw::write(luma, dma::enabled | dma::attributes(layout.attributes));
    if (layout.isCompressed) {
        hw::write(luma + word::body, body);
        hw::write(luma + word::bodyEnd, body + layout.bodySize);
        // Only compressed luma has these words, so `resume` has no effect on a plain picture.
        hw::writeWords(luma + word::resume, resume);
        hw::write(luma + word::compression, layout.compressionLevel << 9 | 0x503);
    }
    if (layout.chromaStride != 0)
        openChannel(dma::reconChroma, picture.reconstructedChromaMsb, layout.chromaStride);
}

// Both channels share one buffer, and only their row offsets differ, so a run can read the rows
// that the last one left while it writes its own elsewhere. The offsets and the stride are written
// even when they are 0, which clears those of a resumed run, and they precede openChannel because
// that enables the channel.
void programNeighbours(std::uint32_t readChannel, std::uint32_t writeChannel,
                       const NeighbourBuffer& buffer) {
    hw::write(readChannel + dma::rowOffset, buffer.readOffset);
    hw::write(writeChannel + dma::rowOffset, buffer.writeOffset);
    for (const std::uint32_t channel : {readChannel, writeChannel}) {
        hw::write(channel + dma::rowStride, buffer.rowStride);
        openChannel(channel, buffer.address, buffer.size);
    }
}
