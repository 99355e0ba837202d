#pragma once
// How the measurement's steps print their arrays.

#include "camera/filters/Algorithm/BlurM/wire.h"
#include "pellum/objects/CLogger.h"

namespace BlurM {

inline constexpr const char* object_names[] = {"DEFAULT", "FD", "TTF", "OTHER"};

void print_array(const char* name, const short* x, int w, int h);
void print_size(const char* step, int w, int h);
void print_input(const unsigned char* plane, const Input& input);

} // namespace BlurM
