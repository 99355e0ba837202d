#pragma once
// The SPMI controller with its bus, as the ISP sees it: master 0. Requests wait in a queue and take
// the time of their bits. Each gets a response, or a fault where no slave answers.

#include "chip/coprocessor.h"
#include "chip/devices/core/register_memory.h"

#include <array>
#include <deque>
#include <functional>
#include <map>

namespace chip {

/// Byte registers behind an address that counts on by itself, unless a chip knows better.
class SpmiSlave {
  public:
    virtual ~SpmiSlave() = default;
    virtual void read(std::uint16_t address, std::span<std::uint8_t> bytes);
    virtual void write(std::uint16_t address, std::span<const std::uint8_t> bytes);
    std::uint8_t& operator[](std::uint16_t address) { return values_[address]; }

  private:
    std::map<std::uint16_t, std::uint8_t> values_;
};

class Spmi final : public Device, private Alarm {
  public:
    /// The host tells the firmware where the two blocks are. These places are placeholders.
    static constexpr std::uint32_t usual_configuration = 0xfb710000, usual_base = 0xfb720000;
    static constexpr unsigned response_vector = 192, fault_vector = 196;

    Spmi(Coprocessor& coprocessor, Line& interrupt,
         std::uint64_t configuration = usual_configuration, std::uint64_t base = usual_base);
    ~Spmi() override { clock_.set_alarm(*this, Clock::never); }

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    /// Null: nobody answers there any more.
    void connect(unsigned id, SpmiSlave* slave) { slaves_.at(id) = slave; }
    /// For a slave's interrupts.
    void raise(unsigned vector);

    struct Request {
        std::uint32_t header = 0;
        std::vector<std::uint8_t> payload = {};
    };
    void listen(std::function<void(const Request&)> listener) { listener_ = std::move(listener); }
    /// So far.
    std::size_t requests() const { return requests_; }

    // --- what can go wrong ---
    /// The extension goes with a fault of type 0.
    void report_fault(std::uint32_t word, std::uint32_t extension = 0);
    /// A response that nobody has asked for.
    void respond(std::uint32_t header, std::span<const std::uint8_t> data = {});
    /// The next requests are carried out, but get no response.
    void lose_responses(unsigned count) { lost_responses_ = count; }
    /// The next request to start ends so much later.
    void delay_next_response(std::uint64_t ticks) { delay_ = ticks; }
    bool queue_stays_full = false;

  private:
    void push(std::uint32_t word);
    std::uint32_t queue_status() const;
    std::uint32_t fault_status() const;
    void clear_queues();
    void ring() override;
    void run(const Request& request);
    void update();

    Clock& clock_;
    Line& interrupt_;
    RegisterMemory configuration_{"SPMI configuration", 0x100};
    RegisterMemory registers_{"SPMI controller", 0x1000};
    std::array<SpmiSlave*, 16> slaves_ = {};
    std::array<SpmiSlave, 4> masters_;
    std::function<void(const Request&)> listener_;

    std::deque<Request> queue_; ///< the last may lack some of its payload
    bool busy_ = false;
    std::deque<std::uint32_t> responses_;
    std::deque<std::vector<std::uint32_t>> faults_; ///< what is left of each, last word first
    std::size_t requests_ = 0;
    unsigned lost_responses_ = 0;
    std::uint64_t delay_ = 0;
};

} // namespace chip
