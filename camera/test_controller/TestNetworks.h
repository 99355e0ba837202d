#pragma once
// Users of the neural accelerator's client, in the place of the filters that run networks.
// The client comes with the first command.

#include "camera/test_controller/network_commands.h"
#include "pellum/objects/CObject.h"

#include <span>

class CNexoClient;

namespace camera {

class TestNetworks {
  public:
    explicit TestNetworks(CObject* parent) : parent_(parent) {}

    /// A command in the host's buffer. The length of its answer.
    std::uint32_t Run(std::span<std::byte> message);

  private:
    struct User {
        TestNetworks* owner;
        std::uint32_t number;
    };
    static constexpr std::uint32_t room = 256; ///< for arrivals

    int Serve(NetworkCommand& command);
    int AddUser(std::uint32_t number);
    int Open(NetworkCommand& command);
    int Call(const NetworkCommand& command);
    int Listen();
    static int Send(const NetworkCommand& command);
    void Note(const NetworkCommand::Arrival& arrival);

    CObject* const parent_;
    CNexoClient* client_ = nullptr;
    SEMA arrival_ = 0;
    User users_[NetworkCommand::users] = {};
    std::uint32_t downs_ = 0;
    NetworkCommand::Arrival* arrivals_ = nullptr;
    std::uint32_t arrived_ = 0, told_ = 0;
};

} // namespace camera
