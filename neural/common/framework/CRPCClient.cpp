/*
 * Carries messages from the firmware's tasks to the host and the answers back. The public methods
 * pack a record and its waiter into a pipe; the client's own task unpacks them in CmdProcessor(),
 * and Send() copies the record into a free shared buffer or, when the host holds them all, into a
 * cache. A returned buffer reaches TakeBack(), which wakes the waiter and reuses the buffer for
 * the oldest cached message. Trace records take another way, through a queue and a single shared
 * block.
 */
#include "neural/common/framework/CRPCClient.h"

#include "arch/tag.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/misc/time_code.h"
#include "pellum/board.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/link/exchange.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/CTimerPool.h"

#include <utility>

CRPCClient* CRPCClient::instance = nullptr;

enum class CRPCClient::Opcode : std::int32_t {
    error_notification,
    power_control,
    trace_post,
    reset_notification,
    program_event,
    debug_event,
    file_operation,
};

// Name and data are bare pointers: the name has to last until SendFile() has copied it, the data
// until the host has answered. The words depend on the operation: offset and length for a read,
// length and the append flag for a write.
struct CRPCClient::FileRequest {
    sCQelCmdBackChannelRpc::Operation operation;
    const char* name;
    std::size_t nameLen;
    const void* data;
    std::uint32_t length;
    std::uint32_t words[2];
};

template <typename Body>
struct CRPCClient::Request {
    Body body;
    Waiter waiter;
};

namespace {

constexpr std::uint32_t command_buffers_tag = arch::tag("RPCC");
constexpr std::uint32_t trace_block_tag = arch::tag("MISC");

/// From memory that may be unaligned, or the host's.
template <typename T>
T copy_of(const void* bytes) {
    T value;
    std::memcpy(static_cast<void*>(&value), bytes, sizeof(value));
    return value;
}

// The tag stays 0 until Send() writes that of the event's element over it.
constexpr sCQelCmdHeader header_of(eCQelCmdID id) { return {0, id, 0}; }

} // namespace

CRPCClient::CRPCClient(const char* name, CObject* parent, int priority, CChannelManager* t2hchIOMan,
                       std::size_t index)
    : CFilter(name, parent, priority, 2, 1, 0), t2hchIOMan_(t2hchIOMan),
      cmdSemaT2H_(neural::signal_semaphore("cmdSemaT2H != (SEMA)0")),
      traceFlushSema_(neural::signal_semaphore("traceFlushSema != (SEMA)0")),
      pCmdBuf_(
          static_cast<Image*>(CSharedMemory::Malloc(buffers * sizeof(Image), command_buffers_tag))),
      cache_(neural::make_array<Message>("pCmdCache != __null", cacheSize)),
      traceQueue_(neural::make<CRPCTraceQueue>("traceQueue")),
      traceBufferShare_(static_cast<sCQelCmdSignpostGroup*>(
          CSharedMemory::Malloc(sizeof(sCQelCmdSignpostGroup), trace_block_tag))),
      traceFlushTimer_(CTimerPool::Instance()->Acquire()) {
    constexpr std::size_t stack = 4096;
    constexpr int depths[] = {100, 10};
    PELLUM_CHECK_TEXT(ASSERT, "__null == instance", instance == nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "pCmdBuf != __null", pCmdBuf_ != nullptr);
    PELLUM_CHECK(ASSERT, traceBufferShare_);
    PELLUM_CHECK(ASSERT, traceFlushTimer_);
    if (t2hchIOMan == nullptr) PELLUM_ERROR(DbgLevelGet(), "t2hchIOMan is NULL");
    PELLUM_CHECK(ASSERT, t2hchIOMan);

    const SEMA extra[] = {cmdSemaT2H_, traceFlushSema_};
    Spawn(stack, std::size(extra), extra, true);
    Setup();
    Start();
    ch_ = t2hchIOMan->RegisterByIndex(index, cmdSemaT2H_);
    PELLUM_CHECK(ASSERT, ch_ != 0);
    for (std::size_t pin = 0; pin < std::size(pipes_); ++pin) {
        pipes_[pin] =
            neural::make<CPipe>("pPipeForNotification != 0", "CRPCClientPipe", this, depths[pin]);
        BindInput(pin, pipes_[pin].get());
    }
    // Comes last, so that whoever finds the pointer set finds the channel and the pipes ready too.
    instance = this;
}

