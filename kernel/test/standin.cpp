/*
 * Gives the timer's two calls empty bodies, so nothing is ever armed.
 */
#include "kernel/timer.h"
void KOR_timer_call_after(kor_timer*, std::uint64_t) {}
void KOR_timer_cancel(kor_timer*) {}
