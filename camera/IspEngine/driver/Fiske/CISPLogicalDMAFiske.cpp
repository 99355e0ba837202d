/*
 * Turns the settings of one DMA channel into register words and queues them on a
 * CISPRegActionFiske. The channel's entry in isp::map, looked up once by number, decides which
 * registers exist and which extras apply. The setters check and store values; nothing reaches the
 * action until Convert2HWAction, so a channel must be fully set up before that call. There Build
 * packs the channel's own block, and compression, companion and patch registers follow where the
 * channel has them. Dump2 goes through the same Build, so its script follows the same packing.
 */
#include "camera/IspEngine/driver/Fiske/CISPLogicalDMAFiske.h"

#include "arch/round_up.h"
#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPRegActionFiske.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/common/SysUtil.h"
#include "pellum/bundle/CFile.h"
#include "pellum/objects/CLogger.h"

namespace {

// Identifiers are plain unsigned integers, so the bound is checked before one indexes the map. The
// constructor comes through here too, while it binds channel_.
const isp::Channel& channel_of(_eISPHWFiskeDMAId idIn) {
    PELLUM_CHECK(ASSERT, idIn < ISPHWFiskeDMAId_MaxNbr);
    return isp::map.channels[idIn];
}

// Supplies the default configuration's word for a register offset, for bits that must keep their
// reset value because no setting covers them.
std::uint32_t reset_word(std::uint32_t offset) {
    return CIspHWRegConfigFiske::Default().Word(offset);
}

} // namespace

CISPLogicalDMAFiske::CISPLogicalDMAFiske(const char* name, CObject* parent, _eISPHWFiskeDMAId idIn,
                                         bool compEnIn)
    : CISPLogicalDMA(name, parent), dmaId(idIn), channel_(channel_of(idIn)), compEn(compEnIn) {
    // The same rule as in setCompEn: only a channel that the map marks as compressible may start
    // with compression on.
    if (compEn) PELLUM_CHECK(ASSERT, compressionSanityCheck(idIn));
    if (dmaId == isp::vision::patch_channel)
        PELLUM_MESSAGE(debugLevel_, "DMA (%d) is Patch DMA index %d\n", dmaId, 0);
}

bool CISPLogicalDMAFiske::compressionSanityCheck(_eISPHWFiskeDMAId id) {
    return channel_of(id).is_compressible;
}

// BuildLinear shifts a linear channel's size right by this amount, so with a shift of 4 a size of
// 4096 is written as 256.
unsigned int CISPLogicalDMAFiske::LinearSizeShiftGet(_eISPHWFiskeDMAId id) {
    return channel_of(id).unit_shift;
}

/// The small blocks behind a channel have identifiers too, but are programmed with their channel.
bool CISPLogicalDMAFiske::HasRegisters() const {
    // Convert2HWAction and Dump2 quietly skip a channel that fails this test, while GetDmaInfo
    // asserts it.
    return IsLinear() || isp::dma::layout_of(channel_) != nullptr;
}

void CISPLogicalDMAFiske::Enable(bool bEnabled) {
    CISPLogicalDMA::Enable(bEnabled);
    // Patch mode doesn't survive a disable: after enabling the channel again, SetupPatchDma has to
    // be called again, or ConvertPatch writes the off word.
    if (!bEnabled) patchDma.enabled = false;
}

void CISPLogicalDMAFiske::GetDmaInfo(unsigned int& regOffset, unsigned int& isSource) const {
    using namespace isp::dma;
    PELLUM_CHECK_TEXT(ASSERT, "0", HasRegisters());
    // The offset is that of the register holding the buffer address, not of the channel's first
    // register. In a picture channel its place depends on where the layout puts the format word.
    regOffset = channel_.offset +
                (IsLinear() ? linear_address : address.in(layout_of(channel_)->format)).offset;
    isSource = !channel_.writes;
}

// --- the channel's own registers ----------------------------------------------------------------

