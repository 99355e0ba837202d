/*
 * Runs one of two families of controllers for both axes, chosen by selectedVersion_: fixed ones
 * from a table, or tunable ones fitted to the module. Calibration data is first split by axis into
 * module_, and a selection then loads and fits the tunable pair from it. Each step passes the
 * target and position of an axis to the selected family and limits the result to an integer. The
 * safe state runs on the tunable pair whichever family is selected.
 */
#include "camera/drivers/OIS/COisModelDrv.h"

#include "arch/saturate.h"
#include "camera/records/lens/stabiliser_calibration.h"
#include "pellum/objects/CLogger.h"

namespace {

struct Slots {
    unsigned char x, y;
};
constexpr std::uint32_t first_tunable = 9, first_with_loop = 20;
/// For the versions from the first tunable one on.
constexpr Slots slots[] = {{0, 1},   {2, 3},   {20, 21}, {20, 21}, {20, 21}, {10, 11},
                           {10, 11}, {14, 15}, {14, 15}, {18, 19}, {18, 19}, {22, 22},
                           {23, 23}, {24, 24}, {25, 25}, {26, 26}, {27, 27}};
// There is one entry for each of the versions 9 to 25, so the index can't run past the table:
// version 12 takes entry 3, which is slots 20 and 21.
static_assert(std::size(slots) == COisModelDrv::none - first_tunable);
constexpr Slots empty_slots = {6, 7};

// The axis has to be 0 or 1. The other axis's values go along because a set may derive its f1 or
// Q1 from them.
sNVMUpdateParams axis_of(const sOisCalData& cal, unsigned own) {
    const unsigned other = 1 - own;
    const sOisViscoElastic& gel = cal.viscoElastic[own];
    return {.resFreq = cal.oisResFreq[own],
            .resQ = cal.oisResQ[own],
            .apsResFreqOwn = cal.apsResFreq[own],
            .apsResQOwn = cal.apsResQ[own],
            .apsResFreqOther = cal.apsResFreq[other],
            .apsResQOther = cal.apsResQ[other],
            .hardStopPos = cal.hardStop[own == 0 ? OIS_STOP_PX : OIS_STOP_PY],
            .hardStopNeg = cal.hardStop[own == 0 ? OIS_STOP_NX : OIS_STOP_NY],
            .viscoOrder = cal.viscoElasticOrder,
            .useViscoResFreq = cal.useViscoResFreq,
            .viscoRho1 = gel.rho1,
            .viscoTau1 = gel.tau1,
            .viscoRho2 = gel.rho2,
            .viscoTau2 = gel.tau2,
            .viscoResFreqHz = gel.resFreqHz,
            .viscoResFreqQ = gel.resFreqQ,
            .viscoTemp = gel.temp};
}

using Fixed = COisControllerPositionStabilization;

} // namespace

// Until a version is selected, selectedVersion_ is 0 and the first fixed row runs.
COisModelDrv::COisModelDrv(const char* name, CObject* parent)
    : CObject(name, parent), fixed_{Fixed(Fixed::Find(0, x)), Fixed(Fixed::Find(0, y))},
      pTunableController_x("ControllerLoadX", this), pTunableController_y("ControllerLoadY", this) {
    pTunableController_x.setDefaultControlParams(empty_slots.x, nullptr);
    pTunableController_y.setDefaultControlParams(empty_slots.y, nullptr);
}

int COisModelDrv::Info() const {
    CObject::Info();
    const auto label = [this](Axis axis) {
        return IsTunable() ? tunable_[axis]->getLabel() : fixed_[axis].getLabel();
    };
    Outputter()("  controller [x]: %s\n", label(x));
    return Outputter()("  controller [y]: %s\n", label(y));
}

// module_ has to be filled before a selection, which fits from it. controllerVersionIL is selected
// just so that its inner loop parameters can be read; the second selection replaces it, so the
// order decides which controller stays.
void COisModelDrv::SetCalibrationData(const sOisCalData* cal) {
    if (cal == nullptr) return;
    for (const Axis axis : {x, y})
        module_[axis] = axis_of(*cal, axis);
    if (cal->controllerVersionIL < none) {
        SelectController(cal->controllerVersionIL);
        for (const Axis axis : {x, y})
            tunable_[axis]->getInnerLoopParam(&innerLoopParams_[axis]);
    }
    SelectController(cal->controllerVersion);
}

