#include "pellum/filters/CFilter.h"

#include "pellum/check.h"

int CFilter::BindInput(std::size_t pin, CPipe* pipe) {
    PELLUM_CHECK(PRE, task_ != (TASK)0, return -1);
    PELLUM_CHECK_TEXT(PRE, "pin < inputs", pin < inputPipe_.size(), return -1);
    return Bind(IOObjectOpcode::bind_input, pin, pipe);
}

int CFilter::BindOutput(std::size_t pin, CPipe* pipe) {
    PELLUM_CHECK(PRE, task_ != (TASK)0, return -1);
    PELLUM_CHECK_TEXT(PRE, "pin < outputs", pin < outputPipe_.size(), return -1);
    return Bind(IOObjectOpcode::bind_output, pin, pipe);
}

int CFilter::BindBufferPool(std::size_t pin, CBufferPool* pool) {
    PELLUM_CHECK(PRE, task_ != (TASK)0, return -1);
    PELLUM_CHECK_TEXT(PRE, "pin < buffPools", pin < buffPool_.size(), return -1);
    return Bind(IOObjectOpcode::bind_buffer_pool, pin, pool);
}
