#pragma once
// Phase detection without an ISP, an engine or a lens: each tile's measures come from a script.

#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/control/Controller.h"
#include "camera/filters/Algorithm/PDAF/scene/Scene.h"

#include <functional>
#include <memory>

namespace PDAF::test {

using PixelEngine::Measure, PixelEngine::TileResult;

/// A tile of which both measures are sure.
inline TileResult sharp_at(float defocus) {
    TileResult it = {};
    for (Measure& measure : it.measures)
        measure = {2000, 8000, defocus, 0.01f, 0, PixelEngine::VALID, {}};
    return it;
}

/// The pixel engine's answer for a piece of a region.
inline void answer(const Region& region, const Rect& chunk,
                   const std::function<TileResult(const Rect& tile)>& script, Update& update) {
    update.subsetTileRect = chunk;
    update.subsetSensorRect = region.getSensorRectForTiles(chunk);
    update.sensorRect = region.sensorRect;
    update.tileSize = region.tileSize;
    update.tileCount = region.tileCount;
    update.context.params.flow.levels[0] = 1;
    update.context.params.flow.levels[1] = 2;
    update.context.params.neighbourhood = 3;
    update.context.params.correlationEnabled = 1;
    TileResult* tile = update.context.output.tiles;
    for (int y = chunk.start.y; y < chunk.end().y; ++y)
        for (int x = chunk.start.x; x < chunk.end().x; ++x)
            *tile++ = script(region.getSensorRectForTiles({{x, y}, {1, 1}}));
}

/// One camera from its regions to the lens, which goes all the way at once.
struct Stage {
    /// Where the lens would have to be for a part of the picture.
    std::function<float(const Rect& tile)> depth = [](const Rect&) { return 100.0f; };
    /// For what isn't just a depth.
    std::function<TileResult(const Rect& tile)> script = [this](const Rect& tile) {
        return sharp_at(depth(tile) - static_cast<float>(lens));
    };

    const SensorDescr& descr = SENSORDESCR_ModA_IMX353_2X1HHC;
    Intent intent = PHOTO;
    Rect whole = Rect::WithSize({descr.sizeX, descr.sizeY});
    int lens = 100, budget = 0;
    std::uint64_t time = 1000;
    bool newRequest = false;

    FrameInfo frame = [] {
        FrameInfo it = {};
        it.noiseModel[2] = it.sensorGain = it.totalGain = 1;
        it.lux = 500;
        it.frameRate = 30 << 8;
        it.method = FocusMethod::PDAF;
        return it;
    }();
    ROIManager rois;
    std::unique_ptr<Scene> scene = std::make_unique<Scene>();
    Controller controller;
    std::unique_ptr<Update> update = std::make_unique<Update>();

    /// Measures one piece, and lets the lens follow. There must be a region.
    Output run() {
        Rect window;
        const Sensor sensor = {&descr, nullptr, {whole, 1, 1}, intent};
        rois.intent = intent;
        scene->setRegions(sensor, 0, whole, rois, window);
        Region& region = *scene->getNextRegionToUpdate(window);
        const Rect chunk = region.getNextChunk(descr.focusTuning.engine, budget);
        frame.focusPosition = static_cast<std::uint16_t>(lens);
        update->id = scene->indexOf(region);
        update->frameInfo = frame;
        answer(region, chunk, script, *update);
        scene->update(intent, *update, false, false);
        const Output output = controller.run(
            descr.focusTuning, newRequest, intent, frame, scene->sceneInfo[0].defocus,
            scene->sceneInfo[1].defocus, chunk.size.x * chunk.size.y, time);
        newRequest = false;
        time += 33;
        if (output.status == Status::TRACKING)
            lens = std::clamp(static_cast<int>(output.target + 0.5f), 0, 255);
        return output;
    }
    Output run(int frames) {
        while (--frames > 0)
            run();
        return run();
    }
};

} // namespace PDAF::test
