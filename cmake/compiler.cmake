# How every target of the project is compiled.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_AUTOMOC OFF)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_CXX_VISIBILITY_PRESET default)

# Paths count from the source folder, so that a second clone is built from the first one's cache.
find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=true
    CCACHE_PCH_EXTSUM=true CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
endif()

# Programs and libraries share one precompiled header, so both are compiled with the same flag.
if(NOT WIN32)
  add_compile_options(-fPIC)
  set(CMAKE_CXX_COMPILE_OPTIONS_PIE -fPIC)
endif()

if(VOSSIK_SANITIZE)
  set(sanitizers address,undefined)
elseif(VOSSIK_SANITIZE_THREADS)
  set(sanitizers thread)
endif()
if(sanitizers)
  add_compile_options(-fsanitize=${sanitizers} -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${sanitizers})
  # The sanitizer's run-time library is part of the program, which a shared library finds only at start.
  add_link_options($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,SHARED_LIBRARY>:-Wl,-z,undefs>)
endif()
if(VOSSIK_FUZZERS)
  add_compile_options(-fsanitize=fuzzer-no-link)
endif()
if(CMAKE_BUILD_TYPE STREQUAL "Debug")
  add_compile_options(-gline-tables-only)
endif()
if(NOT WIN32)
  add_link_options(-fuse-ld=lld)
endif()

find_package(Qt6 6.4 REQUIRED COMPONENTS Core Gui Widgets Network)
find_package(nlohmann_json REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(yaml-cpp REQUIRED)
find_package(wslay REQUIRED)
find_library(QRCODEGENCPP qrcodegencpp REQUIRED)

# What our own code is compiled with, whatever folder it lies in.
add_library(vossik_common INTERFACE)
target_compile_options(vossik_common INTERFACE -Wall -Wextra -Werror -Werror=return-type
  -Wno-missing-field-initializers -Wno-missing-designated-field-initializers)
target_compile_definitions(vossik_common INTERFACE QT_NO_CAST_FROM_ASCII QT_NO_CAST_TO_ASCII
  QT_NO_KEYWORDS QT_NO_FOREACH $<$<PLATFORM_ID:Windows>:UNICODE _UNICODE NOMINMAX WIN32_LEAN_AND_MEAN>)
target_include_directories(vossik_common INTERFACE ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/app)
target_link_libraries(vossik_common INTERFACE Qt6::Core Qt6::Gui Qt6::Network nlohmann_json::nlohmann_json)

# The same for code that may use Qt's widgets: the engine, the screens, the shell, and tests.
add_library(vossik_common_widgets INTERFACE)
target_link_libraries(vossik_common_widgets INTERFACE vossik_common Qt6::Widgets)

# The header is named by its place in the sources and has no time in it, so that every clone makes the same
# one. The cache compares the sum beside it in place of its content.
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:SHELL:-Xclang$<SEMICOLON>-fno-pch-timestamp>)
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include-pch <PCH_FILE>)
file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/precompiled.cpp CONTENT "")
function(precompiled_header name common)
  add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/precompiled.cpp)
  target_link_libraries(${name} PRIVATE ${common})
  target_precompile_headers(${name} PRIVATE <cmake/${name}.h>)
  file(READ ${CMAKE_SOURCE_DIR}/cmake/${name}.h content)
  string(SHA256 sum "${content}${CMAKE_CXX_COMPILER_VERSION}${Qt6_VERSION}${nlohmann_json_VERSION}${CMAKE_BUILD_TYPE}")
  file(WRITE ${CMAKE_BINARY_DIR}/CMakeFiles/${name}.dir/cmake_pch.hxx.pch.sum ${sum})
endfunction()
precompiled_header(precompiled vossik_common)
precompiled_header(precompiled_widgets vossik_common_widgets)
