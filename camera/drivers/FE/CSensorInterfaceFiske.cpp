#include "camera/drivers/FE/CSensorInterfaceFiske.h"

#include "camera/common/SysUtil.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/FE/CDMADrvFiske.h"
#include "camera/drivers/FE/config_registers.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <new>

namespace fep = fe::fep;
namespace sif = fe::sif;

namespace {

unsigned chip_bank_of(const void* base) {
    return reinterpret_cast<std::uintptr_t>(base) >= fe::banks[1];
}

template <typename Channel>
CDMADrv* make_channel(const char* name, CObject* parent, unsigned firstBank, std::uintptr_t place) {
    return new (std::nothrow) Channel(name, parent, fe::as_base(fe::banks[firstBank] + place),
                                      fe::as_base(fe::banks[1 - firstBank] + place));
}

} // namespace

void* CSensorInterfaceFiske::BaseOf(unsigned index, unsigned bank) {
    return fe::as_base(fe::banks[bank] + sif::layout(ChipRevGet()).place(index));
}

CSensorInterfaceFiske::CSensorInterfaceFiske(const char* name, CObject* parent, void* bank0,
                                             void* bank1)
    : CSensorInterface(name, parent, bank0, bank1), layout_(sif::layout(ChipRevGet())) {
    const unsigned bank = chip_bank_of(bank0);
    while (index_ < sif::count && bank0 != BaseOf(index_, bank))
        ++index_;
    if (index_ == sif::count) {
        PELLUM_ERROR(debugLevel_, "invalid sensor interface baseAddr\n");
        PELLUM_CHECK(ASSERT, 0);
    }
    const sif::Places& places = sif::places[index_];
    hInputDMA = make_channel<CDMADrvFiskeSrc>("SIFDMAIn", this, bank, places.input_dma);
    PELLUM_CHECK(ASSERT, hInputDMA != 0);
    hOutputDMA = make_channel<CDMADrvFiskeDst>("SIFDMAOut", this, bank, places.output_dma);
    PELLUM_CHECK(ASSERT, hOutputDMA != 0);
    hThumbOutputDMA =
        make_channel<CDMADrvFiskeDst>("ThumbDMAOut", this, bank, places.thumbnail_dma);
    PELLUM_CHECK(ASSERT, hThumbOutputDMA != 0);
}

fe::FieldBlock CSensorInterfaceFiske::Fep() const {
    return fe::FieldBlock(fe::banks[chip_bank_of(baseAddr_)] + sif::places[index_].fep);
}

// --- the interface -------------------------------------------------------------------------------

void CSensorInterfaceFiske::Enable(bool on, bool flag) {
    Registers().change(sif::control, sif::enable | sif::second_enable,
                       (on ? sif::enable : 0) | (flag ? sif::second_enable : 0));
    Fep().set(fep::control, fep::enabled);
}

void CSensorInterfaceFiske::Config(unsigned short width, unsigned short height,
                                   eFEPixelFormat format) {
    Registers().put(layout_.size, width, height);
    Registers().put(layout_.format, sif::pixel_format, format);
}

void CSensorInterfaceFiske::TimeCodeGet(unsigned int* low, unsigned int* high) {
    const RegisterBlock stamp(isp_config::base + isp_config::frame_time_code(index_));
    *low = stamp.read(0);
    *high = stamp.read(4);
}

const sConnectivities* CSensorInterfaceFiske::GetConnectivityMapping(unsigned long sensor) {
    return CBoardServices::ConnectivitiesGet(static_cast<int>(sensor));
}

void CSensorInterfaceFiske::InputSet(eImageSensorInterface input, unsigned long sensor) {
    if (input == IMAGE_SENSOR_INTERFACE_AUTO) {
        const sConnectivities* const wiring = GetConnectivityMapping(sensor);
        if (wiring != nullptr && wiring->mipi < 0) input = IMAGE_SENSOR_INTERFACE_LPDP;
    }
    Registers().put(sif::input, sif::input_select, input);
}

