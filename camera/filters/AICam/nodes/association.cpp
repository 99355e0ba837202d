#include "camera/filters/AICam/nodes/association.h"

#include "camera/filters/AICam/nodes/munkres.h"
#include "camera/numerics/heapsort.h"
#include "pellum/check.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::uint32_t most = CISP_AC_V1_MAX_RESULT_OBJECTS;

/// One run of the association.
class Association {
  public:
    Association(AcTrkV1Tracks& tracks, const AcTrkV1ObjectAssocParams& params, float maxCropSize)
        : tracks_(tracks), params_(params), maxCropSize_(maxCropSize) {
        for (AcTrkV1Object& track : All()) {
            track.killFlag = kAcTrkV1ObjectKillFlag_None;
            track.object.isCarriedOver = 1;
        }
    }

    std::span<AcTrkV1Object> All() const { return {tracks_.objects, tracks_.count}; }

    void Age(AcTrkV1Object& track) const {
        track.killFlag = track.missCount >= params_.maxMissCount ? kAcTrkV1ObjectKillFlag_Kill
                                                                 : kAcTrkV1ObjectKillFlag_Maybe;
    }

    void Match(const AcV1Object* detected, std::uint32_t count) {
        const std::uint32_t size = std::max(tracks_.count, count);
        float costs[most * most];
        std::uint32_t rows[most];
        const auto overlap = [&](std::uint32_t row, std::uint32_t column) {
            return Iou(RectOf(tracks_.objects[row].object), RectOf(detected[column]));
        };
        constexpr float nobody = 2;
        for (std::uint32_t row = 0; row < size; ++row)
            for (std::uint32_t column = 0; column < size; ++column)
                costs[row * size + column] =
                    row < tracks_.count && column < count ? 1 - overlap(row, column) : nobody;
        bmMunkres(costs, size, rows);

        for (std::uint32_t column = 0; column < size; ++column) {
            const std::uint32_t row = rows[column];
            const bool real = row < tracks_.count && column < count;
            if (real && overlap(row, column) >= params_.minIou) {
                Refresh(tracks_.objects[row], detected[column]);
                continue;
            }
            if (column < count) Begin(detected[column], column);
            if (row < tracks_.count) {
                ++tracks_.objects[row].missCount;
                Age(tracks_.objects[row]);
            }
        }
    }

    /// Those without an exemplar don't begin.
    void Begin(const AcV1Object& object, std::uint32_t index) {
        AcTrkV1Object track;
        track.object = object;
        if (FindExemplar(track)) unmatched_[numUnmatched_++] = static_cast<std::uint8_t>(index);
    }

    /// Makes room for new tracks: the oldest of the unseen go.
    void KeepTo(std::uint32_t limit) {
        std::uint32_t remaining = numUnmatched_, count = 0;
        AcTrkV1Object* unseen[most];
        for (AcTrkV1Object& track : All()) {
            if (track.killFlag != kAcTrkV1ObjectKillFlag_Kill) ++remaining;
            if (track.killFlag == kAcTrkV1ObjectKillFlag_Maybe) unseen[count++] = &track;
        }
        if (remaining <= limit) return;
        const std::uint32_t excess = remaining - limit;
        PELLUM_CHECK_TEXT(ASSERT, "Not enough kill candidates!", excess <= count);
        bmHeapsort(unseen, count, sizeof(unseen[0]), [](const void* a, const void* b) {
            const auto age = [](const void* it) {
                return (*static_cast<AcTrkV1Object* const*>(it))->age;
            };
            return std::int32_t{age(a) < age(b)};
        });
        for (std::uint32_t i = 0; i < excess; ++i)
            unseen[i]->killFlag = kAcTrkV1ObjectKillFlag_Kill;
    }

    /// New tracks take the slots that are free.
    void Finish(const AcV1Object* detected, std::uint32_t* nextObjectId, AcTrkV1Object* reordered) {
        bool used[most] = {};
        for (const AcTrkV1Object& track : All())
            if (track.killFlag != kAcTrkV1ObjectKillFlag_Kill) {
                PELLUM_CHECK_TEXT(ASSERT, "Invalid trackInd!", track.trackInd < most);
                used[track.trackInd] = true;
            }
        AcTrkV1Object* next = reordered;
        for (std::uint32_t i = 0; i < numUnmatched_; ++i) {
            AcTrkV1Object& track = *next++ = {};
            track.object = detected[unmatched_[i]];
            track.object.id = (*nextObjectId)++;
            FindExemplar(track);
            track.trackInd =
                tracks_.count == 0
                    ? unmatched_[i]
                    : static_cast<std::uint32_t>(std::find(used, used + most, false) - used);
            used[track.trackInd] = true;
        }
        const auto keep = [&](bool matched) {
            const AcTrkV1Object* const first = next;
            for (const AcTrkV1Object& track : All())
                if (track.killFlag != kAcTrkV1ObjectKillFlag_Kill &&
                    matched == (detected != nullptr && track.missCount == 0))
                    *next++ = track;
            return static_cast<std::uint32_t>(next - first);
        };
        tracks_.numNew = numUnmatched_;
        tracks_.numMatched = keep(true);
        keep(false);
        tracks_.count = static_cast<std::uint32_t>(next - reordered);
        std::copy(reordered, next, tracks_.objects);
        for (AcTrkV1Object& track : All())
            if (track.age != 0xFFFFFFFF) ++track.age;
    }

