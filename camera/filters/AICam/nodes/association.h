#pragma once
// Which of the followed faces a detection is.

#include "camera/filters/AICam/nodes/nodes.h"
#include "camera/filters/AICam/nodes/rectangles.h"

enum eAcTrkV1ObjectKillFlag : std::uint32_t {
    kAcTrkV1ObjectKillFlag_None,
    kAcTrkV1ObjectKillFlag_Maybe, ///< unseen by the detector: the first to go when there are too
                                  ///< many
    kAcTrkV1ObjectKillFlag_Kill,
};

struct AcTrkV1ObjectAssocParams {
    float minIou = 0.2f;        ///< of a face and its detection
    float contextAmount = 0.5f; ///< around a face, in its exemplar
    float minEdgeRatio = 0.3f;  ///< an exemplar's least size at the image's edge, in the face's
    float sizeSmoothing = 0;    ///< a track's old size, in its new one
    std::uint32_t maxMissCount = 2;
    bool useDetBox = true;
};

/// Tracks, and what has come of them: `numNew` first, then `numMatched`, then the others.
struct AcTrkV1Tracks {
    AcTrkV1Object* objects;
    std::uint32_t count, numNew, numMatched;
};

/// A square around a face, with something of its surroundings. False when the image's left or top
/// edge leaves too little room.
bool acTrkV1CropComputeExemplarRoi(const AcV1Object& object, const AcTrkV1ObjectAssocParams& params,
                                   float maxSize, AcV1Rect* roi, float* usedContext);

/// Refreshes, begins and ends tracks. Without `detected` the detector hasn't run, and all just get
/// older. `reordered` has room for as many tracks as a result has objects.
void acTrkV1ObjectAssocTrkDet(AcTrkV1Tracks* tracks, const AcV1Object* detected,
                              std::uint32_t numDetected, const AcTrkV1ObjectAssocParams& params,
                              float maxCropSize, std::uint32_t* nextObjectId,
                              AcTrkV1Object* reordered);

/// Drops older tracks that lie on younger ones. Answers how many remain, youngest first.
std::uint32_t acTrkV1ObjectRemoveOldOverlapObjects(AcTrkV1Object* tracks, std::uint32_t count,
                                                   float overlapThreshold);

AcDetV1Rect RectOf(const AcV1Object& object);
