#pragma once
// Small routines that drivers and services share.

#include "alwayson/OSPRY/core/request.h"

#include <array>

// --- random numbers ---

/// Below `bound`, or any 32 bits when that is 0. From the random-number device; thread context.
std::uint32_t OSPRY_random_uniform(std::uint32_t bound);
/// Three of them, for a bound that isn't 0.
std::array<std::uint32_t, 3> OSPRY_random_uniform_3(std::uint32_t bound);
/// So many bytes, from 1 to 4, as a number.
std::uint32_t OSPRY_random_bytes(std::uint32_t count);

/// A sequence that can be repeated, for test values. Not thread-safe.
void OSPRY_random_seed(std::uint32_t seed);
std::uint32_t OSPRY_random_next();

// --- sleeping, while the processor stays out of its low-power state ---

void OSPRY_delay_us(std::uint64_t microseconds);
inline void OSPRY_delay_ms(std::uint64_t milliseconds) { OSPRY_delay_us(milliseconds * 1000); }

// --- tables of a chip's settings; none is empty ---

struct OSPRYPair {
    std::uint32_t key;  ///< a period, a range or the like
    std::uint32_t code; ///< what the chip is told for it
};
using OSPRYPairs = std::span<const OSPRYPair>;

/// For falling keys. The last pair when none qualifies.
OSPRYPair OSPRY_table_first_at_most(OSPRYPairs table, std::uint32_t value);
/// For rising keys, likewise.
OSPRYPair OSPRY_table_first_at_least(OSPRYPairs table, std::uint32_t value);
std::optional<OSPRYPair> OSPRY_table_find_code(OSPRYPairs table, std::uint32_t code);

// --- text ---

/// Formats behind the string's end, as far as its `size` bytes allow.
[[gnu::format(printf, 3, 4)]] void OSPRY_string_append(char* string, std::size_t size,
                                                       const char* format, ...);

/// A state text for the host: tagged items, which the host turns into characters. An item that
/// doesn't fit is dropped whole.
class OSPRYTextStream {
  public:
    explicit OSPRYTextStream(std::span<std::byte> buffer) : buffer_(buffer) {}

    OSPRYTextStream& put(zeph::TextItem tag, OSPRYBytes bytes);
    OSPRYTextStream& putInt(std::uint32_t value) {
        return put(zeph::TextItem::number, OSPRY_bytes_of(value));
    }
    OSPRYTextStream& putString(const char* text) {
        return put(zeph::TextItem::text, std::as_bytes(std::span(text, std::strlen(text) + 1)));
    }
    /// A text, and a number after it.
    OSPRYTextStream& putField(const char* text, std::uint32_t value) {
        return putString(text).putInt(value);
    }
    OSPRYTextStream& endLine() { return put(zeph::TextItem::end_of_line, {}); }

    std::size_t length() const { return length_; }

  private:
    std::span<std::byte> buffer_;
    std::size_t length_ = 0;
};

/// One asynchronous operation at a time, and how long it took.
class OSPRYBusyOperation {
  public:
    /// OSPRY_ERR_BUSY while the one before is going on.
    OSPRYResult start();
    /// Leaves the value as it is meanwhile.
    void elapsed(std::uint32_t* time) const;

  protected:
    ~OSPRYBusyOperation() = default;
    virtual void begin(std::uint32_t argument) = 0;
    void finish(std::uint64_t beganAt, std::uint64_t endedAt);

    std::uint32_t timeLimit = 0; ///< in the derived class's unit
    bool started = false;

  private:
    bool busy_ = false;
    std::uint64_t began_at_ = 0, ended_at_ = 0;
};
