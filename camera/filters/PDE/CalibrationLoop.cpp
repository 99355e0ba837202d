// When the host is asked for a better calibration, and what becomes of his answer. The call itself
// is in calibration_call.cpp.

#include "camera/filters/PDE/CalibrationLoop.h"

#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/records/host/section_of_depth.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#define GMC_MESSAGE(...) PELLUM_MESSAGE(filter_.DbgLevelGet(), __VA_ARGS__)

namespace {

/// Bits of the two debug properties.
enum Debug : std::uint32_t { NON_STOP = 1 << 0, KEEP = 1 << 1, NO_COLOR = 1 << 2 };

constexpr std::uint32_t retries = 3, face_frames = 30, face_frames_at_once = 6;

/// Whether the host found so little that the projector may have turned further than he can see.
bool asks_for_scan(double status) {
    constexpr double statuses[] = {-1, -2, -3, -4, -5, -6, -11, -12};
    return std::ranges::find(statuses, status) != std::end(statuses);
}

std::uint32_t in_micrometres(double length) { return arch::saturate<std::uint32_t>(1000 * length); }

} // namespace

const CalibrationLoop::Turn CalibrationLoop::scan_steps[] = {
    {0, 0},         {-0.016, 0},      {0.016, 0},       {-0.008, 0},     {0.008, 0},
    {0, -0.015},    {0, 0.015},       {-0.016, -0.015}, {-0.016, 0.015}, {0.016, -0.015},
    {0.016, 0.015}, {-0.008, -0.015}, {-0.008, 0.015},  {0.008, -0.015}, {0.008, 0.015},
};

// --- answers -------------------------------------------------------------------------------------

bool CalibrationLoop::TarsaGMCProcessResults() {
    if (!gmcRunning_) return false;
    gmcRunning_ = false;
    if (std::exchange(dropped_, false)) return false;
    sGMCResults& results =
        kind_ == sGMCParams::IR_PROJECTOR ? gmcIrProjectorResults_ : gmcIrColorResults_;
    const bool answered = gmcRpcStatus_ == EXE_STATUS_OK && TakeAnswer(results);
    if (!answered) results.status = sGMCParams::call_failed;
    CLogger::Print("Got GMC Results: RPCStatus=%d controllerStatus=%f (%d uSec)! T:%d UC:%u\n",
                   gmcRpcStatus_, results.status, MicrosecondsSince(gmcStartTime_), kind_,
                   kind_ == sGMCParams::RGB_IR ? CPDEPROC_UC_FRONT_STEREO : CPDEPROC_UC_TARSA);
    if (CRPCClient::instance != nullptr) CRPCClient::instance->TracePost2Host(3, 4, 8, 0, 0, 0);

    if (!answered)
        CallFailed();
    else if (kind_ == sGMCParams::IR_PROJECTOR)
        ProcessResultsIrProjector();
    else
        ProcessResultsIrColor();

    if ((filter_.properties.gmcDebug & NON_STOP) != 0 && gmcState != GMC_SCANMODE) {
        GMC_MESSAGE("GMC Debug: Running non-stop!");
        gmcState = GMC_NEED_TO_RUN;
    }
    if ((filter_.properties.rgbIrGmcDebug & NON_STOP) != 0) {
        GMC_MESSAGE("GMC RGB IR Debug: Running non-stop!");
        gmcState = GMC_RGB_IR_NEED_TO_RUN;
    }
    TellExposure();
    return true;
}

void CalibrationLoop::CallFailed() {
    const bool again = gmcRetry_ <= retries;
    if (again) {
        const bool color = kind_ == sGMCParams::RGB_IR;
        GMC_MESSAGE("GMC RPC Failed... Retrying %s GMC! gmcRetry = %d/%d",
                    color ? "IR-RGB" : "IR-Projector", gmcRetry_, retries);
        gmcState = color ? GMC_RGB_IR_NEED_TO_RUN : GMC_NEED_TO_RUN;
    } else {
        EndScan();
        gmcState = GMC_FAILED;
    }
    ++gmcRetry_;
}

