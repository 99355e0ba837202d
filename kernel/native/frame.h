#pragma once
// A thread while it doesn't run: a context of this process.

#include "arch/native/processor.h"

struct kor_frame {
    arch::native::Context context; // first: all that the processor knows
    void (*trampoline)(void* argument, void (*entry)(void*));
    void (*entry)(void*);
    void* argument;
};

inline kor_frame* _kor_frame_current() {
    return reinterpret_cast<kor_frame*>(arch::native::current());
}
inline void _kor_frame_set_current(kor_frame* frame) { arch::native::set_current(&frame->context); }

/// The first thing that a kernel does on this processor.
void _kor_native_install_vectors();
