# Installs into an empty folder, and builds and runs a client there the way a newcomer would. Needs -DBUILD, -DFOLDER,
# -DSOURCE, -DCC and -DCLIENT.
file(REMOVE_RECURSE ${FOLDER})
execute_process(COMMAND ${CMAKE_COMMAND} --install ${BUILD} --prefix ${FOLDER}/prefix OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
file(GLOB_RECURSE package ${FOLDER}/prefix/yarv70.pc)
get_filename_component(packages ${package} DIRECTORY)
set(ENV{PKG_CONFIG_PATH} ${packages})
execute_process(COMMAND sh -c "${CC} -std=c11 -Wall -Wextra -Werror '${CLIENT}' $(pkg-config --cflags --libs yarv70) -o client \
  && LD_LIBRARY_PATH=$(pkg-config --variable=libdir yarv70) ./client" WORKING_DIRECTORY ${FOLDER} COMMAND_ERROR_IS_FATAL ANY)

# The same client by find_package.
file(WRITE ${FOLDER}/project/CMakeLists.txt "cmake_minimum_required(VERSION 3.22)\nproject(client C)
find_package(yarv70 7 REQUIRED)\nadd_executable(client \"${CLIENT}\")\ntarget_link_libraries(client yarv70::yarv70)\n")
execute_process(COMMAND sh -c "'${CMAKE_COMMAND}' -S project -B project/build -G Ninja -DCMAKE_PREFIX_PATH='${FOLDER}/prefix' \
  && '${CMAKE_COMMAND}' --build project/build && project/build/client" WORKING_DIRECTORY ${FOLDER} OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)

# Each header compiles alone, as C99 and as C++11.
file(GLOB_RECURSE headers ${FOLDER}/prefix/include/*.h)
foreach(language "c;-std=c99" "c++;-std=c++11")
  execute_process(COMMAND ${CC} -x ${language} -fsyntax-only -Wall -Wextra -Werror -I${FOLDER}/prefix/include ${headers}
    COMMAND_ERROR_IS_FATAL ANY)
endforeach()

# The C code in the README and the guides compiles and links.
file(GLOB texts ${SOURCE}/README.md ${SOURCE}/docs/*.md)
foreach(text ${texts})
  execute_process(COMMAND sh -c "sed '/^```c$/,/^```$/!d; /^```/d' '${text}' | ${CC} -x c - -shared -fPIC -Wall -Werror \
    -Wl,--no-undefined $(pkg-config --cflags --libs yarv70) -o snippet.so" WORKING_DIRECTORY ${FOLDER} COMMAND_ERROR_IS_FATAL ANY)
endforeach()
