// Scripts on I2C: a result word for each byte that is read.

#include "alwayson/OSPRY/bus/SCMController.h"
#include "alwayson/kernel/log.h"

namespace {

std::size_t bytes_read_by(const BusOperation& step) {
    if (step.type > BusOperation::i2c_word) OSPRY_abort("I2CSCMController", 264, step.type);
    if (step.type == BusOperation::i2c_word)
        return step.value() & i2c_word::read ? step.value() & i2c_word::byte : 0;
    return step.type == BusOperation::read ? step.length : 0;
}

} // namespace

void I2CSCMController::configureChannel(SCMChannel& channel, const kor_spi_configuration*) {
    channel.wordWidth = channel.owner ? channel.owner->dataWidth : 1;
    OSPRY_require("I2CSCMController", 46, configureBlock(channel, nullptr));
}

void I2CSCMController::buildCommands(const SCMChannel& channel, BusOperations steps,
                                     CommandWriter& out) const {
    channel.owner->buildCommands(steps, out);
}

std::size_t I2CSCMController::resultWordCount(const SCMChannel&, BusOperations steps) const {
    std::size_t words = 0;
    for (const BusOperation& step : steps)
        words += bytes_read_by(step);
    return words;
}

void I2CSCMController::unpackResult(const SCMChannel& channel, BusOperations steps,
                                    const std::uint32_t* words, BusDevice::Buffer received) const {
    const bool swaps = channel.owner->bigEndian;
    for (const BusOperation& step : steps) {
        const std::size_t length = bytes_read_by(step), taken = std::min(length, received.size());
        const std::size_t width = swaps && step.type == BusOperation::read ? channel.wordWidth : 1;
        // Bytes behind the last whole value stay as they came.
        const std::size_t whole = length - length % width;
        for (std::size_t i = 0; i < taken; ++i)
            received[i] = static_cast<std::byte>(words[i < whole ? i ^ (width - 1) : i]);
        words += length;
        received = received.subspan(taken);
    }
}
