#pragma once
// The controller's lines in the log.

#include <concepts>
#include <cstdio>
#include <initializer_list>

namespace PDAF {

constexpr const char* yes_no(bool it) { return it ? "YES" : "NO"; }

/// Lines that begin alike, or none.
class Lines {
  public:
    Lines(bool enabled, unsigned channel, const char* topic)
        : enabled_(enabled), channel_(channel), topic_(topic) {}

    explicit operator bool() const { return enabled_; }
    [[gnu::format(printf, 2, 3)]] void operator()(const char* format, ...) const;

  private:
    const bool enabled_;
    const unsigned channel_;
    const char* const topic_;
};

/// A name and its value, as one of many that stand below each other.
struct Entry {
    Entry(const char* label, const char* value) : label(label) { set("%s", value); }
    Entry(const char* label, bool value) : Entry(label, yes_no(value)) {}
    Entry(const char* label, float value) : label(label) { set("%.3f", double{value}); }
    template <std::integral T>
    Entry(const char* label, T value) : label(label) {
        set("%lld", static_cast<long long>(value));
    }
    /// With two more numbers behind it.
    template <typename T, typename... Numbers>
    Entry(const char* label, T value, const char* format, Numbers... numbers)
        : Entry(label, value) {
        std::snprintf(more, sizeof(more), format, numbers...);
    }

    template <typename T>
    void set(const char* format, T it) {
        std::snprintf(value, sizeof(value), format, it);
    }

    const char* label;
    char value[24];
    char more[32] = "";
};

void list(const Lines& lines, int section, std::initializer_list<Entry> entries);

} // namespace PDAF
