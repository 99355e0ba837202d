/*
 * Routes the encoder's print hook into one static string, which the constructor empties and which
 * outlives the object. Instances share the hook and the text, so only one should live at a time.
 */
#pragma once

#include "encoder/print.h"

#include <cstdarg>
#include <cstdio>
#include <string>

/// Collects what the encoder prints while it lives.
class Printed {
  public:
    explicit Printed(bool debug = false) {
        text().clear();
        encoderPrintFunction = [](const char* format, va_list arguments) {
            char line[512];
            // Cuts longer output to 511 characters.
            std::vsnprintf(line, sizeof(line), format, arguments);
            text() += line;
        };
        encoderDebugPrints = debug;
    }
    ~Printed() {
        encoderPrintFunction = nullptr;
        encoderDebugPrints = false;
    }
    Printed(const Printed&) = delete;
    Printed& operator=(const Printed&) = delete;

    static std::string& text() {
        static std::string collected;
        return collected;
    }
    static int count(const std::string& piece) {
        int found = 0;
        // Moves on by one character, so overlapping hits count: "aa" is found twice in "aaa".
        for (std::size_t at = 0; (at = text().find(piece, at)) != std::string::npos; ++at)
            ++found;
        return found;
    }
};
