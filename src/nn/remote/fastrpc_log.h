// FastRPC calls that print what they were asked and what came of it, for work on a phone.
// Nothing in the library uses them. Where the phone lacks a function they return -1 or
// null and print nothing.
#pragma once

#include "nn/remote/fastrpc.h"

int vndk_remote_handle_open(const char* name, uint32_t* handle);
int t_vndk_remote_handle64_open(const char* name, uint64_t* handle);
int vndk_remote_handle_invoke(uint32_t handle, uint32_t scalars, remote_buffer* arguments);
int vndk_remote_handle64_invoke(uint64_t handle, uint32_t scalars, remote_buffer* arguments);
int vndk_remote_handle_close(uint32_t handle);
int vndk_remote_handle64_close(uint64_t handle);
int t_vndk_remote_handle_control(uint32_t request, void* data, uint32_t bytes);
int vndk_remote_handle64_control(uint64_t handle, uint32_t request, void* data, uint32_t bytes);
int vndk_remote_session_control(uint32_t request, void* data, uint32_t bytes);
int vndk_remote_mmap(int fd, uint32_t flags, uint32_t in, int size, uint32_t* out);
int vndk_remote_munmap(uint32_t address, int size);
void vndk_remote_register_buf(void* buffer, int size, int fd);
void vndk_remote_register_buf_attr(void* buffer, int size, int fd, int attributes);
int vndk_remote_register_dma_handle(int fd, uint32_t bytes);
int vndk_remote_register_dma_handle_attr(int fd, uint32_t bytes, uint32_t attributes);
int vndk_remote_set_mode(uint32_t mode);
void* vndk_remote_register_fd(int fd, int size);