CRPCClient::~CRPCClient() {
    instance = nullptr;
    CTimerPool::Instance()->Return(traceFlushTimer_);
    // The client's task uses the channel, the pipes and the shared blocks, so it has to stop
    // before they go.
    Stop();
    t2hchIOMan_->Unregister(ch_);
    for (std::size_t pin = 0; pin < std::size(pipes_); ++pin)
        BindInput(pin, nullptr);
    CSharedMemory::Free(pCmdBuf_);
    CSharedMemory::Free(traceBufferShare_);
}

// --- for other tasks ----------------------------------------------------------------------------

template <typename Body>
int CRPCClient::Post(Opcode opcode, const Body& body, const Waiter& waiter, int timeout) {
    const Request<Body> request{body, waiter};
    static_assert(sizeof(request) <= sizeof(pellumMsgCmd::arguments));
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::command, 0, sizeof(opcode) + sizeof(request));
    message.command.opcode = static_cast<std::int32_t>(opcode);
    std::memcpy(message.command.arguments, &request, sizeof(request));
    return pipes_[0]->Post(&message, timeout);
}

// Doesn't wait for the host's answer. A nonzero semaphore is signalled by TakeBack() once the host
// has returned the event.
void CRPCClient::ProgramEvent(std::uint32_t programId, std::uint32_t processId,
                              std::uint32_t procedureId, std::uint64_t uuid, std::uint32_t kind,
                              SEMA semaphore) {
    const sCQelCmdProgramEvent event{
        header_of(CQEL_CMD_PROGRAM_EVENT), uuid, programId, processId, procedureId, kind};
    Post(Opcode::program_event, event, {semaphore});
}

void CRPCClient::DbgEvent(std::uint32_t programId, std::uint32_t processId,
                          std::uint32_t procedureId, std::uint32_t word, std::uint64_t uuid,
                          std::uint32_t value, SEMA semaphore) {
    const sCQelCmdDbgEvent event{
        header_of(CQEL_CMD_DBG_EVENT), uuid, programId, processId, procedureId, word, value, 0};
    Post(Opcode::debug_event, event, {semaphore});
}

void CRPCClient::ErrorNotification(std::uint32_t channel, std::uint64_t error, SEMA semaphore) {
    const sCQelCmdErrorNotification notification{header_of(CQEL_CMD_CH_ERROR_NOTIFICATION), channel,
                                                 error};
    Post(Opcode::error_notification, notification, {semaphore});
}

void CRPCClient::signalResetNotification(bool start, bool end, const std::uint16_t* ids) {
    sCQelCmdResetNotification it = {};
    it.header = header_of(CQEL_CMD_CH_RESET_NOTIFICATION);
    it.flags = (start ? it.starts : 0) | (end ? it.ends : 0);
    // Packs the ids that are in use: 3, none, 5 becomes 3, 5 with a count of 2. An array that
    // isn't null has to have it.most entries; a null one leaves the list empty.
    for (std::size_t n = 0; ids != nullptr && n < it.most; ++n)
        if (ids[n] != it.none) it.ids[it.count++] = ids[n];

    NEURAL_TRACE(DbgLevelGet(), "sending reset notification to driver");
    Post(Opcode::reset_notification, it, {});
}

int CRPCClient::FileInfo(const char* name, std::size_t nameLen, std::uint32_t* length,
                         SEMA semaphore) {
    // TakeBack() stores the file's length through this pointer, so a caller with a semaphore has
    // to keep it valid until the signal.
    return PostFile({sCQelCmdBackChannelRpc::file_info, name, nameLen, nullptr, 0, {}},
                    {semaphore, length});
}

