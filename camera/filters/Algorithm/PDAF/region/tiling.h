#pragma once
// How a part of the sensor is cut into tiles, and tiles into pieces of work.

#include "camera/filters/Algorithm/PDAF/pixelengine/Update.h"
#include "camera/records/focus_pixels/SensorDescr.h"

namespace PDAF {

/// Tiles of about the tuned size over as much of `roi` as lies in `clipRect`, their edges on the
/// focus grid. They get larger where there would be more than `tileCountMax`. No tiles: nothing of
/// it can be measured.
void GetTiling(const Sensor& sensor, const Rect& clipRect, const Rect& roi, int tileCountMax,
               Rect& sensorRect, Vector2& tileCount, Vector2& tileSize);

/// Whole columns, about `tileBudget` tiles, from the column `next` on, which then says where to go
/// on. Pieces overlap, because the tiles at an inner edge lack neighbours.
Rect GetNextChunk(const FocusTuning::Engine& engine, const Vector2& tileCount, int tileBudget,
                  int& next);

/// The tiles of a finished piece that had all their neighbours: in the piece, and among
/// `tileCount` tiles.
void GetValidUpdateSubset(const Update& update, const Vector2& tileCount, Rect& src, Rect& dst);

} // namespace PDAF
