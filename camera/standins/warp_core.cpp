// The warp core gets no program yet: only whether it would have one is kept.

#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"

void CISPBESProcDrvFiske::LoadWarpM3() { staticWarpM3Loaded = 1; }
void CISPBESProcDrvFiske::StopWarpM3() { staticWarpM3Loaded = 0; }
