#pragma once
// The host's two kinds of model of the gyroscope's bias over its temperature.

#include "alwayson/motion/bias/VQGyroBiasEstimator.h"

bool VQ_is_usable(const vq::BiasFit& fit);
bool VQ_is_usable(const vq::BiasTable& table);

VQTemperatureBias VQ_bias_at(const vq::BiasFit& fit, float temperature);
VQTemperatureBias VQ_bias_at(const vq::BiasTable& table, float temperature);
