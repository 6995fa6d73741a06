#pragma once

// All of the firmware's declarations.
#include "platform/uefi/base.h"
