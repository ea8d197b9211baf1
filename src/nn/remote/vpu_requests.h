// Requests to the VPU: take a network, run it, answer a question about it. Each runs to
// its end on the calling thread. What a request names must be shared memory; other
// buffers aren't handed over.
#pragma once

#include <cstddef>
#include <cstdint>

// What a status is until the VPU has done its work.
constexpr uint32_t kelp_vpu_not_done = 100;
constexpr uint32_t kelp_vpu_max_buffers = 8;  // inputs, and outputs

struct kelp_vpu_buffer_entry {
  uint32_t share_fd;  // of a load only
  uint32_t reserved0;
  uint64_t address;
  uint32_t bytes;
  uint32_t reserved1;
};
static_assert(sizeof(kelp_vpu_buffer_entry) == 24);

struct kelp_vpu_load_record {
  kelp_vpu_buffer_entry image, weights, workspace;
  uint32_t status = kelp_vpu_not_done;
};

struct kelp_vpu_request {
  kelp_vpu_buffer_entry image, weights, workspace;
  kelp_vpu_buffer_entry inputs[kelp_vpu_max_buffers];
  kelp_vpu_buffer_entry outputs[kelp_vpu_max_buffers];
  kelp_vpu_buffer_entry extra;
  uint32_t input_count;
  uint32_t output_count;
  uint32_t status = kelp_vpu_not_done;
  uint32_t reserved;
};
static_assert(offsetof(kelp_vpu_request, outputs) == 11 * 24 &&
              offsetof(kelp_vpu_request, status) == 488 && sizeof(kelp_vpu_request) == 496);

struct kelp_vpu_query {
  uint64_t reserved0;
  uint64_t image;  // 0 when the question is about the VPU
  uint32_t image_bytes;
  uint32_t reserved1;
  uint8_t command[4];
  uint32_t answer[7];
  uint32_t answer_word;
  uint32_t reserved2;
};
static_assert(offsetof(kelp_vpu_query, command) == 24 && offsetof(kelp_vpu_query, answer) == 28 &&
              offsetof(kelp_vpu_query, answer_word) == 56 && sizeof(kelp_vpu_query) == 64);

// Results are in the records: a status, or the answer. They stay as they were when the
// VPU can't be reached or doesn't finish.
void kelp_vpu_run_load(kelp_vpu_load_record* record);
void kelp_vpu_run_forward(kelp_vpu_request* request);
void kelp_vpu_run_getinfo(kelp_vpu_query* query);
