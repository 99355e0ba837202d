#pragma once
// An IO object whose inputs are arranged by channel, port and pin. A channel is one camera's
// stream; each is started and stopped by itself, and its inputs are processed while both it and the
// object are started.

#include "pellum/filters/CIOObject.h"

class CMultiSink : public CIOObject {
  public:
    CMultiSink(const char* name, CObject* parent, int priority, std::size_t inchannels,
               std::size_t inports, std::size_t portInputs)
        : CMultiSink(name, parent, priority, {inchannels, inports, portInputs}, 0, 0) {}

    // For other tasks; they wait until the object's task has done it, and answer 0.
    virtual int BindInput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe);
    virtual int ChannelStart(std::size_t channel);
    /// -1 when the object hasn't done it in time, which is logged.
    virtual int ChannelStop(std::size_t channel, int timeout = PELLUM_FOR_EVER);

    // From and to the number under which a handler knows an input.
    virtual std::size_t InputPinIndex(std::size_t channel, std::size_t port, std::size_t pin) const;
    virtual std::size_t InputPinChannel(std::size_t index) const;
    virtual std::size_t InputPinPort(std::size_t index) const;

    using CObject::Info;
    int Info() const override;

  protected:
    struct Pins {
        std::size_t channels, ports, pins;
        std::size_t per_channel() const { return ports * pins; }
        std::size_t total() const { return channels * per_channel(); }
        std::size_t index(std::size_t channel, std::size_t port, std::size_t pin) const {
            return (channel * ports + port) * pins + pin;
        }
    };
    CMultiSink(const char* name, CObject* parent, int priority, const Pins& in, std::size_t outputs,
               std::size_t buffPools);

    const Pins in_;

  private:
    int ChannelSwitch(IOObjectOpcode opcode, std::size_t channel, int timeout);
};
