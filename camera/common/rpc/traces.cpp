// Traces are gathered on their callers' tasks and leave in groups: when a buffer is full, or when
// no record has come for the flush time.

#include "camera/common/rpc/CRPCClient.h"

#include "camera/common/SysUtil.h"
#include "pellum/objects/CLogger.h"
#include "rtxc/kernel.h"

#include <algorithm>
#include <utility>

namespace port = pellum::port;

namespace {
constexpr std::uint32_t other(std::uint32_t index) { return index ^ 1; }
long long now() { return static_cast<long long>(IspCounterMicrosecondsGet()); }
} // namespace

// How the buffers stand, as the end of a line in the log.
#define BUFFERS " traceBufferState %d size(%d/%d)"
#define COUNTS traceBuffer_[TRACE_BUFFER_PING].count, traceBuffer_[TRACE_BUFFER_PONG].count

bool CRPCClient::Traces(std::size_t channel, std::uint32_t type) const {
    const auto bit = [this](std::uint32_t n) { return n < 64 && (traceMask_ >> n & 1) != 0; };
    // Two channels can be had whole, by one bit each.
    return enabled_ != 0 && (bit(type) || (channel == 9 && bit(28)) || (channel == 6 && bit(6)));
}

void CRPCClient::TracePost2Host(std::size_t channel, std::uint32_t type, std::uint32_t a,
                                std::uint32_t b, std::uint32_t c, std::uint32_t d) {
    PELLUM_MESSAGE(debugLevel_, "trace ch %zu type %d  %d %d %d %d", channel, type, a, b, c, d);
    if (!Traces(channel, type)) return;
    port::stop_timer(traceFlushTimer_);

    bool full, lost, post;
    std::uint32_t waiting;
    {
        const CScopedLock guard(traceBufferMutex_);
        full = traceBuffer_[traceBufferState_].Full();
        lost = full && traceBuffer_[other(traceBufferState_)].Full();
        if (full && !lost) traceBufferState_ = other(traceBufferState_);
        // A post that found no room is tried again, or the buffer would stay full for good.
        waiting = other(traceBufferState_);
        post = full && !std::exchange(traceBuffer_[waiting].posted, true);
        if (TraceBuffer& buffer = traceBuffer_[traceBufferState_]; !lost)
            buffer.records[buffer.count++] = {.type = static_cast<std::uint8_t>(type),
                                              .channel = static_cast<std::uint8_t>(channel),
                                              .arguments = {a, b, c, d},
                                              .timeCode = IspTimeCodeGet(),
                                              .microseconds = IspCounterMicrosecondsGet()};
    }
    PELLUM_MESSAGE(debugLevel_, "%s:" BUFFERS, NameGet(), traceBufferState_, COUNTS);

    if (lost) PELLUM_ERROR(debugLevel_, "\033[31mBoth ping and pong trace buffer is full!\033[39m");
    if (post && !RequestTracePost(waiting)) traceBuffer_[waiting].posted = false;
    if (full) return;
    port::start_timer(traceFlushTimer_, rtxc_timer_convert_ms_to_ticks(flushTime_), 0,
                      traceFlushSema_);
    PELLUM_MESSAGE(debugLevel_, "%s:[%lld] timer set (%d)ms" BUFFERS, NameGet(), now(), flushTime_,
                   traceBufferState_, COUNTS);
}

bool CRPCClient::RequestTracePost(std::uint32_t index) {
    PELLUM_MESSAGE(debugLevel_, "%s:post message bufferState(%d) size(%d/%d)", NameGet(), index,
                   COUNTS);
    if (PostToSelf(rpc_command::TracePost.build(*this, {true}, index))) return true;
    PELLUM_WARNING(debugLevel_, "%s: KTrace lost", NameGet());
    return false;
}

int CRPCClient::SignalProcessor(SEMA semaphore) {
    if (semaphore != traceFlushSema_) return 0;
    PELLUM_MESSAGE(debugLevel_, "%s:[%lld] traceFlushSema is up" BUFFERS, NameGet(), now(),
                   traceBufferState_, COUNTS);
    port::stop_timer(traceFlushTimer_);
    RequestTracePost(traceBufferState_);
    return 0;
}

// A stopped filter drops what is posted to it.
void CRPCClient::Started() {
    CFilter::Started();
    for (TraceBuffer& buffer : traceBuffer_)
        buffer.posted = false;
}

void CRPCClient::Suspend() { rpc_command::TracePost.send(*this, {true}, traceBufferState_); }

void CRPCClient::CmdTracePost(const Now&, std::uint32_t index) {
    PELLUM_CHECK(ASSERT, index <= TRACE_BUFFER_PONG);
    // The other one's records are older. Its own command may have been overtaken, or lost.
    if (index == traceBufferState_) SendTraces(other(index));
    SendTraces(index);
}

void CRPCClient::SendTraces(std::uint32_t index) {
    rpc::TraceGroup& group = *traceBufferShare_;
    {
        const CScopedLock guard(traceBufferMutex_);
        TraceBuffer& buffer = traceBuffer_[index];
        buffer.posted = false;
        if (buffer.count == 0) return;
        group.header = CISP_CMD_CH_SIGNPOST_NOTIFICATION_GROUP;
        group.count = buffer.count;
        std::copy_n(buffer.records.get(), std::exchange(buffer.count, 0), group.records);
    }
    ExchangeInPlace(group);
    PELLUM_MESSAGE(debugLevel_, "%s:Trace to Post returned from host", NameGet());
}
