#pragma once

#include "alwayson/motion/core/geometry.h"

#include <optional>

/// A filter of the first order. It starts with the running mean of its first three inputs. Times
/// are seconds; a time constant of 0 passes everything.
template <typename Value>
class VQLowPass {
  public:
    VQLowPass(float timeConstant, float step) { tune(timeConstant, step); }
    void tune(float timeConstant, float step) {
        fAlpha = timeConstant > 0 ? 1 - std::exp(-step / timeConstant) : 1;
        if (fInputs == ramp) fWeight = fAlpha;
    }

    void restart() { fInputs = 0, fWeight = 1, fValue = {}; }
    /// As if it had been there for long.
    void settle(Value value) { fInputs = ramp, fWeight = fAlpha, fValue = value; }

    Value feed(Value input) {
        fValue = vq::mad(input - fValue, fWeight, fValue);
        if (fInputs < ramp) [[unlikely]]
            fWeight = ++fInputs == ramp || fAlpha == 1 ? fAlpha : 1.f / (fInputs + 1);
        return fValue;
    }
    Value value() const { return fValue; }

  private:
    static constexpr std::uint8_t ramp = 3;

    Value fValue{};
    float fWeight = 1, fAlpha;
    std::uint8_t fInputs = 0;
};

/// Gives one output for each period.
class VQDecimatingLowPass {
  public:
    VQDecimatingLowPass(float step, float period, float timeConstant)
        : fFilter(timeConstant, step), fReload(std::max(std::lround(period / step), 1L)) {}

    void restart() { fFilter.restart(), fCountdown = fReload; }
    std::optional<VQVector> feed(VQVector input) {
        fFilter.feed(input);
        if (--fCountdown > 0) return std::nullopt;
        fCountdown = fReload;
        return value();
    }
    VQVector value() const { return fFilter.value(); }

  private:
    VQLowPass<VQVector> fFilter;
    long fReload, fCountdown = fReload;
};
