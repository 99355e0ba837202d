#pragma once
// What a job of the software engine is to do.

#include <cstdint>

struct CQelTensor {
    static constexpr std::uint32_t maxDims = 16;
    enum Type : std::uint16_t { uint8 = 0, uint32 = 2, int8 = 4, float32 = 9 };

    void* data;
    Type type;
    std::uint32_t dims;
    std::uint32_t size[maxDims];
    std::uint32_t stride[maxDims]; ///< bytes
};

namespace swe {

enum Operation : std::uint32_t { reduce = 1 };

struct ReduceParameters {
    std::uint32_t numAxes;
    std::uint32_t axis;
};

/// All that it points to is the job's until the callback.
struct JobConfig {
    /// On a worker's task. The status is -1 when the job hasn't run.
    using Callback = void (*)(int status, void* result, void* first, void* second);

    std::uint32_t id = 0; ///< the job's place in the pool
    void* result = nullptr;
    Callback callback = nullptr;
    void* arguments[2] = {};
    Operation operation = reduce;
    const ReduceParameters* parameters = nullptr;
    std::uint32_t numTensors = 0;
    CQelTensor input = {}, output = {};
};

} // namespace swe
