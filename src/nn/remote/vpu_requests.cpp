#include "nn/remote/vpu_requests.h"

#include <algorithm>
#include <cstring>

#include "nn/remote/shared_memory.h"
#include "nn/remote/vpu_library.h"

namespace {

// Where the VPU's algorithms look for their buffers.
enum port : uint32_t {
  port_image = 0,
  port_weights = 1,
  port_query = 1,
  port_workspace = 2,
  port_extra = 3,
  port_request = 5,
  port_inputs = 6,
  port_outputs = 14,
};

// Values that travel with a request itself: pieces of its record at their places.
struct load_property {
  kelp_vpu_buffer_entry image, weights, workspace;
  uint8_t reserved[24];
};
struct forward_property {
  kelp_vpu_buffer_entry image;
  uint8_t reserved0[432];
  kelp_vpu_buffer_entry extra;
  uint8_t reserved1[12];
  uint32_t request_reserved;
  uint8_t reserved2[16];
};
struct getinfo_property {
  uint64_t query_reserved0;
  uint64_t image;
  uint32_t image_bytes;
  uint32_t query_reserved1;
  uint8_t reserved0[36];
  uint32_t query_reserved2;
  uint8_t reserved1[16];
};
static_assert(sizeof(load_property) == 96 && sizeof(forward_property) == 512 &&
              offsetof(forward_property, extra) == 456 &&
              offsetof(forward_property, request_reserved) == 492 &&
              sizeof(getinfo_property) == 80 && offsetof(getinfo_property, query_reserved2) == 60);

void clean(const kelp_vpu_buffer_entry& buffer) { dsp_cache_flush(buffer.address, buffer.bytes); }
void invalidate(const kelp_vpu_buffer_entry& buffer) {
  dsp_cache_invalidate(buffer.address, buffer.bytes);
}

// A request for one of the VPU's algorithms. Empty, and false, when there is no stream
// or the VPU lacks the algorithm.
class vpu_job {
 public:
  vpu_job(VpuStream* stream, const char* algorithm) : stream_(stream) {
    void* found = stream ? stream->FindAlgorithm(algorithm) : nullptr;
    if (found) request_ = stream->AcquireRequest(found, 0);
  }
  ~vpu_job() {
    if (request_) stream_->ReleaseRequest(request_);
  }
  vpu_job(const vpu_job&) = delete;
  vpu_job& operator=(const vpu_job&) = delete;

  void add(uint32_t port, const kelp_vpu_buffer_entry& buffer) {
    const uint32_t share_fd = dsp_mem_fd(buffer.address), bytes = buffer.bytes;
    if (!request_ || share_fd == 0 || bytes == 0) return;
    const kelp_vpu_buffer_desc desc = {
        .share_fd = share_fd, .bytes = {bytes, bytes}, .more_bytes = bytes, .port = port};
    request_->AddBuffer(&desc);
  }
  template <typename Property>
  bool run(const Property& property) {
    const kelp_vpu_settings settings;
    return request_ && request_->SetProperty(&property, sizeof property) &&
           request_->SetSettings(&settings) && stream_->RunRequest(request_, 1) &&
           stream_->WaitForRequest(request_);
  }

 private:
  VpuStream* stream_;
  VpuRequest* request_ = nullptr;
};

// A record's copy in shared memory: the VPU reads and writes it there.
template <typename Record>
class shared_copy {
 public:
  explicit shared_copy(Record* record)
      : record_(record), buffer_{0, 0, dsp_alloc(sizeof(Record)), sizeof(Record), 0} {
    if (buffer_.address) std::memcpy(memory(), record, sizeof(Record));
  }
  ~shared_copy() { dsp_free(buffer_.address); }
  shared_copy(const shared_copy&) = delete;
  shared_copy& operator=(const shared_copy&) = delete;

  explicit operator bool() const { return buffer_.address != 0; }
  const kelp_vpu_buffer_entry& buffer() const { return buffer_; }
  // Takes over what the VPU wrote. Until a request is done that may be half an answer.
  void take_back(bool done) {
    invalidate(buffer_);
    if (done) std::memcpy(record_, memory(), sizeof(Record));
  }

 private:
  void* memory() const { return reinterpret_cast<void*>(buffer_.address); }

  Record* record_;
  kelp_vpu_buffer_entry buffer_;
};

}  // namespace

void kelp_vpu_run_load(kelp_vpu_load_record* record) {
  const kelp_vpu_buffer_entry* buffers[] = {&record->image, &record->weights, &record->workspace};
  for (const auto* buffer : buffers) clean(*buffer);
  // A stream of its own: the shared one may be busy with other networks.
  if (VpuStream* stream = kelp_vpu.create_instance()) {
    {
      vpu_job job(stream, "vpu_lib_kelp_load");
      job.add(port_image, record->image);
      job.add(port_weights, record->weights);
      job.add(port_workspace, record->workspace);
      if (job.run(load_property{record->image, record->weights, record->workspace, {}})) {
        record->status = 0;
      }
    }
    stream->Destroy();
  }
  for (const auto* buffer : buffers) invalidate(*buffer);
}

void kelp_vpu_run_forward(kelp_vpu_request* request) {
  shared_copy copy(request);
  if (!copy) return;
  const bool fits = std::max(request->input_count, request->output_count) <= kelp_vpu_max_buffers;
  const uint32_t inputs = fits ? request->input_count : 0;
  const uint32_t outputs = fits ? request->output_count : 0;

  clean(request->image);
  clean(request->weights);
  clean(request->workspace);
  clean(request->extra);
  clean(copy.buffer());
  for (uint32_t i = 0; i < inputs; ++i) clean(request->inputs[i]);
  bool done = false;
  {
    vpu_job job(kelp_vpu_stream, "vpu_lib_kelp_forward");
    job.add(port_image, request->image);
    job.add(port_weights, request->weights);
    job.add(port_workspace, request->workspace);
    job.add(port_extra, request->extra);
    job.add(port_request, copy.buffer());
    for (uint32_t i = 0; i < inputs; ++i) job.add(port_inputs + i, request->inputs[i]);
    for (uint32_t i = 0; i < outputs; ++i) job.add(port_outputs + i, request->outputs[i]);
    done = fits &&
           job.run(forward_property{request->image, {}, request->extra, {}, request->reserved, {}});
  }
  invalidate(request->image);
  for (uint32_t i = 0; i < outputs; ++i) invalidate(request->outputs[i]);
  copy.take_back(done);
}

void kelp_vpu_run_getinfo(kelp_vpu_query* query) {
  shared_copy copy(query);
  if (!copy) return;
  const kelp_vpu_buffer_entry image = {0, 0, query->image, query->image_bytes, 0};
  clean(image);
  clean(copy.buffer());
  bool done = false;
  {
    vpu_job job(kelp_vpu_stream, "vpu_lib_kelp_getinfo");
    job.add(port_image, image);
    job.add(port_query, copy.buffer());
    done = job.run(getinfo_property{query->reserved0,
                                    query->image,
                                    query->image_bytes,
                                    query->reserved1,
                                    {},
                                    query->reserved2,
                                    {}});
  }
  invalidate(image);
  copy.take_back(done);
}
