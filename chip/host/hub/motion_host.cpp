/*
 * Sends commands to the hub's motion services and sorts what they report. take() puts attitudes,
 * orientations and gestures into their lists, and tells the payloads of "vqa" apart by the kind at
 * their start. Log blocks and batch chunks are parts of longer series: take_block() and
 * take_chunk() join them in log_words_ and packet_, and after the last part decode_log() and
 * decode_batch() turn them into lines and samples. A missing part costs the words or bytes
 * gathered so far.
 */
#include "chip/host/hub/motion_host.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <utility>

namespace chip::hub {

// --- batches ----------------------------------------------------------------------------------

namespace {

// Reads fields of bits from a packet. Bits are taken from the top of each byte downwards, but the
// first one taken is the lowest of the value: from a byte 0xB0, take(4) sees 1, 0, 1, 1 and gives
// 13, which take_signed(4) turns into -3.
class BatchBits {
  public:
    explicit BatchBits(std::span<const std::uint8_t> bytes) : bytes_(bytes) {}

    // Fewer than eight bits left are taken as the filling of the last byte, not as another sample.
    bool is_at_end() const { return place_ + 8 > 8 * bytes_.size(); }
    /// Zeros after the end.
    std::uint64_t take(unsigned count) {
        std::uint64_t value = 0;
        for (unsigned i = 0; i < count; ++i, ++place_)
            if (place_ / 8 < bytes_.size())
                value |= static_cast<std::uint64_t>(bytes_[place_ / 8] >> (7 - place_ % 8) & 1)
                         << i;
        return value;
    }
    std::int64_t take_signed(unsigned count) {
        // Moves the field's top bit up to bit 63 and shifts back arithmetically, which extends the
        // sign. The count has to be from 1 to 64.
        return static_cast<std::int64_t>(take(count) << (64 - count)) >> (64 - count);
    }

