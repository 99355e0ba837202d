// The filter's life, its states and its commands.

#include "camera/filters/Algorithm/BlurM/CBlurM.h"

#include "arch/tag.h"
#include "camera/common/TaskSignals.h"
#include "camera/records/metadata.h"
#include "camera/wire/properties.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"
#include "pellum/objects/machine_rows.h"

#include <cstring>

using fsm::on, fsm::state, fsm::state_once;

// clang-format off
const sCFSMElem CBlurM::fsmDefinition[] = {
    sCFSMElem::Header("BLURM"),
    state<OFF>,
        on<RESET,    STANDBY>,
    state_once<STANDBY, &CBlurM::FSMStandby>,
        on<RESET,    STANDBY>,
        on<START,    READY>,
        on<CMD,      STANDBY,  &CBlurM::FSMCmd>,
        on<INPUT,    STANDBY,  &CBlurM::FSMDrop>,
        on<TEARDOWN, OFF>,
    state_once<READY, &CBlurM::FSMReady>,
        on<STOP,     STANDBY>,
        on<CMD,      READY,    &CBlurM::FSMCmd>,
        on<INPUT,    BUSY,     &CBlurM::FSMProcess>,
    state<BUSY>,
        on<STOP,     STOPPING>,
        on<CMD,      BUSY>,
        on<INPUT,    BUSY,     &CBlurM::FSMDrop>,
        on<DONE,     READY,    &CBlurM::FSMDone>,
    state_once<STOPPING, &CBlurM::FSMStopping>,
        on<CMD,      STOPPING>,
        on<INPUT,    STOPPING, &CBlurM::FSMDrop>,
        on<DONE,     STANDBY,  &CBlurM::FSMDiscard>,
    sCFSMElem::End(),
};
// clang-format on

namespace {

// One context is enough because the state machine measures a single frame at a time, and
// FSMProcess takes the next context only after the last task has been cleared.
constexpr std::size_t stack_size = 4096, line = 64, planes = 1, contexts = 1, outputs = 3;
constexpr std::size_t context_size = BlurM::Context::size, output_size = sizeof(sBlurMOutput);
// Both queues draw their entries from the same pool: 8 for commands and 2 for frames make 10.
constexpr int messages = 10;

// The allocation and the pool laid over it both take their size from here, so the two can't
// disagree.
std::size_t context_room() {
    return CBufferPoolStatic::PoolSizeGet(contexts, planes, &context_size, &line);
}

} // namespace

// Being nested, it may name the filter's private fields in its rows.
struct CBlurM::Properties {
    static const camera::Property<CBlurM> rows[];
};
// Each text takes a word and then the value: the command handlers pass "set" or "get" for the %s.
constinit const camera::Property<CBlurM> CBlurM::Properties::rows[] = {
    camera::property_word<&CBlurM::writeCount_>(ISP_PROPERTY_BLURM_WRITE,
                                                "BlurM: %s ISP_PROPERTY_BLURM_WRITE = %d\n"),
    camera::property_word<&CBlurM::logFlags_>(ISP_PROPERTY_BLURM_LOG,
                                              "BlurM: %s ISP_PROPERTY_BLURM_LOG = 0x%08X\n"),
    camera::property_word<&CBlurM::rpcMode_>(ISP_PROPERTY_BLURM_RPC_MODE,
                                             "BlurM: %s ISP_PROPERTY_BLURM_RPC_MODE = %d\n"),
};

// The command queue is given this object as a CIOObject pointer, and RunRead casts back by way of
// the same type. Changing one cast without the other would give a wrong address wherever the base
// doesn't lie at the start of the object.
CBlurM::CBlurM(const char* name, CObject* parent, int priority, std::size_t channel)
    : CFilter(name, parent, priority, 1, 1, 0), channel_(channel),
      msgPool_(messages, sizeof(sEntry), alignof(sEntry)),
      cmdQueue_(&msgPool_, static_cast<CIOObject*>(this), 8), bufQueue_(&msgPool_, nullptr, 2),
      contextMem_(CSharedMemory::Malloc(context_room(), arch::tag("BLUR"))),
      rpcSemaDone_(acquire_task_signal("this->rpcSemaDone != (SEMA)0")) {
    char fsmName[nameSize];
    hFSM_ =
        CFSM::Instance()->Create(fsmDefinition, NameAppend(fsmName, "FSM"), this, OFF, 8, 256, 10);
    PELLUM_CHECK_TEXT(ASSERT, "this->hFSM != 0", hFSM_ != nullptr);
    // Without memory there is no context pool. BufferProcessor then queues no frame and posts no
    // INPUT, so FSMProcess never reaches for the null pool.
    if (contextMem_ != nullptr)
        contextPool_ = pellum::make<CBufferPoolStatic>(
            "this->contextPool != nullptr", "BlurMContextPool", this, contextMem_, context_room(),
            contexts, planes, &context_size, &line);
    else
        PELLUM_ERROR(debugLevel_, "%s: no memory, so nothing is measured", NameGet());
    outputPool_ = pellum::make<CBufferPoolStatic>("this->outputPool != nullptr", "BlurMOutputPool",
                                                  this, outputs, planes, &output_size, &line);
    // The machine is created in OFF, where RESET is the only event it knows; this takes it to
    // STANDBY.
    Post(RESET);
    Spawn(stack_size, 1, &rpcSemaDone_, true);
}

