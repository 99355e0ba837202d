#pragma once
// Endpoint 2 of a Korvo firmware: log lines, in memory that the host lends.

#include "chip/host/korvo/korvo_host.h"
#include "chip/host/korvo/lent_buffer.h"

#include <string_view>

namespace chip {

class Syslog {
  public:
    struct Line {
        std::uint32_t flags;     ///< as the firmware gave them; the level is in the low 3 bits
        std::string_view source; ///< the end of a file's name, and the line
        std::string_view text;
        bool is_cut;
    };
    using Listener = std::function<void(const Line&)>;

    Syslog(Coprocessor& coprocessor, KorvoHost& host);

    /// Hears every line; the texts last as long as the call.
    void listen(Listener listener) { listener_ = std::move(listener); }

  private:
    void take(std::uint64_t payload);
    void show(std::uint32_t index) const;

    Coprocessor& coprocessor_;
    KorvoHost& host_;
    LentBuffer buffer_;
    std::uint64_t ring_ = 0; ///< its address for the firmware
    std::uint32_t entries_ = 0;
    std::uint32_t message_size_ = 0;
    Listener listener_ = [](const Line&) {};
};

/// For listen(): one line on the console.
void print_line(const Syslog::Line& line);

} // namespace chip
