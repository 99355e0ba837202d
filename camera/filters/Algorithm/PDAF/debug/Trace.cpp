#include "camera/filters/Algorithm/PDAF/debug/Trace.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

namespace PDAF::Trace {

using Debug::code_of, Debug::Fields, Debug::limited, Debug::nearest, Debug::PackedRegion,
    Debug::PackedRoi, Debug::PackedTile;

void Channel::Set(std::size_t which, const Sensor& from, const ROIManager& rois,
                  const Scene& measured, const Output& output) {
    PELLUM_CHECK_TEXT(ASSERT, "false", which < std::size(measured.sceneInfo));
    std::memset(static_cast<void*>(this), 0, sizeof(*this));
    const FrameInfo& frame = output.frameInfo;
    channel = frame.channel;
    version = currentVersion;
    frameNumber = frame.frameNumber;
    measure = static_cast<std::uint8_t>(which);
    if (from.pDescr != nullptr) {
        sizeX = limited<std::int16_t>(from.pDescr->sizeX);
        sizeY = limited<std::int16_t>(from.pDescr->sizeY);
    }
    sensor = from.config.rect;
    binningX = limited<std::uint8_t>(from.config.binningX);
    binningY = limited<std::uint8_t>(from.config.binningY);
    focusPosition = frame.focusPosition;
    std::ranges::transform(rois.objects, objects, [](const auto& it) { return PackedRoi(it); });
    std::ranges::copy(frame.afe.rects, afe);
    visible = rois.visibleRect;
    scene.pack(measured.sceneInfo[which], 0, 512);
    focusPos = limited<std::uint8_t>(output.focusPos);
    focusPosGoal = limited<std::uint8_t>(output.focusPosGoal);
    target = nearest<std::int16_t>(output.target * 16);
    flags = Fields<std::uint16_t>()
                .add(1, frame.lensMoving)
                .add(2, code_of(frame.method))
                .add(4, code_of(output.inFocusRoi.roiType))
                .add(1, output.focusStable)
                .add(1, output.forcedTrigger)
                .add(3, code_of(output.status));
    PackedTile* tile = tiles;
    for (int k = 0; k < Scene::regionsMax; ++k) {
        const Region& region = measured.regions[k];
        regions[k] = PackedRegion(region, 1);
        for (const Region::Tile& it : region.used())
            *tile++ = PackedTile(it, measure);
    }
}

std::size_t Channel::size() const {
    constexpr std::size_t count = 63;
    std::size_t used = 0;
    for (const PackedRegion& region : regions)
        used += (region.tiling[0] & count) * (region.tiling[1] & count);
    return offsetof(Channel, tiles) + sizeof(PackedTile) * std::min(used, tilesMax);
}

void Channel::Print() const { PrintRecord(channel, frameNumber, "channel", this, size()); }

void PrintRecord(std::size_t channel, std::uint64_t index, const char* type, const void* data,
                 std::size_t size) {
    constexpr std::size_t line = 108;
    CLogger::Print(":pdaf:{\"ch\":%zu,\"index\":%lld,\"type\":\"%s\",\"data\":\"..\n", channel,
                   static_cast<long long>(index), type);
    PrintBase64Buffer(data, size, ":pdaf:..%s..\n", ":pdaf:..%s\"}\n", line);
}

void PrintBase64Buffer(const void* data, std::size_t size, const char* format,
                       const char* lastFormat, std::size_t maxLineLength) {
    constexpr char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    char line[128];
    PELLUM_CHECK_TEXT(ASSERT, "src && nBytes", data != nullptr && size != 0);
    PELLUM_CHECK(ASSERT, (maxLineLength % 4) == 0);
    PELLUM_CHECK(ASSERT, maxLineLength != 0 && maxLineLength < sizeof(line));
    const auto* from = static_cast<const std::uint8_t*>(data);
    const std::uint8_t* const end = from + size;
    while (from != end) {
        char* to = line;
        while (from != end && to != line + maxLineLength) {
            const auto left = std::min<std::size_t>(static_cast<std::size_t>(end - from), 3);
            std::uint32_t group = 0;
            for (std::size_t i = 0; i < 3; ++i)
                group = group << 8 | (i < left ? from[i] : 0u);
            for (std::size_t i = 0; i < 4; ++i)
                *to++ = i <= left ? digits[group >> (18 - 6 * i) & 63] : '=';
            from += left;
        }
        *to = '\0';
        const char* const chosen = from == end && lastFormat != nullptr ? lastFormat : format;
        // The formats are this file's own, or a test's.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
        CLogger::Print(chosen != nullptr ? chosen : "%s", line);
#pragma GCC diagnostic pop
    }
}

} // namespace PDAF::Trace
