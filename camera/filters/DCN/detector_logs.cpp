#include "camera/filters/DCN/detector_logs.h"

#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>

namespace {

bool is_same(float a, float b) {
    constexpr float tolerance = 0.001f;
    return std::abs(a - b) < tolerance;
}
template <typename Range>
bool are_same(const Range& a, const Range& b) {
    return std::equal(std::begin(a), std::end(a), std::begin(b), is_same);
}

void say_box(const char* whose, std::uint32_t i, const sCIspFwDetectorBoundingBox& it) {
    CLogger::Debug("MSG: ", "compareFDResult", 0, "%s %s %d: (%.4f %.4f %.4f %.4f) score: %.4f",
                   whose, it.isFaceDetected ? "*" : " ", i, double{it.x}, double{it.y},
                   double{it.width}, double{it.height}, double{it.score});
}

} // namespace

void LogFDResult(const sCIspFwDetectorFace& face, int level) {
    const sCIspFwDetectorBoundingBox& box = face.boundingBox;
    const char mark = box.isFaceDetected ? '*' : ' ';
    const double x{box.x}, y{box.y}, w{box.width}, h{box.height}, score{box.score};
    const double a{face.pose[0]}, b{face.pose[1]}, c{face.pose[2]}, z{face.distance};
    if (level == 0 || level == 1) {
        const auto say = level == 0 ? CLogger::Log : CLogger::Print;
        say("Face %c(%.1f %.1f %.1f %.1f) Score: %.3f\n", mark, x, y, w, h, score);
        say("\t Pose (%.3f %.3f %.3f) Z %.3f\n", a, b, c, z);
        return;
    }
    PELLUM_MESSAGE(level, "Face %c(%.1f %.1f %.1f %.1f) Score: %.3f", mark, x, y, w, h, score);
    PELLUM_MESSAGE(level, "\t Pose (%.3f %.3f %.3f) Z %.3f", a, b, c, z);
}

namespace {

void LogLandmarkResult(const sCIspFwDetectorFacialLandmarks& landmarks, int level) {
    for (const auto& [x, y, score] : landmarks.points)
        PELLUM_MESSAGE(level, "\t(%.3f %.3f) score %.3f", double{x}, double{y}, double{score});
}

} // namespace

void LogADResult(const sCIspFwDetectorADResults& results, int level) {
    if (level < 50) return;
    const sCIspFwDetectorADResult& it = results.results[0];
    PELLUM_MESSAGE(level, "numResults %d", results.numResults);
    PELLUM_MESSAGE(level, "isEngaged %d EngageSts 0x%x", results.isUserEngaged,
                   results.engagementStatus);
    PELLUM_MESSAGE(level, "uxFeedback 0x%x depthDist %.8f", results.uxFeedback,
                   double{results.ux.depthDist});
    PELLUM_MESSAGE(level, "\thasAttn %d score %.8f", it.hasAttn, double{it.attnScore});
    PELLUM_MESSAGE(level, "\thasGlasses %d score %.8f", it.hasGlasses, double{it.glassesScore});
    PELLUM_MESSAGE(level, "\thasOcclusion %d", it.hasOcclusion);
    PELLUM_MESSAGE(level, "\thasEyesClosed %d score %.8f", it.hasEyesClosed,
                   double{it.eyesClosedScore});
    PELLUM_MESSAGE(level, "\tGazePoint (%.3f %.3f s %.3f)", double{it.gazePoint.x},
                   double{it.gazePoint.y}, double{it.gazePoint.score});
    PELLUM_MESSAGE(level, "Landmarks");
    LogLandmarkResult(it.landmarks, level);
    PELLUM_MESSAGE(level, "Occlusion");
    for (const auto& row : it.occlusion) {
        double v[12];
        std::ranges::transform(row, v, [](float value) { return 100 * double{value}; });
        PELLUM_MESSAGE(level, "\t%.1f %.1f %.1f %.1f %.1f %.1f %.1f %.1f %.1f %.1f %.1f %.1f", v[0],
                       v[1], v[2], v[3], v[4], v[5], v[6], v[7], v[8], v[9], v[10], v[11]);
    }
}

