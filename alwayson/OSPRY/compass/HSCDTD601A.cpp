/*
 * Drives the magnetometer that is read by a timed script. setUp() prepares the registers and the
 * read steps but starts no script; requestPeriodAndLatency() does that once it knows the period.
 * takeResults() then empties the queue of results whenever the script signals. mode_ mirrors the
 * mode register, so that state and rate can be changed apart from each other.
 */
#include "alwayson/OSPRY/compass/HSCDTD601A.h"

namespace d601 = hscdt_registers::d601;

HSCDTD601A::HSCDTD601A()
    : AlpsCompass({"HSCDTD601A", zeph::board::compass_601_channels, OSPRY_no_pin, true, false}) {}

OSPRYResult HSCDTD601A::probe(RunLoop*, std::uint32_t*) {
    configureBus();
    const OSPRYResult result = get(d601::device, identity);
    return endProbe(result, identity == d601::device_id);
}

OSPRYResult HSCDTD601A::setUp(RunLoop* loop) {
    // Periods in microseconds with their rate bits, longest first, so the first one at most as
    // long as wanted is the nearest: 15'000 gives 10'000 and code 8.
    static constexpr OSPRYPair periods[] = {{100'000, 0}, {20'000, 4}, {10'000, 8}, {5000, 12}};
    OSPRYResult result = readFactoryMatrix(d601::cross_axis);
    if (result == OSPRY_OK) result = setMode(0x28);
    if (result == OSPRY_OK) result = put(d601::control, 5);
    if (result != OSPRY_OK) return OSPRY_fail("HSCDT600A_scm", 57, result);

    sensitivity = hscdt_registers::fine_sensitivity;
    periodTable = periods;
    setIdentity(identity, "ALPS", model.name, "0");
    read_steps[0] = BusOperation::with_value(BusOperation::address_to_read, d601::data);
    read_steps[1] = BusOperation::reading(sizeof(d601::Sample));
    results.init<&HSCDTD601A::takeResults>(this);
    loop->addEventSource(&results);
    return OSPRY_OK;
}

std::span<const std::uint8_t> HSCDTD601A::getRegisterDumpList() const {
    static constexpr std::uint8_t addresses[] = {0x00, 0x01, 0x02, 0x03, 0x13, 0x14, 0x15, 0x16,
                                                 0x1a, 0x1b, 0x1c, 0x1d, 0x1e, 0x1f, 0x20, 0x21,
                                                 0x22, 0x23, 0x24, 0x28, 0x29, 0x2a};
    return addresses;
}

OSPRYResult HSCDTD601A::setMode(std::uint32_t mode) {
    // mode_ takes the new value even if the write fails. A repeated request still writes again,
    // since it compares script_period_, which changes only after a successful write.
    return put(d601::mode, mode_ = static_cast<std::uint8_t>(mode));
}

OSPRYResult HSCDTD601A::setEnabled(bool on) {
    bus.stop();
    // With 0 here the next request starts the script again, even for the same period.
    script_period_ = 0;
    const OSPRYResult result = setMode((mode_ & ~d601::state) | (on ? d601::measuring : 0));
    // The sample left in the data registers is read and thrown away. If this read fails, so does
    // the enabling.
    std::byte stale[sizeof(Counts)];
    return result != OSPRY_OK || !on ? result : readRegisters(d601::data, stale);
}

OSPRYResult HSCDTD601A::requestPeriodAndLatency(std::uint32_t wanted, std::uint32_t) {
    constexpr std::uint32_t batch = 2, entries = 8;
    const auto [period, code] = OSPRY_table_first_at_most(periodTable, wanted);
    if (period != script_period_) {
        if (const OSPRYResult result = setMode((mode_ & ~d601::rate) | code)) return result;
        // Starts only after the rate is written; script_period_ is set in the same step, so an
        // unchanged period later leaves the script running.
        bus.startPeriodic({read_steps, signalResults(), batch, entries}, script_period_ = period);
    }
    setSampleInterval(period, 1);
    // At a period of 10'000 a batch of two comes every 20'000 microseconds. The wanted latency
    // plays no part.
    setBatchInterval(batch * period);
    setReportInterval(batch * period);
    return OSPRY_OK;
}

void HSCDTD601A::takeResults() {
    d601::Sample sample;
    // Runs until no result is left, since several may have queued up behind one signal.
    for (std::uint64_t read_at = 0;
         bus.readResult(std::as_writable_bytes(std::span(&sample, 1)), &read_at);)
        takeSample(OSPRY_ticks_to_us(read_at), sample.temperature * 4096, sample.field);
    bus.kick();
}
