#pragma once
// What the device's microphones hear. Times are seconds; 1 is the microphones' full scale.

#include "chip/surroundings/noise.h"

#include <functional>
#include <numbers>
#include <vector>

namespace chip {

class Sound {
  public:
    static constexpr unsigned all_microphones = ~0u;

    /// The wave gets the time since the start. Bit n of the mask is microphone n.
    void add(double start, double duration, std::function<double(double)> wave,
             unsigned microphones = all_microphones) {
        sources_.push_back({start, start + duration, std::move(wave), microphones});
    }

    void tone(double start, double duration, double hertz, double peak,
              unsigned microphones = all_microphones) {
        const double turn = 2 * std::numbers::pi * hertz;
        add(
            start, duration, [=](double time) { return peak * std::sin(turn * time); },
            microphones);
    }

    /// Straight lines between the samples of a recording. Answers when it ends.
    double play(double start, std::vector<std::int16_t> samples, double rate, double gain = 1) {
        const double duration = static_cast<double>(samples.size()) / rate;
        samples.resize(samples.size() + 2);
        add(start, duration, [samples = std::move(samples), rate, gain](double time) {
            const auto index = static_cast<std::size_t>(time * rate);
            const double part = time * rate - static_cast<double>(index);
            return gain * (samples[index] * (1 - part) + samples[index + 1] * part) / 32768;
        });
        return start + duration;
    }

    /// White up to half the rate.
    void hiss(double start, double duration, double deviation, double rate = 16000) {
        add(start, duration, [=](double time) {
            return Noise(static_cast<std::uint64_t>(time * rate)).value(deviation);
        });
    }

    double at(double time, unsigned microphone) const {
        double sum = 0;
        for (const Source& source : sources_)
            if (time >= source.start && time < source.end && (source.microphones >> microphone & 1))
                sum += source.wave(time - source.start);
        return sum;
    }

  private:
    struct Source {
        double start, end;
        std::function<double(double)> wave;
        unsigned microphones;
    };
    std::vector<Source> sources_;
};

} // namespace chip
