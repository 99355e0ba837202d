// What a filter's typed commands cost beside the framework's plain ones. It runs where one
// instruction takes a nanosecond, and so counts instructions by the clock.

#include "arch/mmio.h"
#include "arch/processor.h"
#include "camera/bases/CAEBase.h"
#include "camera/bases/bench/results.h"
#include "pellum/memory/heap.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/pools.h"

#include <new>

extern "C" std::byte __heap_start[], __heap_end[];

namespace {

constexpr int urgent = 20;

template <typename Round>
void measure(Operation operation, Round round) {
    constexpr unsigned rounds = 10'000;
    const std::uint64_t start = arch::counter();
    for (unsigned i = 0; i < rounds; ++i)
        round();
    const std::uint64_t ticks = arch::counter() - start;
    arch::write32(results_address + 4 * operation,
                  static_cast<std::uint32_t>(ticks * 1'000'000 /
                                             (arch::counter_frequency() / 10'000) / rounds));
}

/// Does as little as an object can.
struct Plain final : CMultiFilter {
    Plain() : CMultiFilter("PLAIN", CRoot::Instance(), urgent, 1, 1, 1, 1, 1, 1, 1) {
        Spawn(1024, 0, nullptr, true);
    }
    int CmdProcessor(std::size_t, std::size_t, std::size_t, void* arguments) override {
        static_cast<std::byte*>(arguments)[0] = std::byte{1};
        return 0;
    }
};

struct Exposure final : CAEBase {
    Exposure() : CAEBase("AE", CRoot::Instance(), urgent, 1) { Spawn(1024, 0, nullptr, true); }

    void CmdExposureBiasSet(const camera::ChannelHead&, std::uint16_t value, std::uint32_t) {
        bias = value;
    }
    void CmdExposureBiasGet(const camera::ChannelHead&, std::uint16_t& value) { value = bias; }

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override {
        static constexpr camera::Handlers<18> handlers{
            ae_command::ExposureBiasSet.on<&Exposure::CmdExposureBiasSet>(),
            ae_command::ExposureBiasGet.on<&Exposure::CmdExposureBiasGet>(),
        };
        const bool now = camera::load<camera::ChannelHead>(arguments).now;
        return commands_.Process(now, opcode, size, arguments, handlers[opcode]);
    }
    std::uint16_t bias = 0;
};

} // namespace

void firmware_main(std::uint64_t) {
    BSP_heap_init(__heap_start, static_cast<std::size_t>(__heap_end - __heap_start));
    pellum::start_pools(nullptr);
    auto* const plain = new (std::nothrow) Plain;
    auto* const exposure = new (std::nothrow) Exposure;
    measure(plain_command, [&] {
        constexpr std::uint64_t arguments[3] = {};
        sCIOObjectCmd cmd = plain->CmdBuild(1, arguments, sizeof(arguments));
        plain->Cmd(&cmd, PELLUM_FOR_EVER);
    });
    measure(filter_setting, [&] { exposure->ExposureBiasSet(0, 256, 1, true); });
    measure(filter_query, [&] {
        std::uint16_t bias = 0;
        exposure->ExposureBiasGet(0, &bias);
    });
}
