#pragma once
// The firmware with its GPU and its host's driver, in the test's process.

#include "chip/host/gpu/board.h"
#include "chip/native/machine.h"
#include "graphics/core/shared.h"
#include "graphics/registers.h"

#include <functional>
#include <gmock/gmock.h>
#include <optional>
#include <string>
#include <vector>

namespace graphics_test {

using namespace graphics;

/// Comes before the board that stands around it.
struct Processor {
    chip::Machine machine;
};

/// Tests reach the shared records by their short names, and may change them before the start.
class Graphics : public Processor, public chip::GpuBoard, public chip::GpuInitData {
  public:
    /// The whole firmware.
    Graphics();
    /// Only its start, up to the host's data; then the thread "background" runs the test's code.
    explicit Graphics(std::function<void()> body);

    /// Starts the firmware and hands everything over.
    void boot();
    /// Waits until the test's code has run.
    void run();
    void send_init_message();

    /// Zeroed room in shared memory.
    template <typename T>
    T* make(std::size_t count = 1) {
        return host.memory.make<T>(count);
    }
    std::byte* make_page() { return make<std::byte>(wire::host_page); }
    /// Where the firmware finds it.
    std::uint64_t address_of(const void* data) const { return host.memory.address_of(data); }
    std::uint64_t physical_of(const void* data) const { return host.memory.physical_of(data); }
    /// The host's view of what a pointer of a record names.
    template <typename T>
    T* view(const wire::Pointer<T>& pointer) const {
        return host.memory.view(pointer);
    }

    void send(wire::HostMessage::Type type, std::uint64_t content = 0);
    void kick(std::uint32_t queue = 0) { send(wire::HostMessage::Type::kick, queue); }
    /// Lines of the log since the last call.
    std::vector<std::string> log();
    /// Waits for the end.
    std::string last_words();

    using Write = std::pair<std::uint64_t, std::uint64_t>;
    std::vector<Write> writes; ///< to the GPU's registers
    std::vector<wire::EventRecord> events;
    std::size_t count(wire::Event type) const;

  private:
    bool is_done_ = false; ///< the test's code
};

/// For tests whose code runs inside the firmware.
struct Inside : testing::Test {
    void run(std::function<void()> body) {
        graphics.emplace(std::move(body));
        set_up(*graphics);
        graphics->run();
    }
    /// What the host prepares before.
    std::function<void(Graphics&)> set_up = [](Graphics&) {};
    std::optional<Graphics> graphics;
};

} // namespace graphics_test
