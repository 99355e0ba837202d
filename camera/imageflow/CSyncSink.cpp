#include "camera/imageflow/CSyncSink.h"

#include "camera/bases/command.h"
#include "camera/common/MemUtil.h"
#include "camera/common/SysUtil.h"
#include "camera/imageflow/pool_ids.h"
#include "camera/records/host/sections.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/lending/CBufferPoolDynamicManager.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

#include <algorithm>

namespace {

bool is_lent(const CBuffer* buffer) {
    return buffer != nullptr && buffer->Owner()->IDGet() != CBufferPool::noID;
}
std::size_t pool_index(const CBuffer* buffer) {
    return buffer->Owner()->IDGet() % CIMAGEFLOW_POOL_ID_TOT;
}
std::size_t pool_channel(const CBuffer* buffer) {
    return buffer->Owner()->IDGet() / CIMAGEFLOW_POOL_ID_TOT;
}

bool is_metadata(const CBuffer* buffer) {
    const std::size_t index = pool_index(buffer);
    return index == CIMAGEFLOW_POOL_ID_META || index == CIMAGEFLOW_POOL_ID_META_CAPTURE_FULL_RES ||
           index == CIMAGEFLOW_POOL_ID_META_DEPTH;
}

bool is_synchronised(std::size_t pin) {
    return pin == CSyncSink::INPUT_VIDEO || pin == CSyncSink::INPUT_DEPTH ||
           pin == CSyncSink::INPUT_HISTORY || pin == CSyncSink::INPUT_VIO;
}

} // namespace

// --- a frame's buffers ---------------------------------------------------------------------------

bool CSyncSink::SyncBuffer::IsComplete() const {
    return std::ranges::all_of(Held(),
                               [](const CBuffer* buffer) { return buffer->GetRetain() == 1; });
}

void CSyncSink::SyncBuffer::Add(CBuffer* buffer) {
    PELLUM_CHECK_TEXT(ASSERT, "mBuffRef.buffers <= PELLUMMSG_REF_MAX", count < PELLUMMSG_REF_MAX);
    buffer->Retain();
    buffer->ReleaseCallbackSet(Callback, this);
    buffers[count++] = buffer;
}

void CSyncSink::SyncBuffer::Remove(CBuffer* buffer) {
    count = static_cast<std::size_t>(std::remove(buffers, buffers + count, buffer) - buffers);
    buffer->Release();
}

void CSyncSink::SyncBuffer::Reset() {
    for (CBuffer* const buffer : Held()) {
        buffer->ReleaseCallbackSet(nullptr, nullptr);
        buffer->Release();
    }
    count = 0;
}

void CSyncSink::SyncBuffer::Callback(void* record, CBuffer* buffer) {
    if (record != nullptr && buffer->GetRetain() == 1)
        pellum::port::signal(static_cast<SyncBuffer*>(record)->sink->mSyncEventSema_);
}

// --- the filter ----------------------------------------------------------------------------------

CSyncSink::CSyncSink(const char* name, CObject* parent, int priority, std::size_t inchannels,
                     std::size_t inports, std::size_t portInputs,
                     CBufferPoolDynamicManager* hManager)
    : CMultiSink(name, parent, priority, inchannels, inports, portInputs), hManager_(hManager),
      mpSyncBufferPool_(static_cast<int>(inchannels * queueDepth), sizeof(SyncBuffer),
                        alignof(SyncBuffer)) {
    PELLUM_CHECK(PRE, hManager != 0);
    PELLUM_CHECK(PRE, inchannels <= ISP_CAMERA_CHANNEL_TOT);
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    mSyncEventSema_ = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, mSyncEventSema_ != (SEMA)0);
    Spawn(2048, 1, &mSyncEventSema_, false);
}

CSyncSink::~CSyncSink() { Stop(); }

void CSyncSink::BufferProcessor(std::size_t input, std::size_t count, CBuffer** buffers,
                                std::size_t size, void* extra) {
    const std::size_t ch = InputPinChannel(input), pin = input % in_.pins;
    const Buffers message(buffers, count);
    const Extra data(static_cast<const std::byte*>(extra), size);
    CBuffer* found[PELLUMMSG_REF_MAX];
    PELLUM_CHECK(ASSERT, count <= PELLUMMSG_REF_MAX);
    const Buffers lent(found, std::ranges::copy_if(message, found, is_lent).out);

    if (!lent.empty() && is_synchronised(pin)) {
        PELLUM_FLOW(debugLevel_, " should Sync %ld dynamic bufs for ch=%ld, pin =%ld", lent.size(),
                    ch, pin);
        Hold(ch, lent, data);
    } else if (!lent.empty()) {
        UpdateMetaDataCrc(lent);
        // The host may be told of the empty places, too, as long as one message has room for them.
        GiveToHost(input, count <= PELLUM_INTERPROC_BUFF_TOT ? message : lent, data);
    }
    for (CBuffer* const buffer : message)
        if (buffer != nullptr) buffer->Release();
    CheckSyncBufferQ();
}

