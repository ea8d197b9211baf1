/*
 * Wraps FastRPC's functions so that calls leave a line on standard output. A wrapper looks its
 * function up in the shared table, calls it, prints the arguments with the result and hands the
 * result back unchanged. When the table has no such function, nothing is printed and the caller
 * gets -1, a null pointer or, from the void ones, no sign at all. They keep no state of their own,
 * so the library has to be loaded before the first call.
 */
#include "nn/remote/fastrpc_log.h"

#include <cstdio>

namespace {

// Handles and addresses are printed by their low half.
uint32_t low(uint64_t value) { return static_cast<uint32_t>(value); }
// Goes through the 64-bit version above. The cut is needed because %x takes 32 bits from the
// argument list: 0x100000002 prints as 0x2.
uint32_t low(const void* address) { return low(reinterpret_cast<uint64_t>(address)); }

}  // namespace

// -1 may mean that the function is missing or be its own result; the printed line tells the two
// apart, as it comes only after a real call.
int vndk_remote_handle_open(const char* name, uint32_t* handle) {
  if (!kelp_rpc.remote_handle_open) return -1;
  const int result = kelp_rpc.remote_handle_open(name, handle);
  // Reads the handle whatever the result, so `handle` must not be null. After a failure the line
  // may show just what the caller had put there.
  std::printf("vndk_remote_handle_open: name = %s,ph = 0x%x,res = %d\n", name, *handle, result);
  return result;
}

int t_vndk_remote_handle64_open(const char* name, uint64_t* handle) {
  if (!kelp_rpc.remote_handle64_open) return -1;
  const int result = kelp_rpc.remote_handle64_open(name, handle);
  // The handle is 64 bits wide here and only its low half is printed, but the caller gets all of
  // it.
  std::printf("t_vndk_remote_handle64_open: name = %s,ph = 0x%x,res = %d\n", name, low(*handle),
              result);
  return result;
}

int vndk_remote_handle_invoke(uint32_t handle, uint32_t scalars, remote_buffer* arguments) {
  if (!kelp_rpc.remote_handle_invoke) return -1;
  const int result = kelp_rpc.remote_handle_invoke(handle, scalars, arguments);
  // The scalars are packed bit fields printed as a decimal: 0x03030100 shows as 50528512. Values
  // with the top bit set come out negative.
  std::printf("vndk_remote_handle_invoke: h = 0x%x,dwScalars = %d,pra = 0x%x,res = %d\n", handle,
              scalars, low(arguments), result);
  return result;
}

int vndk_remote_handle64_invoke(uint64_t handle, uint32_t scalars, remote_buffer* arguments) {
  if (!kelp_rpc.remote_handle64_invoke) return -1;
  const int result = kelp_rpc.remote_handle64_invoke(handle, scalars, arguments);
  // Shows where the argument array lies, not the buffers in it, so no contents reach the output.
  std::printf("vndk_remote_handle64_invoke: h = 0x%x,dwScalars = %d,pra = 0x%x,res = %d\n",
              low(handle), scalars, low(arguments), result);
  return result;
}

// Takes the handle by value, so the caller's own copy still holds the number after the close.
int vndk_remote_handle_close(uint32_t handle) {
  if (!kelp_rpc.remote_handle_close) return -1;
  const int result = kelp_rpc.remote_handle_close(handle);
  std::printf("vndk_remote_handle_close: h = 0x%x,res = %d\n", handle, result);
  return result;
}

int vndk_remote_handle64_close(uint64_t handle) {
  if (!kelp_rpc.remote_handle64_close) return -1;
  const int result = kelp_rpc.remote_handle64_close(handle);
  std::printf("vndk_remote_handle64_close: h = 0x%x,res = %d\n", low(handle), result);
  return result;
}

int t_vndk_remote_handle_control(uint32_t request, void* data, uint32_t bytes) {
  if (!kelp_rpc.remote_handle_control) return -1;
  const int result = kelp_rpc.remote_handle_control(request, data, bytes);
  // What `data` points to depends on the request, so only its address and length are printed.
  std::printf("t_vndk_remote_handle_control: req = %d,data = 0x%x,datalen = %d,res = %d\n", request,
              low(data), bytes, result);
  return result;
}

