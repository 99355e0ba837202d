#pragma once
// The distortion and extrinsic records in readable form, for the parsers' SpecialFn.

#include "camera/records/lens/optics_calibration.h"
#include "pellum/types.h"

namespace nvm {

struct DumpStyle {
    PellumPrinter print;
    bool wide; ///< else the module is a tele camera
    bool raw;  ///< byte maps follow
};

/// Null: the module has none.
void ShowExtBaseData(const DumpStyle& style, const sExtBaseCalData* record);
void ShowDistortionData(const DumpStyle& style, const sDistortionCalData& record, bool posture);

void ShowY37ExtBaseData(const DumpStyle& style, const sExtBaseCalData& record);
void ShowY37DistortionData(const DumpStyle& style, const sDistortionCalData& record);

} // namespace nvm
