#pragma once
// What every service of the hub is: an object with a record in the service table, reached through
// numbered commands. The dispatcher takes no lock; a service keeps to its run loop.

#include "alwayson/OSPRY/core/OSPRYPingPongBuffer.h"
#include "alwayson/OSPRY/core/RunLoop.h"
#include "alwayson/OSPRY/core/request.h"
#include "alwayson/kernel/log.h"

class OSPRYService;
class SharedMemoryEndpoint;

/// The firmware's own commands, whose arguments are pointers and numbers in place of data.
namespace OSPRY_command {
inline constexpr std::uint32_t attach_endpoint = 256;
inline constexpr std::uint32_t init = 257;
inline constexpr std::uint32_t probe = 258;
inline constexpr std::uint32_t set_up = 259;
inline constexpr std::uint32_t start = 260;
inline constexpr std::uint32_t notify = 261;
inline constexpr std::uint32_t publish = 262;
inline constexpr std::uint32_t endpoint_power = 264;
inline constexpr std::uint32_t register_endpoint = 265;
inline constexpr std::uint32_t send_report = 266;
/// A sub-packet that is no command. It reaches processCommand whole, with its header.
inline constexpr std::uint32_t data_packet = 274, response_packet = 275;
/// For a service with a run loop: the data are a RunLoopEventSource.
inline constexpr std::uint32_t add_source = 277, remove_source = 278;
inline constexpr std::uint32_t message = 288, message_with_reply = 289;
} // namespace OSPRY_command

/// Kinds of notifications, and what their argument is.
namespace OSPRY_notification {
inline constexpr std::uint32_t value_changed = 1;  ///< one of the codes below; the data: 32 bits
inline constexpr std::uint32_t batch_complete = 2; ///< the batch's time
inline constexpr std::uint32_t about_to_stop = 8;  ///< the systick watchdog has expired

inline constexpr std::uint64_t sample_rate = 0, report_interval = 64;
} // namespace OSPRY_notification

/// Filled by whoever sends a command, and completed exactly once by the service.
struct OSPRYCommandCompletion {
    using Handler = void (*)(void* context, OSPRYCommandCompletion* completion, OSPRYResult status,
                             OSPRYPieces reply);
    Handler handler = nullptr;
    void* context = nullptr;
    std::uint32_t code = 0;
    const void* data = nullptr;
    std::size_t length = 0;
    void* reply = nullptr;
    std::size_t replyLength = 0; ///< the capacity; afterwards the length
};

/// On success the pieces go into the completion's reply buffer, as far as they fit.
void OSPRY_command_complete(OSPRYCommandCompletion* completion, OSPRYResult status,
                            OSPRYPieces reply = {});
inline void OSPRY_command_complete_buffer(OSPRYCommandCompletion* completion, OSPRYResult status,
                                          OSPRYBytes reply) {
    OSPRY_command_complete(completion, status, {&reply, 1});
}

/// The arguments of a command, whose code stands in the completion.
struct OSPRYCommand {
    const void* data = nullptr;
    std::size_t length = 0;
    void* reply = nullptr;
    std::size_t* replyLength = nullptr;
    OSPRYCommandCompletion* completion = nullptr;
    const void* sender = nullptr;
};

OSPRYResult OSPRY_service_entry(OSPRYService* instance, const OSPRYCommand& command);

/// Completes the commands that add a source to the loop or remove it. False for any other.
bool OSPRY_serve_source_command(RunLoop* loop, const OSPRYCommand& command);

struct OSPRYServiceRecord {
    static constexpr std::uint32_t failed = 1 << 0; ///< or outranked by a namesake
    static constexpr std::uint32_t hidden = 1 << 1; ///< has no endpoint, and isn't announced
    static constexpr std::uint32_t set_up = 1 << 2;
    static constexpr std::uint32_t late = 1u << 31; ///< listed last, and never found by its usage
    static constexpr std::uint32_t no_id = 0xffffffff, first_id = 0x10000000;

    const char* name = nullptr;
    std::uint32_t flags = 0;
    OSPRYResult (*entry)(OSPRYService*, const OSPRYCommand&) = OSPRY_service_entry;
    OSPRYService* instance = nullptr;
    std::uint16_t rank = 100; ///< of services with one name, the highest stay
    std::uint16_t callbackHead = 0;
    std::uint32_t id = no_id;
    std::uint32_t unit = 0;
};
static_assert(sizeof(OSPRYServiceRecord) == 48 && offsetof(OSPRYServiceRecord, unit) == 40);

/// Opened by the host, and there until the host closes it.
struct OSPRYServiceClient {
    OSPRYServiceClient* next = nullptr;
    std::uint64_t id = 0;
    std::uint32_t kind = 0;
    OSPRYPingPongBuffer pingPong{}; ///< mapped for that kind only
    OSPRYServiceRecord* record = nullptr;
};

