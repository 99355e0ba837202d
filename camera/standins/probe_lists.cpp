// Empty while there are no sensor drivers.

#include "camera/filters/IC/probe_lists.h"

const sSensorProbe sensorArray[1] = {};
const sSensorProbe sensorArrayQ3x_CH2[1] = {}, sensorArrayQ3x_CH3[1] = {};
const sSensorProbe sensorArrayQ5x_CH2[1] = {};
const sSensorProbe sensorArrayV6x_RCAM[1] = {}, sensorArrayV6x_FCAM[1] = {};
const sSensorProbe sensorArrayV7xWide[1] = {}, sensorArrayV7xFront[1] = {};
const sSensorProbe sensorArrayV7xSWide[1] = {};
const sSensorProbe sensorArrayQ8xQuiven[1] = {};
