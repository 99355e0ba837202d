#include "camera/filters/DCN/CKvzDebugUtils.h"

#include "arch/tag.h"
#include "camera/common/BufferDiff.h"
#include "camera/common/CDebugUtility.h"

#include <cstring>
#include <memory>
#include <new>

namespace {
constexpr int debug_level = 50, compare_level = 255;
}

CKvzNetworkTest::CKvzNetworkTest(std::uint32_t netId) : link_(arch::tag("net0"), {netId}) {}

int CKvzNetworkTest::init() {
    if (link_.Load() != 0) return -1;
    const sNexoProgramDescription& desc = link_.mInfo[0].desc;
    // The client puts the program before the buffers.
    if (desc.numIoBuffers >= maxNexoIpcBufMsg) {
        PELLUM_ERROR(debug_level, "%d buffers are too many for a message", desc.numIoBuffers);
        return -1;
    }
    std::size_t inputFound = 0, outputFound = 0;
    NeuralLink::Request requests[maxNexoIpcBufMsg];
    for (std::size_t j = 0; j < desc.numIoBuffers; ++j) {
        const sCQelBufferDescriptor& it = desc.iobufs[j];
        if (it.type == eCQelBufferDescriptorType_InputBuffer) input_ = j, ++inputFound;
        if (it.type == eCQelBufferDescriptorType_OutputBuffer) output_ = j, ++outputFound;
        requests[j] = {&buffers_[j], it.size};
    }
    if (inputFound != 1 || outputFound != 1) {
        PELLUM_ERROR(debug_level, "The network has %zu inputs and %zu outputs", inputFound,
                     outputFound);
        return -1;
    }
    PELLUM_MESSAGE(debug_level, "Input Found  %d sz %d", static_cast<int>(input_),
                   static_cast<int>(desc.iobufs[input_].size));
    PELLUM_MESSAGE(debug_level, "Output Found %d sz %d", static_cast<int>(output_),
                   static_cast<int>(desc.iobufs[output_].size));
    if (link_.Allocate({requests, desc.numIoBuffers}) != 0) return -1;
    PELLUM_MESSAGE(debug_level, "ipcMem %p %zu", link_.Memory().data,
                   static_cast<std::size_t>(link_.Memory().size));
    return 0;
}

int CKvzNetworkTest::execute(const Param& param) {
    const sNexoProgramDescription& desc = link_.mInfo[0].desc;
    const std::size_t size = desc.iobufs[output_].size;
    if (param.input.size() < desc.iobufs[input_].size || param.expected.size() > size) {
        PELLUM_ERROR(debug_level, "The network's buffers aren't those of the test");
        return -1;
    }
    // The host's file takes its time, and the link may go meanwhile.
    const std::unique_ptr<std::byte[]> output(new (std::nothrow) std::byte[size]);
    if (!output) return -1;
    {
        const NeuralLink::Use use(link_);
        if (!use) return -1;
        std::memcpy(reinterpret_cast<void*>(buffers_[input_]), param.input.data(),
                    desc.iobufs[input_].size);
    }
    switch (link_.Run(0, {buffers_, desc.numIoBuffers}, 0, 0)) {
    case NeuralLink::Answer::done:
        CLogger::Print("Network done\n");
        break;
    case NeuralLink::Answer::gone:
        CLogger::Print("IPC released\n");
        return -1;
    case NeuralLink::Answer::silent:
        PELLUM_ERROR(debug_level, "The network doesn't answer");
        link_.Abandon();
        return -1;
    }
    {
        const NeuralLink::Use use(link_);
        if (!use) return -1;
        std::memcpy(output.get(), reinterpret_cast<const void*>(buffers_[output_]), size);
    }
    sBufferDiffStat stat;
    BufferDiff(output.get(), param.expected.data(), param.expected.size(), 1, param.expected.size(),
               stat, compare_level);
    if (CDebugUtility::instance != nullptr)
        CDebugUtility::instance->fileWrite(output.get(), size, "output.raw");
    return 0;
}

int CKvzNetworkTest::verifyNet(const Param& param) {
    const std::unique_ptr<CKvzNetworkTest> test(new (std::nothrow) CKvzNetworkTest(param.netId));
    if (!test || test->init() != 0) return -1;
    const int rc = test->execute(param);
    test->link_.Release();
    return rc;
}

void kvzMemCount(std::uint64_t& total, const char* name, std::uint64_t bytes) {
    CLogger::Log("[mem] %s, %zu\n", name, static_cast<std::size_t>(bytes));
    total += bytes;
}
