/*
 * Rebuilds a picture of the firmware's running graph from the plain text reports of its debug
 * agent. The children of the object "Flow" are fetched first, then a report on each, and certain
 * phrases in a report decide whether the object goes to the filters, the pipes or the pools. The
 * lists are printed with wrapped lines. One missing report ends the work, and success needs an
 * entry in all three lists.
 */
#include "camera/demo/subjects.h"
#include "chip/host/pellum/debug_client.h"

#include <algorithm>
#include <cstdio>

namespace camera::demo {

namespace {

using chip::DebugClient;

/// The rest of the line that has these words; empty without one.
std::string behind(std::string_view text, std::string_view words) {
    // The first match counts. For "Started = YES\nNext" and the words "Started = " the result is
    // "YES". Words at the very end of a line give an empty string too, just as if they were
    // absent.
    const std::size_t at = text.find(words);
    if (at == text.npos) return {};
    text.remove_prefix(at + words.size());
    return std::string(text.substr(0, text.find('\n')));
}

/// Objects of the graph, by what their descriptions say they are.
struct Graph {
    std::vector<std::string> filters, pipes, pools;

    void add(const std::string& name, const std::string& info, const std::string& channel) {
        // The first phrase found settles the kind, so an object lands in one list at most. A
        // filter that isn't started is dropped here and isn't tried as a pipe or pool.
        if (const std::string started = behind(info, "  Started = "); !started.empty()) {
            if (started == "YES") filters.push_back(name);
        } else if (const std::string consumer = behind(info, "downstream filter = ");
                   !consumer.empty()) {
            // The closing bracket is still in this text, hence the odd form of the comparison, and
            // the next step cuts it off: "x [ABC]" gives "ABC]" and then "ABC".
            const std::string to = behind(consumer, "[");
            if (name.ends_with(channel) && to != "<NONE>]")
                pipes.push_back(name + " > " + to.substr(0, to.size() - 1));
        } else if (const std::string size = behind(info, "block[0] size = ");
                   !size.empty() && !size.starts_with("0,")) {
            pools.push_back(name + " " + behind(info, "total/max buffers = ") + "x" +
                            size.substr(0, size.find(',')));
        }
    }
};

void print_list(const char* title, const std::vector<std::string>& items) {
    constexpr int width = 100;
    int column = std::printf("firmware: %zu %s:", items.size(), title);
    for (const std::string& item : items) {
        // The separating blank and comma aren't counted here, so a line can reach column 102. An
        // item longer than the width still gets printed, on a line of its own.
        if (column + static_cast<int>(item.size()) > width) column = std::printf("\nfirmware:  ");
        // Comparing addresses, not texts, finds the last item even when two items read the same.
        column += std::printf(" %s%s", item.c_str(), &item != &items.back() ? "," : "");
    }
    std::printf("\n");
}

} // namespace

bool show_graph(chip::PellumHost& host, unsigned channel) {
    std::printf("\nThe host asks the debug agent for the graph of channel %u.\n", channel);
    DebugClient agent(host);
    const auto flow = agent.find("Flow");
    if (!flow) return false;
    std::vector<DebugClient::Object> objects = agent.children(flow->handle);
    std::ranges::reverse(objects);
    Graph graph;
    for (const DebugClient::Object& object : objects) {
        const auto info = agent.report_on(DebugClient::Command::info, object.handle);
        if (!info) return false;
        // Names are matched by their ending, which is "00" for channel 0.
        graph.add(object.name, *info, "0" + std::to_string(channel));
    }
    print_list("filters run", graph.filters);
    print_list("pipes of the channel lead to a filter", graph.pipes);
    print_list("pools of all channels have memory, buffers x bytes", graph.pools);
    return !graph.filters.empty() && !graph.pipes.empty() && !graph.pools.empty();
}

} // namespace camera::demo
