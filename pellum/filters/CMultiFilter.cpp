#include "pellum/filters/CMultiFilter.h"

#include "pellum/check.h"

CMultiFilter::CMultiFilter(const char* name, CObject* parent, int priority, std::size_t inchannels,
                           std::size_t outchannels, std::size_t inports, std::size_t outports,
                           std::size_t portInputs, std::size_t portOutputs,
                           std::size_t portBuffPools)
    : CMultiSink(name, parent, priority, {inchannels, inports, portInputs},
                 outchannels * outports * portOutputs, outchannels * outports * portBuffPools),
      out_{outchannels, outports, portOutputs}, pools_{outchannels, outports, portBuffPools} {}

int CMultiFilter::BindOutput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) {
    PELLUM_CHECK(PRE, task_ != 0, return -1);
    PELLUM_CHECK_TEXT(PRE, "channel < outchannels", channel < out_.channels, return -1);
    PELLUM_CHECK_TEXT(PRE, "port < outports", port < out_.ports, return -1);
    PELLUM_CHECK_TEXT(PRE, "pin < portOutputs", pin < out_.pins, return -1);
    return Bind(IOObjectOpcode::bind_output, out_.index(channel, port, pin), pipe);
}

int CMultiFilter::BindBufferPool(std::size_t channel, std::size_t port, std::size_t pin,
                                 CBufferPool* pool) {
    PELLUM_CHECK(PRE, task_ != 0, return -1);
    PELLUM_CHECK_TEXT(PRE, "channel < outchannels", channel < pools_.channels, return -1);
    PELLUM_CHECK_TEXT(PRE, "port < outports", port < pools_.ports, return -1);
    PELLUM_CHECK_TEXT(PRE, "pin < portBuffPools", pin < pools_.pins, return -1);
    return Bind(IOObjectOpcode::bind_buffer_pool, pools_.index(channel, port, pin), pool);
}

int CMultiFilter::Info() const {
    const PellumPrinter print = Outputter();
    CMultiSink::Info();
    print("  OUT Channels = %zu\n", out_.channels);
    print("    Max ports = %zu\n", out_.ports);
    print("    Max outputs = %zu\n", out_.pins);
    return print("    Max buffer pools = %zu\n", pools_.pins);
}
