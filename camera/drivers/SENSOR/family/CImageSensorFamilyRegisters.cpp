// The ways to a sensor's registers, and through them to the link's receiver.

#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"

#include <algorithm>

namespace {

// From the base of an auxiliary window.
constexpr unsigned aux_command = 3, aux_status = 4, aux_ready = 8, aux_data = 0x10;
// Reading 16 bytes is 0x80 | 15 = 0x8F. The length less one shares the byte with these bits and
// must stay below them.
constexpr unsigned aux_start = 0x80, aux_write = 0x40; // beside the length less one

// AuxStart looks at this flag once before a transfer, and AuxFinish polls it for the end of one.
imx::Field aux_ready_flag(const imx::AuxWindow& window) {
    return {static_cast<std::uint16_t>(window.base + aux_ready)};
}

} // namespace

void CImageSensorFamily::Note(const imx::Write& write) {
    EventLog(EVT_REGISTER_WRITE, write.address, write.value);
}

// The log is written before the bus is used, so it also holds writes that then fail. Entries of
// size 0 write no register and are left out of it, but still go to run_script in their place.
int CImageSensorFamily::Send(imx::Script script) {
    for (const imx::Write& write : script)
        if (write.size != 0) Note(write);
    return imx::run_script(Bus(), i2cAddress_, script);
}

// Nothing is sent here: the writes wait on the bus controller until a trigger, so every caller has
// to end with Burst or Trigger. The log shows them at the time of queueing.
void CImageSensorFamily::Queue(imx::Script script) {
    for (const imx::Write& write : script) {
        Bus()->EnqueueQuickWrite(i2cAddress_, write.address, sizeof(write.address), write.value,
                                 write.size, CIOController::defaultTimeout);
        Note(write);
    }
}

// Sends whatever was queued before along with the script. An empty script therefore just flushes
// the queue.
int CImageSensorFamily::Burst(imx::Script script) {
    Queue(script);
    return Bus()->Trigger(false, I2C_UPDATE_UNTIMED, 0);
}

// An empty result tells a failed read from a register that holds 0; ModeReadBack depends on that.
std::optional<std::uint32_t> CImageSensorFamily::TryRead(imx::Field field) {
    return imx::read_field(Bus(), i2cAddress_, field);
}

// The zeros let callers go on without looking at the result: ReadLevels then reports levels of 0,
// and AuxFinish finds a status that is not 1.
bool CImageSensorFamily::Read(unsigned address, std::span<std::uint8_t> bytes) {
    const bool read = imx::read_bytes(Bus(), i2cAddress_, address, bytes);
    if (!read) std::ranges::fill(bytes, 0);
    return read;
}

// The number of bytes must be a multiple of 8, as each round takes a full row. The count of lines
// is passed in and returned, so that a dump made of several calls keeps its pause after every
// fourth line.
unsigned CImageSensorFamily::RegistersPrint(unsigned from, std::span<const std::uint8_t> bytes,
                                            unsigned lines) {
    constexpr std::size_t length = 8;
    for (; !bytes.empty(); bytes = bytes.subspan(length), from += length) {
        CLogger::Print("%04x : %02x %02x %02x %02x %02x %02x %02x %02x\n", from, bytes[0], bytes[1],
                       bytes[2], bytes[3], bytes[4], bytes[5], bytes[6], bytes[7]);
        if (++lines % 4 == 0) Send({imx::pause(5)});
    }
    return lines;
}

// --- the auxiliary channel -----------------------------------------------------------------------

imx::AuxResult CImageSensorFamily::AuxStart(const imx::AuxWindow& window, unsigned dpcd,
                                            std::size_t length, unsigned command) {
    // This test must come first, because length - 1 would wrap round for 0.
    if (length == 0 || length > window.longest) return {imx::AuxResult::refused};
    if (Read(aux_ready_flag(window)) == 0) return {imx::AuxResult::not_ready};
    const unsigned base = window.base;
    // The 20 address bits are spread over three registers, highest first: 0x12345 becomes 0x1,
    // 0x23, 0x45. The command goes last, since with aux_start in it the transfer begins at once.
    // "Done" means here only that the registers were written.
    const int result = Send({{base, dpcd >> 16 & 0x0F},
                             {base + 1, dpcd >> 8 & 0xFF},
                             {base + 2, dpcd & 0xFF},
                             {base + aux_command, command | (length - 1)}});
    return {result == SMB_OK ? imx::AuxResult::done : imx::AuxResult::refused};
}

