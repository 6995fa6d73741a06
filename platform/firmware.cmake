# The toolchain of the image. The PE cross compiler's ABI is that of IA32 firmware: C calls, 64-bit
# integers aligned to 8 bytes, 16-bit wchar_t.
set(CMAKE_SYSTEM_NAME Generic)
set(CMAKE_SYSTEM_PROCESSOR i686)
set(CMAKE_C_COMPILER i686-w64-mingw32-gcc-win32)
set(CMAKE_CXX_COMPILER i686-w64-mingw32-g++-win32)
set(CMAKE_AR i686-w64-mingw32-ar)
set(CMAKE_RANLIB i686-w64-mingw32-ranlib)
set(CMAKE_TRY_COMPILE_TARGET_TYPE STATIC_LIBRARY)

# The compiler's headers declare another system's C library. Ours has the same names; these say
# that it is linked, not imported, and that time_t has 64 bits.
set(flags "-D_CRTIMP= -D__MINGW_USE_VC2005_COMPAT -ffunction-sections -fdata-sections")
# Functions without exception frames go when nobody calls them; no exception passes through C.
set(CMAKE_C_FLAGS_INIT "${flags} -fno-asynchronous-unwind-tables")
set(CMAKE_CXX_FLAGS_INIT ${flags})

# Behind all of ours on the linker's command line; they need no operating system.
set(CMAKE_CXX_STANDARD_LIBRARIES "-lstdc++ -lgcc_eh -lgcc")

# Boost is headers alone, so the machine's serve here too, but none that lie beside them.
set(headers ${CMAKE_CURRENT_LIST_DIR}/../build/headers)
file(MAKE_DIRECTORY ${headers})
file(CREATE_LINK /usr/include/boost ${headers}/boost SYMBOLIC)
set(CMAKE_CXX_STANDARD_INCLUDE_DIRECTORIES ${headers})

set(VANTREL_FIRMWARE ON)
