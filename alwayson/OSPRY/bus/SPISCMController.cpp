// Scripts on SPI: a word comes in for each that goes out.

#include "alwayson/OSPRY/bus/SCMController.h"
#include "alwayson/kernel/log.h"

namespace {

/// A last word that is only partly filled counts whole.
std::size_t spi_words_of(const BusOperation& step, std::size_t width) {
    // Rounds up: 5 bytes in words of 2 make 3. An address takes one word whatever its length says,
    // and the remaining valid types take none, so the loops over words skip them.
    switch (step.type) {
    case BusOperation::read:
    case BusOperation::write:
        return (step.length + width - 1) / width;
    case BusOperation::address_to_read:
    case BusOperation::address_to_write:
        return 1;
    default:
        if (step.type > BusOperation::i2c_word) OSPRY_abort("SPISCMController", 89, step.type);
        return 0;
    }
}

void take_low_bytes(const std::uint32_t* words, std::byte* out, std::size_t count) {
    // Works on 16 words at a time and leaves the rest to the transform: 35 words are two runs and
    // 3 single ones. memcpy loads and stores because neither pointer need be aligned for a vector.
    constexpr std::size_t run = 16;
    using Words = std::uint32_t __attribute__((vector_size(4 * run)));
    using Bytes = std::uint8_t __attribute__((vector_size(run)));
    using Halves = std::uint16_t __attribute__((vector_size(2 * run)));
    for (; count >= run; count -= run, words += run, out += run) {
        Words wide;
        std::memcpy(&wide, words, sizeof wide);
        // In two steps, for each of which there is an instruction.
        const auto narrow = __builtin_convertvector(__builtin_convertvector(wide, Halves), Bytes);
        std::memcpy(out, &narrow, sizeof narrow);
    }
    std::transform(words, words + count, out, [](auto word) { return std::byte(word); });
}

} // namespace

void SPISCMController::configureChannel(SCMChannel& channel, const kor_spi_configuration* spi) {
    OSPRY_require("SPISCMController", 38, configureBlock(channel, spi));
    // 16 bits give a width of 2. Later methods divide by it, so word_bits has to be at least 8,
    // and spi can't be null here.
    channel.wordWidth = static_cast<std::uint8_t>(spi->word_bits / 8);
}

void SPISCMController::buildCommands(const SCMChannel& channel, BusOperations steps,
                                     CommandWriter& out) const {
    const IOSMBDevice& device = *channel.owner;
    const std::size_t width = channel.wordWidth;
    // The loop is sized by spi_words_of, as in resultWordCount, so commands and results match word
    // for word. A write reads four bytes at each offset and masks off those beyond the word: a
    // width of 2 leaves 0xffff.
    for (const BusOperation& step : steps)
        for (std::size_t i = 0, words = spi_words_of(step, width); i < words; ++i) {
            if (step.type == BusOperation::read)
                out.put(device.readsWithZeros ? 0 : ~0u);
            else if (step.type == BusOperation::write)
                out.put(OSPRYRequest{step.bytes()}.read<std::uint32_t>(i * width) &
                        ~0u >> (32 - 8 * width));
            else
                out.put(device.registerOf(step));
        }
}

std::size_t SPISCMController::resultWordCount(const SCMChannel& channel,
                                              BusOperations steps) const {
    std::size_t words = 0;
    for (const BusOperation& step : steps)
        words += spi_words_of(step, channel.wordWidth);
    return words;
}

void SPISCMController::unpackResult(const SCMChannel& channel, BusOperations steps,
                                    const std::uint32_t* words, BusDevice::Buffer received) const {
    const std::size_t width = channel.wordWidth;
    // words moves on over all steps, received just over reads. With a width of 1, an address and a
    // read of 6 bytes skip word 0 and store words 1 to 6. With a width of 2, byte 3 is the upper
    // one of word 1. Once the buffer is full, taken is 0 and the words are still passed over.
    for (const BusOperation& step : steps) {
        const std::size_t taken = step.type == BusOperation::read
                                      ? std::min<std::size_t>(step.length, received.size())
                                      : 0;
        std::byte* const out = received.data();
        if (width == 1) // the sensors' FIFOs
            take_low_bytes(words, out, taken);
        else
            for (std::size_t i = 0; i < taken; ++i)
                out[i] = static_cast<std::byte>(words[i / width] >> 8 * (i % width));
        words += spi_words_of(step, width);
        received = received.subspan(taken);
    }
}
