#include "alwayson/kernel/patches.h"

#include "alwayson/board.h"

#include <cstddef>

KOR_PATCH(OSPRY_patch_entropy, zeph::board::patch::entropy, OSPRYEntropy, {});
KOR_PATCH(OSPRY_patch_nonce, zeph::board::patch::nonce, std::uint64_t, 0);
KOR_PATCH(OSPRY_patch_personalisation, zeph::board::patch::personalisation, std::uint64_t, 0);
KOR_PATCH(OSPRY_patch_deliver_samples, zeph::board::patch::deliver_samples, std::uint8_t, 0);
KOR_PATCH(OSPRY_patch_accel_store_size, zeph::board::patch::accel_store_size, std::uint32_t, 0);
KOR_PATCH(OSPRY_patch_may_idle, zeph::board::patch::may_idle, std::uint32_t, 0);
KOR_PATCH(OSPRY_patch_without_motion, zeph::board::patch::without_motion, std::uint8_t, 0);
KOR_PATCH(OSPRY_patch_modem_present, zeph::board::patch::modem_present, std::uint32_t, 0);
KOR_PATCH(OSPRY_patch_board_variant, zeph::board::patch::board_variant, std::uint32_t, 0);
KOR_PATCH(OSPRY_patch_dram_copy, zeph::board::patch::dram_copy, std::uint64_t, 0);
KOR_PATCH(OSPRY_patch_i2c_allow_all, zeph::board::patch::i2c_allow_all, std::uint32_t, 0);
KOR_PATCH(OSPRY_patch_audio_debug, zeph::board::patch::audio_debug, std::uint32_t, 0);
KOR_PATCH(OSPRY_patch_barometer, zeph::board::patch::barometer, OSPRYBarometerBytes, {});

#ifdef FW_IMAGE
extern "C" std::byte _kor_dram_start[], _kor_dram_end[];
KOR_PATCH(OSPRY_patch_dram_start, zeph::board::patch::dram_start, std::byte*, _kor_dram_start);
KOR_PATCH(OSPRY_patch_dram_end, zeph::board::patch::dram_end, std::byte*, _kor_dram_end);
#endif
