#pragma once
// The drivers that are no more than a row of data.

#include "camera/drivers/FOCUS/CAutoFocusGravity.h"
#include "camera/drivers/FOCUS/CAutoFocusVoiceCoil.h"

namespace focus {

extern const CAutoFocusVoiceCoil::Row ad5820, ad5823, dw9712, dw9717a, dw9718, rohm64241, rohm64742;
extern const CAutoFocusGravity::Row ad5816, ad5816_imx149, ad5816_ov5690;
extern const CAutoFocusGravity::Row rohm64290_imx149, rohm64290_ov5690;

template <class Driver, const typename Driver::Row& row>
struct Probe {
    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long) {
        return CAutoFocusOpenLoop::Attach<Driver>(row, ioCtrl, name, parent, sensorInfo);
    }
};

} // namespace focus

using CAutoFocusAD5820 = focus::Probe<CAutoFocusVoiceCoil, focus::ad5820>;
using CAutoFocusAD5823 = focus::Probe<CAutoFocusVoiceCoil, focus::ad5823>;
using CAutoFocusDW9712 = focus::Probe<CAutoFocusVoiceCoil, focus::dw9712>;
using CAutoFocusDW9717A = focus::Probe<CAutoFocusVoiceCoil, focus::dw9717a>;
using CAutoFocusDW9718 = focus::Probe<CAutoFocusVoiceCoil, focus::dw9718>;
using CAutoFocusROHM64241 = focus::Probe<CAutoFocusVoiceCoil, focus::rohm64241>;
using CAutoFocusROHM64742 = focus::Probe<CAutoFocusVoiceCoil, focus::rohm64742>;
using CAutoFocusAD5816 = focus::Probe<CAutoFocusAD5816Family, focus::ad5816>;
using CAutoFocusAD5816IMX149 = focus::Probe<CAutoFocusAD5816Family, focus::ad5816_imx149>;
using CAutoFocusAD5816OV5690 = focus::Probe<CAutoFocusAD5816Family, focus::ad5816_ov5690>;
using CAutoFocusROHM64290IMX149 = focus::Probe<CAutoFocusROHM64290, focus::rohm64290_imx149>;
using CAutoFocusROHM64290OV5690 = focus::Probe<CAutoFocusROHM64290, focus::rohm64290_ov5690>;
