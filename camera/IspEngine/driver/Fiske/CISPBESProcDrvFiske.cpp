// The driver's life, and its DMA channels.

#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/CISPLogicalDMAManagerFiske.h"
#include "camera/IspEngine/driver/Fiske/default_lists.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/IspEngine/registers/blocks/configuration.h"

namespace bes = isp::back_end_scaler;

// Starts out empty and needs no dynamic initialiser; a constructor creates the mutex when there is
// none, and the last driver's destructor removes it.
constinit std::optional<PooledMutex> CISPBESProcDrvFiske::staticCountLock;

// The first driver loads the cores, and later ones just raise the count. Each then fetches its
// channels and runs Reset, so making another driver on the same bank puts the block's registers
// back to their defaults.
CISPBESProcDrvFiske::CISPBESProcDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn, CISPLogicalDMAManagerFiske* dmaManager)
    : CISPBESProcDrv(name, parent), regs_(pCfgIn, bes::main.id) {
    suspendFunc = Suspend;
    resumeFunc = Resume;
    if (!staticCountLock) staticCountLock.emplace("(PELLUMMUTEX)0 != staticCountLock");
    {
        const CScopedLock lock(*staticCountLock);
        if (staticCount++ == 0) {
            // This sets the warp core's flag, so the second LoadWarpM3 inside Resume returns at
            // once and Resume adds just the sensor core.
            LoadWarpM3();
            Resume();
        }
    }
    SetRegConfig_private(pCfgIn, dmaManager);
    Reset();
}

// With two drivers, the first to go takes the count from 2 to 1 and returns early; the second
// reaches 0, stops the cores and clears the shared state.
CISPBESProcDrvFiske::~CISPBESProcDrvFiske() {
    {
        const CScopedLock lock(*staticCountLock);
        if (--staticCount != 0) return;
        Suspend();
    }
    // Stands outside the block above because the scoped lock must have released the mutex before
    // it is destroyed.
    staticCountLock.reset();
    suspendFunc = resumeFunc = nullptr;
}

// Writes the default list first and the bypass bits after it, so both scalers end up bypassed
// whatever the list holds. The cores and the DMA channels stay as they are.
int CISPBESProcDrvFiske::Reset() {
    for (const _sRegActionPair& pair : blocks::defaults::back_end_scalers)
        regs_.WriteReg(pair.offset, pair.value);
    for (std::uint8_t scalerSel = 0; scalerSel < std::size(loaded_); ++scalerSel) {
        EnableScaler(false, scalerSel);
        // Forgetting the held tables makes the next SetScaling write its coefficients again
        // instead of relying on an old index.
        loaded_[scalerSel] = {};
    }
    Effect = 0;
    return 0;
}

int CISPBESProcDrvFiske::Standby(bool) { return 0; }

bool CISPBESProcDrvFiske::IsScaler(std::uint32_t scalerSel, const char* operation) const {
    if (scalerSel < std::size(bes::scalers)) return true;
    PELLUM_ERROR(debugLevel_, "%s(): Scaler %d is not supported in Fiske's BES.\n", operation, scalerSel);
    return false;
}

// Picks a scaler's input by writing a code to its pipe select. Source 4 on scaler 1 writes 0x2F to
// select 14; on scaler 0 it writes 0x26 to select 15.
void CISPBESProcDrvFiske::ConfigInputSource(std::uint8_t scalerSel, std::uint8_t source) {
    // Marks a source that the scaler can't take: source 3 exists for scaler 0 alone, as 0x1C.
    constexpr std::uint32_t none = 0;
    static constexpr struct {
        std::uint32_t pipeSelect, sources[5];
    } inputs[] = {{15, {0x0F, 0x1A, 0x1B, 0x1C, 0x26}}, {14, {0x0F, 0x1A, 0x1B, none, 0x2F}}};
    if (!IsScaler(scalerSel, __func__)) return;
    const auto& [pipeSelect, sources] = inputs[scalerSel];
    PELLUM_CHECK_TEXT(ASSERT, "0", source < std::size(sources) && sources[source] != none);
    // The pipe selects belong to the configuration block, so the write goes through the bank and
    // not through this block's own registers.
    regs_.Image().WriteRegValue(isp::configuration::pipe_selects[pipeSelect], sources[source]);
}

// --- channels -----------------------------------------------------------------------------------

void CISPBESProcDrvFiske::SetRegConfig_private(CIspHWRegConfigFiske*, CISPLogicalDMAManagerFiske* dmaManager) {
    // An entry names its own index, so the order here is free, but the ids must match the
    // manager's numbering.
    static constexpr std::pair<eBESProcDMA, _eISPHWFiskeDMAId> channels[] = {
        {BES_PROC_DMA_AUX_INPUT_Y, 160}, {BES_PROC_DMA_INPUT_Y, 151}, {BES_PROC_DMA_WARP_M3, 153}, {BES_PROC_DMA_OUTPUT_Y, 158},
        {BES_PROC_DMA_OUTPUT_C, 159}, {BES_PROC_DMA_AUX_OUTPUT_Y, 166}, {BES_PROC_DMA_AUX_OUTPUT_C, 167},
        {BES_PROC_DMA_AUX_INPUT_C, 161}, {BES_PROC_DMA_INPUT_C, 152}};
    for (const auto& [index, id] : channels)
        hProcDMA[index] = dmaManager != nullptr ? dmaManager->GetDma(id, false) : nullptr;
}

// Checks the index before the array is read and the pointer before it is followed. A driver made
// without a manager fails the second check.
CISPLogicalDMA& CISPBESProcDrvFiske::Channel(eBESProcDMA besInput) const {
    PELLUM_CHECK(ASSERT, besInput < BES_PROC_DMA_TOTAL);
    PELLUM_CHECK(ASSERT, NULL != hProcDMA[besInput]);
    return *hProcDMA[besInput];
}

