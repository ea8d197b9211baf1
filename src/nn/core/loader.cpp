// Loading a model: from its two stored parts to a network that can run.
#include <cstdlib>
#include <cstring>

#include "nn/core/arena.h"
#include "nn/core/device.h"
#include "nn/core/qeln.h"

namespace {

constexpr uint32_t id_offset = 16;       // of the identifier in the weights
constexpr uint32_t weights_header = 24;  // smallest blob that can be identified

uint32_t check_sizes(const kelp_net& net, uint32_t graph_bytes, const void* weights,
                     uint32_t weights_bytes) {
  if (std::memcmp(net.version, weights, 8) != 0 || std::memcmp(net.version, kelp_version, 8) != 0 ||
      std::memcmp(&net.model_id, static_cast<const char*>(weights) + id_offset, 8) != 0) {
    return kelp_mismatch;
  }
  if (net.arena_size > graph_bytes || net.const_size > weights_bytes) return kelp_no_memory;
  if (net.arena_size % 8 != 0 || net.stored_size % 8 != 0 || net.stored_size < sizeof(kelp_net) ||
      uint64_t{net.stored_size} + 8 > net.arena_size ||
      (net.partial_level && net.stored_size < kelp_partial_header_bytes)) {
    return kelp_bad_argument;
  }
  return kelp_ok;
}

// Forgets what a network holds only while it is loaded, and sets up its free memory.
void clean(kelp_net* net, const void* weights) {
  kelp_arena_free_from(net, net->stored_size);
  net->const_base = reinterpret_cast<uint64_t>(weights) - 8;
  net->work_base = 0;
  net->ops = nullptr;
  net->backend = nullptr;
  net->options = 0;
  if (net->partial_level) reinterpret_cast<kelp_partial_net*>(net)->context = 0;
  net->flags &= ~(kelp_own_workspace | kelp_partial_run);
  net->flags |= kelp_inputs_changed | kelp_outputs_changed | kelp_must_prepare;
}

// Loads with create(device, net), and frees the copy when that leaves no network.
template <typename Create>
uint32_t load(kelp_net** handle, const void* graph, uint32_t graph_bytes, const void* weights,
              uint32_t weights_bytes, Create&& create) {
  if (!handle) return kelp_bad_argument;
  *handle = nullptr;
  if (!graph || !weights) return kelp_bad_argument;
  if (graph_bytes < sizeof(kelp_net) || weights_bytes < weights_header) return kelp_no_memory;
  kelp_net header;  // the image itself may lie at any address
  std::memcpy(&header, graph, sizeof header);
  if (const uint32_t status = check_sizes(header, graph_bytes, weights, weights_bytes)) {
    return status;
  }
  const kelp_back_end* device = kelp_find_back_end(header.device_key);
  if (!device) return kelp_no_interface;

  void* copy =
      device->allocate_image ? device->allocate_image(graph_bytes) : std::malloc(graph_bytes);
  if (!copy) return kelp_no_memory;
  std::memcpy(copy, graph, graph_bytes);
  auto* net = static_cast<kelp_net*>(copy);
  clean(net, weights);
  uint32_t status = kelp_ok;
  if (device->device_ops) {
    status = kelp_validate(net);
    if (!status) kelp_net_clear_io_data(net);
  }
  if (!status) status = create(*device, net);
  if (!device->device_ops && *handle) return status;  // the device's own handle
  if (status) {
    kelp_free_image(*device, net);
  } else if (device->device_ops) {
    *handle = net;
  }
  return status;
}

}  // namespace

uint32_t QelN_load_model(kelp_net** handle, const void* graph, uint32_t graph_bytes,
                         const void* weights, uint32_t weights_bytes, void* workspace,
                         uint32_t workspace_bytes, const kelp_options* options) {
  return load(handle, graph, graph_bytes, weights, weights_bytes,
              [&](const kelp_back_end& device, kelp_net* net) -> uint32_t {
                net->work_base = reinterpret_cast<uint64_t>(workspace) - 8;
                if (device.place_workspace) {
                  const uint32_t status = device.place_workspace(net, workspace, workspace_bytes);
                  if (status) return status;
                }
                return device.net_ops->create(handle, net, graph_bytes, weights, weights_bytes,
                                              workspace, net->work_size, options);
              });
}

uint32_t QelN_load_model_nw(kelp_net** handle, const void* graph, uint32_t graph_bytes,
                            const void* weights, uint32_t weights_bytes,
                            const kelp_options* options) {
  return load(handle, graph, graph_bytes, weights, weights_bytes,
              [&](const kelp_back_end& device, kelp_net* net) -> uint32_t {
                const auto create = device.net_ops->create_own_workspace;
                if (!create) return kelp_unsupported;
                return create(handle, net, graph_bytes, weights, weights_bytes, options);
              });
}