// Versions 9 to 25 are tunable, and 20 to 25 also set useWithInnerLoop_. Anything else takes a
// fixed row: 0 to 8 their own, 26 and above the first.
bool COisModelDrv::SelectController(std::uint32_t version) {
    selectedVersion_ = version;
    useWithInnerLoop_ = version >= first_with_loop && version < none;
    if (!IsTunable()) {
        // A new object starts with an empty memory, so no state of the previous fixed controller
        // is carried over.
        for (const Axis axis : {x, y})
            fixed_[axis] = Fixed(Fixed::Find(version, axis));
        return false;
    }
    const Slots& slot = slots[version - first_tunable];
    // A set isn't loaded into a running controller.
    for (COisControllerLoad* const it : tunable_)
        it->reset();
    // The set has to be loaded before the fit, which refuses a controller in any other state.
    pTunableController_x.setDefaultControlParams(slot.x, &module_[x]);
    pTunableController_y.setDefaultControlParams(slot.y, &module_[y]);
    CLogger::Print("Initializing X-axis controller with NVM params:\n");
    pTunableController_x.updateControlParamsWithNVM(&module_[x]);
    CLogger::Print("Initializing Y-axis controller with NVM params:\n");
    pTunableController_y.updateControlParamsWithNVM(&module_[y]);
    return true;
}

// Writes both or neither.
void COisModelDrv::QueryInnerLoopParam(sInnerLoopParams* toX, sInnerLoopParams* toY) const {
    if (toX == nullptr || toY == nullptr) return;
    *toX = innerLoopParams_[x];
    *toY = innerLoopParams_[y];
}

// Modes other than these two leave the controllers' memories alone.
void COisModelDrv::SetMode(eLCOpticalImageStabilizationMode mode) {
    constexpr std::uint32_t direct = 0, off = 4;
    if (mode == direct || mode == off) ResetController();
}

void COisModelDrv::ResetController() {
    for (const Axis axis : {x, y}) {
        fixed_[axis].reset();
        tunable_[axis]->reset();
    }
}

// The codes become floats without scaling, so 1 µm reaches the controller as 256.
float COisModelDrv::Run(Axis axis, int target, int position) {
    const auto wanted = static_cast<float>(target), measured = static_cast<float>(position);
    if (!IsTunable()) return fixed_[axis].run(wanted, measured);
    COisControllerLoad& it = *tunable_[axis];
    return it.queryUseRunBlocksStepMethod() ? it.runBlocks(wanted, measured)
                                            : it.run(wanted, measured);
}

void COisModelDrv::Step(int targetX, int targetY, int posX, int posY, int& driveX, int& driveY) {
    // A float beyond the range of an int can't be converted by a plain cast, hence the saturation.
    driveX = arch::saturate<int>(Run(x, targetX, posX));
    driveY = arch::saturate<int>(Run(y, targetY, posY));
}

void COisModelDrv::LoadSafeStateParams(sOisSafeModeParams it) {
    const sControllerSafeModeParams axes[] = {{it.decay, it.mode, it.startX, it.endX},
                                              {it.decay, it.mode, it.startY, it.endY}};
    // An axis already in the safe state keeps the parameters it has, so a repeated call doesn't
    // disturb its course.
    for (const Axis axis : {x, y})
        if (tunable_[axis]->ControllerState() != COisControllerLoad::safe)
            tunable_[axis]->setSafeStateParams(axes[axis]);
}

void COisModelDrv::SafeStateStep(int& posEstX, int& posEstY, int& driveX, int& driveY) {
    // The estimates are read only after safeState has run for both axes.
    driveX = arch::saturate<int>(pTunableController_x.safeState());
    driveY = arch::saturate<int>(pTunableController_y.safeState());
    posEstX = arch::saturate<int>(pTunableController_x.getSafeStatePosEstimate());
    posEstY = arch::saturate<int>(pTunableController_y.getSafeStatePosEstimate());
}

void COisModelDrv::UpdateTemperatureModel(float celsius) {
    for (COisControllerLoad* const it : tunable_)
        it->updateTemperatureModel(celsius);
}

void COisModelDrv::SetMotionDataRate(eZephMotionRate rate) {
    for (COisControllerLoad* const it : tunable_)
        it->setMotionRate(rate);
}

void COisModelDrv::SetUseFFWOverride(bool on) {
    for (COisControllerLoad* const it : tunable_)
        it->setUseFFWOverride(on);
}
