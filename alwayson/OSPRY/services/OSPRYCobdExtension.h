#pragma once
// Analytics: gathers flags, values, sums and histograms that come as commands, and reports them to
// the host once that has enabled it. Commands may come from any run loop.

#include "alwayson/OSPRY/core/OSPRYService.h"

#include <array>

class OSPRYCobdExtension : public OSPRYServiceExtension {
  public:
    static constexpr std::uint16_t report_type = 0xd4;

    /// Commands, each with an id and a number. Those that are gathered wait for others.
    enum Command : std::uint32_t {
        set_flag = 19,
        set_value = 20,
        add_to_sum = 8,
        count_in_bucket = 5,
        gather_sum = 23,
        gather_bucket = 24,
        flush_all = 9,
    };

    /// A histogram's bucket counts on from its kind, up to `full`.
    enum Kind : std::uint8_t { unused = 0, flag = 1, value = 2, sum = 3, bucket = 6, full = 255 };
    struct [[gnu::packed]] Entry {
        std::uint8_t mark, kind, id;
        std::uint32_t value;
    };
    using Table = std::array<Entry, 16>;

    explicit OSPRYCobdExtension(Table& table) : table_(table) {}
    virtual ~OSPRYCobdExtension() = default;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;

  private:
    static constexpr std::size_t threshold = 8, batch_size = 7;

    // The caller holds the lock.
    Entry* findEntry(std::uint8_t id, Kind kind, std::uint32_t number);
    bool note(std::uint8_t id, Kind kind, std::uint32_t number);
    void flush(bool atOnce);

    kor_lock lock_{};
    Table& table_;
    std::size_t count_ = 0;
    bool enabled_ = false;
};