// The status is returned with a refusal too, so the caller can see what the other side answered.
// If the status itself cannot be read it is all zeros, which counts as refused.
imx::AuxResult CImageSensorFamily::AuxFinish(const imx::AuxWindow& window) {
    if (!Poll(aux_ready_flag(window))) return {imx::AuxResult::stuck};
    imx::AuxResult result = {imx::AuxResult::refused};
    Read(window.base + aux_status, result.status);
    if (result.status[0] == 1) result.outcome = imx::AuxResult::done;
    return result;
}

imx::AuxResult CImageSensorFamily::AuxRead(const imx::AuxWindow& window, unsigned dpcd,
                                           std::span<std::uint8_t> to) {
    imx::AuxResult result = AuxStart(window, dpcd, to.size(), aux_start);
    if (result.outcome == imx::AuxResult::done) result = AuxFinish(window);
    // The data window is read only after the transfer has ended well. A failure on the bus at this
    // point turns the outcome into a refusal but keeps the status.
    if (result.outcome == imx::AuxResult::done && !Read(window.base + aux_data, to))
        result.outcome = imx::AuxResult::refused;
    return result;
}

imx::AuxResult CImageSensorFamily::AuxWrite(const imx::AuxWindow& window, unsigned dpcd,
                                            std::span<const std::uint8_t> from) {
    // Without aux_start this only loads the address and length. The bytes are put into the window
    // next, and the command is then written again with the start bit: for 4 bytes first 0x43, then
    // 0xC3.
    const imx::AuxResult started = AuxStart(window, dpcd, from.size(), aux_write);
    if (started.outcome != imx::AuxResult::done) return started;
    for (std::size_t i = 0; i < from.size(); ++i)
        Send({{window.base + aux_data + i, from[i]}});
    Send({{window.base + aux_command, aux_start | aux_write | (from.size() - 1)}});
    return AuxFinish(window);
}

// --- test patterns and black level ---------------------------------------------------------------

int CImageSensorFamily::SolidPatternSet(unsigned int index) {
    // Red, the green beside it, blue, the green beside that.
    static constexpr std::uint16_t colors[][4] = {
        {512, 512, 512, 512}, {1023, 0, 0, 0}, {0, 1023, 0, 1023}, {0, 0, 1023, 0}};
    // The index must be 1 to 4, for grey, red, green and blue; TestPatternSet handles 0 and 5 to 8
    // itself. The four levels go to 0x0602, 0x0604, 0x0606 and 0x0608.
    for (unsigned address = 0x0602; const std::uint16_t level : colors[index - 1])
        Send({imx::word(std::exchange(address, address + 2), level)});
    // Comes last, so that the colours are set before the pattern is switched on.
    return Send({imx::test_pattern(1)});
}

// Levels must have room for five values: the four colours, then the total. What is not asked for,
// or cannot be read, is 0.
void CImageSensorFamily::ReadLevels(const imx::BlackLevelRegisters& where, int* levels, bool total,
                                    bool colors) {
    constexpr unsigned color_count = 4;
    std::uint8_t buffer[16];
    const imx::Nvm bytes(buffer);
    // One read covers all values, spaced by the stride. Where a sign byte leads, 01 FF F0 is
    // 0xFFF0 - 0x10000 = -16; elsewhere the two bytes are a signed number themselves. Four values
    // of three bytes at stride 4 take 3 * 4 + 3 = 15 of the buffer's 16 bytes, so a wider stride
    // does not fit.
    const auto read = [&](imx::BlackLevelRegisters::Place place, unsigned count, auto store) {
        const bool has_sign = place.signLeads;
        Read(place.address, std::span(buffer, (count - 1) * place.stride + (has_sign ? 3 : 2)));
        for (unsigned i = 0, at = 0; i < count; ++i, at += place.stride)
            store(i,
                  has_sign ? bytes.be16(at + 1) - (bytes[at] != 0 ? 0x10000 : 0) : bytes.s16(at));
    };
    std::fill_n(levels, color_count + 1, 0);
    if (total) read(where.total, 1, [&](unsigned, int level) { levels[color_count] = level; });
    // The chip has the two colours of each row the other way round.
    if (colors)
        read(where.colors, color_count, [&](unsigned i, int level) { levels[i ^ 1] = level; });
}
