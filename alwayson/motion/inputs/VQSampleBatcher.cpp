/*
 * Thins three sensor streams and sends them to the host in encoded packets. A batch_rates command
 * sets which readers run and how many samples are passed over; the readers' callbacks drain the
 * channels into add, which feeds the stream's encoder and cuts each full packet into chunks.
 * Gyroscope samples have their bias subtracted first, and are only counted until one is ready.
 */
#include "alwayson/motion/inputs/VQSampleBatcher.h"

void VQSampleBatcher::start(RunLoop* loop, VQModuleHost& service) {
    fService = &service;
    fAccelReader.subscribe<&VQSampleBatcher::takeAccel>(this, loop);
    fGyroReader.subscribe<&VQSampleBatcher::takeGyro>(this, loop);
    fBiasClient.subscribe<&VQSampleBatcher::biasChanged>(this, loop);
    fPressureReader.subscribe<&VQSampleBatcher::takePressure>(this, loop);
}

template <typename Reader>
void VQSampleBatcher::choose(Reader& reader, Stream& stream, std::int32_t rate,
                             std::int32_t fullRate) {
    // 0 stops the reader, 1 leaves it as it is, and a higher rate starts it: 60 of 200 gives a
    // divisor of 3, and a full rate of 0 ends up as 1, which keeps every sample.
    if (rate == 0) reader.deactivate();
    if (rate <= 1) return;
    reader.skipToNewest();
    reader.activate();
    stream.divisor = static_cast<std::uint32_t>(std::max(fullRate / rate, 1));
    stream.counter = 0;
}

void VQSampleBatcher::processCommand(const VQCommand& command) {
    if (command.opcode() != vq::Opcode::batch_rates) return;
    const auto rates = command.as<vq::BatchRates>();
    VQ_log("Accel Buffer sampling,%d", rates.accel);
    VQ_log("Gyro Buffer sampling,%d", rates.gyro);
    VQ_log("Pressure Buffer sampling,%d", rates.pressure);
    choose(fAccelReader, fAccel, rates.accel, 100);
    choose(fGyroReader, fGyro, rates.gyro, 200);
    choose(fPressureReader, fPressure, rates.pressure, 0); // every sample
    fBiasClient.set(fGyroReader.isActive());
    biasChanged();
}

void VQSampleBatcher::takeAccel() {
    while (const auto sample = fAccelReader.readNext())
        add(fAccel, sample->time, {sample->value.x, sample->value.y, sample->value.z});
}

void VQSampleBatcher::takeGyro() {
    while (const auto sample = fGyroReader.readNext()) {
        const VQVector rate = sample->rate - fBias.bias * vq::degrees_per_radian;
        if (fBias.ready)
            add(fGyro, sample->time, {rate.x, rate.y, rate.z, sample->temperature});
        else
            ++fGyro.counter;
    }
}

void VQSampleBatcher::takePressure() {
    // A packet's first sample is coded as a clamped change from 0, so the value is moved closer to
    // it: 101,325 becomes 11.325.
    while (const auto sample = fPressureReader.readNext())
        add(fPressure, sample->time, {sample->pressure / 1000 - 90, sample->temperature / 10});
}

void VQSampleBatcher::add(Stream& stream, std::uint64_t time, std::initializer_list<float> values) {
    if (stream.counter++ % stream.divisor != 0 || !stream.encoder.add(time, values)) return;
    vq::BatchChunk chunk{.sequence = fSequence++, .time = time, .sensor = stream.sensor};
    // `rest` views the encoder's own buffer, which the next sample overwrites, so all of it is
    // copied into chunks here. They share one sequence number and are told apart by index.
    for (auto rest = stream.encoder.finish(); !rest.empty(); ++chunk.index) {
        chunk.length = static_cast<std::uint16_t>(std::min(rest.size(), sizeof chunk.bytes));
        std::fill(std::copy_n(rest.begin(), chunk.length, chunk.bytes), std::end(chunk.bytes), 0);
        rest = rest.subspan(chunk.length);
        chunk.isLast = rest.empty();
        fService->send(chunk);
    }
}
