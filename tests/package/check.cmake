# Installs the project into a folder of its own, then builds and runs a caller that knows only find_package.
# A second caller, which takes the project in as a folder of its own tree, is configured but not built.
set(stage ${BUILD}/package_test)
file(REMOVE_RECURSE ${stage})
function(run)
  execute_process(COMMAND ${ARGV} RESULT_VARIABLE status OUTPUT_VARIABLE output ERROR_VARIABLE output)
  message("${output}")
  if(status)
    message(FATAL_ERROR "failed: ${ARGV}")
  endif()
endfunction()

run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${stage}/prefix)
run(${CMAKE_COMMAND} -S ${SOURCE} -B ${stage}/build -G Ninja -DCMAKE_PREFIX_PATH=${stage}/prefix)
run(${CMAKE_COMMAND} --build ${stage}/build)
run(${stage}/build/caller)
run(${CMAKE_COMMAND} -S ${SOURCE} -B ${stage}/subdirectory -G Ninja -DVRKPoly_SOURCE=${SOURCE}/../..)
