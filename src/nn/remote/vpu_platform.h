// MediaTek's VPU service as the library sees it.
#pragma once

#include <cstddef>
#include <cstdint>

// A buffer that a request hands to the VPU.
struct kelp_vpu_buffer_desc {
  uint32_t constant0 = 1;
  uint32_t share_fd;
  uint32_t offset = 0;
  uint32_t bytes[2];  // the same three times
  uint32_t reserved[8] = {};
  uint32_t constant1 = 0;
  uint32_t more_bytes;
  uint32_t constant2 = 1;
  uint32_t port;
};
static_assert(offsetof(kelp_vpu_buffer_desc, constant1) == 52 &&
              sizeof(kelp_vpu_buffer_desc) == 68);

// Goes with every request, always the same.
struct kelp_vpu_settings {
  uint8_t constants0[2] = {255, 100};
  uint8_t reserved0[14] = {};
  uint8_t constant1 = 255;
  uint8_t reserved1[3] = {};
  uint32_t constant2 = 0xFFFFFFFF;
  uint8_t reserved2[8] = {};
};
static_assert(offsetof(kelp_vpu_settings, constant1) == 16 &&
              offsetof(kelp_vpu_settings, constant2) == 20 && sizeof(kelp_vpu_settings) == 32);

// The objects are the platform's. Only the places of their virtual functions matter:
// when a phone turns out to have more of them, they are put right here.
class VpuRequest {
 public:
  virtual void AddBuffer(const kelp_vpu_buffer_desc* buffer) = 0;
  virtual bool SetProperty(const void* block, uint32_t bytes) = 0;
  virtual bool SetSettings(const kelp_vpu_settings* settings) = 0;

 protected:
  ~VpuRequest() = default;
};

class VpuStream {
 public:
  static VpuStream* createInstance();  // looked up by its symbol, never linked

  virtual void* FindAlgorithm(const char* name) = 0;
  virtual VpuRequest* AcquireRequest(void* algorithm, uint32_t flags) = 0;
  virtual void ReleaseRequest(VpuRequest* request) = 0;
  virtual bool RunRequest(VpuRequest* request, uint32_t flags) = 0;
  virtual bool WaitForRequest(VpuRequest* request) = 0;
  virtual void Destroy() = 0;

 protected:
  ~VpuStream() = default;
};
