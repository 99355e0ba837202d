/*
 * Carries out a request in two phases: Prepare checks every entry and creates the operations that
 * are still missing, and can refuse; Run then loads the configurations and starts the actions in
 * list order, with no way to refuse. Two banks, each with its own DMA manager, completion signal
 * and result buffer, take turns from action to action, so that one action can be set up while the
 * one before it still runs. Operations stay in one table across requests, and each works in its
 * own block of a single shared allocation.
 */
#include "camera/IspEngine/agent/OperationRunner.h"

#include "camera/IspEngine/Fiske/CIspOperationRuntimeResourceFiske.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"

OperationRunner::Place OperationRunner::Place::In(std::span<std::byte> memory,
                                                  const sCIspActionBuffer& entry) {
    // The offset is cut to the memory's size because subspan past the end is undefined. An entry
    // at offset 5000 in 4096 bytes gets an empty rest and a room of 0, and the check of the
    // picture then has that number to judge.
    const std::span rest = memory.subspan(std::min<std::size_t>(entry.offset, memory.size()));
    return {CIspOperationFiske::_sBufferInfo(
                {rest.data(), 1, entry.width, entry.height, entry.stride, entry.format}),
            rest.size()};
}

OperationRunner::OperationRunner(CObject& owner, const char* clientName, unsigned int nbrOfReq,
                                 std::uint32_t memoryTag)
    : owner_(owner), memoryTag_(memoryTag),
      pIspClient(pellum::make<CIspEngineClientFiske>("NULL != pIspClient", clientName, &owner,
                                                     nbrOfReq, false)) {
    pIspClient->Unmask(INTERRUPT_SRC_SOURCE_DONE);
    isrHandle_ = pIspClient->InterruptRegister(INTERRUPT_SRC_SOURCE_DONE, ISRVisProcDone, nullptr);
    for (Bank& bank : banks_) {
        // Both handles are kept: PrepareDMANew takes the manager's pointer, while the start and
        // the return go by its id.
        bank.dmaId = pIspClient->DmaManagerGet(&bank.pDmaManager);
        PELLUM_CHECK_TEXT(ASSERT, "NULL != pDmaManagerList[i]", bank.pDmaManager != nullptr);
    }
    ISP_LOG(50, "opBlock %u", static_cast<unsigned int>(opBlock));
}

OperationRunner::~OperationRunner() {
    for (const Bank& bank : banks_)
        pIspClient->DmaManagerReturn(bank.dmaId, false);
    pIspClient->InterruptUnregister(isrHandle_);
    pIspClient->Mask(INTERRUPT_SRC_SOURCE_DONE);
    if (pMemoryNewM2MGlobal != nullptr) CSharedMemory::Free(pMemoryNewM2MGlobal);
}

int OperationRunner::ISRVisProcDone(void*, unsigned int status, eQispInterruptSource, unsigned int,
                                    unsigned int semaphore) {
    // It is registered with a null context, so it has no runner to reach. The semaphore among its
    // arguments is what tells the two banks apart.
    return CIspOperationRuntimeResourceFiske::SignalIf(status, 0x0C030000, semaphore);
}

// --- before anything changes ---------------------------------------------------------------------

