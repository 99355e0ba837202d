/*
 * Runs the firmware as a program on a simulated machine and collects what its host hears. start()
 * readies the visitor and the patches before the machine runs, then lets the host open the hub.
 * From then on, log and heard grow through the two listeners, and take() removes from heard what a
 * test asks for. Code for the firmware's own run loop travels from inside() through an interrupt
 * to the visitor, whose emptied function tells inside() that it has run.
 */
#include "alwayson/test/rig.h"

#include "alwayson/kernel/patches.h"
#include "alwayson/kernel/platform.h"
#include "alwayson/main.h"
#include "kernel/native/start.h"

namespace {

/// Brings a test's code to the main run loop, by an interrupt that nothing else uses.
struct Visitor final : OSPRYServiceExtension {
    static constexpr std::uint32_t interrupt = zeph::board::line(90);

    // The source is on the loop before the interrupt is enabled, so that an arrival always finds
    // something to signal.
    OSPRYResult init(RunLoop* loop) override {
        source.init<&Visitor::run>(this);
        loop->addEventSource(&source);
        // Lowers the line that inside() raised, then leaves the work to the run loop. It captures
        // nothing, since the visitor comes in as the argument.
        const auto arrive = [](void* self) {
            static_cast<Visitor*>(self)->line->set(false);
            static_cast<Visitor*>(self)->source.signal();
        };
        return _kor_dev_configure_start(interrupt, arrive, this);
    }
    void run() {
        code();
        // Clearing it is the sign of completion that inside() waits for, so it must come after the
        // call.
        code = nullptr;
    }

    RunLoopEventSource source;
    // Set by start() before the firmware runs; inside() needs it.
    chip::Line* line = nullptr;
    std::function<void()> code;
} visitor;

/// There is no image to find the patches in.
bool set_patch(chip::PatchTag tag, std::span<const std::byte> value) {
    const auto set = [&]<typename T>(kor_patch<T>& patch) {
        // The size must fit exactly: a value of the wrong length is refused and nothing is
        // written.
        if (patch.tag != tag.value || value.size() != sizeof(T)) return false;
        std::memcpy(reinterpret_cast<std::byte*>(&patch) + offsetof(kor_patch<T>, value),
                    value.data(), sizeof(T));
        return true;
    };
    // Stops at the first patch that takes the value. False when none has the tag, which makes
    // start() fail.
    return set(OSPRY_patch_entropy) || set(OSPRY_patch_nonce) || set(OSPRY_patch_personalisation) ||
           set(OSPRY_patch_deliver_samples) || set(OSPRY_patch_accel_store_size) ||
           set(OSPRY_patch_may_idle) || set(OSPRY_patch_board_variant) ||
           set(OSPRY_patch_dram_copy) || set(OSPRY_patch_i2c_allow_all) ||
           set(OSPRY_patch_barometer) || set(OSPRY_patch_modem_present) ||
           set(OSPRY_patch_without_motion) || set(OSPRY_patch_audio_debug);
}

} // namespace

HubRig::HubRig(const chip::hub::Board::Settings& fitted)
    : machine([](std::uint64_t) {
          _kor_native_start();
          OSPRY_main();
      }),
      board(machine, world, fitted) {
    // Texts and payloads are kept in the rig's own containers, so tests can read them long after
    // the report.
    services.syslog.listen([this](const chip::Syslog::Line& line) { log.emplace_back(line.text); });
    hub.listen([this](const chip::hub::Report& report) {
        heard.push_back({report.service.name, report.header, report.payload, report.was_stored});
    });
}

OSPRYServiceRecord& HubRig::replace(std::string_view name, OSPRYService& service) {
    // The name must be in the table, as the result isn't checked. The row keeps a pointer, so the
    // service has to outlive the firmware's run.
    OSPRYServiceRecord& record =
        *std::ranges::find(OSPRY_service_table, name, &OSPRYServiceRecord::name);
    record.instance = &service;
    return record;
}

bool HubRig::start() {
    visitor.line = &board.wrapper.interrupt(Visitor::interrupt);
    visitor.attach(OSPRY_services::systick);
    // The address must be in place before apply() writes the patches, and the patches before the
    // firmware reads them. If one is refused, the machine never starts.
    boot.dram_copy = machine.lend(4096).address;
    if (!boot.apply(set_patch)) return false;
    machine.start();
    return hub.open();
}

bool HubRig::inside(std::function<void()> code) {
    visitor.code = std::move(code);
    visitor.line->set(true);
    // Polls the host while it waits, so messages are still taken. When this returns true the code
    // has run, which is why callers may capture their locals by reference.
    return machine.run_until(24 * 10'000'000, [this] {
        host.poll();
        return !visitor.code;
    });
}

std::string HubRig::last_words() {
    hub.pass(10'000'000);
    return machine.stop_text();
}

std::string HubRig::crash_log() {
    std::string sections;
    // Without a crash log the result is empty.
    if (const auto crash = services.crash_logs.latest())
        for (const auto& section : crash->sections())
            sections.append(reinterpret_cast<const char*>(section.data.data()),
                            section.data.size());
    return sections;
}

std::vector<HubRig::Heard> HubRig::take(std::string_view service) {
    // Moves the service's reports behind the others, each group in its old order, then cuts them
    // off: a1 b1 a2 taken for a gives a1 a2 and leaves b1.
    const auto others = std::ranges::stable_partition(
        heard, [service](const Heard& each) { return each.service != service; });
    std::vector<Heard> taken(others.begin(), others.end());
    heard.erase(others.begin(), others.end());
    return taken;
}

std::size_t HubRig::logged(std::string_view text) const {
    // A line that has the text twice counts once.
    return static_cast<std::size_t>(std::ranges::count_if(
        log, [text](const std::string& line) { return line.find(text) != line.npos; }));
}

std::optional<chip::IoReport> HubRig::io_report(std::string_view group, std::string_view name) {
    // Refreshed at each call, so the values are current. The first match wins.
    for (const chip::IoReport& report : services.io_reports.refresh())
        if (report.group == group && report.name == name) return report;
    return std::nullopt;
}
