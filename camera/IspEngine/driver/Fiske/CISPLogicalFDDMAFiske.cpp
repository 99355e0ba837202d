/*
 * Writes a face detector channel's address, and where it has them its stride and format, straight
 * into the registers, with the channel's number choosing which ones.
 */
#include "camera/IspEngine/driver/Fiske/CISPLogicalFDDMAFiske.h"

#include "camera/IspEngine/registers/face_detector.h"
#include "camera/drivers/RegisterBlock.h"
#include "pellum/check.h"

CISPLogicalFDDMAFiske::CISPLogicalFDDMAFiske(const char* name, CObject* parent,
                                             _eLogicalFDDMAFiske idIn)
    : CISPLogicalDMA(name, parent), dmaId(idIn) {
    PELLUM_CHECK(ASSERT, idIn < ISPHWFiskeFDDMAId_MAX_ITEM);
}

void CISPLogicalFDDMAFiske::GetDmaInfo(unsigned int& regOffset, unsigned int& isSource) const {
    // There is no single offset to report, so it is 0; only the direction depends on the channel.
    regOffset = 0;
    isSource = dmaId < firstOutput;
}

void CISPLogicalFDDMAFiske::WriteToHW(unsigned int bank) const {
    namespace block = isp::face_detector;
    const auto address = static_cast<std::uint32_t>(addr);
    // The bank selects among the output registers only; any value but 0 means the second.
    const RegisterBlock inputs(block::pre_processing), outputs(block::outputs(bank != 0));
    // Input 0 also sets the format for the whole picture. Input 2 would use chroma_stride[1] and
    // input_address[2]. Outputs beyond map_count have an address but no stride.
    if (dmaId == 0) {
        set(inputs, block::input_address[0](address), block::luma_stride(stride),
            block::pixel_format(pixelFormat));
    } else if (dmaId < firstOutput) {
        set(inputs, block::chroma_stride[dmaId - 1](stride), block::input_address[dmaId](address));
    } else if (const unsigned int output = dmaId - firstOutput; output < block::map_count) {
        set(outputs, block::map_address[output](address), block::map_stride[output](stride));
    } else {
        set(outputs, block::result_address[output - block::map_count](address));
    }
}