void CISPLogicalDMAFiske::Convert2HWAction(CISPRegActionFiske* pAction) const {
    PELLUM_CHECK(ASSERT, NULL != pAction);
    if (!HasRegisters()) return;
    Block words = {};
    // Build returns a view into words, so the array has to live until AddContents has taken the
    // contents.
    pAction->AddContents(channel_.offset, Build(words));
    // The extra blocks start directly behind the channel's own registers, and are sent only while
    // the channel is enabled.
    const std::uint32_t behind = channel_.offset + channel_.bytes;
    if (enabled && channel_.is_compressible) Convert2HWActionComp(pAction, behind);
    if (enabled && channel_.is_companion) Convert2HWActionCmpn(pAction, behind);
    // Runs for a disabled channel too, so that the patch control is switched off along with it.
    if (dmaId == isp::vision::patch_channel) ConvertPatch(pAction);
}

/// A channel that is off gets only its first word.
std::span<const std::uint32_t> CISPLogicalDMAFiske::Build(Block& words) const {
    namespace dma = isp::dma;
    // Every word starts from its reset value cut down to the tuned bits. A field that is not set
    // below therefore stays zero unless it is tuned. The index counts words and the offset bytes,
    // hence the factor 4.
    for (std::uint32_t i = 0; i < dma::tuned_words; ++i)
        words[i] = reset_word(channel_.offset + 4 * i) & dma::tuned_bits[i];
    if (!enabled) return {words.data(), 1};

    set(words, dma::enable(true));
    // Addresses must be multiples of 64: 0x1040 passes, 0x1050 does not.
    PELLUM_CHECK_TEXT(ASSERT, "addr == (addr>>6<<6)", addr % dma::address_alignment == 0);
    // A compressed picture is exempt because BuildPicture writes a stride of 0 for it.
    if (!compEn)
        PELLUM_CHECK_TEXT(ASSERT, "stride == (stride>>6<<6)", stride % dma::address_alignment == 0);
    if (IsLinear())
        BuildLinear(words);
    else
        BuildPicture(words, *dma::layout_of(channel_));
    // The map gives the block's length in bytes; 68 bytes would be the 17 words that a Block
    // holds.
    return {words.data(), channel_.bytes / 4u};
}

// Only picture channels that write have registers for the window. For the others a window would be
// lost without notice, so it must be left at zero.
void CISPLogicalDMAFiske::CheckNoWindow() const {
    PELLUM_CHECK(ASSERT, 0 == startX);
    PELLUM_CHECK(ASSERT, 0 == endX);
    PELLUM_CHECK(ASSERT, 0 == startY);
    PELLUM_CHECK(ASSERT, 0 == endY);
}

// A linear channel has no registers for these picture settings, so each must hold its neutral
// value, which is 1 for replicateEn and 0 for the rest. The linear bit is carried over from the
// reset word.
void CISPLogicalDMAFiske::BuildLinear(Block& words) const {
    namespace dma = isp::dma;
    PELLUM_CHECK(ASSERT, compandEn == 0);
    PELLUM_CHECK(ASSERT, comp16_10 == 0);
    PELLUM_CHECK(ASSERT, offsetX == 0);
    PELLUM_CHECK(ASSERT, offsetY == 0);
    PELLUM_CHECK(ASSERT, offset == 0);
    PELLUM_CHECK(ASSERT, replicateEn == 1);
    PELLUM_CHECK(ASSERT, scale == 0);
    CheckNoWindow();
    set(words, dma::linear_address(static_cast<std::uint32_t>(addr)),
        dma::linear_size(size >> channel_.unit_shift),
        dma::linear_bit(dma::linear_bit.of(reset_word(channel_.offset + dma::linear_bit.offset))));
}

