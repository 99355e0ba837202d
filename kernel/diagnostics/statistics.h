#pragma once
// What the kernel reports of itself: who used the time, how much the coprocessor sleeps, how full
// heap and stacks are.

/// The platform has started: from now on the coprocessor counts as awake, and the reports come with
/// the host.
void _kor_statistics_start();

// Around every sleep.
void _kor_statistics_sleep();
void _kor_statistics_wake();
