#pragma once
// One request in the host's memory. Nothing here reaches beyond its size, and nothing is read
// twice.

#include "pellum/debug/wire.h"
#include "pellum/objects/CLogger.h"

#include <cstring>
#include <span>

namespace pellum::debug {

class Request {
  public:
    /// At least a header.
    Request(const char* agent, std::span<std::byte> bytes) : agent_(agent), bytes_(bytes) {
        std::memcpy(&header_, bytes.data(), sizeof(header_));
    }

    Command command() const { return header_.command; }
    bool prints() const { return header_.print != 0; }

    /// Runs the handler on a copy, which becomes the answer when it is done.
    template <typename Record>
    Status serve(Status (*handler)(const Request& request, Record& record)) const {
        if (bytes_.size() < sizeof(Record)) return Status::failed;
        Record record;
        std::memcpy(&record, bytes_.data(), sizeof(record));
        const Status status = handler(*this, record);
        if (status == Status::done) std::memcpy(bytes_.data(), &record, sizeof(record));
        return status;
    }

    /// Where a report goes: behind its record, or into the log.
    template <typename Record>
    PellumPrinter printer(const Record& record) const {
        return printer(sizeof(record), record.capacity);
    }
    /// For reports that the log gets only with the print flag.
    PellumPrinter quiet_printer(const Report& record) const;

    /// With the print flag: a line of the log. Its first argument is the agent's name.
    template <typename... Arguments>
    void say(const char* format, Arguments... arguments) const {
        if (prints()) CLogger::Print(format, agent_, arguments...);
    }
    /// Its second is the command.
    template <typename... Arguments>
    Status fail(const char* format, Arguments... arguments) const {
        say(format, static_cast<unsigned>(command()), arguments...);
        return Status::failed;
    }

  private:
    PellumPrinter printer(std::size_t offset, std::size_t capacity) const;

    const char* agent_;
    std::span<std::byte> bytes_;
    Header header_;
};

/// Lines of dashes around a report, the first with the environment's name.
class Frame {
  public:
    explicit Frame(PellumPrinter print);
    ~Frame();
    Frame(const Frame&) = delete;
    Frame& operator=(const Frame&) = delete;

  private:
    PellumPrinter print_;
};

} // namespace pellum::debug
