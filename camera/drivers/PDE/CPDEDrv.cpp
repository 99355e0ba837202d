#include "camera/drivers/PDE/CPDEDrv.h"

#include "camera/common/SysUtil.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

constexpr std::uint32_t second_write_enables = 0x1A07C, tiled_outputs = 0x1A02C;
constexpr std::uint32_t address_mask = ~0x3Fu, stride_mask = 0x3FFFFFC0;

// In a read channel's block and in a write channel's.
enum ReadWord : std::uint32_t { READ_ADDRESS = 0x10, READ_STRIDE = 0x14, READ_SIZE = 0x1C };
enum WriteWord : std::uint32_t {
    WRITE_ON = 0x00,
    WRITE_ADDRESS = 0x14,
    WRITE_STRIDE = 0x18,
    WRITE_SIZE = 0x20,
};

constexpr std::uint32_t read_blocks[] = {0, 1, 3, 4, 5};
std::uint32_t read_block(ePDERMACh channel) {
    PELLUM_CHECK_TEXT(ASSERT, "0", channel < std::size(read_blocks));
    return TARSA_READ_CHANNELS + 0x28 * read_blocks[channel];
}

/// The first two have each other's block.
constexpr std::uint32_t write_block(ePDEWMACh channel) {
    return TARSA_WRITE_CHANNELS + 0x30 * (channel < 2 ? 1 - channel : channel);
}

/// The device sees memory where the firmware does; its addresses have 32 bits.
std::uint32_t address_of(const void* data) {
    return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(data));
}

/// How large the channels' planes are, by the register that tells it. Some have half the columns.
struct Extent {
    std::uint32_t size;
    bool half = false;
};
Extent extent_of(ePDEWMACh channel) {
    switch (std::uint32_t{channel}) {
    case 0:
    case 1:
    case 12:
    case 13:
        return {TARSA_RGS_1 + 8};
    case 14:
        return {TARSA_RGS_1 + 8, true};
    case 8:
    case 9:
        return {TARSA_RG_SIZE};
    case 10:
        return {TARSA_RG_SIZE, true};
    }
    PELLUM_CHECK_TEXT(ASSERT, "0", false);
    return {};
}

enum ScalesOutput : std::uint8_t { no, yes, as_preset };
enum class View : std::uint8_t { infrared, color, rear };

/// What each set of registers is made from.
struct SetRow {
    std::uint8_t preset, tweaked;
    ScalesOutput scales;
    View view = View::infrared;
    bool updates = false; ///< its output can change by itself
};
const SetRow* row_of(eCPDERegsType type) {
    static constexpr SetRow projector[] = {
        {1, 17, yes, View::infrared, true}, {10, 10, no},
        {2, 2, yes, View::infrared, true},  {8, 8, no, View::color, true},
        {0, 16, yes, View::infrared, true}, {9, 9, no},
        {7, 7, no, View::color, true},
    };
    static constexpr SetRow pairs[] = {{14, 14, as_preset, View::rear},
                                       {11, 11, as_preset, View::color},
                                       {12, 12, no, View::color},
                                       {13, 13, no, View::color}};
    if (type < std::size(projector)) return &projector[type];
    if (type - PDE_REGS_REAR < std::size(pairs)) return &pairs[type - PDE_REGS_REAR];
    return nullptr;
}

/// The engine's registers hold the last column and row in ten bits.
bool is_output_size(CPDEDrv::Size size) { return size.width - 1 < 1024 && size.height - 1 < 1024; }

} // namespace

CPDEDrv::CPDEDrv(const char* name, CObject* parent, void* baseAddr)
    : CDeviceDriver(name, parent, baseAddr), window_(baseAddr) {
    PELLUM_CHECK(ASSERT, baseAddr != NULL);
}

// --- registers -----------------------------------------------------------------------------------

