/*
 * Plays the host's side of the camera: sends commands, and lends the memory that pictures are
 * written to. A buffer stays in buffers_ under its tag from lend() until it is freed, and its lent
 * flag tells whether the other side has it. Returned buffers reach take(), which shows them to the
 * channel's listener and lends them again, so a stream keeps going while someone listens. Every
 * way to stop therefore removes the listener first.
 */
#include "chip/host/camera/camera_host.h"

#include "arch/round_up.h"
#include "chip/devices/core/refuse.h"

namespace chip {

namespace {

constexpr std::uint32_t given_channels = 1; // the mode of a start that names its channels
constexpr std::size_t plane_alignment = 64;

template <typename T>
void append_bytes(std::vector<std::byte>& to, const T& value) {
    const auto bytes = std::as_bytes(std::span(&value, 1));
    to.insert(to.end(), bytes.begin(), bytes.end());
}

} // namespace

CameraHost::CameraHost(PellumHost& host)
    : host_(host), io_(host, "IO"), rpc_(host),
      lender_(host, [this](const BufferLender::Return& message) { take(message); }) {}

// Takes back all the memory, whether a buffer is still lent or not.
CameraHost::~CameraHost() {
    for (const auto& [tag, buffer] : buffers_)
        host_.coprocessor().take_back(buffer.memory);
}

// --- commands ---

CameraHost::Status CameraHost::ask(std::span<std::byte> command, std::size_t sent) {
    // The part to send may be shorter than the command, but the answer may use the command's whole
    // length.
    const auto answer = io_.ask(command.first(std::min(sent, command.size())), command.size());
    sCIspControllerCmdHdr header;
    // No value means that no usable answer came. An answer that reports an error does have a
    // value, its status.
    if (!answer || answer->size() < sizeof(header) || answer->size() > command.size())
        return std::nullopt;
    // The answer replaces the command in the caller's memory, so that its fields can be read
    // there.
    std::ranges::copy(*answer, command.begin());
    std::memcpy(static_cast<void*>(&header), answer->data(), sizeof(header));
    return eCIspCmdStatus{header.status};
}

bool CameraHost::start(std::uint32_t channels) {
    // Only the lowest twelve channels can be named: 0x1003 becomes 0x003.
    return bool{ask<CISP_CMD_START>({.mode = given_channels, .channelMask = channels & 0xFFF})};
}

bool CameraHost::stop() {
    // Without listeners, buffers that come back stay here. Otherwise take() would lend them again
    // and the wait for the last one might not end. The buffers remain owned afterwards.
    listeners_.clear();
    if (!lender_.settle() || !ask<CISP_CMD_STOP>()) return false;
    return host_.wait([this] {
        return std::ranges::none_of(buffers_, [](const auto& entry) { return entry.second.lent; });
    });
}

bool CameraHost::sleep(const std::function<void()>& lose_power) {
    if (!ask<CISP_CMD_SUSPEND>() || !host_.wait_for_sleep()) return false;
    lose_power();
    // The resume alone isn't enough: a command has to be answered as well before the sleep counts
    // as survived.
    return host_.resume() && ask<CISP_CMD_CONFIG_GET>();
}

CameraHost::Status CameraHost::load_set_file(std::uint16_t channel, const SetFileHeader& versions,
                                             std::span<const std::vector<std::byte>> commands) {
    SetFileHeader header = versions;
    // The caller's count is replaced by the real one. After the header each command follows its
    // own length of four bytes, so commands of 8 and 12 bytes add 4 + 8 + 4 + 12 = 28.
    header.count = static_cast<std::uint32_t>(commands.size());
    std::vector<std::byte> file;
    append_bytes(file, header);
    for (const std::vector<std::byte>& command : commands) {
        append_bytes(file, static_cast<std::uint32_t>(command.size()));
        file.insert(file.end(), command.begin(), command.end());
    }
    const SharedMemory memory = host_.coprocessor().lend(file.size());
    if (!memory) return std::nullopt;
    std::ranges::copy(file, memory.data);
    const auto answer = ask<CISP_CMD_CH_SET_FILE_LOAD>(
        channel, {.address = static_cast<std::uint32_t>(memory.address),
                  .size = static_cast<std::uint32_t>(file.size())});
    // The command carries only the file's address, so the memory has to stay lent until the answer
    // is there. It is taken back whatever the status.
    host_.coprocessor().take_back(memory);
    return answer.status;
}

// --- buffers ---

std::span<std::byte> CameraHost::Delivery::of(std::uint32_t pool) const {
    const auto found = std::ranges::find(buffers, pool, &Buffer::pool);
    return found != buffers.end() ? found->memory : std::span<std::byte>();
}

bool CameraHost::lend(std::uint32_t channel, std::uint32_t pool, unsigned count,
                      std::initializer_list<std::size_t> planes, std::optional<std::byte> filling) {
    BufferLender::Buffer description = {};
    description.pool = cisp_pool_id(channel, pool);
    std::size_t size = 0;
    for (const std::size_t plane : planes) {
        // Each plane starts at a multiple of 64: planes of 1000 and 500 bytes lie at 0 and 1024,
        // and the buffer has 1524 bytes. Until a buffer has memory, the addresses are offsets.
        size = arch::round_up(size, plane_alignment);
        description.address[description.planes++] = static_cast<std::uint32_t>(size);
        size += plane;
    }
    for (unsigned i = 0; i < count; ++i) {
        const SharedMemory memory = host_.coprocessor().lend(size);
        // Buffers lent before the failure stay in buffers_ and in use.
        if (!memory) return false;
        if (filling) std::fill_n(memory.data, size, *filling);
        // The shared description is copied, so that adding the memory's address below doesn't
        // touch the offsets for the next buffer.
        Owned& buffer = buffers_[next_tag_] = {{memory.data, memory.address, size}, description};
        buffer.description.tag = next_tag_++;
        for (std::uint32_t& address : std::span(buffer.description.address, description.planes))
            address += static_cast<std::uint32_t>(memory.address);
        lend_again(buffer);
    }
    return lender_.settle();
}

bool CameraHost::stop_channel(std::uint16_t channel) {
    listen(channel, nullptr);
    // A step that fails skips the ones after it. The buffers that did come back are freed all the
    // same, and those still lent stay owned.
    const bool stopped = ask<CISP_CMD_CH_STOP>(channel) &&
                         ask<CISP_CMD_CH_BUFFER_RETURN>(channel) &&
                         host_.wait([&] { return lent(channel) == 0; });
    free_buffers(channel);
    return stopped;
}

void CameraHost::lend_again(Owned& buffer) { buffer.lent = lender_.lend({&buffer.description, 1}); }

void CameraHost::listen(std::uint32_t channel, Listener listener) {
    listeners_.erase(channel);
    if (listener)
        listeners_[channel] = std::move(listener);
    else
        lender_.settle(); // a buffer that is still on its way would miss the next return
}

std::size_t CameraHost::lent(std::uint32_t channel) const {
    return static_cast<std::size_t>(std::ranges::count_if(buffers_, [channel](const auto& entry) {
        return entry.second.lent && entry.second.channel() == channel;
    }));
}

void CameraHost::free_buffers(std::uint32_t channel) {
    std::erase_if(buffers_, [&](const auto& entry) {
        const Owned& buffer = entry.second;
        // Memory that is still lent may yet be written to, so it is kept.
        if (buffer.lent || buffer.channel() != channel) return false;
        host_.coprocessor().take_back(buffer.memory);
        return true;
    });
}

void CameraHost::take(const BufferLender::Return& message) {
    Delivery delivery = {.buffers = {}, .pin = message.pin};
    std::vector<Owned*> returned;
    for (const BufferLender::Buffer& description : message.buffers) {
        const auto entry = buffers_.find(description.tag);
        if (description.planes == 0) continue; // it keeps the place of a missing one
        // A tag that isn't ours belongs to memory that was named in some other way;
        // on_named_memory hears of it, if set.
        if (entry == buffers_.end()) {
            if (on_named_memory) on_named_memory(description.tag);
            continue;
        }
        Owned& buffer = entry->second;
        if (!buffer.lent) refuse("camera", description.tag, "a buffer has come back twice");
        buffer.lent = false;
        returned.push_back(&buffer);
        delivery.buffers.push_back({buffer.channel(),
                                    buffer.description.pool % CISP_POOL_IDS_PER_CHANNEL,
                                    {buffer.memory.data, buffer.memory.size}});
    }
    if (returned.empty()) return;
    // The first returned buffer's channel picks the listener for the whole message.
    const auto listener = listeners_.find(returned.front()->channel());
    if (listener == listeners_.end()) return;
    listener->second(delivery);
    // Lent again only after the listener is done, because the memory may then be overwritten. A
    // listener has to copy whatever it wants to keep.
    for (Owned* const buffer : returned)
        lend_again(*buffer);
}

} // namespace chip
