/*
 * Packs calls into the argument arrays that FastRPC wants and sends them over one session, which
 * the first call opens under a lock. kelp_rpc_call lays out the record, inputs, answer and outputs
 * by the method's row in a table. kelp_rpc_forward first builds the longer record of a run and
 * then goes the same way. The session closes at exit or when the library is unloaded, whichever
 * comes first.
 */
#include "nn/remote/environment/hvx/src/kelp_1_2_stub.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "nn/remote/plain_mutex.h"

// Hexagon's log, where the platform has one.
#pragma GCC visibility push(default)
extern "C" {
// Weak, so the library loads without them; their addresses are then null, which kelp_rpc_call
// tests before it logs.
__attribute__((weak)) void HAP_debug_v2(int level, const char* file, int line, const char* format,
                                        ...);
__attribute__((weak)) void HAP_debug_runtime(int level, const char* file, int line,
                                             const char* format, ...);
}
#pragma GCC visibility pop

namespace {

constexpr char session_uri[] =
    "file:///libkelp_1_1_skel.so?kelp_1_2_skel_handle_invoke&_modver=1.0&_dom=cdsp";
constexpr uint32_t first_method = 2;
constexpr uint32_t max_buffers = 14;  // in one direction, records included
constexpr int log_error = 3;

struct method {
  const char* name;
  uint8_t record_bytes;
  uint8_t inputs;  // buffers behind the record
  uint8_t answer_bytes;
  uint8_t outputs;  // buffers behind the answer

  // The id fills the top byte, then come the buffers sent and the buffers received, records
  // included. rpc_create, with id 3, two inputs and an answer, gives 0x03030100.
  constexpr uint32_t scalars(uint32_t id) const {
    return id << 24 | (inputs + 1u) << 16 | (outputs + (answer_bytes ? 1u : 0u)) << 8;
  }
};

// Indexed by id - first_method, so the order is fixed. The inputs of the forward methods include
// the descriptors: rpc_forward_1_1 has 2 for one data buffer.
constexpr method methods[] = {
    {"_stub_method", 12, 0, 0, 0},    {"_stub_method_1", 12, 2, 16, 0},
    {"_stub_method_2", 24, 2, 4, 1},  {"_stub_method_3", 48, 5, 4, 4},
    {"_stub_method_4", 80, 9, 4, 8},  {"_stub_method_5", 8, 0, 4, 0},
    {"_stub_method_6", 16, 1, 4, 1},  {"_stub_method_7", 16, 1, 4, 0},
    {"_stub_method_8", 16, 1, 4, 1},  {"_stub_method_9", 16, 0, 4, 0},
    {"_stub_method_10", 32, 0, 4, 0}, {"_stub_method_11", 16, 0, 0, 0},
    {"_stub_method_12", 24, 2, 4, 2}, {"_stub_method_13", 48, 5, 4, 5},
    {"_stub_method_14", 80, 9, 4, 9}, {"_stub_method_15", 80, 5, 4, 12},
};

plain_mutex session_lock;
uint64_t session;
// Shared by all networks and threads: it tells of the latest call, whoever made it.
std::atomic<int> last_status;

void close_at_exit() { kelp_rpc_close_session(); }

// The session's handle, 0 when the DSP can't be reached.
uint64_t open_session() {
  std::lock_guard guard(session_lock);
  if (!session) {
    // Before the drivers go, which were there first. Unloading this library needs the
    // finaliser below.
    static const int registered = std::atexit(close_at_exit);
    static_cast<void>(registered);
    // The result isn't kept; the handle alone tells. While it is 0, the next call tries again.
    kelp_rpc.remote_handle64_open(session_uri, &session);
  }
  return session;
}

__attribute__((destructor)) void close_at_unload() { kelp_rpc_close_session(); }

}  // namespace

int kelp_rpc_close_session() {
  std::lock_guard guard(session_lock);
  const int result = session ? kelp_rpc.remote_handle64_close(session) : 0;
  // A second close finds 0 and does nothing, so exit and unloading may both come here.
  if (result == 0) session = 0;
  return result;
}

int kelp_rpc_last_status() { return last_status; }

int kelp_rpc_call(kelp_rpc_method_id id, const void* record, std::span<const remote_buffer> inputs,
                  std::span<const remote_buffer> outputs, void* answer) {
  // The id must be one of the table's; run turns rpc_no_method away before it gets here.
  const method& called = methods[id - first_method];
  remote_buffer arguments[2 * max_buffers] = {};
  remote_buffer* next = arguments;
  *next++ = {const_cast<void*>(record), called.record_bytes};
  std::copy(inputs.begin(), inputs.end(), next);
  // Moves by what the method has, not by what was passed, so that the answer gets its fixed place.
  // rpc_forward_4_4 with 2 data inputs fills places 0 to 3, leaves 4 and 5 empty and has the
  // answer at 6.
  next += called.inputs;
  uint32_t answered[4] = {};
  if (called.answer_bytes) *next++ = {answered, called.answer_bytes};
  std::copy(outputs.begin(), outputs.end(), next);

  const uint64_t handle = open_session();
  const uint32_t scalars = called.scalars(id);
  const int result = kelp_rpc.remote_handle64_invoke(handle, scalars, arguments);
  if (result <= 0) last_status = result < 0 ? -1 : 0;
  if (result == 0 && answer) std::memcpy(answer, answered, called.answer_bytes);
  if (result && HAP_debug_v2 && HAP_debug_runtime) {
    HAP_debug_runtime(log_error, "environment/hvx/src/kelp_1_2_stub.cpp", __LINE__,
                      "ERROR 0x%x: handle=0x%lx, scalar=0x%x, method ID=%d: %s failed\n", result,
                      handle, scalars, id, called.name);
  }
  return result;
}

int kelp_rpc_forward(kelp_rpc_method_id id, uint64_t remote_net,
                     std::span<const kelp_rpc_tensor_desc> descs,
                     std::span<const remote_buffer> inputs,
                     std::span<const remote_buffer> outputs) {
  const method& called = methods[id - first_method];
  // Network, number of descriptors, then the bytes of every data buffer.
  uint32_t record[20] = {};
  std::memcpy(record, &remote_net, sizeof remote_net);
  record[2] = static_cast<uint32_t>(descs.size());
  uint32_t* input_bytes = record + 3;
  // Outputs start behind room for all inputs of the method, less one for the descriptors. In
  // rpc_forward_4_4 input sizes take words 3 to 6 and output sizes 7 to 10; unused ones stay 0.
  uint32_t* output_bytes = input_bytes + called.inputs - 1;
  const auto bytes = [](const remote_buffer& buffer) {
    return static_cast<uint32_t>(buffer.bytes);
  };
  std::transform(inputs.begin(), inputs.end(), input_bytes, bytes);
  std::transform(outputs.begin(), outputs.end(), output_bytes, bytes);

  remote_buffer sent[max_buffers] = {
      {const_cast<kelp_rpc_tensor_desc*>(descs.data()), descs.size_bytes()}};
  std::copy(inputs.begin(), inputs.end(), sent + 1);
  // Passes the method's full number of inputs; those behind the copied ones are empty.
  return kelp_rpc_call(id, record, {sent, called.inputs}, outputs);
}