// Describes the picture to the channel and doesn't start it; EnableDMAInput does that.
void CISPBESProcDrvFiske::SetInputDMASize(std::uint16_t width, std::uint16_t height, eDMAPixelFormat pixelFormat, eBESProcDMA besInput) {
    CISPLogicalDMA& dma = Channel(besInput);
    dma.width = width;
    dma.height = height;
    dma.formatBit17 = false;
    dma.pixelFormat = pixelFormat;
    dma.packType = FE_PIXEL_UNPACKED;
}

void CISPBESProcDrvFiske::SetInputDMAAddress(void* address, std::uint16_t stride, eBESProcDMA besInput) {
    CISPLogicalDMA& dma = Channel(besInput);
    dma.addr = reinterpret_cast<std::uintptr_t>(address);
    dma.stride = stride;
    // The whole address is in addr, so offsets from an earlier use must be cleared.
    dma.offsetX = dma.offsetY = 0;
}

void CISPBESProcDrvFiske::EnableDMAInput(bool enable, eBESProcDMA besInput) { Channel(besInput).Enable(enable); }

// Splits both plane addresses into a base aligned to 64 bytes and a remainder. Luma at 0x1050
// gives addr 0x1040 and offsetX 16; chroma at 0x2064 gives addr 0x2040 and a remainder of 36
// bytes, stored as 18. Strides are kept in 16 bits, so they must stay below 65536.
void CISPBESProcDrvFiske::SetDMATransferAddress(void* lumaAddress, void* chromaAddress, std::uint32_t lumaStride, std::uint32_t chromaStride, std::uint8_t scalerSel) {
    constexpr std::uintptr_t alignment = 64;
    const auto luma = reinterpret_cast<std::uintptr_t>(lumaAddress), chroma = reinterpret_cast<std::uintptr_t>(chromaAddress);
    const std::uintptr_t offsetC = chroma % alignment;
    // The chroma remainder is halved below, and an odd one would lose a byte.
    PELLUM_CHECK(ASSERT, (offsetC & 0x1) == 0);
    const auto place = [this](eBESProcDMA index, std::uintptr_t address, std::uint32_t stride, std::uintptr_t offset) {
        CISPLogicalDMA& dma = Channel(index);
        dma.addr = address - address % alignment;
        dma.stride = static_cast<std::uint16_t>(stride);
        dma.offsetX = static_cast<std::uint32_t>(offset);
        dma.offsetY = 0;
    };
    // Scaler 0 has the main pair of output channels; another index lands on the auxiliary pair.
    place(scalerSel == 0 ? BES_PROC_DMA_OUTPUT_Y : BES_PROC_DMA_AUX_OUTPUT_Y, luma, lumaStride, luma % alignment);
    place(scalerSel == 0 ? BES_PROC_DMA_OUTPUT_C : BES_PROC_DMA_AUX_OUTPUT_C, chroma, chromaStride, offsetC / 2);
}

// The planes switch separately, so a picture of luma alone can leave its chroma channel off.
void CISPBESProcDrvFiske::EnableDMAOutput(bool enableLuma, bool enableChroma, std::uint8_t scalerSel) {
    Channel(scalerSel == 0 ? BES_PROC_DMA_OUTPUT_Y : BES_PROC_DMA_AUX_OUTPUT_Y).Enable(enableLuma);
    Channel(scalerSel == 0 ? BES_PROC_DMA_OUTPUT_C : BES_PROC_DMA_AUX_OUTPUT_C).Enable(enableChroma);
}

std::uint32_t CISPBESProcDrvFiske::GetBesProcCompDmaDstLumaTileOffset() const { return get(regs_, bes::luma_tile_offset); }

std::uint32_t CISPBESProcDrvFiske::GetBesProcCompDmaDstChromaTileOffset() const { return get(regs_, bes::chroma_tile_offset); }

// --- what this generation hasn't ----------------------------------------------------------------

void CISPBESProcDrvFiske::EnableScalerOutput(bool, std::uint8_t) { PELLUM_MESSAGE(debugLevel_, "EnableScalerOutput(): Scaler outputEn is not supported in Fiske's BES.\n"); }

void CISPBESProcDrvFiske::EnableScalerInterleave(bool, std::uint8_t) { PELLUM_MESSAGE(debugLevel_, "EnableScalerInterleave(): Scaler interleave is not supported in Fiske's BES.\n"); }

void CISPBESProcDrvFiske::WarpLUTAccess(std::uint64_t, std::uint32_t*, std::uint64_t, bool, std::uint8_t) { PELLUM_MESSAGE(debugLevel_, "WarpLUTAccess(): Memory access configuration is not supported in Fiske's BES.\n"); }

void CISPBESProcDrvFiske::ChromaOffsetGet(std::uint8_t, std::uint8_t*, std::uint8_t*) { PELLUM_MESSAGE(debugLevel_, "ChromaOffsetGet(): Chroma offset is not supported in Fiske's BES.\n"); }

// Ends in the error and the failed check of GDCLUTAccess; the centre goes in with SetGDCM3Buffer
// instead.
void CISPBESProcDrvFiske::SetGDCOpticalCenter(std::int32_t, std::int32_t, std::uint8_t scalerSel) { GDCLUTAccess(nullptr, scalerSel, false); }

void CISPBESProcDrvFiske::GDCLUTAccess(std::int16_t*, std::uint8_t, bool) {
    PELLUM_ERROR(debugLevel_, "Obsolete function, use SetGDCM3Buffer() instead");
    PELLUM_CHECK(ASSERT, 0);
}
