/*
 * Carries a frame's results between the host's records and the detectors' structures. getOneFace()
 * copies the chosen face out, and its index leads updateFDWithLandmarkRegressor() back to the same
 * entry. odWriteResult() and attnWriteResult() fill one section between them; the second renews
 * the checksum, so it comes last. roiAdd() reads the face and attention sections again and makes a
 * region of them, with the engagement that attnWriteResult() has written.
 */
#include "camera/filters/DCN/attention/CDcnKVZMetaManager.h"

#include "camera/common/services/CROIService.h"
#include "camera/filters/DCN/modules/fd/buffers.h"
#include "camera/records/host/sections.h"
#include "camera/records/metadata.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>
#include <cstring>

using FD = sCIspMetaDataSharedFD;
using Attention = sCIspMetaDataSharedAttention;

namespace {

constexpr float frame_width = 1104, frame_height = 1312;

/// The chosen one; `none`: there isn't any.
constexpr std::uint32_t none = ~0u;
std::uint32_t chosen_in(const FD& fd) {
    // The host writes the count, so it is cut to the array's length; an index from here needs no
    // further check in getOneFace() and roiAdd().
    const std::uint32_t count = std::min<std::uint32_t>(fd.numDetectedFaces, std::size(fd.fdInfo));
    for (std::uint32_t i = 0; i < count; ++i)
        if ((fd.fdInfo[i].flags & FD::Face::chosenForKVZ) != 0) return i;
    return none;
}

void copy_version(char (&to)[8], const char (&from)[8]) {
    // At most seven characters survive: 12345678 becomes 1234567. The source needn't be
    // terminated.
    std::memcpy(to, from, sizeof(to));
    to[sizeof(to) - 1] = '\0';
}

} // namespace

// The sections are asked of the frame and not of host_, which is declared last and so isn't
// constructed yet when pFd and pAttn are.
CDcnKVZMetaManager::CDcnKVZMetaManager(const DcnFrame& frame)
    : pMetaData(frame.meta()), pFd(frame.host().section<FD>()),
      pAttn(frame.host().section<Attention>()), host_(frame.host()) {}

bool CDcnKVZMetaManager::getOneFace(sCIspFwDetectorFace& face, std::uint32_t& faceIndex) const {
    if (pFd == nullptr || (pFd->header & FD::withValidData) == 0) return false;
    const std::uint32_t index = chosen_in(*pFd);
    if (index == none) return false;
    // Copied first, so that a later write by the host can't change the fields while they are read
    // from here.
    const FD::Face it = pFd->fdInfo[index];
    face = {};
    face.boundingBox = {1, it.x, it.y, it.width, it.height, it.score};
    face.orientation = it.Orientation();
    std::ranges::copy(it.pose, face.pose);
    face.unused = it.unused;
    face.distance = it.distance;
    face.unused2 = pFd->fdExtraInfo[index].first;
    face.newTrack = (it.flags & FD::Face::isNewTrack) != 0;
    faceIndex = index;
    return true;
}

void CDcnKVZMetaManager::updateFDWithLandmarkRegressor(const sCIspFwDetectorFace& face,
                                                       std::uint32_t faceIndex) const {
    if (pFd == nullptr || faceIndex >= std::size(pFd->fdInfo)) return;
    const sCIspFwDetectorBoundingBox& box = face.boundingBox;
    // The negation also refuses NaN, with which both comparisons fail, just as it refuses a width
    // of 0.5.
    if (!(box.width >= 1 && box.height >= 1)) return; // landmarks that coincide are none
    FD::Face& it = pFd->fdInfo[faceIndex];
    it.x = box.x, it.y = box.y, it.width = box.width, it.height = box.height;
    pFd->fdExtraInfo[faceIndex].withLandmarkRegressor = 1;
    pFd->status = pFd->status | FD::refined;
    UpdateCrcNode(host_, FD::section);
}

void CDcnKVZMetaManager::odWriteResult(const sCIspFwDetectorOdResults& results) const {
    if (pAttn == nullptr) return;
    Attention& to = *pAttn;
    // The rest of the header is kept: version, validity and engagement are attnWriteResult()'s.
    to.header = (to.header & ~Attention::isCameraObstructed) |
                (results.isCameraObstructed ? Attention::isCameraObstructed : 0u);
    to.obstructionScore = results.score;
    to.obstructionCheckpoint = results.checkpoint;
    copy_version(to.obstructionVersion, results.version);
    copy_version(to.obstructionLibVersion, results.libVersion);
}

