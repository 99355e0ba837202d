/*
 * Turns a described module into a calibration image and reads it back through a parser. A test
 * sets `module` with invent() or by hand, write() makes `image` from it, parse() builds a parser
 * over that image, and the getters fetch records from the parser. Both write() and parse() drop
 * the old parser first, so one built over an earlier image can't answer by mistake.
 */
#pragma once
// Plays the factory's writers against the firmware's parsers.

#include "camera/drivers/NVMParser/legacy/CNVMParserV6.h"
#include "camera/drivers/NVMParser/legacy/CNVMParserY37V1.h"
#include "camera/drivers/NVMParser/sectioned/CNVMParserDualCamera.h"
#include "camera/drivers/NVMParser/test/samples.h"
#include "camera/system/test/board.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

namespace camera::test {

using chip::calibration::Colours, chip::calibration::Identity, chip::calibration::Module;
using chip::calibration::Revisions;
using testing::ElementsAre, testing::ElementsAreArray;

enum Family { legacy, sectioned };

inline constexpr int fill_pattern = 0x5A;

// Padding gets the pattern too, so two untouched records match byte for byte, and a field that
// still holds 0x5A in each byte shows that a getter left it alone.
template <typename Record>
Record filled() {
    Record record;
    std::memset(static_cast<void*>(&record), fill_pattern, sizeof record);
    return record;
}

/// The offsets of the words in which two records differ.
template <typename Record>
std::vector<std::size_t> differences(const Record& one, const Record& other) {
    std::vector<std::size_t> offsets;
    // Four whole bytes are compared at each step, so the record's size must be a multiple of four.
    // Differences in bytes 9 and 10 give the single offset 8.
    for (std::size_t at = 0; at < sizeof(Record); at += 4)
        if (std::memcmp(reinterpret_cast<const char*>(&one) + at,
                        reinterpret_cast<const char*>(&other) + at, 4) != 0)
            offsets.push_back(at);
    return offsets;
}
#define EXPECT_SAME_BYTES(one, other) EXPECT_THAT(differences(one, other), testing::IsEmpty())

struct Calibration : PoweredBoard {
    Calibration() { offer.platform = 194; }

    void check(const std::function<void()>& body) {
        run([&] {
            body();
            // Ends the parser inside the run; as a member it would otherwise live until the
            // fixture goes.
            parser.reset();
        });
    }

    /// A new module, with another value in each field.
    void invent(Identity identity, const Revisions& revisions) {
        module = {.identity = identity, .focus_sensor = filled<sApsCalData>()};
        module.stabiliser.is_fine = true;
        write(revisions, distinct_values());
    }
    void write(const Revisions& revisions, const chip::calibration::Sheet::Inventor& values = {}) {
        parser.reset();
        image = chip::calibration::image_with_header(module, revisions, values);
    }
    CNVMParserBase& parse(Family family) {
        parser.reset();
        if (family == legacy)
            parser = std::make_unique<CNVMParserV6>("NVM", nullptr, image);
        else
            parser = std::make_unique<CNVMParserDualCamera>("NVM", nullptr, image);
        return *parser;
    }

    // `Base` is deduced because a pointer to an inherited getter has the type of the class that
    // declares it. The record comes back after a refusal as well, so a test can see that the
    // pattern is intact.
    template <typename Record, typename Base>
    Record get(std::uint32_t (Base::*getter)(Record*), std::uint32_t answer = 0) {
        Record record = filled<Record>();
        EXPECT_EQ((*parser.*getter)(&record), answer);
        return record;
    }
    sApsCalData aps(std::uint32_t status = 0) {
        return get(&CNVMParserBase::GetAPSCalData, status);
    }
    sOisCalData ois(std::uint32_t status = 0) {
        return get(&CNVMParserBase::GetOISCalData, status);
    }
    sDistortionCalData distortion() { return get(&CNVMParserBase::GetDistortionCalData); }
    // The expected answer here is 1, where the getters above expect 0 unless told otherwise.
    sExtBaseCalData extrinsic() { return get(&CNVMParserBase::GetExtBaseCalData, 1); }

    Module module;
    chip::calibration::Image image;
    std::unique_ptr<CNVMParserBase> parser;
};

inline std::string case_name(Family family, const Identity& identity, unsigned header,
                             unsigned revision) {
    return std::string(family == legacy ? "legacy" : "sectioned") + ", project " +
           std::to_string(identity.project) + ", build " + std::to_string(identity.build) +
           ", header " + std::to_string(header) + ", revision " + std::to_string(revision);
}

} // namespace camera::test
