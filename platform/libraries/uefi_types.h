#pragma once

/* The firmware's types by the names that libcrypto expects of a UEFI compiler. */
typedef signed char INT8;
typedef short INT16;
typedef int INT32;
typedef long long INT64;
typedef unsigned char UINT8;
typedef unsigned short UINT16;
typedef unsigned int UINT32;
typedef unsigned long long UINT64;
#define INTN int
#define MAX_INTN 0x7FFFFFFF
#define THIRTY_TWO_BIT
