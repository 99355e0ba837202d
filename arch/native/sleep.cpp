#include "arch/native/sleep.h"

#include "arch/native/stack.h"
#include "arch/native/state.h"

namespace arch::native {

bool Sleep::keep() {
    woken_ = false;
    current_ = cpu.current;
    vectors_ = cpu.vectors;
    tables_[0] = translation_table(Half::lower);
    tables_[1] = translation_table(Half::upper);
    translation_control_ = translation_control();
    memory_attributes_ = memory_attributes();
    system_control_ = system_control();
    context_.state = cpu.state;

    // The stack can only be copied from another one. Whoever wakes this copy comes back here, too.
    static Context copier;
    prepare(
        copier,
        [](void* argument) {
            Sleep& sleep = *static_cast<Sleep*>(argument);
            sleep.stack_ = stack_content(sleep.context_);
            switch_stack(copier, sleep.context_);
        },
        this);
    switch_stack(context_, copier);
    release(copier);
    return !woken_;
}

void Sleep::wake() {
    woken_ = true;
    cpu.current = current_;
    cpu.vectors = vectors_;
    set_translation_table(Half::lower, tables_[0]);
    set_translation_table(Half::upper, tables_[1]);
    set_translation_control(translation_control_);
    set_memory_attributes(memory_attributes_);
    set_system_control(system_control_);
    cpu.state = context_.state;

    revive_threads();
    restore_stack(context_, stack_);
    Context this_start;
    this_start.stack = running_stack();
    release(this_start);
    switch_stack(this_start, context_);
    __builtin_unreachable();
}

} // namespace arch::native
