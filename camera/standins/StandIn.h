#pragma once
// A filter that only keeps a place in the graph. It has the pins of the real one and a task of its
// own, takes every command and releases every buffer. It posts nothing and keeps no address.
//
//     class CPDAF final : public camera::StandIn<CMultiFilter> { ... };
//
// Whatever a command's Answer<> asks for comes back as zeros; memory behind a pointer stays as it
// is. A stand-in that has to say more overrides Answer().

#include "pellum/buffers/CBuffer.h"
#include "pellum/filters/CIOObject.h"

#include <cstring>
#include <span>

namespace camera {

template <typename Base>
class StandIn : public Base {
  public:
    struct Received {
        std::size_t commands = 0, messages = 0, buffers = 0;
    };

    /// The arguments are those of the base's constructor.
    template <typename... Arguments>
    explicit StandIn(const Arguments&... arguments) : Base(arguments...) {
        this->Spawn(stack_size, 0, nullptr, true);
    }

    const Received& ReceivedGet() const { return received_; }

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override {
        ++received_.commands;
        if (!Answer(opcode, size, arguments)) std::memset(arguments, 0, size);
        return 0;
    }
    void DataProcessor(std::size_t, std::size_t, void*) override { ++received_.messages; }
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override {
        ++received_.messages;
        Acknowledge(pin, {buffers, count}, {static_cast<const std::byte*>(extra), size});
        for (CBuffer* const buffer : std::span(buffers, count)) {
            if (buffer == nullptr) continue;
            ++received_.buffers;
            buffer->Release();
        }
    }

    using CObject::Info;
    int Info() const override {
        Base::Info();
        return this->Outputter()("  Stand-in: commands = %zu, messages = %zu, buffers = %zu\n",
                                 received_.commands, received_.messages, received_.buffers);
    }

  protected:
    /// Runs a command that the stand-in knows. False: it doesn't.
    virtual bool Answer(std::size_t /*opcode*/, std::size_t /*size*/, void* /*arguments*/) {
        return false;
    }
    /// Answer() from a table of handlers.
    template <typename Table>
    bool Dispatch(const Table& handlers, std::size_t opcode, std::size_t size, void* arguments) {
        const auto handler = handlers[opcode];
        if (handler != nullptr) handler(static_cast<CIOObject*>(this), opcode, size, arguments);
        return handler != nullptr;
    }
    /// Sees a message before its buffers are released: for senders that wait for a semaphore in it.
    virtual void Acknowledge(std::size_t /*pin*/, std::span<CBuffer* const> /*buffers*/,
                             std::span<const std::byte> /*extra*/) {}

  private:
    static constexpr std::size_t stack_size = 1024;
    Received received_;
};

} // namespace camera
