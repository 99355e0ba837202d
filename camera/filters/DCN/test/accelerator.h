#pragma once
// The neural accelerator as a filter's test plays it: each call waits until the test has it
// answered, in any order, by the built-in network or with what the test says.

#include "camera/filters/DCN/CDcnProcFiske.h"
#include "camera/filters/nexo/test/lonely_link.h"
#include "chip/host/neural/builtin/networks.h"

#include <deque>
#include <map>

namespace camera::test {

class Accelerator {
  public:
    using Bytes = std::vector<std::byte>;
    static constexpr std::initializer_list<std::uint32_t> networks = {
        NEXO_NET_Z415_FD2D, NEXO_NET_Z415_AD, NEXO_NET_Z415_LO, NEXO_NET_Z415_OD};

    struct Call {
        sNexoIpcProgramCallParam record;
        std::uint32_t network() const { return record.progCallPacket.builtinProgramId; }
        std::uint32_t frame() const { return record.progCallPacket.frameNbr; }
        // Behind the program and the scratch buffer.
        std::byte* input() const { return static_cast<std::byte*>(record.bufAddr[2]); }
        std::byte* output() const { return static_cast<std::byte*>(record.bufAddr[3]); }
    };

    explicit Accelerator(chip::Machine& machine) : link(machine) {}

    /// Whoever hears first of a user's calls hears of all: the filters come later.
    void bind(CNexoClient& client, std::initializer_list<std::uint32_t> users) {
        calls.clear();
        link.bind_with_networks(client, networks, [](std::uint32_t slot) {
            return slot == NEXO_NET_Z415_FD2D ? 65536u : 16384u;
        });
        const auto hear = [](void* record, std::size_t, void* it) {
            static_cast<Accelerator*>(it)->calls.push_back(
                {*static_cast<sNexoIpcProgramCallParam*>(record)});
        };
        for (const std::uint32_t user : users)
            client.RegIpcSapCallBack(user, 0, hear, this, nullptr);
    }

    void unbind() {
        calls.clear();
        unbind_neural_link(0);
        pellum::port::sleep(5);
    }

    /// Computes what the network makes of its input, unless the test has said it.
    void answer(CDcnProcFiske& filter, std::size_t n = 0) {
        Call call = calls.at(n);
        calls.erase(calls.begin() + static_cast<std::ptrdiff_t>(n));
        const std::uint32_t slot = call.network();
        const auto said = outputs.find(slot);
        const std::size_t size = slot == NEXO_NET_Z415_FD2D ? 65536 : 16384;
        const Bytes output = said != outputs.end()
                                 ? said->second
                                 : compute(chip::builtin::procedure_of(slot, 0),
                                           {Bytes(call.input(), call.input() + size)});
        std::ranges::copy(output, call.output());
        CDcnProcFiske::NetProcDone(&call.record, sizeof(call.record), &filter);
        pellum::port::sleep(2);
    }
    void answer_all(CDcnProcFiske& filter) {
        while (!calls.empty())
            answer(filter);
    }

    LonelyLink link;
    std::deque<Call> calls;
    std::map<std::uint32_t, Bytes> outputs; ///< by network
};

} // namespace camera::test