int CRPCClient::FileRead(const char* name, std::size_t nameLen, void* data, std::uint32_t length,
                         std::uint32_t offset, SEMA semaphore) {
    PELLUM_CHECK(PRE, data, return -1);
    return PostFile(
        {sCQelCmdBackChannelRpc::file_read, name, nameLen, data, length, {offset, length}},
        {semaphore});
}

int CRPCClient::FileWrite(const char* name, std::size_t nameLen, const void* data,
                          std::uint32_t length, bool append, SEMA semaphore) {
    PELLUM_CHECK(PRE, data, return -1);
    // Has to come before the post: the host reads memory, and would miss bytes that are still in
    // the processor's cache.
    pellum::clean(data, length);
    return PostFile(
        {sCQelCmdBackChannelRpc::file_write, name, nameLen, data, length, {length, append}},
        {semaphore});
}

// With a semaphore this returns as soon as the request is posted, and 0 says nothing about the
// file. Without one it waits, and 0 means that the host has reported success. The client's own
// task must not use the waiting form, since it is the one that would deliver the answer.
int CRPCClient::PostFile(const FileRequest& request, Waiter waiter) {
    PELLUM_CHECK_TEXT(PRE, "name", request.name != nullptr, return -1);
    PELLUM_CHECK_TEXT(PRE, "nameLen <= maxNameLen", request.nameLen <= maxNameLen, return -1);
    if (waiter.semaphore != 0) return Post(Opcode::file_operation, request, waiter);

    // One waiting call at a time: fileSema_ is shared, and a second waiter could take the signal
    // meant for the first.
    const CScopedLock guard(mutex_);
    bool succeeded = false;
    Post(Opcode::file_operation, request, {fileSema_, waiter.length, &succeeded});
    fileSema_.wait();
    return succeeded ? 0 : -1;
}

void CRPCClient::TracePost2Host(std::size_t type, std::uint32_t code, std::uint32_t word0,
                                std::uint32_t word1, std::uint32_t word2, std::uint32_t word3) {
    NEURAL_TRACE(DbgLevelGet(), "trace type %zu code %d  %d %d %d %d", type, code, word0, word1,
                 word2, word3);
    // One bit for each type modulo 32: with traceClasses_ at 5, types 0 and 2 pass, and so does
    // 34.
    if ((traceClasses_ >> type % 32 & 1) == 0) return;
    // Each record starts the time anew, so the timer runs out only when no record has come for the
    // whole flush time.
    pellum::port::stop_timer(traceFlushTimer_);
    // Type 2 with code 0x15 is stored as 0x215.
    const bool flushes = traceQueue_->Add({.header = header_of(CQEL_CMD_CH_SIGNPOST_NOTIFICATION),
                                           .unused = 0,
                                           .code = static_cast<std::uint8_t>(type) << 8 | code,
                                           .words = {word0, word1, word2, word3},
                                           .timeCode = IspTimeCodeGet(),
                                           .secondTime = 0});
    // Also after a full group: this record begins the next one, which may stay the last.
    pellum::port::start_timer(traceFlushTimer_, flushTime_, 0, traceFlushSema_);
    // Timeout 0 keeps a trace point from waiting for room in the pipe. The 0 in place of a body is
    // ignored, as TracePost() takes what it needs from the queue.
    if (flushes && Post(Opcode::trace_post, 0, {}, 0) != 0)
        PELLUM_WARNING(DbgLevelGet(), "%s: KTrace lost", NameGet());
}

