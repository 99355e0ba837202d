#include "alwayson/proximity/VL62L0Bus.h"

#include "alwayson/proximity/log.h"

#include <utility>

namespace {

constexpr BusOperation completion_steps[] = {
    BusOperation::with_value(BusOperation::address_to_read, vl62l0::interrupt_status),
    BusOperation::reading(1),
    BusOperation::with_value(BusOperation::address_to_read, vl62l0::results),
    BusOperation::reading(vl62l0::results_size),
    BusOperation::with_value(BusOperation::address_to_read, vl62l0::channel_weight),
    BusOperation::reading(2),
};

} // namespace

bool VL62L0Bus::open(const OSPRYBoard& board) {
    constexpr std::size_t bus = 0, plain_block_size = 256;
    pin_ = board.pin(OSPRYBoard::proximity_pin);
    pulse_.emplace(pin_);
    if (board.busKind(bus) == OSPRYBoard::BusKind::script) {
        device_ = &script_.emplace(board.scriptBus(bus), vl62l0::address_byte, board.kind1Address(),
                                   board.kind1Bus(), pin_);
    } else {
        device_ = &plain_.emplace(board.i2cController(bus), vl62l0::address_byte, 0);
        block_size_ = plain_block_size;
    }
    return device_->open() == OSPRY_OK;
}

template <typename Bytes, typename Transfer>
OSPRYResult VL62L0Bus::inBlocks(const char* what, std::uint8_t first, Bytes data,
                                Transfer transfer) {
    const kor_lock_guard guard(lock_);
    const std::size_t step = block_size_ != 0 ? block_size_ : data.size();
    for (std::size_t done = 0; done < data.size(); done += step) {
        const auto number = static_cast<unsigned>(first + done);
        const Bytes block = data.subspan(done, std::min(step, data.size() - done));
        if (const OSPRYResult result = (device_->*transfer)(number, block)) {
            QUENTI_LOG(error, "i2c %s to register %u returned error 0x%X", what, number, result);
            return result;
        }
    }
    return OSPRY_OK;
}

OSPRYResult VL62L0Bus::read(std::uint8_t first, std::span<std::byte> data) {
    return inBlocks("read", first, data, &BusDevice::readRegister);
}

OSPRYResult VL62L0Bus::write(std::uint8_t first, OSPRYBytes data) {
    return inBlocks("write", first, data, &BusDevice::writeRegister);
}

// --- the interrupt ----------------------------------------------------------------------------

void VL62L0Bus::attach(RunLoop* loop, RunLoopEventSource::Handler handler, void* context) {
    interrupt_.init(handler, context);
    interrupt_.setPin(pin_);
    interrupt_.setDefaultConfig();
    loop->addEventSource(&interrupt_);
    if (!script_) return;
    const auto signal = [](void* source) { static_cast<RunLoopEventSource*>(source)->signal(); };
    script_->armPinTrigger(false);
    script_->startScript({.steps = completion_steps,
                          .completion = {signal, static_cast<RunLoopEventSource*>(&interrupt_)},
                          .onPin = true});
    script_->disableScript();
}

void VL62L0Bus::enableInterrupt() {
    if (!script_) return interrupt_.enable();
    // What a stray pulse on the pin has fetched is no scan's.
    while (script_->runScriptRead({})) {
    }
    interrupt_.clearPending();
    script_->kickScript();
    script_->enableScript();
}

void VL62L0Bus::disableInterrupt() { script_ ? script_->disableScript() : interrupt_.disable(); }

bool VL62L0Bus::readCompletion(Completion& completion, std::uint64_t& time) {
    if (script_) {
        std::uint64_t ticks = 0;
        const bool has_run = script_->runScriptRead(OSPRY_room_of(completion), &ticks);
        time = has_run ? OSPRY_ticks_to_us(ticks) : OSPRY_get_current_timestamp();
        return has_run;
    }
    time = interrupt_.timestamp;
    if (read(vl62l0::interrupt_status, OSPRY_room_of(completion.status)) != OSPRY_OK) return false;
    return !(completion.status & vl62l0::has_results) ||
           (read(vl62l0::results, OSPRY_room_of(completion.results)) == OSPRY_OK &&
            read(vl62l0::channel_weight, OSPRY_room_of(completion).last(2)) == OSPRY_OK);
}

// --- the reference pulse ----------------------------------------------------------------------

OSPRYResult VL62L0Bus::configurePin(std::uint32_t mode) const {
    return OSPRY_gpio_controller_for(pin_).configure(OSPRY_gpio_pin_index(pin_),
                                                     mode | kor_gpio::keep_pull);
}

OSPRYResult VL62L0Bus::takePin() { return configurePin(kor_gpio::output); }

void VL62L0Bus::releasePin() { configurePin(script_ ? kor_gpio::function_1 : kor_gpio::input); }

void VL62L0Bus::ReferencePulse::collect() {
    if (__atomic_exchange_n(&ended_.pending, 0, __ATOMIC_ACQUIRE))
        finish(source_.began_at, source_.ended_at);
}

float VL62L0Bus::pulseLength() {
    std::uint32_t ticks = 0;
    pulse_->collect();
    pulse_->elapsed(&ticks);
    return static_cast<float>(ticks) / dev_timing_source::clock;
}