isp::Refusal OperationRunner::Check(const Request& request) const {
    // A copy, to which the request's own definitions are added: an action may use a global
    // operation that the same request defines, and a refusal leaves globalDefined_ as it was.
    std::bitset defined = globalDefined_;
    for (const isp::ListedOperation& it : request.operations) {
        if (it.IsLocal()) continue;
        ISP_TRY(Operation::Check(it.config));
        defined[it.opId] = true;
    }
    for (std::size_t index = 0; const isp::ListedAction& action : request.actions) {
        const std::uint32_t opId = action.Operation();
        if (action.IsLocal()) {
            // A local action's identifier is a place in this request's operation list, and the
            // entry found there has to be local too.
            ISP_REQUIRE_TEXT("i < pOpListHdr->tot", opId < request.operations.size());
            ISP_REQUIRE_TEXT("pOpItem->opId == CISP_GENERAL_PROCESS_OPERATION_LOCAL_ID",
                             request.operations[opId].IsLocal());
            // Local configurations are checked by way of the actions. One that no action names is
            // neither checked here nor loaded later.
            ISP_TRY(Operation::Check(request.operations[opId].config));
        } else {
            // Has to come before defined[opId], since a bitset's operator[] doesn't check its
            // index.
            ISP_REQUIRE(opId < maxGlobalOpNbr);
            ISP_REQUIRE_TEXT("NULL != globalOp[opId]", defined[opId]);
        }
        // A detector that gets no pixels never ends.
        ISP_REQUIRE(action.bufferList[RES_KEY_INPUT].is_used());
        for (std::size_t slot = 0; slot < action.nbrOfBuffer; ++slot) {
            if (!action.bufferList[slot].is_used()) continue;
            Place place;
            ISP_TRY(request.Bind(index, slot, action.bufferList[slot], place));
            ISP_TRY(Operation::Check(slot, place.picture, place.room));
        }
        ++index;
    }
    return nullptr;
}

isp::Refusal OperationRunner::Provide(std::size_t place) {
    std::unique_ptr<Operation>& it = operations_[place];
    // Created at first use and kept for later requests. Place 3 works in the bytes from 3 *
    // opBlock on. The configuration is null here because CommonInit brings it during the run.
    if (!it)
        it = pellum::try_make<Operation>("KeyOp", &owner_, nullptr,
                                         pMemoryNewM2MGlobal + place * opBlock, opBlock);
    ISP_REQUIRE_TEXT("NULL != *pTemp", it != nullptr);
    return nullptr;
}

isp::Refusal OperationRunner::Prepare(const Request& request) {
    // Comes first, so that a refused list neither takes memory nor creates an operation.
    ISP_TRY(Check(request));
    // One allocation serves the whole table until the destructor. If it fails, the pointer stays
    // null and the next request tries again.
    if (pMemoryNewM2MGlobal == nullptr)
        pMemoryNewM2MGlobal = static_cast<std::byte*>(
            CSharedMemory::Malloc(operations_.size() * opBlock, memoryTag_));
    ISP_REQUIRE(NULL != pMemoryNewM2MGlobal);
    // Global operations are provided even if no action here uses them, since a later request may.
    // Local ones come from the actions below.
    for (const isp::ListedOperation& it : request.operations)
        if (!it.IsLocal()) ISP_TRY(Provide(it.opId));
    for (const isp::ListedAction& it : request.actions)
        ISP_TRY(Provide(PlaceInTable(it)));
    return nullptr;
}

// --- a run ---------------------------------------------------------------------------------------

void OperationRunner::CheckAndUpdateAnGlobalOp(const isp::ListedOperation& item) {
    if (item.IsLocal()) return void(ISP_LOG(50, "LOCAL_ID, skipping Global\n"));
    // For an identifier that is already defined, this replaces the configuration. Of two entries
    // with the same opId the later one counts for all actions, because Run goes through the whole
    // list before it starts any.
    operations_[item.opId]->CommonInit(item.config);
    ISP_LOG(40,
            globalDefined_[item.opId] ? "GP: Update Global ResKey Op  %d"
                                      : "GP: Create Global ResKey Op  %d",
            item.opId);
    // Set after the log line, which chooses between "Update" and "Create" by the old value.
    globalDefined_[item.opId] = true;
}