/// How the receiver of a message answers later. It keeps a copy.
struct OSPRYReplyHandler {
    void (*function)(void* context, OSPRYResult status, OSPRYBytes reply) = nullptr;
    void* context = nullptr;
};

/// Hangs on a service and serves what that doesn't. OSPRY_ERR_UNSUPPORTED passes a request on.
class OSPRYServiceExtension {
  public:
    /// Behind those that the service has already.
    void attach(OSPRYService* owner);

    virtual OSPRYResult init(RunLoop*) { return OSPRY_OK; }
    virtual OSPRYResult processCommand(std::uint32_t, OSPRYRequest&) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    virtual OSPRYResult getProperty(std::uint32_t, OSPRYRequest&) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult setProperty(std::uint32_t, OSPRYRequest&) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult getPropertyByName(const char*, OSPRYRequest&) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    virtual OSPRYResult setPropertyByName(const char*, OSPRYRequest&) {
        return OSPRY_ERR_UNSUPPORTED;
    }

    OSPRYServiceExtension* next = nullptr;
    OSPRYService* service = nullptr;

  protected:
    ~OSPRYServiceExtension() = default;
};

/// Services live in static storage for good. Their constructors run before the kernel does.
class OSPRYService {
  public:
    enum class EndpointEvent : std::uint32_t { attach, ready, power };

    OSPRYService() = default;
    OSPRYService(const OSPRYService&) = delete;
    OSPRYService& operator=(const OSPRYService&) = delete;

    // --- the start, in this order; a failure drops the service ---
    virtual OSPRYResult init(RunLoop* loop);
    /// Drivers look for their chip here.
    virtual OSPRYResult probe(RunLoop*, std::uint32_t* /*rank*/) { return OSPRY_OK; }
    virtual OSPRYResult setUp(RunLoop*) { return OSPRY_OK; }
    virtual void start(RunLoop*) {}
    /// Announces the service to the host.
    virtual void publish();

    // --- requests; those that have no body here ask the extensions ---
    virtual OSPRYResult openClient(OSPRYServiceClient*) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult closeClient(OSPRYServiceClient*) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request);
    virtual OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request);
    /// When the request names a client, that OSPRYServiceClient, or null, is its sender.
    virtual OSPRYResult getPropertyByName(const char* name, OSPRYRequest& request);
    virtual OSPRYResult setPropertyByName(const char* name, OSPRYRequest& request);
    virtual OSPRYResult getReportDescriptor(OSPRYRequest&) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult serviceRequest6(OSPRYRequest&) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult serviceRequest7(OSPRYRequest&) { return OSPRY_ERR_UNSUPPORTED; }
    /// These two complete the command themselves, now or later.
    virtual void dispatchRequest6(const OSPRYCommand& command);
    virtual void dispatchRequest7(const OSPRYCommand& command);
    virtual OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request);

    // --- from other services and from the endpoint ---
    /// `reply` is null unless the sender wants one.
    virtual OSPRYResult handleMessage(std::uint32_t /*kind*/, OSPRYBytes /*data*/,
                                      const void* /*sender*/, const OSPRYReplyHandler* /*reply*/) {
        return OSPRY_ERR_UNSUPPORTED;
    }
    virtual void notify(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                        const void* sender);
    /// Notifications of a changed value.
    virtual void handleNotification(std::uint64_t /*code*/, OSPRYBytes /*data*/,
                                    const void* /*sender*/) {}
    virtual void endpointNotificationCallback(SharedMemoryEndpoint* from, EndpointEvent event,
                                              std::uint64_t argument);
    virtual void powerStateChanged(SharedMemoryEndpoint*, bool /*hostRuns*/) {}
    virtual bool matchUsage(std::uint32_t /*page*/, std::uint32_t /*usage*/) { return false; }

    virtual OSPRYResult dispatch(const OSPRYCommand& command);

    OSPRYServiceRecord* record = nullptr;
    SharedMemoryEndpoint* endpoint = nullptr;
    OSPRYServiceExtension* extensions = nullptr;

  protected:
    ~OSPRYService() = default;
    OSPRYServiceClient* findClient(std::uint64_t id) const;

  private:
    template <typename Key>
    OSPRYResult askExtensions(OSPRYResult (OSPRYServiceExtension::*operation)(Key, OSPRYRequest&),
                              Key key, OSPRYRequest& request);
    template <typename Operation>
    OSPRYResult completeWithReply(const OSPRYCommand& command, Operation operation);
    std::optional<OSPRYResult> runInternal(std::uint32_t code, const OSPRYCommand& command);
    OSPRYResult runRequest(std::uint32_t code, OSPRYRequest& request);
    OSPRYResult runByName(OSPRYRequest& request, std::size_t nameOffset, std::size_t nameLength,
                          bool sets);
    OSPRYResult open(OSPRYRequest& request);
    OSPRYResult close(OSPRYRequest& request);

    OSPRYServiceClient* clients_ = nullptr;
};

/// A service that is nothing but its extensions.
class OSPRYPlainService final : public OSPRYService {};
