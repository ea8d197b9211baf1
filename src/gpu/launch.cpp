#include "gpu/launch.h"

#include "gpu/ocl_loader.h"
#include "image/format.h"

namespace {

// The first plane's lines and, for frames, the chroma lines behind them.
size_t BlockBytes(const Image& image) {
  const FormatInfo* format = FindFormat(image.format);
  size_t bytes = 0;
  for (int k = 0; format && k < format->planes; ++k) {
    bytes += size_t(image.pitch[k]) * (image.height / format->plane[k].yShare);
  }
  return bytes;
}

}  // namespace

KernelFrame::~KernelFrame() {
  if (buffer_) openCL.clReleaseMemObject(buffer_);
}

int KernelFrame::Open(SvmHandOver* shared, const FrameBuffer& frame, Planes planes) {
  const bool imported = shared->handle()->memoryMode == kImportFrames;
  return OpenByDescriptor(shared, {frame.image, imported ? frame.fd : 0}, planes);
}

int KernelFrame::OpenByDescriptor(SvmHandOver* shared, const FrameBuffer& frame, Planes planes) {
  const Image& image = *frame.image;
  if (frame.fd <= 0) {
    shared->Give(image);
    shared_ = image.plane[0];
    return 0;
  }
  int32_t bytes = ChromaOffset(image);
  if (planes == kLumaAndChroma) bytes += image.pitch[1] * image.height / 2;
  int32_t error = 0;
  buffer_ = ImportIonBuffer(shared->handle()->manager, image.plane[0], bytes, frame.fd, &error);
  if (buffer_) return 0;
  return error ? error : CL_INVALID_VALUE;
}

KernelTable::~KernelTable() {
  if (image_) openCL.clReleaseMemObject(image_);
}

int KernelTable::Open(const OCLHandle* handle, const uint8_t* values, int columns, int rows) {
  return Create(handle, values, CL_UNSIGNED_INT8, columns, rows);
}
int KernelTable::Open(const OCLHandle* handle, const int16_t* values, int columns, int rows) {
  return Create(handle, values, CL_SIGNED_INT16, columns, rows);
}
int KernelTable::Open(const OCLHandle* handle, const uint16_t* values, int columns, int rows) {
  return Create(handle, values, CL_UNSIGNED_INT16, columns, rows);
}
int KernelTable::Open(const OCLHandle* handle, const int32_t* values, int columns, int rows) {
  return Create(handle, values, CL_SIGNED_INT32, columns, rows);
}

int KernelTable::Create(const OCLHandle* handle, const void* values, uint32_t type, int columns,
                        int rows) {
  const cl_image_format format = {CL_R, type};
  cl_image_desc size = {};
  size.image_type = CL_MEM_OBJECT_IMAGE2D;
  size.image_width = columns;
  size.image_height = rows;
  cl_int error = CL_SUCCESS;
  image_ = openCL.clCreateImage(handle->manager->context, CL_MEM_READ_ONLY | CL_MEM_COPY_HOST_PTR,
                                &format, &size, const_cast<void*>(values), &error);
  return error || image_ ? error : CL_INVALID_VALUE;
}

SvmHandOver::SvmHandOver(const OCLHandle* handle, std::initializer_list<const Image*> images)
    : handle_(handle) {
  for (const Image* image : images) Give(*image);
}

SvmHandOver::~SvmHandOver() {
  if (returned_) return;
  // The stage has failed: its caller may free what earlier kernels still work on.
  openCL.clFinish(handle_->manager->queue);
  (void)Return();
}

void SvmHandOver::Give(const Image& image) { Give(image.plane[0], BlockBytes(image)); }

void SvmHandOver::Give(void* block, size_t bytes) {
  if (!handle_->manager->coarseGrainOnly()) return;
  for (int i = 0; i < count_; ++i) {
    if (blocks_[i].start == block) return;
  }
  const int code = openCL.clEnqueueSVMUnmap(handle_->manager->queue, block, 0, nullptr, nullptr);
  if (!status_) status_ = code;
  blocks_[count_++] = {block, bytes};
}

int SvmHandOver::Return() {
  returned_ = true;
  while (count_ > 0) {
    const Block& block = blocks_[--count_];
    const int code =
        openCL.clEnqueueSVMMap(handle_->manager->queue, true, CL_MAP_READ | CL_MAP_WRITE,
                               block.start, block.bytes, 0, nullptr, nullptr);
    if (!status_) status_ = code;
  }
  return status_;
}

int SetKernelArgument(cl_kernel kernel, uint32_t index, const KernelFrame& frame) {
  if (!frame.buffer()) return SetKernelArgument(kernel, index, frame.shared());
  const cl_mem buffer = frame.buffer();
  return SetOclKernelArg(kernel, index, sizeof buffer, 0, &buffer);
}

int SetKernelArgument(cl_kernel kernel, uint32_t index, const KernelTable& table) {
  const cl_mem image = table.image();
  return SetOclKernelArg(kernel, index, sizeof image, 0, &image);
}

int SetKernelArgument(cl_kernel kernel, uint32_t index, const void* shared) {
  return SetOclKernelArg(kernel, index, sizeof shared, 1, shared);
}

int SetKernelArgument(cl_kernel kernel, uint32_t index, int32_t value) {
  return SetOclKernelArg(kernel, index, sizeof value, 0, &value);
}

int SetKernelArgument(cl_kernel kernel, uint32_t index, float value) {
  return SetOclKernelArg(kernel, index, sizeof value, 0, &value);
}

int EnqueueKernel(const OCLHandle* handle, int kernel, WorkGrid grid, LaunchMode mode) {
  const cl_command_queue queue = handle->manager->queue;
  const size_t size[] = {grid.columns, grid.rows, 1};
  cl_event done = nullptr;
  QHDR_TRY(openCL.clEnqueueNDRangeKernel(queue, handle->kernels[kernel], 3, nullptr, size, nullptr,
                                         0, nullptr, mode == kWait ? &done : nullptr));
  int code = openCL.clFlush(queue);
  if (done) {
    if (!code) code = openCL.clWaitForEvents(1, &done);
    openCL.clReleaseEvent(done);
  }
  return code;
}
