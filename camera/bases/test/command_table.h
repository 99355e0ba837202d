#pragma once
// Checks what a filter's methods send, byte by byte, against rows that were written down apart from
// the commands.

#include "camera/bases/command.h"
#include "camera/bases/test/probe.h"

#include <gtest/gtest.h>
#include <sstream>

namespace camera::test {

template <typename Filter>
inline Probe<Filter>* probe = nullptr;

/// What a method is called with, by the parameter's number from 1 on. Bytes tell where they are
/// from.
class Parameters {
  public:
    explicit Parameters(bool odd) : odd_(odd) {
        for (std::size_t i = 0; i < std::size(memory); ++i)
            for (std::size_t j = 0; j < std::size(memory[i]); ++j)
                memory[i][j] = pattern(i, j);
    }
    static std::uint8_t pattern(std::size_t number, std::size_t place) {
        return static_cast<std::uint8_t>(number * 16 + place);
    }
    /// Structures lie in the memory that pointers point to.
    template <typename T, typename Value = std::remove_cvref_t<T>>
    std::conditional_t<std::is_class_v<Value>, const Value&, Value> get(std::size_t number) {
        if constexpr (std::is_class_v<Value>) {
            std::copy_n(memory[number], std::min(sizeof(Value), sizeof(values[number])),
                        values[number]);
            return *reinterpret_cast<const Value*>(memory[number]);
        } else {
            Value value = {};
            if constexpr (std::is_pointer_v<Value>)
                value = reinterpret_cast<Value>(memory[number]);
            else if constexpr (std::is_same_v<Value, bool>)
                value = (number % 2 == 1) == odd_;
            else if constexpr (std::is_enum_v<Value>)
                value = static_cast<Value>(number);
            else
                std::memcpy(&value, memory[number], sizeof(value));
            std::memcpy(values[number], &value, sizeof(value));
            return value;
        }
    }

    std::uint8_t values[11][16] = {};
    alignas(8) std::uint8_t memory[11][512];