bool CPDEDrv::SetInputFormat(eFEPixelFormat format, eFEPixelPackType packing,
                             std::uint32_t stride) {
    static constexpr struct {
        eFEPixelFormat format;
        eFEPixelPackType packing;
        std::int32_t bits;
    } formats[] = {{FE_PIXEL_FORMAT_RAW10, FE_PIXEL_UNPACKED, 10},
                   {FE_PIXEL_FORMAT_RAW10, FE_PIXEL_PACKED, 10},
                   {FE_PIXEL_FORMAT_RAW14, FE_PIXEL_UNPACKED, 14},
                   {FE_PIXEL_FORMAT_RAW16, FE_PIXEL_UNPACKED, 12}};
    for (const auto& row : formats) {
        if (row.format != format || row.packing != packing) continue;
        regsUpdate_.SetPackMode(row.bits, packing == FE_PIXEL_PACKED, false,
                                static_cast<std::int32_t>(stride));
        return true;
    }
    return false;
}

void CPDEDrv::Configure(eCPDERegsType type, std::uint32_t tweak, Size output) {
    const SetRow* const row = row_of(type);
    PELLUM_CHECK_TEXT(ASSERT, "0", row != nullptr);
    const bool tweaked = tweak == 1 || tweak == 2;
    const float width = static_cast<float>(output.width),
                height = static_cast<float>(output.height);

    std::uint8_t preset = tweaked ? row->tweaked : row->preset;
    if (row->view == View::rear && width / height > 1.5f) ++preset;
    if (tweaked && row->tweaked != row->preset)
        PELLUM_MESSAGE(debugLevel_, "Regs Update Factory Override: %s",
                       type == PDE_REGS_SPARSE ? "Sparse" : "Dense");
    depthConfig_ = depthPresets[preset];
    if (row->scales != as_preset) depthConfig_.outputScaleEnable = row->scales == yes;

    const auto pixels = [](std::uint32_t size) {
        return static_cast<std::uint16_t>(std::min(size, 0xFFFFu));
    };
    depthConfig_.outputWidth = pixels(output.width);
    depthConfig_.outputHeight = pixels(output.height);
    if (row->view != View::infrared) {
        depthConfig_.depthWidth = output.width;
        depthConfig_.depthHeight = output.height;
    }
    if (row->view == View::rear) {
        depthConfig_.colorWidth = pixels(output.width);
        depthConfig_.colorHeight = pixels(output.height);
        PELLUM_MESSAGE(debugLevel_, "SDOF RGB Reg AR is %f (%dx%d -> %.1fx%.1f)! ", width / height,
                       output.width, output.height, depthConfig_.depthWidth,
                       depthConfig_.depthHeight);
    } else if (row->view == View::color) {
        const bool wide = !(height / width < 1.5f);
        depthConfig_.colorWidth = wide ? 1920 : 1748;
        depthConfig_.colorHeight = wide ? 1080 : 1313;
        PELLUM_MESSAGE(debugLevel_,
                       "Tarsa RGB Reg AR is %f (Color XY %dx%d -> Depth YX %.0fx%.0f)! ",
                       height / width, depthConfig_.colorWidth, depthConfig_.colorHeight,
                       depthConfig_.depthWidth, depthConfig_.depthHeight);
    }
    if (tweak != 0) PELLUM_MESSAGE(debugLevel_, "Using Regs Update Tweak: %d", tweak);
    if (tweaked) {
        depthConfig_.scalerPhaseShift = tweak == 1 ? -0.25 : 0.25;
        depthConfig_.rgNonUniformBins = true;
    }
}