/// The task is at rest before its memory goes.
CBlurM::~CBlurM() {
    Stop();
    TearDown();
    CFSM::Instance()->Delete(hFSM_);
    // The pool lies inside contextMem_, so it has to go before that memory is freed.
    contextPool_.reset();
    if (contextMem_ != nullptr) CSharedMemory::Free(contextMem_);
}

void CBlurM::Post(Event event) {
    const int rc = CFSM::PostCallback(hFSM_, event, nullptr);
    PELLUM_CHECK(ASSERT, rc == 0);
}

void CBlurM::SetupExecute() {
    Post(RESET);
    CFilter::SetupExecute();
}
// The table knows TEARDOWN in STANDBY only, so the filter has to be stopped first, as the
// destructor does.
void CBlurM::TearDownExecute() {
    Post(TEARDOWN);
    CFilter::TearDownExecute();
}
void CBlurM::Started() {
    Post(START);
    CFilter::Started();
}
// From READY this leads straight to STANDBY. From BUSY it leads to STOPPING, which is left only
// once the frame under way is done.
void CBlurM::Stopped() {
    Post(STOP);
    CFilter::Stopped();
}

// The semaphore says that the measurement of the current frame has ended; DONE then lets the
// machine finish that frame.
int CBlurM::SignalProcessor(SEMA semaphore) {
    PELLUM_CHECK_TEXT(ASSERT, "false", semaphore == rpcSemaDone_);
    Post(DONE);
    return 0;
}

// --- frames --------------------------------------------------------------------------------------

void CBlurM::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                             std::size_t size, void* extra) {
    PELLUM_CHECK_TEXT(ASSERT, "false", pin == 0);
    // INPUT is posted only for a frame that the queue has accepted. So each INPUT stands for one
    // entry, which FSMProcess or FSMDrop takes out again. A frame that isn't accepted goes to the
    // base class at once.
    if (contextMem_ != nullptr && bufQueue_.Put(0, count, buffers, size, extra) == 0)
        Post(INPUT);
    else
        CFilter::BufferProcessor(pin, count, buffers, size, extra);
}

// Runs only on the way from READY to BUSY. The task must be empty by then: FSMDone and FSMDiscard
// clear it, which also gives up the only context.
int CBlurM::FSMProcess() {
    PELLUM_CHECK_TEXT(ASSERT, "h->task.bufPyramidY == nullptr", !task_.bufPyramidY);
    PELLUM_CHECK_TEXT(ASSERT, "h->task.bufMetadata == nullptr", !task_.bufMetadata);
    PELLUM_CHECK_TEXT(ASSERT, "h->task.bufContext == nullptr", !task_.bufContext);
    sEntry* const pEntry = bufQueue_.GetBuffRef();
    PELLUM_CHECK(ASSERT, pEntry != nullptr);
    task_.bufContext = HeldBuffer::From(contextPool_.get());
    PELLUM_CHECK_TEXT(ASSERT, "h->task.bufContext != nullptr", task_.bufContext);

    const auto& buff = pEntry->entry.buffRef;
    PELLUM_CHECK(ASSERT, buff.buffers == 2);
    PELLUM_CHECK(ASSERT, buff.ref[0] != nullptr);
    PELLUM_CHECK(ASSERT, buff.ref[1] != nullptr);
    PELLUM_CHECK(ASSERT, buff.size == sizeof(sFrameExtraInfo));
    task_.bufPyramidY = HeldBuffer(buff.ref[0]);
    task_.bufMetadata = HeldBuffer(buff.ref[1]);
    // The frame's details are copied out of the queue entry, because the entry goes back to its
    // pool before the measurement starts.
    task_.frame = camera::load<sFrameExtraInfo>(buff.extra);
    PELLUM_CHECK_TEXT(ASSERT, "h->task.pMetaData != nullptr",
                      task_.bufMetadata.as<sMetaData>() != nullptr);
    task_.bufOutput = HeldBuffer::From(outputPool_.get());
    msgPool_.Return(pEntry);
    Process();
    return 0;
}

// Hands the frame to the base class unmeasured. The array of buffers lies within the entry, so the
// entry is returned last.
int CBlurM::FSMDrop() {
    sEntry* const pEntry = bufQueue_.GetBuffRef();
    PELLUM_CHECK(ASSERT, pEntry != nullptr);
    auto& buff = pEntry->entry.buffRef;
    CFilter::BufferProcessor(0, buff.buffers, buff.ref, 0, nullptr);
    msgPool_.Return(pEntry);
    return 0;
}