void CSensorInterfaceFiske::UpdateBandwidth(unsigned int read, unsigned int write) {
    Registers().change(layout_.bandwidth, sif::read_rate.mask() | sif::write_rate.mask(),
                       sif::read_rate((read + 99) / 100) | sif::write_rate((write + 99) / 100));
}

// --- pre-processing ------------------------------------------------------------------------------

void CSensorInterfaceFiske::ConfigFEPSrcSize(unsigned short width, unsigned short height) {
    Fep().put(fep::source_size, width, height);
}

void CSensorInterfaceFiske::Crop(unsigned short startX, unsigned short startY, unsigned short endX,
                                 unsigned short endY) {
    PELLUM_CHECK(ASSERT, startX % 2 == 0);
    PELLUM_CHECK(ASSERT, endX % 2 == 0);
    Fep().put(fep::crop_start, startX, startY);
    Fep().put(fep::crop_end, endX, endY);
}

void CSensorInterfaceFiske::PixelScaleOffsetConfig(unsigned short offset, unsigned short scale) {
    Fep().change(fep::scale, fep::pixel_offset.mask() | fep::pixel_scale.mask(),
                 fep::pixel_offset(offset) | fep::pixel_scale(scale));
}

void CSensorInterfaceFiske::StatPixelScaleOffsetConfig(unsigned short, unsigned short) {
    PELLUM_CHECK(ASSERT, 0);
}

void CSensorInterfaceFiske::BinConfig(bool on, unsigned short width, unsigned short height) {
    Fep().change(fep::control, fep::bypass | fep::binning | fep::binning_mode,
                 on ? fep::binning : fep::bypass);
    Fep().put(fep::binned_size, width, height);
}

void CSensorInterfaceFiske::SifDMAPacked(bool packed) {
    Fep().set(fep::control, fep::dma_packed | fep::bypass, packed);
}

void CSensorInterfaceFiske::ThumbConfig(bool on, unsigned int inWidth, unsigned int inHeight,
                                        unsigned int outWidth, unsigned int outHeight, bool flag) {
    constexpr std::uint32_t mode = 6;
    Fep().clear(fep::control, fep::bypass);
    Fep().change(fep::thumbnail,
                 fep::thumbnail_on.mask() | fep::thumbnail_flag.mask() | fep::thumbnail_mode.mask(),
                 fep::thumbnail_on(on) | fep::thumbnail_flag(flag) | fep::thumbnail_mode(mode));
    Fep().put(fep::thumbnail_input, inWidth, inHeight);
    Fep().put(fep::thumbnail_output, outWidth, outHeight);
}

void CSensorInterfaceFiske::ThumbDownScaleSet(unsigned short downscaleX,
                                              unsigned short downscaleY) {
    PELLUM_CHECK(ASSERT, downscaleX >= 4 && downscaleX <= 64);
    PELLUM_CHECK(ASSERT, downscaleY >= 4 && downscaleY <= 64);
    Fep().put(fep::down_scale, downscaleX, downscaleY);
    Fep().put(fep::twice_down_scale, 2 * downscaleX, 2 * downscaleY);
}

void CSensorInterfaceFiske::PreClipSet(unsigned short* low, unsigned short* high,
                                       unsigned short count, unsigned int parameter) {
    for (unsigned i = 0; i < std::min<unsigned>(count, fep::pre_clip_count); ++i) {
        Fep().put(fep::pre_clip_low + 4 * i, fep::pre_clip_level, low[i]);
        Fep().put(fep::pre_clip_high + 4 * i, fep::pre_clip_level, high[i]);
    }
    Fep().put(fep::pre_clip, fep::pre_clip_parameter, parameter);
}

void CSensorInterfaceFiske::PDMSetParams(const PDMParams& params) {
    const fe::FieldBlock block = Fep();
    for (unsigned i = 0; i < fep::pdm_count; ++i) {
        block.change(fep::pdm_parameters + 4 * i, fep::pdm_parameter_bits, params.parameter[i]);
        block.change(fep::pdm_positions.offset + 4 * i, fep::pdm_positions.mask(),
                     params.position[i]);
        block.change(fep::pdm_sizes.offset + 4 * i, fep::pdm_sizes.mask(), params.size[i]);
    }
}
