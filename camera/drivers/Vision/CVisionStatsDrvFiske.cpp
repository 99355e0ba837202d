/*
 * Drives one vision pipe as a whole: its own registers at baseAddr_, and the stage drivers it owns
 * for the input DMA, the output DMA, the resizer and the PDP. InputConfig sets up the way in, the
 * other setters adjust the processing in the pipe's own block, and callers reach the resizer and
 * the DMAs through the public members. The bank has to be selected before the configuration calls,
 * since those write into a bank directly.
 */
#include "camera/drivers/Vision/CVisionStatsDrvFiske.h"

#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/IspEngine/registers/map.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/RegisterBlock.h"
#include "pellum/check.h"

namespace vision = isp::vision;

namespace {

// The returned temporary is built in the member itself, so a driver is neither copied nor moved
// and keeps the address it was constructed at.
template <typename Driver>
Driver driver_at(const char* name, CObject* parent, std::uint32_t offset) {
    return Driver(name, parent, reinterpret_cast<void*>(QISP_BASE_ADDR(0) + offset),
                  reinterpret_cast<void*>(QISP_BASE_ADDR(1) + offset));
}

} // namespace

// The stages are built from the parameter, since unit_ is declared last and has no value yet while
// they are initialised. It indexes pipe_bases directly, so it has to be the number of an existing
// pipe.
CVisionStatsDrvFiske::CVisionStatsDrvFiske(const char* name, CObject* parent, unsigned int unit)
    : CDeviceDriver(name, parent,
                    reinterpret_cast<void*>(QISP_BASE_ADDR(0) + vision::pipe_bases[unit]),
                    reinterpret_cast<void*>(QISP_BASE_ADDR(1) + vision::pipe_bases[unit])),
      hProcDMAIn(driver_at<CDMADrvFiskeSrc>("ProcDMAIn", this,
                                            isp::map.channels[vision::pipe_input(unit)].offset)),
      hProcPipe0ResDMA(driver_at<CDMADrvFiskeDst>(
          "ProcPipe0ResOut", this, isp::map.channels[vision::pipe_output(unit)].offset)),
      hProcRes(driver_at<CVisionResDrvFiske>("ProcPipe0Res", this,
                                             vision::pipe_bases[unit] + vision::resizer_stage)),
      hProcPDP(driver_at<CPDPDrvFiske>("PDP", this,
                                       vision::pipe_bases[unit] + vision::phase_pixel_stage)),
      unit_(unit) {}

int CVisionStatsDrvFiske::Reset() {
    // Just the input DMA's scale and offset are set here; the pipe's own registers and the other
    // stages aren't touched.
    hProcDMAIn.PixelScaleOffsetConfig(0, 0, true);
    return 0;
}

void CVisionStatsDrvFiske::RegisterBankSelect(eRegisterBankSelection bank) {
    // The stages have addresses of their own, so each has to be switched along. InputConfig writes
    // to this block and to the input DMA; with one of them left behind, a configuration would be
    // split over two banks.
    CDeviceDriver::RegisterBankSelect(bank);
    hProcDMAIn.RegisterBankSelect(bank);
    hProcPipe0ResDMA.RegisterBankSelect(bank);
    hProcRes.RegisterBankSelect(bank);
    hProcPDP.RegisterBankSelect(bank);
}

void CVisionStatsDrvFiske::InputConfig(const sVisionInputConfig& config, std::uint32_t source) {
    // RAW16 needs a translation; the other formats are carried over by number, so they must have
    // the same value in both enumerations.
    const eDMAPixelFormat format = config.pixelFormat == FE_PIXEL_FORMAT_RAW16
                                       ? DMA_PIXEL_FORMAT_RAW16
                                       : eDMAPixelFormat{config.pixelFormat};
    hProcDMAIn.Config(config.width, config.height, format, config.packType, DMA_COMPAND_NONE);
    set(RegisterBlock(baseAddr_), vision::input_size(config.width, config.height),
        vision::input_select(unit_));
    // This selection is written to the configuration block at base 0 whatever bank is selected,
    // unlike the settings above.
    RegisterBlock(QISP_BASE_ADDR(0)).write(isp_config::vision_input(unit_), source);
}

void CVisionStatsDrvFiske::PreProcessingConfig(std::uint32_t pixelType, std::uint32_t downSize) {
    set(RegisterBlock(baseAddr_), vision::pixel_type(pixelType), vision::down_size(downSize));
}

void CVisionStatsDrvFiske::PreProcessingSubsampleFactorSet(std::uint32_t x, std::uint32_t y,
                                                           bool wide) {
    set(RegisterBlock(baseAddr_), vision::subsample_x(x), vision::subsample_y(y),
        vision::subsample_wide(wide));
}

void CVisionStatsDrvFiske::PreProcessingLumaCoeffSet(std::uint8_t red, std::uint8_t green,
                                                     std::uint8_t blue) {
    set(RegisterBlock(baseAddr_), vision::luma_weights[0](red), vision::luma_weights[1](green),
        vision::luma_weights[2](blue));
}

// The register holds a bypass, so the flag is inverted: true writes 0. VNFEnable does the same,
// whereas MMSEnable writes its flag as it is.
void CVisionStatsDrvFiske::GlobalLutConfig(bool on) {
    set(RegisterBlock(baseAddr_), vision::look_up_bypass(!on));
}

void CVisionStatsDrvFiske::VNFEnable(bool on) {
    set(RegisterBlock(baseAddr_), vision::noise_filter_bypass(!on));
}

void CVisionStatsDrvFiske::MMSEnable(bool on) {
    set(RegisterBlock(baseAddr_), vision::extremes::on(on));
}

void CVisionStatsDrvFiske::MMSConfig(std::uint32_t xStart, std::uint32_t yStart,
                                     std::uint32_t xSize, std::uint32_t ySize,
                                     std::uint16_t validValMin, std::uint16_t validValMax,
                                     std::uint32_t inputWidth) {
    using namespace vision::extremes;
    PELLUM_CHECK(PRE, xStart <= inputWidth);
    // The window may end exactly at the right edge: 600 + 40 passes for a width of 640, 600 + 41
    // doesn't. There is no height here, so the rows are up to the caller.
    PELLUM_CHECK(PRE, (xStart + xSize) <= inputWidth);
    set(RegisterBlock(baseAddr_), input_width(inputWidth), start(xStart, yStart),
        size(xSize, ySize), valid(validValMin, validValMax));
}

std::array<std::uint32_t, 7> CVisionStatsDrvFiske::MMSReadBack() const {
    const RegisterBlock registers(baseAddr_);
    std::array<std::uint32_t, 7> words = {registers.read(vision::extremes::on.offset)};
    // Word 0 is the control register, so the row of results starts at word 1 and has size() - 1 =
    // 6 entries.
    get_row(registers, vision::extremes::results, &words[1], words.size() - 1);
    return words;
}
