#include "camera/common/CProfileUtility.h"

#include "camera/common/SysUtil.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

int CProfileUtility::clear() {
    *this = {};
    return 0;
}

CProfileUtility::Node& CProfileUtility::Use(std::uint32_t id, const char* name) {
    PELLUM_CHECK(ASSERT, id < kMaxNodeNum);
    Node& node = nodes_[id];
    if (!node.used) std::strncpy(node.name, name, sizeof(node.name) - 1);
    node.used = true;
    return node;
}

int CProfileUtility::startNode(std::uint32_t id, const char* name) {
    Node& node = Use(id, name);
    node.start = IspTimeCodeGet();
    node.active = true;
    return 0;
}

int CProfileUtility::stopNode(std::uint32_t id) {
    PELLUM_CHECK(ASSERT, id < kMaxNodeNum);
    PELLUM_CHECK(ASSERT, nodes_[id].active == 1);
    Node& node = nodes_[id];
    node.active = false;
    return updateNode(id, "", IspTimeCodeGet() - node.start);
}

int CProfileUtility::updateNode(std::uint32_t id, const char* name, std::uint64_t counts) {
    Node& node = Use(id, name);
    node.counts += counts;
    ++node.runs;
    return 0;
}

int CProfileUtility::summary(std::uint32_t level) const {
    for (const Node& node : nodes_) {
        if (!node.used) continue;
        const double divisor = node.runs * double{ISP_TIME_CODES_PER_MS};
        PELLUM_MESSAGE(level, "\033[34m%16s\033[39m | %4d | %c | %.3f", node.name, node.runs,
                       node.active ? 'D' : 'C',
                       node.runs != 0 ? static_cast<double>(node.counts) / divisor : 0.0);
    }
    return 0;
}
