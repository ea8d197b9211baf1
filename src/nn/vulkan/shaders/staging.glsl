// Elements of the caller's types in 32-bit words.
const int type_f32 = 20, type_f16 = 34, type_u8 = 49, type_i32 = 68, type_u16 = 82;

int per_word(int dtype) { return dtype == type_u8 ? 4 : dtype == type_f16 || dtype == type_u16 ? 2 : 1; }
bool is_picture(int layout_code) {
  return layout_code == 16 || layout_code == 17 || layout_code == 24;
}
bool is_code(int dtype) { return dtype == type_u8 || dtype == type_u16; }

// The caller's element as the tensor holds it: its own codes stay, real numbers become
// codes of the tensor's scale.
float from_word(uint word, int i, int dtype, float scale, int zero_point) {
  float v;
  if (dtype == type_u8) v = float(word >> 8 * i & 255u);
  else if (dtype == type_u16) v = float(word >> 16 * i & 65535u);
  else if (dtype == type_f16) v = unpackHalf2x16(word >> 16 * i).x;
  else if (dtype == type_i32) v = float(int(word));
  else v = uintBitsToFloat(word);
#if defined(IS_QUANTISED)
  if (!is_code(dtype)) v = to_code(vec4(v), scale, zero_point).x;
#endif
  return v;
}

// The reverse. Numbers that become bytes lose their fraction.
uint to_word(float v, int i, int dtype, float scale, int zero_point) {
#if defined(IS_QUANTISED)
  if (!is_code(dtype)) v = to_real(vec4(v), scale, zero_point).x;
#endif
  if (dtype == type_u8) return uint(clamp(v, 0.0, 255.0)) << 8 * i;
  if (dtype == type_u16) return uint(clamp(v, 0.0, 65535.0)) << 16 * i;
  if (dtype == type_f16) return packHalf2x16(vec2(v, 0)) << 16 * i;
  if (dtype == type_i32) return uint(int(v));
  return floatBitsToUint(v);
}
