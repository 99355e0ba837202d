#pragma once
// The back-end scalers.

#include "camera/filters/AlgoControl/CAlgoControlProcBase.h"

class CAlgoControlBESProc final : public CAlgoControlProcBase {
  public:
    using CAlgoControlProcBase::CAlgoControlProcBase;

    int OutputSizeSet(std::size_t ch, std::uint16_t width, std::uint16_t height,
                      std::uint16_t paddingRows, std::uint16_t bufferHeight,
                      eBackEndOutput output) {
        return Forward(&CAlgoControl::OutputSizeSet, ch, width, height, paddingRows, bufferHeight,
                       output);
    }
    int OutputFormatSet(std::size_t ch, eBESProcOutputFormat format,
                        eBESProcOutputPackType packType, eBackEndOutput output, bool compress) {
        return Forward(&CAlgoControl::OutputFormatSet, ch, format, packType, output, compress);
    }
    int ScalerCropSet(std::size_t ch, const sBTRect& crop, eBackEndOutput output) {
        return Forward(&CAlgoControl::ScalerCropSet, ch, crop, output);
    }
    int Zoom1xCropSet(std::size_t ch, const sBTRect& crop, std::uint8_t scaler) {
        return Forward(&CAlgoControl::Zoom1xCropSet, ch, crop, scaler);
    }
    int OutputStreamEnable(std::size_t ch, eBackEndOutput output, bool enable,
                           std::uint32_t value) {
        return Forward(&CAlgoControl::OutputStreamEnable, ch, output, enable, value);
    }
    int InterleaveSet(std::uint32_t enable, std::uint32_t ch) {
        const auto [handles, channel] = MapChannel(ch);
        int rc = 0;
        for (CAlgoControl* const filter : handles)
            if (filter != nullptr)
                rc |= filter->InterleaveSet(enable, static_cast<std::uint32_t>(channel));
        return rc;
    }
    int ScalerSharpnessKnobSet(std::size_t ch, std::uint8_t knob) {
        return Forward(&CAlgoControl::ScalerSharpnessKnobSet, ch, knob);
    }
    int ScalerSharpnessKnobGet(std::size_t ch, std::uint8_t* knob) {
        return Forward(&CAlgoControl::ScalerSharpnessKnobGet, ch, knob);
    }
    int ChromaSampleOffsetSet(std::size_t ch, std::uint8_t offsetH, std::uint8_t offsetV,
                              eBackEndOutput output) {
        return Forward(&CAlgoControl::ChromaSampleOffsetSet, ch, offsetH, offsetV, output);
    }
};
