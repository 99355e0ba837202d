#include "neural/softwareEngine/ops/OpReduce.h"

#include "neural/softwareEngine/CNexoSwEngineMaster.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace swe {

namespace {

using Coordinate = std::uint32_t[CQelTensor::maxDims];
using Node = sSweProfileNodeDesc;

void require(bool holds, const char* message) {
    if (!holds) CLogger::Error("MSG: ", __FILE__, __LINE__, "%s", message);
    PELLUM_CHECK_TEXT(ASSERT, message, holds);
}

/// Where the line along `axis` begins that goes through `at`; with no such axis, the element.
std::byte* element(const CQelTensor& tensor, const Coordinate& at,
                   std::uint32_t axis = CQelTensor::maxDims) {
    std::size_t offset = 0;
    for (std::uint32_t i = 0; i < tensor.dims; ++i)
        if (i != axis) offset += std::size_t{at[i]} * tensor.stride[i];
    return static_cast<std::byte*>(tensor.data) + offset;
}

/// Dimension 0 runs fastest. False behind the last element.
bool step(const CQelTensor& tensor, Coordinate& at) {
    for (std::uint32_t i = 0; i < tensor.dims; ++i) {
        if (++at[i] < tensor.size[i]) return true;
        at[i] = 0;
    }
    return false;
}

template <typename In>
std::uint32_t position_of_largest(const std::byte* line, std::uint32_t count, std::size_t stride) {
    In largest{};
    std::uint32_t position = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        In value;
        std::memcpy(&value, line + i * stride, sizeof(value));
        if (i != 0 && !(value > largest)) continue;
        largest = value;
        position = i;
    }
    return position;
}

template <typename In, typename Out>
void ArgmaxOp(const CQelTensor& input, const CQelTensor& output, std::uint32_t axes) {
    CProfileUtility& profiler = CNexoSwEngineMaster::Profiler();
    profiler.startNode(Node::whole);
    require(input.stride[axes] % sizeof(In) == 0, "reduce stride not a multiple of base type size");
    PELLUM_CHECK_TEXT(PRE, "axes < outputDim", axes < output.dims);

    profiler.startNode(Node::outer_loop);
    Coordinate at = {};
    const bool has_elements = std::count(output.size, output.size + output.dims, 0u) == 0;
    for (bool more = has_elements; more; more = step(output, at)) {
        profiler.startNode(Node::inner_loop);
        const auto position = static_cast<Out>(position_of_largest<In>(
            element(input, at, axes), input.size[axes], input.stride[axes]));
        profiler.stopNode(Node::inner_loop);
        std::memcpy(element(output, at), &position, sizeof(position));
    }
    profiler.stopNode(Node::outer_loop);
    profiler.stopNode(Node::whole);
}

struct Variant {
    CQelTensor::Type input, output;
    void (*run)(const CQelTensor& input, const CQelTensor& output, std::uint32_t axis);
};
constexpr Variant variants[] = {
    {CQelTensor::int8, CQelTensor::uint32, ArgmaxOp<signed char, unsigned int>},
    {CQelTensor::uint8, CQelTensor::uint32, ArgmaxOp<unsigned char, unsigned int>},
    {CQelTensor::uint32, CQelTensor::uint32, ArgmaxOp<unsigned int, unsigned int>},
    {CQelTensor::float32, CQelTensor::float32, ArgmaxOp<float, float>},
};

} // namespace

int OpReduce::Compute(const JobConfig& req) {
    PELLUM_CHECK(PRE, req.numTensors == 2);
    PELLUM_CHECK_TEXT(PRE, "i < (16)", req.input.dims <= CQelTensor::maxDims);
    require(req.parameters->numAxes == 1, "Reduce operaation only on 1 axes");
    require(req.parameters->axis < req.input.dims, "Invalid axes");
    require(req.input.dims == req.output.dims, "input/output dimension should be equal");
    const auto* const variant = std::ranges::find_if(variants, [&](const Variant& it) {
        return it.input == req.input.type && it.output == req.output.type;
    });
    require(variant != std::end(variants), "unsuppoorted reduce data types");
    variant->run(req.input, req.output, req.parameters->axis);
    return 0;
}

} // namespace swe
