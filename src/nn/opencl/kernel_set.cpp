#include "nn/opencl/kernel_set.h"

#include <initializer_list>
#include <string_view>

#include "platform/system.h"

namespace {

bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

std::string property(const char* name) {
  char value[kPropertyValueMax] = {};
  __system_property_get(name, value);
  return value;
}

struct rule {
  std::string_view part;  // of the device's text
  std::string_view suffix;
  std::string_view also = {};  // a second part that must be there
};

// What the first rule that holds gives.
std::string_view first(std::string_view text, std::initializer_list<rule> rules,
                       std::string_view otherwise = {}) {
  for (const rule& r : rules) {
    if (contains(text, r.part) && contains(text, r.also)) return r.suffix;
  }
  return otherwise;
}

std::string_view adreno(const device_texts& device) {
  const std::string_view set = first(device.version, {{"Adreno(TM) C500", "_qc_adreno_730"},
                                                      {"Adreno(TM) 613", "_qc_adreno_613"},
                                                      {"Adreno(TM) 506", "_qc_adreno_506"},
                                                      {"Adreno(TM) 8", "_qc_adreno_830"},
                                                      {"Adreno(TM) 7", "_qc_adreno_730"},
                                                      {"Adreno(TM) 6", "_qc_adreno_640"},
                                                      {"Adreno(TM) 5", "_qc_adreno_509"}});
  if (!set.empty()) return set;
  return contains(property("ro.soc.model"), "SM6225") ? "_qc_adreno_640" : "_qc_adreno_830";
}

std::string mali(const device_texts& device) {
  std::string set(first(device.name,
                        {{"Mali-TKRX", "_mali_tkrx"},    {"Mali-G925", "_mali_tkrx"},
                         {"Mali-TTIX", "_mali_ttix"},    {"Mali-G720", "_mali_ttix"},
                         {"Mali-TTUX", "_mali_ttux"},    {"Mali-G715", "_mali_ttux"},
                         {"Mali-G710", "_mali_o2s"},     {"Mali-G620", "_mali_valhall"},
                         {"Mali-G615", "_mali_valhall"}, {"Mali-G610", "_mali_valhall"},
                         {"Mali-G78", "_mali_valhall"},  {"Mali-G77", "_mali_valhall"},
                         {"Mali-G68", "_mali_valhall"},  {"Mali-G57", "_mali_valhall"},
                         {"Mali-TNAX", "_mali_valhall"}, {"Mali-G76", "_mali_bifrost"},
                         {"Mali-G72", "_mali_bifrost"},  {"Mali-G71", "_mali_bifrost"},
                         {"Mali-G52", "_mali_bifrost"},  {"Mali-G51", "_mali_bifrost"},
                         {"Mali-G31", "_mali_bifrost"},  {"Mali-TDVX", "_mali_bifrost"},
                         {"Mali-T880", "_mali_midgard"}, {"Mali-T860", "_mali_midgard"},
                         {"Mali-T830", "_mali_midgard"}, {"Mali-T820", "_mali_midgard"},
                         {"Mali-T760", "_mali_midgard"}, {"Mali-T720", "_mali_midgard"},
                         {"Mali-T628", "_mali_midgard"}},
                        "_mali_valhall"));
  // Driver releases that have sets of their own; r38p0 takes its successor's.
  for (const std::string_view release :
       {"r49p1", "r48p0", "r44p1", "r44p0", "r41p0", "r40p0", "r38p1", "r38p0",
        "r34p0", "r32p1", "r32p0", "r28p0", "r27p0", "r26p0", "r25p1", "r23p0",
        "r21p0", "r20p0", "r19p0", "r18p0", "r16p0", "r14p0", "r7p0"}) {
    if (!contains(device.version, "v1." + std::string(release))) continue;
    set.append("_").append(release == "r38p0" ? "r38p1" : release);
    if (release == "r26p0" && contains(property("ro.product.device"), "QX7731")) set += "_qx7731";
    break;
  }
  return set;
}

std::string power_vr(const device_texts& device) {
  std::string set(first(device.name, {{"GM9446", "_powervr_rogue_gm9446", "PowerVR"},
                                      {"GE8300", "_powervr_rogue_ge8300", "PowerVR"},
                                      {"GE8320", "_powervr_rogue_ge8320", "PowerVR"},
                                      {"GX6650", "_powervr_rogue_gx6650", "PowerVR"},
                                      {"BXM-8-256", "_powervr_rogue_bxm8256", "PowerVR"}}));
  return set.append(first(device.driver, {{"1.15", "_115"}, {"1.13", "_113"}, {"1.11", "_111"}}));
}

}  // namespace

std::string select_kernel_set(uint32_t vendor, const device_texts& device) {
  const auto by_name = [&](std::initializer_list<rule> rules) {
    return std::string(first(device.name, rules));
  };
  switch (vendor) {
    case gpu_intel:
      return by_name({{"HD Graphics 4600", "_hd_4600"},
                      {"UHD Graphics 630", "_uhd_630"},
                      {"HD Graphics 630", "_hd_630"},
                      {"Iris(R) Xe Graphics", "_iris_xe"}});
    case gpu_nvidia:
      return by_name({{"Tesla", "_tesla_v100", "V100"},
                      {"TITAN", "_titan_xp", "Xp"},
                      {"GeForce", "_geforce_gtx1080", "GTX 1080"},
                      {"GeForce", "_geforce_rtx3060", "RTX 3060"},
                      {"GeForce", "_geforce_rtx3080", "RTX 3080"}});
    case gpu_amd:
      return by_name({{"gfx1040", "_xclipse_920"}});
    case gpu_qualcomm:
      return std::string(adreno(device));
    case gpu_arm:
      return mali(device);
    case gpu_imagination:
      return power_vr(device);
    case gpu_vivante:
      return by_name({{"GC7000L", "_vivante_gc7000l", "Vivante"},
                      {"GC7000XSVX", "_vivante_gc7000xsvx", "Vivante"}});
    case gpu_samsung:
      return by_name({{"950", "_xclipse_950", "Xclipse"},
                      {"940", "_xclipse_940", "Xclipse"},
                      {"920", "_xclipse_920", "Xclipse"},
                      {"540", "_xclipse_540", "Xclipse"},
                      {"530", "_xclipse_530", "Xclipse"}});
    case gpu_qualcomm_laptop:
      return by_name({{"Adreno(TM) 8cx Gen 3", "_adreno_8cx_gen3"}});
    case gpu_huawei:
      return by_name({{"Maleoon 910", "_maleoon_910"}});
    default:
      return {};
  }
}
