#include "rtxc/port.h"

#include "arch/native/processor.h"
#include "arch/processor.h"

#include <new>

namespace rtxc::port {

using arch::native::Context;

namespace {

Context* contexts = nullptr; ///< by task number; idling has the last one

/// Runs a handler as the vectors of the processor do: its answer is what goes on.
template <void* (*handler)(void*)>
void vector() {
    ++isrcnt;
    arch::native::set_current(static_cast<Context*>(handler(arch::native::current())));
    --isrcnt;
}

} // namespace

void install_vectors() {
    arch::native::install({.service = vector<RTXCHandler>, .irq = vector<irqc>});
}

// Here vectors are functions, and the address is only remembered.
static std::uintptr_t base = 0;
void set_vector_base(std::uintptr_t address) { base = address; }
std::uintptr_t vector_base() { return base; }
std::uint64_t processor_features() { return 0x11; } // 64-bit code on both lower levels

void* adopt() {
    delete[] contexts;
    contexts = new (std::nothrow) Context[dntasks + 2];
    arch::native::set_current(&contexts[0]);
    return &contexts[0];
}

void* prepare(Task& task, void (*start)()) {
    const bool in_table = &task >= rtxtcb && &task <= rtxtcb + dntasks;
    Context* const context = &contexts[in_table ? task.number : dntasks + 1];
    *context = {};
    arch::native::prepare(
        *context, [](void* entry) { reinterpret_cast<void (*)()>(entry)(); },
        reinterpret_cast<void*>(start));
    return context;
}

void release(Task& task) { arch::native::release(*static_cast<Context*>(task.frame)); }

void service_call() { arch::native::service_call(); }

void halt(const char* text) {
    arch::native::last_words(text);
    arch::stop();
}

} // namespace rtxc::port