int CPDEDrv::PrepareCfg(const sCIspCmdChTarsaCalibration& calibration, eCPDERegsType type,
                        std::uint32_t tweak, Size output) {
    if (!is_output_size(output)) return REGS_OUTPUT_SIZE;
    Configure(type, tweak, output);
    std::uint64_t start = IspTimeCodeGet();
    const int status = regsUpdate_.CreateRegistersList(calibration, depthConfig_);
    PELLUM_MESSAGE(
        debugLevel_, "CreateRegistersList Done! RT:%d Res:%dx%d C:%d %d,%d %d,%d Stat:%d (%d uSec)",
        type, output.width, output.height, 0, 0, 0, 0, 0, status, MicrosecondsSince(start));
    if (status != 0) return status;
    start = IspTimeCodeGet();
    regsUpdate_.CopyToRegs(static_cast<tarsaRegs_t*>(baseAddr_), false);
    PELLUM_MESSAGE(debugLevel_, "CopyToRegs Done! (%d uSec)", MicrosecondsSince(start));
    return 0;
}

void CPDEDrv::LoadToneRegisters(eCPDERegsType type) {
    PELLUM_CHECK_TEXT(ASSERT, "0", type == PDE_REGS_REAR_MATCH || type == PDE_REGS_REAR_REFINE);
    const std::span<const TarsaWord> list =
        regsUpdate_.CreateToneRegisters(type == PDE_REGS_REAR_REFINE);
    regsUpdate_.CopyToRegs(static_cast<tarsaRegs_t*>(baseAddr_), false);
    RegisterSettingsLoad(list.data(), list.size_bytes());
}

int CPDEDrv::SetDepthScaleCrop(const sCIspCmdChTarsaCalibration& calibration, eCPDERegsType type,
                               Size output, const Crop& crop) {
    const SetRow* const row = row_of(type);
    PELLUM_CHECK_TEXT(ASSERT, "0", row != nullptr && type < PDE_REGS_REAR);
    if (!row->updates) {
        PELLUM_MESSAGE(debugLevel_, "SetDepthScaleCrop Doesn't Support Probe yet! Skipping...");
        return 0;
    }
    if (!is_output_size(output)) return REGS_OUTPUT_SIZE;
    Configure(type, 0, output);
    depthConfig_.cropEnable = crop.enable;
    depthConfig_.cropStartX = crop.startX;
    depthConfig_.cropStartY = crop.startY;
    depthConfig_.cropEndX = crop.endX;
    depthConfig_.cropEndY = crop.endY;
    std::uint64_t start = IspTimeCodeGet();
    const int status = regsUpdate_.UpdateRegistersForTargetCamera(calibration, depthConfig_);
    PELLUM_MESSAGE(
        debugLevel_,
        "UpdateRegistersForTargetCamera Done! RT:%d Res:%dx%d C:%d %d,%d %d,%d Stat:%d (%d uSec)",
        type, output.width, output.height, crop.enable, crop.startX, crop.startY, crop.endX,
        crop.endY, status, MicrosecondsSince(start));
    if (status != 0) return status;
    start = IspTimeCodeGet();
    regsUpdate_.CopyToRegs(static_cast<tarsaRegs_t*>(baseAddr_), true);
    PELLUM_MESSAGE(debugLevel_, "CopyToRegsCrop Done! (%d uSec)", MicrosecondsSince(start));
    return 0;
}

CPDEDrv::Size CPDEDrv::SizeAt(std::uint32_t offset) const {
    const std::uint32_t last = window_.read(offset);
    return {(last & 0x3FF) + 1, (last >> 16 & 0x3FF) + 1};
}

CPDEDrv::Size CPDEDrv::GetRMASize(ePDERMACh channel) const {
    PELLUM_CHECK_TEXT(ASSERT, "0", channel <= PDE_READ_REFERENCE);
    const std::uint32_t size =
        window_.read(channel == PDE_READ_FRAME ? TARSA_READ_SIZE_0 : TARSA_READ_SIZE_1);
    return {size & 0xFFFF, size >> 16};
}

// --- what it reads -------------------------------------------------------------------------------

void CPDEDrv::SetRMAStride(ePDERMACh channel, std::uint32_t stride) {
    window_.write(read_block(channel) + READ_STRIDE, stride & stride_mask);
    PELLUM_MESSAGE(debugLevel_, "PDE RMA%d: S: %d", channel, stride);
}

