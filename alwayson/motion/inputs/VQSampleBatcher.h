/*
 * Pairs each sensor's reader with a Stream that holds its encoder and thinning state, so that one
 * choose and one add serve all three.
 */
#pragma once
// Records the sensors for the host, in packets of about a kilobyte.

#include "alwayson/motion/core/VQServiceModule.h"
#include "alwayson/motion/inputs/VQPacketEncoder.h"

class VQSampleBatcher final : public VQServiceModule {
    struct Stream {
        explicit Stream(const vq::BatchFormat& format) : sensor(format.sensor), encoder(format) {}

        vq::BatchChunk::Sensor sensor;
        VQPacketEncoder encoder;
        // Of `divisor` samples the first goes to the encoder; `counter` counts them all and starts
        // over when a rate is set.
        std::uint32_t divisor = 1, counter = 0;
    };

    void start(RunLoop* loop, VQModuleHost& service) override;
    void processCommand(const VQCommand& command) override;
    template <typename Reader>
    static void choose(Reader& reader, Stream& stream, std::int32_t rate, std::int32_t fullRate);

    void takeAccel();
    void takeGyro();
    void takePressure();
    void biasChanged() { fBias = fBiasClient.read(); }
    void add(Stream& stream, std::uint64_t time, std::initializer_list<float> values);

    VQModuleHost* fService = nullptr;
    VQSampleReader fAccelReader{VQ_channels.accel};
    VQGyroReader fGyroReader{VQ_channels.gyro};
    VQPressureReader fPressureReader{VQ_channels.pressure};
    VQEventClient<VQBiasRecord> fBiasClient{VQ_channels.gyroBias};
    VQBiasRecord fBias;
    Stream fAccel{vq::accel_batches}, fGyro{vq::gyro_batches}, fPressure{vq::pressure_batches};
    // Counts packets across all three streams, so the numbers seen in one stream can have gaps.
    std::uint32_t fSequence = 0;
};
