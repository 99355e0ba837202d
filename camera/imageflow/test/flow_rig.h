/*
 * Puts a four-channel flow on a powered board for the tests. FlowRig creates the ISP engine, then
 * the pool manager, then the Flow that takes it, and runs the test's body on that flow. Flow joins
 * the controller's longer call sequences into Open, Close and Stream, and searches its children by
 * type or name. The rig also counts the memory blocks the host has lent and can have a chosen
 * request refused.
 */
#pragma once
// An image flow as the controller builds it, and what can be seen of it from outside: the object
// tree, the filters' descriptions, the log and the host's memory.

#include "arch/tag.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/filters.h"
#include "camera/system/test/board.h"
#include "pellum/filters/CPipe.h"
#include "pellum/lending/CBufferPoolDynamicManagerSynch.h"
#include "pellum/link/CEnvironment.h"

#include <map>

namespace camera::test {

inline constexpr int flow_priority = 56;

inline std::unique_ptr<CBufferPoolDynamicManagerSynch> pool_manager() {
    return std::make_unique<CBufferPoolDynamicManagerSynch>(
        "PoolMan", nullptr, 40, CEnvironment::ChannelManagerGet("BUF_H2T"),
        CEnvironment::ChannelIndexGet("BUF_H2T"), CEnvironment::ChannelManagerGet("BUF_T2H"),
        CEnvironment::ChannelIndexGet("BUF_T2H"), 4 * 31, false);
}

struct Flow : CImageFlowFiske {
    explicit Flow(CBufferPoolDynamicManager* manager)
        : CImageFlowFiske("Flow", nullptr, flow_priority, manager, 4) {
        CreateProcessBackEnd();
        Setup();
        SetupAE();
        SetupAWB();
    }
    using CImageFlow::Channel;

    void Prepare(std::size_t ch) {
        SetupHardware(ch);
        Init(ch);
        WaitHardware(ch);
        BindICMotionCapture(ch);
    }
    void Open(std::size_t ch) {
        Prepare(ch);
        ChannelSetup(ch, 3);
        Bind(ch);
    }
    // Unbind and ChannelTearDown undo Open's last two steps in reverse. The hardware then goes
    // before DeInit, although SetupHardware also came before Init.
    void Close(std::size_t ch) {
        Unbind(ch);
        ChannelTearDown(ch);
        TeardownHardware(ch);
        DeInit(ch);
    }
    void Stream(std::size_t ch) { ChannelStart(ch, STREAMING_MODE_OTF); }

    template <typename Kind>
    std::vector<Kind*> All() const {
        std::vector<Kind*> found;
        // A null child ends the walk. The cast goes by dynamic type, so asking for CIOObject also
        // finds the classes derived from it.
        for (int i = 0; CObject* const child = Child(i); ++i)
            if (auto* const it = dynamic_cast<Kind*>(child)) found.push_back(it);
        return found;
    }
    CBufferPool& Pool(std::string_view name) const {
        for (CBufferPool* const pool : All<CBufferPool>())
            if (name == pool->NameGet()) return *pool;
        // There is no pool to return a reference to, so the name is recorded as a failure before
        // the abort.
        ADD_FAILURE() << "no pool " << name;
        std::abort();
    }
};

struct FlowRig : PoweredBoard {
    using Body = std::function<void(Flow&)>;

    FlowRig() {
        host.serve("SHAREDMALLOC", [this](const chip::RingMessage& request) {
            // Only requests with address 0 count. With grants at 2, two pass and the third is
            // refused, which leaves -1, so later ones pass again.
            const bool refuses = request.address == 0 && grants >= 0 && grants-- == 0;
            return refuses ? chip::RingMessage{} : host.memory().answer(request);
        });
    }

    void with_flow(const Body& body) { EXPECT_EQ(stop_with_flow(body), "") << log; }
    std::string stop_with_flow(const Body& body) {
        return stop_while_powered([&](Configurator& system) {
            system.CreateISPEngine(42);
            const auto manager = pool_manager();
            // Declared after the manager, so the flow is destroyed first, while its manager still
            // exists.
            const auto flow = std::make_unique<Flow>(manager.get());
            body(*flow);
        });
    }

    /// How many blocks with this tag the host has lent.
    template <std::size_t size>
    std::size_t blocks(const char (&tag)[size]) {
        return blocks(arch::tag(tag));
    }
    std::size_t blocks(std::uint32_t tag) {
        // A block may carry its tag in either encoding, so both are computed and a match with one
        // is enough.
        std::uint32_t legacy = 0, packed = 0;
        CSharedMemory::EncodeLegacy(tag, &legacy, CACHE_MODE_LEGACY);
        CSharedMemory::Encode5bPacking(tag, &packed, CACHE_MODE_PACKED);
        return std::ranges::count_if(host.memory().blocks(), [&](const auto& block) {
            return block.tag == legacy || block.tag == packed;
        });
    }

    int grants = -1; ///< the host grants so many more requests for memory and refuses the next
};

} // namespace camera::test
