#include "alwayson/kernel/reports.h"

#include "kernel/power/power.h"

namespace {

constinit kor_lasting_report* newest_report = nullptr;

std::uint64_t read_report(const kor_reporter& reporter, std::uint32_t index, void* detail) {
    const auto& report = static_cast<const kor_lasting_report&>(reporter);
    return report.read(report.context, index, static_cast<std::uint64_t*>(detail));
}

void show_report(kor_lasting_report* report) {
    if (_kor_ioreporting_add(report) == KOR_ST_OK && !report->legends.empty())
        _kor_ioreporting_update(report->key, 0, report->legends);
}

void register_report(kor_lasting_report* report, kor_reporter::Kind kind,
                     const kor_report_name& name, std::span<const char* const> legends,
                     kor_lasting_report::Read read, void* context) {
    report->key = name.key != 0 ? name.key : reinterpret_cast<std::uintptr_t>(report);
    report->kind = kind;
    report->name = name.name;
    report->group = name.group;
    report->values = legends.empty() ? 1 : static_cast<std::uint32_t>(legends.size());
    report->value = read_report;
    report->read = read;
    report->context = context;
    report->legends = legends;
    {
        const arch::IrqMask masked;
        report->older = newest_report;
        newest_report = report;
    }
    show_report(report);
}

} // namespace

void _kor_reports_start() {
    KOR_power_register_callback(
        [](void*, std::uint32_t previous, std::uint32_t next) {
            if (next != KOR_POWER_ON || !_kor_power_state_loses_buffers(previous)) return;
            for (kor_lasting_report* report = newest_report; report; report = report->older)
                show_report(report);
        },
        nullptr);
}

void _kor_report_set_handler(kor_lasting_report* report, const kor_report_name& name,
                             kor_lasting_report::Read read, void* context) {
    register_report(report, kor_reporter::single, name, {}, read, context);
}

void _kor_report_add_entry(kor_lasting_report* report, const kor_report_name& name,
                           std::span<const char* const> legends, kor_lasting_report::Read read,
                           void* context) {
    register_report(report, kor_reporter::detailed, name, legends, read, context);
}

void _kor_report_add_named_entry(kor_lasting_report* report, const kor_report_name& name,
                                 std::span<const char* const> legends,
                                 kor_lasting_report::Read read, void* context) {
    register_report(report, kor_reporter::named, name, legends, read, context);
}

kor_status _kor_report_update_values(kor_lasting_report* report,
                                     std::span<const char* const> legends) {
    if (!report->read) return KOR_ST_NOT_FOUND;
    if (report->kind == kor_reporter::single) return KOR_ST_NOT_SUPPORTED;
    if (legends.size() != report->values) return KOR_ST_INVALID_ARGUMENT;
    report->legends = legends;
    return _kor_ioreporting_update(report->key, 0, legends);
}