int CBlurM::FSMDone() {
    Complete();
    // Read before the task is cleared, which would reset the status to OK. When the host has torn
    // down, the STOP posted below leads from READY to STANDBY.
    const bool host_stops = task_.remoteStatus == EXE_STATUS_RUN_ERROR_ISP_TEAR_DOWN;
    task_ = {};
    if (host_stops) Post(STOP);
    return 0;
}

/// The host still works on the record.
int CBlurM::FSMStopping() {
    // This wait uses up the signal that SignalProcessor would otherwise have answered, so DONE is
    // posted here by hand.
    pellum::port::wait(rpcSemaDone_, PELLUM_FOR_EVER);
    Post(DONE);
    return 0;
}

// Unlike FSMDone, it doesn't call Complete: a frame overtaken by a stop is let go without its
// results being used.
int CBlurM::FSMDiscard() {
    task_ = {};
    return 0;
}

// --- commands ------------------------------------------------------------------------------------

int CBlurM::PropertyWrite(u32 property, u32 value, int timeout) {
    sCIOObjectCmd cmd = propertyWrite.build(*this, {true}, property, value);
    return Cmd(&cmd, timeout);
}

/// Commands wait for the end of a frame. Whoever reads waits with his, and whoever writes doesn't.
int CBlurM::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                         void* arguments) {
    // Reads take the way through RunRead, which also carries the answer back to the caller; writes
    // need no such step.
    static constexpr camera::Handlers<2> handlers{
        propertyWrite.on<&CBlurM::CmdPropertyWrite>(),
        {static_cast<std::size_t>(propertyRead.opcode), RunRead}};
    if (handlers[opcode] == nullptr) {
        CAMERA_REFUSE("unexpected command with id = %zu", opcode);
    } else if (cmdQueue_.Put(opcode, size, arguments, handlers[opcode]) != 0) {
        CAMERA_REFUSE("%s: too many commands wait", NameGet());
    } else {
        if (opcode == static_cast<std::size_t>(propertyRead.opcode)) {
            // Set before CMD is posted, so that the command can't run without knowing where its
            // answer goes. A caller with no room for a reply leaves it null.
            reply_ = replyCapacity != 0 ? arguments : nullptr;
            CmdDeferringRequest();
        }
        // STANDBY and READY run the command on this event. BUSY and STOPPING ignore it, and the
        // command stays queued until FSMReady or FSMStandby runs what has gathered.
        Post(CMD);
    }
    return 0;
}

int CBlurM::FSMCmd() {
    // Entering STANDBY or READY has already worked off the older commands, so only the one just
    // announced can be waiting.
    PELLUM_CHECK_TEXT(ASSERT, "h->cmdQueue->Size() == 1", cmdQueue_.Size() == 1);
    return RunCommands();
}

int CBlurM::RunCommands() {
    cmdQueue_.ProcessCmd();
    return 0;
}

void CBlurM::RunRead(void* filter, std::size_t opcode, std::size_t size, void* arguments) {
    constexpr camera::Handler read = propertyRead.on<&CBlurM::CmdPropertyRead>();
    auto* const self = static_cast<CBlurM*>(static_cast<CIOObject*>(filter));
    read.run(filter, opcode, size, arguments);
    // Null either because the caller wanted no reply or because CmdPropertyRead has already
    // abandoned the command; acknowledging it here would then answer it twice.
    if (self->reply_ == nullptr) return;
    std::memcpy(std::exchange(self->reply_, nullptr), arguments, size);
    self->CmdAcknowledge();
}

void CBlurM::CmdPropertyWrite(const camera::NowHead&, u32 property, u32 value) {
    const auto* const known = camera::find_property(Properties::rows, property);
    if (known == nullptr) return CAMERA_REFUSE("unexpected property with id = 0x%08X", property);
    // Modes 0 to 2 pass and 3 is refused. The value is unsigned, so -1 arrives as 0xFFFFFFFF and
    // is refused too.
    if (property == ISP_PROPERTY_BLURM_RPC_MODE && value >= REMOTE_MODES) {
        CLogger::Print("BlurM: invalid RPC mode (%d), property ISP_PROPERTY_BLURM_RPC_MODE not "
                       "set\n",
                       value);
        return CmdRefuse();
    }
    CLogger::Print(known->text, "set", value);
    known->write(*this, value);
}

void CBlurM::CmdPropertyRead(const camera::NowHead&, u32 property, u32& value) {
    const auto* const known = camera::find_property(Properties::rows, property);
    if (known == nullptr) {
        PELLUM_ERROR(debugLevel_, "unexpected property with id = 0x%08X", property);
        // Clearing reply_ keeps RunRead from copying and acknowledging an answer that doesn't
        // exist.
        if (std::exchange(reply_, nullptr) != nullptr) CmdAbandon();
        return;
    }
    value = known->read(*this);
    CLogger::Print(known->text, "get", value);
}
