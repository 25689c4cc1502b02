# Installs into an empty folder, and builds and runs a client there the way a newcomer would. Needs -DBUILD, -DFOLDER,
# -DCC and -DCLIENT.
file(REMOVE_RECURSE ${FOLDER})
execute_process(COMMAND ${CMAKE_COMMAND} --install ${BUILD} --prefix ${FOLDER}/prefix OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
file(GLOB_RECURSE package ${FOLDER}/prefix/yarv70.pc)
get_filename_component(packages ${package} DIRECTORY)
set(ENV{PKG_CONFIG_PATH} ${packages})
execute_process(COMMAND sh -c "${CC} -std=c11 -Wall -Wextra -Werror '${CLIENT}' $(pkg-config --cflags --libs yarv70) -o client \
  && LD_LIBRARY_PATH=$(pkg-config --variable=libdir yarv70) ./client" WORKING_DIRECTORY ${FOLDER} COMMAND_ERROR_IS_FATAL ANY)