  private:
    bool FindExemplar(AcTrkV1Object& track) const {
        return acTrkV1CropComputeExemplarRoi(track.object, params_, maxCropSize_,
                                             &track.exemplarRoi, &track.exemplarContext);
    }

    void Refresh(AcTrkV1Object& track, const AcV1Object& detected) const {
        track.missCount = 0;
        if (params_.useDetBox) {
            const AcV1Object old = track.object;
            const float kept = params_.sizeSmoothing;
            AcV1Object& object = track.object = detected;
            object.id = old.id;
            object.width = kept * old.width + (1 - kept) * detected.width;
            object.height = kept * old.height + (1 - kept) * detected.height;
            object.x = detected.x + (detected.width - object.width) / 2;
            object.y = detected.y + (detected.height - object.height) / 2;
            object.isCarriedOver = 1;
        }
        if (!FindExemplar(track)) track.killFlag = kAcTrkV1ObjectKillFlag_Kill;
    }

    AcTrkV1Tracks& tracks_;
    const AcTrkV1ObjectAssocParams& params_;
    float maxCropSize_;
    std::uint8_t unmatched_[most]; ///< detections that become tracks
    std::uint32_t numUnmatched_ = 0;
};

} // namespace

AcDetV1Rect RectOf(const AcV1Object& object) {
    AcDetV1Rect rect = {};
    rect.x1 = object.x;
    rect.y1 = object.y;
    rect.x2 = object.x + object.width;
    rect.y2 = object.y + object.height;
    return rect;
}

bool acTrkV1CropComputeExemplarRoi(const AcV1Object& object, const AcTrkV1ObjectAssocParams& params,
                                   float maxSize, AcV1Rect* roi, float* usedContext) {
    const float width = object.width, height = object.height, sides = width + height;
    if (!(width > 0 && height > 0)) return false;
    const float x = object.x + width / 2, y = object.y + height / 2;
    const float limit = std::min(maxSize, 2 * std::min(x, y));
    if (!(limit >= std::min(width, height) * params.minEdgeRatio)) return false;

    float context = params.contextAmount * sides;
    const auto size_with = [&] { return std::sqrt((width + context) * (height + context)); };
    float size = size_with();
    if (size > limit) {
        const float square = sides * sides - 4 * (width * height - limit * limit);
        if (square < -0.01f) return false;
        const float root = std::sqrt(std::max(square, 0.0f)), smaller = (root - sides) / 2;
        context = smaller < context ? smaller : (-sides - root) / 2;
        if (width + context < 0.01f || height + context < 0.01f) return false;
        size = size_with();
    }
    *usedContext = context / sides;
    *roi = {std::max(0.0f, x - size / 2), std::max(0.0f, y - size / 2), size, size};
    return true;
}

void acTrkV1ObjectAssocTrkDet(AcTrkV1Tracks* tracks, const AcV1Object* detected,
                              std::uint32_t numDetected, const AcTrkV1ObjectAssocParams& params,
                              float maxCropSize, std::uint32_t* nextObjectId,
                              AcTrkV1Object* reordered) {
    PELLUM_CHECK_TEXT(ASSERT, "Invalid numTrkObjects!", tracks->count <= most);
    PELLUM_CHECK_TEXT(ASSERT, "Invalid numDetObjects!", numDetected <= most);
    Association association(*tracks, params, maxCropSize);
    if (detected == nullptr)
        for (AcTrkV1Object& track : association.All())
            association.Age(track);
    else if (std::max(tracks->count, numDetected) > 0)
        association.Match(detected, numDetected);
    association.KeepTo(most);
    association.Finish(detected, nextObjectId, reordered);
}

std::uint32_t acTrkV1ObjectRemoveOldOverlapObjects(AcTrkV1Object* tracks, std::uint32_t count,
                                                   float overlapThreshold) {
    bmHeapsort(tracks, count, sizeof(AcTrkV1Object), [](const void* a, const void* b) {
        return std::int32_t{static_cast<const AcTrkV1Object*>(a)->age >
                            static_cast<const AcTrkV1Object*>(b)->age};
    });
    for (std::uint32_t i = 0; i < count; ++i) {
        const AcDetV1Rect younger = RectOf(tracks[i].object);
        AcTrkV1Object* const end =
            std::remove_if(tracks + i + 1, tracks + count, [&](const AcTrkV1Object& track) {
                const AcDetV1Rect older = RectOf(track.object);
                const float smaller = std::max(1e-5f, std::min(younger.Area(), older.Area()));
                return Intersection(younger, older) / smaller > overlapThreshold;
            });
        count = static_cast<std::uint32_t>(end - tracks);
    }
    return count;
}
