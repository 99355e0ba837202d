/*
 * Turns a driver's field into a published sample and serves the host's mounting, soft iron and
 * hard iron properties. publishField() is the one path for samples: it checks the time, transforms
 * the field, corrects it if the output is calibrated, and publishes it. The setters store what the
 * host sends in the members that this path and the getters read. Ids that aren't in the tables
 * here go on to VemraAxisSensor.
 */
#include "alwayson/OSPRY/compass/Compass.h"

#include "alwayson/OSPRY/core/report_descriptor.h"

void Compass::start(RunLoop* loop) {
    registerPowerLog("compass");
    UmbelSensor::start(loop);
}

OSPRYResult Compass::getReportDescriptor(OSPRYRequest& request) {
    return request.answer(OSPRY_report_descriptor(usage_page, own_usage, sizeof(zeph::AxisSample)));
}

Compass::Axes Compass::SoftIron::times(const Axes& axes, bool transposed) const {
    Axes result;
    for (std::size_t row = 0; row < 3; ++row) {
        std::int64_t sum = 0;
        // Each product is formed in 64 bits and shifted back from 16.16 by itself, so each term
        // rounds down: 32768 * 3 >> 16 is 1, and 32768 * -3 >> 16 is -2.
        for (std::size_t i = 0; i < 3; ++i)
            sum += std::int64_t{transposed ? matrix[i][row] : matrix[row][i]} * axes[i] >> 16;
        // Three large terms can add up to more than 32 bits hold; the clamp keeps such an axis at
        // the limit instead of letting it wrap to the other sign.
        result[row] =
            static_cast<std::int32_t>(std::clamp<std::int64_t>(sum, INT32_MIN, INT32_MAX));
    }
    return result;
}

void Compass::publishField(std::uint64_t time, std::int32_t temperature, const Axes& field,
                           OSPRYBytes extra) {
    if (!acceptSample(time)) return;
    Axes axes = transform(field);
    // Uncalibrated output gets the transform alone. Otherwise the host's matrix comes first and
    // the driver's postProcess() works on its result.
    if (isCalibrated()) {
        if (host_soft_iron.applies())
            axes = host_soft_iron.times(axes, host_soft_iron.kind == SoftIron::by_columns);
        postProcess(axes);
    }
    publishSample(zeph::report::magnetic_field, time, temperature, axes, zeph::AxisSample::sample,
                  extra);
}

std::array<std::int8_t, 9> Compass::mountingBytes() const {
    std::array<std::int8_t, 9> bytes;
    // Row by row: byte 5 is row 1, column 2.
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<std::int8_t>(axisMatrix()[i / 3][i % 3]);
    return bytes;
}

/// After a word, each row has a spare byte behind its three.
OSPRYResult Compass::setMounting(OSPRYRequest& request) {
    std::array<Axes, 3> rows;
    // Byte 5 of the matrix, at row 1 and column 2, is read from offset 4 + 4 + 2 = 10; the last
    // one is at 14, within the 16 bytes that the table below names for this property.
    for (std::size_t i = 0; i < 9; ++i)
        rows[i / 3][i % 3] = request.read<std::int8_t>(4 + i / 3 * 4 + i % 3);
    setAxisMatrix(rows);
    return OSPRY_OK;
}

OSPRYResult Compass::getProperty(std::uint32_t id, OSPRYRequest& request) {
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<Compass> properties[] = {
        {mounting, 0, [](Compass& s, R& r) { return r.answer(s.mountingBytes()); }},
        {soft_iron, 0, [](Compass& s, R& r) { return r.answer(s.host_soft_iron.matrix); }},
        {hard_iron, 0, [](Compass& s, R& r) { return r.answer(s.offsets); }},
    };
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return VemraAxisSensor::getProperty(id, request);
}

OSPRYResult Compass::setProperty(std::uint32_t id, OSPRYRequest& request) {
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<Compass> properties[] = {
        {mounting, 16, OSPRY_method<&Compass::setMounting>},
        {soft_iron, sizeof(SoftIron),
         [](Compass& s, R& r) {
             // A kind other than by_columns or by_rows is stored as well, but applies() is then
             // false and the matrix has no effect on samples.
             s.host_soft_iron = r.read<SoftIron>();
             return OSPRY_OK;
         }},
        {hard_iron, 0,
         [](Compass& s, R& r) {
             // The size must match exactly; on a refusal the offsets stay as they were.
             if (r.data.size() != sizeof(Axes))
                 return OSPRY_fail("Compass", 130, OSPRY_ERR_BAD_ARGUMENT);
             s.offsets = r.read<Axes>();
             return OSPRY_OK;
         }},
    };
    // Comes before the table, so that a refused id changes nothing.
    if (const OSPRYResult refusal = checkLocked(id, "Compass", 97)) return refusal;
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return VemraAxisSensor::setProperty(id, request);
}
