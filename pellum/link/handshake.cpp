/*
 * Agrees with the host on memory at boot, through scratch registers that both sides use in turn.
 * The firmware publishes what it needs, writes the handshake word and polls for its complement.
 * Then it copies the host's arguments, wires the granted memory, builds the channel table there
 * and starts the managers. Last it publishes the table's address and writes the handshake word
 * again.
 */
#include "pellum/link/handshake.h"

#include "arch/processor.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/hardware/CGPIOManager.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/channel_table.h"
#include "pellum/link/hooks.h"

#include <algorithm>
#include <cstring>

using pellum::board;
namespace scratch = pellum::scratch;

namespace {

/// Makes memory of the host's reachable; returns where it is.
void* wire(std::uint32_t address, std::size_t size) {
    void* const memory = board.pointer_to(address);
    const int rc = CMMU::Instance()->WireShared(memory, size, pellum::wire_kind::top, __LINE__);
    PELLUM_CHECK(ASSERT, rc == 0);
    return memory;
}
void wire_if_given(std::uint32_t address, std::uint32_t size) {
    if (address != 0 && size != 0) wire(address, size);
}

/// The host may change its memory at any time: only the copy counts.
void copy_from(std::uint32_t address, std::size_t offset, void* to, std::size_t size) {
    // Wiring starts at the block itself, so the length must include the bytes skipped before the
    // wanted part.
    const std::size_t length = offset + size;
    void* const memory = wire(address, length);
    std::memcpy(to, static_cast<const std::byte*>(memory) + offset, size);
    const int rc = CMMU::Instance()->UnwireShared(memory, length, pellum::wire_kind::top, __LINE__);
    PELLUM_CHECK(ASSERT, rc == 0);
}

void check(const sBootArgs& given, std::uint32_t extra_heap_size_min) {
    // Channel memory is the one grant without a fallback statement, as the table can't be built
    // without it.
    PELLUM_CHECK_TEXT(ASSERT, "channel_mem != 0", given.channel_memory != 0);
    PELLUM_CHECK_TEXT(ASSERT, "*sm_base != 0", given.shared_base != 0, (void)0);
    PELLUM_CHECK_TEXT(ASSERT, "*sm_size != 0", given.shared_size != 0, (void)0);
    PELLUM_CHECK_TEXT(ASSERT, "*extra_heap_size >= extra_heap_size_min",
                      given.extra_heap_size >= extra_heap_size_min, (void)0);
}

} // namespace

pellum::BootGrant RealChannelCreateTarget(CObject* parent, int priority,
                                          std::uint32_t extraHeapSizeMin,
                                          std::span<std::uint32_t> words, bool published,
                                          bool wiresGrants) {
    pellum::install_ring_hooks();
    std::size_t channelTotal;
    const std::size_t channelBufferSize = ChannelTableSizeGet(&channelTotal);
    PELLUM_CHECK(ASSERT, channelTotal != 0);

    CGPIOManager& registers = *CGPIOManager::Instance();
    registers.Write(scratch::answer, static_cast<std::uint32_t>(channelTotal));
    registers.Write(scratch::table_size, static_cast<std::uint32_t>(channelBufferSize));
    registers.Write(scratch::descriptor_size, sizeof(pellumIOPChannelDescriptor));
    registers.Write(scratch::ready, extraHeapSizeMin);
    registers.Write(scratch::published, published);
    // Written after the other registers, because it tells the host that they are filled.
    registers.Write(scratch::handshake, pellum_handshake_word);
    while (registers.Read(scratch::handshake) != ~pellum_handshake_word)
        arch::relax();

    pellum::BootGrant grant;
    sBootArgs& given = grant.arguments;
    // The register that carried the number of channels now holds the address of the host's
    // argument block.
    const std::uint32_t block = registers.Read(scratch::answer);
    copy_from(block, 0, &given, sizeof(given));
    check(given, extraHeapSizeMin);
    // Without a size the base means nothing, so later users see no heap at all.
    if (given.extra_heap_size == 0) given.extra_heap_base = 0;
    // Neither side's limit is passed: with room for 4 words and 6 on offer, 4 are copied, and
    // grant.words tells the caller so.
    grant.words = std::min<std::size_t>(words.size(), given.additional_words);
    if (grant.words != 0)
        copy_from(block, sizeof(given), words.data(), grant.words * sizeof(std::uint32_t));

    if (wiresGrants) wire_if_given(given.log_buffer, given.log_buffer_size);
    // Covers at least what ChannelTableCreate() may write, even if the host states a smaller size.
    // This memory stays wired, unlike the argument block, since the rings live in it.
    void* const channels = wire(
        given.channel_memory, std::max<std::size_t>(channelBufferSize, given.channel_memory_size));
    if (wiresGrants) wire_if_given(given.extra_heap_base, given.extra_heap_size);

    std::byte* const table = ChannelTableCreate(channels);
    RealChannelCreate(parent, table, false, priority);
    // The host learns the address once the descriptors are written and the managers exist; the
    // handshake word must follow it.
    registers.Write(scratch::answer, board.address_of(table));
    registers.Write(scratch::handshake, pellum_handshake_word);
    return grant;
}
