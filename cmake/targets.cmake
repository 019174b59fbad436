# How every target of this project is built.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release)
endif()

# All .cpp files below a folder of the project.
function(vrk_sources result folder)
  file(GLOB_RECURSE found CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
  set(${result} ${found} PARENT_SCOPE)
endfunction()

function(vrk_compile_options target)
  # Infinities are ordinary values here, and two triangles must compute the same value for a shared
  # vertex: no contraction, no fast maths. Unique symbols would keep the operators' library loaded.
  target_compile_options(${target} PRIVATE -Wall -Wextra -Wpedantic -Wshadow -ffp-contract=off
    $<$<CXX_COMPILER_ID:GNU>:-fno-gnu-unique>
    $<$<BOOL:${VRK_WARNINGS_AS_ERRORS}>:-Werror>)
  if(VRK_BUILD_TESTS)
    target_compile_definitions(${target} PRIVATE _GLIBCXX_ASSERTIONS)
  endif()
  if(VRK_SANITIZE)
    target_compile_options(${target} PRIVATE -fsanitize=${VRK_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  endif()
  vrk_link_options(${target})
endfunction()

function(vrk_link_options target)
  if(VRK_SANITIZE)
    target_link_options(${target} PUBLIC -fsanitize=${VRK_SANITIZE})
  endif()
endfunction()

# One program per folder that holds sources below tests/ or benchmarks/: tests/canonic/kernels becomes
# test_canonic_kernels, linked from the object library of its top folder.
function(vrk_add_programs root prefix main_library)
  vrk_sources(sources ${root})
  foreach(source IN LISTS sources)
    cmake_path(GET source PARENT_PATH folder)
    list(APPEND folders ${folder})
  endforeach()
  list(REMOVE_DUPLICATES folders)
  foreach(folder IN LISTS folders)
    cmake_path(RELATIVE_PATH folder BASE_DIRECTORY ${PROJECT_SOURCE_DIR}/${root} OUTPUT_VARIABLE name)
    string(REGEX REPLACE "/.*" "" top ${name})
    if(name MATCHES "^(support|package|accuracy)$")
      continue()
    endif()
    string(REPLACE "/" "_" program ${prefix}${name})
    file(GLOB program_sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    add_executable(${program} ${program_sources})
    vrk_compile_options(${program})
    target_link_libraries(${program} PRIVATE vrkpoly_support ${main_library})
    if(TARGET vrkpoly_${top})
      target_link_libraries(${program} PRIVATE vrkpoly_${top})
    endif()
    set_target_properties(${program} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/${root})
    if(root STREQUAL "tests")
      gtest_discover_tests(${program} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 600)
    endif()
  endforeach()
endfunction()

# Examples, and what measures accuracy, see what a caller sees: the two shared libraries. Shapes, file readers and
# writers come from tests/support.
function(vrk_add_caller name folder)
  add_executable(${name} ${ARGN})
  vrk_compile_options(${name})
  target_link_libraries(${name} PRIVATE VRKPolyOperators vrkpoly_support)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/${folder})
endfunction()

function(vrk_add_examples)
  vrk_sources(sources examples)
  foreach(source IN LISTS sources)
    cmake_path(GET source STEM name)
    vrk_add_caller(${name} examples ${source})
  endforeach()
endfunction()
