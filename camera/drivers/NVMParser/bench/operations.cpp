// What a module's calibration costs to parse.

#include "camera/bench/figures.h"
#include "camera/drivers/NVMParser/legacy/CNVMParserV6.h"
#include "camera/drivers/NVMParser/sectioned/CNVMParserDualCamera.h"
#include "camera/drivers/NVMParser/test/samples.h"

#include <memory>

// Firmware has only the allocation that may fail; the factory's writers use containers.
void* operator new(std::size_t size) { return operator new(size, std::nothrow); }
// The standard library calls these where it would throw. Nothing here catches exceptions, so a
// trap stops the benchmark at the failing container.
void std::__throw_bad_alloc() { __builtin_trap(); }
void std::__throw_bad_array_new_length() { __builtin_trap(); }
void std::__throw_bad_function_call() { __builtin_trap(); }
void std::__throw_length_error(const char*) { __builtin_trap(); }

namespace {

using namespace camera::test;

// One ceiling for all four parses, so it has to cover the dearest of them.
constexpr std::size_t most_instructions = 620'000;

/// With its log lines.
template <typename Parser>
void parse(const char* what, unsigned header) {
    auto image = fullest_image(header);
    const auto answers = std::make_unique<Answers>();
    // The parser is built and destroyed inside the measured work, so its allocation counts too.
    // The image and the record of answers are made beforehand and don't.
    const auto work = [&] { answers->ask(*std::make_unique<Parser>("NVM", nullptr, image)); };
    report(what, instructions_of(work), most_instructions);
}

void measure() {
    parse<CNVMParserV6>("instructions: header revision 1, legacy parser", 1);
    parse<CNVMParserDualCamera>("instructions: header revision 1, sectioned parser", 1);
    parse<CNVMParserDualCamera>("instructions: header revision 2", 2);
    parse<CNVMParserDualCamera>("instructions: header revision 3", 3);

    // Damaged images would set off error lines in great number; only the digest of the answers
    // matters here.
    CLogger::printEnabled = CLogger::errorEnabled = false;
    const std::uint32_t digest = parse_damaged_images(digested_images);
    CLogger::printEnabled = true;
    // The comparison is reported as a figure with the limit 0: equal digests give 0, different
    // ones 1, which exceeds it.
    report("damaged images: whole numbers differ from the native ones", digest != damaged_digest,
           0);
}

} // namespace

extern "C" void firmware_main() { run_benchmark(measure); }
