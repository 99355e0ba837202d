// What a filter's typed commands cost beside the framework's plain ones.

#include "camera/bases/CAEBase.h"
#include "camera/bases/bench/results.h"
#include "chip/monitor/bench/firmware.h"
#include "pellum/memory/heap.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/pools.h"

#include <new>

extern "C" std::byte __heap_start[], __heap_end[];

namespace {

constexpr int urgent = 20;
constexpr unsigned rounds = 10'000;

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
    bench::measure(plain_command, rounds, [&] {
        constexpr std::uint64_t arguments[3] = {};
        sCIOObjectCmd cmd = plain->CmdBuild(1, arguments, sizeof(arguments));
        plain->Cmd(&cmd, PELLUM_FOR_EVER);
    });
    bench::measure(filter_setting, rounds, [&] { exposure->ExposureBiasSet(0, 256, 1, true); });
    bench::measure(filter_query, rounds, [&] {
        std::uint16_t bias = 0;
        exposure->ExposureBiasGet(0, &bias);
    });
}
