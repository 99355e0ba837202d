/*
 * Sets up a trace ring in lent memory and turns its records into text. The constructor fills in
 * the header, attach() then gives the hub the address, and drain() copies out what lies between
 * the header's two offsets. Nothing here moves `write`; drain() moves only `read`. describe()
 * works on such a copy, so it doesn't touch the ring.
 */
#include "chip/host/hub/profile_ring.h"

#include <cstdio>

namespace chip::hub {

using zeph::profile::RingHeader;

ProfileRing::ProfileRing(Coprocessor& coprocessor, HubHost& hub, std::uint32_t slots)
    : hub_(hub),
      size_(static_cast<std::uint32_t>(sizeof(RingHeader) + slots * sizeof(OSPRYProfileRecord))),
      memory_(coprocessor.lend(size_)) {
    header() = {};
    // Offsets count from behind the header, so the header stays out of the modulus: with two slots
    // of R bytes, `read` goes 0, R, 0.
    header().size = size_ - sizeof(RingHeader);
}

Response ProfileRing::attach() {
    return hub_.set("profile", zeph::profile::ring,
                    zeph::profile::RingRequest{1, size_, memory_.address});
}

std::vector<OSPRYProfileRecord> ProfileRing::drain() {
    std::vector<OSPRYProfileRecord> records;
    // Equal offsets mean an empty ring. `read` moves on only after its record is copied, so the
    // slot isn't given back early.
    for (RingHeader& ring = header(); ring.read != ring.write;
         ring.read = (ring.read + sizeof records[0]) % ring.size)
        records.push_back(
            unpack<OSPRYProfileRecord>({memory_.data, size_}, sizeof ring + ring.read));
    return records;
}

std::string describe(const OSPRYProfileRecord& record) {
    if (record.id == 0) return "sync";
    std::string line;
    const auto add = [&line](const char* format, auto... values) {
        char text[80];
        std::snprintf(text, sizeof text, format, values...);
        line += text;
    };
    // An id of 0x02010305 prints as 2:1:3; its low byte, 5, selects the layout of the content.
    add("%6u %10llu us  %x:%x:%-2u", record.sequence,
        static_cast<unsigned long long>(record.timestamp), record.id >> 24, record.id >> 16 & 0xff,
        record.id >> 8 & 0xff);
    if ((record.id & 0xff) == record.data) {
        const auto chunk = unpack<OSPRYProfileRecord::Chunk>(record.content);
        add(" tag %u, from %u of %u:", chunk.tag, chunk.offset, chunk.total);
        // The length comes from the record, so it is capped at what a chunk can hold.
        for (std::size_t i = 0; i < std::min<std::size_t>(chunk.length, sizeof chunk.bytes); ++i)
            add(" %02x", static_cast<unsigned>(chunk.bytes[i]));
    } else if ((record.id & 0xff) == record.wake) {
        const auto wake = unpack<OSPRYProfileRecord::Wake>(record.content);
        add(" wake, reason %u, value %#llx", wake.index,
            static_cast<unsigned long long>(wake.value));
    } else {
        for (const std::uint32_t value : unpack<std::array<std::uint32_t, 6>>(record.content))
            add(" %x", value);
    }
    return line;
}

} // namespace chip::hub
