#pragma once
// What the host's loader writes into the image before the start. board.h has the tags.

#include "alwayson/board.h"
#include "kernel/boot/patchbay.h"

#include <array>

using OSPRYEntropy = std::array<std::uint8_t, 32>;

extern kor_patch<OSPRYEntropy> OSPRY_patch_entropy;
extern kor_patch<std::uint64_t> OSPRY_patch_nonce;
extern kor_patch<std::uint64_t> OSPRY_patch_personalisation;
extern kor_patch<std::uint8_t> OSPRY_patch_deliver_samples;
extern kor_patch<std::uint32_t> OSPRY_patch_accel_store_size;
extern kor_patch<std::uint32_t> OSPRY_patch_may_idle;
extern kor_patch<std::uint8_t> OSPRY_patch_without_motion;
extern kor_patch<std::uint32_t> OSPRY_patch_modem_present;
extern kor_patch<std::uint32_t> OSPRY_patch_board_variant;
extern kor_patch<std::uint64_t> OSPRY_patch_dram_copy;
extern kor_patch<std::uint32_t> OSPRY_patch_i2c_allow_all;
extern kor_patch<std::uint32_t> OSPRY_patch_audio_debug;
using OSPRYBarometerBytes = std::array<std::uint8_t, sizeof(zeph::board::Barometer)>;
extern kor_patch<OSPRYBarometerBytes> OSPRY_patch_barometer;
