/*
 * Runs the firmware inside the test's process, with the test as its host. The constructor sets up
 * the machine and the listeners but starts nothing, so the shared records can still be changed.
 * Then boot() brings up the whole firmware, or run() hands over the init message and waits for the
 * test's own code to end. Register writes and events gather in their lists in the order in which
 * they come.
 */
#include "graphics/test/host.h"

#include "graphics/core/mapping.h"
#include "graphics/core/start.h"
#include "kernel/native/start.h"

namespace graphics_test {

Graphics::Graphics() : Graphics(std::function<void()>{}) {}

Graphics::Graphics(std::function<void()> body)
    : Processor{chip::Machine(
          [this, test = std::move(body)](std::uint64_t) {
              _kor_native_start(); // after a sleep it doesn't return
              // Without a test this call must not return: calling the empty function below would
              // throw std::bad_function_call.
              if (!test) kqoFirmwareInit();
              meet_host();
              kqoMapRegisterWindows();
              test();
              // Set only after the test's code has come back, as run() waits for it.
              is_done_ = true;
              for (;;)
                  arch::relax();
          },
          chip::Starts::again)},
      chip::GpuBoard(machine), chip::GpuInitData(host.shared) {
    gpu.listeners.write = [this](auto offset, auto value) { writes.emplace_back(offset, value); };
    driver.listener = [this](const wire::EventRecord& event) { events.push_back(event); };
}

void Graphics::send_init_message() {
    machine.start();
    if (!link.greet()) throw std::runtime_error("the firmware doesn't start");
    link.send(wire::message_endpoint, host.prepare_init_message().value);
}

void Graphics::boot() {
    machine.start();
    if (!host.boot())
        throw std::runtime_error("the firmware doesn't get ready: " + machine.stop_text());
}

void Graphics::run() {
    send_init_message();
    if (!link.wait([&] { return is_done_; }))
        throw std::runtime_error("the test's code doesn't end: " + machine.stop_text());
}

void Graphics::send(wire::HostMessage::Type type, std::uint64_t content) {
    host.post(type, content);
    link.poll();
}

std::vector<std::string> Graphics::log() {
    std::vector<std::string> lines;
    for (const chip::GpuLogLine& line : host.read_log())
        lines.push_back(line.text);
    return lines;
}

std::string Graphics::last_words() {
    // Has no limit of time, so it is for tests in which the firmware is sure to stop.
    while (!machine.stopped()) {
        link.poll();
        machine.pause();
    }
    return machine.stop_text();
}

std::size_t Graphics::count(wire::Event type) const {
    return static_cast<std::size_t>(std::ranges::count_if(events, [type](const auto& event) {
        return event.type == static_cast<std::uint32_t>(type);
    }));
}

} // namespace graphics_test
