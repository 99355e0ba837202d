/*
 * Uses the firmware's debug agent and its test commands from the host's side, and prints both
 * halves of the talk. One entry point walks the tree of objects, quotes reports, changes a level
 * and counts cycles; the other has the firmware write files and lists them from the host's memory.
 * Requests that bring no answer end an entry point with false.
 */
#include "camera/demo/subjects.h"
#include "camera/test_controller/test_commands.h"
#include "chip/host/pellum/bundle_reader.h"
#include "chip/host/pellum/debug_client.h"

#include <cstdio>

namespace camera::demo {

namespace {

using chip::DebugClient;

// Prints an object before its children, each generation two spaces further in: the empty string is
// padded to 2 * depth. An object without children ends the descent.
void walk(DebugClient& agent, const DebugClient::Object& object, int depth) {
    std::printf("firmware: %#010x %*s%s, level %u\n", object.handle, 2 * depth, "",
                object.name.c_str(), object.level);
    for (const DebugClient::Object& child : agent.children(object.handle))
        walk(agent, child, depth + 1);
}

bool quote(const std::optional<std::string>& text) {
    if (!text) return false;
    // Blank lines are dropped. The last line may lack its newline, and then the minimum keeps the
    // cut within the text: for a final "b" it removes 1 character, not 2. An empty report prints
    // nothing and still succeeds.
    for (std::string_view rest = *text; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        if (!line.empty())
            std::printf("firmware: %.*s\n", static_cast<int>(line.size()), line.data());
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    return true;
}

bool change_a_level(DebugClient& agent) {
    const auto object = agent.find("DEBUG AGENT");
    if (!object) return false;
    // The second value is the level that `find` has read before the first change, so the loop ends
    // with the object as it was. In that second pass the firmware should report 1000.
    for (const std::uint32_t level : {1000u, object->level}) {
        const auto before = agent.set_level(object->handle, level);
        if (!before) return false;
        std::printf("host:     level %u for \"DEBUG AGENT\"\nfirmware: it had %u\n", level,
                    *before);
    }
    std::printf("host:     and the level of 0xdeadbee0?\n");
    agent.print(true);
    // This handle is expected to be refused. The request has to come first, as the status then
    // tells about it; a missing answer with another status doesn't count as a refusal.
    const bool refused = !agent.level(0xdeadbee0) && agent.status() == DebugClient::Status::failed;
    agent.print(false);
    return refused;
}

bool measure(DebugClient& agent) {
    std::printf("host:     your tasks, please, and count the cycles for that\n");
    // The report is asked for between start and stop, so its work is what gets counted.
    if (!agent.start_counters({}) || !quote(agent.report(DebugClient::Command::tasks)))
        return false;
    const auto counted = agent.stop_counters();
    // The counter advances once for several cycles: 100 counts of 64 cycles each print as 6400.
    if (counted) std::printf("firmware: %u cycles\n", counted->cycles * counted->cycles_a_count);
    return counted.has_value();
}

} // namespace

bool debug(chip::PellumHost& host) {
    std::printf("\nThe host looks into the running firmware.\n");
    DebugClient agent(host);
    const auto root = agent.root();
    if (!root) return false;
    std::printf("host:     what is below the root?\n");
    walk(agent, *root, 0);
    std::printf("host:     tell me about \"ISPPoolMan\"\n");
    const auto manager = agent.find("ISPPoolMan");
    // The handle is read only if the object was found, which the order of the conditions ensures.
    return manager && quote(agent.report_on(DebugClient::Command::info, manager->handle)) &&
           change_a_level(agent) && measure(agent);
}

bool dump(chip::PellumHost& host, chip::CommandSender& io) {
    std::printf("\nThe firmware writes files for its host.\n");
    if (!io.ask(TestCommand{TestOpcode::dump, 1000})) return false;
    const std::vector<chip::Bundle> bundles = chip::read_bundles(host.memory());
    for (const chip::Bundle& bundle : bundles)
        for (const chip::Bundle::File& file : bundle.files)
            std::printf("host:     I have %s/%s/%s, %zu bytes\n", bundle.name.c_str(),
                        file.directory.c_str(), file.name.c_str(), file.data.size());
    // An accepted command isn't enough: without a bundle in the host's memory the dump has failed.
    return !bundles.empty();
}

} // namespace camera::demo
