#pragma once

#include <cstdint>

// The time now, in milliseconds since 1970-01-01 00:00 UTC.
int64_t GetCurrentTimeMs();
