#include "chip/demo/accounts.h"

#include "arch/tag.h"
#include "chip/host/pellum/debug_client.h"
#include "chip/monitor/guest_memory.h"

#include <algorithm>
#include <cstdio>

namespace chip::demo {

namespace {

// --- firmwares whose kernel reports to the host ---

Account account_of(KorvoServices& services) {
    Account account;
    std::vector<IoReport::Value> sizes, uses;
    for (IoReport& report : services.io_reports.refresh()) {
        if (report.key == arch::tag("KOHPALL\0")) account.heap_size = report.values[0].value;
        if (report.key == arch::tag("KOHPFREE")) account.heap = report.values[0].value;
        if (report.key == arch::tag("KOSTKA\0\0")) sizes = std::move(report.values);
        if (report.key == arch::tag("KOSTKU\0\0")) uses = std::move(report.values);
    }
    account.heap = account.heap_size - account.heap;
    for (std::size_t n = 0; n < std::min(sizes.size(), uses.size()); ++n)
        if (sizes[n].value != 0)
            account.stacks.push_back({sizes[n].name, sizes[n].value, uses[n].value});
    return account;
}

/// A firmware without reports: its threads stand in every crash log, and its heap is read from
/// outside.
Account account_of(KorvoServices& services, monitor::Core& core, const Place& heap) {
    struct Thread {
        std::uint32_t unused[6];
        std::uint64_t stack_size, stack_used;
        std::uint32_t calls; ///< that many addresses follow
        char name[28];
    };
    static_assert(sizeof(Thread) == 72);
    Account account;
    const auto log = services.crash_logs.snapshot();
    const CrashLog::Section* const threads = log ? log->find(arch::tag("Ckor")) : nullptr;
    for (std::size_t at = 0; threads && at + sizeof(Thread) <= threads->data.size();) {
        Thread thread;
        std::memcpy(&thread, &threads->data[at], sizeof(thread));
        account.stacks.push_back({thread.name, thread.stack_size, thread.stack_used});
        at += sizeof(thread) + 8 * thread.calls;
    }

    // Blocks lie back to back. Each begins with its size, whose lowest bit says that it is free.
    account.heap_size = heap.size;
    core.look_inside([&] {
        for (std::uint64_t at = 0; at < heap.size;) {
            const std::byte* const place = monitor::place_of(heap.address + at);
            std::uint64_t header = 0;
            if (place != nullptr) std::memcpy(&header, place, sizeof(header));
            const std::uint64_t size = header & ~std::uint64_t{7};
            if (size == 0) return;
            if ((header & 1) == 0) account.heap += size;
            at += size;
        }
    });
    return account;
}

// --- firmwares with a debug agent ---

std::vector<std::string> lines_of(const std::optional<std::string>& text) {
    std::vector<std::string> lines;
    std::string_view rest = text ? std::string_view(*text) : std::string_view();
    while (!rest.empty()) {
        lines.emplace_back(rest.substr(0, rest.find('\n')));
        rest.remove_prefix(std::min(lines.back().size() + 1, rest.size()));
    }
    return lines;
}

/// The number that follows the words; 0 without them.
std::size_t number_after(const std::string& text, std::string_view words) {
    const std::size_t at = text.find(words);
    return at == text.npos ? 0 : std::strtoull(&text[at + words.size()], nullptr, 0);
}

Account account_of(PellumHost& host, monitor::Core& core, const std::string& log) {
    using Command = DebugClient::Command;
    DebugClient agent(host);
    Account account;
    for (const std::string& line : lines_of(agent.report(Command::kernel_objects)))
        if (const std::size_t end = line.find(": Total:"); end != line.npos)
            account.objects[line.substr(0, end)] = number_after(line, "Available = ");

    // Task | ... | stack base, size and, on one of the kernels, the most that was used | name
    for (const std::string& line : lines_of(agent.report(Command::tasks))) {
        const std::size_t name = line.rfind(" | "), stack = line.rfind(" | ", name - 1);
        std::uint64_t base = 0;
        unsigned size = 0, used = 0;
        const int found = name == line.npos || stack == line.npos
                              ? 0
                              : std::sscanf(&line[stack], " | %lx %x %x", &base, &size, &used);
        if (found < 2) continue;
        account.stacks.push_back(
            {line.substr(name + 3), size, found == 3 ? used : touched_stack(core, {base, size})});
    }

    std::string heap = agent.report(Command::heap).value_or("");
    account.heap = number_after(heap, "allocated memory: ");
    account.heap_size = account.heap + number_after(heap, "free memory: ");
    account.peak_heap = number_after(heap, "allocated wm: ");
    if (account.heap != 0) return account;
    const std::size_t before = log.size(); // the environment prints there
    if (const auto environment = agent.environment())
        agent.report_on(Command::info, environment->handle);
    host.poll();
    heap = log.substr(std::min(before, log.size()));
    account.heap = number_after(heap, "Heap allocated space : ");
    account.heap_size = account.heap + number_after(heap, "Heap free space : ");
    return account;
}

} // namespace

std::size_t touched_stack(monitor::Core& core, const Place& stack) {
    const auto [base, size] = stack;
    std::size_t untouched = 0;
    core.look_inside([&] {
        std::uint64_t pattern = 0;
        for (; untouched < size; untouched += sizeof(pattern)) {
            const std::byte* const place = monitor::place_of(base + untouched);
            std::uint64_t word = 0;
            if (place != nullptr) std::memcpy(&word, place, sizeof(word));
            if (untouched == 0) pattern = word;
            if (place == nullptr || word != pattern) return;
        }
    });
    return size - untouched;
}

Place::Place(const char* text) {
    char* end;
    address = std::strtoull(text, &end, 16);
    size = *end == ':' ? std::strtoull(end + 1, nullptr, 16) : 0;
}

std::array<Account, 6> take_accounts(WholeChip& chip, const Place& gpu_heap) {
    return {account_of(chip.hub.services),
            account_of(chip.camera.host, chip.cores.camera, chip.camera_log),
            account_of(chip.neural.link(), chip.cores.neural, chip.neural_log),
            account_of(chip.encoder.host.pellum(), chip.cores.encoder, chip.encoder.log),
            account_of(chip.gpu.services, chip.cores.gpu, gpu_heap),
            account_of(chip.dma.services)};
}

} // namespace chip::demo
