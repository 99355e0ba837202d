#pragma once
// The names of the ISP's interrupt sources, and of the places that its data come from and go to.

#include <cstdint>

/// A generation's configuration driver has the table of what each number means.
enum eQispInterruptSource : std::uint32_t {
    INTERRUPT_SRC_SOURCE_DONE =
        57, ///< its status has a bit for each data source, from the first on
    INTERRUPT_SRC_TOTAL = 99,
};

enum eDataSource : std::uint32_t {
    DATA_SOURCE_VELMO_START = 14,
    DATA_SOURCE_VELMO_SENS0 = 14,
    DATA_SOURCE_VELMO_SENS1 = 15,
    DATA_SOURCE_VELMO_SENS2 = 16,
    DATA_SOURCE_VELMO_SENS3 = 17,
    DATA_SOURCE_VELMO_SENS0_DMA = 18,
    DATA_SOURCE_VELMO_SENS1_DMA = 19,
    DATA_SOURCE_VELMO_SENS2_DMA = 20,
    DATA_SOURCE_VELMO_SENS3_DMA = 21,
    DATA_SOURCE_VELMO_XFDJoint_DMA = 23,
    DATA_SOURCE_VELMO_BES_PROC_RASTER_DMA = 37,
    DATA_SOURCE_VELMO_BES_PROC_DMA = 38,
    DATA_SOURCE_VELMO_AUX_PROC_DMA = 39,
    DATA_SOURCE_VELMO_HUE_MAP_PIPE_DMA = 42,
    DATA_SOURCE_VELMO_TOTAL = 43,
};

enum eDataDestination : std::uint32_t {
    DATA_DST_NONE = 0,
    DATA_DST_VELMO_START = 560,
    DATA_DST_VELMO_END = 589, ///< the last one
};

enum eRegisterBank : std::uint32_t { REGISTER_BANK_0, REGISTER_BANK_1 };

/// What feeds a destination that has a choice.
enum eInSel : std::uint32_t {};

// The input of the back end.
enum eQispBEIFChromaAlignment : std::uint32_t {};
enum eQispBEIFPixFormat : std::uint32_t {};
enum eQispBEIFConfigInSel : std::uint32_t {};

/// One of the four side-band outputs, by its number.
enum eSBDataDestination : std::int32_t { SB_DATA_DST_NONE = -1 };
