#pragma once

// All of the firmware's declarations.
#include "platform/uefi/base.h"
#include "platform/uefi/block_io.h"
#include "platform/uefi/console.h"
#include "platform/uefi/device_path.h"
#include "platform/uefi/file_system.h"
#include "platform/uefi/loaded_image.h"
#include "platform/uefi/network.h"
#include "platform/uefi/pci.h"
#include "platform/uefi/shell.h"
#include "platform/uefi/status.h"
#include "platform/uefi/tables.h"
#include "platform/uefi/unicode_collation.h"
#include "platform/uefi/video.h"
