#include "pellum/filters/CMultiSink.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

CMultiSink::CMultiSink(const char* name, CObject* parent, int priority, const Pins& in,
                       std::size_t outputs, std::size_t buffPools)
    : CIOObject(name, parent, priority, in.total(), outputs, buffPools), in_(in) {
    ChannelsCreate(in.channels);
}

int CMultiSink::BindInput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) {
    PELLUM_CHECK(PRE, task_ != 0, return -1);
    PELLUM_CHECK_TEXT(PRE, "channel < inchannels", channel < in_.channels, return -1);
    PELLUM_CHECK_TEXT(PRE, "port < inports", port < in_.ports, return -1);
    PELLUM_CHECK_TEXT(PRE, "pin < portInputs", pin < in_.pins, return -1);
    return Bind(IOObjectOpcode::bind_input, InputPinIndex(channel, port, pin), pipe);
}

int CMultiSink::ChannelSwitch(IOObjectOpcode opcode, std::size_t channel, int timeout) {
    PELLUM_CHECK_TEXT(PRE, "channel < inchannels", channel < in_.channels, return -1);
    return Request(opcode, {channel, in_.index(channel, 0, 0), in_.per_channel()}, timeout);
}

int CMultiSink::ChannelStart(std::size_t channel) {
    return ChannelSwitch(IOObjectOpcode::channel_start, channel, PELLUM_FOR_EVER);
}

int CMultiSink::ChannelStop(std::size_t channel, int timeout) {
    const int rc = ChannelSwitch(IOObjectOpcode::channel_stop, channel, timeout);
    if (rc == 0) return rc;
    PELLUM_WARNING(debugLevel_, "%s [ch %zu]: ChannelStop timed out!", NameGet(), channel);
    Info(CLogger::Log);
    return rc;
}

std::size_t CMultiSink::InputPinIndex(std::size_t channel, std::size_t port,
                                      std::size_t pin) const {
    return in_.index(channel, port, pin);
}
std::size_t CMultiSink::InputPinChannel(std::size_t index) const {
    return index / in_.per_channel();
}
std::size_t CMultiSink::InputPinPort(std::size_t index) const {
    return index % in_.per_channel() / in_.pins;
}

int CMultiSink::Info() const {
    const PellumPrinter print = Outputter();
    CIOObject::Info();
    print("  IN Channels = %zu\n", in_.channels);
    print("    Max ports = %zu\n", in_.ports);
    return print("    Max inputs = %zu\n", in_.pins);
}
