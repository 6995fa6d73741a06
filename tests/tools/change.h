#pragma once

#include <istream>

#include "core/file/directory.h"

// Changes a volume by steps, one a line; see kUsage in volume.cpp. The first one that fails raises
// FailedStep, and none follows it.
void ChangeVolume(rio_dir& root, std::istream& steps);

struct FailedStep {
  int number;  // from 1 on
  Common::Error error;
};
