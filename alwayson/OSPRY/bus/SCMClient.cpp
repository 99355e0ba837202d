#include "alwayson/OSPRY/bus/SCMClient.h"

#include "alwayson/OSPRY/core/utilities.h"
#include "kernel/memory/malloc.h"

#include <utility>

namespace {

OSPRYResult result_of(kor_status status) {
    static constexpr OSPRYPair results[] = {
        {OSPRY_ERR_BAD_ARGUMENT, KOR_ST_INVALID_ARGUMENT},
        {OSPRY_ERR_MISALIGNED, KOR_ST_MISALIGNED},
        {OSPRY_ERR_BUSY, KOR_ST_LOCK_BUSY},
        {OSPRY_ERR_NOT_READY, KOR_ST_NOT_ACTIVE},
        {OSPRY_ERR_DEVICE, KOR_ST_BAD_CONFIGURATION},
        {OSPRY_ERR_UNSUPPORTED, KOR_ST_NOT_SUPPORTED},
        {OSPRY_ERR_NOT_FOUND, KOR_ST_NOT_FOUND},
        {OSPRY_ERR_OVERRUN, KOR_ST_FULL},
        {OSPRY_ERR_TIMEOUT, KOR_ST_TIMED_OUT},
        {OSPRY_ERR_ABORTED, SCMController::failed},
    };
    constexpr kor_status failure_bits = 1u << 31 | 1u << 28;
    if (!(status & failure_bits)) return OSPRY_OK;
    const auto known = OSPRY_table_find_code(results, status);
    return known ? known->key : OSPRY_ERR_GENERAL;
}

} // namespace

SCMClient::SCMClient(SCMController* controller, const IOSMBDevice& device,
                     std::uint16_t immediateChannel, std::uint16_t scriptChannel, OSPRYPin pin)
    : settings(device), controller_(controller), records_{{.index = immediateChannel},
                                                          {.index = scriptChannel, .pin = pin}} {}

void SCMClient::submit(Record record, const kor_spi_configuration* spi) {
    records_[record].owner = &settings;
    controller_->configureChannel(records_[record], spi);
}

void SCMClient::close() {
    for (SCMChannel& record : records_)
        if (record.owner) controller_->releaseChannel(record);
}

/// One that the bus has lost is sent again: it may cost a whole service, or leave a sensor running.
OSPRYResult SCMClient::transfer(BusOperations steps, Buffer received) {
    const auto run = [&] { return controller_->transfer(records_[immediate], steps, received); };
    const kor_status status = run();
    const bool is_lost = status == SCMController::failed || status == KOR_ST_TIMED_OUT;
    return result_of(is_lost ? run() : status);
}

OSPRYResult SCMClient::readRegister(std::uint32_t address, Buffer data) {
    if (data.size() > UINT16_MAX) return OSPRY_ERR_BAD_ARGUMENT;
    const BusOperation steps[] = {BusOperation::with_value(BusOperation::address_to_read, address),
                                  BusOperation::reading(static_cast<std::uint16_t>(data.size()))};
    return transfer(steps, data);
}

OSPRYResult SCMClient::writeRegister(std::uint32_t address, OSPRYBytes data) {
    if (data.size() > UINT16_MAX) return OSPRY_ERR_BAD_ARGUMENT;
    const BusOperation steps[] = {BusOperation::with_value(BusOperation::address_to_write, address),
                                  BusOperation::writing(data)};
    return transfer(steps, {});
}

OSPRYResult SCMClient::execute(const I2CCommandList& commands, Buffer received) {
    const auto words = commands.words();
    if (kind() != Kind::i2c_script ||
        std::ranges::any_of(words, [](std::uint32_t word) { return word & i2c_word::forbidden; }))
        return OSPRY_ERR_UNSUPPORTED;
    auto* const steps = static_cast<BusOperation*>(_kor_calloc(words.size(), sizeof(BusOperation)));
    if (!steps) return OSPRY_ERR_GENERAL;
    std::ranges::transform(words, steps, [](std::uint32_t word) {
        return BusOperation::with_value(BusOperation::i2c_word, word);
    });
    const OSPRYResult result = transfer(BusOperations(steps, words.size()), received);
    _kor_free(steps);
    return result == OSPRY_OK ? OSPRY_OK : OSPRY_ERR_GENERAL;
}

void SCMClient::startScript(const SCMScript& wanted) {
    running_ = wanted.steps;
    controller_->startScript(records_[script], wanted);
}

void SCMClient::startPeriodic(const SCMScript& wanted, std::uint32_t microseconds, bool atOnce) {
    running_ = wanted.steps;
    controller_->startPeriodic(records_[script], wanted, microseconds, atOnce);
}

// --- on I2C -----------------------------------------------------------------------------------

OSPRYResult SCMI2CDevice::open() {
    if (!controller_) return OSPRY_ERR_NO_DEVICE;
    submit(immediate);
    if (hasScript()) {
        submit(script);
        armPinTrigger(true);
    }
    return OSPRY_OK;
}

OSPRYResult SCMI2CDevice::queue(BusOperations steps) {
    if (steps.size() > most_steps - count_) return OSPRY_ERR_NO_SPACE;
    std::ranges::copy(steps, queued_.begin() + count_);
    count_ += steps.size();
    return OSPRY_OK;
}

OSPRYResult SCMI2CDevice::queueRegisterRead(std::uint32_t address, std::uint16_t length) {
    const BusOperation steps[] = {BusOperation::with_value(BusOperation::address_to_read, address),
                                  BusOperation::reading(length)};
    return queue(steps);
}

OSPRYResult SCMI2CDevice::queueWrite(std::uint32_t address, std::uint8_t value) {
    const BusOperation steps[] = {BusOperation::with_value(BusOperation::address_to_write, address),
                                  {value, 1, BusOperation::write, BusOperation::is_inline}};
    return queue(steps);
}

OSPRYResult SCMI2CDevice::runStepList(Buffer received) {
    return transfer(BusOperations(queued_.data(), std::exchange(count_, 0)), received);
}

void SCMI2CDevice::commitScript(SCMScript wanted) {
    // A copy, since results are unpacked by the steps while the next ones are being gathered.
    committed_ = queued_;
    wanted.steps = {committed_.data(), std::exchange(count_, 0)};
    controller_->setMode(records_[script], true, true);
    startScript(wanted);
}
