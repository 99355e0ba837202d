#pragma once
// A sink with several channels that has outputs and buffer pools as well, arranged in the same way.

#include "pellum/filters/CMultiSink.h"

class CMultiFilter : public CMultiSink {
  public:
    CMultiFilter(const char* name, CObject* parent, int priority, std::size_t inchannels,
                 std::size_t outchannels, std::size_t inports, std::size_t outports,
                 std::size_t portInputs, std::size_t portOutputs, std::size_t portBuffPools);

    // For other tasks, as BindInput().
    virtual int BindOutput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe);
    virtual int BindBufferPool(std::size_t channel, std::size_t port, std::size_t pin,
                               CBufferPool* pool);

    using CObject::Info;
    int Info() const override;

  protected:
    const Pins out_, pools_;
};
