#pragma once
// Endpoint 4 of a Korvo firmware: values that it reports in memory that the host lends.

#include "chip/host/korvo/korvo_host.h"
#include "chip/host/korvo/lent_buffer.h"

#include <string>
#include <vector>

namespace chip {

struct IoReport {
    struct Value {
        std::string name; ///< empty when the report has a single value
        std::uint64_t value;
        std::uint64_t detail; ///< 0 where there is none
    };
    std::uint64_t key;
    std::string name;
    std::string group;
    std::vector<Value> values;
};

class IoReports {
  public:
    IoReports(Coprocessor& coprocessor, KorvoHost& host);

    /// Fresh values of everything; empty when the firmware doesn't answer.
    std::vector<IoReport> refresh();
    /// The values as they were at the latest refresh.
    std::vector<IoReport> read() const;

  private:
    void take(std::uint64_t payload);

    Coprocessor& coprocessor_;
    KorvoHost& host_;
    LentBuffer buffer_;
    kor_buffer_message place_{};
    unsigned answers_ = 0;
};

/// One line; values that are 0 are left out unless there is just one.
void print_report(const IoReport& report);

} // namespace chip
