// The process of a coprocessor: a machine whose devices and whose host are in another.

#include "chip/native/process.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <unistd.h>

namespace chip {

using namespace process_link;

namespace {

// The two processes take turns on one socket: each says one word and then listens. While this side
// waits for an answer the host may send requests of its own, so ask and serve can nest inside one
// another. Code that says a word without listening next, or listens twice, would put the two out
// of step.
class Server {
  public:
    explicit Server(Machine::Firmware firmware) : machine_(std::move(firmware), Starts::again) {
        for (Timer& timer : timers_)
            machine_.connect_timer(timer.number, timer);
    }

    [[noreturn]] void run() {
        // The host speaks first. After that, each answer goes out in the same step that waits for
        // the next request.
        for (Word word = listen();;)
            word = say_and_listen({Kind::answer, serve(word)});
    }

  private:
    struct Registers final : Device {
        Registers(Server& it, std::uint64_t address) : server(it), base(address) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
            return server.ask({Kind::read, base + offset, bytes}).value.low;
        }
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
            server.ask({Kind::write, base + offset, bytes, {value, 0}});
        }
        Word128 read128(std::uint64_t offset) override {
            return server.ask({Kind::read, base + offset, sizeof(Word128)}).value;
        }
        void write128(std::uint64_t offset, Word128 value) override {
            server.ask({Kind::write, base + offset, sizeof(Word128), value});
        }
        Server& server;
        const std::uint64_t base;
    };
    struct Timer final : Line {
        Timer(Server& it, unsigned its_number) : server(it), number(its_number) {}
        void set(bool level) override { server.ask({Kind::timer, number, level}); }
        Server& server;
        const unsigned number;
    };

    Word listen() {
        Word word;
        // When nothing more can be heard, the process ends here with status 0. _exit runs no
        // destructors, so the firmware is left wherever it was.
        if (!hear(socket_file, word)) _exit(0);
        // Requests and answers both bring the levels of the interrupt lines, so these are up to
        // date before the firmware goes on.
        machine_.irq().set(word.irq);
        machine_.fiq().set(word.fiq);
        return word;
    }
    /// The host may want something before it answers.
    Word ask(Word word) {
        // Makes the loop at the end of serve return once the current pause is over.
        has_asked_ = true;
        for (;;) {
            word = say_and_listen(word);
            if (word.kind == Kind::answer) return word;
            // A request that comes in place of the answer is served at once, and its result
            // becomes the next word said.
            word = {Kind::answer, serve(word)};
        }
    }
    Word say_and_listen(Word word) {
        word.now = machine_.now();
        word.stopped = machine_.stopped();
        say(socket_file, word);
        return listen();
    }

    std::uint64_t serve(const Word& word) {
        switch (word.kind) {
        case Kind::attach:
            // A deque keeps its elements in place as it grows at the end, so references to earlier
            // devices stay good.
            machine_.attach(word.address, word.size, devices_.emplace_back(*this, word.address));
            return 0;
        case Kind::share:
            return machine_.share({memory_ + word.address, 0, word.size}).address;
        case Kind::take_back:
            machine_.take_back({nullptr, word.address, 0});
            return 0;
        case Kind::copy: {
            const std::span bytes = machine_.memory(word.address, word.size);
            std::ranges::copy(bytes, memory_ + word.value.low);
            return !bytes.empty();
        }
        case Kind::start:
            machine_.start(word.address);
            return 0;
        default:
            if (machine_.stopped()) return 0;
            has_asked_ = false;
            // Here the address is a time to run to. The firmware gets at least one pause even if
            // that time has passed.
            do
                machine_.pause();
            while (!has_asked_ && !machine_.stopped() && machine_.now() < word.address);
            if (machine_.stopped())
                std::fprintf(stderr, "a firmware has stopped: %s\n", machine_.stop_text().c_str());
            return 0;
        }
    }

    Machine machine_;
    std::byte* const memory_ = map_memory(memory_file);
    std::deque<Registers> devices_;
    Timer timers_[2] = {{*this, 0}, {*this, 1}};
    bool has_asked_ = false; ///< then the host may have something for it
};

} // namespace

int serve_host(Machine::Firmware firmware) { Server(std::move(firmware)).run(); }

} // namespace chip
