/*
 * Fetches the firmware's reports from lent memory. take() handles its messages while the host
 * polls: it lends the memory, confirms additions and counts answers. refresh() waits for that
 * count to change and then has read() parse the records into reports that own their data.
 */
#include "chip/host/korvo/io_reports.h"

#include "kernel/link/endpoint.h"

#include <cstdio>
#include <cstring>

namespace chip {

namespace {

// Types stand in the top two of the bits 52 to 55; both set, all four of them count.
constexpr std::uint64_t refresh_request = std::uint64_t{1} << 54;
constexpr unsigned type_shift = 52;
constexpr std::uint8_t refreshed = 4, added = 8, fresh_buffer = 12;

template <std::size_t size>
std::string text_of(const char (&text)[size]) {
    // A name may fill its array without a zero, so the search stops at the array's size.
    return {text, strnlen(text, size)};
}

/// Up to eight characters, the first in the top byte.
std::string unpack(std::uint64_t name) {
    std::string text;
    // Stops once only zeros are left: 0x4142000000000000 gives "AB", and 0 gives an empty string.
    for (; name != 0; name <<= 8)
        text += static_cast<char>(name >> 56);
    return text;
}

} // namespace

IoReports::IoReports(Coprocessor& coprocessor, KorvoHost& host)
    : coprocessor_(coprocessor), host_(host), buffer_(coprocessor) {
    host.handle(kor_endpoints::io_reporting, [this](std::uint64_t payload) { take(payload); });
}

void IoReports::take(std::uint64_t payload) {
    switch (payload >> type_shift & 0xf) {
    case refreshed:
        ++answers_;
        break;
    case added:
        // The same payload goes back as the confirmation.
        host_.post(kor_endpoints::io_reporting, payload);
        break;
    case fresh_buffer:
        break;
    default:
        place_ = {payload};
        // With an address the place is the firmware's own and is used as it is; without one it
        // asks for a buffer.
        if (place_.address() != 0) break;
        place_ = buffer_.lend(place_);
        host_.post(kor_endpoints::io_reporting, place_.value);
    }
}

std::vector<IoReport> IoReports::refresh() {
    // Counted before the request goes out, so an earlier answer can't pass for this one.
    const unsigned before = answers_;
    host_.post(kor_endpoints::io_reporting, refresh_request);
    if (!host_.wait([&] { return answers_ != before; })) return {};
    return read();
}

std::vector<IoReport> IoReports::read() const {
    std::span<const std::byte> rest = coprocessor_.memory(place_.address(), place_.size());
    // Takes a value whole or not at all, and says which.
    const auto take = [&rest](auto& value) {
        if (rest.size() < sizeof value) return false;
        std::memcpy(&value, rest.data(), sizeof value);
        rest = rest.subspan(sizeof value);
        return true;
    };
    std::vector<IoReport> reports;
    kor_io_reports head;
    if (!take(head) || head.magic != head.expected_magic) return reports;
    for (std::uint32_t left = head.records; left > 0; --left) {
        kor_io_record report;
        if (!take(report)) break;
        const std::size_t words = report.words_of(report.kind);
        // Dividing avoids an overflow that multiplying a large count could cause. With 3 words a
        // value has 24 bytes, so 100 bytes left allow 4. Without a known value size the next
        // record can't be found; the reports so far are kept.
        if (words == 0 || report.values > rest.size() / (words * 8)) break;
        reports.push_back({report.key, text_of(report.name), text_of(report.group), {}});
        for (std::uint32_t i = 0; i < report.values; ++i) {
            std::uint64_t value = 0, detail = 0, name = 0;
            take(value);
            // The order in memory is value, detail, name; two words are value and name. The check
            // above has made sure that they are there.
            if (words == 3) take(detail);
            if (words > 1) take(name);
            reports.back().values.push_back({unpack(name), value, detail});
        }
    }
    return reports;
}

void print_report(const IoReport& report) {
    std::printf("%s, %s:", report.group.c_str(), report.name.c_str());
    for (const IoReport::Value& value : report.values)
        if (value.value != 0 || report.values.size() == 1)
            std::printf(" %s%s%lu", value.name.c_str(), value.name.empty() ? "" : " ", value.value);
    std::printf("\n");
}

} // namespace chip
