/*
 * A test bench with both sides of the exchange in one object. The host's half lends buffers
 * through h2t, singly or as a list in the host's memory, and reads and acknowledges what comes
 * back on t2h. The firmware's half takes lent buffers from a pool, shows them and releases them.
 * There is one place for a list, so a new one overwrites the last.
 */
#pragma once
// A manager with 31 identifiers, and the host on both of its channels.

#include "pellum/lending/CBufferPoolDynamicManagerSynch.h"
#include "pellum/test/loopback.h"

#include <gtest/gtest.h>
#include <vector>

namespace pellum::test {

struct Lending {
    static constexpr std::size_t buffer_size = 256;
    struct Returned {
        Slot slot;
        pellumInterProcMsg message;
        const pellumInterProcBuffDescr& operator[](int i) const { return message.buff.descr[i]; }
    };

    explicit Lending(bool pageWiring = false, bool describeEmptySlots = false)
        : firmware(pageWiring),
          manager("PoolMan", nullptr, 40, firmware.ChannelManagerGet("BUF_H2T"),
                  firmware.ChannelIndexGet("BUF_H2T"), firmware.ChannelManagerGet("BUF_T2H"),
                  firmware.ChannelIndexGet("BUF_T2H"), 31, describeEmptySlots) {}

    // The pool is built in the caller's variable and registers with this manager, so it has to go
    // before the Lending does. Planes takes the first entries of the tables, at most two.
    CBufferPoolDynamic pool(std::size_t id, std::size_t buffers, std::size_t planes = 1,
                            bool synced = true) {
        static constexpr std::size_t size[] = {buffer_size, 64}, alignment[] = {64, 64};
        return {"Pool", nullptr,   &manager, true,  id,     buffers, planes,
                size,   alignment, nullptr,  false, synced, false};
    }

    // --- the host ---
    /// Where a buffer lies, by its number. A message lies before the first.
    static std::uint32_t address(std::size_t number) {
        // The first 512 bytes hold the 448 of the message. Buffer 3, for example, begins at 512 +
        // 3 * 256 = 1280.
        return Loopback::host_address(512 + number * buffer_size);
    }
    static pellumInterProcMsg& message() {
        return *reinterpret_cast<pellumInterProcMsg*>(Loopback::host_memory().data());
    }
    /// Tagged with its number.
    static pellumInterProcBuffDescr buffer(std::uint32_t pool, std::uint32_t number) {
        return {{address(number)}, {}, 1, pool, number};
    }
    static Slot exchange(const std::vector<pellumInterProcBuffDescr>& buffers) {
        message() = {PELLUM_INTERPROC_MSG_EXCHANGE, {}};
        message().buff.buffers = static_cast<std::int32_t>(buffers.size());
        // There is room for eight descriptors, and nothing here checks that.
        std::ranges::copy(buffers, message().buff.descr);
        return {Loopback::host_address(0), 448, 0x30000000};
    }
    void lend(std::uint32_t pool, std::uint32_t number) {
        // A single buffer needs no message: its tag travels in the size field and its pool in the
        // argument. The answer has address 0, that to a list the list's address.
        EXPECT_EQ(h2t.ask({address(number), number, 0x20000000 + pool}), (Slot{0, 0, 0x80000000}));
    }
    void lend(const Slot& list) { EXPECT_EQ(h2t.ask(list), (Slot{list.address, 0, 0x80000000})); }
    /// What has come, not yet acknowledged.
    std::vector<Returned> withheld() {
        std::vector<Returned> all;
        // Messages are copied, because the firmware may reuse one as soon as it is acknowledged.
        while (const auto slot = t2h.receive())
            all.push_back(
                {*slot, *reinterpret_cast<pellumInterProcMsg*>(std::uintptr_t{slot->address})});
        return all;
    }
    void acknowledge(const std::vector<Returned>& all) {
        for (const Returned& it : all)
            EXPECT_TRUE(t2h.send({it.slot.address, 0, 0x80000000}));
    }
    std::vector<Returned> returns() {
        const std::vector<Returned> all = withheld();
        acknowledge(all);
        return all;
    }

    // --- the firmware ---
    CBuffer* lent(CBufferPoolDynamic& from, std::uint32_t number) {
        // The answer has come before Get, which therefore needn't wait. The pool should have no
        // other buffer free, or Get may return that one.
        lend(static_cast<std::uint32_t>(from.IDGet()), number);
        return from.Get(0);
    }
    void show(std::size_t pin, const std::vector<CBuffer*>& buffers, std::string_view extra = "") {
        manager.GiveAccessToHost(pin, buffers.size(), buffers.data(), extra.size(), extra.data());
    }
    /// Gives the host all that is free. How many messages that were.
    std::size_t drain(CBufferPoolDynamic& from) {
        while (CBuffer* const it = from.Get(0))
            it->Release();
        // Counts messages sent earlier and not yet read as well.
        return returns().size();
    }

    // The manager is built from the channels of the firmware and so stands after it; it is also
    // destroyed first, while both ends of the host still exist.
    Loopback firmware;
    HostEnd h2t{"BUF_H2T"}, t2h{"BUF_T2H"};
    CBufferPoolDynamicManagerSynch manager;
};

} // namespace pellum::test