void LogODResult(const sCIspFwDetectorOdResults& results, int level) {
    PELLUM_MESSAGE(level, "OD Results: %s score %.3f",
                   results.isCameraObstructed ? "\033[34mYes\033[39m" : "No",
                   double{results.score});
}

int compareFDResult(const sCIspFwDetectorFDResults& results,
                    const sCIspFwDetectorFDResults& reference) {
    const std::uint32_t count = std::min(reference.numResults, CISP_FWDETECTOR_FD_MAX_RESULTS);
    const auto is_same_face = [](const sCIspFwDetectorFace& a, const sCIspFwDetectorFace& b) {
        return is_same(a.boundingBox.x, b.boundingBox.x) &&
               is_same(a.boundingBox.y, b.boundingBox.y) &&
               is_same(a.boundingBox.width, b.boundingBox.width) &&
               is_same(a.boundingBox.height, b.boundingBox.height) && are_same(a.pose, b.pose) &&
               is_same(a.distance, b.distance) && a.orientation == b.orientation;
    };
    if (results.numResults == reference.numResults &&
        std::equal(results.faces, results.faces + count, reference.faces, is_same_face))
        return 0;
    CLogger::Debug("MSG: ", "compareFDResult", 0, "Face numResults %d %d", results.numResults,
                   reference.numResults);
    for (std::uint32_t i = 0; i < count; ++i)
        say_box("FaceRef", i, reference.faces[i].boundingBox);
    for (std::uint32_t i = 0; i < std::min(results.numResults, CISP_FWDETECTOR_FD_MAX_RESULTS); ++i)
        say_box("Face   ", i, results.faces[i].boundingBox);
    return -1;
}

int compareADResult(const sCIspFwDetectorADResults& results,
                    const sCIspFwDetectorADResults& reference) {
    const sCIspFwDetectorADResult &a = results.results[0], &b = reference.results[0];
    if (a.faceId != b.faceId || a.hasAttn != b.hasAttn || a.hasGlasses != b.hasGlasses ||
        a.hasEyesClosed != b.hasEyesClosed || !is_same(a.attnScore, b.attnScore) ||
        !is_same(a.glassesScore, b.glassesScore) ||
        !is_same(a.eyesClosedScore, b.eyesClosedScore)) {
        for (const auto& [whose, it] : {std::pair{"Mine", &a}, std::pair{"Ref", &b}})
            CLogger::Debug("MSG: ", "compareADResult", 0,
                           "%s: id %d attn %d g %d ec %d %.5f %.5f %.5f", whose, it->faceId,
                           it->hasAttn, it->hasGlasses, it->hasEyesClosed, double{it->attnScore},
                           double{it->glassesScore}, double{it->eyesClosedScore});
        return -2;
    }
    const auto is_same_point = [](const auto& p, const auto& q) {
        return is_same(p.x, q.x) && is_same(p.y, q.y) && is_same(p.score, q.score);
    };
    if (!std::ranges::equal(a.landmarks.points, b.landmarks.points, is_same_point)) return -3;
    if (a.hasOcclusion != b.hasOcclusion) return -4;
    for (std::size_t row = 0; row < std::size(a.occlusion); ++row)
        if (!are_same(a.occlusion[row], b.occlusion[row])) return -5;
    return 0;
}

int compareODResult(const sCIspFwDetectorOdResults& results,
                    const sCIspFwDetectorOdResults& reference) {
    if (results.isCameraObstructed != reference.isCameraObstructed) {
        CLogger::Debug("MSG: ", "compareODResult", 0, "isCameraObstructed %d expected %d",
                       results.isCameraObstructed, reference.isCameraObstructed);
        return -1;
    }
    if (is_same(results.score, reference.score)) return 0;
    CLogger::Debug("MSG: ", "compareODResult", 0, "OD score %f expected %f", double{results.score},
                   double{reference.score});
    return -2;
}
