#include "camera/filters/Algorithm/PDAF/debug/Metadata.h"

#include <cstring>

namespace PDAF::Debug {
namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;

std::int32_t quarters(float defocus) { return nearest<std::int32_t>(defocus * 4); }
std::uint64_t positive(std::int64_t value) {
    return static_cast<std::uint64_t>(std::max<std::int64_t>(value, 0));
}

} // namespace

void Frame::save(const Sensor& from, const FrameInfo& frame, const ROIManager& rois) {
    std::memset(static_cast<void*>(this), 0, sizeof(*this));
    frameNumber = frame.frameNumber.low;
    sensor = from.config.rect;
    binningX = limited<u8>(from.config.binningX);
    binningY = limited<u8>(from.config.binningY);
    focusPosition = frame.focusPosition;
    intent = static_cast<u8>(rois.intent);
    std::ranges::transform(rois.objects, objects, [](const auto& it) { return PackedRoi(it); });
    std::ranges::copy(frame.afe.rects, afe);
    visible = rois.visibleRect;
}

void Output::save(const PDAF::Output& it) {
    const FrameInfo& frame = it.frameInfo;
    frameNumber = static_cast<u16>(frame.frameNumber.low);
    state = Fields<u16>()
                .add(3, code_of(it.status))
                .add(2, frame.flashState <= FlashState::STROBE ? u8(frame.flashState) : 0)
                .add(10, frame.lux);
    focusPos = limited<u8>(it.focusPos);
    focusPosGoal = limited<u8>(it.focusPosGoal);
    target = nearest<std::int16_t>(it.target * 16);
    rateFactor = nearest<std::int16_t>(it.rateFactor * 128);
    levelFloor = limited<u8>(it.levelFloor);
    level = limited<u8>(it.level);
    flags = Fields<u16>()
                .add(1, frame.lensMoving)
                .add(2, code_of(frame.method))
                .add(1, it.focusStable)
                .add(1, it.forcedTrigger)
                .add(1, it.muteFocusHint)
                .add(1, it.marginal)
                .add(1, it.shiftMapExpected)
                .add(4, code_of(it.inFocusRoi.roiType))
                .add(1, it.flowEnabled)
                .add(1, it.corrEnabled)
                .add(1, it.shiftMapEnabled)
                .add(1, frame.noShiftMap);
    for (int i = 0; i < 2; ++i)
        flareInput[i] =
            limited<std::int8_t>(arch::saturate<std::int32_t>(frame.flareInput[i]) >> 1);
}

void StateFlow::save(const SceneInfo& info) {
    const SceneDefocus& it = info.defocus;
    defocus = Fields<u32>()
                  .add_signed(11, quarters(it.defocus))
                  .add(7, arch::saturate<u32>(it.percentile + 0.5f))
                  .add(7, positive(it.totalValid))
                  .add(7, positive(it.total));
    totalConf = limited<u16>(it.totalConf);
    result = Fields<u16>()
                 .add(8, code_of(it.roiType))
                 .add(4, arch::saturate<u32>(info.objectWeight * 16))
                 .add(4, it.flareLevel);
}

void StateCorr::save(const SceneInfo& info, const SweepTrigger& trigger,
                     const PDAF::Output& output) {
    const SceneDefocus& it = info.defocus;
    const SweepTrigger::Watch& state = trigger.watch();
    const auto [minConf, minValid] = trigger.needed();
    defocus = Fields<u32>()
                  .add_signed(11, quarters(it.defocus))
                  .add(5, positive(state.range))
                  .add(11, positive(minValid))
                  .add(4, state.triggerCount)
                  .add(1, it.corrhisto);
    totalConf = limited<u16>(it.totalConf);
    totalValid = limited<u16>(it.totalValid);
    const int count = output.searchPosCount;
    const u8 first = output.searchPositions[0],
             last = count > 0 ? output.searchPositions[count - 1] : first;
    watch = Fields<std::uint64_t>()
                .add(11, positive(minConf))
                .add(12, state.counter)
                .add_signed(9, state.max)
                .add_signed(9, state.min)
                .add_signed(9, state.maxStable)
                .add_signed(9, state.minStable)
                .add(1, first < last)
                .add(1, first > last);
}

void Region::save(const PDAF::Region& from, int measure) {
    std::memset(static_cast<void*>(this), 0, sizeof(*this));
    region = PackedRegion(from, 8);
    std::ranges::transform(from.used(), tiles,
                           [measure](const auto& it) { return PackedTile(it, measure); });
    summary.measure = pack_measure(from.summary, 0, 255);
    summary.flags = from.summary.flags;
}

void History::clear() {
    newest = capacity - 1;
    count = 0;
}

void History::save(const Output& output, const StateFlow& flow, const StateCorr& corr) {
    count = std::min<u16>(count + 1, capacity);
    newest = newest + 1 < capacity ? newest + 1 : 0;
    entries[newest] = {output, flow, corr};
}

void WeightMap::save(const MiniMap& map) {
    const auto u16_of = limited<u16>;
    header0 = static_cast<u16>(map.header[0]);
    header1 = static_cast<u32>(map.header[1]);
    columns = u16_of(map.columns);
    rows = u16_of(map.rows);
    stride = u16_of(static_cast<std::int64_t>(map.stride));
    startX = u16_of(map.x);
    startY = u16_of(map.y);
    endX = u16_of(map.x + map.width);
    endY = u16_of(map.y + map.height);
    low = map.low;
    high = map.high;
    std::ranges::copy(map.data, data);
}

void Metadata::Save(const Sensor& sensor, const Scene& scene, const ROIManager& rois,
                    const Controller& controller, const PDAF::Output& result) {
    const auto fill = [&](auto& view, int measure) {
        const SceneInfo& info = scene.sceneInfo[measure];
        view.frame.save(sensor, result.frameInfo, rois);
        view.output.save(result);
        view.scene.pack(info, 2, 511);
        for (int k = 0; k < Scene::regionsMax; ++k)
            view.regions[k].save(scene.regions[k], measure);
    };
    fill(flow, 0);
    fill(corr, 1);
    flow.state.save(scene.sceneInfo[0]);
    corr.state.save(scene.sceneInfo[1], controller.sweepTrigger(), result);
    if (version == 0) history.clear();
    history.save(flow.output, flow.state, corr.state);
    weights.save(rois.miniMap);
    version = currentVersion;
    reserved1 = 0;
    test = mark;
    reserved2 = 0;
}

} // namespace PDAF::Debug
