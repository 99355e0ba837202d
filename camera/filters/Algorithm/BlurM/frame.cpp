// A frame's way through the filter: measured here or by the host, its results handed on, and the
// files that show what went in and came out.

#include "camera/bases/post.h"
#include "camera/filters/Algorithm/BlurM/BlurM.h"
#include "camera/filters/Algorithm/BlurM/CBlurM.h"
#include "camera/records/metadata.h"
#include "pellum/board.h"
#include "pellum/memory/cached.h"
#include "rtxc/arm.h"

#include <cstdio>

namespace {

std::uint32_t halved(std::uint32_t size) { return (size + 1) / 2; }

} // namespace

const sMetaData& CBlurM::MetaData() const { return *task_.bufMetadata.as<sMetaData>(); }

BlurM::Context& CBlurM::ContextCached() const {
    return *static_cast<BlurM::Context*>(pellum::cached(task_.bufContext->DataPointer()));
}

CRPCClient* CBlurM::RpcClient() {
    CRPCClient* const client = CRPCClient::instance;
    return client != nullptr && client->Enabled() != 0 ? client : nullptr;
}

// --- the measurement -----------------------------------------------------------------------------

void CBlurM::Process() {
    Fill(record_);
    DumpInputs(record_);
    BlurM::Prepare(&record_);
    if (!HasMeasuredLevel(record_)) {
        PELLUM_ERROR(debugLevel_, "%s: frame %u has no level %u", NameGet(), task_.frame.frameCount,
                     record_.frame.useLvl);
        Post(DONE);
    } else if (CRPCClient* const client = rpcMode_ != LOCAL ? RpcClient() : nullptr) {
        ProcessRemotely(*client);
    } else {
        ProcessHere();
        Post(DONE);
    }
}

void CBlurM::Fill(BlurM::Record& context) const {
    const sMetaData& meta = MetaData();
    context.channel = meta.channel;
    context.frameNumber = task_.frame.frameCount;
    context.lensPosition = meta.af.lensPosition;
    context.lensMoving = meta.af.lensMoving;
    context.lux = meta.ae.luxLevel;
    std::ranges::copy(meta.af.windowLeft, context.winX);
    std::ranges::copy(meta.af.windowTop, context.winY);
    std::ranges::copy(meta.af.windowWidth, context.winW);
    std::ranges::copy(meta.af.windowHeight, context.winH);
    context.isDEFAULT = meta.af.defaultWindow;
    context.isFD = meta.af.faceWindow;
    context.isTTF = meta.af.touchWindow;
    context.logFlags = static_cast<std::uint8_t>(logFlags_);

    context.frameWidth = task_.frame.width;
    context.frameHeight = task_.frame.height;
    context.inputCount = BLURM_LEVELS;
    std::uint32_t width = task_.frame.width, height = task_.frame.height;
    for (std::uint8_t level = 0; level < BLURM_LEVELS; ++level) {
        width = halved(width);
        height = halved(height);
        context.inputs[level] = {level, width, height,
                                 static_cast<u32>(task_.bufPyramidY->Size(level)),
                                 static_cast<u32>(task_.bufPyramidY->Stride(level))};
    }

    if ((logFlags_ & 1) == 0) return;
    CLogger::Print("BlurM: CH%d #%08d POS %3d LUX %4d isDEFAULT=%d isFD=%d isTTF=%d\n",
                   context.channel, context.frameNumber, context.lensPosition, context.lux,
                   context.isDEFAULT, context.isFD, context.isTTF);
    CLogger::Print("BlurM: sizeof(pTask->pContext->buffers)=%lu\n", sizeof(BlurM::Scratch));
    for (std::size_t i = 0; i < BlurM::window_tot; ++i) {
        const int x = context.winX[i], y = context.winY[i], w = context.winW[i],
                  h = context.winH[i];
        CLogger::Print("BlurM: WIN[%d][sx,sy,ex,ey,w,h]=[%d, %d, %d, %d, %d, %d]\n",
                       static_cast<int>(i), x, y, x + w, y + h, w, h);
    }
}

/// Pyramids needn't have all levels, and the others show older frames.
bool CBlurM::HasMeasuredLevel(const BlurM::Record& context) const {
    const std::size_t used = context.frame.useLvl;
    const BlurM::Input& input = context.inputs[used];
    return used < task_.frame.pyramidLevels && task_.bufPyramidY->DataPointer(used) != nullptr &&
           input.stride >= input.width && std::uint64_t{input.stride} * input.height <= input.size;
}

/// The pyramid comes from the ISP, behind the cache's back.
void CBlurM::ProcessHere() {
    const unsigned char* inputs[BLURM_LEVELS];
    for (std::size_t level = 0; level < BLURM_LEVELS; ++level)
        inputs[level] = static_cast<const unsigned char*>(
            pellum::cached(task_.bufPyramidY->DataPointer(level)));
    const std::size_t used = record_.frame.useLvl;
    const BlurM::Input& input = record_.inputs[used];
    InvalidateDataCacheRange(inputs[used], std::size_t{input.stride} * input.height);
    BlurM::Process(&record_, ContextCached().scratch, inputs);
}

