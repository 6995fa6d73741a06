// The C functions of the image's runtime under other names, so that they stand beside the machine's
// own. All headers come first, since they mean those.
#include <errno.h>
#include <stddef.h>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>
#include <sys/time.h>
#include <time.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <iterator>
#include <limits>
#include <string>
#include <type_traits>

#include "platform/system.h"

#define atoi runtime_atoi
#define getenv runtime_getenv
#define gettimeofday runtime_gettimeofday
#define isspace runtime_isspace
#define memchr runtime_memchr
#define memcmp runtime_memcmp
#define memcpy runtime_memcpy
#define memmove runtime_memmove
#define memset runtime_memset
#define qsort runtime_qsort
#define strchr runtime_strchr
#define strcmp runtime_strcmp
#define strcpy runtime_strcpy
#define strcspn runtime_strcspn
#define strdup runtime_strdup
#define strlen runtime_strlen
#define strncmp runtime_strncmp
#define strncpy runtime_strncpy
#define strnlen runtime_strnlen
#define strpbrk runtime_strpbrk
#define strrchr runtime_strrchr
#define strspn runtime_strspn
#define strstr runtime_strstr
#define strtol runtime_strtol
#define strtoll runtime_strtoll
#define strtoul runtime_strtoul
#define strtoull runtime_strtoull
#define tolower runtime_tolower

#include "platform/runtime/strings.cpp"

#include "platform/runtime/stdlib.cpp"
#include "platform/runtime/time.cpp"
