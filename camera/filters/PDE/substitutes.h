#pragma once
// What stands in for outputs that the host has lent no buffers for, when the filter itself needs
// what the engine writes there.

#include "camera/drivers/PDE/CPDEDrv.h"
#include "camera/filters/PDE/DepthFrame.h"

class CPDEProc;

/// The engine writes into the workspace, if the output has no buffer. False: it has one, or there
/// is no room. `who` is for the log.
bool substitute_output(CPDEProc& filter, const DepthOutputs& out, ePDEWMACh channel,
                       const char* who);
/// The same for all that the host needs to mend a calibration.
void substitute_for_calibration(CPDEProc& filter, const DepthOutputs& out);
