// Loading a model: from its two stored parts to a network that can run.
#include <cstdlib>
#include <cstring>

#include "nn/core/arena.h"
#include "nn/core/capacity.h"
#include "nn/core/driver.h"
#include "nn/core/interfaces.h"
#include "nn/core/qeln.h"
#include "nn/core/validate.h"

namespace {

constexpr uint32_t id_offset = 16;       // of the identifier in the weights
constexpr uint32_t weights_header = 24;  // smallest blob that can be identified

// Networks of processors and OpenCL GPUs live in a copy of the image.
bool is_copied(uint32_t key) { return key == kelp_device_cpu || key == kelp_device_opencl; }
// The other back ends read their images themselves.
bool uses_graph_driver(uint32_t key) { return is_copied(key) || key == kelp_device_vulkan; }

uint32_t check_sizes(const kelp_net& net, uint32_t graph_bytes, const void* weights,
                     uint32_t weights_bytes) {
  if (std::memcmp(net.version, weights, 8) != 0 || std::memcmp(net.version, kelp_version, 8) != 0 ||
      std::memcmp(&net.model_id, static_cast<const char*>(weights) + id_offset, 8) != 0) {
    return kelp_mismatch;
  }
  if (net.arena_size > graph_bytes || net.const_size > weights_bytes) return kelp_no_memory;
  if (net.arena_size % 8 != 0 || net.stored_size % 8 != 0 || net.stored_size < sizeof(kelp_net) ||
      uint64_t{net.stored_size} + 8 > net.arena_size) {
    return kelp_bad_argument;
  }
  return kelp_ok;
}

// Everything between copying the image and handing it to its interface.
uint32_t make_ready(kelp_net* net, uint32_t graph_bytes, const void* weights,
                    uint32_t weights_bytes) {
  if (const uint32_t status = check_sizes(*net, graph_bytes, weights, weights_bytes)) {
    return status;
  }
  if (!kelp_net_ops_for_key(net->device_key)) return kelp_no_interface;
  kelp_arena_free_from(net, net->stored_size);
  net->const_base = reinterpret_cast<uint64_t>(weights) - 8;
  if (!uses_graph_driver(net->device_key)) return kelp_ok;
  net->flags &= ~(kelp_own_workspace | kelp_partial_run);
  if (const uint32_t status = kelp_validate(net)) return status;
  if (net->device_key != kelp_device_cpu || !net->env) return kelp_ok;
  // The plan was made for the stored shapes: what they need is what a buffer holds.
  if (const uint32_t status = kelp_run_shape_rules(net)) return status;
  return kelp_note_capacities(net);
}

uint32_t place_workspace(kelp_net* net, void* workspace, uint32_t workspace_bytes) {
  auto start = reinterpret_cast<uint64_t>(workspace);
  if (net->device_key == kelp_device_cpu) {
    start = (start + 15) & ~uint64_t{15};
  } else if (net->device_key == kelp_device_opencl) {
    if (net->work_size > workspace_bytes) return kelp_mismatch;
    if (!workspace && net->work_size != 0) return kelp_bad_argument;
    if (workspace) std::memset(workspace, 0, workspace_bytes);
  }
  net->work_base = start - 8;
  return kelp_ok;
}

// Loads with create(ops, net), and undoes everything when a step fails.
template <typename Create>
uint32_t load(kelp_net** handle, const void* graph, uint32_t graph_bytes, const void* weights,
              uint32_t weights_bytes, Create&& create) {
  if (!handle) return kelp_bad_argument;
  *handle = nullptr;
  if (!graph || !weights) return kelp_bad_argument;
  if (graph_bytes < sizeof(kelp_net) || weights_bytes < weights_header) return kelp_no_memory;
  kelp_net header;  // the image itself may lie at any address
  std::memcpy(&header, graph, sizeof header);
  if (header.partial_level && graph_bytes < kelp_partial_header_bytes) return kelp_no_memory;

  auto* net = static_cast<kelp_net*>(const_cast<void*>(graph));
  const uint32_t key = header.device_key;
  if (is_copied(key)) {
    net = static_cast<kelp_net*>(std::malloc(graph_bytes));
    if (!net) return kelp_no_memory;
    std::memcpy(net, graph, graph_bytes);
  }
  uint32_t status = make_ready(net, graph_bytes, weights, weights_bytes);
  if (!status) {
    *handle = net;
    status = create(*kelp_net_ops_for_key(key), net);
    if (!status || !uses_graph_driver(key)) return status;
  }
  *handle = nullptr;
  if (is_copied(key)) std::free(net);
  return status;
}

}  // namespace

uint32_t QelN_load_model(kelp_net** handle, const void* graph, uint32_t graph_bytes,
                         const void* weights, uint32_t weights_bytes, void* workspace,
                         uint32_t workspace_bytes, const kelp_options* options) {
  return load(handle, graph, graph_bytes, weights, weights_bytes,
              [&](const kelp_net_ops& ops, kelp_net* net) -> uint32_t {
                if (const uint32_t status = place_workspace(net, workspace, workspace_bytes)) {
                  return status;
                }
                return ops.create(handle, net, graph_bytes, weights, weights_bytes, workspace,
                                  net->work_size, options);
              });
}

uint32_t QelN_load_model_nw(kelp_net** handle, const void* graph, uint32_t graph_bytes,
                            const void* weights, uint32_t weights_bytes,
                            const kelp_options* options) {
  return load(handle, graph, graph_bytes, weights, weights_bytes,
              [&](const kelp_net_ops& ops, kelp_net* net) -> uint32_t {
                if (!ops.create_own_workspace) return kelp_unsupported;
                return ops.create_own_workspace(handle, net, graph_bytes, weights, weights_bytes,
                                                options);
              });
}
