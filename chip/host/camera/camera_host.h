#pragma once
// The host's driver for the camera. It sends the commands of camera/wire/commands.h, each in its
// own record, lends buffers and takes them back:
//
//     CameraHost camera(host);
//     camera.start(0b0001);
//     const auto info = camera.ask<CISP_CMD_CH_INFO_GET>(0);
//     if (info) camera.lend(0, CISP_POOL_META, 4, {info->metaData.size});
//
// CameraStream (camera_stream.h) does all that one camera needs.

#include "camera/wire/commands.h"
#include "chip/host/camera/rpc_server.h"
#include "chip/host/pellum/buffer_lender.h"
#include "chip/host/pellum/command_sender.h"

namespace chip {

class CameraHost {
  public:
    /// Before the firmware starts: it may call its host from then on.
    explicit CameraHost(PellumHost& host);
    ~CameraHost();

    // --- commands; each waits for its answer ---

    /// Nothing when the firmware stays silent.
    using Status = std::optional<eCIspCmdStatus>;
    template <typename Record>
    struct Answer {
        Status status;
        Record record;

        explicit operator bool() const { return status == CISP_STATUS_DONE; }
        const Record* operator->() const { return &record; }
    };
    template <eCIspCmdID id>
    using Record = camera::wire::RecordOf<id>;

    /// With the record's header as it is, except for the identifier.
    template <eCIspCmdID id>
    Answer<Record<id>> ask(Record<id> record = {}) {
        header_of(record).id = id;
        const Status status = ask(std::as_writable_bytes(std::span(&record, 1)));
        return {status, record};
    }
    template <eCIspCmdID id>
    Answer<Record<id>> ask(std::uint16_t channel, Record<id> record = {}) {
        header_of(record).dest.channel = channel;
        return ask<id>(record);
    }
    /// Any bytes. The answer takes their place; the command is the first `sent` of them.
    Status ask(std::span<std::byte> command, std::size_t sent = SIZE_MAX);

    /// Sets the channels up, a bit for each.
    bool start(std::uint32_t channels);
    /// Stops all channels and takes them apart. Their buffers come back.
    bool stop();
    /// `lose_power` is called while the firmware sleeps. Comes back when it takes commands again.
    bool sleep(const std::function<void()>& lose_power);
    /// A set file of these channel commands.
    Status load_set_file(std::uint16_t channel, const SetFileHeader& versions,
                         std::span<const std::vector<std::byte>> commands);

    // --- buffers ---

    /// One that has come back.
    struct Buffer {
        std::uint32_t channel;
        std::uint32_t pool;          ///< an eCIspPool
        std::span<std::byte> memory; ///< of all planes, one behind the other
    };
    /// Buffers that belong together, or one by itself.
    struct Delivery {
        std::vector<Buffer> buffers;
        std::optional<std::uint32_t> pin; ///< of the sink, for buffers that were shown

        /// Empty when there is none of that pool.
        std::span<std::byte> of(std::uint32_t pool) const;
    };
    using Listener = std::function<void(const Delivery&)>;

    /// New buffers with planes of these sizes. False when the host's memory is short.
    bool lend(std::uint32_t channel, std::uint32_t pool, unsigned count,
              std::initializer_list<std::size_t> planes, std::optional<std::byte> filling = {});
    /// Hears of the channel's buffers. While there is a listener, each is lent again afterwards.
    void listen(std::uint32_t channel, Listener listener);
    /// How many of them the firmware has.
    std::size_t lent(std::uint32_t channel) const;
    /// Gives up those that the firmware has not.
    void free_buffers(std::uint32_t channel);
    /// Ends the channel's stream, waits for all its buffers and frees them.
    bool stop_channel(std::uint16_t channel);

    /// Hears the tag of memory that a command has named, when the firmware is done with it.
    std::function<void(std::uint64_t)> on_named_memory;

    PellumHost& host() { return host_; }
    CommandSender& commands() { return io_; }
    RpcServer& rpc() { return rpc_; }

  private:
    struct Owned {
        SharedMemory memory;
        BufferLender::Buffer description;
        bool lent = false;

        std::uint32_t channel() const { return description.pool / CISP_POOL_IDS_PER_CHANNEL; }
    };

    template <typename Record>
    static auto& header_of(Record& record) {
        if constexpr (requires { record.header; })
            return record.header;
        else
            return record;
    }
    void lend_again(Owned& buffer);
    void take(const BufferLender::Return& message);

    PellumHost& host_;
    CommandSender io_;
    RpcServer rpc_;
    BufferLender lender_;
    std::map<std::uint64_t, Owned> buffers_; ///< by tag
    std::uint64_t next_tag_ = 1;
    std::map<std::uint32_t, Listener> listeners_; ///< by channel
};

} // namespace chip