int CRPCClient::PropertyWrite(std::uint32_t property, std::uint32_t value) {
    constexpr std::uint32_t longest_flush_time = 29;
    switch (property) {
    case neural::property::notify_power:
        // Returns only when the host has given the notification back, and powerState_ changes
        // after that. As in PostFile(), the client's own task would wait here for itself.
        Post(Opcode::power_control,
             sCQelCmdPowerControl{header_of(CQEL_CMD_CH_POWER_CONTROL), 0, value != 0}, {pcSema_});
        pcSema_.wait();
        powerState_ = value != 0;
        return 0;
    case neural::property::trace_classes:
        traceClasses_ = value;
        return 0;
    case neural::property::trace_flush_time:
        // A longer time is ignored but still reported as success: after 30 the old flush time
        // stays. The trace flag below treats values above 1 alike.
        if (value <= longest_flush_time) flushTime_ = value;
        NEURAL_TRACE(DbgLevelGet(), "NEXO_PROPERTY_PRCDAEMON_KTRACE_FLUSH_TIME %d", value);
        return 0;
    case neural::property::trace_flag:
        if (value <= 1) flag_ = value != 0 ? 0xFF : 0;
        return 0;
    default:
        return -1;
    }
}

// --- sending ------------------------------------------------------------------------------------

template <typename Record>
Record CRPCClient::Forward(const void* arguments) {
    // The record returned is for the trace lines; its tag is still 0, because Send() puts the real
    // one into its own copy.
    const auto [record, waiter] = copy_of<Request<Record>>(arguments);
    Send(&record, sizeof(record), sizeof(record), waiter);
    return record;
}

int CRPCClient::CmdProcessor(std::size_t opcode, std::size_t, std::size_t, void* arguments) {
    using Long = unsigned long long;
    const int level = DbgLevelGet();
    switch (static_cast<Opcode>(opcode)) {
    case Opcode::error_notification: {
        const auto it = Forward<sCQelCmdErrorNotification>(arguments);
        NEURAL_TRACE(level, "Error Notification (%d) ch %d being sent to the host.",
                     static_cast<int>(it.error), it.channel);
        return 0;
    }
    case Opcode::power_control: {
        const auto it = Forward<sCQelCmdPowerControl>(arguments);
        NEURAL_TRACE(level, "Power Control Notification (0x%x) being sent to the host with Norm %d",
                     it.header.id, it.state);
        return 0;
    }
    case Opcode::trace_post:
        TracePost();
        return 0;
    case Opcode::reset_notification: {
        const auto it = Forward<sCQelCmdResetNotification>(arguments);
        NEURAL_TRACE(level, "Reset Notification (%d) being sent to the host. start=%d, end=%d",
                     it.header.id, (it.flags & it.starts) != 0, (it.flags & it.ends) != 0);
        return 0;
    }
    case Opcode::program_event: {
        const auto it = Forward<sCQelCmdProgramEvent>(arguments);
        NEURAL_TRACE(level, "Program Event (0x%x) (0x%x 0x%x 0x%x 0x%llx)\n", it.kind,
                     it.procedureId, it.processId, it.programId, Long{it.uuid});
        return 0;
    }
    case Opcode::debug_event: {
        const auto it = Forward<sCQelCmdDbgEvent>(arguments);
        NEURAL_TRACE(level, "Dbg Event (0x%x) (0x%x 0x%x 0x%x 0x%x 0x%llx)", it.value, it.word,
                     it.procedureId, it.processId, it.programId, Long{it.uuid});
        return 0;
    }
    case Opcode::file_operation: {
        const auto [request, waiter] = copy_of<Request<FileRequest>>(arguments);
        SendFile(request, waiter);
        return 0;
    }
    }
    PELLUM_CHECK(ASSERT, false);
    return -1;
}

void CRPCClient::SendFile(const FileRequest& request, const Waiter& waiter) {
    sCQelCmdBackChannelRpc it = {};
    it.header = header_of(CQEL_CMD_BACK_CHANNEL_RPC);
    it.version = 1;
    it.operation = request.operation;
    // The first buffer describes the file part with the name, and Transmit() fills it in. The
    // second is the caller's data, which a request for a file's size doesn't have.
    it.buffers = request.data != nullptr ? 2 : 1;
    it.buffer[1] = {pellum::board.address_of(request.data), request.length};
    std::memcpy(it.file.name, request.name, request.nameLen);
    it.file.nameLen = static_cast<std::uint32_t>(request.nameLen);
    std::ranges::copy(request.words, it.file.words);
    Send(&it, sizeof(it), offsetof(sCQelCmdBackChannelRpc, file), waiter);
}

