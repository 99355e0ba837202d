#pragma once
// A host and a GPU as small as tests of the firmware's core can do with.

#include "chip/devices/wrapper.h"
#include "chip/host/korvo_services.h"
#include "chip/native/machine.h"
#include "graphics/board.h"
#include "graphics/core/shared.h"
#include "graphics/registers.h"

#include <functional>
#include <gmock/gmock.h>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace graphics_test {

using namespace graphics;

/// Registers that read back, unless somebody answers for them. Remembers what was written.
class RegisterBlock : public chip::Device {
  public:
    using Write = std::pair<std::uint64_t, std::uint64_t>;

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    std::uint64_t& operator[](std::uint64_t offset) { return values_[offset]; }

    /// What the hardware does when a register is written.
    void on_write(std::uint64_t offset, std::function<void(std::uint64_t value)> action) {
        actions_[offset] = std::move(action);
    }
    /// Bits that the hardware clears at once.
    void clears_itself(std::uint64_t offset) {
        on_write(offset, [this, offset](std::uint64_t) { values_[offset] = 0; });
    }
    std::vector<Write> writes;

  private:
    std::map<std::uint64_t, std::uint64_t> values_;
    std::map<std::uint64_t, std::function<void(std::uint64_t)>> actions_;
};

/// Everything that the host shares with the firmware, in one piece of memory.
class Graphics {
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
        return static_cast<T*>(allocate(sizeof(T) * count));
    }
    std::byte* make_page() { return make<std::byte>(wire::host_page); }
    /// Where the firmware finds it.
    std::uint64_t address_of(const void* data) const;
    std::uint64_t physical_of(const void* data) const;
    template <typename Record>
    void make_ring(wire::Ring<Record>& ring, std::size_t count = wire::ring_size) {
        ring.control.address = address_of(make<wire::RingControl>());
        ring.records.address = address_of(make<Record>(count));
    }
    /// The host's view of what a pointer of a record names.
    template <typename T>
    T* view(const wire::Pointer<T>& pointer) const {
        return reinterpret_cast<T*>(view(pointer.address));
    }
    std::byte* view(std::uint64_t address) const;

    void send(wire::HostMessage::Type type, std::uint64_t content = 0);
    /// Lets the firmware run for so many microseconds.
    void run_for(std::uint64_t microseconds);
    /// How often the firmware has said that there is something to read.
    unsigned notifications = 0;
    /// Lines of the log since the last call, all contexts after each other.
    std::vector<std::string> log();
    /// Waits for the end.
    std::string last_words();

    chip::Machine machine;
    chip::Wrapper wrapper;
    chip::KorvoHost host;
    chip::KorvoServices services{machine, host};
    RegisterBlock power_manager, gpu, temperature, power_block, initialisation, interrupt_block;

    chip::SharedMemory memory;
    wire::InitHeader* header;
    wire::InitRecord* record;
    wire::FirmwareArea* area;
    wire::MapRequestRing* map_requests;
    wire::HostConfig* config;
    wire::PowerRecord* power;
    wire::FirmwareStatus* status;

    /// Puts an entry into one of the host's queues.
    template <typename Record>
    void queue(wire::Ring<Record>& ring, const Record& entry) {
        wire::RingControl& control = *view(ring.control);
        view(ring.records)[control.write] = entry;
        control.write = wire::next_index(control.write);
    }
    void kick(std::uint32_t queue = 0) { send(wire::HostMessage::Type::kick, queue); }

  private:
    void* allocate(std::size_t size);
    void set_up_record();
    void set_up_config();

    std::size_t used_ = 0;
    bool is_done_ = false; ///< the test's code
};

/// For tests whose code runs inside the firmware.
struct Inside : testing::Test {
    void run(std::function<void()> body) {
        graphics.emplace(std::move(body));
        graphics->config->performance_states = 6;
        set_up(*graphics);
        graphics->run();
    }
    /// What the host prepares before.
    std::function<void(Graphics&)> set_up = [](Graphics&) {};
    std::optional<Graphics> graphics;
};

} // namespace graphics_test
