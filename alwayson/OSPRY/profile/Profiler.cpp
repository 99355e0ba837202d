// The profilers, and the writers of records.

#include "alwayson/OSPRY/profile/Profiler.h"

#include "alwayson/OSPRY/profile/ProfileService.h"
#include "kernel/threads/scheduler.h"

using ProfileRecord = OSPRYProfileRecord;

namespace {

constinit std::uint32_t profile_sequence = 0;

void write_content(Profiler& profiler, ProfileRecord record, OSPRYBytes content) {
    OSPRY_iovec_copy(record.content, {&content, 1});
    profiler.service.enqueue(record);
}

void write_event(Profiler* profiler, std::uint32_t id, const std::uint32_t (&values)[6]) {
    OSPRY_profile_write6(profiler, id, OSPRY_profile_next_sequence(), OSPRY_profile_timestamp(),
                         values);
    OSPRY_profile_kick(profiler);
}

} // namespace

Profiler::Profiler(ProfileService& owner, std::uint32_t slot, std::span<std::uint32_t> masks)
    : service(owner), number(slot), masks_(masks) {
    init();
    service.profilers[number] = this;
}

OSPRYResult Profiler::configure(const OSPRYProfileConfig& config) {
    if (config.profiler != number) return OSPRY_fail("profile", 67, OSPRY_ERR_BAD_ARGUMENT);
    if (config.event_class >= masks_.size())
        return OSPRY_fail("profile", 68, OSPRY_ERR_BAD_ARGUMENT);
    if (config.operation > config.clear_all) return OSPRY_OK;

    std::uint32_t& mask = masks_[config.event_class];
    const std::uint32_t before = mask;
    if (config.operation == config.set_mask) mask = config.mask;
    if (const OSPRYResult error = apply(config)) {
        constexpr std::uint32_t lines[] = {79, 85, 92};
        mask = before;
        return OSPRY_fail("profile", lines[config.operation], error);
    }
    if (config.operation == config.clear_mask) mask = 0;
    if (config.operation == config.clear_all) init();
    return OSPRY_OK;
}

void Profiler::exportConfig(OSPRYRequest& request) const {
    for (std::uint32_t i = 0; i < masks_.size(); ++i)
        if (masks_[i] != 0)
            request.answer(
                OSPRYProfileConfig{.profiler = number, .event_class = i, .mask = masks_[i]});
}

OSPRYResult WakeProfiler::read(OSPRYRequest& request) {
    if (!request.hasWord(1)) return OSPRY_fail("OSPRY_wake_profile", 61, OSPRY_ERR_BAD_ARGUMENT);
    if (request.word(1) != 0) return OSPRY_ERR_BAD_ARGUMENT;
    return request.answerWords(
        {counters.data(), std::min(counters.size(), request.reply.size() / sizeof counters[0])});
}

// --- records ----------------------------------------------------------------------------------

std::uint32_t OSPRY_profile_next_sequence() {
    return __atomic_fetch_add(&profile_sequence, 1, __ATOMIC_RELAXED);
}

void OSPRY_profile_write(Profiler* profiler, std::uint32_t id, std::uint32_t sequence,
                         std::uint64_t time, std::span<const std::uint32_t> values) {
    if (!profiler) return;
    if (values.size() > 6) OSPRY_abort("profile", 202, values.size());
    write_content(*profiler, {id, sequence, time}, std::as_bytes(values));
}

void OSPRY_profile_write_data(Profiler* profiler, std::uint32_t id, std::uint32_t sequence,
                              std::uint64_t time, std::uint16_t tag, OSPRYBytes data) {
    if (!profiler) return;
    const auto total = static_cast<std::uint16_t>(std::min<std::size_t>(data.size(), UINT16_MAX));
    std::uint16_t offset = 0;
    do {
        ProfileRecord::Chunk chunk{tag, total, 0, offset, {}};
        const OSPRYBytes rest = data.subspan(offset, total - offset);
        chunk.length = static_cast<std::uint16_t>(OSPRY_iovec_copy(chunk.bytes, {&rest, 1}));
        write_content(*profiler, {id, sequence, time}, OSPRY_bytes_of(chunk));
        offset += chunk.length;
    } while (offset < total);
}

void OSPRY_profile_kick(Profiler* profiler) {
    if (profiler) profiler->service.kick();
}

// --- events -----------------------------------------------------------------------------------

void OSPRY_profile_trace(std::uint32_t level, std::uint32_t event, std::uint64_t time,
                         std::span<const std::uint32_t> values) {
    Profiler* const profiler = OSPRY_profile_get(zeph::profile::motion);
    const std::uint32_t event_class = event & 0xff, bit = event >> 8 & 0xff;
    if (level != OSPRY_level::debug || !profiler || !profiler->isEnabled(event_class, bit % 32))
        return;
    OSPRY_profile_write(
        profiler, ProfileRecord::make_id(profiler->number, event_class, bit, ProfileRecord::values),
        OSPRY_profile_next_sequence(), time != 0 ? time : OSPRY_profile_timestamp(), values);
    OSPRY_profile_kick(profiler);
}

void OSPRY_profile_event(Profiler* profiler, std::uint32_t eventClass, std::uint32_t bit,
                         std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d,
                         std::uint32_t e) {
    if (!profiler || !profiler->isEnabled(eventClass, bit)) return;
    write_event(
        profiler,
        ProfileRecord::make_id(zeph::profile::serial, eventClass, bit, ProfileRecord::values),
        {a, bit, b, c, d, e});
}

void OSPRY_profile_event_data(Profiler* profiler, std::uint32_t eventClass, std::uint32_t bit,
                              std::uint16_t tag, OSPRYBytes data) {
    if (!profiler || !profiler->isEnabled(eventClass, bit)) return;
    OSPRY_profile_write_data(
        profiler,
        ProfileRecord::make_id(zeph::profile::serial, eventClass, bit, ProfileRecord::data),
        OSPRY_profile_next_sequence(), OSPRY_profile_timestamp(), tag, data);
    OSPRY_profile_kick(profiler);
}

void OSPRY_profile_audio_event(Profiler* profiler, std::uint32_t a, std::uint32_t b,
                               std::uint32_t c, std::uint32_t d, std::uint32_t e) {
    constexpr std::uint32_t event_class = 5;
    if (!profiler || !profiler->isEnabled(event_class, 0)) return;
    const auto thread =
        static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(_kor_scheduler.current));
    write_event(profiler,
                ProfileRecord::make_id(zeph::profile::audio, event_class, 0, ProfileRecord::values),
                {a, thread, b, c, d, e});
}

void OSPRY_profile_wake(std::uint32_t index, std::uint64_t value) {
    auto* const profiler = static_cast<WakeProfiler*>(OSPRY_profile_get(zeph::profile::wakes));
    if (!profiler) return;
    if (profiler->isEnabled(0, profiler->counts_bit) && index < profiler->counters.size())
        __atomic_add_fetch(&profiler->counters[index], 1, __ATOMIC_RELAXED);
    if (!profiler->isEnabled(0, profiler->records_bit)) return;
    const std::uint32_t id =
        ProfileRecord::make_id(profiler->number, 0, profiler->records_bit, ProfileRecord::wake);
    write_content(*profiler, {id, OSPRY_profile_next_sequence(), OSPRY_profile_timestamp()},
                  OSPRY_bytes_of(ProfileRecord::Wake{index, value}));
}
