#pragma once
// A part of the sensor that is measured again and again, some columns of tiles at a time. Its tiles
// keep what was last measured.

#include "camera/filters/Algorithm/PDAF/region/tiling.h"

#include <span>

namespace PDAF {

class Region {
  public:
    static constexpr int tilesMax = PixelEngine::NTILES;
    static constexpr std::uint32_t never = 0xFFFFFFFF;

    struct Tile : PixelEngine::TileResult {
        Tile() : TileResult{} {
            for (PixelEngine::Measure& it : measures)
                it.gainError = -1;
        }
        // Running means over frames; -1: none.
        float score = -1; ///< how far out of focus
        float rank = -1;  ///< its place in the order of the scores
        bool inner = false;
    };
    /// The block of about two by two tiles that is the sharpest.
    struct MostInFocus {
        int block = -1;
        float scoreSum = -1, rankSum = -1;
        Rect tileRect = {};
    };

    /// Places the region, or moves it. Its measurements stay, as far as there are tiles for them.
    void set(const Sensor& sensor, const Rect& clipRect, const Rect& roi, RoiType type);
    void unset();
    void setSensorClipRect(const Sensor& sensor, const Rect& clipRect);
    /// Forgets what was measured.
    void clear();

    /// What to measure next: some columns of tiles. A budget below 1 has room for all.
    Rect getNextChunk(const FocusTuning::Engine& engine, int tileBudget);
    Rect getSensorRectForTiles(const Rect& tileRect) const;
    /// The brightness errors that are known from other tiles. They tell whether there is flare.
    void setGainErrorsOutsideRect(const Rect& tileRect, PixelEngine::Output::Flare& flare) const;

    /// Takes a finished piece in.
    void update(const Update& update, std::uint32_t logFlags);
    /// The lens has moved.
    void applyDefocus(float delta);
    MostInFocus findMostInFocus();

    void info(std::size_t channel, int index) const;

    int tiling() const { return tileCount.x * tileCount.y; }
    std::span<Tile> used() { return std::span(tiles).first(std::size_t(tiling())); }
    std::span<const Tile> used() const { return std::span(tiles).first(std::size_t(tiling())); }

    RoiType roiType = RoiType::NOTSET; ///< NOTSET: it is nowhere
    bool active = false;               ///< it takes measurements
    std::uint32_t age = never;         ///< updates since a piece of it was last handed out
    Rect roi = {}, clipRect = {};
    Rect sensorRect = {}; ///< what the tiles cover
    Vector2 tileSize = {}, tileCount = {};
    PixelEngine::Measure summary = {}; ///< of the cells, over all tiles
    std::uint32_t flare = 0;
    Tile tiles[tilesMax] = {}; ///< row by row

  private:
    void summarise();

    int nextChunk_ = 0; ///< its first column
};

} // namespace PDAF
