#include "alwayson/OSPRY/profile/ProfileService.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "kernel/interrupts/masking.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/power/power.h"

using zeph::profile::RingHeader;

namespace {

constexpr char profile_module[] = "ProfileService";
constexpr char default_configuration[] = "7:0:9,7:3:1,7:4:1,7:5:1,7:6:1,6:0:1ff,6:1:1ff,6:2:1ff,"
                                         "0:5:1,c:0:ff,c:1:ff,c:2:ff,c:3:ff";
constexpr std::size_t profile_heap_size = 0x10000, record_size = sizeof(OSPRYProfileRecord);

constinit ProfileService* running_profile_service = nullptr;

std::uint64_t fast_clock() { return OSPRY_ticks_to_us(arch::counter()); }

OSPRYResult refuse_profile_request(std::uint32_t line) {
    return OSPRY_fail(profile_module, line, OSPRY_ERR_BAD_ARGUMENT);
}

OSPRYResult answer_profile_word(OSPRYRequest& request, std::uint32_t value, std::uint32_t line) {
    return request.reply.size() < 4 ? refuse_profile_request(line) : request.answerWord(value);
}

/// Takes the lower-case hexadecimal digits off the front.
std::uint32_t take_hexadecimal(std::string_view& text) {
    constexpr std::string_view digits = "0123456789abcdef";
    std::uint32_t value = 0;
    for (; !text.empty() && digits.find(text[0]) != digits.npos; text.remove_prefix(1))
        value = value << 4 | static_cast<std::uint32_t>(digits.find(text[0]));
    return value;
}

bool take_character(std::string_view& text, char wanted) {
    if (!text.starts_with(wanted)) return false;
    text.remove_prefix(1);
    return true;
}

} // namespace

Profiler* OSPRY_profile_get(std::uint32_t number) {
    return running_profile_service && number < zeph::profile::slots
               ? running_profile_service->profilers[number]
               : nullptr;
}

std::uint64_t OSPRY_profile_timestamp() {
    return running_profile_service ? running_profile_service->timestamp()
                                   : OSPRY_get_current_timestamp();
}

// --- the start --------------------------------------------------------------------------------

OSPRYResult ProfileService::init(RunLoop* loop) {
    writer_.init([](void* self) { return static_cast<ProfileService*>(self)->writeToHost(), 0u; },
                 this);
    writer_.autoRelease = true;
    loop->addEventSource(&writer_);
    kicked_.init<&ProfileService::flush>(this);
    loop->addEventSource(&kicked_);
    panic_.init([](void*) -> std::uint32_t { KOR_abort("profiler panic"); }, nullptr);
    loop->addEventSource(&panic_);

    const auto follow_power = [](void* self, std::uint32_t, std::uint32_t state) {
        auto& offset = static_cast<ProfileService*>(self)->clock_offset_;
        const arch::IrqMask masked;
        if (state == KOR_POWER_ON) offset = OSPRY_get_current_timestamp() - fast_clock();
        if (state == KOR_POWER_IDLE) offset.reset();
    };
    if (KOR_power_register_callback(follow_power, this) != KOR_ST_OK) return OSPRY_ERR_GENERAL;

    constexpr std::size_t slots = profile_heap_size / record_size;
    auto* const memory = static_cast<OSPRYProfileRecord*>(_kor_calloc(slots, record_size));
    if (!memory) OSPRY_abort("profile_heap", 24);
    tellProfilers(&Profiler::attach, loop);
    queue_ = ProfileQueue({memory, slots});
    threshold_ = slots / 2;
    running_profile_service = this;
    applyConfigString(default_configuration, Phase::early);
    return OSPRYService::init(loop);
}

void ProfileService::start(RunLoop* loop) {
    if (endpoint) OSPRY_service_unregister_endpoint_callback(record, endpoint, endpoint);
    tellProfilers(&Profiler::start);
    OSPRY_log(OSPRY_level::information, profile_module, 128,
              "ProfileService ready; num-profilers=%d [thr=%d, size=%d, cfg=%s]",
              static_cast<int>(profilers.size() - std::ranges::count(profilers, nullptr)),
              static_cast<int>(threshold_), static_cast<int>(queue_.slots() * record_size),
              default_configuration);
    applyConfigString(default_configuration, Phase::usual);
    flush_timer_.init<&ProfileService::timerFired>(this);
    loop->addEventSource(&flush_timer_);
}

