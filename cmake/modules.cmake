# A folder below app/ or engine/ is one library, made of all its .cpp files, with a declared list of
# the folders it may use. tools/check_includes.py reads the real includes against these lists.

function(register_module name folder)
  cmake_parse_arguments(PARSE_ARGV 2 arg "" "" "USES")
  string(REPLACE ";" " " uses "${arg_USES}")
  set_property(GLOBAL APPEND PROPERTY VOSSIK_MODULES "${name} ${folder}: ${uses}")
endfunction()

# vossik_module(NAME [SHARED] [USES other modules] [LIBRARIES outside libraries])
# Files that end in _windows.cpp or _linux.cpp are built on that system alone.
function(vossik_module name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "SHARED" "" "USES;LIBRARIES")
  # The headers are named for the sake of classes with Q_OBJECT, whose header need not have a .cpp of its name.
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp ${CMAKE_CURRENT_SOURCE_DIR}/*.h)
  if(WIN32)
    list(FILTER sources EXCLUDE REGEX "_linux\\.cpp$")
  else()
    list(FILTER sources EXCLUDE REGEX "_windows\\.cpp$")
  endif()
  if(arg_SHARED)
    add_library(${name} SHARED ${sources})
  else()
    add_library(${name} STATIC ${sources})
  endif()
  set_target_properties(${name} PROPERTIES OUTPUT_NAME vossik_${name} AUTOMOC ON)
  target_precompile_headers(${name} REUSE_FROM vossik_precompiled)
  target_link_libraries(${name} PUBLIC vossik_common ${arg_USES} PRIVATE ${arg_LIBRARIES})
  file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  register_module(${name} ${folder} USES ${arg_USES})
endfunction()

# vossik_tests(NAME [USES modules] [LIBRARIES outside libraries] [PROPERTIES of its tests]): one test program
# for a folder.
function(vossik_tests name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES;LIBRARIES;PROPERTIES")
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  if(WIN32)
    list(FILTER sources EXCLUDE REGEX "_linux\\.cpp$")
  else()
    list(FILTER sources EXCLUDE REGEX "_windows\\.cpp$")
  endif()
  add_executable(${name}_tests ${sources})
  set_target_properties(${name}_tests PROPERTIES AUTOMOC ON)
  target_precompile_headers(${name}_tests REUSE_FROM vossik_precompiled)
  target_link_libraries(${name}_tests PRIVATE vossik_common ${arg_USES} ${arg_LIBRARIES} test_main)
  gtest_discover_tests(${name}_tests TEST_PREFIX "${name}." DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
    PROPERTIES TIMEOUT 60 ${arg_PROPERTIES})
endfunction()

function(write_module_list)
  get_property(modules GLOBAL PROPERTY VOSSIK_MODULES)
  list(JOIN modules "\n" text)
  file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/modules.txt CONTENT "${text}\n")
endfunction()