void CISPLogicalDMAFiske::BuildPicture(Block& words, const isp::dma::Layout& layout) const {
    namespace dma = isp::dma;
    // Layouts differ in where the format and scale words lie. The shared field definitions are
    // moved there with in(), while size and offsets come from the layout itself.
    const std::uint32_t format = layout.format;
    set(words, dma::format_mark.in(format)(dma::format_mark_value),
        dma::pixel_format.in(format)(pixelFormat), dma::unpacked.in(format)(packType & 1),
        dma::format_bit17.in(format)(formatBit17), dma::compand.in(format)(compandEn),
        dma::compand_16_to_10.in(format)(comp16_10));
    set(words, dma::address.in(format)(static_cast<std::uint32_t>(addr)),
        dma::stride.in(format)(compEn ? 0 : stride));
    set(words, layout.offset_x(offsetX), layout.offset_y(offsetY), layout.width(width),
        layout.height(height));
    set(words, dma::sample_offset.in(layout.scale)(offset),
        dma::sample_scale.in(layout.scale)(scale), dma::replicate.in(layout.scale)(replicateEn));
    // Reading the size back from the packed words shows whether height and width fitted their
    // fields.
    if (!channel_.writes) {
        PELLUM_CHECK_TEXT(ASSERT, "src.r.Size.f.Height == height",
                          get(words, layout.height) == height);
        PELLUM_CHECK_TEXT(ASSERT, "src.r.Size.f.Width == width", get(words, layout.width) == width);
        // A reading channel is complete here; the window and the reset bits below belong to
        // writing channels.
        return CheckNoWindow();
    }
    set(words, layout.reset_bits(reset_word(channel_.offset + layout.reset_bits.offset)),
        layout.start_x(startX), layout.start_y(startY), layout.end_x(endX), layout.end_y(endY));
    // Layouts are told apart by address, so this works only as long as layout_of returns a pointer
    // to the shared object and not to a copy.
    if (&layout != &dma::writing_wide) return;
    PELLUM_MESSAGE(debugLevel_, "Offset %d %d\n", get(words, layout.offset_x),
                   get(words, layout.offset_y));
    PELLUM_MESSAGE(debugLevel_, "region %d %d %d %d\n", startX, startY, endX, endY);
}

void CISPLogicalDMAFiske::Dump2(CFile* pFile, bool bank) const {
    if (!HasRegisters()) return;
    Block words = {};
    // The span looks into words, so the changes made below show up in the printed lines. For a
    // disabled channel it covers one word, and changes beyond that are not printed.
    const std::span<const std::uint32_t> built = Build(words);
    // The script has the stride of a compressed picture too, and leaves out what isn't a setting.
    if (const isp::dma::Layout* const layout = isp::dma::layout_of(channel_)) {
        set(words, isp::dma::stride.in(layout->format)(stride));
        if (channel_.writes) set(words, layout->reset_bits(0));
    } else {
        set(words, isp::dma::linear_bit(false));
    }
    // Prints one line per word at its byte offset: the word with index 3 goes to the channel's
    // offset plus 12.
    for (unsigned int i = 0; i < built.size(); ++i)
        pFile->Print("mem -32 $ISP_BANK_%d_ADDR+0x%x  0x%x ;\n", bank, channel_.offset + 4 * i,
                     built[i]);
    // The script holds no patch registers, so it would be incomplete for a channel in patch mode.
    PELLUM_CHECK(ASSERT, !patchDma.enabled);
}

// --- compression --------------------------------------------------------------------------------

void CISPLogicalDMAFiske::setCompEn(bool on) {
    // Switching compression off is allowed for every channel, which lets the manager pass false
    // without looking at the map.
    if (on) PELLUM_CHECK_TEXT(ASSERT, "compressionSanityCheck(id)", channel_.is_compressible);
    compEn = on;
}

// Mode and shift together scale the header in ComputedLayout, which checks that their sum is below
// 32. Only the lowest bit of the flag reaches the register.
void CISPLogicalDMAFiske::DMACompHdrModeConfig(unsigned char hdrMode, unsigned char hdrShift,
                                               unsigned char hdrFlag) {
    hdrMode_ = hdrMode;
    hdrShift_ = hdrShift;
    hdrFlag_ = hdrFlag;
}

void CISPLogicalDMAFiske::DMACompBfrConfig(unsigned long hdrStride, unsigned long hdrSize,
                                           unsigned long cmpBase, unsigned long cmpSize,
                                           unsigned long cmpExtra) {
    PELLUM_MESSAGE(debugLevel_, "DMACompBfrConfig(): hdrBase=0x%lx, hdrSize=%ld, hdrMax=0x%lx\n",
                   addr, hdrSize, addr + hdrSize);
    PELLUM_MESSAGE(debugLevel_, "DMACompBfrConfig(): cmpBase=0x%lx, cmpSize=%ld, cmpMax=0x%lx\n",
                   cmpBase, cmpSize, cmpBase + cmpSize);
    // The checks compare with addr and size, so both must be set before this call. The payload may
    // start at the header's end but not sooner.
    PELLUM_CHECK(ASSERT, cmpBase >= (size_t)addr + hdrSize);
    // The payload must end inside the buffer. With addr 0x10000, size 0x8000 and cmpBase 0x10800,
    // cmpSize may be at most 0x7800.
    PELLUM_CHECK(ASSERT, (cmpBase - (size_t)addr) + cmpSize <= size);
    // cmpBase is an absolute address, so a later change of addr needs another call with a matching
    // layout.
    buffer_ = {hdrStride, hdrSize, cmpBase, cmpSize, cmpExtra};
}