  private:
    const bool odd_;
};

template <auto method>
struct Caller;
template <typename Filter, typename Result, typename... Types, Result (Filter::*method)(Types...)>
struct Caller<method> {
    static Sent& filter() { return *probe<Filter>; }
    static std::int64_t call(Parameters& parameters) {
        return call(parameters, std::index_sequence_for<Types...>());
    }
    template <std::size_t... index>
    static std::int64_t call(Parameters& parameters, std::index_sequence<index...>) {
        return static_cast<std::int64_t>(
            (probe<Filter>->*method)(parameters.get<Types>(index + 1)...));
    }
};

struct Row {
    const char* name;
    Sent& (*filter)();
    std::int64_t (*call)(Parameters& parameters);
    std::uint32_t opcode;
    std::size_t size;
    std::size_t now; ///< the parameter that says so; 0: it always runs at once
    // Places of the payload and what comes there: "20=2/4" four bytes of the second parameter,
    // "20=*2+16/4" of what it points to, "20=&2+16" an address, "20=0/4" zeros.
    const char* arguments;
    const char* answers; ///< "2=20/4": what comes back to where the second parameter points
    const char* result;  ///< "24": a place that tells of failures, too
};

#define CALL(method) #method, Caller < &method> ::filter, Caller < &method> ::call

inline std::vector<std::string> words(const char* text) {
    std::istringstream stream(text);
    return {std::istream_iterator<std::string>(stream), {}};
}

/// Checks one argument that was sent.
inline void check_argument(const std::string& word, const Sent& sent, const Parameters& parameters,
                           const char* name) {
    unsigned place = 0, number = 0, offset = 0, size = 0;
    if (std::sscanf(word.c_str(), "%u=&%u+%u", &place, &number, &offset) >= 2) {
        EXPECT_EQ(sent.at<const std::uint8_t*>(place), parameters.memory[number] + offset)
            << name << ", " << word;
        return;
    }
    const bool value = std::sscanf(word.c_str(), "%u=%u/%u", &place, &number, &size) == 3;
    const bool target =
        std::sscanf(word.c_str(), "%u=*%u/%u", &place, &number, &size) == 3 ||
        std::sscanf(word.c_str(), "%u=*%u+%u/%u", &place, &number, &offset, &size) == 4;
    ASSERT_TRUE(value || target) << word;
    for (unsigned i = 0; i < size; ++i)
        EXPECT_EQ(sent.at<std::uint8_t>(place + i),
                  value ? parameters.values[number][i] : Parameters::pattern(number, offset + i))
            << name << ", " << word << ", byte " << i;
}

/// What every pointer's target should hold after the call.
inline std::vector<std::uint8_t> expected_memory(const Row& row, std::size_t number) {
    std::vector<std::uint8_t> memory(sizeof(Parameters::memory[0]));
    for (std::size_t i = 0; i < memory.size(); ++i)
        memory[i] = Parameters::pattern(number, i);
    for (const std::string& word : words(row.answers)) {
        unsigned to = 0, place = 0, size = 0;
        EXPECT_EQ(std::sscanf(word.c_str(), "%u=%u/%u", &to, &place, &size), 3) << word;
        for (unsigned i = 0; to == number && i < size; ++i)
            memory[i] = Sent::answer(place + i);
    }
    return memory;
}

inline void check(const Row& row, bool odd) {
    Parameters parameters(odd);
    Sent& sent = row.filter();
    sent.result = -1;
    EXPECT_EQ(row.call(parameters), -1) << row.name;
    for (std::size_t i = 0; i < std::size(parameters.memory); ++i)
        EXPECT_EQ(parameters.memory[i][0], Parameters::pattern(i, 0))
            << row.name << " has failed and changes parameter " << i;

    sent.result = 0;
    const std::int64_t result = row.call(parameters);
    const pellumMsg& message = sent.command.message;
    EXPECT_EQ(message.header & ~0xffff00u, 0x4000000u | row.size) << row.name;
    EXPECT_EQ(sent.at<std::uint32_t>(0), row.opcode) << row.name;
    EXPECT_EQ(std::memcmp(&message.command.arguments, parameters.values[1], 8), 0) << row.name;
    EXPECT_EQ(sent.at<std::uint8_t>(12), row.now == 0 ? 1 : parameters.values[row.now][0])
        << row.name;
    EXPECT_EQ(sent.timeout, PELLUM_FOR_EVER) << row.name;
    for (const std::string& word : words(row.arguments))
        check_argument(word, sent, parameters, row.name);

    for (std::size_t i = 0; i < std::size(parameters.memory); ++i)
        EXPECT_TRUE(std::ranges::equal(parameters.memory[i], expected_memory(row, i)))
            << row.name << ", parameter " << i;
    std::int32_t status = 0;
    if (const auto place = static_cast<std::size_t>(std::atoi(row.result)))
        for (std::size_t i = 0; i < sizeof(status); ++i)
            reinterpret_cast<std::uint8_t*>(&status)[i] = Sent::answer(place + i);
    EXPECT_EQ(result, status) << row.name;
}

/// A part of the payload, by its width.
struct Part {
    std::size_t place;
    std::size_t width;
    std::uint64_t value;
};

inline void expect_sent(const Sent& sent, std::uint32_t opcode, std::size_t size,
                        std::initializer_list<Part> parts) {
    EXPECT_EQ(sent.at<std::uint32_t>(0), opcode);
    EXPECT_EQ(sent.command.message.size(), size) << opcode;
    for (const Part& part : parts)
        EXPECT_EQ(sent.at<std::uint64_t>(part.place) << (64 - 8 * part.width),
                  part.value << (64 - 8 * part.width))
            << opcode << ", at " << part.place;
}

} // namespace camera::test
