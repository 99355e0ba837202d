/*
 * Reads and changes single properties of a thread, chosen by a type number. Both entry points
 * first turn a null thread into the calling one. The getter then gathers most answers in one
 * 64-bit word and copies it out, while the setter checks the value and writes the field itself or
 * hands the change to the scheduler or to thread_state.h. A type that the switch in question
 * doesn't list is answered with KOR_ST_INVALID_ARGUMENT.
 */
#include "kernel/abort.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/stack_watermark.h"
#include "kernel/threads/thread.h"
#include "kernel/threads/thread_state.h"

#include <cstring>

namespace {

constexpr std::uintptr_t mode_min = 1, mode_max = 2;

// The assertion comes after the substitution, so it also catches a null passed while the boot
// context is current.
kor_thread* resolve(kor_thread* thread) {
    if (!thread) thread = _kor_current_thread;
    KOR_ASSERT("thread", thread != KOR_THREAD_INIT_THREAD);
    return thread;
}

kor_status set_state(kor_thread* thread, std::uintptr_t state) {
    // Asking for the state that the thread is already in succeeds without effect, even for a state
    // that the switch below would refuse.
    if (state == thread->rt_state) return KOR_ST_OK;
    switch (state) {
    case KOR_THRSTATE_RUNNABLE:
        _kor_thread_resume(thread);
        return KOR_ST_OK;
    case KOR_THRSTATE_SUSPENDED:
        _kor_thread_suspend(thread);
        return KOR_ST_OK;
    case KOR_THRSTATE_WAITING:
        // A thread can only put itself to wait: _kor_thread_wait takes no argument and works on
        // the calling one.
        KOR_ASSERT("thread", thread == _kor_current_thread);
        _kor_thread_wait();
        return KOR_ST_OK;
    default:
        return KOR_ST_INVALID_ARGUMENT;
    }
}

kor_status set_user_value(kor_thread* thread, const void* value) {
    // The value is a pointer here, and as many bytes as rt_user_value holds are read from it.
    if (!value) return KOR_ST_INVALID_ARGUMENT;
    std::memcpy(thread->rt_user_value, value, sizeof thread->rt_user_value);
    _kor_thread_reschedule();
    return KOR_ST_OK;
}

kor_status set_floating_point(kor_thread* thread, std::uintptr_t value) {
    KOR_ASSERT("thread", thread == _kor_current_thread);
    if (value > 1) return KOR_ST_INVALID_ARGUMENT;
    thread->rt_flags &= ~KOR_THRFLAG_FLOATING_POINT;
    if (value) thread->rt_flags |= KOR_THRFLAG_FLOATING_POINT;
    return KOR_ST_OK;
}

} // namespace

kor_status KOR_thread_get_attribute(kor_thread* thread, std::uint32_t type, void* value) {
    thread = resolve(thread);
    std::uint64_t word = 0;
    switch (type) {
    case KOR_THREAD_SELF:
        word = reinterpret_cast<std::uintptr_t>(thread);
        break;
    case KOR_THREAD_STACK_SIZE:
        word = thread->rt_stack_size;
        break;
    case KOR_THREAD_STACK_USED:
        word = _kor_stack_used(thread->rt_stack_base, thread->rt_stack_size);
        break;
    case KOR_THREAD_BASE_PRIORITY:
        word = thread->rt_base_priority;
        break;
    case KOR_THREAD_PRIORITY:
        word = thread->rt_priority;
        break;
    case KOR_THREAD_STATE:
        word = thread->rt_state;
        break;
    case KOR_THREAD_WAIT_OBJ:
        word = reinterpret_cast<std::uintptr_t>(thread->rt_wait_obj);
        break;
    case KOR_THREAD_NAME:
        word = reinterpret_cast<std::uintptr_t>(thread->rt_name);
        break;
    case KOR_THREAD_MODE:
        word = thread->rt_mode;
        break;
    case KOR_THREAD_USER_VALUE:
        // This attribute is copied whole instead of going through the word, so the caller's buffer
        // must have room for all of rt_user_value.
        std::memcpy(value, thread->rt_user_value, sizeof thread->rt_user_value);
        return KOR_ST_OK;
    case KOR_THREAD_FLOATING_POINT:
        word = (thread->rt_flags & KOR_THRFLAG_FLOATING_POINT) ? 1 : 0;
        break;
    case KOR_THREAD_ON_SEMAPHORE:
        word = thread->rt_state == KOR_THRSTATE_SEM_BLOCKED;
        break;
    default:
        return KOR_ST_INVALID_ARGUMENT;
    }
    // Eight bytes are written however narrow the field is, so the caller's variable has to be 64
    // bits wide.
    std::memcpy(value, &word, sizeof word);
    return KOR_ST_OK;
}

kor_status KOR_thread_set_attribute(kor_thread* thread, std::uint32_t type, std::uintptr_t value) {
    thread = resolve(thread);
    switch (type) {
    case KOR_THREAD_BASE_PRIORITY:
        if (value < KOR_THREAD_PRIORITY_MIN || value > KOR_THREAD_PRIORITY_MAX) break;
        _kor_thread_set_base_priority(thread, static_cast<std::uint32_t>(value));
        return KOR_ST_OK;
    case KOR_THREAD_STATE:
        return set_state(thread, value);
    case KOR_THREAD_WAIT_OBJ:
        // Announces a wait; asking for KOR_THRSTATE_WAITING then carries it out. A wakeup for the
        // object in between clears the field, and the thread doesn't stop.
        thread->rt_wait_obj = reinterpret_cast<const void*>(value);
        return KOR_ST_OK;
    case KOR_THREAD_MODE:
        if (value < mode_min || value > mode_max) break;
        thread->rt_mode = static_cast<std::uint8_t>(value);
        return KOR_ST_OK;
    case KOR_THREAD_USER_VALUE:
        return set_user_value(thread, reinterpret_cast<const void*>(value));
    case KOR_THREAD_FLOATING_POINT:
        return set_floating_point(thread, value);
    default:
        break;
    }
    return KOR_ST_INVALID_ARGUMENT;
}
