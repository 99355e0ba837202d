/*
 * Pairs a section's bytes with two table rows, its kind and its revision, and leaves what differs
 * between kinds to function pointers in the kind's row. Construction logs the revision's ancestry,
 * then runs the created hook. Later, Info and SpecialFn reach the kind's own functions the same
 * way, passing this object so that they can read its bytes and revision.
 */
#include "camera/drivers/NVMParser/sectioned/CNVMSectionParser.h"

#include "pellum/objects/CLogger.h"

#include <cstdio>

const nvm::Revision* nvm::Kind::find(std::uint8_t number, unsigned headers) const {
    const auto row = std::ranges::find_if(revisions, [&](const Revision& revision) {
        return revision.number == number && (revision.headers & headers) != 0;
    });
    return row != revisions.end() ? &*row : nullptr;
}

CNVMSectionParser::CNVMSectionParser(const char* name, CNVMParserBase& parent,
                                     const nvm::Kind& kind, const nvm::Revision& own,
                                     nvm::Bytes bytes)
    : CObject(name, &parent), parser(parent), revision(own), data(bytes), kind_(kind) {
    Announce(revision);
    // The hook comes last because it receives this object and may read any of its members.
    if (kind.created != nullptr) kind.created(*this);
}

/// A line for each revision that this one builds on, the oldest first.
void CNVMSectionParser::Announce(const nvm::Revision& level) const {
    if (level.note == nullptr) return;
    char note[64] = "\n";
    if (level.extends != 0) {
        // The result is dereferenced unchecked, so a nonzero extends must name a row of the same
        // kind that shares a header. Distortion revision 10 logs 4, 9, then 10, each line ending
        // its version with 0xa, the object's own number.
        Announce(*kind_.find(level.extends, level.headers));
        std::snprintf(note, sizeof note, level.note, level.extends);
    }
    CLogger::Print("%s %s = %p version = 0x%x%s", level.name, kind_.pointer, data.data(),
                   revision.number, note);
}

int CNVMSectionParser::Info() const {
    Outputter()("\n");
    if (kind_.listing != nullptr)
        Outputter()(kind_.listing, data.data(), data[0] >> kind_.listing_shift);
    if (kind_.info != nullptr) kind_.info(*this);
    return 0;
}

void CNVMSectionParser::PrintData() const {
    if (kind_.print != nullptr && !IsUnderHeader1()) kind_.print(*this);
}

std::uint64_t CNVMSectionParser::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                                           std::uint64_t d) {
    // Nonzero a, b or c prints nothing, not even the help.
    if (kind_.print == nullptr || IsUnderHeader1() || (a | b | c) != 0) return 0;
    if (d == 1) PrintData();
    if (d != 0) return 0;
    Outputter()("%s: %s Help [param] [arg1] [arg2] [arg3]\n", NameGet(), "SpecialFn");
    Outputter()("    [0] [0] [0] [0]: Print help\n");
    Outputter()("    [0] [0] [0] [1]: Print calibration data\n");
    return 0;
}

CNVMParserBase::Status CNVMSectionParser::Unsupported(const char* operation) const {
    PELLUM_ERROR(debugLevel_, "%s: Unsupport project 0x%02x", operation, Module().project);
    return 1;
}
