#pragma once
// The blocks that work on raw pixels.

#include "camera/filters/AlgoControl/CAlgoControlProcBase.h"

class CAlgoControlBayerProc final : public CAlgoControlProcBase {
  public:
    using CAlgoControlProcBase::CAlgoControlProcBase;

    int DPCEnable(std::size_t ch, bool enable) {
        return Forward(&CAlgoControl::DPCEnable, ch, enable);
    }
    int DefectivePixelTableConfig(std::size_t ch, const void* table, std::uint32_t bytes,
                                  eImageCaptureType type, std::uint32_t config) {
        return Forward(&CAlgoControl::DefectivePixelTableConfig, ch, table, bytes, type, config);
    }
    int BLCConfig(std::size_t ch, eColorChannel color, std::uint16_t gain, std::uint32_t offsetIn,
                  std::uint32_t offsetOut, std::uint32_t clipMax, std::uint32_t white,
                  std::uint32_t bits) {
        return Forward(&CAlgoControl::BLCConfig, ch, color, gain, offsetIn, offsetOut, clipMax,
                       white, bits);
    }
    int RNFEnable(std::size_t ch, bool enable) {
        return Forward(&CAlgoControl::RNFEnable, ch, enable);
    }
    int RNFOptCenterSet(std::size_t ch, std::uint16_t x, std::uint16_t y) {
        return Forward(&CAlgoControl::RNFOptCenterSet, ch, x, y);
    }
    int RNFBinningModeSet(std::size_t ch, std::uint8_t binningH, std::uint8_t binningV) {
        return Forward(&CAlgoControl::RNFBinningModeSet, ch, binningH, binningV);
    }
    int RNFKnobGainAdaptationTableSet(std::size_t ch, const sRNFGainAdaptationTable& table) {
        return Forward(&CAlgoControl::RNFKnobGainAdaptationTableSet, ch, table);
    }
    int RNFKnobSet(std::size_t ch, std::uint8_t knob) {
        return Forward(&CAlgoControl::RNFKnobSet, ch, knob);
    }
    int FSCLCropSet(std::size_t ch, const sBTRect& crop) {
        return Forward(&CAlgoControl::FSCLCropSet, ch, crop);
    }
    int FSCLOutputSizeSet(std::size_t ch, std::uint16_t width, std::uint16_t height) {
        return Forward(&CAlgoControl::FSCLOutputSizeSet, ch, width, height);
    }
    int PDAFSensorSet(std::size_t ch, const PDAF::Sensor& sensor) {
        return Forward(&CAlgoControl::PDAFSensorSet, ch, sensor);
    }
    int LSParamsCroppedImageSet(std::size_t ch, const sLSParamsCropped& params) {
        return Forward(&CAlgoControl::LSParamsCroppedImageSet, ch, params);
    }
    int LensShadingModeSet(std::size_t ch, eLSMode mode) {
        return Forward(&CAlgoControl::LensShadingModeSet, ch, mode);
    }
    int ALSEnableSet(std::size_t ch, bool enable, eCIspALSMethod method) {
        return Forward(&CAlgoControl::ALSEnableSet, ch, enable, method);
    }
    int ALSCOperationModeSet(std::size_t ch, eALSCOpMode mode) {
        return Forward(&CAlgoControl::ALSCOperationModeSet, ch, mode);
    }
    int LsParamsFullImageSet(std::size_t ch, const sCIspCmdVemraChLSCConfigure* record) {
        return Forward(&CAlgoControl::LsParamsFullImageSet, ch, record);
    }
    int FlashLsParamsFullImageSet(std::size_t ch, const sCIspCmdVemraChFlashLSCConfigure* record) {
        return Forward(&CAlgoControl::FlashLsParamsFullImageSet, ch, record);
    }
    int ALSPolynomialTableSet(std::size_t ch, std::uint8_t anchor,
                              const sALSPolynomial& polynomial) {
        return Forward(&CAlgoControl::ALSPolynomialTableSet, ch, anchor, polynomial);
    }
    int ALSTestPatternSet(std::size_t ch, eALSTestPattern pattern) {
        return Forward(&CAlgoControl::ALSTestPatternSet, ch, pattern);
    }
    int ALS2ProfileSet(std::size_t ch, const sCIspCmdChAls2ProfileSet* set) {
        return Forward(&CAlgoControl::ALS2ProfileSet, ch, set);
    }
    int ALSFastmodeEnable(std::size_t ch, bool enable) {
        return Forward(&CAlgoControl::ALSFastmodeEnable, ch, enable);
    }
    int FlashLSCEnable(std::size_t ch, bool enable) {
        return Forward(&CAlgoControl::FlashLSCEnable, ch, enable);
    }
    int SBSEnable(std::size_t ch, bool enable) {
        return Forward(&CAlgoControl::SBSEnable, ch, enable);
    }
    int RNFRadiusScaleSet(std::size_t ch, std::uint16_t scale) {
        return Forward(&CAlgoControl::RNFRadiusScaleSet, ch, scale);
    }
    int RNFKnobGainAdaptationEnable(std::size_t ch, bool enable) {
        return Forward(&CAlgoControl::RNFKnobGainAdaptationEnable, ch, enable);
    }
    int RNFKnobGainAdaptationTableGet(std::size_t ch, sRNFGainAdaptationTable* table) {
        return Ask(&CAlgoControl::RNFKnobGainAdaptationTableGet, ch, table);
    }
    int RNFRadialGainsInit(std::size_t ch, const std::uint16_t* gains) {
        return Forward(&CAlgoControl::RNFRadialGainsInit, ch, gains);
    }
    int RNFKnobGet(std::size_t ch, std::uint8_t* knob) {
        return Ask(&CAlgoControl::RNFKnobGet, ch, knob);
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
        constexpr std::int8_t common[] = {4,  1, -1, 5, 8,  11, 12, -1, 13, 2,
                                          -1, 3, 8,  9, 10, 15, 14, 17, 18, 19};
        PELLUM_CHECK(PRE,
                     component >= 0 && component < std::ssize(common) && common[component] >= 0);
        return common[component];
    }
};
