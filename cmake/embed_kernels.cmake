# embed_kernels(SYMBOL FORM FILES...): puts OpenCL C files into the library; SYMBOL
# becomes the name of the C++ file to compile. The OpenCL compiler's messages name the
# files' own lines.
#   PROGRAM  one text, in the order given; C++ sees it as kSYMBOL and kSYMBOLSize
#   LIST     a text for each file: a list of embedded_file, kSYMBOL
function(embed_kernels symbol form)
  set(output ${CMAKE_BINARY_DIR}/embedded/${symbol}.cpp)
  add_custom_command(
    OUTPUT ${output}
    COMMAND ${CMAKE_COMMAND} -DSYMBOL=${symbol} -DFORM=${form} -DOUTPUT=${output}
            "-DFILES=${ARGN}" -P ${CMAKE_CURRENT_FUNCTION_LIST_FILE}
    DEPENDS ${ARGN} ${CMAKE_CURRENT_FUNCTION_LIST_FILE}
    VERBATIM)
  set(${symbol} ${output} PARENT_SCOPE)
endfunction()

# Run by the command above: writes the C++ file.
if(CMAKE_SCRIPT_MODE_FILE)
  set(text "")
  foreach(file ${FILES})
    file(READ ${file} source)
    get_filename_component(name ${file} NAME)
    set(literal "R\"CL(#line 1 \"${name}\"\n${source})CL\"")
    if(FORM STREQUAL "LIST")
      get_filename_component(name ${file} NAME_WE)
      string(APPEND text "    {\"${name}\", ${literal}},\n")
    else()
      string(APPEND text "${literal}\n")
    endif()
  endforeach()
  if(FORM STREQUAL "LIST")
    file(WRITE ${OUTPUT}
         "#include \"nn/opencl/kernel_sources.h\"\n"
         "const embedded_file k${SYMBOL}[] = {\n${text}    {}};\n")
    return()
  endif()
  file(WRITE ${OUTPUT}
       "#include <cstdint>\n"
       "extern const uint8_t* const k${SYMBOL};\n"
       "extern const uint32_t k${SYMBOL}Size;\n"
       "static constexpr char kText[] =\n${text};\n"
       "const uint8_t* const k${SYMBOL} = reinterpret_cast<const uint8_t*>(kText);\n"
       "const uint32_t k${SYMBOL}Size = sizeof kText - 1;\n")
endif()
