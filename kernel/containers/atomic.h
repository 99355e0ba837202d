#pragma once

/// One compare-and-swap: the word becomes `desired` if it holds `expected`. False when it doesn't;
/// `expected` then tells what it holds.
template <typename T>
inline bool _kor_swap(T* word, T& expected, T desired) {
    return __atomic_compare_exchange_n(word, &expected, desired, false, __ATOMIC_ACQ_REL,
                                       __ATOMIC_ACQUIRE);
}

template <typename T>
inline bool _kor_swap_if(T* word, T expected, T desired) {
    return _kor_swap(word, expected, desired);
}
