#pragma once
// The face detector's pre-processing: it makes seven maps of a part of the picture. The first three
// are Y, U and V of level 0; the last is Y of level 1, which is up to twice as large.

#include "camera/IspEngine/Fiske/CIspFDRegConfigFiske.h"
#include "camera/IspEngine/driver/CISPQHFDDrv.h"

class CISPQHFD1p4Drv final : public CISPQHFDDrv {
  public:
    using u8 = std::uint8_t;
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;
    static constexpr std::size_t maps = 7;

    CISPQHFD1p4Drv(const char* name, CObject* parent, CIspFDRegConfigFiske* cfg)
        : CISPQHFDDrv(name, parent), regs_(Window::Of(cfg)) {}

    void SetReadRegConfig(CIspFDRegConfig* rd) override;
    void SetInputStreamingMode(eFDInputStreamingMode mode) override;
    void SetInputPictureFormat(eFDInputFormat fmt) override;
    void SetInputPictureStride(u16 a, u16 b, u16 c) override;
    /// The crop becomes even across, and at least 64 pixels each way.
    void SetInputPictureSize(u16 srcWidth, u16 srcHeight, const sBTRect* pCrop) override;
    void ConfigInputPictureSize() override;
    void SetUVAlignment(u8 a, u8 b, u16 c) override;

    /// Level 0 has the shape of `width` x `height`, and is no wider; level 1 no wider than
    /// `width1`.
    void SetPREOutputSize(u16 width, u16 height, u16 width1, u16, u16* w0, u16* h0, u16* w1,
                          u16* h1) override;
    void ConfigPREOutputSize() override;
    /// Without the 192 bytes before the first map.
    u32 GetPREMapSize() override;
    void GetActualMapSize(u16, u16, sBTRect* rect, u16 width, u16 height, u16 width1, u16, u16* w0,
                          u16* h0, u16* w1, u16* h1) override;
    void PREMapEnable(bool m3, bool m4, bool m5) override;
    void SetCoefK(u8 k) override;
    void ComputePREMapsInfo(u32* offsets, u32* sizes, u16* strides, bool* enables) override;
    u32 GetFVAR() override;
    void PREInit(const void* params) override;
    u32 GetTMEMapSize() override { return 24576; }
    void ConfigPREAXIGenCache(u8 c) override;

  private:
    /// The driver's part of an image.
    struct Window {
        static Window Of(CIspFDRegConfigFiske* cfg);
        u32 read(u32 offset) const { return words[offset / 4]; }
        void write(u32 offset, u32 value) const { words[offset / 4] = value; }
        u32* words = nullptr;
    };
    using Levels = std::array<sRectSize, 2>;
    static Levels LevelsFor(u32 cropWidth, u32 width, u32 height, u32 width1);
    static void Report(const Levels& levels, u16* w0, u16* h0, u16* w1, u16* h1);

    const Window regs_;
    Window readReg;
    sRectSize source_ = {};
    sBTRect inputCrop = {};
    Levels levels_ = {};
};
