#pragma once
// A firmware's crash log, as the host keeps it: why it stopped, and sections with everything else.

#include "kernel/diagnostics/crashlog_wire.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace chip {

class CrashLog {
  public:
    struct Section {
        std::uint32_t tag;
        std::uint32_t flags;
        std::span<const std::byte> data;
    };

    /// Nothing unless the bytes hold a whole log, which ends as it begins.
    static std::optional<CrashLog> read(std::span<const std::byte> bytes);

    std::uint8_t type() const { return static_cast<std::uint8_t>(header_.flags); }
    /// Some section had to leave something out.
    bool is_cut() const { return (header_.flags & kor_crashlog_header::cut) != 0; }
    /// The type of a crash that followed the first one.
    std::optional<std::uint32_t> second_type() const;

    const std::vector<Section>& sections() const { return sections_; }
    const Section* find(std::uint32_t tag) const;
    /// The firmware's last words; empty when it had none.
    std::string_view message() const;

    /// Everything, for people to read.
    void print() const;

    // Sections lead into the log's own bytes.
    CrashLog(CrashLog&&) = default;
    CrashLog& operator=(CrashLog&&) = default;

  private:
    CrashLog() = default;

    kor_crashlog_header header_{};
    std::vector<std::byte> bytes_;
    std::vector<Section> sections_;
};

const char* crash_type_name(std::uint32_t type);

} // namespace chip
