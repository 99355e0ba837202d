/*
 * Stores and reports the settings of local tone mapping by property number; no tables are made
 * here. A write changes only the settings record, which the derived driver reads when it processes
 * a frame, so a change shows from the next frame on. A number that is unknown, or can't be
 * accessed in that direction, gives false and leaves the settings and the caller's value
 * untouched.
 */
#include "camera/drivers/Algorithm/LTM/CLTMDrv.h"

bool CLTMDrv::PropertyWrite(std::uint32_t id, std::uint32_t value) {
    Settings& it = settings_;
    // Limited before the cast, or 0x10000 would wrap to 0. Values above 256 can still be stored
    // here; Process cuts them when it uses them.
    const auto strength = std::uint16_t(std::min(value, 0xFFFFu));
    // clang-format off
    switch (id) {
    case LTM_PROPERTY_FREEZE:
        // To freeze them twice mustn't take that for the strength to return to.
        if (value != 0 && !it.frozen) it.savedStrength = it.strength;
        it.frozen = value != 0;
        // At 256 the last tables have the whole share in the next ones, which is what holds them
        // still.
        it.strength = it.frozen ? full_strength : it.savedStrength;
        break;
    case LTM_PROPERTY_FILTER_STRENGTH: it.strength = strength; break;
    case LTM_PROPERTY_RESET_SMOOTHING: it.resetSmoothing = value != 0; break;
    case LTM_PROPERTY_STRENGTH_MODE:   it.strengthMode = value; break;
    case LTM_PROPERTY_MANUAL_STRENGTH: it.manualStrength = strength; break;
    case LTM_PROPERTY_SPARE:           it.spare = value; break;
    case LTM_PROPERTY_RGB_TONE_CURVE:  it.genRGBToneCurve = value != 0; break;
    case LTM_PROPERTY_HLG:             it.hlg = value != 0; break;
    case LTM_PROPERTY_UPDATE_START:    it.updating = true; break;
    case LTM_PROPERTY_UPDATE_STOP:     it.updating = it.suspended = false, it.updateCount = 0; break;
    case LTM_PROPERTY_UPDATE_SUSPEND:  it.suspended = true; break;
    case LTM_PROPERTY_UPDATE_RESUME:   it.suspended = false; break;
    // A count is taken only during a suspension; at other times it is ignored, and the answer is
    // still true.
    case LTM_PROPERTY_UPDATE_COUNT:    if (it.suspended) it.updateCount = std::uint16_t(value); break;
    default: return false;
    }
    // clang-format on
    return true;
}

bool CLTMDrv::PropertyRead(std::uint32_t id, std::uint32_t& value) const {
    const Settings& it = settings_;
    // clang-format off
    switch (id) {
    case LTM_PROPERTY_FREEZE:
    case LTM_PROPERTY_FILTER_STRENGTH: value = it.strength; break;
    case LTM_PROPERTY_RESET_SMOOTHING: value = it.resetSmoothing; break;
    case LTM_PROPERTY_STRENGTH_MODE:   value = it.strengthMode; break;
    case LTM_PROPERTY_MANUAL_STRENGTH: value = it.manualStrength; break;
    case LTM_PROPERTY_SPARE:           value = it.spare; break;
    case LTM_PROPERTY_HLG:             value = it.hlg; break;
    case LTM_PROPERTY_UPDATE_SUSPEND:  value = it.suspended; break;
    case LTM_PROPERTY_UPDATE_COUNT:    value = it.updateCount; break;
    default: return false;
    }
    // clang-format on
    return true;
}

// Only the running state depends on another setting, so the property for the curve has to be
// written first. A refusal keeps the old state.
bool CLTMDrv::SetRGBToneCurveState(eRGBToneCurveState state) {
    if (state == RGB_TONE_CURVE_RUNNING && !settings_.genRGBToneCurve) return false;
    settings_.rgbToneCurveState = state;
    return true;
}

int CLTMDrv::Info() const {
    CObject::Info();
    Outputter()("  core driver = %p\n", Core());
    return Outputter()("  genRGBToneCurve = %d, rgbToneCurveState=%d\n", settings_.genRGBToneCurve,
                       settings_.rgbToneCurveState);
}
