#include "alwayson/audio/capture/VemraZEPHAudioMailbox.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "alwayson/audio/check.h"

namespace audio {

// --- the history ------------------------------------------------------------------------------

void VemraZEPHAudioLocalCircularBuffer::setExtractor(
    const VemraZEPHAudioChannelExtractor& extractor) {
    if (extractor == extractor_) return;
    extractor_ = extractor;
    const std::size_t frameSize = extractor.compactSize();
    capacity_ = frameSize ? storage_.size() / frameSize * frameSize : 0;
    clear();
}

void VemraZEPHAudioLocalCircularBuffer::clear() {
    write_ = 0;
    wrapped_ = false;
    std::memset(storage_.data(), 0xa0, storage_.size());
}

void VemraZEPHAudioLocalCircularBuffer::append(OSPRYBytes frames) {
    while (capacity_ != 0 && frames.size() >= extractor_.fullSize()) {
        const auto moved = extractor_.extract(frames, storage_.first(capacity_).subspan(write_));
        if (moved.produced == 0) OSPRY_abort("VemraZEPHAudioLocalCircularBuffer", 219);
        frames = frames.subspan(moved.consumed);
        write_ = (write_ + moved.produced) % capacity_;
        wrapped_ |= write_ == 0;
    }
}

std::array<OSPRYBytes, 2> VemraZEPHAudioLocalCircularBuffer::pieces() const {
    return {storage_.subspan(write_, wrapped_ ? capacity_ - write_ : 0), storage_.first(write_)};
}

// --- the node ---------------------------------------------------------------------------------

VemraZEPHAudioMailbox::VemraZEPHAudioMailbox(VemraZEPHAudioPropertyTable& table,
                                             const Wiring& wiring, std::span<std::byte> history)
    : super({node::mailbox, code("mbox"), false}, table, wiring), history_(history) {
    value(MailboxProperties::kLargestPayload) = largest_payload;
    value(MailboxProperties::kSource) = node::input;
}

OSPRYResult VemraZEPHAudioMailbox::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    AUDIO_TRY(super::init(inProvider, inRunLoop));
    AUDIO_REQUIRE(0 == mPropertyTable[AudioNodeProperties::kDeviceDownstreamDeviceCount].value,
                  OSPRY_ERR_UNSUPPORTED);
    AUDIO_REQUIRE(1 == mPropertyTable[AudioNodeProperties::kDeviceUpstreamDeviceCount].value,
                  OSPRY_ERR_UNSUPPORTED);
    return OSPRY_OK;
}

void VemraZEPHAudioMailbox::setHistoryExtractor(const VemraZEPHAudioChannelExtractor& extractor) {
    const kor_lock_guard guard(mLock);
    history_.setExtractor(extractor);
}

OSPRYResult VemraZEPHAudioMailbox::_setProperty(std::uint32_t id, OSPRYBytes data) {
    if (id != MailboxProperties::kLargestPayload) return super::_setProperty(id, data);
    const auto size = value_of<std::uint32_t>(data);
    AUDIO_REQUIRE(data.size() == sizeof size && size != 0 && size <= largest_payload,
                  OSPRY_ERR_BAD_ARGUMENT);
    return super::_setProperty(id, OSPRY_bytes_of(size));
}

OSPRYResult VemraZEPHAudioMailbox::_performStateChange(Transition inType, bool& outPending) {
    AUDIO_TRY_AS("super::_performStateChange(inType, outPending)",
                 _performAudioStep(inType, outPending));
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioMailbox::_startAudio(bool&) {
    failureLoggedAt_.reset();
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioMailbox::_stopAudio(bool&) {
    history_.clear();
    return OSPRY_OK;
}

/// The history is too long for the report ring. Flagged so, it goes into the store ring, which the
/// host reads first.
OSPRYResult VemraZEPHAudioMailbox::notificationCallback(OSPRYService::EndpointEvent event,
                                                        std::uint64_t argument) {
    if (event != OSPRYService::EndpointEvent::power || argument != host_wakes) return OSPRY_OK;
    const kor_lock_guard guard(mLock);
    const auto [older, newer] = history_.pieces();
    historyEnd_.length = sizeof historyEnd_ + older.size() + newer.size();
    const OSPRYReportHeader header = OSPRY_report_header_init(audio_report, historyEnd_.length);
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(header), OSPRY_bytes_of(historyEnd_), older, newer};
    getProvider()->endpoint->adapter.sendReport(getProvider()->record, 0,
                                                OSPRY_report::keep | OSPRY_report::direct, pieces);
    return OSPRY_OK;
}

std::uint32_t VemraZEPHAudioMailbox::_outputFramesAvailable() {
    return value(MailboxProperties::kLargestPayload) / mUpstreamFormat.frameSize();
}

OSPRYResult VemraZEPHAudioMailbox::_writeOutputFrames(OSPRYBytes frames, const StreamPlace& place) {
    ++value(AudioNodeProperties::kEventCount);
    OSPRYResult result = _buildReport(frames, place);
    if (result == OSPRY_OK) result = _dispatchLiveData();
    if (result == OSPRY_OK) {
        history_.append(frames);
        historyEnd_ = outgoing_.prefix;
        return result;
    }
    constexpr std::uint64_t quiet_time = 7'000'000;
    const std::uint64_t now = OSPRY_get_current_timestamp();
    if (failureLoggedAt_ && now - *failureLoggedAt_ < quiet_time) return result;
    failureLoggedAt_ = now;
    AUDIO_LOG("%s::%s(%p %d %lld %lld) {pckt %p} fail, st %#x", "Mbox", __func__, frames.data(),
              static_cast<int>(frames.size() / mUpstreamFormat.frameSize()),
              static_cast<long long>(place.timeStamp), static_cast<long long>(place.position),
              &outgoing_.packet, result);
    return result;
}

OSPRYResult VemraZEPHAudioMailbox::_buildReport(OSPRYBytes frames, const StreamPlace& place) {
    if (!frames.data()) return OSPRY_ERR_INTERNAL;
    if (frames.size() > value(MailboxProperties::kLargestPayload)) return OSPRY_ERR_NO_MEMORY;
    outgoing_.packet.init({.source = value(MailboxProperties::kSource),
                           .kind = AudioPacketHeader::data,
                           .sequence = ++sequence_,
                           .timeStamp = place.timeStamp},
                          frames);
    outgoing_.prefix = {place.timeStamp, place.position * mUpstreamFormat.frameSize(),
                        std::uint32_t{sizeof outgoing_.prefix} + outgoing_.packet.header.length};
    value(AudioNodeProperties::kBytesWritten) += frames.size();
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioMailbox::_dispatchLiveData() {
    AudioProvider* const provider = getProvider();
    AUDIO_REQUIRE_POINTER(provider, OSPRY_ERR_INTERNAL);
    OSPRY_service_publish(provider->record, audio_report, 0, outgoing_.prefix.timeStamp, &outgoing_,
                          outgoing_.prefix.length);
    return OSPRY_OK;
}

} // namespace audio
