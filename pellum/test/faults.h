#pragma once
// What strict images don't survive. The others go on as if nothing had been. Each test file names
// its faults in a table:
//
//   INSTANTIATE_TEST_SUITE_P(Pipes, Faults, testing::ValuesIn(faults), fault_name);

#include <gtest/gtest.h>
#include <string>

namespace pellum::test {

struct Fault {
    const char* name;
    const char* text; ///< of the check
    void (*commit)();
};
class Faults : public testing::TestWithParam<Fault> {};

inline std::string fault_name(const testing::TestParamInfo<Fault>& fault) {
    return fault.param.name;
}
inline void PrintTo(const Fault& fault, std::ostream* stream) { *stream << fault.text; }

} // namespace pellum::test
