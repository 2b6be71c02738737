/** One triangle that covers the whole picture. */
export const vertexShader = `#version 300 es
out vec2 place;
void main() {
  vec2 corner = vec2(gl_VertexID == 1 ? 3.0 : -1.0, gl_VertexID == 2 ? 3.0 : -1.0);
  place = corner * 0.5 + 0.5;
  gl_Position = vec4(corner, 0.0, 1.0);
}`;

/** The steps of `applyAdjustments` in 0..1. */
export const fragmentShader = `#version 300 es
precision highp float;
uniform sampler2D image;
uniform sampler2D mask;
uniform vec4 primary; // brightness, contrast, saturation, exposure
uniform vec4 tonal; // temperature, shadows, highlights
uniform vec4 secondary; // tint, vibrance
uniform vec4 levels; // black point, gamma, white point
in vec2 place;
out vec4 result;

const vec3 luma = vec3(0.2126, 0.7152, 0.0722);

void main() {
  vec4 original = texture(image, place);
  vec3 colour = original.rgb * exp2(primary.w) + primary.x * 0.01;
  colour += tonal.x * vec3(0.14, 0.0112, -0.14);
  colour += secondary.x * vec3(0.052941, -0.117647, 0.052941);

  float spread = primary.y * 2.55;
  float contrast = 259.0 * (spread + 255.0) / max(0.00001, 255.0 * (259.0 - spread));
  colour = contrast * (colour - 0.5019608) + 0.5019608;

  float light = clamp(dot(colour, luma), 0.0, 1.0);
  colour += 0.3764706 * (tonal.y * (1.0 - light) * (1.0 - light) + tonal.z * light * light);

  float grey = dot(colour, luma);
  colour = grey + (colour - grey) * (1.0 + primary.z);
  float strongest = max(colour.r, max(colour.g, colour.b));
  float weakest = min(colour.r, min(colour.g, colour.b));
  float chroma = clamp(strongest - weakest, 0.0, 1.0);
  colour = grey + (colour - grey) * (1.0 + secondary.y * (1.0 - chroma) * 1.25);

  float white = max(levels.z, levels.x + 0.0039215686);
  colour = clamp((colour - levels.x) / (white - levels.x), 0.0, 1.0);
  colour = pow(colour, vec3(1.0 / max(0.2, levels.y)));
  result = vec4(mix(original.rgb, colour, texture(mask, place).r), original.a);
}`;
