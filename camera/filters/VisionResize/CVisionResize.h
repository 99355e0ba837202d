#pragma once
// Makes small images of a channel's raw frames, for detection and depth. The base has the settings
// and their commands.

#include "camera/bases/command.h"
#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"
#include "pellum/filters/CFilter.h"

enum eCVisionResizeOutput : std::uint32_t {
    CVISIONRESIZE_OUTPUT_0, ///< the small image
    CVISIONRESIZE_OUTPUT_1, ///< an infrared one at full size
    CVISIONRESIZE_OUTPUT_TOT,
};
enum eCVisionResizePool : std::uint32_t {
    CVISIONRESIZE_POOL_OUTPUT_INTERNAL_0,
    CVISIONRESIZE_POOL_OUTPUT_INFRARED,
    CVISIONRESIZE_POOL_OUTPUT_HOST, ///< comes before the internal one
    CVISIONRESIZE_POOL_TOT,
};

class CVisionResize : public CFilter {
  public:
    static constexpr std::uint32_t PROPERTY_INFRARED_OUTPUT = 0x1A00;

    // --- for other tasks; they wait until the filter's task has done it ---
    int InputCropSet(const sBTRect& crop);
    int OutputSizeSet(std::uint16_t width, std::uint16_t height);
    int OutputFormatSet(eDMAPixelFormat format);
    int ForceSubsampleSet(bool on);
    int PDPEnable(bool on);
    int PropertyWrite(std::size_t ch, std::uint32_t id, std::uint32_t value);
    int PropertyRead(std::size_t ch, std::uint32_t id, std::uint32_t* value);
    /// The table has 257 entries.
    int RadialGainInit(std::uint8_t shift, const std::uint16_t* table);

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

  protected:
    CVisionResize(const char* name, CObject* parent, int priority, std::size_t channel);

    const std::size_t channel_;
    sBTRect inputCrop = {0, 0, 216, 256};
    std::uint16_t outputWidth = 216, outputHeight = 256;
    eDMAPixelFormat outputFormat = DMA_PIXEL_FORMAT_RAW14;
    bool forceSubsample = true;
    bool pdpEnable = true;
    bool infraredOutput = false;
    // Kept for a generation whose pipe has a radial gain.
    std::uint8_t radialGainShift = 3;
    std::array<std::uint16_t, 257> radialGains;

  private:
    using Head = camera::NowHead;
    void CmdInputCropSet(const Head&, const sBTRect& crop) { inputCrop = crop; }
    void CmdOutputSizeSet(const Head&, std::uint16_t width, std::uint16_t height);
    void CmdOutputFormatSet(const Head&, eDMAPixelFormat format);
    void CmdForceSubsampleSet(const Head&, bool on) { forceSubsample = on; }
    void CmdPDPEnable(const Head&, bool on) { pdpEnable = on; }
    void CmdPropertyWrite(const Head&, std::uint32_t id, std::uint32_t value);
    void CmdPropertyRead(const Head&, std::uint32_t id, std::uint32_t& value);
    void CmdRadialGainInit(const Head&, std::uint8_t shift, const std::uint16_t* table);
};