int CSyncSink::SignalProcessor(SEMA semaphore) {
    PELLUM_CHECK_TEXT(ASSERT, "0", semaphore == mSyncEventSema_);
    CheckSyncBufferQ();
    return 0;
}

void CSyncSink::Drain(std::size_t ch) {
    while (channels_[ch].At(0) != nullptr)
        PopSyncBufferQ(ch);
}

void CSyncSink::Stopped() {
    for (std::size_t ch = 0; ch < in_.channels; ++ch)
        Drain(ch);
    CMultiSink::Stopped();
}

void CSyncSink::ChannelStopped(std::size_t ch) {
    const std::size_t master = CSystemConfigurator::MasterChannelGet(ch);
    CSystemConfigurator* const system = CSystemConfigurator::Instance();
    const bool in_step =
        system != nullptr && (system->SysConfigGet()->syncChannelMask >> ch & 1) != 0;
    PELLUM_FLOW(debugLevel_, " ch=%ld, masterCh=%ld, msSyncEn=%d, syncQSize=%ld", ch, master,
                in_step, channels_[ch].mpSyncBufferQ.Size());
    Drain(ch);
    CMultiSink::ChannelStopped(ch);
    if (!in_step || master == ch || master >= in_.channels) return;

    // Its frames may also wait among the master's. The records stay there, empty.
    for (std::size_t n = 0; SyncBuffer* const record = channels_[master].At(n); ++n) {
        if (record->count == 0 || pool_channel(record->buffers[0]) != ch) continue;
        PELLUM_FLOW(debugLevel_, " clear syncBuf, ID=%ld", record->buffers[0]->Owner()->IDGet());
        record->Reset();
    }
    CheckSyncBufferQ();
}

// --- collecting ----------------------------------------------------------------------------------

/// The buffers join the frame that one of them is known from, or begin a new one.
void CSyncSink::Hold(std::size_t ch, Buffers lent, Extra extra) {
    SyncBuffer* record = nullptr;
    for (auto buffer = lent.begin(); record == nullptr && buffer != lent.end(); ++buffer)
        record = RecordOf(*buffer);
    if (record == nullptr) record = GetSyncBuffer(ch, extra);

    for (CBuffer* const buffer : lent) {
        SyncBuffer* const earlier = RecordOf(buffer);
        if (earlier == record) continue;
        record->Add(buffer);
        // In two records, each would wait for the other's reference.
        if (earlier != nullptr) earlier->Remove(buffer);
    }
}

CSyncSink::SyncBuffer* CSyncSink::RecordOf(const CBuffer* buffer) const {
    return static_cast<SyncBuffer*>(buffer->ReleaseContextGet(SyncBuffer::Callback));
}

CSyncSink::SyncBuffer* CSyncSink::GetSyncBuffer(std::size_t ch, Extra extra) {
    Channel& channel = channels_[ch];
    if (channel.mpSyncBufferQ.Size() == queueDepth) DropOldest(ch);
    channel.waterMark = std::max(channel.waterMark, channel.mpSyncBufferQ.Size() + 1);

    auto* const pBuf = static_cast<SyncBuffer*>(mpSyncBufferPool_.Get());
    PELLUM_CHECK(ASSERT, pBuf);
    PELLUM_CHECK_TEXT(PRE, "size <= PELLUMMSG_REF_EXTRA_SIZE", extra.size() <= sizeof(pBuf->extra));
    *pBuf = {.sink = this, .count = 0, .buffers = {}, .extraSize = extra.size(), .extra = {}};
    std::ranges::copy(extra, pBuf->extra);
    const int rc = channel.mpSyncBufferQ.Put(pBuf);
    PELLUM_CHECK(ASSERT, rc == 0);
    return pBuf;
}

void CSyncSink::DropOldest(std::size_t ch) {
    Channel& channel = channels_[ch];
    PELLUM_ERROR(debugLevel_, "sync buffer for ch=%ld is full!!", ch);
    CLogger::Print("ch=%ld SyncBufQSize=%ld\n", ch, channel.mpSyncBufferQ.Size());
    auto* const record = static_cast<SyncBuffer*>(channel.mpSyncBufferQ.Get());
    CLogger::Print("  SyncBufQ Head: buffers=%ld are dropped to avoid out-of-order delivery\n",
                   record->count);
    for (const CBuffer* const buffer : record->Held())
        CLogger::Print("    ID=%ld, RetainCnt=%d\n", pool_index(buffer), buffer->GetRetain());
    record->Reset();
    mpSyncBufferPool_.Return(record);
    ++channel.drops;
}

// --- delivering ----------------------------------------------------------------------------------

void CSyncSink::CheckSyncBufferQ() {
    for (std::size_t ch = 0; ch < in_.channels; ++ch)
        while (channels_[ch].At(0) != nullptr && channels_[ch].At(0)->IsComplete())
            PopSyncBufferQ(ch);
}