void CBlurM::ProcessRemotely(CRPCClient& client) {
    BlurM::Context& context = ContextCached();
    static_cast<BlurM::Record&>(context) = record_;
    const auto address = pellum::board.address_of;
    WriteBackDataCacheRange(&context, BlurM::Context::size);
    task_.remote = true;
    _sRPCUserRequestCmd request = {};
    request.id = BlurM::remote_procedure;
    request.buf[request.nbrOfBuf++] = {address(&context), BlurM::Context::size, 0};
    for (std::size_t level = 0; level < BLURM_LEVELS; ++level)
        request.buf[request.nbrOfBuf++] = {address(task_.bufPyramidY->DataPointer(level)),
                                           record_.inputs[level].size, 1};
    if (rpcMode_ == REMOTE_CALLING_BACK) {
        request.useCallback = 1;
        request.pCb = RemoteDone;
        request.context[0] = reinterpret_cast<std::uintptr_t>(this);
        request.context[1] = record_.frameNumber;
        client.SendUserRequest(&request);
    } else {
        request.sem = rpcSemaWait_;
        client.SendUserRequest(&request);
        Post(DONE);
    }
}

void CBlurM::RemoteDone(_sRPCUserRequestCmd* request, rpc::Status status) {
    auto* const self = reinterpret_cast<CBlurM*>(request->context[0]);
    self->task_.remoteStatus = status;
    if (status == EXE_STATUS_RUN_ERROR_OTHERS)
        CLogger::Print("RPC ERROR: BLURM RPC_STATUS=%s!!!\n", rpc::name_of(status));
    pellum::port::signal(self->rpcSemaDone_);
}

/// What has been measured goes to the focus filter.
void CBlurM::Complete() {
    if (task_.remote) {
        constexpr std::size_t head = offsetof(BlurM::Record, channel);
        BlurM::Context& context = ContextCached();
        InvalidateDataCacheRange(&context, head);
        InvalidateDataCacheRange(context.tiles, sizeof(sBlurMOutput));
        record_ = context;
    }
    DumpContext();
    CPipe* const pipe = outputPipe_[BLURM_OUTPUT_PIN_CAF];
    const bool measured = task_.remoteStatus == EXE_STATUS_OK && record_.status == BlurM::measured;
    if (!measured || !task_.bufOutput || pipe == nullptr) return;
    auto* const pOutput = task_.bufOutput.as<sBlurMOutput>();
    PELLUM_CHECK(ASSERT, pOutput != nullptr);
    std::ranges::copy(record_.tiles, pOutput->tiles);
    std::memcpy(&pOutput->frame, record_.measuredFrame, sizeof(pOutput->frame));
    task_.bufOutput->PayloadSet(sizeof(*pOutput));
    task_.bufOutput->WriteBack();
    const bool posted = camera::post_buffers(pipe, deliveredMessages_, {task_.bufOutput.get()});
    PELLUM_CHECK_TEXT(ASSERT, "rc == 0", posted);
}

// --- files ---------------------------------------------------------------------------------------

void CBlurM::Dump(CRPCClient& client, const void* data, std::size_t size, const char* name) {
    const int status = client.FileWrite(name, std::strlen(name), data, size, false);
    CLogger::Print("BlurM: CH%d wrote %s (%zu bytes, status = %s)\n", MetaData().channel, name,
                   size, rpc::name_of(rpc::Status(status)));
}

void CBlurM::DumpInputs(const BlurM::Record& context) {
    if (writeCount_ == 0) return;
    const sMetaData& meta = MetaData();
    CRPCClient* const client = RpcClient();
    if (client == nullptr) {
        CLogger::Print("BlurM: CH%d #%08d failed to write inputs (RPC client not available)\n",
                       meta.channel, meta.frameCount);
        return;
    }
    u32 width = context.frameWidth, height = context.frameHeight;
    std::size_t i = 0;
    for (const CBuffer::Plane& plane : task_.bufPyramidY->Planes()) {
        width = halved(width);
        height = halved(height);
        char name[CRPCClient::maxNameLen];
        std::snprintf(name, sizeof(name), "CH%d-%08d-pos%d.%dx%d.%zu.%zux%zu-%zu.pyr", meta.channel,
                      context.frameNumber, meta.af.lensPosition, context.frameWidth,
                      context.frameHeight, i++, std::size_t{width}, std::size_t{height},
                      plane.stride);
        if (plane.block != nullptr && plane.size != 0) Dump(*client, plane.block, plane.size, name);
    }
}

void CBlurM::DumpContext() {
    if (writeCount_ == 0) return;
    BlurM::Context& context = ContextCached();
    static_cast<BlurM::Record&>(context) = record_;
    CRPCClient* const client = RpcClient();
    if (client == nullptr) {
        CLogger::Print("BlurM: CH%d #%08d failed to write context (RPC client not available)\n",
                       context.channel, context.frameNumber);
    } else {
        char name[CRPCClient::maxNameLen];
        std::snprintf(name, sizeof(name), "CH%d-%08d-pos%d.ctx", context.channel,
                      context.frameNumber, context.lensPosition);
        Dump(*client, &context, BlurM::Context::size, name);
    }
    if (--writeCount_ != 0)
        CLogger::Print("BlurM: CH%zu finished writing #%08d (%d to go)\n", channel_,
                       context.frameNumber, writeCount_);
    else
        CLogger::Print("BlurM: CH%zu finished writing #%08d (done)\n", channel_,
                       context.frameNumber);
}