// Places the header at addr and the payload right behind it. For 640 x 480 pixels of 8 bits
// without offsets, in 32 x 4 tiles with mode and shift 0, a row has 20 tiles, whose 80 bytes are
// rounded up to a stride of 128. The 120 tile rows make a header of 15360 bytes, and the payload
// takes 307200.
CISPLogicalDMAFiske::BufferLayout CISPLogicalDMAFiske::ComputedLayout() const {
    constexpr struct { std::uint32_t width, height; } tiles[] = {{128, 1}, {32, 4}, {16, 8}};
    constexpr std::uint32_t alignment = isp::dma::compression_alignment;
    const auto parts = [](std::size_t whole, std::size_t part) {
        return (whole + part - 1) / part;
    };
    // The mode indexes the table of tiles, so it must be 0, 1 or 2.
    PELLUM_CHECK_TEXT(ASSERT, "tileMode <= 2", tileMode_ < std::size(tiles));
    PELLUM_CHECK_TEXT(ASSERT, "hdrMode + hdrShift < 32", hdrMode_ + hdrShift_ < 32);

    // The offsets count twice, as a margin on both sides of the picture.
    const std::uint32_t columns = width + 2 * offsetX, rows = height + 2 * offsetY;
    // The pixel count's factor serves as bits per pixel, since the product is divided by 8 below
    // to get bytes.
    const std::uint32_t bits = columns * rows * DMAPixelCountGet(pixelFormat);
    const std::size_t hdrStride = arch::round_up(
        parts(columns, tiles[tileMode_].width) * (4ul << (hdrMode_ + hdrShift_)), alignment);
    // A higher header mode puts more tile rows into one header row while the stride grows by the
    // same factor. In the example above mode 1 gives 60 rows of 256 bytes, again 15360.
    const std::size_t hdrSize =
        parts(parts(rows, tiles[tileMode_].height), 1ul << hdrMode_) * hdrStride;
    return {hdrStride, hdrSize, addr + hdrSize, arch::round_up(parts(bits, 8), alignment), 0};
}

/// Written for every channel that can compress: its control word says whether it does.
void CISPLogicalDMAFiske::Convert2HWActionComp(CISPRegActionFiske* pAction,
                                               std::uint32_t regOffset) const {
    namespace dma = isp::dma;
    // Stricter than the 64 bytes that Build asks for. The addresses below are rounded down to 128,
    // so an unaligned one would no longer match the buffer.
    if (compEn)
        PELLUM_CHECK_TEXT(ASSERT, "addr == (addr>>7<<7)", addr % dma::compression_alignment == 0);
    const BufferLayout buffer = buffer_ ? *buffer_ : ComputedLayout();
    // Keeps the low 32 bits and rounds down: 0x1234 becomes 0x1200 with the default of 128.
    const auto aligned = [](unsigned long value, std::uint32_t to = dma::compression_alignment) {
        return static_cast<std::uint32_t>(value) / to * to;
    };
    const dma::CompressionLayout& layout =
        channel_.writes ? dma::write_compression : dma::read_compression;

    Words<dma::compression_bytes / 4> words = {};
    // The control word starts from its reset value, so bits without a setting here keep it; the
    // rest of the block starts from zero.
    words.write(layout.control, reset_word(regOffset + layout.control));
    set(words, dma::compress.in(layout.control)(compEn),
        dma::header_flag.in(layout.control)(hdrFlag_ & 1),
        dma::header_mode.in(layout.control)(hdrMode_));
    set(words, layout.header_stride(aligned(buffer.hdrStride, 4)),
        layout.header_end(aligned(addr + buffer.hdrSize)), layout.payload(aligned(buffer.cmpBase)),
        layout.payload_end(aligned(buffer.cmpBase + buffer.cmpSize)));
    // Only the writing side has these registers. For a reading channel the remaining words are
    // sent as zeros.
    if (channel_.writes) {
        for (const std::uint32_t tuned : dma::tuned_compression_words)
            words.write(tuned, reset_word(regOffset + tuned));
        set(words, dma::tile_offset(static_cast<std::uint32_t>(buffer.cmpExtra)));
    }
    pAction->AddContents(regOffset, words);
}

