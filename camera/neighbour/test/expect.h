#pragma once
// For scenes, which also run where there is no GoogleTest.

#include <cstdio>

#define EXPECT(condition)                                                                          \
    if (!(condition)) return std::printf("line %d: not so: %s\n", __LINE__, #condition), false
