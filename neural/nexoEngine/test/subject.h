#pragma once
// A program under test, with everything that belongs to it in one block of the host's memory, where
// the test can spoil it.

#include "chip/host/neural/program_writer.h"
#include "chip/host/neural/random_network.h"
#include "neural/drivers/td/wire.h"
#include "neural/nexoEngine/progManager/CNexoProgramManagerFiske.h"
#include "neural/test/firmware.h"

using Manager = CNexoProgramManagerFiske;
using ProgramEvent = sCQelCmdProgramEvent;

/// So many layers that each add 1 to 16 bytes: the result tells how many TDs have run.
chip::Network counting_network(std::uint32_t layers);

class Subject {
  public:
    static constexpr std::uint32_t statistics_size = 1024;

    Subject(chip::NeuralHost& host, const std::vector<chip::Network>& networks,
            const chip::ProgramOptions& options = {});
    Subject(chip::NeuralHost& host, std::uint32_t layers, const chip::ProgramOptions& options = {})
        : Subject(host, {counting_network(layers)}, options) {}
    ~Subject() { host_.coprocessor().take_back(memory); }
    Subject(const Subject&) = delete;
    Subject& operator=(const Subject&) = delete;

    void restore(); ///< sections and `load` as the writer has made them
    bool start();   ///< loads it and creates a process
    bool stop();    ///< undoes as much as has been done

    sCQelCmdProcedureCall call(std::uint32_t priority = 4, std::uint32_t procedure = 0) const;
    sCQelCmdProcedureCall with_statistics(sCQelCmdProcedureCall call,
                                          std::uint32_t size = statistics_size) const;
    /// The kind of the event that ends it.
    std::optional<std::uint32_t> run(const sCQelCmdProcedureCall& call);
    std::uint64_t send(std::uint32_t priority = 4); ///< answers the uuid

    template <typename T>
    T& at(const sCQelBufferDescriptor& section, std::size_t offset = 0) const {
        return *reinterpret_cast<T*>(memory.data + (section.buffer - memory.address) + offset);
    }
    auto& td_place(std::size_t n) const {
        using Entry = sCQelCmdProgramTDSectionListHeader::Entry;
        return at<Entry>(load.tdPropSection, 4 + n * sizeof(Entry));
    }
    auto& td(std::size_t n) const {
        return at<nexo_TD_HEADER_t>(load.tdSection, td_place(n).offset);
    }
    auto& operation(std::size_t n) const {
        using Entry = sCQelCmdProgramOperationProperty;
        return at<Entry>(load.operationSection, 4 + n * sizeof(Entry));
    }
    auto& declared(std::size_t n) const {
        return at<sCQelBufferDescriptor>(load.genericSection, 0x208 + 40 * n);
    }
    auto& procedure_place(std::size_t n) const {
        return at<sCQelCmdProgramProcedureProperty>(load.procedureSection, 4 + 8 * n);
    }
    /// Word 0 is the type, word 6 the operation.
    std::uint32_t* procedure(std::size_t n) const {
        return &at<std::uint32_t>(load.procedureSection, 4 + procedure_place(n).offset);
    }

    std::span<std::byte> input(std::uint32_t procedure = 0) const;
    std::span<std::byte> output(std::uint32_t procedure = 0) const;
    int result() const { return static_cast<int>(output()[0]); }
    sCNexoStats& statistics() const;
    std::span<const _sCNexoStatsDataDbgEvent::Event> debug_events() const;

    const chip::NeuralProgram program;
    const chip::SharedMemory memory;
    sCQelCmdProgramLoad load;
    std::optional<std::uint32_t> id, process;

  private:
    enum Part : std::size_t { input_part, output_part, scratch_part, statistics_part, parts };
    static std::size_t part_size(const chip::NeuralProgram& program);
    std::size_t offset(Part part) const { return program.size() + part * part_size(program); }

    chip::NeuralHost& host_;
};

struct NeuralEngine : NeuralFirmware {
    void TearDown() override { EXPECT_FALSE(machine.stopped()) << machine.stop_text() << log; }

    void set(std::uint32_t property, std::uint32_t value) {
        EXPECT_EQ(host.set(property, value), CQEL_STATUS_SUCCESS);
    }
    chip::TaskManager& tasks() { return host.hardware().tasks(); }
    std::vector<ProgramEvent>& events() { return host.back_channel().events; }
    /// The kinds of a call's events so far.
    std::vector<std::uint32_t> kinds(std::uint64_t uuid);
    /// The uuids of the calls that have ended, in their order.
    std::vector<std::uint64_t> ended();

    /// What the firmware holds when it has come to rest.
    struct Holdings {
        std::size_t wired_ranges, lent_blocks, programs, processes, domains_on;
        bool operator==(const Holdings&) const = default;
        friend void PrintTo(const Holdings& it, std::ostream* out) {
            *out << it.wired_ranges << " wired, " << it.lent_blocks << " lent, " << it.programs
                 << " programs, " << it.processes << " processes, " << it.domains_on << " on";
        }
    };
    Holdings holdings();
};

/// How long a random run is: what the environment says, or a count that takes a second or two.
std::uint32_t rounds(const char* variable, std::uint32_t usual);
