/*
 * Keeps a light level and, for each id, a table, a bias and a mode, from which it works out a knob
 * between 0 and 255. Knob is the way in for a frame: it sets the level from the lux on the chosen
 * scale, then reads the table or gives the manual level. The level is shared by all ids, so a bias
 * on the light for one id is still in it when another is calculated without a new lux.
 */
#include "camera/filters/LuxAdaptiveCtrl/CLuxAdaptiveController.h"

#include "camera/numerics/curves.h"
#include "pellum/check.h"

#include <algorithm>
#include <utility>

const CLuxAdaptiveController::Purpose& CLuxAdaptiveController::Of(std::size_t id) const {
    PELLUM_CHECK(PRE, id < LA_TABLE_ID_TOT);
    return purposes_[id];
}

CLuxAdaptiveController::Purpose& CLuxAdaptiveController::Of(std::size_t id) {
    // Casting const away is allowed because the object isn't const here, and the check of the id
    // stays in one place.
    return const_cast<Purpose&>(std::as_const(*this).Of(id));
}

void CLuxAdaptiveController::Reset() {
    std::ranges::fill(purposes_, Purpose());
    scale_ = LUX_SCALE_LOG2;
    m_luxLevel = 0;
}

void CLuxAdaptiveController::SetLuxLevel(std::uint16_t lux) {
    m_luxLevel = scale_ == LUX_SCALE_LOG2 ? camera::EstimateLog2(lux) : lux;
}

bool CLuxAdaptiveController::SetLATable(std::size_t id, const sLATable* table) {
    if (table->count > std::size(table->lux)) return false;
    Of(id).table = *table;
    return true;
}

std::uint8_t CLuxAdaptiveController::CalculateKnobFromCurrentLux(std::size_t id) {
    const auto& [table, bias, operation] = Of(id);
    // The level saturates: a bias must not turn darkness into the brightest light.
    int level = m_luxLevel;
    if (bias.type == sLATableBias::ADD_TO_LUX) level += bias.value;
    // 256 stands for one, so 512 doubles the level.
    if (bias.type == sLATableBias::SCALE_LUX) level = level * bias.value >> 8;
    // Stored before the empty table is seen, so that case moves the level too.
    m_luxLevel = static_cast<std::uint16_t>(std::clamp(level, 0, UINT16_MAX));
    if (table.count == 0) return operation.manualLevel;

    int knob = camera::look_up(table.lux, table.knob, table.count, m_luxLevel);
    if (bias.type == sLATableBias::ADD_TO_KNOB) knob += bias.value;
    if (bias.type == sLATableBias::SCALE_KNOB) knob = knob * bias.value >> 8;
    // Without the limits the cast would wrap: 200 scaled by 512 is 400, which would become 144.
    return static_cast<std::uint8_t>(std::clamp(knob, 0, 255));
}

std::uint8_t CLuxAdaptiveController::Knob(std::size_t id, std::uint16_t lux) {
    SetLuxLevel(lux);
    const Operation& operation = Of(id).operation;
    return operation.mode == AUTO ? CalculateKnobFromCurrentLux(id) : operation.manualLevel;
}

int CLuxAdaptiveController::Info() const {
    const PellumPrinter print = Outputter();
    print("  TABLES: ColorSat (%d), Sharpness (%d), DRC (%d)\n", 0, 1, 3);
    print(" m_luxLevel=%d, LuxScale=%s\n", m_luxLevel,
          scale_ == LUX_SCALE_LINEAR ? "Linear" : "Log2");
    for (int id = 0; const auto& [table, bias, operation] : purposes_) {
        print("  TABEL %d: \n", id++);
        print("      Mode=%s, ManualLevel=%d\n", operation.mode != MANUAL ? "AUTO" : "MANAUAL",
              operation.manualLevel);
        print("      BiasType=%d, value=%d\n", bias.type, bias.value);
        for (int i = 0; i < table.count; ++i)
            print("      #%d, lightLevel (%d) => knobLevel (%d)\n", i, table.lux[i], table.knob[i]);
    }
    return 0;
}
