#include "camera/IspEngine/driver/Fiske/CISPVisionDetKeyDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/vision.h"

namespace key = isp::vision::key;

void CISPVisionDetKeyDrvFiske::Enable(bool on) { set(regs_, key::bypass(!on)); }
void CISPVisionDetKeyDrvFiske::BypassGlobalLut(bool bypass) {
    set(regs_, key::look_up_bypass(bypass));
}

void CISPVisionDetKeyDrvFiske::KeyDetectionConfig(eDetKeyDrvKeyMode mode,
                                                  eDetKeyDrvKeyNonMaxSuppressMode suppress,
                                                  std::int8_t responseShift) {
    PELLUM_CHECK_TEXT(ASSERT, "0", mode <= 2 && suppress <= 1);
    set(regs_, key::mode(mode), key::suppress(suppress != 0),
        key::response_shift(static_cast<std::uint32_t>(responseShift)));
}

void CISPVisionDetKeyDrvFiske::SetSubSample(eDetKeyDrvDecSubSampFactor factor) {
    PELLUM_CHECK_TEXT(ASSERT, "0", factor <= 3);
    set(regs_, key::subsample_x(factor), key::subsample_y(factor));
}

int CISPVisionDetKeyDrvFiske::GlobalLutMemAccess(std::uint8_t* addr, std::uint8_t offset,
                                                 std::uint8_t size, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    PELLUM_CHECK(PRE, offset == 0);
    PELLUM_CHECK(PRE, size <= DETKEYDRV_MAX_LUT_VALUES);
    return regs_.Image().AccessTable(key::table, addr, size, 0, 0, write);
}

void CISPVisionDetKeyDrvFiske::SrcFrameSet(std::uint32_t width, std::uint32_t height) {
    set(regs_, key::source_size(width, height));
    set(blocks::whole_image(&regs_.Image(), key::base), key::input_size(width, height));
}

void CISPVisionDetKeyDrvFiske::DetectRegionSet(std::uint16_t activeStartX,
                                               std::uint16_t activeStartY, std::uint16_t blockSizeX,
                                               std::uint16_t blockSizeY) {
    PELLUM_CHECK(ASSERT, activeStartX >= 4 && activeStartX <= 2024);
    PELLUM_CHECK(ASSERT, activeStartY >= 4 && activeStartY <= 2024);
    PELLUM_CHECK(ASSERT, blockSizeX >= 4 && blockSizeX <= 408);
    PELLUM_CHECK(ASSERT, blockSizeY >= 4 && blockSizeY <= 408);
    set(regs_, key::tiles_start(activeStartX, activeStartY),
        key::tile_size(blockSizeX, blockSizeY));
}

void CISPVisionDetKeyDrvFiske::DetectThresholdSet(const std::uint16_t (*responseMapThreshold)[5]) {
    for (std::uint32_t x = 0; x < key::tiles; ++x)
        for (std::uint32_t y = 0; y < key::tiles; ++y)
            set(regs_, key::thresholds[y * key::tiles + x](responseMapThreshold[x][y]));
}

void CISPVisionDetKeyDrvFiske::KeyOutShiftSet(std::uint8_t keyOutShift) {
    set(regs_, key::output_shift(keyOutShift));
}
void CISPVisionDetKeyDrvFiske::KeyOutMaxSet(std::uint32_t keyOutMax) {
    set(regs_, key::most(keyOutMax));
}
void CISPVisionDetKeyDrvFiske::KeyLineMaxSet(std::uint32_t keyLineMax) {
    set(regs_, key::most_in_row(keyLineMax));
}
void CISPVisionDetKeyDrvFiske::KeyOutDMAEnable(bool on) { set(regs_, key::output_on(on)); }

void CISPVisionDetKeyDrvFiske::KeyOutDMAConfig(void* keyOutDstAddr) {
    PELLUM_CHECK(ASSERT, (((size_t)keyOutDstAddr % 64) == 0) && (keyOutDstAddr != 0));
    const auto address =
        static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(keyOutDstAddr));
    set(regs_, key::output_address(address >> key::output_address.shift));
}

void CISPVisionDetKeyDrvFiske::ParedGridEnable(bool on) { set(regs_, key::pared_grid_on(on)); }

void CISPVisionDetKeyDrvFiske::ParedGridRegionSet(
    std::uint16_t paredGridStartX, std::uint16_t paredGridStartY, std::uint16_t paredBlockSizeX,
    std::uint16_t paredBlockSizeY, std::uint16_t numParedGridX, std::uint16_t numParedGridY) {
    set(regs_, key::pared_grid_start(paredGridStartX, paredGridStartY),
        key::pared_cell_size(paredBlockSizeX, paredBlockSizeY), key::pared_columns(numParedGridX),
        key::pared_rows(numParedGridY));
}
