#pragma once
// I/O reports that stay. The kernel forgets its reports whenever the host takes their buffer back;
// those registered here are added again, with their legends.

#include "kernel/diagnostics/io_reporting.h"

struct kor_lasting_report : kor_reporter {
    /// Answers a value, and may store a second one that reports of states show beside it.
    using Read = std::uint64_t (*)(void* context, std::uint32_t index, std::uint64_t* detail);

    constexpr kor_lasting_report() : kor_reporter{} {}

    Read read = nullptr;
    void* context = nullptr;
    std::span<const char* const> legends{};
    kor_lasting_report* older = nullptr;
};

struct kor_report_name {
    std::uint64_t key; ///< unique; 0 takes the report's address
    const char* group;
    const char* name;
};

/// After the platform's start, and before the power thread's.
void _kor_reports_start();

// Reports, names and legends stay where they are for good. Thread context; may wait for the host.
/// One value.
void _kor_report_set_handler(kor_lasting_report* report, const kor_report_name& name,
                             kor_lasting_report::Read read, void* context);
/// States, each with its time and how often it was entered.
void _kor_report_add_entry(kor_lasting_report* report, const kor_report_name& name,
                           std::span<const char* const> legends, kor_lasting_report::Read read,
                           void* context);
/// Named values.
void _kor_report_add_named_entry(kor_lasting_report* report, const kor_report_name& name,
                                 std::span<const char* const> legends,
                                 kor_lasting_report::Read read, void* context);
/// Shows other legends, as many as before.
kor_status _kor_report_update_values(kor_lasting_report* report,
                                     std::span<const char* const> legends);
