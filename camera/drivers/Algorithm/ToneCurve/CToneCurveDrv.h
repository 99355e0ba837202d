#pragma once
// Makes a channel's global tone curve from its histograms: a cubic between a black point and a
// white point, laid over BT.709. Its shape follows the scene in small steps, beyond a dead band.

#include "camera/records/pipeline/config.h"
#include "camera/records/pipeline/tone_tables.h"
#include "camera/records/tuning.h"

inline constexpr eToneCurveParam TONE_CURVE_PARAM_BLACKLEVEL{0}, TONE_CURVE_PARAM_WHITEWEIGHT{1},
    TONE_CURVE_PARAM_LINEARITYWHITE{2}, TONE_CURVE_PARAM_MAXADJUSTMENT{3},
    TONE_CURVE_PARAM_LINEARITYBLACK{4};

/// By eToneCurveParam; 256 is 1.
using ToneCurveParams = std::array<std::int16_t, TONE_CURVE_PARAM_TOT>;

class CToneCurveDrv {
  public:
    enum class Light { ambient, flash };

    CToneCurveDrv() { Reset(); }

    void Reset();
    /// The next curve owes nothing to those before. Biases, lux scale and manual control stay.
    void Initialize(Light light);

    void SetCurveParam(const ToneCurveParams& params) { manual_ = current_ = params; }
    const ToneCurveParams& GetCurveParam() const { return current_; }
    void SetManualControl(bool manual) { manualControl_ = manual; }
    /// False, and nothing changes: there is no such parameter, or the table hasn't 1 to 8 points.
    bool SetLuxAdaptationTable(eToneCurveParam param, const sToneCurveLuxAdapationTable& table,
                               const sToneCurveLuxAdapationTableBias& bias);
    bool GetLuxAdaptationTable(eToneCurveParam param, sToneCurveLuxAdapationTable& table,
                               sToneCurveLuxAdapationTableBias& bias) const;
    void SetLuxAdaptationTableLuxScale(eLuxScale scale) { luxScale_ = scale; }
    eLuxScale GetLuxAdaptationTableLuxScale() const { return luxScale_; }

    /// Takes a frame's histograms into the smoothed ones.
    void BuildHistogram(const sRGBHistStats& stats, eHistSelSrc source);
    /// The sensor's gain has 8 fraction bits. True: there is a new curve.
    bool Process(std::uint16_t lux, std::uint16_t gain);

    void GetMetaData(sToneCurveMetaData& out) const { out.curve = curve_; }
    /// Leaves the host's flag alone.
    void GetHostMetaData(sCIspMetaDataSharedToneCurve& out) const;
    static void MakeRGBYHistogram(const sRGBHistStats& stats, sCIspHistMetaData& out);
    static std::int16_t LuxAdaptation(const sToneCurveLuxAdapationTable& table,
                                      const sToneCurveLuxAdapationTableBias& bias,
                                      std::uint16_t lux);
    void Info(int (*print)(const char*, ...)) const;

  private:
    /// The cubic starts at `black` and is stretched by `scale`; all of 256.
    struct Shape {
        std::int16_t black, scale, slope0, slope1;
        bool operator==(const Shape&) const = default;
    };
    using Cumulative = std::array<std::uint64_t, 256>;
    struct Defaults;

    void Load(const Defaults& defaults);
    ToneCurveParams ParamsFor(std::uint16_t lux, std::uint16_t gain) const;
    Shape Target() const;
    bool IsFarFrom(const Shape& target) const;
    Shape StepTowards(const Shape& target) const;
    void BuildCurve();

    Shape state_ = {0, 256, 256, 256}, reported_ = state_;
    bool firstRun_ = true, converging_ = false, changed_ = false, manualControl_ = false;
    ToneCurveParams current_ = {}, manual_ = {};
    eLuxScale luxScale_ = LUX_SCALE_LOG2;
    sToneCurveLuxAdapationTable tables_[TONE_CURVE_PARAM_TOT] = {};
    sToneCurveLuxAdapationTableBias biases_[TONE_CURVE_PARAM_TOT] = {};
    Cumulative colours_ = {}, luma_ = {};
    ToneCurve curve_ = {};
};
