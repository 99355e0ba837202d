#pragma once
// The debug record that travels with each result: the last frame as both kinds of measures have
// seen it, and how the last 288 frames went.

#include "camera/filters/Algorithm/PDAF/debug/words.h"

namespace PDAF::Debug {

struct Frame {
    std::uint32_t frameNumber;
    PackedRect sensor;
    std::uint8_t binningX, binningY;
    std::uint16_t focusPosition;
    std::uint8_t intent, reserved1;
    PackedRoi objects[ROIManager::objectsMax];
    PackedRect afe[2], visible;
    std::uint8_t reserved2[2];

    void save(const Sensor& sensor, const FrameInfo& frame, const ROIManager& rois);
};
static_assert(sizeof(Frame) == 164);

struct Output {
    std::uint16_t frameNumber, state;
    std::uint8_t focusPos, focusPosGoal;
    std::int16_t target;     ///< 4 fraction bits
    std::int16_t rateFactor; ///< 7 fraction bits
    std::uint8_t levelFloor, level;
    std::uint16_t flags;
    std::int8_t flareInput[2];

    void save(const PDAF::Output& output);
};
static_assert(sizeof(Output) == 16);

struct StateFlow {
    std::uint32_t defocus;
    std::uint16_t totalConf, result;

    void save(const SceneInfo& info);
};
static_assert(sizeof(StateFlow) == 8);

struct StateCorr {
    std::uint32_t defocus;
    std::uint16_t totalConf, totalValid;
    TwoWords<std::uint64_t> watch;

    void save(const SceneInfo& info, const SweepTrigger& trigger, const PDAF::Output& output);
};
static_assert(sizeof(StateCorr) == 16);

struct Region {
    PackedRegion region;
    std::uint8_t reserved[2];
    PackedTile tiles[PDAF::Region::tilesMax];
    PackedTile summary;

    void save(const PDAF::Region& region, int measure);
};
static_assert(sizeof(Region) == 1048);

/// All about one kind of measures.
template <typename State>
struct View {
    Frame frame;
    Output output;
    State state;
    PackedScene scene;
    Region regions[Scene::regionsMax];
};
using Flow = View<StateFlow>;
using Corr = View<StateCorr>;
static_assert(sizeof(Flow) == 4100 && sizeof(Corr) == 4108);

struct History {
    static constexpr std::uint16_t capacity = 288;

    struct {
        Output output;
        StateFlow flow;
        StateCorr corr;
    } entries[capacity]; ///< a ring
    std::uint16_t newest, count;

    void clear();
    void save(const Output& output, const StateFlow& flow, const StateCorr& corr);
};
static_assert(sizeof(History) == 11524);

struct WeightMap {
    std::uint16_t header0;
    std::uint32_t header1;
    std::uint16_t columns, rows, stride;
    std::uint16_t startX, startY, endX, endY;
    std::uint8_t low, high;
    std::uint8_t data[sizeof(MiniMap::data)];

    void save(const MiniMap& map);
};
static_assert(sizeof(WeightMap) == 6168);

struct Metadata {
    static constexpr std::uint16_t currentVersion = 0x21D;
    static inline std::uint32_t mark = 0; ///< goes into each record; a property sets it

    std::uint16_t version; ///< 0: there is no record
    std::uint16_t reserved1;
    std::uint32_t test, reserved2; ///< the first is `mark`
    Flow flow;
    Corr corr;
    History history;
    WeightMap weights;

    void Save(const Sensor& sensor, const Scene& scene, const ROIManager& rois,
              const Controller& controller, const PDAF::Output& output);
};
static_assert(sizeof(Metadata) == 25912 && offsetof(Metadata, corr) == 4112 &&
              offsetof(Metadata, history) == 8220 && offsetof(Metadata, weights) == 19744);

} // namespace PDAF::Debug