void OperationRunner::UpdateAnLocalOp(const isp::ListedOperation& item, std::size_t index) {
    // localUpdated_ lasts for one request and localEverUsed_ for the runner's life. Several
    // actions on one local operation load its configuration once; the next request loads it again.
    if (localUpdated_[index]) return;
    operations_[maxGlobalOpNbr + index]->CommonInit(item.config);
    if (!localEverUsed_[index]) Operation::InfoKeyConfig(item.config, DbgLevelGet());
    ISP_LOG(40,
            localEverUsed_[index] ? "GP: Update Local ResKey Op  %d"
                                  : "GP: Create Local ResKey Op  %d",
            static_cast<int>(index));
    localUpdated_[index] = localEverUsed_[index] = true;
}

void OperationRunner::Start(const Request& request, std::size_t index, Bank& bank) {
    const isp::ListedAction& action = request.actions[index];
    const int number = static_cast<int>(index);
    Operation& operation = *operations_[PlaceInTable(action)];
    ISP_LOG(40, "Action Item %d opId %d", number, action.Operation());
    if (action.IsLocal()) {
        ISP_LOG(40, "GP: Action %d is local", number);
        UpdateAnLocalOp(request.operations[action.Operation()], action.Operation());
    } else {
        ISP_LOG(40, "GP: Action %d uses Global Op %d addr %p", number, action.opId,
                static_cast<void*>(&operation));
    }

    Operation::_sBufferInfo buffers[Operation::slots];
    for (unsigned int slot = 0; slot < action.nbrOfBuffer; ++slot) {
        const sCIspActionBuffer& entry = action.bufferList[slot];
        if (!entry.is_used()) {
            ISP_LOG(50, "No %d Buffer of Op is not set buffer id 0x%x", slot, entry.bufferId);
            continue;
        }
        Place place;
        // The answer can be dropped because Check has had the same entry bound without a refusal.
        request.Bind(index, slot, entry, place);
        const auto& it = buffers[slot] = place.picture;
        ISP_LOG(40, "ActBuf %d (Idx %d) addr %p stride %zu fmt %d w %d h %d", slot, entry.index(),
                it.baseAddr, it.stride, it.format, it.width, it.height);
    }
    const auto resultId = static_cast<std::uint16_t>(action.bufferList[RES_KEY_RESULT].bufferId);
    // One row of 64 bytes that carries the entry's buffer id. It lies in the bank and not on the
    // stack, since its address goes to the client and the action can outlast this call.
    bank.result = {buffers[RES_KEY_RESULT].baseAddr, 1,         64, 1, 64,
                   CISP_INPUT_FORMAT_RAW8,           {resultId}};
    ISP_LOG(50, "GPVis Prepare DMA");
    operation.PrepareDMANew(bank.pDmaManager, buffers);
    ISP_LOG(50, "GPVis StarOp");
    pIspClient->StartAnOperatoin(&operation, bank.dmaId, bank.semaProcDone,
                                 buffers[RES_KEY_RESULT].active ? &bank.result : nullptr, 0, 1);
}

void OperationRunner::Run(const Request& request) {
    for (const isp::ListedOperation& it : request.operations)
        CheckAndUpdateAnGlobalOp(it);
    // The same place in the next list may hold another configuration, so nothing counts as loaded
    // at the start of a request.
    localUpdated_.reset();

    const std::size_t count = request.actions.size(), ahead = request.dualBank ? 1 : 0;
    ISP_LOG(40, "GP: numOps %d numActs %d", static_cast<int>(request.operations.size()),
            static_cast<int>(count));
    // With dualBank and three actions there are four passes: start 0; start 1 and wait for 0;
    // start 2 and wait for 1; wait for 2. Action 2 reuses bank 0, which the second pass has waited
    // for. Without dualBank each pass starts an action and waits for it. An empty list waits for
    // nothing in either mode.
    for (std::size_t index = 0; index < count + ahead; ++index) {
        if (index < count) Start(request, index, banks_[index % 2]);
        if (index < ahead) continue;
        ISP_LOG(50, "GPVis WaitOP");
        pellum::port::wait(banks_[(index - ahead) % 2].semaProcDone, PELLUM_FOR_EVER);
    }
}
