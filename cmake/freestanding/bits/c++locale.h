/*
 * Sets the number of locale categories to zero and makes the locale handle a plain pointer.
 */
#pragma once

#define _GLIBCXX_NUM_CATEGORIES 0

namespace std {
using __c_locale = int*;
}