void CDcnKVZMetaManager::attnWriteResult(const sCIspFwDetectorADResults& results,
                                         std::uint64_t status, int level) const {
    constexpr std::uint16_t quiet_errors = 7 << 5; // of the sensor's data
    if (pAttn == nullptr) return void(PELLUM_WARNING(level, "AD: meta data not enabled"));
    PELLUM_CHECK(ASSERT, results.numResults <= 1);
    // Engagement needs a face: without a result isUserEngaged must be false.
    PELLUM_CHECK(ASSERT, results.numResults == 1 || !results.isUserEngaged);
    Attention& to = *pAttn;
    // The low 16 bits are emptied before the version goes in, since or-ing 4 onto an old 3 would
    // give 7.
    to.header = (to.header & ~(0xFFFFu | Attention::isUserEngaged)) | Attention::thisVersion |
                Attention::valid | (results.isUserEngaged ? Attention::isUserEngaged : 0u);
    to.status = status;
    copy_version(to.modelVersion, results.version);
    std::snprintf(to.libVersion, sizeof(to.libVersion), "%s", fwDetectorVersion());
    to.numResults = results.numResults;
    to.engagementStatus = results.engagementStatus;
    const auto* const input = host_.section<sCIspMetaDataSharedInput>();
    // One of bits 5 to 7 is enough: 0x20 silences the feedback, 0x10 doesn't. Without an input
    // section nothing is silenced, and ux is written either way.
    const bool isQuiet = input != nullptr && (input->frameErrors & quiet_errors) != 0;
    to.uxFeedback = isQuiet ? 0 : results.uxFeedback;
    to.ux = results.ux;

    // Without a result the face's fields keep their old values, so a reader has to look at
    // numResults first.
    if (results.numResults == 1) {
        const sCIspFwDetectorADResult& it = results.results[0];
        to.faceFlags = (it.hasAttn ? Attention::hasAttn : 0u) |
                       (it.hasOcclusion ? Attention::hasOcclusion : 0u) |
                       (it.hasGlasses ? Attention::hasGlasses : 0u) |
                       (it.hasEyesClosed ? Attention::hasEyesClosed : 0u);
        to.attnScore = it.attnScore;
        std::memcpy(to.occlusion, it.occlusion, sizeof(to.occlusion));
        to.faceId = it.faceId;
        to.glassesScore = it.glassesScore;
        to.crop = it.crop;
        std::ranges::copy(it.angles, to.angles);
        to.landmarks = it.landmarks;
        to.occlusionFlags = it.occlusionFlags;
        to.eyesClosedScore = it.eyesClosedScore;
        to.gazePoint = it.gazePoint;
        // Copies as many bytes as judgement has, from hasAttnOutput on. The two layouts must
        // agree, so a member added or moved in one has to change in the other as well.
        std::memcpy(&to.judgement, &results.hasAttnOutput, sizeof(to.judgement));
        // Recorded with the results, for those who replay them.
        constexpr std::size_t companion = 41;
        constexpr std::uint16_t companion_version = 10;
        if (const std::span section = host_.bytes(companion, sizeof(companion_version));
            !section.empty())
            std::memcpy(section.data(), &companion_version, sizeof(companion_version));
    }
    // The obstruction is read from the section, so it is this frame's if odWriteResult() has run
    // before.
    CLogger::Log("fr %d fd %d ad %d ux %d z %.3f od (%d %.3f)\n", frameId(), results.numResults,
                 results.engagementStatus, results.uxFeedback, double{results.ux.depthDist},
                 to.obstructionCheckpoint.hasInput, double{to.obstructionScore});
    UpdateCrcNode(host_, Attention::section);
}

int CDcnKVZMetaManager::roiAdd(std::size_t channel, _sROIInfoNode& node, int level) const {
    constexpr std::uint32_t roi_type_face = 15;
    constexpr _eColor colour = 4;
    if (pMetaData == nullptr || pFd == nullptr) {
        PELLUM_ERROR(level, "Skip ROI pMetaData %p pFd %p", static_cast<void*>(pMetaData),
                     static_cast<void*>(pFd));
        return -1;
    }
    // Asked before the test for finished, so that a skipped frame gets a message and not an error.
    if ((pFd->header & FD::skipped) != 0) {
        PELLUM_MESSAGE(level, "Skip ROI for Skipped FD frames");
        return -1;
    }
    if ((pFd->status & FD::finished) == 0) {
        PELLUM_ERROR(level, "ROI: unfinished FD frames");
        return -1;
    }
    // The caller's node may still hold an earlier frame. Without a chosen face numWindows stays 0,
    // and the node goes to the service all the same.
    node = {};
    node.chId = node.ch = static_cast<std::uint32_t>(channel);
    node.timeStamp = pMetaData->timestamp;
    node.frameNo = pMetaData->frameCount;
    node.primaryWindow = ROI_NO_WINDOW;
    std::ranges::fill(node.producerValues, 1.0f);
    node.roiType = roi_type_face;
    if (const std::uint32_t index = chosen_in(*pFd); index != none) {
        const FD::Face it = pFd->fdInfo[index];
        const bool isJudged = pAttn != nullptr && (pAttn->header & Attention::valid) != 0;
        // A face that attention hasn't judged counts as engaged; producerFlags[1] tells the two
        // cases apart.
        const bool isEngaged = !isJudged || (pAttn->header & Attention::isUserEngaged) != 0;
        node.numWindows = 1;
        sROIWindow& window = node.windows[0];
        // Shares of the frame: x 552 becomes 0.5, y 328 becomes 0.25.
        window.rect = window.faceRect = {it.x / frame_width, it.y / frame_height,
                                         it.width / frame_width, it.height / frame_height};
        window.producerFlags[0] = 1;
        window.producerFlags[1] = isJudged;
        window.hasSecondRect = 1;
        window.gateValue = it.score;
        const float values[] = {it.pose[0], it.pose[1], it.pose[2], it.distance};
        std::memcpy(window.producerData, values, sizeof(values));
        window.producerFlag = isEngaged;
        window.color = window.secondColor = colour;
    }
    if (CROIService::instance != nullptr) CROIService::instance->AddROI(eROIIndex_KVZ, &node);
    return 0;
}
