/*
 * Passes a message buffer to the host and gets the answer back in it. Both forms of exchange()
 * clean the cache before the send, wait for the ring's signal and invalidate what the host wrote.
 * The one with a timeout demands an answer, while the one with Patience rings again and finally
 * gives up.
 */
#include "pellum/link/exchange.h"

#include "arch/cache.h"
#include "arch/processor.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/port/port.h"

#include <algorithm>

int IOProcessorRingDoorbellAgain(const sIOPChannel* ring) {
    ring->doorbell(ring->argument);
    return 0;
}

namespace pellum {

namespace {

void maintain(arch::CacheOperation operation, const void* address, std::size_t size) {
    arch::data_cache_range(operation, reinterpret_cast<std::uintptr_t>(address), size);
    arch::barrier();
}

} // namespace

void clean(const void* address, std::size_t size) {
    maintain(arch::CacheOperation::clean, address, size);
}
void invalidate(const void* address, std::size_t size) {
    maintain(arch::CacheOperation::invalidate, address, size);
}

int exchange(sIOPChannel* ring, SEMA answered, void* message, std::uint32_t insize,
             std::uint32_t* outsize, int timeout) {
    PELLUM_CHECK(PRE, message != 0, return -1);
    PELLUM_CHECK(PRE, insize > 0, return -1);
    PELLUM_CHECK(PRE, outsize != 0, return -1);
    const std::uint32_t maxOutsize = *outsize;
    clean(message, insize);
    // An old signal would end the wait early. It is cleared before the send, so that the new
    // answer's signal survives.
    port::clear(answered);
    const int rc = IOProcessorChannelSend(ring, board.address_of(message), insize, maxOutsize);
    PELLUM_CHECK(ASSERT, rc == 0);

    std::uint64_t pointer;
    std::uint32_t argument;
    do { // one doorbell may have been for an earlier answer
        const int postrc = port::wait(answered, timeout);
        PELLUM_CHECK(ASSERT, postrc == PELLUM_OK);
    } while (IOProcessorChannelReceive(ring, &pointer, outsize, &argument) != 0);
    PELLUM_CHECK(ASSERT, *outsize <= maxOutsize);
    PELLUM_CHECK_TEXT(ASSERT, "pointer == message", pointer == board.address_of(message));
    if (*outsize != 0) invalidate(message, *outsize);
    return 0;
}

int exchange(sIOPChannel* ring, SEMA answered, void* message, std::uint32_t insize,
             std::uint32_t* outsize, const Patience& patience) {
    std::uint64_t pointer;
    std::uint32_t size = 0, argument;
    // Answers come in order: the last one that is due is this message's.
    const auto all_are_answered = [&] {
        while (IOProcessorChannelReceive(ring, &pointer, &size, &argument) == 0) {
        }
        return ring->received == ring->sent;
    };
    // Drops late answers to messages given up earlier, which also frees their slots for this send.
    all_are_answered();
    clean(message, insize);
    port::clear(answered);
    if (IOProcessorChannelSend(ring, board.address_of(message), insize, *outsize) != 0) return -1;

    for (unsigned waits = 0; waits < patience.waits;) {
        // Just the waits that run out count. A signal for an older answer costs no patience: if 7
        // messages were sent and 5 answered, the sixth answer is dropped and the seventh ends the
        // loop.
        if (port::wait(answered, patience.timeout) != PELLUM_OK) {
            IOProcessorRingDoorbellAgain(ring);
            ++waits;
        } else if (all_are_answered()) {
            *outsize = std::min(size, *outsize);
            if (*outsize != 0) invalidate(message, *outsize);
            return 0;
        }
    }
    // The caller's limit in *outsize is unchanged here.
    return exchange_timed_out;
}

} // namespace pellum
