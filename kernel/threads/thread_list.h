#pragma once
// Every thread there is, by its id.

#include "kernel/status.h"
#include "kernel/sync/lock.h"

#include <cstdint>

struct kor_thread;

extern kor_thread** _kor_thread_list;
extern std::uint32_t _kor_thread_list_size;
extern kor_lock _kor_thread_list_lock;

inline kor_status _kor_thread_list_lock_take() { return KOR_lock_lock(&_kor_thread_list_lock); }
inline void _kor_thread_list_lock_give() { KOR_lock_unlock(&_kor_thread_list_lock); }

/// The thread in a slot of the list; null for a free slot and beyond the end. The caller holds the
/// list lock or has IRQ masked.
kor_thread* _kor_thread_by_index(std::uint32_t index);

/// Gives the thread its id. KOR_ST_NO_MEMORY when the list is full and can't grow.
kor_status _kor_thread_list_add(kor_thread* thread);
/// The id is free again.
void _kor_thread_list_remove(const kor_thread* thread);
