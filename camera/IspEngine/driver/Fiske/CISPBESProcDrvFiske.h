#pragma once
// The driver of the back-end scalers.

class CISPBESProcDrvFiske {
  public:
    // The warp core loses its program with the back end's power.
    static void LoadWarpM3(); ///< unless it is loaded
    static void StopWarpM3();

    static inline unsigned staticWarpM3Loaded = 0;
};