void CSyncSink::PopSyncBufferQ(std::size_t ch) {
    auto* const record = static_cast<SyncBuffer*>(channels_[ch].mpSyncBufferQ.Get());
    const Buffers buffers = record->Held();
    UpdateMetaDataCrc(buffers);
    // Metadata without anything that it describes goes back as unused.
    const bool alone = buffers.size() == 1 && pool_index(buffers[0]) == CIMAGEFLOW_POOL_ID_META;
    if (!buffers.empty() && !alone) {
        GiveToHost(InputPinIndex(ch, 0, INPUT_VIDEO), buffers, {record->extra, record->extraSize});
        PELLUM_FLOW(debugLevel_, " ch=%ld, frame=%d", ch,
                    camera::load<std::int32_t>(record->extra));
        LogLatency(channels_[ch], buffers);
    }
    record->Reset();
    mpSyncBufferPool_.Return(record);
}

/// In as many messages as it takes.
void CSyncSink::GiveToHost(std::size_t input, Buffers buffers, Extra extra) {
    while (!buffers.empty()) {
        const std::size_t count = std::min<std::size_t>(buffers.size(), PELLUM_INTERPROC_BUFF_TOT);
        hManager_->GiveAccessToHost(input, count, buffers.data(), extra.size(), extra.data());
        buffers = buffers.subspan(count);
    }
}

// The host can write these blocks at any time: the length is read once, and one that can't be right
// leaves the block as it is.
void CSyncSink::UpdateMetaDataCrc(Buffers buffers) const {
    for (CBuffer* const buffer : buffers) {
        if (pool_index(buffer) != CIMAGEFLOW_POOL_ID_META) continue;
        const HostBlock block(buffer);
        auto* const section = block.section<sCIspMetaDataSharedCrc>();
        if (section == nullptr) continue;
        volatile sSectionCrc& stored = section->crcInfo[CISP_META_DATA_INPUT];
        const std::size_t length = stored.numBytes;
        const std::span<const std::byte> covered = block.bytes(CISP_META_DATA_INPUT);
        if (length == 0 || length % sizeof(std::uint32_t) != 0 ||
            length > CISP_META_CRC_MAX_NUM_BYTES || covered.empty())
            continue;

        const std::uint16_t found = stored.crc;
        const std::uint16_t crc =
            CRC16Truncated(reinterpret_cast<const std::uint32_t*>(covered.data()), length,
                           CISP_META_CRC_MAX_NUM_BYTES);
        if (crc == found) continue;
        CLogger::Print("\033[31m\"Frame %d calculated 0x%x while the data in the CRC section is "
                       "0x%x\\n\"\033[0m\n",
                       block.header()->frameCount, crc, found);
        stored.crc = crc;
        buffer->WriteBackSet(true);
    }
}

/// Once a second.
void CSyncSink::LogLatency(Channel& channel, Buffers buffers) const {
    constexpr int level = 21;
    constexpr std::uint32_t tag_mask = 0xFFFFFF;
    const auto metadata = std::ranges::find_if(buffers, is_metadata);
    if (metadata == buffers.end()) return;
    const std::uint64_t now = IspTimeCodeGet(), last = std::exchange(channel.lastPopTime, now);
    if (debugLevel_ < level) return;
    const HostBlock block(*metadata);
    const auto* const input = block.section<sCIspMetaDataSharedInput>();
    if (input == nullptr) return;

    const std::uint32_t count = block.header()->frameCount, tag = input->syncTag & tag_mask;
    const std::uint32_t frame = tag != 0 ? tag : count, rate = input->frameRate >> 8;
    if ((rate != 0 ? frame % rate : frame) != 0) return;
    const auto since = [now](std::uint64_t then) {
        return ClockToMicroSecondConvert(static_cast<std::uint32_t>(now - then));
    };
    CLogger::Print("SINK: ID=%ld, ch=%d, frame=%d,%d, latency=%d (us), cadence=%d (us)\n",
                   pool_index(*metadata), input->channel, count, frame,
                   since(block.header()->timestamp.low), last != 0 ? since(last) : 0);
}

int CSyncSink::Info() const {
    const PellumPrinter print = Outputter();
    CMultiSink::Info();
    int result = print("  Dynamic manager = %p, [%s]\n", static_cast<void*>(hManager_),
                       hManager_->NameGet());
    for (std::size_t ch = 0; ch < in_.channels; ++ch) {
        const Channel& channel = channels_[ch];
        result = print("ch=%ld SyncBufQSize=%ld, waterMark=%ld,drops=%ld\n", ch,
                       channel.mpSyncBufferQ.Size(), channel.waterMark, channel.drops);
        const SyncBuffer* const head = channel.At(0);
        if (head == nullptr) continue;
        result = print("  SyncBufQ Head: buffers=%ld\n", head->count);
        for (const CBuffer* const buffer : head->Held())
            result = print("    ID=%ld, RetainCnt=%ld\n", pool_index(buffer),
                           static_cast<long>(buffer->GetRetain()));
    }
    return result;
}
