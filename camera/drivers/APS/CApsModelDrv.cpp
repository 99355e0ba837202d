/*
 * Builds the controllers that a module's calibration names and runs one of them per sample.
 * SetCalibrationData creates up to three, tells them what is known of the module and selects the
 * base version; SelectController then switches among them without creating any. A creep model, if
 * there is one, follows temperature and target, and ModifyControllerForTemperture passes its new
 * coefficients on. Without a selected controller Step gives zeros.
 */
#include "camera/drivers/APS/CApsModelDrv.h"

#include "arch/saturate.h"
#include "camera/drivers/APS/CApsControllerPARVO.h"
#include "camera/drivers/APS/CApsControllerPositionStabilization.h"
#include "camera/drivers/APS/CApsControllerPositionStabilizationQ8X.h"
#include "camera/records/lens/focus_calibration.h"
#include "pellum/objects/CLogger.h"

#include <cmath>
#include <new>

namespace {

constexpr float noticeable = 5; ///< degrees, and µm

bool is_parvo(eAbsolutePositionSystemController version) { return version >= 18 && version <= 20; }
// Must name the versions whose rows carry an inner-loop gain, as Controller looks for these in
// innerLoop_ and not in base_.
bool is_for_inner_loop(eAbsolutePositionSystemController version) {
    return version == 16 || version == 17 || version == 21 || version == 22;
}

} // namespace

int CApsModelDrv::Info() const {
    CObject::Info();
    return Outputter()("  controller [z]: %s\n",
                       selected_ != nullptr ? selected_->getLabel() : "Unknown");
}

std::unique_ptr<CApsController>
CApsModelDrv::CreateController(eAbsolutePositionSystemController version) {
    // Stays null for an unknown version and when memory runs out, so callers test the result.
    CApsController* controller = nullptr;
    if (const auto* const row = CApsControllerPositionStabilization::Find(version))
        controller = new (std::nothrow) CApsControllerPositionStabilization(*row);
    else if (const auto* const with_loop = CApsControllerPositionStabilizationQ8X::Find(version))
        controller = new (std::nothrow) CApsControllerPositionStabilizationQ8X(*with_loop);
    else if (is_parvo(version))
        controller = new (std::nothrow) CApsControllerPARVO;
    else
        PELLUM_ERROR(debugLevel_, "%s: %s: Unsupported controller version %u", NameGet(),
                     "CreateController", version);
    return std::unique_ptr<CApsController>(controller);
}

void CApsModelDrv::CreateVeModel(eAbsolutePositionSystemController version) {
    veModel_.reset();
    if (const auto* const row = CApsPARVOModel::Find(version))
        veModel_.emplace(*row);
    else
        PELLUM_ERROR(debugLevel_, "%s: %s: Unsupported PARVO controller version %u", NameGet(),
                     "CreateVeModel", version);
}

/// A module's memory may name anything: a controller that doesn't exist is left out.
void CApsModelDrv::SetCalibrationData(const sApsCalData* cal) {
    if (cal == nullptr) return;
    // selected_ points into one of the owners below and must not outlive them.
    selected_ = nullptr;
    base_.reset();
    innerLoop_.reset();
    parvo_.reset();
    veModel_.reset();
    innerLoopParams_ = {};
    const bool creeps = cal->ApsViscoElasticEnable != 0;

    // The creep model and its controller exist only if the calibration enables creep, so later
    // uses test for them.
    if (cal->ApsControllerVersionParvo < none && creeps) {
        parvo_ = CreateController(cal->ApsControllerVersionParvo);
        CreateVeModel(cal->ApsControllerVersionParvo);
        if (veModel_) veModel_->setCalibration(*cal);
        if (parvo_ != nullptr && veModel_) parvo_->setPlantModel(veModel_->getUpdatedModelCoeff());
    }
    if (cal->ApsControllerVersionIL < none)
        innerLoop_ = CreateController(cal->ApsControllerVersionIL);
    base_ = CreateController(cal->ApsControllerVersion);
    for (CApsController* const it : {innerLoop_.get(), base_.get()}) {
        if (it == nullptr) continue;
        it->setF0(cal->AFResFrequency);
        it->setGravitySag(cal->VCMSag_um);
    }
    if (innerLoop_ != nullptr) {
        // Goes before the next two lines, since the loop gain it sets enters both the chip's
        // parameters and the filter design.
        if (creeps) innerLoop_->setCalibration(*cal);
        innerLoopParams_ = innerLoop_->getInnerLoopParams();
        if (veModel_) innerLoop_->setPlantModel(veModel_->getUpdatedModelCoeff());
    }
    SelectController(baseVersion_ = cal->ApsControllerVersion);
}