/// The host is told of `length` bytes, and may read all `size` in place.
void CRPCClient::Send(const void* record, std::size_t size, std::uint32_t length,
                      const Waiter& waiter) {
    // The host may have more calls under way than the cache holds events. Then all senders wait.
    if (cached_ == cacheSize) PELLUM_MESSAGE(DbgLevelGet(), "out of command cache!\n");
    // This task also handles the answers, so while it is held up here it has to call
    // SignalProcessor() itself. A returned buffer takes the oldest message out of the cache, which
    // makes the room that the loop waits for.
    while (cached_ == cacheSize) {
        pellum::port::wait(cmdSemaT2H_, PELLUM_FOR_EVER);
        SignalProcessor(cmdSemaT2H_);
    }
    // TakeBack() refills a returned buffer from the cache at once, so a free buffer means that the
    // cache is empty, and sending directly can't overtake an older message. Otherwise the message
    // goes behind the cached ones: with the oldest at 3 and two cached, into place 5 modulo
    // cacheSize.
    const auto buffer = std::ranges::find(atHost_, nullptr);
    Message direct;
    Message& message =
        buffer != atHost_.end() ? direct : cache_[(oldestCached_ + cached_++) % cacheSize];
    CRPCEventMap::Element* const element =
        eventMap_.Take(copy_of<sCQelCmdHeader>(record).id, waiter);
    PELLUM_CHECK(ASSERT, element);
    std::memcpy(message.image.data(), record, size);
    // The tag is the header's first field. It is fixed even for a message that goes into the
    // cache, so that Matches() can compare it with the answer whenever that comes.
    std::memcpy(message.image.data(), &element->tag, sizeof(element->tag));
    message.length = length;
    message.element = element;
    if (buffer != atHost_.end())
        Transmit(message, static_cast<std::size_t>(buffer - atHost_.begin()));
}

void CRPCClient::Transmit(const Message& message, std::size_t buffer) {
    PELLUM_CHECK_TEXT(ASSERT, "insize > 0", message.length > 0);
    const bool is_file = message.element->id == CQEL_CMD_BACK_CHANNEL_RPC;
    Image& place = pCmdBuf_[buffer];
    // The length of a file call ends before its file part, which has to be in the buffer all the
    // same, hence the whole image.
    std::memcpy(place.data(), message.image.data(), is_file ? sizeof(Image) : message.length);
    if (is_file) { // its name has only now an address that the host can reach
        auto& call = reinterpret_cast<sCQelCmdBackChannelRpc&>(place);
        call.buffer[0] = {pellum::board.address_of(&call.file), sizeof(call.file)};
    }
    atHost_[buffer] = message.element;
    HandOver(&place, message.length);
}

// The firmware reaches these buffers around its cache.
void CRPCClient::HandOver(const void* buffer, std::uint32_t length) {
    const int rc = IOProcessorChannelSend(ch_, pellum::board.address_of(buffer), length, length);
    PELLUM_CHECK(ASSERT, rc == 0);
}

void CRPCClient::TracePost() {
    if (traceQueue_->Empty()) return;
    // Being called means that a flush is wanted. If the host still has the block, the flag stays
    // set, and SignalProcessor() tries again when the block is back.
    const bool was_due = std::exchange(flushIsDue_, true);
    if (traceAtHost_ != nullptr) {
        PELLUM_ERROR(DbgLevelGet(), "[Can't post] Driver has trace shared buffer handle!");
        return;
    }
    traceAtHost_ = eventMap_.Take(CQEL_CMD_CH_SIGNPOST_NOTIFICATION_GROUP, {});
    traceQueue_->Take(*traceBufferShare_);
    traceBufferShare_->header = {traceAtHost_->tag, traceAtHost_->id, 0};
    // A flush that had to wait goes on until the queue is empty, one group for each return of the
    // block. Say the timer fires while the host has the block and two groups are queued: the first
    // return sends one and leaves the flag set, the second sends the other and clears it. A flush
    // that finds the block free sends just one group.
    flushIsDue_ = was_due && !traceQueue_->Empty();
    HandOver(traceBufferShare_, sizeof(*traceBufferShare_));
}

