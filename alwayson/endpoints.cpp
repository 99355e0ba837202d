// The hub's endpoints, and which services they carry. They start in the reverse of this order.

#include "alwayson/OSPRY/endpoints/EndpointStore.h"
#include "alwayson/OSPRY/endpoints/MailboxSharedMemoryEndpoint.h"
#include "alwayson/kernel/patches.h"
#include "alwayson/services.h"

namespace {

/// Its reports are lost while the host sleeps.
template <std::size_t channels = 1>
struct PlainEndpoint final : MailboxSharedMemoryEndpoint {
    // With options of 0 the endpoint asks for no store, unlike the two kinds below.
    PlainEndpoint(const char* title) : MailboxSharedMemoryEndpoint(title, 0, room) {}
    EndpointAdapter::Channel room[channels];
};

/// Its reports can wake the host.
template <std::size_t channels = 1>
struct WakingEndpoint final : MailboxSharedMemoryEndpoint {
    WakingEndpoint(const char* title)
        : MailboxSharedMemoryEndpoint(title, has_store, room, &keeper) {}
    EndpointAdapter::Channel room[channels];
    // Each endpoint owns its store, so the address given to the base stays valid as long as the
    // endpoint lives.
    PlainEndpointStore keeper;
};

/// They can also pile up in the host's memory without waking it.
struct StoringEndpoint final : MailboxSharedMemoryEndpoint {
    // The caller's options are added to the two store flags and can't take them away.
    StoringEndpoint(const char* title, const OSPRYEndpointConfig& sizes, std::uint32_t options = 0)
        : MailboxSharedMemoryEndpoint(title, has_store | has_store_ring | options, room, &keeper,
                                      sizes) {}
    EndpointAdapter::Channel room[1];
    RingEndpointStore keeper;
};

// Because the starting order follows from the order of these definitions, moving one changes how
// the firmware starts.
PlainEndpoint<> gyro_endpoint("gyro");
PlainEndpoint<2> compass_endpoint("compass"); // a board may have both chips
PlainEndpoint<> plain_endpoints[] = {"pressure",    "devmotion", "devmotion6",
                                     "devmotion10", "profile",   "prox"};
WakingEndpoint<10> misc_endpoint("misc");
WakingEndpoint<6> aggregate_endpoints[] = {"aggregate1", "aggregate2"};
// It stands outside the array below so that OSPRY_endpoints_configure() can reach it by name.
StoringEndpoint accel_endpoint("accel", {});
// A size that isn't named here keeps its default from OSPRYEndpointConfig.
StoringEndpoint storing_endpoints[] = {
    {"vqa", {.storeThreshold = 75, .storeSize = 0x60000}},
    {"zeph-audio", {.toHostSize = 0x20000, .storeSize = 0x90000}},
    {"ttw", {.storeThreshold = 75, .storeSize = 0x10000}, SharedMemoryEndpoint::transient_memory},
};
WakingEndpoint<> waking_endpoints[] = {"als", "als2", "zeph-voicetrigger", "wireless_chrg"};

} // namespace

// These three lie outside the unnamed namespace, so other files can refer to them.
InterruptSharedMemoryEndpoint OSPRY_galdrin_endpoint("galdrin");
InterruptSharedMemoryEndpoint OSPRY_isptarsa_endpoint("isptarsa");
InterruptSharedMemoryEndpoint OSPRY_ispcontrol_endpoint("ispcontrol");

// The table is ready at compile time and can be read before any constructor has run. Its first
// column repeats titles of the endpoints above. The 9 has to follow the rows: one row more doesn't
// compile, one fewer leaves an empty route at the end.
constinit const std::array<OSPRYEndpointRoute, 9> OSPRY_endpoint_routes{{
    {"misc", 0, 0, "OSPRYApp"},
    {"misc", 0, 1, "galdrincontrol"},
    {"misc", 0, 2, "i2c"},
    {"misc", 0, 3, "baseband"},
    {"misc", 0, 4, "smc-control"},
    {"aggregate1", 0, 0, "gesture"},
    {"aggregate1", 0, 1, "orientation"},
    {"aggregate1", 0, 2, "wakehint"},
    {"aggregate2", 0, 0, "bexil"},
}};

// The store size is a patch value fetched at run time. It counts only for code that reads the
// configuration after this call.
void OSPRY_endpoints_configure() {
    accel_endpoint.config.storeSize = OSPRY_patch_accel_store_size.get();
}
