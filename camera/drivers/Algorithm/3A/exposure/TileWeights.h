#pragma once
// How much each tile counts in the scene's brightness.

#include "camera/drivers/Algorithm/3A/exposure/basics.h"

namespace aaa::exposure {

struct TileWeights {
    TileWeights() { AdjustTileWeightingMatrix(1, 1, 1, 1); }

    /// Narrows the weights towards the centre as the window shrinks within the tiles' region.
    void AdjustTileWeightingMatrix(u16 regionH, u16 regionW, u16 windowH, u16 windowW);
    /// Replaces the top left corner. Windows no longer change `tileWeights` afterwards.
    void Set(u32 countX, u32 countY, const u8* weights);

    Grid grid; ///< what AdjustTileWeightingMatrix() has weights for
    TileMap centerWeightFDAE;
    TileMap tileWeights; ///< the same, unless the host has its own
    bool tileWeightsChanged = false;
};

/// Weights by how the eight regions around the centre compare with it.
struct SceneWeights {
    /// Answers a bit for each bright region.
    u32 SceneAE(const TileMap& luma, Grid grid);

    sCAESceneDynamicMeteringParams sceneDynamicMeteringParams;
    TileMap sceneWeights = {};
    struct Results {
        u32 sceneCenterAvg, sceneBrightMask, sceneAvg, sceneBrightWeight;
    } results = {};
};

} // namespace aaa::exposure
