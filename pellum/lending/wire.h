#pragma once
// How the host lends buffers, on "BUF_H2T", and gets them back, on "BUF_T2H".
//
//   {address, size, argument} of a slot
//   host:     {buffer, tag, exchange | pool}           one buffer of one plane
//   host:     {message, 448, exchange | message}       up to eight of any kind
//   firmware: {message or 0, 0, acknowledgement}       it has them
//   firmware: {message, 448, exchange | message}       a buffer comes back
//   firmware: {message, 448, message | pin}            buffers that were shown come back together
//   host:     {message, any, acknowledgement}          the message is the firmware's again

#include <cstddef>
#include <cstdint>

/// The parts of a slot's argument.
namespace pellum::lending {
inline constexpr std::uint32_t acknowledgement = 1u << 31;
inline constexpr std::uint32_t exchange = 1u << 29;
inline constexpr std::uint32_t message = 1u << 28;   ///< without it the address is the buffer's own
inline constexpr std::uint32_t number = message - 1; ///< of the pool or the pin
} // namespace pellum::lending

constexpr bool PELLUM_INTERPROC_BUFF_ACK_FLAG_CHECK(std::uint32_t argument) {
    return (argument & pellum::lending::acknowledgement) != 0;
}
constexpr bool PELLUM_INTERPROC_BUFF_EXCHANGE_FLAG_CHECK(std::uint32_t argument) {
    return (argument & pellum::lending::exchange) != 0;
}

/// Descriptors in a message.
inline constexpr std::int32_t PELLUM_INTERPROC_BUFF_TOT = 8;

#pragma pack(push, 4) // a message's body starts at 4, and with it the tags

struct pellumInterProcBuffDescr {
    static constexpr std::uint32_t planesMax = 4;
    static constexpr std::uint32_t payload = (1u << 28) - 1; ///< of a length: bytes
    static constexpr std::uint32_t cleaned = 1u << 30; ///< of a length: from the firmware's cache

    std::uint32_t address[planesMax];
    std::uint32_t length[planesMax]; ///< 0 unless the buffer was shown
    std::uint32_t planes;            ///< 0: no buffer
    std::uint32_t pool;
    std::uint64_t tag; ///< the host's own word for the buffer
};
static_assert(sizeof(pellumInterProcBuffDescr) == 48);
static_assert(offsetof(pellumInterProcBuffDescr, length) == 16);
static_assert(offsetof(pellumInterProcBuffDescr, planes) == 32);
static_assert(offsetof(pellumInterProcBuffDescr, pool) == 36);
static_assert(offsetof(pellumInterProcBuffDescr, tag) == 40);

struct pellumInterProcMsgBuff {
    std::int32_t buffers;
    pellumInterProcBuffDescr descr[PELLUM_INTERPROC_BUFF_TOT];
    std::uint32_t extraSize;
    std::byte extra[52]; ///< what the firmware has to say about buffers that it shows
};
static_assert(sizeof(pellumInterProcMsgBuff) == 444);
static_assert(offsetof(pellumInterProcMsgBuff, descr) == 4);
static_assert(offsetof(pellumInterProcMsgBuff, extraSize) == 388);
static_assert(offsetof(pellumInterProcMsgBuff, extra) == 392);

enum pellumInterProcMsgId : std::uint32_t {
    PELLUM_INTERPROC_MSG_EXCHANGE = 1, ///< buffers are lent, or come back
    PELLUM_INTERPROC_MSG_ACCESS = 2,   ///< buffers that were shown
};

struct pellumInterProcMsg {
    pellumInterProcMsgId id;
    pellumInterProcMsgBuff buff;
};
static_assert(sizeof(pellumInterProcMsg) == 448);
static_assert(offsetof(pellumInterProcMsg, buff) == 4);

#pragma pack(pop)
