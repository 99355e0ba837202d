// The caller's side of commands.

#include "alwayson/OSPRY/core/ospry.h"

#include <utility>

constinit std::span<OSPRYServiceRecord*> OSPRY_service_list;

namespace {

template <typename Predicate>
bool find_service(OSPRYServiceRecord** found, Predicate is_wanted) {
    const auto record = std::ranges::find_if(OSPRY_service_list, is_wanted);
    if (record == OSPRY_service_list.end()) return false;
    *found = *record;
    return true;
}

OSPRYResult bad_argument(std::uint32_t line) {
    return OSPRY_fail("ospry", line, OSPRY_ERR_BAD_ARGUMENT);
}

/// Where a command has a pointer, some of the firmware's own have a number.
template <typename T = void>
T* as_pointer(std::uintptr_t number) {
    return reinterpret_cast<T*>(number);
}

/// A command that its caller waits for.
class Call {
  public:
    static void complete(void* context, OSPRYCommandCompletion*, OSPRYResult status, OSPRYPieces) {
        Call& call = *static_cast<Call*>(context);
        call.status_ = status;
        if (!call.is_waiting_) {
            call.done_ = true;
        } else if (RunLoop* const loop = call.loop_) {
            call.done_ = true; // from here on the call may be gone
            loop->wake();
        } else {
            KOR_semaphore_signal(&call.completed_);
        }
    }

    OSPRYResult wait() {
        if (done_) return status_;
        loop_ = RunLoop::current();
        is_waiting_ = true;
        if (loop_)
            loop_->runUntil(done_);
        else if (!done_)
            KOR_semaphore_wait(&completed_);
        return status_;
    }

  private:
    volatile OSPRYResult status_ = OSPRY_OK;
    volatile bool done_ = false, is_waiting_ = false;
    RunLoop* volatile loop_ = nullptr;
    _kor_semaphore completed_;
};

OSPRYResult send_message(OSPRYServiceRecord* record, std::uint32_t code, std::uint32_t kind,
                         const void* data, std::size_t length, const void* sender,
                         const OSPRYReplyHandler* reply) {
    return OSPRY_service_call(
        record, code, as_pointer(kind), reinterpret_cast<std::uintptr_t>(data), as_pointer(length),
        as_pointer<std::size_t>(reinterpret_cast<std::uintptr_t>(reply)), sender);
}

} // namespace

bool OSPRY_service_find(std::uint32_t usagePage, std::uint32_t usage, OSPRYServiceRecord** found) {
    if (!found) {
        bad_argument(421);
        return false;
    }
    return find_service(found, [=](const OSPRYServiceRecord* record) {
        if (record->unit == 0xffffffff) OSPRY_abort("ospry", 427);
        return !(record->flags & record->late) && record->instance->matchUsage(usagePage, usage);
    });
}

bool OSPRY_service_find_by_name(const char* name, OSPRYServiceRecord** found) {
    return name && found && find_service(found, [name](const OSPRYServiceRecord* record) {
               return std::strcmp(record->name, name) == 0;
           });
}

bool OSPRY_service_find_by_id(std::uint32_t id, OSPRYServiceRecord** found) {
    return found &&
           find_service(found, [id](const OSPRYServiceRecord* record) { return record->id == id; });
}

void OSPRY_command_complete(OSPRYCommandCompletion* completion, OSPRYResult status,
                            OSPRYPieces reply) {
    if (!completion) OSPRY_abort("ospry", 358);
    if (status == OSPRY_OK && completion->reply && !reply.empty())
        completion->replyLength =
            reply.size() == 1 && reply[0].data() == completion->reply
                ? reply[0].size()
                : OSPRY_iovec_copy(
                      {static_cast<std::byte*>(completion->reply), completion->replyLength}, reply);
    else
        completion->replyLength = 0;

    // Before the handler, which may free the record for its next command.
    const auto handler = std::exchange(completion->handler,
                                       [](void*, OSPRYCommandCompletion*, OSPRYResult,
                                          OSPRYPieces) { KOR_abort("command already completed"); });
    handler(std::exchange(completion->context, nullptr), completion, status, reply);
}

OSPRYResult OSPRY_service_call(OSPRYServiceRecord* record, std::uint32_t code, const void* data,
                               std::size_t length, void* reply, std::size_t* replyLength,
                               const void* sender) {
    if (!record) return OSPRY_fail("ospry", 339, OSPRY_ERR_NOT_FOUND);
    const bool has_reply = reply && replyLength && code < zeph::command::first_internal;
    Call call;
    OSPRYCommandCompletion completion{Call::complete,
                                      &call,
                                      code,
                                      data,
                                      length,
                                      has_reply ? reply : nullptr,
                                      has_reply ? *replyLength : 0};
    record->entry(record->instance, {data, length, reply, replyLength, &completion, sender});
    const OSPRYResult status = call.wait();
    if (has_reply) *replyLength = completion.replyLength;
    return status;
}

OSPRYResult OSPRY_service_set_property(OSPRYServiceRecord* record, std::uint32_t id,
                                       const void* data, std::size_t length, const void* sender) {
    std::byte request[256];
    if (length > sizeof request - sizeof id) return OSPRY_ERR_NO_SPACE;
    if (!record) return bad_argument(631);
    if (!data || length == 0) return bad_argument(632);
    std::memcpy(request, &id, sizeof id);
    std::memcpy(request + sizeof id, data, length);
    return OSPRY_service_call(record, zeph::command::set_property, request, sizeof id + length,
                              nullptr, nullptr, sender);
}

OSPRYResult OSPRY_service_get_property(OSPRYServiceRecord* record, std::uint32_t id, void* reply,
                                       std::size_t* replyLength, const void* sender) {
    if (!record) return bad_argument(654);
    if (!reply || !replyLength) return bad_argument(655);
    return OSPRY_service_call(record, zeph::command::get_property, &id, sizeof id, reply,
                              replyLength, sender);
}

OSPRYResult OSPRY_service_send_message(OSPRYServiceRecord* record, const void* data,
                                       std::size_t length, const void* sender) {
    if (!record) return bad_argument(734);
    if (!data || length == 0) return bad_argument(735);
    return send_message(record, OSPRY_command::message, 0, data, length, sender, nullptr);
}

OSPRYResult OSPRY_service_send_message_with_reply(OSPRYServiceRecord* record, std::uint32_t kind,
                                                  const void* data, std::size_t length,
                                                  const void* sender,
                                                  const OSPRYReplyHandler& reply) {
    if (!record || !data || length == 0) return OSPRY_ERR_BAD_ARGUMENT;
    return send_message(record, OSPRY_command::message_with_reply, kind, data, length, sender,
                        &reply);
}

OSPRYResult OSPRY_service_notify(OSPRYServiceRecord* record, std::uint32_t kind,
                                 std::uint64_t argument, OSPRYBytes data, const void* sender) {
    return OSPRY_service_call(record, OSPRY_command::notify, as_pointer(kind), argument,
                              const_cast<std::byte*>(data.data()),
                              as_pointer<std::size_t>(data.size()), sender);
}

OSPRYResult OSPRY_service_broadcast(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                                    const void* sender) {
    OSPRYResult result = OSPRY_OK;
    for (OSPRYServiceRecord* const record : OSPRY_service_list)
        result = OSPRY_service_notify(record, kind, argument, data, sender);
    return result;
}