// --- the queue --------------------------------------------------------------------------------

std::uint64_t ProfileService::timestamp() const {
    return clock_offset_ ? fast_clock() + *clock_offset_ : OSPRY_get_current_timestamp();
}

void ProfileService::enqueue(const OSPRYProfileRecord& entry) {
    const arch::IrqMask masked;
    queue_.push(entry);
}

void ProfileService::kick() {
    if (KOR_arch_in_thread_context() && !KOR_are_interrupts_enabled()) return;
    if (host_slots_ != 0 && queue_.count() > threshold_) kicked_.signal();
}

OSPRYResult ProfileService::readRecords(OSPRYRequest& request) {
    if (request.reply.empty()) return refuse_profile_request(444);
    if (queue_.count() < request.reply.size() / record_size) tellProfilers(&Profiler::flush);
    const arch::IrqMask masked;
    while (queue_.count() != 0 && request.answer(queue_.front()[0]) == OSPRY_OK)
        queue_.drop(1);
    return OSPRY_OK;
}

OSPRYResult ProfileService::keepNewest(OSPRYRequest& request) {
    if (request.data.size() != 4) return refuse_profile_request(560);
    const arch::IrqMask masked;
    if (queue_.count() > request.word()) queue_.drop(queue_.count() - request.word());
    return OSPRY_OK;
}

void ProfileService::sync() {
    if (discardOnSync) {
        const arch::IrqMask masked;
        queue_.drop(queue_.count());
    }
    enqueue({});
    flush();
}

// --- configuration ----------------------------------------------------------------------------

/// Answers 0, or the line to log.
std::uint32_t ProfileService::applyEntry(std::string_view entry, Phase phase) {
    const bool is_early = take_character(entry, '+');
    OSPRYProfileConfig config{.profiler = take_hexadecimal(entry)};
    if (!take_character(entry, ':')) return 255;
    config.event_class = take_hexadecimal(entry);
    if (!take_character(entry, ':')) return 259;
    config.mask = take_hexadecimal(entry);
    if (take_character(entry, ':')) return 263;

    Profiler* const profiler = OSPRY_profile_get(config.profiler);
    if (!profiler || is_early != (phase == Phase::early)) return 0;
    return profiler->configure(config) == OSPRY_OK ? 0 : 274;
}

bool ProfileService::applyConfigString(std::string_view text, Phase phase) {
    constexpr std::size_t longest_entry = 63;
    for (; !text.empty(); take_character(text, ',')) {
        const std::size_t length = std::min(text.find(','), text.size());
        if (const auto line = applyEntry({text.data(), std::min(length, longest_entry)}, phase)) {
            OSPRY_fail(profile_module, line, OSPRY_ERR_GENERAL);
            OSPRY_fail(profile_module, 201, OSPRY_ERR_GENERAL);
            resetProfilers();
            return false;
        }
        text.remove_prefix(length);
    }
    return true;
}

OSPRYResult ProfileService::configureByText(OSPRYRequest& request) {
    const auto* const text = reinterpret_cast<const char*>(request.data.data());
    const auto length = std::ranges::find(request.data, std::byte{}) - request.data.begin();
    resetProfilers();
    return applyConfigString({text, static_cast<std::size_t>(length)}, Phase::usual)
               ? OSPRY_OK
               : OSPRY_ERR_GENERAL;
}

OSPRYResult ProfileService::configure(OSPRYRequest& request) {
    const std::size_t count = request.data.size() / sizeof(OSPRYProfileConfig);
    const auto config = [&request](std::size_t i) {
        return request.read<OSPRYProfileConfig>(i * sizeof(OSPRYProfileConfig));
    };
    for (std::size_t i = 0; i < count; ++i)
        if (config(i).profiler >= profilers.size()) return refuse_profile_request(356);

    OSPRYResult result = OSPRY_OK;
    for (std::size_t i = 0; i < count; ++i) {
        const OSPRYProfileConfig wanted = config(i);
        if (Profiler* const profiler = OSPRY_profile_get(wanted.profiler)) {
            if (const OSPRYResult error = profiler->configure(wanted))
                return OSPRY_fail(profile_module, 369, error);
            continue;
        }
        OSPRY_log(OSPRY_level::information, profile_module, 372, "Configuring profiler %d failed",
                  static_cast<int>(wanted.profiler));
        result = OSPRY_ERR_UNSUPPORTED;
    }
    return result;
}