bool CPDEDrv::SetRMAChannel(ePDERMACh channel, const void* data, std::size_t size) {
    const std::uint32_t block = read_block(channel);
    const std::size_t stride = window_.read(block + READ_STRIDE) & stride_mask;
    const std::size_t lines = window_.read(block + READ_SIZE) >> 16 & 0x3FFF;
    if (data == nullptr || address_of(data) % 64 != 0 || stride * lines > size) {
        PELLUM_ERROR(debugLevel_, "PDE RMA%d: %zu bytes are no %zu lines of %zu", channel, size,
                     lines, stride);
        return false;
    }
    window_.write(block + READ_ADDRESS, address_of(data) & address_mask);
    PELLUM_MESSAGE(debugLevel_, "PDE RMA%d: 0x%08lx %d", channel,
                   static_cast<unsigned long>(address_of(data)), static_cast<int>(size));
    return true;
}

bool CPDEDrv::SetRMAChannelDR(const Plane& tiles) {
    const auto [width, height] = GetRGSize();
    const std::uint32_t columns = width / 2, lines = 2 * height;
    if (tiles.data == nullptr || columns > tiles.stride || tiles.stride * lines > tiles.size)
        return false;
    const std::uint32_t block = read_block(PDE_READ_FRAME);
    window_.write(block + READ_ADDRESS, address_of(tiles.data) & address_mask);
    window_.write(block + READ_SIZE, lines << 16 | columns);
    window_.write(TARSA_READ_SIZE_0, lines << 16 | (columns & 0x3FF) << 2);
    window_.write(block + READ_STRIDE, static_cast<std::uint32_t>(tiles.stride));
    window_.write(0x1B02C, 0);
    window_.change(0x00074, 0xF, 0xD);
    window_.write(TARSA_SCALER_0, 0x40000001);
    PELLUM_MESSAGE(debugLevel_, "PDE RMADR%d: 0x%08lx (%d %d %d) %d", 0,
                   static_cast<unsigned long>(address_of(tiles.data)), columns, lines,
                   static_cast<int>(tiles.stride), static_cast<int>(tiles.size));
    return true;
}

// --- what it writes ------------------------------------------------------------------------------

void CPDEDrv::ResetWMAChannels() {
    for (const std::uint32_t enables : {0x1A000, 0x1A07C, 0x1A080, 0x1A084})
        window_.write(enables, 0);
}

void CPDEDrv::Enable(ePDEWMACh channel) {
    window_.set(TARSA_WRITE_ENABLES, 1u << channel);
    window_.set(second_write_enables, 1u << channel);
}

void CPDEDrv::LogOutput(const char* kind, ePDEWMACh channel, const void* data, std::size_t stride,
                        Size size) const {
    PELLUM_MESSAGE(debugLevel_, "PDE %s%d 0x%08lx %d (%d %d %d) DMA:0x%x,0x%x", kind, channel,
                   static_cast<unsigned long>(address_of(data)),
                   static_cast<int>(stride * size.height), size.width, size.height,
                   static_cast<int>(stride), window_.read(TARSA_WRITE_ENABLES),
                   window_.read(second_write_enables));
}

bool CPDEDrv::SetWMAChannel(ePDEWMACh channel, const CBuffer* buffer, std::size_t offset) {
    return buffer != nullptr &&
           SetWMAChannelBuffer(channel, {buffer->DataPointer(), buffer->Size(), buffer->Stride()},
                               offset);
}

