# embed_kernels(SYMBOL FILES...): makes OpenCL C files one program inside the
# library, in the order given. C++ sees it as kSYMBOL and kSYMBOLSize, and the
# OpenCL compiler's messages name the files' own lines.
function(embed_kernels symbol)
  set(output ${CMAKE_BINARY_DIR}/embedded/${symbol}.cpp)
  add_custom_command(
    OUTPUT ${output}
    COMMAND ${CMAKE_COMMAND} -DSYMBOL=${symbol} -DOUTPUT=${output} "-DFILES=${ARGN}"
            -P ${CMAKE_CURRENT_FUNCTION_LIST_FILE}
    DEPENDS ${ARGN} ${CMAKE_CURRENT_FUNCTION_LIST_FILE}
    VERBATIM)
  set(EMBEDDED_KERNELS ${EMBEDDED_KERNELS} ${output} PARENT_SCOPE)
endfunction()

# Run by the command above: writes the C++ file.
if(CMAKE_SCRIPT_MODE_FILE)
  set(text "")
  foreach(file ${FILES})
    file(READ ${file} source)
    get_filename_component(name ${file} NAME)
    string(APPEND text "R\"CL(#line 1 \"${name}\"\n${source})CL\"\n")
  endforeach()
  file(WRITE ${OUTPUT}
       "#include <cstdint>\n"
       "extern const uint8_t* const k${SYMBOL};\n"
       "extern const uint32_t k${SYMBOL}Size;\n"
       "static constexpr char kText[] =\n${text};\n"
       "const uint8_t* const k${SYMBOL} = reinterpret_cast<const uint8_t*>(kText);\n"
       "const uint32_t k${SYMBOL}Size = sizeof kText - 1;\n")
endif()
