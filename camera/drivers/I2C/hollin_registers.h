#pragma once
// The bridge chip on SPMI. Each of its four interface blocks (SIB) has a page of byte registers.
// Where there are two of a kind, the low priority's comes first.

#include <cstddef>
#include <cstdint>

enum eHollinSibPriority : std::uint8_t { HOLLIN_SIB_LP, HOLLIN_SIB_HP };

namespace hollin {

/// What differs between the chip's revisions.
struct Revision {
    unsigned idBits;      ///< of a command's ID, at the top of its header
    unsigned countOffset; ///< by which a command's count is too small
    int busyPolls;
    /// The first revision loses a low-priority command that comes while it has only a few left.
    bool lpNeedsCare;
};
inline constexpr Revision first_revision = {4, 0, 30, true}, b0 = {6, 1, 10, false};

inline constexpr unsigned short slave = 9;
inline constexpr unsigned channels = 4;
inline constexpr std::uint16_t first_page = 0x3000, page_size = 0x100;
inline constexpr std::uint16_t EVENT = 0x3400; ///< a bit for each block that was refused

inline constexpr unsigned SIB_CONTROL = 0x00;
inline constexpr unsigned FIFO_WATERMARK = 0x01;
inline constexpr unsigned CMD_ID_CHECK = 0x05;
inline constexpr unsigned LPW = 0x11; ///< bytes in the command FIFOs
inline constexpr unsigned LPR = 0x13; ///< and in the read FIFOs
inline constexpr unsigned NACK_INFO0 = 0x15;
inline constexpr unsigned NACK_INFO1 = 0x16;
inline constexpr unsigned MAN_FIFO_CTRL = 0x17;
inline constexpr unsigned BUSY = 0x19;
inline constexpr unsigned LAST_INT_CMD_ID = 0x1A;
inline constexpr unsigned LAST_COMMAND_INFO = 0x1C;
inline constexpr unsigned DONE = 0x1D;
inline constexpr unsigned SIB_EVENT_ERROR_0 = 0x1F;
inline constexpr unsigned SIB_EVENT_ERROR_1 = 0x20;
inline constexpr unsigned SIB_EVENT_OFLOW_WARN = 0x21;
inline constexpr unsigned COMMAND_FIFO = 0xE0;
inline constexpr unsigned READ_FIFO = 0xE2;

inline constexpr std::uint8_t run = 1, pause = 3, id_check_off = 3;
inline constexpr std::uint8_t nack_valid = 0x80, of_high_priority = 0x80;

// For MAN_FIFO_CTRL.
inline constexpr std::uint8_t flush_all = 0xFD;
inline constexpr std::uint8_t skip_command[] = {0x15, 0x45}, flush_commands[] = {0x1D, 0x4D};
inline constexpr std::uint8_t flush_reads[] = {0x2D, 0x8D};
// In SIB_EVENT_ERROR_1.
inline constexpr std::uint8_t command_error[] = {1, 2}, read_error[] = {4, 8};

/// One byte of each stays empty.
inline constexpr std::uint32_t command_fifo_size[] = {192, 64};
inline constexpr std::size_t readFifoSize = 128, BYTE_COUNT_MAX = 64;

// The SPMI controller's interrupts; all but the first have the block's number added.
inline constexpr std::uint8_t nack_vector = 21, error_vectors = 26, done_vectors[] = {30, 22};

} // namespace hollin
