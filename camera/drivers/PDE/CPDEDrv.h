#pragma once
// The depth engine. It reads one or two pictures, and writes what it has found into as many buffers
// as are bound. Before a pass: registers, then the channels, whose sizes follow from these.
//
// No channel gets a buffer that is too small for what the engine would read or write there.

#include "camera/devices/CDeviceDriver.h"
#include "camera/drivers/PDE/RegsUpdate.h"
#include "camera/drivers/RegisterBlock.h"
#include "camera/records/pixel_formats.h"
#include "pellum/buffers/CBuffer.h"

/// A set of registers, by what it is for.
enum eCPDERegsType : std::uint32_t {
    PDE_REGS_SPARSE = 0,
    PDE_REGS_SPARSE_PROBING = 1, ///< the pattern is looked for in the projector's view
    PDE_REGS_SPARSE_GMC = 2,     ///< matches are looked for further off, to mend the calibration
    PDE_REGS_SPARSE_COLOR = 3,   ///< as the colour camera sees it
    PDE_REGS_DENSE = 4,
    PDE_REGS_DENSE_PROBING = 5,
    PDE_REGS_DENSE_COLOR = 6,
    PDE_REGS_REAR = 12,
    PDE_REGS_FRONT_COLOR = 13, ///< the colour picture is scaled for the next pass,
    PDE_REGS_FRONT = 14,       ///< which compares the infrared one with it
    PDE_REGS_FRONT_GMC = 15,
    PDE_REGS_REAR_MATCH = 17,  ///< tone maps' disparities: matched first,
    PDE_REGS_REAR_REFINE = 18, ///< then refined
    PDE_REGS_NONE = 28,
};

enum ePDERMACh : std::uint32_t {
    PDE_READ_FRAME = 0,
    PDE_READ_REFERENCE = 1,
    PDE_READ_DX = 2, ///< what a pass before has written
    PDE_READ_DY = 3,
    PDE_READ_TILES = 4,
};

enum ePDEWMACh : std::uint32_t {
    PDE_WRITE_NORMALISED = 0, ///< disparities
    PDE_WRITE_DEPTH = 1,
    PDE_WRITE_TILES = 3, ///< the frame as it was scaled
    PDE_WRITE_TILES_2 = 4,
    PDE_WRITE_GMS = 5, ///< matched points
    PDE_WRITE_DX = 8,
    PDE_WRITE_DY = 9,
    PDE_WRITE_RGSCR = 10, ///< how well they match
    PDE_WRITE_REFINED_DX = 12,
    PDE_WRITE_REFINED_DY = 13,
    PDE_WRITE_REFINED_TILES = 14,
};

/// The first bytes of a buffer of matched points are for their number.
inline constexpr std::size_t gms_header_size = 64;

class CPDEDrv final : public CDeviceDriver {
  public:
    struct Size {
        std::uint32_t width, height;
    };
    struct Crop {
        bool enable;
        std::int16_t startX, startY, endX, endY; ///< the ends belong to it
    };
    /// Memory that isn't in a CBuffer.
    struct Plane {
        void* data;
        std::size_t size, stride;
    };

    CPDEDrv(const char* name, CObject* parent, void* baseAddr);
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }

    // --- registers. 0, or why there are none: the engine must not be started then ---
    /// How the frames of the next set lie in memory. False: the engine can't read these.
    bool SetInputFormat(eFEPixelFormat format, eFEPixelPackType packing, std::uint32_t stride);
    void SetOutputFormatFP16(bool on) { regsUpdate_.SetFp16(on); }
    int PrepareCfg(const sCIspCmdChTarsaCalibration& calibration, eCPDERegsType type,
                   std::uint32_t tweak, Size output);
    /// The rear pair's registers for tone maps, which are lists.
    void LoadToneRegisters(eCPDERegsType type);
    /// Only what another size or crop of the output changes. Sets for probing don't have that.
    int SetDepthScaleCrop(const sCIspCmdChTarsaCalibration& calibration, eCPDERegsType type,
                          Size output, const Crop& crop = {});
    const PCEDepthConfig& DepthConfigGet() const { return depthConfig_; }
    sShiftParams GetShiftParams() const { return regsUpdate_.getShiftParams(); }
    void GetNormalizedDxToCanoncialDisparity(double& offset, double& scale) const {
        regsUpdate_.GetNormalizedDxToCanoncialDisparity(offset, scale);
    }

    // --- what it reads. False, and no change: there is too little of it ---
    void SetRMAStride(ePDERMACh channel, std::uint32_t stride); ///< before the next
    bool SetRMAChannel(ePDERMACh channel, const void* data, std::size_t size);
    /// What PDE_WRITE_TILES has written, in place of a frame.
    bool SetRMAChannelDR(const Plane& tiles);

    // --- what it writes. False, and no output: it has no room there ---
    void ResetWMAChannels();
    bool SetWMAChannel(ePDEWMACh channel, const CBuffer* buffer, std::size_t offset = 0);
    bool SetWMAChannelBuffer(ePDEWMACh channel, const Plane& plane, std::size_t offset = 0);
    bool SetWMAChannelBufferTiled(const Plane& plane);
    /// For a channel that the registers have set up.
    bool setMemForOutputTileWma(ePDEWMACh channel, const Plane& plane);

    // --- a pass ---
    enum class Start : std::uint32_t { frame = 0, reference = 1, both = 12, planes = 13 };
    void DMATrigger(Start what);
    void DMAResetStatus() { window_.write(0x1A0A8, ~0u); }
    std::uint32_t GetWMADataCounter(ePDEWMACh channel) const;

    // --- what it has found ---
    Size GetRGSize() const { return SizeAt(TARSA_RG_SIZE); }
    Size GetRgROI0() const { return {window_.read(TARSA_RG_ROI_X), window_.read(TARSA_RG_ROI_Y)}; }
    /// How many cells have a match.
    std::uint32_t GetPSBDepthBin0() const { return window_.read(TARSA_PSB_DEPTH_BIN_0); }
    /// The size of the picture that a channel reads.
    Size GetRMASize(ePDERMACh channel) const;

    void RegisterWrite(std::uint32_t offset, std::uint32_t value) { window_.write(offset, value); }

  private:
    void Configure(eCPDERegsType type, std::uint32_t tweak, Size output);
    Size SizeAt(std::uint32_t offset) const;
    void Enable(ePDEWMACh channel);
    void LogOutput(const char* kind, ePDEWMACh channel, const void* data, std::size_t stride,
                   Size size) const;

    const RegisterBlock window_;
    RegsUpdate regsUpdate_;
    PCEDepthConfig depthConfig_ = depthPresets[1];
};
