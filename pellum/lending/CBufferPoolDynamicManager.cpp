#include "pellum/lending/CBufferPoolDynamicManager.h"

#include "arch/processor.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/link/host_check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/mailbox.h"

#include <algorithm>

namespace lending = pellum::lending;
namespace port = pellum::port;
using pellum::board;

static_assert(pellumInterProcBuffDescr::planesMax == CBuffer::idTot);

struct CBufferPoolDynamicManager::Command {
    enum class Code : std::uint32_t { attach, detach, recycle, in_flight };

    pellum::Mailbox::Header header = {};
    Code code = {};
    std::size_t id = 0;
    CBufferPoolDynamic* pool = nullptr;
    eRecycleMode mode = RECYCLE_NONE;
    std::size_t answer = 0;
};

namespace {

constexpr std::size_t task_stack = 768;
constexpr std::size_t mailbox_depth = 32;

bool is_the_hosts(const CBuffer* buffer) {
    return buffer != nullptr && buffer->Owner()->IDGet() != CBufferPool::noID;
}

} // namespace

CBufferPoolDynamicManager::CBufferPoolDynamicManager(
    const char* name, CObject* parent, CChannelManager* chManH2T, std::size_t indexH2T,
    CChannelManager* chManT2H, std::size_t indexT2H, std::size_t maxBuff, bool describeEmptySlots)
    : CObject(name, parent), chManH2T_(chManH2T), indexH2T_(indexH2T), maxBuff_(maxBuff),
      describeEmptySlots_(describeEmptySlots),
      accounts_(pellum::make_array<Account>("poolArray != 0", maxBuff)),
      cmdMbox_(CMailboxPool::Instance()->ObjectAcquire()),
      cmdMboxSema_(CSemaphorePool::Instance()->ObjectAcquire()), toHost_(chManT2H, indexT2H) {
    PELLUM_CHECK(PRE, chManH2T != 0);
    PELLUM_CHECK(PRE, maxBuff != 0, (void)0);
    PELLUM_CHECK(ASSERT, cmdMboxSema_ != (SEMA)0);
    PELLUM_CHECK_TEXT(ASSERT, "cmdMbox != (MBOX)0",
                      cmdMbox_ != 0 &&
                          pellum::mailbox(cmdMbox_).open(sizeof(Command), mailbox_depth));
    pellum::mailbox(cmdMbox_).attach(cmdMboxSema_);
    chH2T_ = chManH2T->RegisterByIndex(indexH2T, task_.Signal());
    PELLUM_CHECK_TEXT(ASSERT, "h->chH2T != 0", chH2T_ != nullptr);
}

CBufferPoolDynamicManager::~CBufferPoolDynamicManager() {
    PELLUM_CHECK_TEXT(ASSERT, "h->managed == 0", managed_ == 0);
    chManH2T_->Unregister(chH2T_);
    pellum::mailbox(cmdMbox_).close();
    CMailboxPool::Instance()->Return(cmdMbox_);
    CSemaphorePool::Instance()->Return(cmdMboxSema_);
}

void CBufferPoolDynamicManager::Start(int priority) {
    task_.Start<&CBufferPoolDynamicManager::Task>(this, priority, task_stack);
}

void CBufferPoolDynamicManager::Task() {
    const SEMA semaphores[] = {task_.Signal(), toHost_.Signal(), cmdMboxSema_, task_.End(), 0};
    for (SEMA woken; (woken = port::wait_any(semaphores)) != task_.End();) {
        if (woken == task_.Signal())
            TakeLendings();
        else if (woken == toHost_.Signal())
            toHost_.Collect();
        else
            CmdProcess();
    }
}

// --- commands ---

void CBufferPoolDynamicManager::Attach(std::size_t id, CBufferPoolDynamic* hPool) {
    PELLUM_CHECK(PRE, hPool != 0, return );
    Command command{.code = Command::Code::attach, .id = id, .pool = hPool};
    Call(command);
}

void CBufferPoolDynamicManager::Detach(std::size_t id) {
    Command command{.code = Command::Code::detach, .id = id};
    Call(command);
}

void CBufferPoolDynamicManager::Recycle(std::size_t id, eRecycleMode mode) {
    Command command{.code = Command::Code::recycle, .id = id, .mode = mode};
    Call(command);
}