  private:
    std::span<const std::uint8_t> bytes_;
    std::size_t place_ = 0;
};

} // namespace

std::vector<BatchedSample> decode_batch(const motion::BatchFormat& format,
                                        std::span<const std::uint8_t> packet) {
    std::vector<BatchedSample> samples;
    // Kept across the loop, since the packet holds differences: each sample builds on the time and
    // values of the one before, and the first on zeros.
    BatchedSample sample{};
    std::uint64_t interval = 0;
    for (BatchBits bits(packet); !bits.is_at_end(); samples.push_back(sample)) {
        // The four bits change the interval, not the time. After time 1000 and interval 100, a
        // change of -2 gives interval 98 and time 1098. The escape value is followed by the full
        // time in 64 bits, and the interval is set so that the addition below arrives at it.
        const std::int64_t change = bits.take_signed(4);
        interval = change == motion::batch_time_escape
                       ? bits.take(64) - sample.time
                       : interval + static_cast<std::uint64_t>(change);
        sample.time += interval;
        // Three bits choose one width for all values of this sample.
        const unsigned width = format.widths[bits.take(3)];
        // Values beyond format.values stay zero.
        for (double& value : std::span(sample.values).first(format.values))
            value += static_cast<double>(bits.take_signed(width)) / format.scale;
    }
    return samples;
}

void MotionHost::take_chunk(const motion::BatchChunk& chunk) {
    if (chunk.index == 0) packet_.clear();
    // Every chunk but the last has to be full, so chunk 2 follows only when exactly two chunks'
    // bytes have been kept. After a gap the later chunks don't match, until index 0 starts a new
    // packet.
    const bool follows = packet_.size() == chunk.index * sizeof chunk.bytes;
    if (!follows || chunk.length > sizeof chunk.bytes) return; // the packet is lost
    packet_.insert(packet_.end(), chunk.bytes, chunk.bytes + chunk.length);
    if (!chunk.isLast) return;
    for (const auto& format :
         {motion::accel_batches, motion::gyro_batches, motion::pressure_batches})
        if (format.sensor == chunk.sensor)
            std::ranges::copy(decode_batch(format, packet_),
                              std::back_inserter(batches[chunk.sensor]));
}

// --- the log ----------------------------------------------------------------------------------

namespace {

std::string format_record(std::string_view format, std::span<const std::uint32_t> words) {
    // More words than percent signs means that some argument takes two. If the first conversion is
    // a plain %x, it is taken to be that one: "%x: %d" with three words reads two for the handle
    // and one for the number.
    const auto conversions = static_cast<std::size_t>(std::ranges::count(format, '%'));
    // A service's handle is the one argument of two words that its conversion doesn't announce.
    bool has_handle = words.size() > conversions && format.find("%x") == format.find('%');
    const auto next = [&words]() -> unsigned long long {
        if (words.empty()) return 0;
        const std::uint32_t word = words.front();
        words = words.subspan(1);
        return word;
    };
    std::string line;
    while (true) {
        // Without a further conversion, `end` is npos: the text before a percent sign, or all that
        // remains, is added and the loop ends.
        const std::size_t start = format.find('%'), end = format.find_first_of("duxfe", start);
        line += format.substr(0, start);
        if (end == format.npos) break;
        const std::string_view sized = format.substr(start, end - start);
        // Only the percent sign, digits and dot are kept. The length letters are replaced by "ll"
        // to suit the 64-bit value, so "%08lx" becomes "%08llx".
        const std::string flags(sized.substr(0, sized.find_first_not_of("%0123456789.")));
        const char type = format[end];
        unsigned long long value = next();
        char text[96];
        if (type == 'f' || type == 'e') {
            // A floating-point argument is the bits of a float in a single word.
            std::snprintf(text, sizeof text, (flags + type).c_str(),
                          std::bit_cast<float>(static_cast<std::uint32_t>(value)));
        } else {
            // Arguments of two words have the low one first. The exchange lets the handle apply to
            // the first conversion only. A %d of one word has its sign extended, so 0xffffffff
            // prints as -1 and not as 4294967295.
            if (std::exchange(has_handle, false) || sized.find_first_of("lz") != sized.npos)
                value |= next() << 32;
            else if (type == 'd')
                value = static_cast<unsigned long long>(static_cast<std::int32_t>(value));
            std::snprintf(text, sizeof text, (flags + "ll" + type).c_str(), value);
        }
        line += text;
        format.remove_prefix(end + 1);
    }
    if (line.ends_with('\n')) line.pop_back();
    return line;
}

} // namespace

std::vector<std::string> decode_log(std::span<const std::uint32_t> words,
                                    const ImageStrings& strings) {
    std::vector<std::string> lines;
    // Records are read from the back, because the last word of each tells its length: the top 8
    // bits count the argument words before it, and the low 24 are the address of its format.
    // 0x02001234 closes a record of three words with its format at 0x1234. The loop ends at a
    // record that claims more words than are left.
    while (!words.empty() && words.back() >> 24 < words.size()) {
        const auto record = words.last((words.back() >> 24) + 1);
        // A record without a format gives no line, but its length is known, so the older ones can
        // still be read.
        if (const std::string_view format = strings(record.back() & 0xffffff); !format.empty())
            lines.push_back(format_record(format, record.first(record.size() - 1)));
        words = words.first(words.size() - record.size());
    }
    std::ranges::reverse(lines);
    return lines;
}

void MotionHost::take_block(const motion::LogBlock& block) {
    // Blocks are dropped when the host's ring is full. Words without their series' end can't be
    // read.
    const bool follows = std::exchange(next_block_, block.sequence + 1) == block.sequence;
    // Only the older words are dropped. Those of this block are kept, and decode_log() leaves out
    // a record whose start is missing. The expected number has already moved on, so one gap is
    // noted once.
    if (!follows) log_words_.clear();
    if (!follows || (block.flags & block.overran)) log.emplace_back("(records have been lost)");
    // The count is capped at the size of the block's array.
    log_words_.insert(log_words_.end(), block.words,
                      block.words + std::min<std::size_t>(block.count, std::size(block.words)));
    if (!(block.flags & block.last)) return;
    std::ranges::move(decode_log(log_words_, strings_), std::back_inserter(log));
    log_words_.clear();
}

std::size_t MotionHost::logged(std::string_view text) const {
    return static_cast<std::size_t>(std::ranges::count_if(
        log, [text](const std::string& line) { return line.find(text) != line.npos; }));
}

// --- commands and reports ---------------------------------------------------------------------

bool MotionHost::introduce(const motion::BiasFit& fit, const motion::UserProfile& profile) {
    // The profile is sent only if the hub has accepted the fit.
    return send(fit) && send(profile);
}

Response MotionHost::send_bytes(const Bytes& command) {
    // The longest commands don't fit into a packet.
    const auto attempt = [&] {
        // The shared command has no room for a reply, so only its status comes back.
        return command.size() > zeph::reply_capacity
                   ? hub_.shared_command("vqa", motion::service_command, command, 0)
                   : hub_.command("vqa", motion::service_command, command);
    };
    Response response = attempt();
    // Tries again up to 100 times, letting 1000 microseconds pass before each, a tenth of a second
    // in all. If the firmware stops or the tries run out, the caller gets OSPRY_ERR_BUSY.
    for (int tries = 0; response.status == OSPRY_ERR_BUSY && tries < 100 && hub_.pass(1000);
         ++tries)
        response = attempt();
    return response;
}

void MotionHost::take(const Report& report) {
    if (report.header.type != zeph::report::event) return;
    const std::string& service = report.service.name;
    const Bytes& payload = report.payload;
    const std::uint64_t time = report.header.timestamp;
    // Has to come before the test for the prefix, which this name would also match, though its
    // payload is of another type.
    if (service == "devmotion6")
        attitudes.push_back({unpack<motion::AttitudeSample>(payload), time});
    else if (service.starts_with("devmotion"))
        device_motions[service].push_back({unpack<motion::DeviceMotionSample>(payload), time});
    else if (service == "orientation")
        orientations.push_back(unpack<motion::OrientationReport>(payload));
    else if (service == "gesture")
        gestures.push_back(unpack<motion::GestureReport>(payload));
    if (service != "vqa") return;

    // Kinds other than log and batch are kept as raw bytes, which reports() unpacks when asked.
    const auto kind = unpack<motion::Kind>(payload);
    if (kind == motion::Kind::log)
        take_block(unpack<motion::LogBlock>(payload));
    else if (kind == motion::Kind::batch)
        take_chunk(unpack<motion::BatchChunk>(payload));
    else
        events.push_back(payload);
}

} // namespace chip::hub
