#pragma once
// Stopwatches for the sections of one job, on one task. Each operation answers 0.

#include <cstdint>

class CProfileUtility {
  public:
    static constexpr std::uint32_t kMaxNodeNum = 20;

    int clear();
    /// A node keeps the first name that it is given, cut to 14 characters.
    int startNode(std::uint32_t id, const char* name);
    int stopNode(std::uint32_t id);
    /// A run that somebody else has timed, in counts of the time code.
    int updateNode(std::uint32_t id, const char* name, std::uint64_t counts);
    /// Runs and mean time of each node, from debug level 50 on.
    int summary(std::uint32_t level) const;

  private:
    struct Node {
        char name[15];
        std::uint64_t start;
        std::uint64_t counts;
        std::uint32_t runs;
        bool active;
        bool used;
    };
    Node& Use(std::uint32_t id, const char* name);

    Node nodes_[kMaxNodeNum] = {};
};