// --- answers ------------------------------------------------------------------------------------

int CRPCClient::SignalProcessor(SEMA semaphore) {
    if (semaphore == traceFlushSema_) {
        NEURAL_TRACE(DbgLevelGet(), "%s:[%lld] traceFlushSema is up", NameGet(),
                     static_cast<long long>(IspTimeCodeGet()));
        TracePost();
        return 0;
    }
    std::uint64_t address;
    std::uint32_t size, argument;
    // One signal may stand for several returned buffers, so the channel is emptied.
    while (IOProcessorChannelReceive(ch_, &address, &size, &argument) == 0)
        TakeBack(address);
    if (traceAtHost_ == nullptr && (flushIsDue_ || traceQueue_->HasFullGroup())) TracePost();
    return 0;
}

bool CRPCClient::Matches(const void* buffer, const CRPCEventMap::Element& element) const {
    const auto header = copy_of<sCQelCmdHeader>(buffer);
    if (header.tag == element.tag && header.id == element.id) return true;
    PELLUM_ERROR(DbgLevelGet(), "the host has returned tag %#x, id %#x for tag %#x, id %#x",
                 header.tag, header.id, element.tag, element.id);
    return false;
}

// Who waits for a buffer is known from the firmware's own records, never from what the host
// returns.
void CRPCClient::TakeBack(std::uint64_t address) {
    if (address == pellum::board.address_of(traceBufferShare_) && traceAtHost_ != nullptr) {
        // A wrong tag or id is only logged here: no one waits for trace groups, and the block is
        // back in any case.
        Matches(traceBufferShare_, *traceAtHost_);
        return eventMap_.Return(std::exchange(traceAtHost_, nullptr));
    }
    // The address comes from the host. One below the buffers wraps around to a huge offset and
    // fails the range check, one inside an image fails the remainder check, and a buffer returned
    // twice has no element any more.
    const std::uint64_t offset = address - pellum::board.address_of(pCmdBuf_);
    const std::size_t buffer = offset / sizeof(Image);
    if (offset % sizeof(Image) != 0 || buffer >= buffers || atHost_[buffer] == nullptr) {
        PELLUM_ERROR(DbgLevelGet(), "the host has returned %#llx, which it doesn't have",
                     static_cast<unsigned long long>(address));
        return;
    }

    CRPCEventMap::Element* const element = std::exchange(atHost_[buffer], nullptr);
    // Copied because the element goes back to the map before the semaphore is signalled.
    const Waiter waiter = element->waiter;
    // Read as a file call whatever the record was. Only FileInfo() sets a length pointer, so for
    // the others nothing beyond the header is used.
    const auto& answer = reinterpret_cast<const sCQelCmdBackChannelRpc&>(pCmdBuf_[buffer]);
    const bool is_right = Matches(&answer, *element);
    if (waiter.length != nullptr && is_right) *waiter.length = answer.file.words[0];
    if (waiter.succeeded != nullptr) *waiter.succeeded = is_right && answer.header.status == 0;
    eventMap_.Return(element);
    // Comes after the results are stored: the waiter in PostFile() reads them as soon as it wakes,
    // and they lie on its stack, which is gone once it returns.
    if (waiter.semaphore != 0) pellum::port::signal(waiter.semaphore);

    if (cached_ == 0) return;
    // Overwrites the answer, so everything needed from it has to have been read by now. The cache
    // is a ring: its oldest place moves on by one and wraps at cacheSize.
    Transmit(cache_[oldestCached_], buffer);
    oldestCached_ = (oldestCached_ + 1) % cacheSize;
    --cached_;
}
