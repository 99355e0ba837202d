#pragma once
// The settings of local tone mapping, whatever the hardware's generation.

#include "camera/drivers/Algorithm/LTM/LTM51/types.h"
#include "camera/records/faces/faces.h"
#include "camera/wire/properties.h"
#include "pellum/objects/CObject.h"

enum eLTMProperty : std::uint32_t {
    LTM_PROPERTY_FREEZE = 0x0200, ///< the tables stay as they are while it isn't 0
    LTM_PROPERTY_FILTER_STRENGTH,
    LTM_PROPERTY_VERSION, ///< the filter's
    LTM_PROPERTY_RESET_SMOOTHING = camera::property::panorama_tones,
    LTM_PROPERTY_STRENGTH_MODE,
    LTM_PROPERTY_MANUAL_STRENGTH,
    LTM_PROPERTY_SPARE,
    LTM_PROPERTY_RGB_TONE_CURVE,
    LTM_PROPERTY_HLG,
    // These are only stored.
    LTM_PROPERTY_UPDATE_START,
    LTM_PROPERTY_UPDATE_STOP,
    LTM_PROPERTY_UPDATE_SUSPEND,
    LTM_PROPERTY_UPDATE_RESUME,
    LTM_PROPERTY_UPDATE_COUNT,
};

class CLTMDrv : public CObject {
  public:
    /// Strengths are the share of the last tables in the next.
    static constexpr std::uint16_t full_strength = 256, usual_strength = 128;

    using CObject::CObject;

    /// False: there is no such property, or it can't be accessed that way.
    bool PropertyWrite(std::uint32_t id, std::uint32_t value);
    bool PropertyRead(std::uint32_t id, std::uint32_t& value) const;

    void SetIIRStrength(std::uint16_t strength) {
        settings_.strength = std::min(strength, full_strength);
    }
    std::uint16_t GetIIRStrength() const { return settings_.strength; }
    /// False: it is to run, but no such curve is made.
    bool SetRGBToneCurveState(eRGBToneCurveState state);
    void SetFaceData(const sCIspFDProcDescr& descr, const sCIspFDProcFaceDescr* faces) {
        faces_.Store(descr, faces);
    }

    using CObject::Info;
    int Info() const override;

  protected:
    enum : std::uint32_t { automatic_strength = 0, manual_strength = 2 }; ///< others keep the last

    struct Settings {
        std::uint16_t strength = usual_strength, savedStrength = usual_strength, manualStrength = 0;
        std::uint32_t strengthMode = automatic_strength, spare = 9;
        bool frozen = false, resetSmoothing = false, genRGBToneCurve = false, hlg = false;
        eRGBToneCurveState rgbToneCurveState = RGB_TONE_CURVE_DEFAULT;
        bool updating = true, suspended = false;
        std::uint16_t updateCount = 0;
    };

    virtual const void* Core() const = 0;

    Settings settings_;
    sFaceList faces_;
};
