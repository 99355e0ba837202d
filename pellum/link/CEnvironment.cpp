/*
 * Answers what the firmware asks about itself through the one object that `instance` points to.
 * The subclass enters the channel lookups with ChannelMatching(); by-name queries then go through
 * those two function pointers, so it has to come before the first of them. Texts about the image
 * need no object: they are fetched from the version functions and copied into the caller's buffer.
 * Configuration() and Info() both end in the subclass's LocalInfo(), with different printers.
 */
#include "pellum/link/CEnvironment.h"

#include "pellum/hardware/CGPIOManager.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/version.h"

#include <cstdio>
#include <cstring>

CEnvironment* CEnvironment::instance = nullptr;

CEnvironment::CEnvironment(const char* name, std::size_t bootArguments) : CObject(name, nullptr) {
    auto* const bootArgs = pellum::create_array<std::uint32_t>("bootArgs != 0", bootArguments);
    bootArgs_ = {bootArgs, bootArguments};
    instance = this;
}

CEnvironment::~CEnvironment() {
    // A subclass may shorten the span to the words that came, but it has to keep its start:
    // delete[] needs the pointer that create_array() gave.
    delete[] bootArgs_.data();
    instance = nullptr;
}

CChannelManager* CEnvironment::ChannelManagerGet(const char* name) {
    return instance->managerLookup_(name);
}
std::size_t CEnvironment::ChannelIndexGet(const char* name) { return instance->indexLookup_(name); }

int CEnvironment::BootArg(std::size_t n, std::uint32_t* value) const {
    // `*value` stays as it was when there is no such word.
    if (n >= bootArgs_.size()) return -1;
    *value = bootArgs_[n];
    return 0;
}

void CEnvironment::UnitTestStatusGet(bool* complete, std::uint32_t* passes, std::uint32_t* fails,
                                     std::uint32_t* milliseconds) const {
    *complete = unitTests_.complete;
    *passes = unitTests_.passes;
    *fails = unitTests_.fails;
    *milliseconds = unitTests_.milliseconds;
}

void CEnvironment::LogToGPR(std::uint32_t value, std::size_t index) {
    CGPIOManager::Instance()->Write(index, value);
}

// --- texts --------------------------------------------------------------------------------------

namespace {

int copy(char* buffer, std::size_t size, const char* text) {
    // The length is tested first, so a text comes whole or not at all. "1.2.3" needs 6 bytes: with
    // 6 the result is 5, with 5 the buffer gets an empty string and the result is 0.
    return std::snprintf(buffer, size, "%s", std::strlen(text) < size ? text : "");
}

} // namespace

int CEnvironment::LinkTime(char* buffer, std::size_t size) {
    char text[sizeof(sVersionRecord::link_date) + sizeof(sVersionRecord::link_time) + 3];
    std::snprintf(text, sizeof(text), "%s - %s", GetLinkDate(), GetLinkTime());
    return copy(buffer, size, text);
}
int CEnvironment::ToolChainName(char* buffer, std::size_t size) {
    return copy(buffer, size, GetToolchainName());
}
int CEnvironment::ToolChainVersion(char* buffer, std::size_t size) {
    return copy(buffer, size, GetToolchainVersion());
}
int CEnvironment::Release(char* buffer, std::size_t size) {
    return copy(buffer, size, GetRelease());
}

int CEnvironment::RepositoryInfo(char* buffer, std::size_t size) {
    // Below, `size - 1` would wrap around for 0, and there would be no room for the terminator.
    if (size == 0) return 0;
    std::size_t length = 0;
    const char *repository, *version;
    for (std::size_t i = 0; GetRepositoryInfo(i, &repository, &version) == 0; ++i) {
        // snprintf() returns the length it wanted, not what it wrote, so `length` can pass the end
        // for a moment. With size 8, "ab:1," makes it 5; "cd:2," has 3 bytes left, writes "cd" and
        // makes it 10, which is brought back to 7 and ends the loop. The step after the loop then
        // leaves "ab:1,c" and returns 6.
        const int wanted =
            std::snprintf(buffer + length, size - length, "%s:%s,", repository, version);
        length += static_cast<std::size_t>(wanted);
        if (length >= size) length = size - 1; // it was cut
        if (length == size - 1) break;
    }
    if (length > 0) --length; // the last comma
    buffer[length] = '\0';
    return static_cast<int>(length);
}

void CEnvironment::Configuration(PellumPrinter printer, bool delimit) const {
    if (printer == nullptr) return;
    if (delimit) StringDelimiter(printer, NameGet());
    LocalInfo(printer);
    if (delimit) StringDelimiter(printer, nullptr);
}

int CEnvironment::Info() const {
    const int result = CObject::Info();
    LocalInfo(CLogger::Print);
    return result;
}