int vndk_remote_handle64_control(uint64_t handle, uint32_t request, void* data, uint32_t bytes) {
  if (!kelp_rpc.remote_handle64_control) return -1;
  const int result = kelp_rpc.remote_handle64_control(handle, request, data, bytes);
  std::printf("vndk_remote_handle64_control: h = 0x%x,req = %d,data = 0x%x,datalen = %d,res = %d\n",
              low(handle), request, low(data), bytes, result);
  return result;
}

// Takes no handle, unlike the control calls above, so the line can't be matched to one.
int vndk_remote_session_control(uint32_t request, void* data, uint32_t bytes) {
  if (!kelp_rpc.remote_session_control) return -1;
  const int result = kelp_rpc.remote_session_control(request, data, bytes);
  std::printf("vndk_remote_session_control: req = %d,data = 0x%x,datalen = %d,res = %d\n", request,
              low(data), bytes, result);
  return result;
}

int vndk_remote_mmap(int fd, uint32_t flags, uint32_t in, int size, uint32_t* out) {
  if (!kelp_rpc.remote_mmap) return -1;
  const int result = kelp_rpc.remote_mmap(fd, flags, in, size, out);
  // Reads `out` after a failure too, so it must not be null. The address that went in is printed
  // in decimal, the one that came out in hex.
  std::printf(
      "vndk_remote_mmap: fd = %d,flags = %d,vaddrin = %d,size = %d,vaddrout = 0x%x,res = %d\n", fd,
      flags, in, size, *out, result);
  return result;
}

int vndk_remote_munmap(uint32_t address, int size) {
  if (!kelp_rpc.remote_munmap) return -1;
  const int result = kelp_rpc.remote_munmap(address, size);
  // The address is in decimal here and in hex in the line of vndk_remote_mmap: 0x1000 there is
  // 4096 here.
  std::printf("vndk_remote_munmap: vaddrout = %d,size = %d,res = %d\n", address, size, result);
  return result;
}

// Returns nothing, so a caller can't learn that the function is missing except by the absent line.
void vndk_remote_register_buf(void* buffer, int size, int fd) {
  if (!kelp_rpc.remote_register_buf) return;
  kelp_rpc.remote_register_buf(buffer, size, fd);
  std::printf("vndk_remote_register_buf: buf = 0x%x,size = %d,fd = %d\n", low(buffer), size, fd);
}

void vndk_remote_register_buf_attr(void* buffer, int size, int fd, int attributes) {
  if (!kelp_rpc.remote_register_buf_attr) return;
  kelp_rpc.remote_register_buf_attr(buffer, size, fd, attributes);
  // Printed after the call, so a crash inside it leaves no line.
  std::printf("vndk_remote_register_buf_attr: buf = 0x%x,size = %d,fd = %d,attr = %d\n",
              low(buffer), size, fd, attributes);
}

int vndk_remote_register_dma_handle(int fd, uint32_t bytes) {
  if (!kelp_rpc.remote_register_dma_handle) return -1;
  const int result = kelp_rpc.remote_register_dma_handle(fd, bytes);
  std::printf("vndk_remote_register_dma_handle: fd = %d,len = %d,res = %d\n", fd, bytes, result);
  return result;
}

// Looked up separately from the version without attributes; one may be there without the other,
// and neither stands in for the other.
int vndk_remote_register_dma_handle_attr(int fd, uint32_t bytes, uint32_t attributes) {
  if (!kelp_rpc.remote_register_dma_handle_attr) return -1;
  const int result = kelp_rpc.remote_register_dma_handle_attr(fd, bytes, attributes);
  std::printf("vndk_remote_register_dma_handle_attr: fd = %d,len = %d,attr = %d,res = %d\n", fd,
              bytes, attributes, result);
  return result;
}

int vndk_remote_set_mode(uint32_t mode) {
  if (!kelp_rpc.remote_set_mode) return -1;
  const int result = kelp_rpc.remote_set_mode(mode);
  std::printf("vndk_remote_set_mode: mode = %d,res = %d\n", mode, result);
  return result;
}

void* vndk_remote_register_fd(int fd, int size) {
  // Null also stands for a missing function, so callers need just one test for both cases.
  if (!kelp_rpc.remote_register_fd) return nullptr;
  void* result = kelp_rpc.remote_register_fd(fd, size);
  std::printf("vndk_remote_register_fd: fd = %d,size = %d,ptr = 0x%x\n", fd, size, low(result));
  return result;
}