void CalibrationLoop::Adopt(const char* kind, std::uint32_t debug) {
    const sGMCResults& results =
        kind_ == sGMCParams::IR_PROJECTOR ? gmcIrProjectorResults_ : gmcIrColorResults_;
    sCIspCmdChTarsaCalibration& module = *filter_.tarsaCalib;
    GMC_MESSAGE("GMC %s Passed! Score: %f -> %f, IREFL %d -> %d", kind,
                results.scoreBefore / module.projector.pixelSize,
                results.scoreAfter / module.projector.pixelSize, in_micrometres(module.ir.efl),
                in_micrometres(answer_.ir.efl));
    // What was found on the way stays.
    gmcSavedRotation_.reset();
    EndScan();
    if ((debug & KEEP) != 0)
        GMC_MESSAGE("GMC Debug: Not updating PCE calib!");
    else
        module = answer_;
    filter_.currRegsType = PDE_REGS_NONE;
    gmcState = GMC_PASSED;
}

void CalibrationLoop::ProcessResultsIrProjector() {
    const double status = gmcIrProjectorResults_.status;
    if (status == 0) {
        Adopt("IR-Projector", filter_.properties.gmcDebug);
    } else {
        GMC_MESSAGE("GMC IR-Projector Controller Status Failed!");
        gmcState = GMC_FAILED;
        if (!asks_for_scan(status) && !gmcScanActive_) {
            GMC_MESSAGE("No need for GMC Scan Mode...");
            rgbIrMiState = 2;
        } else if (!lastFace.valid) {
            GMC_MESSAGE("GMC Scan Mode is needed, but no face found...");
            gmcScanWaitFrames_ = face_frames;
        } else {
            ScanStep();
        }
    }
    gmcLastIrProjectorState_ = gmcState;
    if ((gmcState == GMC_PASSED || gmcState == GMC_FAILED) && gmcScanWaitFrames_ == 0) {
        GMC_MESSAGE("GMC IR-PROJECTOR completed!. Running RGB-IR MI");
        rgbIrMiState = 1;
    }
}

void CalibrationLoop::ProcessResultsIrColor() {
    if (gmcIrColorResults_.status == 0) {
        Adopt("RGB-IR", filter_.properties.rgbIrGmcDebug);
        rgbIrMiState = 2;
    } else {
        GMC_MESSAGE("GMC RGB-IR Controller Status Failed!. Need to run RGB-IR MI");
        gmcState = GMC_FAILED;
        rgbIrMiState = 1;
    }
    gmcLastIrColorState_ = gmcState;
}

// --- the search ----------------------------------------------------------------------------------

/// The next frame is measured as if the projector had turned like this.
void CalibrationLoop::ScanStep() {
    constexpr std::uint32_t steps = std::size(scan_steps);
    GMC_MESSAGE("set gmcState to SCANMODE, gmcScanModeIdx %u", gmcScanModeIdx_);
    filter_.currRegsType = PDE_REGS_NONE;
    gmcTemperature = no_temperature;
    if (gmcScanModeIdx_ == steps) {
        CLogger::Print("GMC Scan Mode Failed!\n");
        EndScan();
        gmcState = GMC_FAILED;
        return;
    }
    gmcState = GMC_SCANMODE;
    gmcScanActive_ = true;
    double(&rotation)[9] = filter_.tarsaCalib->projectorR;
    if (!gmcSavedRotation_) gmcSavedRotation_ = std::to_array(rotation);

    const auto [x, z] = scan_steps[gmcScanModeIdx_++];
    const double turned[] = {std::cos(z),
                             -std::sin(z) * std::cos(x),
                             std::sin(z) * std::sin(x),
                             std::sin(z),
                             std::cos(z) * std::cos(x),
                             -std::cos(z) * std::sin(x),
                             0,
                             std::sin(x),
                             std::cos(x)};
    std::ranges::copy(turned, rotation);
    CLogger::Print("GMC Scan Mode %d/%d (rotX=%f rotZ=%f)!\n", gmcScanModeIdx_, steps, x, z);
}

/// The calibration gets back what the search has taken from it.
void CalibrationLoop::EndScan() {
    gmcScanActive_ = false;
    gmcScanModeIdx_ = 0;
    if (gmcSavedRotation_ && filter_.tarsaCalib) {
        std::ranges::copy(*gmcSavedRotation_, filter_.tarsaCalib->projectorR);
        filter_.currRegsType = PDE_REGS_NONE;
    }
    gmcSavedRotation_.reset();
}

