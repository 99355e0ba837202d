/*
 * Each chunk goes into the 100 Hz window and is thinned to 50 and 25 Hz; once the 50 Hz window is
 * full, every eighth chunk makes a pass, which hands out spectra. Consumers are linked through
 * their own nextConsumer, so each may be added once and must outlive the passes.
 */
#include "alwayson/motion/activity/VQAccelWindows.h"

#include <utility>

void VQAccelWindows::addConsumer(VQSpectrumConsumer& consumer) {
    consumer.nextConsumer = std::exchange(fConsumers, &consumer);
}

bool VQAccelWindows::add(const Chunk& chunk) {
    for (const VQSample& sample : chunk) {
        at100.push(sample.value);
        measurePeriod(sample.time - std::exchange(at100.time, sample.time));
    }
    VQSpectrumTransform::decimate(at100, chunk.size(), at50);
    // Thins just the chunk's 16 new samples, to 8.
    for (std::size_t i = at50.size() - chunk_samples; i < at50.size(); i += 2)
        at25.push(at50[i]);
    at25.time = at50.time;

    fSampleCounter += chunk_samples;
    if (!at50.full() || fSampleCounter % pass_samples != 0) return false;
    for (const VQWindowSet* const source : {&at25, &at50, &at100}) {
        transform(*source, true);
        transform(*source, false);
    }
    return true;
}

void VQAccelWindows::measurePeriod(std::uint64_t interval) {
    // Outside 80 to 120 Hz an interval, such as a gap, would spoil the mean of 16.
    if (interval < 8333 || interval > 12'500) return;
    fIntervalSum += static_cast<std::uint32_t>(interval);
    if (++fIntervals == 16)
        measuredPeriod = std::exchange(fIntervalSum, 0) / std::exchange(fIntervals, 0);
}

void VQAccelWindows::transform(const VQWindowSet& source, bool windowed) {
    const VQSpectra* spectra = nullptr;
    for (VQSpectrumConsumer* consumer = fConsumers; consumer; consumer = consumer->nextConsumer) {
        if (consumer->wantsPreliminary(source.kind) != windowed) continue;
        // Computed at the first demand, then shared.
        if (!spectra) spectra = &fTransform.spectrum(source, windowed);
        consumer->consume(source, *spectra);
    }
}