OSPRYResult ProfileService::exportConfiguration(OSPRYRequest& request) {
    for (const Profiler* const profiler : profilers)
        if (profiler) profiler->exportConfig(request);
    return OSPRY_OK;
}

OSPRYResult ProfileService::readProfiler(OSPRYRequest& request) {
    if (!request.hasWord(1)) return refuse_profile_request(551);
    if (request.word() >= profilers.size()) return refuse_profile_request(552);
    Profiler* const profiler = OSPRY_profile_get(request.word());
    return profiler ? profiler->read(request)
                    : OSPRY_fail(profile_module, 553, OSPRY_ERR_NOT_FOUND);
}

// --- the host's ring --------------------------------------------------------------------------

OSPRYResult ProfileService::getFlushTime(OSPRYRequest& request) {
    const std::uint64_t now = OSPRY_get_current_timestamp(), end = flush_deadline_.value_or(now);
    const bool has_passed = flush_deadline_ && now >= end;
    return answer_profile_word(request, has_passed ? ~0u : static_cast<std::uint32_t>(end - now),
                               508);
}

OSPRYResult ProfileService::setFlushTime(OSPRYRequest& request) {
    if (request.data.size() != 4) return refuse_profile_request(387);
    flush_deadline_.reset();
    if (const std::uint32_t period = request.word()) {
        flush_deadline_ = OSPRY_get_current_timestamp() + period;
        flush_timer_.arm(period, 0);
    }
    return OSPRY_OK;
}

void ProfileService::timerFired() {
    flush_deadline_.reset();
    sync();
}

void ProfileService::flush() {
    if (host_slots_ != 0) writer_.request();
}

void ProfileService::detachHostRing() {
    host_slots_ = 0;
    host_ring_.unmap();
    flush_deadline_.reset();
    flush_timer_.cancel();
}

OSPRYResult ProfileService::setHostRing(OSPRYRequest& request) {
    const auto wanted = request.read<zeph::profile::RingRequest>();
    if (request.data.size() != sizeof wanted) return refuse_profile_request(402);
    if (!wanted.enable) {
        detachHostRing();
        return OSPRY_OK;
    }
    if (wanted.size < sizeof(RingHeader)) return refuse_profile_request(409);

    host_slots_ = 0;
    if (host_ring_.map(wanted.address, wanted.size, kor_mc::shared) != KOR_ST_OK) {
        detachHostRing();
        OSPRY_fail("profile_queue", 26, OSPRY_ERR_GENERAL);
        return OSPRY_fail(profile_module, 409, OSPRY_ERR_GENERAL);
    }
    KOR_dcache_invalidate(host_ring_.data, sizeof(RingHeader));
    const std::uint32_t size = reinterpret_cast<volatile RingHeader*>(host_ring_.data)->size;
    if (size > wanted.size - sizeof(RingHeader) || size % record_size != 0 ||
        size < 2 * record_size) {
        detachHostRing();
        return refuse_profile_request(409);
    }
    host_slots_ = size / record_size;
    threshold_ = std::min(queue_.slots(), host_slots_) / 2;
    return OSPRY_OK;
}