void CalibrationLoop::WaitForFace(const sMetaData& meta) {
    if (gmcScanWaitFrames_ == 0 || face_flow_of(meta) != KVZ_FLOW_NONE) return;
    lastFace = GetLastFace(meta, meta.projector.colorFocusPosition != 0,
                           filter_.properties.faceTimeout, filter_.DbgLevelGet());
    GMC_MESSAGE("GMC Scan Mode is needed, waiting for FD! Frames:%d Face:%d", gmcScanWaitFrames_,
                lastFace.valid);
    if (lastFace.valid && gmcScanWaitFrames_ <= face_frames - face_frames_at_once) {
        gmcScanWaitFrames_ = 0;
        gmcState = GMC_NEED_TO_RUN;
    } else if (--gmcScanWaitFrames_ == 0) {
        EndScan(); // the face may have gone in the middle of a search
    }
}

// --- what else changes it ------------------------------------------------------------------------

void CalibrationLoop::TarsaGMCCheckReRun(const sMetaData& meta) {
    constexpr float most = 8; ///< degrees
    if (filter_.inFaceFlow || gmcTemperature == no_temperature) return;
    const float temperature = meta.projector.temperature;
    const float difference = std::fabs(temperature - gmcTemperature);
    if (!(difference > most)) return;
    GMC_MESSAGE("Re-running GMC due to temperature diff! (%f %f %f %d)", gmcTemperature,
                temperature, difference, static_cast<int>(most));
    gmcState = GMC_NEED_TO_RUN;
}

bool CalibrationLoop::TarsaGMCColorRun(const sMetaData& meta) {
    if ((filter_.properties.gmcDebug & NO_COLOR) != 0) {
        GMC_MESSAGE("GMC Debug: No Color Updates!");
        return false;
    }
    const int position = meta.projector.colorFocusPosition;
    sCIspCmdChTarsaCalibration& module = *filter_.tarsaCalib;
    auto& [reference, focalLength, slope] = module.colorCameraEFLCoeffs;
    if (position == 0 || focalLength == 0) return false; // not every module's lens was measured
    if (slope < 0) {
        constexpr double nominal = 0.000154;
        GMC_MESSAGE("Bad colorCameraEFLCoeffs calibration! (%f), overwriting with nominal value!",
                    slope);
        slope = nominal;
    }
    const double before =
        std::exchange(module.color.efl, focalLength + slope * (position - reference));
    GMC_MESSAGE("Color EFL (%d) %f -> %f", position, before, module.color.efl);
    return module.color.efl != before;
}

void CalibrationLoop::End(eGMCState state) {
    EndScan();
    gmcState = state;
}

void CalibrationLoop::Drop() {
    dropped_ = gmcRunning_;
    gmcScanWaitFrames_ = 0;
    End(GMC_NEED_TO_RUN);
}

void CalibrationLoop::Reset() {
    Drop();
    rgbIrMiState = 0;
    gmcTemperature = no_temperature;
    gmcRetry_ = 0;
    gmcLastIrProjectorState_ = gmcLastIrColorState_ = GMC_NEED_TO_RUN;
    lastFace = {};
}

void CalibrationLoop::Forget() {
    gmcSavedRotation_.reset();
    if (gmcRunning_ || gmcScanActive_) Drop();
}

void CalibrationLoop::Report(sCIspMetaDataSharedDepth& report) const {
    ReportResults(report, gmcLastIrProjectorState_, gmcIrProjectorResults_);
}
void CalibrationLoop::Report(sCIspMetaDataSharedDepthPair& report) const {
    ReportResults(report, gmcLastIrColorState_, gmcIrColorResults_);
}

/// Scores are in pixels.
template <typename Record>
void CalibrationLoop::ReportResults(Record& report, eGMCState state,
                                    const sGMCResults& results) const {
    const double pixel = filter_.tarsaCalib ? filter_.tarsaCalib->projector.pixelSize : 1;
    report.gmcState = static_cast<decltype(report.gmcState)>(state);
    report.gmcResult = arch::saturate<std::int16_t>(results.code);
    std::memcpy(report.gmcReport, results.report, sizeof(report.gmcReport));
    report.scoreBefore = results.scoreBefore / pixel;
    report.scoreAfter = results.scoreAfter / pixel;
    report.gmcStatus = arch::saturate<std::int16_t>(results.status);
}
