#pragma once
// The focus core as the filter creates it: it can score with the whole filter bank, tile grids and
// blur tiles, and tunes the luma that the statistics look at to the noise of the colours.

#include "camera/drivers/Algorithm/3A/focus/CAFAFE.h"

class CAFAFEESKO : public CAFAFE {
  public:
    using CAFAFE::CAFAFE;

    /// Tiles and blur are only scored together with the filter bank.
    void ComputeWeightedAFScore(Host* host, const sMetaData& meta, bool newStats,
                                sCIspMetaDataSharedCBAFDebug* debug, bool tiles,
                                bool blur) override;

  private:
    void ProcessAFTileStats();
    void ProcessBlurMTileStats();
};
