/**
 * Draws everything at once: the person where the mask says so, the background in its new form elsewhere, a watermark
 * over both. Before the first mask all of the picture counts as background, so the room is never seen.
 *
 * Places are counted from the top left corner, as the rows of pictures are.
 */
export const EFFECT_SHADER = `#version 300 es
precision highp float;

/** In smaller forms too when the background is to be blurred. */
uniform sampler2D camera;
uniform sampler2D mask;
uniform sampler2D bg;
uniform sampler2D waterMark;
/** The part of the camera's picture that is shown, counted from the bottom left corner. */
uniform mat4 u_textureMatrix;
/** Where in the camera's picture the person is found, in front of another background. */
uniform mat4 u_offsetMatrix;
uniform vec3 u_color;

uniform int backgroundMode;
uniform float blurRadius;
uniform bool isMirrored;
/** Clockwise. */
uniform int quarterTurns;
/** In pixels: left, top, width and height. */
uniform vec4 waterMarkArea;
uniform float smoothness;
uniform float brightness;
uniform float rosiness;

in vec2 pictureCoordinate;
out vec4 color;

const int BLUR = 1;
const int PICTURE = 2;
const int COLOR = 3;

/** Each next point of a spiral lies this much further round: so they cover a disc evenly. */
const float GOLDEN_ANGLE = 2.39996;
const float PI = 3.14159;
const int BLUR_SAMPLES = 32;
/** In heights of the picture, for each step of strength. */
const float BLUR_RADIUS = 0.02;
const int SKIN_SAMPLES = 16;

vec2 findInCamera(vec2 place) {
  if (isMirrored) place.x = 1.0 - place.x;
  if (quarterTurns == 1) place = vec2(place.y, 1.0 - place.x);
  if (quarterTurns == 2) place = 1.0 - place;
  if (quarterTurns == 3) place = vec2(1.0 - place.y, place.x);
  vec2 cropped = (u_textureMatrix * vec4(place.x, 1.0 - place.y, 0.0, 1.0)).xy;
  return vec2(cropped.x, 1.0 - cropped.y);
}

/** 0 for background, 1 for a person. Doubtful edges are background. */
float findPerson(vec2 place) {
  if (place != clamp(place, 0.0, 1.0)) return 0.0;
  return smoothstep(0.4, 0.9, texture(mask, place).r);
}

vec2 pointOfSpiral(int index, int count) {
  float angle = float(index) * GOLDEN_ANGLE;
  return sqrt((float(index) + 0.5) / float(count)) * vec2(cos(angle), sin(angle));
}

/** Persons give nothing to it, or they would have a halo. */
vec3 blurBackground(vec2 place) {
  vec2 size = vec2(textureSize(camera, 0));
  float radius = blurRadius * BLUR_RADIUS * size.y;
  // Smaller forms of the picture fill the gaps between the samples.
  float detail = log2(radius * sqrt(PI / float(BLUR_SAMPLES)));
  vec4 sum = vec4(0.0);
  for (int index = 0; index < BLUR_SAMPLES; index++) {
    vec2 near = place + radius / size * pointOfSpiral(index, BLUR_SAMPLES);
    float weight = 1.001 - texture(mask, near).r;
    sum += weight * vec4(textureLod(camera, near, detail).rgb, 1.0);
  }
  return sum.rgb / sum.a;
}

/** Fills the whole surface without being distorted. */
vec3 readBackgroundPicture(vec2 place, vec2 surface) {
  vec2 size = vec2(textureSize(bg, 0));
  vec2 shown = surface / size;
  shown /= max(shown.x, shown.y);
  return texture(bg, 0.5 + (place - 0.5) * shown).rgb;
}

float findSkin(vec3 seen) {
  float blue = 0.5 + dot(seen, vec3(-0.169, -0.331, 0.5));
  float red = 0.5 + dot(seen, vec3(0.5, -0.419, -0.081));
  return smoothstep(0.525, 0.565, red) * (1.0 - smoothstep(0.68, 0.75, red)) *
    smoothstep(0.26, 0.32, blue) * (1.0 - smoothstep(0.49, 0.53, blue));
}

/** Evens out small differences, and leaves what is clearly another colour, such as an eye. */
vec3 smoothSkin(vec2 place, vec3 seen) {
  vec2 size = vec2(textureSize(camera, 0));
  vec2 radius = 0.012 * size.y / size;
  vec4 sum = vec4(seen, 1.0);
  for (int index = 0; index < SKIN_SAMPLES; index++) {
    vec3 near = textureLod(camera, place + radius * pointOfSpiral(index, SKIN_SAMPLES), 0.0).rgb;
    float weight = max(0.0, 1.0 - 8.0 * distance(near, seen));
    sum += weight * vec4(near, 1.0);
  }
  return sum.rgb / sum.a;
}

vec3 beautify(vec2 place, vec3 seen) {
  float skin = findSkin(seen);
  if (smoothness > 0.0 && skin > 0.0)
    seen = mix(seen, smoothSkin(place, seen), 0.9 * smoothness * skin);
  seen = mix(seen, seen * (2.0 - seen), 0.4 * brightness);
  return mix(seen, seen * vec3(1.06, 0.95, 0.97) + vec3(0.03, 0.0, 0.01), rosiness * skin);
}

vec3 drawBackground(vec2 place, vec2 placeInCamera, vec2 surface) {
  if (backgroundMode == BLUR) return blurBackground(placeInCamera);
  if (backgroundMode == PICTURE) return readBackgroundPicture(place, surface);
  return u_color;
}

vec3 drawWaterMark(vec3 below, vec2 pixel) {
  vec2 place = (pixel - waterMarkArea.xy) / waterMarkArea.zw;
  if (place != clamp(place, 0.0, 1.0)) return below;
  vec4 above = texture(waterMark, place);
  return mix(below, above.rgb, above.a);
}

void main() {
  vec2 place = vec2(pictureCoordinate.x, 1.0 - pictureCoordinate.y);
  vec2 surface = vec2(textureSize(camera, 0));
  if (quarterTurns % 2 == 1) surface = surface.yx;
  vec2 placeInCamera = findInCamera(place);
  vec2 placeOfPerson = (u_offsetMatrix * vec4(placeInCamera, 0.0, 1.0)).xy;

  float person = backgroundMode == 0 ? 1.0 : findPerson(placeOfPerson);
  vec3 drawn = vec3(0.0);
  if (person > 0.0) drawn = beautify(placeOfPerson, textureLod(camera, placeOfPerson, 0.0).rgb);
  if (person < 1.0) drawn = mix(drawBackground(place, placeInCamera, surface), drawn, person);
  if (waterMarkArea.z > 0.0) drawn = drawWaterMark(drawn, place * surface);
  color = vec4(drawn, 1.0);
}`;