/// Moves one piece, and answers how many records that were. Nothing when the header is damaged.
std::optional<std::size_t> ProfileService::copyToHost() {
    const arch::IrqMask masked;
    KOR_dcache_invalidate(host_ring_.data, sizeof(RingHeader));
    auto& header = *reinterpret_cast<volatile RingHeader*>(host_ring_.data);
    const std::uint32_t read_offset = header.read, write_offset = header.write;
    const std::size_t read = read_offset / record_size, write = write_offset / record_size;
    if (read_offset % record_size || write_offset % record_size || read >= host_slots_ ||
        write >= host_slots_)
        return std::nullopt;

    const std::size_t room = (read + host_slots_ - write - 1) % host_slots_;
    const std::size_t count = std::min({queue_.front().size(), room, host_slots_ - write});
    if (count == 0) return 0;
    std::byte* const place = host_ring_.data + sizeof(RingHeader) + write_offset;
    std::memcpy(place, queue_.front().data(), count * record_size);
    KOR_cache_clean(place, count * record_size);
    arch::memory_barrier();
    header.write = static_cast<std::uint32_t>((write + count) % host_slots_ * record_size);
    KOR_cache_clean(host_ring_.data + offsetof(RingHeader, write), sizeof header.write);
    queue_.drop(count);
    return count;
}

void ProfileService::writeToHost() {
    if (host_slots_ == 0) return;
    if (queue_.count() != 0) tellProfilers(&Profiler::flush);
    std::optional<std::size_t> copied;
    do
        copied = copyToHost();
    while (copied.value_or(0) != 0);
    if (!copied) {
        OSPRY_fail("profile_queue", 74, OSPRY_ERR_BAD_ARGUMENT);
        return detachHostRing();
    }

    const OSPRYProfileRecord notice{.id = OSPRYProfileRecord::make_id(
                                        zeph::profile::host_ring, 0, 0, OSPRYProfileRecord::values),
                                    .timestamp = timestamp()};
    const auto header = OSPRY_report_header_init(zeph::profile::ring_written, sizeof notice);
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(header), OSPRY_bytes_of(notice)};
    if (endpoint) endpoint->adapter.sendReport(record, 0, 0, pieces);
}

// --- requests ---------------------------------------------------------------------------------

OSPRYResult ProfileService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    namespace p = zeph::profile;
    using S = ProfileService;
    static constexpr OSPRYHandler<S> properties[] = {
        {p::configuration, 0, OSPRY_method<&S::exportConfiguration>},
        {p::records, 0, OSPRY_method<&S::readRecords>},
        {p::flush_time, 0, OSPRY_method<&S::getFlushTime>},
        {p::ring, 0,
         [](S& s, OSPRYRequest& r) { return answer_profile_word(r, s.host_slots_ != 0, 522); }},
        {p::flag, 0, [](S& s, OSPRYRequest& r) { return answer_profile_word(r, s.flag_, 499); }},
    };
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return OSPRYService::getProperty(id, request);
}

OSPRYResult ProfileService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    namespace p = zeph::profile;
    using S = ProfileService;
    static constexpr OSPRYHandler<S> properties[] = {
        {p::configuration, 0, OSPRY_method<&S::configure>},
        {p::flush_time, 0, OSPRY_method<&S::setFlushTime>},
        {p::ring, 0, OSPRY_method<&S::setHostRing>},
        {p::flag, 0,
         [](S& s, OSPRYRequest& r) {
             if (r.data.size() != 4) return refuse_profile_request(380);
             s.flag_ = r.word() != 0;
             return OSPRY_OK;
         }},
    };
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return OSPRYService::setProperty(id, request);
}

OSPRYResult ProfileService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    namespace p = zeph::profile;
    using S = ProfileService;
    static constexpr OSPRYHandler<S> commands[] = {
        {p::read, 0, OSPRY_method<&S::readProfiler>},
        {p::reset, 0,
         [](S& s, OSPRYRequest&) {
             s.resetProfilers();
             s.sync();
             return OSPRY_OK;
         }},
        {p::sync, 0,
         [](S& s, OSPRYRequest&) {
             s.sync();
             return OSPRY_OK;
         }},
        {p::flush, 0,
         [](S& s, OSPRYRequest&) {
             s.flush();
             return OSPRY_OK;
         }},
        {p::configure, 0, OSPRY_method<&S::configure>},
        {p::configure_by_text, 0, OSPRY_method<&S::configureByText>},
        {p::keep_newest, 0, OSPRY_method<&S::keepNewest>},
    };
    if (const auto result = OSPRY_serve(commands, *this, code, request)) return *result;
    return OSPRYService::processCommand(code, request);
}
