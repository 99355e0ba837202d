/*
 * Copies the host's lists of operations and actions into arrays of the agent's own and checks
 * their form on the way. Both readers copy the header, check the count, make room for that many
 * items, then find each item through the table of offsets. They return null on success and
 * otherwise the text of the broken rule; the array may then be partly filled and must not be used.
 */
#include "camera/IspEngine/agent/lists.h"

namespace isp {

namespace {

using ListHeader = sCIspCmdChGeneralProcessListHeader;

// The table of 32-bit offsets begins right behind the header.
bool offset_of_item(HostBytes list, std::uint64_t item, std::uint32_t& offset) {
    return copy_from(list, sizeof(ListHeader) + item * sizeof(offset), offset);
}

} // namespace

Refusal read_list(HostBytes list, Items<ListedOperation>& operations) {
    constexpr Refusal overlaps =
                          "sizeof(*pOpItem) + sizeof(sCIspGeneralProcessGCPrimConf_VelmoResKey) + "
                          "pOpListHdr->offset[i] <= pOpListHdr->offset[i+1]",
                      outside =
                          "sizeof(*pOpItem) + sizeof(sCIspGeneralProcessGCPrimConf_VelmoResKey) + "
                          "pOpListHdr->offset[i] <= totalSize";
    const std::size_t opBufSize = list.size();
    ListHeader header;
    ISP_REQUIRE(opBufSize > sizeof(sCIspCmdChGeneralProcessListHeader));
    copy_from(list, 0, header);
    // Comes before the allocation, so the host's count can't ask for more than the fixed limit.
    ISP_REQUIRE_TEXT("pOpListHdr->tot <= maxOpNbrPerRequest", header.tot <= maxOpNbrPerRequest);
    ISP_REQUIRE_TEXT("NULL != pOpListHdr", operations.Resize(header.tot));

    // The first byte behind the previous item. It has 64 bits because an offset such as 0xFFFFFFF0
    // plus the sizes would wrap in 32 and look small.
    std::uint64_t end = 0;
    for (std::size_t i = 0; ListedOperation & it : operations.All()) {
        std::uint32_t offset;
        sCIspCmdChGeneralProcessOperation item;
        const auto* const pOpItem = &item;
        ISP_REQUIRE_TEXT(outside, offset_of_item(list, i++, offset));
        // Items must ascend without overlap. With two operations the first takes 16 + 256 bytes
        // from byte 12 on, so the second may begin at 284 but not at 283.
        ISP_REQUIRE_TEXT(overlaps, end <= offset);
        end = std::uint64_t{offset} + sizeof(item) + sizeof(it.config);
        ISP_REQUIRE_TEXT(outside, copy_from(list, offset, item) &&
                                      copy_from(list, offset + sizeof(item), it.config));
        ISP_REQUIRE(pOpItem->primitiveId == GPISP_GC_PRIMITIVE_VELMO_RES_KEY);
        ISP_REQUIRE(pOpItem->sizeOfConfig >= sizeof(sCIspGeneralProcessGCPrimConf_VelmoResKey));
        it.opId = item.opId;
        it.sizeOfConfig = item.sizeOfConfig;
        // A local operation carries a reserved identifier instead of an index, so the limit is for
        // the others.
        if (!it.IsLocal()) ISP_REQUIRE(pOpItem->opId < maxGlobalOpNbr);
    }
    return nullptr;
}

Refusal read_list(HostBytes list, Items<ListedAction>& actions) {
    constexpr Refusal outside = "pActionListHdr->offset[i] + sizeof(*pActionItem) + "
                                "sizeof(bufferList) <= actBufSize";
    const std::size_t actBufSize = list.size();
    ListHeader header;
    const ListHeader* const pActionListHdr = &header;
    ISP_REQUIRE(actBufSize > sizeof(sCIspCmdChGeneralProcessListHeader));
    copy_from(list, 0, header);
    // Here the list's own size bounds the count, again before anything is allocated.
    ISP_REQUIRE(actBufSize > (sizeof(sCIspCmdChGeneralProcessListHeader) +
                              pActionListHdr->tot * sizeof(sCIspCmdChGeneralProcessAction)));
    ISP_REQUIRE_TEXT("NULL != pActionListHdr", actions.Resize(header.tot));

    for (std::size_t i = 0; ListedAction & it : actions.All()) {
        std::uint32_t offset;
        sCIspCmdChGeneralProcessAction item;
        const auto* const pActionItem = &item;
        ISP_REQUIRE_TEXT(outside,
                         offset_of_item(list, i++, offset) && copy_from(list, offset, item));
        ISP_REQUIRE(pActionItem->actionId == CISP_GENERAL_PROCESS_ACTION_LOCAL_ID);
        // Must come before the loop, which writes that many entries into an array of exactly this
        // size.
        ISP_REQUIRE(pActionItem->nbrOfBuffer <= GPISP_GC_PRIMITIVE_VELMO_RES_KEY_IO_BUFFER_ID_TOT);
        it.opId = item.opId;
        it.nbrOfBuffer = item.nbrOfBuffer;
        for (std::size_t slot = 0; slot < item.nbrOfBuffer; ++slot) {
            sCIspCmdChGeneralProcessActionBufferList entry;
            ISP_REQUIRE_TEXT(outside,
                             copy_from(list, offset + sizeof(item) + slot * sizeof(entry), entry));
            // Slots from nbrOfBuffer on stay zero, as Resize left them.
            it.bufferList[slot] = entry.buffer;
        }
    }
    return nullptr;
}

} // namespace isp
