#pragma once
// The blocks for noise and colour.

#include "camera/filters/AlgoControl/CAlgoControlProcBase.h"

class CAlgoControlNoiClrProc final : public CAlgoControlProcBase {
  public:
    using CAlgoControlProcBase::CAlgoControlProcBase;

    int HITHBufferSizeGet(std::size_t ch, std::uint32_t* size) {
        return Forward(&CAlgoControl::HITHBufferSizeGet, ch, size);
    }
    int TFConfig(std::size_t ch, std::uint16_t first, std::uint16_t second, bool history) {
        return Forward(&CAlgoControl::TFConfig, ch, first, second, history);
    }
    int BufConfig(std::size_t ch, void* reference, std::uint32_t referenceStride, void* history,
                  std::uint32_t historyStride, std::uint16_t width, std::uint16_t height,
                  std::uint16_t mode, eFEPixelFormat format) {
        return Forward(&CAlgoControl::BufConfig, ch, reference, referenceStride, history,
                       historyStride, width, height, mode, format);
    }
    int TFEnable(std::size_t ch, bool enable) {
        return Forward(&CAlgoControl::TFEnable, ch, enable);
    }
    int GammaMemAccess(std::size_t ch, const std::uint16_t* table, std::uint16_t offset,
                       std::uint16_t read, std::uint16_t size, bool flag) {
        return Forward(&CAlgoControl::GammaMemAccess, ch, table, offset, read, size, flag);
    }
    int CSCCoefficientsSet(std::size_t ch, const std::int16_t* coefficients,
                           eAlgoControlFlowType flow) {
        return Forward(&CAlgoControl::CSCCoefficientsSet, ch, coefficients, flow);
    }
    int CSCConfigSet(std::size_t ch, const sCLRProcCSCSettings& settings,
                     eAlgoControlFlowType flow) {
        return Forward(&CAlgoControl::CSCConfigSet, ch, settings, flow);
    }
    int ThumbnailConfigSet(std::size_t ch, const sThumbnailConfig& config) {
        return Forward(&CAlgoControl::ThumbnailConfigSet, ch, config);
    }
    int LTMGridConfig(std::size_t ch, std::int32_t phaseX, std::int32_t phaseY,
                      std::uint16_t blockWidth, std::uint16_t blockHeight) {
        return Forward(&CAlgoControl::LTMGridConfig, ch, phaseX, phaseY, blockWidth, blockHeight);
    }
    int LTMCompGainConfig(std::size_t ch, std::uint16_t width, std::uint16_t height) {
        return Forward(&CAlgoControl::LTMCompGainConfig, ch, width, height);
    }
    int TFTNRAverageEnable(std::size_t ch, bool enable, std::uint32_t mode) {
        return Forward(&CAlgoControl::TFTNRAverageEnable, ch, enable, mode);
    }
    int TFTNRAverageFrameCountSet(std::size_t ch, std::uint32_t count) {
        return Forward(&CAlgoControl::TFTNRAverageFrameCountSet, ch, count);
    }
    int NFKnobSet(std::size_t ch, std::uint8_t knob) {
        return Forward(&CAlgoControl::NFKnobSet, ch, knob);
    }
    int NFKnobGet(std::size_t ch, std::uint8_t* knob) {
        return Ask(&CAlgoControl::NFKnobGet, ch, knob);
    }
    int CNFKnobSet(std::size_t ch, std::uint8_t knob) {
        return Forward(&CAlgoControl::CNFKnobSet, ch, knob);
    }
    int CNFKnobGet(std::size_t ch, std::uint8_t* knob) {
        return Ask(&CAlgoControl::CNFKnobGet, ch, knob);
    }
    int CNFEnable(std::size_t ch, bool enable, bool stills) {
        return Forward(&CAlgoControl::CNFEnable, ch, enable, stills);
    }
    int LuxAdaptationSuspend(std::size_t ch, std::uint32_t tableID) {
        return Forward(&CAlgoControl::LuxAdaptationSuspend, ch, tableID);
    }
    int LuxAdaptationResume(std::size_t ch, std::uint32_t tableID) {
        return Forward(&CAlgoControl::LuxAdaptationResume, ch, tableID);
    }
    int LuxAdaptationTableSet(std::size_t ch, std::uint32_t tableID, const sLATable& table,
                              const sLATableBias& bias) {
        return Forward(&CAlgoControl::LuxAdaptationTableSet, ch, tableID, table, bias);
    }
    int LuxAdaptationTableGet(std::size_t ch, std::uint32_t tableID, sLATable* table,
                              sLATableBias* bias) {
        return Ask(&CAlgoControl::LuxAdaptationTableGet, ch, tableID, table, bias);
    }
    int LuxAdaptationInputModeSet(std::size_t ch, eLuxScale scale) {
        return Forward(&CAlgoControl::LuxAdaptationInputModeSet, ch, scale);
    }
    int LuxAdaptationInputModeGet(std::size_t ch, eLuxScale* scale) {
        return Ask(&CAlgoControl::LuxAdaptationInputModeGet, ch, scale);
    }
    int LuxAdaptationOpModeSet(std::size_t ch, std::uint32_t tableID, std::uint32_t mode) {
        return Forward(&CAlgoControl::LuxAdaptationOpModeSet, ch, tableID, mode);
    }
    int SubBlockLock(std::size_t ch, int component, bool lock) {
        return Forward(&CAlgoControl::SubBlockLock, ch, MapComponent(component), lock);
    }
    int ComponentEnable(std::size_t ch, int component, bool enable) {
        return Forward(&CAlgoControl::ComponentEnable, ch, MapComponent(component), enable);
    }
    int ComponentRegionSet(std::size_t ch, int component, const sBTRect& region) {
        return Forward(&CAlgoControl::ComponentRegionSet, ch, MapComponent(component), region);
    }

  private:
    /// Algorithm control numbers the components of all groups together.
    static int MapComponent(int component) {
        constexpr int first = 20, out_of_order = 17, last = 43;
        PELLUM_CHECK(PRE, component >= 0 && first + component <= last);
        return component == out_of_order ? last : first + component - (component > out_of_order);
    }
};
