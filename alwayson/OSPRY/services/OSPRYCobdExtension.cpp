#include "alwayson/OSPRY/services/OSPRYCobdExtension.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"

OSPRYCobdExtension::Entry* OSPRYCobdExtension::findEntry(std::uint8_t id, Kind kind,
                                                         std::uint32_t number) {
    const auto entry = std::ranges::find_if(table_, [=](const Entry& each) {
        if (each.kind == unused) return true;
        if (kind != bucket) return each.id == id && each.kind == kind;
        return each.id == id && each.value == number && each.kind >= bucket && each.kind != full;
    });
    return entry == table_.end() ? nullptr : &*entry;
}

bool OSPRYCobdExtension::note(std::uint8_t id, Kind kind, std::uint32_t number) {
    constexpr std::uint8_t mark = 0x4a;
    Entry* const entry = findEntry(id, kind, number);
    if (!entry) return false;
    if (entry->kind == unused) {
        *entry = {mark, kind, id, kind == flag ? 0 : number};
        ++count_;
    } else if (kind == value) {
        entry->value = number;
    } else if (kind == sum) {
        entry->value += number;
    } else if (kind == bucket) {
        ++entry->kind;
    }
    return true;
}

void OSPRYCobdExtension::flush(bool atOnce) {
    // Without an endpoint the entries wait.
    if (!enabled_ || !service->endpoint || (!atOnce && count_ < threshold)) return;
    std::size_t sent = 0;
    while (sent < count_) {
        OSPRYReportHeader headers[batch_size];
        OSPRYBytes pieces[2 * batch_size];
        const std::size_t size = std::min(batch_size, count_ - sent);
        for (std::size_t i = 0; i < size; ++i) {
            headers[i] =
                OSPRY_report_header_init(report_type, sizeof(Entry), ZephPacketKind::report,
                                         static_cast<std::uint16_t>(sent + i));
            pieces[2 * i] = OSPRY_bytes_of(headers[i]);
            pieces[2 * i + 1] = OSPRY_bytes_of(table_[sent + i]);
        }
        if (!service->endpoint->adapter.sendReport(service->record, 0, OSPRY_report::keep,
                                                   {pieces, 2 * size}))
            break; // a host that sleeps gets the rest with the next flush
        sent += size;
    }
    std::shift_left(table_.begin(), table_.begin() + count_, sent);
    count_ -= sent;
    std::fill_n(table_.begin() + count_, sent, Entry{});
}

OSPRYResult OSPRYCobdExtension::processCommand(std::uint32_t code, OSPRYRequest& request) {
    struct Action {
        std::uint32_t at_once, by_threshold; ///< its two commands
        Kind kind;
        std::uint32_t line; ///< logged when the table is full
    };
    constexpr Action actions[] = {{set_flag, 21, flag, 178},
                                  {set_value, 22, value, 203},
                                  {add_to_sum, gather_sum, sum, 229},
                                  {count_in_bucket, gather_bucket, bucket, 0}};
    constexpr std::uint32_t enable = 30;

    const kor_lock_guard guard(lock_);
    if (code == enable) enabled_ = true;
    if (code == enable || code == flush_all) {
        flush(true);
        return OSPRY_OK;
    }
    for (const Action& action : actions) {
        if (code != action.at_once && code != action.by_threshold) continue;
        if (!request.hasWord(action.kind == flag ? 0 : 1)) return OSPRY_ERR_BAD_ARGUMENT;
        if (!note(request.read<std::uint8_t>(), action.kind, request.word(1)) && action.line != 0)
            OSPRY_fail("osprycobdext", action.line, OSPRY_ERR_NO_SPACE);
        flush(code == action.at_once);
        return OSPRY_OK;
    }
    return OSPRY_ERR_UNSUPPORTED;
}
