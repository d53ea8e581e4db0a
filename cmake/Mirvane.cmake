# What every folder of the suite builds with: flags, one program directory, and one way to declare a library, its
# tests and a program. Sources are found by folder, so a new file needs no line anywhere.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

# The program directory: libraries are found beside the programs that load them by name.
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)

# Warnings stop who develops, never who only wants the programs: each compiler knows others.
add_compile_options(-Wall -Wextra $<$<CONFIG:Debug>:-Werror>)
# Calls inside a shared library are bound when it is built: nothing replaces them, and the compiler may inline them.
add_compile_options(-fno-semantic-interposition)
include_directories(${CMAKE_SOURCE_DIR})

option(MIRVANE_SANITIZE "Build with AddressSanitizer and UndefinedBehaviorSanitizer" OFF)
if(MIRVANE_SANITIZE)
    # Where thread-local variables of libraries loaded later lie, the search for leaks takes some blocks of the heap for
    # another kind and crashes. With this model such variables lie beside the program's own.
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=all -ftls-model=initial-exec)
    add_link_options(-fsanitize=address,undefined)
endif()

find_program(CCACHE ccache)
if(CCACHE)
    # What one checkout has compiled serves all others: nothing that the compiler is told names this one's folder.
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
        ${CCACHE})
    add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
endif()

# Tests that read files of the source include "testfiles/sourcefolder.h", which tells where it lies.
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/testfiles/sourcefolder.h
    CONTENT "#pragma once\n#define MIRVANE_SOURCE_DIR \"${CMAKE_SOURCE_DIR}\"\n")

# Links in a tenth of the time, where it is installed. What users run is linked by the system's own linker.
find_program(MOLD mold)
if(MOLD AND CMAKE_BUILD_TYPE STREQUAL "Debug")
    add_link_options(-fuse-ld=mold)
endif()

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
find_package(Qt6 REQUIRED COMPONENTS Widgets PrintSupport Test)
include(GoogleTest)

# Most of the time goes into reading headers, so files of a folder are compiled together where that changes nothing.
# Other presets compile each alone, and find out which includes are missing.
option(MIRVANE_JOIN "Compile several source files at once" OFF)
if(MIRVANE_JOIN)
    execute_process(COMMAND ${CMAKE_SOURCE_DIR}/scripts/join-sources ${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR}/joined
        COMMAND_ERROR_IS_FATAL ANY)
    include(${CMAKE_BINARY_DIR}/joined/joined.cmake)
    # What stands in a file that is included counts as a header's to the compiler, where this would be a mistake.
    add_compile_options(-Wno-subobject-linkage)
endif()

# mirvane_sources(result folder...): what to compile of the folders' .cpp files.
function(mirvane_sources result)
    set(all)
    foreach(folder ${ARGN})
        file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
        file(RELATIVE_PATH relative ${CMAKE_SOURCE_DIR} ${folder})
        if(DEFINED "joined_${relative}")
            # They stay sources of the target, as moc looks beside them for its headers.
            set(included ${sources})
            list(REMOVE_ITEM included ${joined_${relative}})
            set_source_files_properties(${included} PROPERTIES HEADER_FILE_ONLY ON)
            list(APPEND sources ${joined_${relative}})
            list(REMOVE_DUPLICATES sources)
        endif()
        list(APPEND all ${sources})
    endforeach()
    set(${result} ${all} PARENT_SCOPE)
endfunction()

# mirvane_library(name SHARED|STATIC [WIDGETS] [FOLDERS folder...] [LINKS library...])
# A library of all .cpp files of this folder and of the named folders below it, their tests/ aside. WIDGETS, here and
# below: its classes have signals and slots, which Qt's moc prepares.
function(mirvane_library name kind)
    cmake_parse_arguments(ARG "WIDGETS" "" "FOLDERS;LINKS" ${ARGN})
    list(TRANSFORM ARG_FOLDERS PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
    mirvane_sources(sources ${CMAKE_CURRENT_SOURCE_DIR} ${ARG_FOLDERS})
    add_library(${name} ${kind} ${sources})
    set_target_properties(${name} PROPERTIES AUTOMOC ${ARG_WIDGETS})
    target_link_libraries(${name} PUBLIC ${ARG_LINKS})
endfunction()

# mirvane_tests(name [WIDGETS] [FOLDERS folder...] [LINKS library...] [NEEDS target...])
# One test program of all .cpp files in tests/ here and in the named folders' tests/. NEEDS: what the tests start or
# load by name. Tests find data files below MIRVANE_SOURCE_DIR. Who builds for release wants the programs: there they
# wait for the target `tests`.
add_custom_target(tests)
function(mirvane_tests name)
    cmake_parse_arguments(ARG "WIDGETS" "" "FOLDERS;LINKS;NEEDS" ${ARGN})
    list(TRANSFORM ARG_FOLDERS PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
    list(TRANSFORM ARG_FOLDERS APPEND /tests)
    mirvane_sources(sources ${CMAKE_CURRENT_SOURCE_DIR}/tests ${ARG_FOLDERS})
    if(NOT sources)
        return()
    endif()
    add_executable(${name} ${sources})
    if(CMAKE_BUILD_TYPE STREQUAL "Release")
        set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL ON)
    endif()
    add_dependencies(tests ${name})
    set_target_properties(${name} PROPERTIES AUTOMOC ${ARG_WIDGETS})
    target_include_directories(${name} PRIVATE ${CMAKE_BINARY_DIR}/generated)
    target_link_libraries(${name} PRIVATE ${ARG_LINKS} GTest::gmock GTest::gtest_main)
    if(ARG_NEEDS)
        add_dependencies(${name} ${ARG_NEEDS})
    endif()
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES
        TIMEOUT 300 ENVIRONMENT "LSAN_OPTIONS=suppressions=${CMAKE_SOURCE_DIR}/cmake/foreign-leaks.txt")
endfunction()

# mirvane_program(name [WIDGETS] SOURCES file... [LINKS library...] [NEEDS target...])
function(mirvane_program name)
    cmake_parse_arguments(ARG "WIDGETS" "" "SOURCES;LINKS;NEEDS" ${ARGN})
    add_executable(${name} ${ARG_SOURCES})
    set_target_properties(${name} PROPERTIES AUTOMOC ${ARG_WIDGETS})
    target_link_libraries(${name} PRIVATE ${ARG_LINKS})
    if(ARG_NEEDS)
        add_dependencies(${name} ${ARG_NEEDS})
    endif()
endfunction()