std::size_t CBufferPoolDynamicManager::InFlight(std::size_t id) {
    Command command{.code = Command::Code::in_flight, .id = id};
    Call(command);
    return command.answer;
}

void CBufferPoolDynamicManager::Call(Command& command) {
    PELLUM_CHECK_TEXT(PRE, "id < max", command.id < maxBuff_, return );
    pellum::mailbox(cmdMbox_).call(&command, PELLUM_FOR_EVER);
}

void CBufferPoolDynamicManager::CmdProcess() {
    Command command;
    if (!pellum::mailbox(cmdMbox_).receive(&command)) return;
    Account& account = accounts_[command.id];
    switch (command.code) {
    case Command::Code::attach:
        PELLUM_CHECK_TEXT(ASSERT, "poolArray[container->attach.id] == 0", account.pool == nullptr,
                          --managed_);
        account.pool = command.pool;
        ++managed_;
        break;
    case Command::Code::detach:
        if (account.pool != nullptr) --managed_;
        account.pool = nullptr;
        break;
    case Command::Code::recycle:
        account.mode = command.mode;
        break;
    case Command::Code::in_flight:
        command.answer = account.received - account.returned;
        break;
    }
    ++commands_;
    pellum::mailbox(cmdMbox_).acknowledge(&command);
}

// --- from the host ---

void CBufferPoolDynamicManager::TakeLendings() {
    std::uint64_t pointer;
    std::uint32_t size, argument;
    while (IOProcessorChannelReceive(chH2T_, &pointer, &size, &argument) == 0) {
        PELLUM_HOST_CHECK(pointer != 0);
        if (pointer != 0) ProcessH2T(pointer, size, argument);
        ++messages_;
        const auto message =
            static_cast<std::uint32_t>((argument & lending::message) != 0 ? pointer : 0);
        // The slot that has just come has room for its answer.
        IOProcessorChannelSend(chH2T_, message, 0, lending::acknowledgement);
    }
}

/// The host can lend at any time, so a pool may be about to go, or gone. Or it is full, and perhaps
/// nobody takes what is in it: whoever wants something of this task doesn't wait for that.
void CBufferPoolDynamicManager::AddBuffer(const pellumInterProcBuffDescr& descr) {
    constexpr int patience = 100; // tries
    const std::size_t id = descr.pool;
    PELLUM_HOST_CHECK(id < maxBuff_);
    if (Pool(id) != nullptr && !LiesInHostMemory(descr)) return;
    const void* blockArray[CBuffer::idTot];
    std::ranges::transform(descr.address, blockArray, board.pointer_to);
    for (int i = 0; i < patience && Pool(id) != nullptr; ++i) {
        if (Pool(id)->Add(descr.tag, blockArray, pellum::retry_time())) {
            ++accounts_[id].received;
            return;
        }
        CmdProcess();
    }
    SendBack(toHost_.Take(), descr);
}

/// Only further planes may be missing, with address 0. A buffer that is refused doesn't go back: a
/// host that lends again whatever returns would do nothing else.
bool CBufferPoolDynamicManager::LiesInHostMemory(const pellumInterProcBuffDescr& descr) const {
    const CBufferPool& pool = *Pool(descr.pool);
    for (std::size_t plane = 0; plane < pool.BundledBlocksGet(); ++plane) {
        const std::uint32_t address = descr.address[plane];
        if ((address == 0 && plane != 0) || board.takes(address, pool.BufferSizeGet(plane)))
            continue;
        PELLUM_ERROR(DbgLevelGet(), "refused a buffer at %#x\n", address);
        return false;
    }
    return true;
}

// --- to the host ---

bool CBufferPoolDynamicManager::Return(CBufferPoolDynamic* pool, CBuffer* buffer, bool empty) {
    const std::size_t id = pool->IDGet();
    const eRecycleMode mode = Pool(id) != nullptr ? accounts_[id].mode : RECYCLE_NONE;
    const bool stays = mode == RECYCLE_ALL || (mode == RECYCLE_EMPTY && empty);
    if (stays)
        pool->Refill(buffer);
    else
        DeliveryReturn(pool->Vacate(buffer));
    return stays;
}

