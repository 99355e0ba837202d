/*
 * Random numbers, delays, table lookups, text for the host and a guard for asynchronous
 * operations. The device-backed random functions draw from one pool under its lock, while the
 * seeded sequence keeps its own state and takes no lock. An operation goes from start through the
 * derived class's begin to finish, and only then does elapsed report its time.
 */
#include "alwayson/OSPRY/core/utilities.h"

#include "alwayson/kernel/log.h"
#include "alwayson/kernel/platform.h"
#include "kernel/containers/atomic.h"
#include "kernel/power/power.h"
#include "kernel/sync/wait.h"

#include <bit>
#include <cstdarg>
#include <cstdio>
#include <utility>

namespace {

/// The generator is asked for many bytes at once, since each request costs it a new key.
struct RandomPool {
    kor_lock lock{};
    static constexpr std::uint32_t size = 128;
    std::uint8_t bytes[size + 7] = {}; ///< with room to load a whole word at the last byte
    std::uint32_t used = size;

    // The caller holds the lock.
    std::uint64_t take(std::uint32_t bits) {
        // A request for 24 bits uses up 3 bytes. The load still reads 8, and the mask drops the
        // other 5, which stay in the pool for later calls.
        const std::uint32_t count = (bits + 7) / 8;
        if (used + count > size) refill();
        std::uint64_t word;
        std::memcpy(&word, &bytes[std::exchange(used, used + count)], sizeof word);
        return word & ((std::uint64_t{1} << bits) - 1);
    }
    /// The bound is below 2^56.
    std::uint64_t take_below(std::uint64_t bound) {
        // Rounded up to whole bytes. A bound of 10 gets 8 bits and a limit of 250, so 250 to 255
        // are drawn again. The bound must not be 0, since it is divided by.
        const auto bits = static_cast<std::uint32_t>(std::bit_width(bound) + 7) & ~7u;
        // Values from the last, incomplete multiple on would favour the small results.
        const std::uint64_t limit = (std::uint64_t{1} << bits) / bound * bound;
        for (;;)
            if (const std::uint64_t value = take(bits); value < limit) return value % bound;
    }
    [[gnu::noinline]] void refill() {
        std::size_t length = size;
        // A short answer counts as a failure, so that bytes already used are never handed out
        // again as new ones.
        if (KOR_dev_prng.generate(dev_prng::read_bytes, bytes, &length) || length != size)
            OSPRY_abort("OSPRY_random", 22, length);
        used = 0;
    }
};
constinit RandomPool random_pool;

constinit std::uint32_t test_seed = 0;

} // namespace

std::uint32_t OSPRY_random_bytes(std::uint32_t count) {
    if (count > sizeof(std::uint32_t)) OSPRY_abort("OSPRY_random", 26, count);
    const kor_lock_guard guard(random_pool.lock);
    return static_cast<std::uint32_t>(random_pool.take(8 * count));
}

std::uint32_t OSPRY_random_uniform(std::uint32_t bound) {
    const kor_lock_guard guard(random_pool.lock);
    return static_cast<std::uint32_t>(bound == 0 ? random_pool.take(32)
                                                 : random_pool.take_below(bound));
}

OSPRY_SAMPLE_PATH std::array<std::uint32_t, 3> OSPRY_random_uniform_3(std::uint32_t bound) {
    // Up to 2^18 the cube is at most 2^54, which take_below can handle. Larger bounds need three
    // draws, made before the guard below because each call takes the lock itself.
    if (constexpr std::uint32_t largest_for_one_draw = 1 << 18; bound > largest_for_one_draw)
        [[unlikely]]
        return {OSPRY_random_uniform(bound), OSPRY_random_uniform(bound),
                OSPRY_random_uniform(bound)};
    const kor_lock_guard guard(random_pool.lock);
    // One number below the cube holds three digits in base `bound`: for 10, a draw of 427 gives 7,
    // 2 and 4.
    const std::uint64_t digits = random_pool.take_below(std::uint64_t{bound} * bound * bound);
    const auto digit = [bound](std::uint64_t rest) {
        return static_cast<std::uint32_t>(rest % bound);
    };
    return {digit(digits), digit(digits / bound),
            static_cast<std::uint32_t>(digits / bound / bound)};
}

void OSPRY_random_seed(std::uint32_t seed) { test_seed = seed; }
std::uint32_t OSPRY_random_next() { return test_seed = test_seed * 1103515245 + 12345; }

void OSPRY_delay_us(std::uint64_t microseconds) {
    _kor_power_vote(true);
    _kor_sleep(microseconds);
    _kor_power_vote(false);
}

OSPRYPair OSPRY_table_first_at_most(OSPRYPairs table, std::uint32_t value) {
    // The search leaves out the last pair, which is therefore the answer when no other qualifies.
    // With keys 100, 50 and 20, a value of 60 finds 50, and 10 finds 20.
    return *std::find_if(table.begin(), table.end() - 1,
                         [value](const OSPRYPair& pair) { return pair.key <= value; });
}

OSPRYPair OSPRY_table_first_at_least(OSPRYPairs table, std::uint32_t value) {
    return *std::find_if(table.begin(), table.end() - 1,
                         [value](const OSPRYPair& pair) { return pair.key >= value; });
}

std::optional<OSPRYPair> OSPRY_table_find_code(OSPRYPairs table, std::uint32_t code) {
    const auto pair = std::ranges::find(table, code, &OSPRYPair::code);
    return pair == table.end() ? std::nullopt : std::optional(*pair);
}

void OSPRY_string_append(char* string, std::size_t size, const char* format, ...) {
    const std::size_t used = strnlen(string, size);
    std::va_list arguments;
    va_start(arguments, format);
    // Without a terminator within `size` bytes, `used` equals `size` and nothing is written.
    if (used < size) std::vsnprintf(string + used, size - used, format, arguments);
    va_end(arguments);
}

OSPRYTextStream& OSPRYTextStream::put(zeph::TextItem tag, OSPRYBytes bytes) {
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(tag), bytes};
    // Strictly less, so an item that would fill the buffer to its last byte is dropped too. A
    // shorter one may still fit afterwards.
    if (length_ + OSPRY_iovec_length(pieces) < buffer_.size())
        length_ += OSPRY_iovec_copy(buffer_.subspan(length_), pieces);
    return *this;
}

OSPRYResult OSPRYBusyOperation::start() {
    // Only the caller that turns busy_ from false to true goes on. The fields are set before
    // begin, so the derived class can rely on them there.
    if (!_kor_swap_if(&busy_, false, true)) return OSPRY_ERR_BUSY;
    started = true;
    timeLimit = 1000;
    begin(1);
    return OSPRY_OK;
}

void OSPRYBusyOperation::finish(std::uint64_t beganAt, std::uint64_t endedAt) {
    began_at_ = beganAt;
    ended_at_ = endedAt;
    // Stored last and with release order: whoever finds busy_ false in elapsed also sees both
    // times.
    __atomic_store_n(&busy_, false, __ATOMIC_RELEASE);
}

void OSPRYBusyOperation::elapsed(std::uint32_t* time) const {
    if (!__atomic_load_n(&busy_, __ATOMIC_ACQUIRE))
        *time = static_cast<std::uint32_t>(ended_at_ - began_at_);
}
