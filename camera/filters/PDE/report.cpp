// What the host is told of a frame's depth, beside the maps.

#include "camera/filters/PDE/CPDEProc.h"
#include "camera/records/host/section_of_depth.h"

#include <cstring>

namespace {

sCIspMetaDataSharedDepth::Lens lens_of(const sDepthCameraModel& model) {
    // Dividing by the pixel's size turns the centre into pixels, while efl is passed on in the
    // model's own unit. The size must not be 0.
    return {model.efl, {model.ppx / model.pixelSize, model.ppy / model.pixelSize}};
}

} // namespace

/// Null: the host doesn't want it.
sCIspMetaDataSharedDepth* ProjectorFlow::ReportOf(eCPDEUseCase useCase) const {
    // Looks in the frame that the use case holds now, so it has to be called before that frame is
    // freed or stored for its partner.
    return filter_.useCaseIn[useCase].host().section<sCIspMetaDataSharedDepth>();
}

/// The reference, and the calibration as it is now.
void ProjectorFlow::ReportSource(sCIspMetaDataSharedDepth& report) const {
    report.format = report.current_format;
    // Index and debug property share one number: index 7 with a property of 2 gives 2007. Sixteen
    // bits leave room for a property of up to 32.
    report.reference = static_cast<std::int16_t>(IndexGet() + 1000 * filter_.properties.rfcDebug);
    report.referenceType = reference_ != nullptr ? reference_->dataType : 0;
    report.pair.measured = 0;
    // Without a calibration the lenses and poses stay as they were, which is zero after
    // ReportPartly().
    if (!filter_.tarsaCalib) return;
    const sCIspCmdChTarsaCalibration& module = *filter_.tarsaCalib;
    report.ir = lens_of(module.ir);
    report.color = lens_of(module.color);
    // The sizes are those of the report's arrays, so the module's must be at least as large.
    std::memcpy(report.colorR, module.colorR, sizeof(report.colorR));
    std::memcpy(report.colorT, module.colorT, sizeof(report.colorT));
    std::memcpy(report.projectorR, module.projectorR, sizeof(report.projectorR));
    std::memcpy(report.projectorT, module.projectorT, sizeof(report.projectorT));
}

/// For a frame that wasn't measured.
void ProjectorFlow::ReportPartly(eCPDEUseCase useCase) const {
    sCIspMetaDataSharedDepth* const report = ReportOf(useCase);
    if (report == nullptr) return;
    // Clears `complete` too, which tells the host that the frame wasn't measured.
    std::memset(report, 0, sizeof(*report));
    ReportSource(*report);
}

// Fills in the report of a measured frame, and runs the search for the probing pattern on the way.
// The pass must have ended, since that search reads its maps.
void ProjectorFlow::ReportWhole(eCPDEUseCase useCase, std::uint32_t matches, bool safe) {
    sCIspMetaDataSharedDepth* const report = ReportOf(useCase);
    if (report == nullptr) return;
    ReportSource(*report);
    const CPDEDrv::Size grid = filter_.driver.GetRGSize();
    report->gridWidth = static_cast<std::uint16_t>(grid.width);
    report->gridHeight = static_cast<std::uint16_t>(grid.height);
    report->processingScale = static_cast<float>(filter_.driver.DepthConfigGet().processingScale);
    report->matches = matches;
    // A replayed frame gets no account of the calibration.
    if (reprocessMode_ != replayed) filter_.calibration.Report(*report);
    report->rgbIrMiState = static_cast<std::int16_t>(filter_.calibration.rgbIrMiState);
    double offset, scale;
    filter_.driver.GetNormalizedDxToCanoncialDisparity(offset, scale);
    report->disparityOffset = offset;
    report->disparityScale = scale;
    report->safe = safe;
    // Without probing these stay 0, so `checked` tells a search that found nothing from none at
    // all.
    report->checked = report->found = 0;
    report->answer = 0;
    if (IsProbing()) {
        const int answer = PPDRun(useCase);
        report->checked = 1;
        report->found = ppdAlgo_.is_found(answer);
        report->answer = static_cast<std::int16_t>(answer);
    }
    // Read after PPDRun(), which may have put a newer face here.
    const sCPDEFace& face = filter_.calibration.lastFace;
    report->hasFace = face.valid;
    if (face.valid) {
        constexpr std::uint32_t unknown = 1'000'000'000;
        const std::uint32_t place[] = {face.x, face.y, face.width, face.height};
        std::ranges::copy(place, report->face);
        // A face found in the colour picture has no depth of its own, and gets a number too large
        // for a distance.
        report->faceDepth = face.isColor ? unknown : face.depth;
    }
    // Set last, when all the other fields are in place.
    report->complete = 1;
}
