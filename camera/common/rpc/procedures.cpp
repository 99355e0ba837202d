// Procedures that the host runs for the firmware, and the three of them that work on files.

#include "camera/common/rpc/CRPCClient.h"

#include "arch/cache.h"
#include "arch/processor.h"
#include "pellum/board.h"
#include "pellum/filters/CPipe.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

namespace port = pellum::port;

int CRPCClient::SendUserRequest(_sRPCUserRequestCmd* pCmd) {
    PELLUM_CHECK(ASSERT, NULL != pCmd);
    const bool waits = pCmd->useCallback == 0;
    if (waits) {
        PELLUM_CHECK(ASSERT, 0 != pCmd->sem);
        port::clear(pCmd->sem);
    } else {
        PELLUM_CHECK_TEXT(ASSERT, "(SEMA)NULL == pCmd->sem", pCmd->sem == 0);
        PELLUM_CHECK(ASSERT, NULL != pCmd->pCb);
    }
    if (pCmd->nbrOfBuf > maxBufNbr) {
        PELLUM_ERROR(debugLevel_, "%s: refused a call with %u buffers", NameGet(), pCmd->nbrOfBuf);
        return -1;
    }
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, deliveredMessages_++, sizeof(*pCmd));
    std::memcpy(&message.data, pCmd, sizeof(*pCmd));
    const int rc = pPipe_->Post(&message, PELLUM_FOR_EVER);
    PELLUM_CHECK(ASSERT, rc == 0);
    if (waits) port::wait(pCmd->sem, PELLUM_FOR_EVER);
    return 0;
}

void CRPCClient::DataProcessor(std::size_t pin, std::size_t size, void* data) {
    PELLUM_CHECK_TEXT(ASSERT, "0", pin <= 1);
    if (pin == 1) return;
    PELLUM_CHECK_TEXT(ASSERT, "size == sizeof(*pRequest)", size == sizeof(_sRPCUserRequestCmd));
    auto request = camera::load<_sRPCUserRequestCmd>(data);
    PELLUM_MESSAGE(debugLevel_, "Got a request from the user now here (0x%x 0x%x)\n", request.id,
                   request.nbrOfBuf);
    Call(&request);
}

void CRPCClient::Call(_sRPCUserRequestCmd* pRequest) {
    rpc::Call call;
    rpc::Procedure& procedure = call.rpcList[0];
    procedure.id = pRequest->id;
    procedure.nbfOfBuf = pRequest->nbrOfBuf;
    for (std::uint32_t i = 0; i < pRequest->nbrOfBuf; ++i)
        procedure.bufferList[i] = {pRequest->buf[i].addr, pRequest->buf[i].size,
                                   pRequest->buf[i].isRO};

    PELLUM_MESSAGE(debugLevel_, "%s: RPC Call (%d) being sent to the host.\n", NameGet(),
                   pRequest->id);
    pRpcOrig_->call = call;
    ExchangeInPlace(pRpcOrig_->call);
    call = pRpcOrig_->call;
    PELLUM_MESSAGE(debugLevel_, "%s: RPC Call (%d) retured from host with rc %d\n", NameGet(),
                   pRequest->id, 0);

    const rpc::Call* const pRpc = &call;
    for (std::uint32_t i = 0; i < pRequest->nbrOfBuf; ++i) {
        PELLUM_CHECK(ASSERT, pRpc->rpcList[0].bufferList[i].addr == pRequest->buf[i].addr);
        PELLUM_CHECK(ASSERT, pRpc->rpcList[0].bufferList[i].isRO == pRequest->buf[i].isRO);
        PELLUM_CHECK(ASSERT, pRpc->rpcList[0].bufferList[i].size == pRequest->buf[i].size);
    }
    PELLUM_MESSAGE(debugLevel_, "%s: exe Status is %d\n", NameGet(), procedure.status);
    if (pRequest->useCallback != 0)
        pRequest->pCb(pRequest, procedure.status);
    else
        port::signal(pRequest->sem);
}

// --- files ---------------------------------------------------------------------------------------

namespace {

rpc::FileBlock block_for(const char* name, std::size_t nameLen) {
    constexpr std::size_t maxNameLen = CRPCClient::maxNameLen;
    PELLUM_CHECK(ASSERT, nameLen <= maxNameLen);
    rpc::FileBlock block = {};
    std::memcpy(block.name, name, nameLen);
    block.nameLen = static_cast<std::uint32_t>(nameLen);
    return block;
}

/// Memory and cache agree afterwards. Whatever shares the first and the last line keeps its value.
void settle(const void* buffer, std::size_t size) {
    arch::data_cache_range(arch::CacheOperation::clean_invalidate,
                           reinterpret_cast<std::uintptr_t>(buffer), size);
    arch::barrier();
}

} // namespace

/// `block` comes back as the host has left it.
int CRPCClient::FileCall(std::uint32_t procedure, rpc::FileBlock& block, const void* buffer,
                         std::size_t size) {
    const auto address = pellum::board.address_of;
    _sRPCUserRequestCmd request = {};
    request.sem = rpcWaitSema_;
    request.id = procedure;
    request.buf[request.nbrOfBuf++] = {address(&pRpcOrig_->file), sizeof(block), 0};
    if (procedure != rpc::file_info)
        request.buf[request.nbrOfBuf++] = {address(buffer), static_cast<std::uint32_t>(size), 0};

    const CScopedLock guard(mutex_);
    pRpcOrig_->file = block;
    settle(buffer, size);
    const int rc = SendUserRequest(&request);
    PELLUM_CHECK(ASSERT, rc == 0);
    if (procedure == rpc::file_read) settle(buffer, size); // lines may have been fetched ahead
    block = pRpcOrig_->file;
    return static_cast<int>(block.result);
}

int CRPCClient::FileRead(const char* name, std::size_t nameLen, void* buffer, std::size_t size,
                         std::uint32_t offset) {
    if (enabled_ == 0) return 0;
    rpc::FileBlock block = block_for(name, nameLen);
    block.read = {offset, static_cast<std::uint32_t>(size)};
    return FileCall(rpc::file_read, block, buffer, size);
}

int CRPCClient::FileWrite(const char* name, std::size_t nameLen, const void* buffer,
                          std::size_t size, bool append) {
    if (enabled_ == 0) return 0;
    rpc::FileBlock block = block_for(name, nameLen);
    block.write = {static_cast<std::uint32_t>(size), append};
    return FileCall(rpc::file_write, block, buffer, size);
}

int CRPCClient::FileInfo(sCIspCmdBackChannelDbgRPCFileInfo* pInfo) {
    if (enabled_ == 0) return 0;
    PELLUM_CHECK(ASSERT, pInfo->nameLen <= maxNameLen);
    *pInfo = block_for(pInfo->name, pInfo->nameLen);
    return FileCall(rpc::file_info, *pInfo, nullptr, 0);
}