void CBufferPoolDynamicManager::DeliveryReturn(const CBufferPoolDynamic::Memory& memory) {
    pellumInterProcBuffDescr descr = {};
    std::transform(memory.blockArray, memory.blockArray + memory.blocks, descr.address,
                   board.address_of);
    descr.planes = static_cast<std::uint32_t>(memory.blocks);
    descr.pool = static_cast<std::uint32_t>(memory.id);
    descr.tag = memory.tag;
    const pellum::ReturnChannel::Ticket ticket = toHost_.Take();
    CountReturned(memory.id); // the host's next command may count on that
    SendBack(ticket, descr);
}

void CBufferPoolDynamicManager::SendBack(pellum::ReturnChannel::Ticket ticket,
                                         const pellumInterProcBuffDescr& descr) {
    pellumInterProcMsg message = {.id = PELLUM_INTERPROC_MSG_EXCHANGE, .buff = {}};
    message.buff.buffers = 1;
    message.buff.descr[0] = descr;
    std::ranges::fill(message.buff.descr[0].length, 0); // nothing was written
    toHost_.Send(ticket, message, lending::exchange | lending::message);
}

void CBufferPoolDynamicManager::CountReturned(std::size_t id) {
    const arch::IrqMask mask;
    if (id < maxBuff_) ++accounts_[id].returned;
}

// --- buffers that are shown ---

bool CBufferPoolDynamicManager::TakesDescriptor(const CBuffer* buffer) const {
    return is_the_hosts(buffer) ? buffer->IPCSyncEntry() == nullptr : describeEmptySlots_;
}

bool CBufferPoolDynamicManager::BufferRefFill(pellumInterProcBuffDescr* descr,
                                              CBuffer* buffer) const {
    *descr = {};
    if (!TakesDescriptor(buffer)) return false;
    if (!is_the_hosts(buffer)) return true;
    const std::uint32_t mark = buffer->WriteBackGet() ? descr->cleaned : 0;
    if (mark != 0) buffer->WriteBack();
    for (const CBuffer::Plane& plane : buffer->Planes()) {
        descr->address[descr->planes] = board.address_of(plane.block);
        descr->length[descr->planes++] =
            (static_cast<std::uint32_t>(plane.payload) & descr->payload) | mark;
    }
    descr->pool = static_cast<std::uint32_t>(buffer->Owner()->IDGet());
    descr->tag = buffer->Tag();
    return true;
}

void* CBufferPoolDynamicManager::FindFirstSyncEntry(std::size_t buffers, CBuffer* const* buffer) {
    for (const CBuffer* const it : std::span(buffer, buffers))
        if (is_the_hosts(it) && it->IPCSyncEntry() != nullptr) return it->IPCSyncEntry();
    return nullptr;
}

void CBufferPoolDynamicManager::SetBufferSyncEntry(CBuffer* buffer, void* entry) {
    if (is_the_hosts(buffer) && static_cast<CBufferPoolDynamic*>(buffer->Owner())->ToBeSynced())
        buffer->IPCSyncEntrySet(entry);
}

int CBufferPoolDynamicManager::Info() const {
    const PellumPrinter print = Outputter();
    CObject::Info();
    print("  Thread = %#x, priority = %d\n", static_cast<unsigned>(task_.Number()),
          CTaskPool::PriorityGet(task_.Number()));
    print("  chManH2T = %p, [%s], index = %d\n", static_cast<void*>(chManH2T_),
          chManH2T_->NameGet(), static_cast<int>(indexH2T_));
    toHost_.Info(print);
    print("  Semaphores = %#02x %#02x\n", static_cast<unsigned>(task_.Signal()),
          static_cast<unsigned>(toHost_.Signal()));
    print("  Processed commands = %zu\n", commands_);
    print("  Buffer messages Received = %zu\n", messages_);
    int result = print("  Managed buffer pools = %zu\n", managed_);
    for (std::size_t id = 0; id < maxBuff_; ++id) {
        const Account it = accounts_[id];
        if (it.pool == nullptr) continue;
        print("  pool[%zu] = %p [%s] Recycling %s\n", id, static_cast<void*>(it.pool),
              it.pool->NameGet(), it.mode != RECYCLE_NONE ? "YES" : "NO");
        print("    Buffers received %zu\n", it.received);
        print("    Buffers returned %zu [or pending for synchronous exchanges]\n", it.returned);
        result = print("    Buffers in pool %zu\n",
                       static_cast<std::size_t>(it.pool->BufferInPoolGet()));
    }
    return result;
}