CApsController* CApsModelDrv::Controller(eAbsolutePositionSystemController version) const {
    if (version >= none) return nullptr;
    // The version picks the slot, and the slot holds whatever the calibration put there, perhaps
    // null.
    return is_for_inner_loop(version) ? innerLoop_.get()
           : is_parvo(version)        ? parvo_.get()
                                      : base_.get();
}

void CApsModelDrv::SelectController(eAbsolutePositionSystemController version) {
    selectedVersion_ = version;
    useWithInnerLoop_ = is_for_inner_loop(version);
    selected_ = Controller(version);
    feedForwardEnabled_ = false;
    // The architecture reaches an inner-loop controller here, so one set while another controller
    // was selected takes effect now.
    if (selected_ == nullptr || !useWithInnerLoop_) return;
    selected_->setControlArch(controlArch_);
    feedForwardEnabled_ = selected_->feedForwardEnabled();
}

CApsController* CApsModelDrv::Selected(const char* caller) {
    if (selected_ == nullptr)
        PELLUM_ERROR(debugLevel_, "%s: %s: Controller not selected.", NameGet(), caller);
    return selected_;
}

void CApsModelDrv::SetMode(eLCAbsolutePositionSystemMode mode) {
    // Other modes change nothing, and a missing controller isn't an error here.
    if (mode == 0 && selected_ != nullptr) selected_->reset();
}

void CApsModelDrv::ResetController() {
    if (CApsController* const it = Selected("ResetController")) it->reset();
}

void CApsModelDrv::InitController(float position) {
    if (CApsController* const it = Selected("InitController")) it->init(position);
}

void CApsModelDrv::SetGravity(float g) {
    if (CApsController* const it = Selected("SetGravity")) it->setGravity(g);
}

void CApsModelDrv::SetControlArch(APSControlArchTypes architecture) {
    // Kept even if nothing is selected, for SelectController to apply later.
    controlArch_ = architecture;
    if (CApsController* const it = Selected("SetControlArch")) {
        it->setControlArch(architecture);
        feedForwardEnabled_ = it->feedForwardEnabled();
    }
}

void CApsModelDrv::SetTemperature(float celsius) {
    // lastTemperature_ moves only on an accepted change, so slow drift adds up: from 20, 24 is
    // ignored and 25 is taken.
    if (!veModel_ || std::abs(lastTemperature_ - celsius) < noticeable) return;
    lastTemperature_ = celsius;
    veModel_->setTemperature(celsius);
}

float CApsModelDrv::ModifyControllerForTemperture(float target) {
    // Passed on for small moves too, as the controller may compare each target with the one
    // before.
    if (selected_ != nullptr) selected_->setZTarget(target);
    // Both references date from the last update, so small steps add up until they exceed 5.
    if (veModel_ && (std::abs(refTarget_ - target) > noticeable ||
                     std::abs(lastTemperature_ - refTemperature_) > noticeable)) {
        const parvoModel_t model = veModel_->useTemperature(target);
        if (selected_ != nullptr) selected_->updatePlantModel(model);
        if (parvo_ != nullptr && parvo_.get() != selected_) parvo_->updatePlantModel(model);
        refTarget_ = target;
        refTemperature_ = lastTemperature_;
    }
    // Read after the update, as the model's gain ratio may change it.
    return selected_ != nullptr ? selected_->getILGain() : 0;
}

void CApsModelDrv::Step(int reference, int measurement, int* out, int* second) {
    // feedForward keeps its 0 with controllers that have none.
    float feedForward = 0, drive = 0;
    if (CApsController* const it = Selected("Step"))
        drive =
            it->run(static_cast<float>(reference), static_cast<float>(measurement), &feedForward);
    *out = arch::saturate<int>(drive);
    if (second != nullptr) *second = arch::saturate<int>(feedForward);
}

void CApsModelDrv::StepPARVO(int height) {
    // The drive is dropped; what remains is the filters' memory, which follows the height. If
    // parvo_ is also selected, Step advances the same memory.
    if (parvo_ != nullptr) parvo_->run(static_cast<float>(height), 0);
}
