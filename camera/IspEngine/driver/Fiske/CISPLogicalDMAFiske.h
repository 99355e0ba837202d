#pragma once
// One of the pipeline's 208 DMA channels; registers/blocks/ says what each can do. Only a manager
// builds them.

#include "camera/IspEngine/driver/CISPLogicalDMA.h"
#include "camera/IspEngine/registers/channel.h"

#include <optional>

class CFile;
class CISPRegActionFiske;

/// The channels go by their numbers.
using _eISPHWFiskeDMAId = unsigned int;

struct _sCmpnDmaParameterCmpn {
    std::uint8_t mode;
    std::uint8_t enable;
    std::uint32_t numBlocks; ///< of 64 bytes
    std::uint32_t blockParam;
    std::uint32_t cntxt[4];
};

struct _sCmpnDmaParameterComp {
    std::uint8_t compValue;
    std::uint8_t enable;
};

class CISPLogicalDMAFiske final : public CISPLogicalDMA {
  public:
    CISPLogicalDMAFiske(const char* name, CObject* parent, _eISPHWFiskeDMAId idIn, bool compEn);

    static bool compressionSanityCheck(_eISPHWFiskeDMAId id); ///< whether it can compress
    static unsigned int LinearSizeShiftGet(_eISPHWFiskeDMAId id);

    void Enable(bool bEnabled) override;
    void GetDmaInfo(unsigned int& regOffset, unsigned int& isSource) const override;
    void Dump(CBundle* pBundle, unsigned int dirId) override { DumpBuffer(*pBundle, dirId, dmaId); }
    /// The channel's own registers, as lines of a debugger's script.
    void Dump2(CFile* pFile, bool bank) const;
    void Convert2HWAction(CISPRegActionFiske* pAction) const;

    // --- compression: a header at `addr`, and a payload ---
    void setCompEn(bool on);
    /// Tiles of 128 x 1, 32 x 4 or 16 x 8 pixels.
    void DMACompTileModeConfig(unsigned char tileMode) { tileMode_ = tileMode; }
    void DMACompHdrModeConfig(unsigned char hdrMode, unsigned char hdrShift, unsigned char hdrFlag);
    /// In place of the layout that follows from the picture's size, from now on.
    void DMACompBfrConfig(unsigned long hdrStride, unsigned long hdrSize, unsigned long cmpBase,
                          unsigned long cmpSize, unsigned long cmpExtra);

    /// For companion channels. Either may be null.
    void DMACmpnConfig(const _sCmpnDmaParameterCmpn* pCmpn, const _sCmpnDmaParameterComp* pComp);
    /// For the one channel that can read patches. Disabling the channel ends it.
    void SetupPatchDma(bool enabled, unsigned long p1, unsigned long p2, unsigned long p3,
                       void* coordBuf, unsigned long coordBufSize);

    const _eISPHWFiskeDMAId dmaId;

  private:
    /// A block of registers that is being put together.
    template <std::size_t count>
    struct Words : std::array<std::uint32_t, count> {
        std::uint32_t read(std::uint32_t at) const { return (*this)[at / 4]; }
        void write(std::uint32_t at, std::uint32_t value) { (*this)[at / 4] = value; }
    };
    using Block = Words<17>;
    struct BufferLayout {
        unsigned long hdrStride, hdrSize, cmpBase, cmpSize, cmpExtra;
    };
    struct Patch {
        bool enabled = false;
        std::uint32_t p1 = 0, p2 = 0, p3 = 0;
        void* coordBuf = nullptr;
        std::uint32_t coordBufSize = 0;
    };

    bool IsLinear() const { return channel_.bytes == isp::dma::linear_bytes; }
    bool HasRegisters() const;
    std::span<const std::uint32_t> Build(Block& words) const;
    void BuildLinear(Block& words) const;
    void BuildPicture(Block& words, const isp::dma::Layout& layout) const;
    void CheckNoWindow() const;
    BufferLayout ComputedLayout() const;
    void Convert2HWActionComp(CISPRegActionFiske* pAction, std::uint32_t regOffset) const;
    void Convert2HWActionCmpn(CISPRegActionFiske* pAction, std::uint32_t regOffset) const;
    void ConvertPatch(CISPRegActionFiske* pAction) const;

    const isp::Channel& channel_;
    bool compEn;
    std::uint8_t tileMode_ = 0, hdrMode_ = 0, hdrShift_ = 0, hdrFlag_ = 0;
    std::optional<BufferLayout> buffer_;
    // A companion's context block is the hardware's own, and is never sent.
    Words<1> companionCompression_ = {{0x4001}};
    Words<3> companion_ = {{0, 0x40, 0}};
    Patch patchDma;
};