bool CPDEDrv::SetWMAChannelBuffer(ePDEWMACh channel, const Plane& plane, std::size_t offset) {
    if (plane.data == nullptr || plane.size <= offset) return false;
    std::size_t stride = plane.stride, element = 2;
    Size size;
    if (channel == PDE_WRITE_GMS) {
        element = 8;
        stride = plane.size - offset;
        size = {static_cast<std::uint32_t>(std::min<std::size_t>(stride / element, 0x3FFF)), 1};
    } else {
        const Extent extent = extent_of(channel);
        size = SizeAt(extent.size);
        if (extent.half) size.width = (size.width - 1) / 2 + 1;
    }
    if (size.width * element > stride || stride * size.height > plane.size - offset ||
        (address_of(plane.data) + offset) % 64 != 0) {
        PELLUM_ERROR(debugLevel_, "PDE WMA%d: %zu bytes have no room for %ux%u in lines of %zu",
                     channel, plane.size, size.width, size.height, stride);
        return false;
    }
    const std::uint32_t block = write_block(channel);
    Enable(channel);
    window_.write(block + WRITE_ON, 1);
    window_.write(block + WRITE_STRIDE, static_cast<std::uint32_t>(stride));
    window_.write(block + WRITE_SIZE, size.height << 16 | size.width);
    window_.write(block + WRITE_ADDRESS,
                  static_cast<std::uint32_t>(address_of(plane.data) + offset) & address_mask);
    LogOutput("WMA", channel, plane.data, stride, size);
    return true;
}

bool CPDEDrv::SetWMAChannelBufferTiled(const Plane& plane) {
    const auto [width, height] = GetRGSize();
    const std::uint32_t stride = (width + 32) & 0x7C0;
    const Size size = {width / 2, 2 * height};
    if (plane.data == nullptr || stride * size.height > plane.size) return false;
    const std::uint32_t block = write_block(PDE_WRITE_TILES);
    Enable(PDE_WRITE_TILES);
    window_.set(tiled_outputs, 1);
    window_.write(block + WRITE_ON, 1);
    window_.write(block + WRITE_STRIDE, stride);
    window_.write(block + WRITE_SIZE, size.height << 16 | size.width);
    window_.write(block + WRITE_ADDRESS, address_of(plane.data) & address_mask);
    LogOutput("WMAT", PDE_WRITE_TILES, plane.data, stride, size);
    return true;
}

bool CPDEDrv::setMemForOutputTileWma(ePDEWMACh channel, const Plane& plane) {
    PELLUM_CHECK_TEXT(ASSERT, "0", channel == PDE_WRITE_TILES || channel == PDE_WRITE_TILES_2);
    const std::uint32_t block = write_block(channel);
    if ((window_.read(block + WRITE_ON) & 1) == 0) return false;
    const std::size_t stride = window_.read(block + WRITE_STRIDE) & stride_mask;
    const std::size_t lines = window_.read(block + WRITE_SIZE) >> 16 & 0x3FFF;
    if (plane.data == nullptr || stride * lines > plane.size) return false;
    window_.change(block + WRITE_ADDRESS, address_mask, address_of(plane.data));
    PELLUM_TRACE(debugLevel_, " WMAT BSP 0x%08lx (%d %d) tile = %d",
                 static_cast<unsigned long>(address_of(plane.data)), static_cast<int>(lines),
                 static_cast<int>(stride), window_.read(block + 0x28) & 1);
    return true;
}

// --- a pass --------------------------------------------------------------------------------------

void CPDEDrv::DMATrigger(Start what) {
    const auto start = [this](std::initializer_list<std::uint32_t> channels) {
        for (const std::uint32_t channel : channels)
            window_.write(channel, 1);
    };
    switch (what) {
    case Start::frame:
        return start({0x3C});
    case Start::reference:
        return start({0x40});
    case Start::both:
        return start({0x3C, 0x40});
    case Start::planes:
        return start({0x48, 0x4C, 0x50});
    }
}

std::uint32_t CPDEDrv::GetWMADataCounter(ePDEWMACh channel) const {
    if (channel > 14 || (window_.read(TARSA_WRITE_ENABLES) >> channel & 1) == 0) return 0;
    return window_.read(0x1A0D0 + 8 * channel) & 0x3FFFFF;
}
