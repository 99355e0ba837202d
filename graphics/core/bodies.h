#pragma once
// What the threads run. None returns.

namespace graphics {

[[noreturn]] void kqoMainEventLoop();
void kqoRecoveryThread(void*);
void kqoInterruptThread(void*);
void kqoPowerThread(void*);
void kqoSamplerThread(void*);

} // namespace graphics
