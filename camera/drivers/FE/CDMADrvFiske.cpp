#include "camera/drivers/FE/CDMADrvFiske.h"

#include "camera/common/services/CHostMetaDataService.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

namespace {

namespace dma = fe::dma;

constexpr std::uint32_t compand_bits = dma::compand_on | dma::compand_second_curve;

/// What a channel is set to move.
sDMAConfigInfo describe_channel(const fe::FieldBlock& registers, const dma::Layout& layout) {
    const std::uint32_t word = registers.read(layout.format),
                        size = registers.read(layout.size.offset);
    const eDMAPixelFormat format{dma::pixel_format.of(word)};
    return {.enabled = 1,
            .packed = static_cast<std::uint8_t>(dma::pack_type.of(word)),
            .pixelFormat = static_cast<std::uint8_t>(format),
            .bitsPerPixel = static_cast<std::uint8_t>(CDMADrv::GetBitsPerPixel(format)),
            .width = static_cast<std::uint16_t>(layout.size.x(size)),
            .height = static_cast<std::uint16_t>(layout.size.y(size)),
            .description = {}};
}

} // namespace

void CDMADrvFiske::Config(unsigned short width, unsigned short height, eDMAPixelFormat format,
                          eFEPixelPackType pack, eDMACompandExpandType compand) {
    Registers().put(layout_.size, width, height);
    ConfigFormat(format, pack, compand);
}

void CDMADrvFiske::ConfigFormat(eDMAPixelFormat format, eFEPixelPackType pack,
                                eDMACompandExpandType compand) {
    PELLUM_CHECK_TEXT(ASSERT, "false", compand <= DMA_COMPAND_FIRST_CURVE);
    std::uint32_t mask = dma::pixel_format.mask() | dma::pack_type.mask() | dma::compand_on;
    std::uint32_t word = dma::pixel_format(format) | dma::pack_type(pack);
    if (compand != DMA_COMPAND_NONE) {
        mask |= dma::compand_second_curve;
        word |= compand == DMA_COMPAND_BY_FORMAT && format == DMA_PIXEL_FORMAT_RAW10
                    ? compand_bits
                    : dma::compand_on;
    }
    Registers().change(layout_.format, mask, word);
}

void CDMADrvFiske::CompandSet(bool on, bool type) {
    Registers().change(dma::compand, compand_bits,
                       (on ? dma::compand_on : 0) | (type ? dma::compand_second_curve : 0));
}

void CDMADrvFiske::Enable(bool bEnabled) {
    PELLUM_CHECK_TEXT(ASSERT, "baseAddr || !bEnabled", baseAddr_ != nullptr || !bEnabled);
    if (baseAddr_ != nullptr) Registers().set(dma::control, dma::enable, bEnabled);
}

bool CDMADrvFiske::Enabled() const {
    return baseAddr_ != nullptr && (Registers().read(dma::control) & dma::enable) != 0;
}

void CDMADrvFiske::DMAConfig(void* addr, unsigned short stride, unsigned short x,
                             unsigned short y) {
    Registers().put(layout_.offset, x, y);
    DMAConfigBaseStride(addr, stride);
}

void CDMADrvFiske::DMAConfigBaseStride(void* addr, unsigned short stride) {
    PELLUM_CHECK(ASSERT, ((size_t)addr & 0x3F) == 0);
    PELLUM_CHECK(ASSERT, ((size_t)stride & 0x3F) == 0);
    PELLUM_CHECK(ASSERT, stride > 0);
    Registers().change(layout_.address, dma::address_bits, fe::bus_address(addr));
    Registers().change(layout_.stride, dma::stride_bits, stride);
}

void CDMADrvFiske::RTTraffic(bool) { PELLUM_CHECK(ASSERT, 0); }

void CDMADrvFiske::PixelScaleOffsetConfig(unsigned short offset, unsigned short scale, bool flag) {
    Registers().change(layout_.scale,
                       dma::pixel_offset.mask() | dma::pixel_scale.mask() | dma::scale_flag.mask(),
                       dma::pixel_offset(offset) | dma::pixel_scale(scale) | dma::scale_flag(flag));
}

void CDMADrvFiske::DMAConfigInfoGet(unsigned long channel, const HostBlock& hostMetadata) {
    CHostMetaDataService* const service = CHostMetaDataService::instance;
    if (service == nullptr || !Enabled()) return;
    sDMAConfigInfo* const entry = service->DMAConfigOneSectionGet(channel, hostMetadata);
    if (entry == nullptr) return;
    sDMAConfigInfo info = describe_channel(Registers(), layout_);
    static_assert(sizeof(info.description) == nameSize);
    std::memcpy(info.description, NameGet(), nameSize);
    *entry = info;
}

int CDMADrvFiske::Info() const {
    if (!Enabled()) return 0;
    const sDMAConfigInfo it = describe_channel(Registers(), layout_);
    return CLogger::Log(
        " %s: Width: (%04d), Height: (%04d), Size: (%d), Format: %s %s, Nblks (%d). \n", NameGet(),
        it.width, it.height, 1u * it.width * it.height * ((it.bitsPerPixel + 7) / 8),
        GetDMAPixelFormatString(eDMAPixelFormat{it.pixelFormat}),
        it.packed == FE_PIXEL_UNPACKED ? "UNPACKED" : "PACKED",
        dma::block_count.of(Registers().read(dma::blocks)));
}

// --- from memory ---------------------------------------------------------------------------------

void CDMADrvFiskeSrc::SrcSizeSet(unsigned short width, unsigned short height) {
    Registers().put(layout_.size, width, height);
}

void CDMADrvFiskeSrc::OffsetSet(unsigned short x, unsigned short y) {
    Registers().put(layout_.offset, x, y);
}

// --- to memory -----------------------------------------------------------------------------------

void CDMADrvFiskeDst::RegionSet(unsigned short x, unsigned short y, unsigned short width,
                                unsigned short height) {
    Registers().put(dma::region_start, x, y);
    Registers().put(dma::region_size, width, height);
}

void CDMADrvFiskeDst::CmpEnable(bool on) {
    Registers().set(dma::compression, dma::enable, on);
    Enable(on);
}

void CDMADrvFiskeDst::DMACmpConfig(void* addr, unsigned int firstSize, unsigned int secondSize,
                                   unsigned int headerBytes) {
    PELLUM_CHECK(ASSERT, ((size_t)addr & 0x7F) == 0);
    const std::uint32_t second = fe::bus_address(addr) + firstSize;
    Registers().change(dma::planes[0], dma::plane_bits, second);
    Registers().change(dma::planes[1], dma::plane_bits, second + secondSize);
    Registers().change(dma::planes[2], dma::plane_bits, second);
    Registers().put(dma::tile, dma::tile_offset, 0);
    Registers().put(dma::header, dma::header_words, headerBytes / 4);
}

std::uint32_t CDMADrvFiskeDst::DMACmpTileOffsetGet() {
    return dma::tile_offset.of(Registers().read(dma::tile));
}