// --- companions ---------------------------------------------------------------------------------

void CISPLogicalDMAFiske::DMACmpnConfig(const _sCmpnDmaParameterCmpn* pCmpn,
                                        const _sCmpnDmaParameterComp* pComp) {
    namespace dma = isp::dma;
    PELLUM_CHECK_TEXT(ASSERT, "cmpnCheckRslt.f.isCmpn", channel_.is_companion);
    // A null part leaves the stored words as they were, so the two parts can be set by separate
    // calls.
    if (pCmpn != nullptr)
        set(companion_, dma::companion_enable(pCmpn->enable & 1),
            dma::companion_context(pCmpn->mode & 1), dma::companion_blocks(pCmpn->numBlocks),
            dma::companion_block_parameter(pCmpn->blockParam));
    if (pComp != nullptr)
        set(companionCompression_, dma::companion_compress(pComp->enable & 1),
            dma::companion_compression(pComp->compValue));
}

void CISPLogicalDMAFiske::Convert2HWActionCmpn(CISPRegActionFiske* pAction,
                                               std::uint32_t regOffset) const {
    if (channel_.companion_compression_bytes != 0)
        pAction->AddContents(regOffset, companionCompression_);
    // Where the channel has no compression word the length is 0, and the companion block starts at
    // regOffset itself.
    const std::uint32_t block = regOffset + channel_.companion_compression_bytes;
    pAction->AddContents(block, companion_);
    // An enabled companion gets a further action on the same register with just the enable bit,
    // added after its block.
    if (get(companion_, isp::dma::companion_enable))
        pAction->AddCmpnAction(block, isp::dma::companion_enable(true).bits);
}

// --- patches ------------------------------------------------------------------------------------

void CISPLogicalDMAFiske::SetupPatchDma(bool enabledIn, unsigned long p1, unsigned long p2,
                                        unsigned long p3, void* coordBuf,
                                        unsigned long coordBufSize) {
    const auto word = [](unsigned long value) { return static_cast<std::uint32_t>(value); };
    PELLUM_CHECK_TEXT(ASSERT, "true == patchDmaSupported", dmaId == isp::vision::patch_channel);
    // Only the pointer to the coordinates is kept, so the buffer must stay valid until the
    // conversion has handed it on. The other values are cut to 32 bits.
    patchDma = {enabledIn, word(p1), word(p2), word(p3), coordBuf, word(coordBufSize)};
    PELLUM_CHECK_TEXT(ASSERT,
                      "!enabled || (NULL != patchDma.coordBuf && 0 != patchDma.coordBufSize)",
                      !enabledIn || (coordBuf != nullptr && patchDma.coordBufSize != 0));
}

void CISPLogicalDMAFiske::ConvertPatch(CISPRegActionFiske* pAction) const {
    namespace vision = isp::vision;
    // Without patches a single control word is enough, and it is sent at each conversion so that
    // an earlier patch setup does not stay on.
    if (!patchDma.enabled)
        return pAction->AddContents(vision::patch_control, std::array{vision::patch_control_off});
    Words<2> words = {};
    set(words, vision::patch_enable(true), vision::patch_geometry[0](patchDma.p1),
        vision::patch_geometry[1](patchDma.p2), vision::patch_geometry[2](patchDma.p3));
    CLogger::Print("Here we setup the PatchDma for id %d\n", dmaId);
    pAction->AddContents(vision::patch_control, words);
    // The size is kept in bytes but the packet counts 32-bit words, so 1024 bytes become 256
    // entries.
    pAction->AddPioPacketForATable(patchDma.coordBuf, patchDma.coordBufSize / 4, 1,
                                   vision::patch_table);
}
