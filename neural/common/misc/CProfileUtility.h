#pragma once
// Adds up the time spent in a few numbered stretches of code, the nodes.

#include "neural/common/misc/resources.h"

class CProfileUtility {
  public:
    static constexpr std::uint32_t kMaxNodeNum = 20;
    struct Node {
        std::uint64_t start, total; ///< time code
        std::uint32_t count;
        bool running, used;
    };

    explicit CProfileUtility(std::uint32_t numNodes);

    void startNode(std::uint32_t node);
    void stopNode(std::uint32_t node);
    const Node& node(std::uint32_t node) const { return nodes_[node]; }

  private:
    neural::Mutex mutex_{"mutex_ != (RESOURCE) 0"};
    Node nodes_[kMaxNodeNum] = {};
};
