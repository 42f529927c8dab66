/** A value for each pixel of a mask, 0 to 1, in the red channel. */
function maskShader(inputs: readonly string[], body: string): string {
  return `#version 300 es
precision highp float;
${inputs.map((input) => `uniform sampler2D ${input};`).join("\n")}
in vec2 pictureCoordinate;
out vec4 color;

float read(sampler2D source, vec2 pixels) {
  return texture(source, pictureCoordinate + pixels / vec2(textureSize(source, 0))).r;
}

float soften(float value) {
  return value * value * (3.0 - 2.0 * value);
}

float find() {
${body}
}

void main() {
  color = vec4(find(), 0.0, 0.0, 1.0);
}`;
}

const ALL_NEIGHBOURS = `
  for (float y = -1.0; y <= 1.0; y++)
    for (float x = -1.0; x <= 1.0; x++)`;

/** Small changes come slowly, so that the mask doesn't flicker; real movement at once. */
const TEMPORAL = `
  float current = read(mask, vec2(0.0));
  float last = read(lastMask, vec2(0.0));
  return abs(current - last) < 0.3 ? mix(last, current, 0.05) : current;`;

const EROSION = `
  float lowest = 1.0;${ALL_NEIGHBOURS}
      lowest = min(lowest, read(mask, vec2(x, y)));
  return lowest;`;

/** The median of nine is high when five of them are. */
const MEDIAN = `
  int highCount = 0;${ALL_NEIGHBOURS}
      if (read(mask, vec2(x, y)) > 0.5) highCount++;
  return highCount >= 5 ? 1.0 : 0.0;`;

/** Where the mask changes more than on both sides along the change. */
const EDGE = `
  vec2 change = vec2(0.0);${ALL_NEIGHBOURS}
      change += read(mask, vec2(x, y)) * vec2(y * (2.0 - abs(x)), x * (2.0 - abs(y)));
  float strength = 0.25 * length(change);
  if (strength == 0.0) return 0.0;

  vec2 direction = normalize(change);
  bool isHighest = strength >= read(mask, direction) && strength >= read(mask, -direction);
  return isHighest ? 1.0 : 0.0;`;

/** Edges get a soft border out of the mask as it was before; what is clear stays so. */
const BORDER = `
  const float REACH = 5.0;
  float current = read(mask, vec2(0.0));
  float edge = read(maskEdge, vec2(0.0));
  float edgeWeight = smoothstep(0.72, 0.9, edge);

  float smoothed = current;
  if (edgeWeight >= 0.72) {
    float spacing = 2.0 + 4.0 * edgeWeight;
    vec2 sum = vec2(0.0);
    for (float y = -REACH; y <= REACH; y++)
      for (float x = -REACH; x <= REACH; x++) {
        float weight = 1.0 - soften(min(length(vec2(x, y)) / REACH, 1.0));
        sum += weight * vec2(read(originalMask, spacing * vec2(x, y)), 1.0);
      }
    smoothed = sum.x / sum.y;
  }

  if (edge == 1.0) return smoothed;
  if (current > 0.7) return 1.0;
  if (current < 0.3) return 0.0;
  return mix(current, smoothed, 1.0 - 0.95 * soften(current - 0.3));`;

export const MASK_STEPS = {
  temporal: createStep(["mask", "lastMask"], TEMPORAL),
  erosion: createStep(["mask"], EROSION),
  median: createStep(["mask"], MEDIAN),
  edge: createStep(["mask"], EDGE),
  border: createStep(["mask", "maskEdge", "originalMask"], BORDER),
};

function createStep(inputs: readonly string[], body: string) {
  return { inputs, source: maskShader(inputs, body) };
}
