// The detector of the lens's oscillation: it watches in sections, while the lens is far out.

#include "camera/drivers/OIS/COisModelDrv.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstdint>
#include <utility>

using Es = sLCOisEsDetection;
using Code = OscillationFilter::Code;

namespace {

// One axis is enough, as both share one state and one countdown.
bool moves_too_much(const std::array<int, 2>& codes) {
    return codes[0] == Code::tooMuchMotion || codes[1] == Code::tooMuchMotion;
}

} // namespace

// Runs once a sample and answers the state after it. The raw targets feed the filters, the other
// pair only opens a section.
int COisModelDrv::EsDetection(int targetX, int targetY, int rawTargetX, int rawTargetY, int errX,
                              int errY, int posX, int posY, sLCDynamicEsBuffer* buffer) {
    const auto check = [&](Axis axis, int target, int error, int position) {
        return tunable_[axis]->esFilterUpdateAndCheck(
            target, error, position, es_, module_[axis].hardStopPos - es_.esStopMargin,
            module_[axis].hardStopNeg + es_.esStopMargin, buffer != nullptr);
    };
    // Both filters run in every state, before the switch, so they still see the state that the
    // last call left.
    const Codes codes = {check(x, rawTargetX, errX, posX), check(y, rawTargetY, errY, posY)};
    const auto within = [&](int target) {
        return target >= -es_.esTargetGate && target <= es_.esTargetGate;
    };
    switch (es_.esState) {
    case Es::restart:
        for (COisControllerLoad* const it : tunable_)
            it->esFilterReset();
        es_.esState = Es::idle;
        break;
    case Es::idle:
        // The gate is ±100 µm by default, its edge included; one axis outside starts a section for
        // both.
        if (within(targetX) && within(targetY)) break;
        es_.esState = Es::checking;
        es_.esCountdown = es_.esSectionLength;
        ++es_.esSections;
        break;
    case Es::checking:
    case Es::checkingGrown:
        EsSection(codes, buffer);
        break;
    case Es::hold:
        // Renewed motion starts the hold afresh; it ends only after a full length without any.
        if (moves_too_much(codes))
            es_.esCountdown = es_.esHoldLength - 1;
        else
            EsCountDown();
        break;
    case Es::detected:
        CLogger::Print("%s: %s ElectroStatic oscillation detected! Occurance %u in the %u checking "
                       "sections. \n",
                       NameGet(), "EsDetection", es_.esOccurrences, es_.esSections);
        es_.esState = Es::restart;
        break;
    case Es::reset:
        for (COisControllerLoad* const it : tunable_)
            it->esFilterClearStatesAndReset();
        es_.esOccurrences = es_.esSections = 0;
        es_.esState = Es::idle;
        break;
    default:
        break;
    }
    return static_cast<int>(es_.esState);
}

// Testing for 0 first keeps the unsigned countdown from wrapping. A section of 600 ends with its
// 600th check.
void COisModelDrv::EsCountDown() {
    if (es_.esCountdown == 0 || --es_.esCountdown == 0) es_.esState = Es::restart;
}

void COisModelDrv::EsSection(const Codes& codes, sLCDynamicEsBuffer* buffer) {
    // Relies on the order of the codes: quiet and tooMuchMotion lie below nearUpper and change no
    // margin.
    const auto grow = [&](int code, std::int32_t& atUpper, std::int32_t& atLower) {
        if (code < Code::nearUpper) return;
        std::int32_t& margin =
            code == Code::nearUpper || code == Code::swingsAtUpper ? atUpper : atLower;
        // By default 10 µm a step up to 30 µm: 2560, 5120, 7680, then no further.
        margin = std::min(margin + es_.esBufferStep, es_.esBufferMax);
        es_.esState = Es::checkingGrown;
    };
    if (buffer != nullptr) {
        grow(codes[x], buffer->xPositive, buffer->xNegative);
        grow(codes[y], buffer->yPositive, buffer->yNegative);
    }
    // Both axes swinging in the same sample make one occurrence.
    if (std::ranges::max(codes) >= Code::swingsAtUpper) {
        es_.esState = Es::detected;
        ++es_.esOccurrences;
    }
    // Comes last, so too much motion on one axis sets the state even if the other one swings.
    if (moves_too_much(codes)) {
        // This sample is the first of the hold, hence one less; a length of 1 is already over and
        // restarts at once.
        es_.esCountdown = es_.esHoldLength - 1;
        es_.esState = es_.esCountdown != 0 ? Es::hold : Es::restart;
    } else {
        EsCountDown();
    }
}

// Only marks the reset; filters and counters are cleared in the next EsDetection. If either axis
// ramps, both ramps are ended.
void COisModelDrv::ResetEsDetection() {
    es_.esState = Es::reset;
    if (!std::ranges::any_of(tunable_, &COisControllerLoad::IsRamping)) return;
    for (COisControllerLoad* const it : tunable_)
        it->EndRamp();
}

void COisModelDrv::SetOisEsdRecoveryMode(int startX, int startY, int goalX, int goalY) {
    // Skipped only if both axes ramp already; with one ramping, both get new start and goal.
    if (std::ranges::all_of(tunable_, &COisControllerLoad::IsRamping)) return;
    pTunableController_x.setEsdRecoveryModeParmas(startX, goalX);
    pTunableController_y.setEsdRecoveryModeParmas(startY, goalY);
}

// Reading clears: each count is since its last reading. A null pointer leaves its count standing.
void COisModelDrv::GetEsDetectionCounters(std::uint32_t* occurrences, std::uint32_t* sections) {
    if (occurrences != nullptr) *occurrences = std::exchange(es_.esOccurrences, 0);
    if (sections != nullptr) *sections = std::exchange(es_.esSections, 0);
}
