/** Four corners in the order of a triangle strip, two numbers each. */
export const WHOLE_SURFACE = [-1, -1, 1, -1, -1, 1, 1, 1];
export const UPRIGHT_PICTURE = [0, 0, 1, 0, 0, 1, 1, 1];
export const UPSIDE_DOWN_PICTURE = [0, 1, 1, 1, 0, 0, 1, 0];

/** Every program of the graph reads these two at these locations. */
export const DEFAULT_VERTEX_SHADER = `#version 300 es
layout(location = 0) in vec2 position;
layout(location = 1) in vec2 textureCoordinate;
out vec2 pictureCoordinate;

void main() {
  gl_Position = vec4(position, 0.0, 1.0);
  pictureCoordinate = textureCoordinate;
}`;

export const DEFAULT_FRAGMENT_SHADER = `#version 300 es
precision mediump float;
uniform sampler2D picture;
in vec2 pictureCoordinate;
out vec4 color;

void main() {
  color = texture(picture, pictureCoordinate);
}`;

export function compileShader(
  gl: WebGL2RenderingContext,
  type: GLenum,
  source: string,
): WebGLShader {
  const shader = gl.createShader(type);
  if (!shader) throw new Error("no shader could be created");

  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  return shader;
}

/** `isProgramLinked` tells whether it can be used. */
export function linkProgram(
  gl: WebGL2RenderingContext,
  vertexShader: WebGLShader,
  fragmentShader: WebGLShader,
): WebGLProgram {
  const program = gl.createProgram();
  gl.attachShader(program, vertexShader);
  gl.attachShader(program, fragmentShader);
  gl.linkProgram(program);
  return program;
}

export function isProgramLinked(gl: WebGL2RenderingContext, program: WebGLProgram): boolean {
  return Boolean(gl.getProgramParameter(program, gl.LINK_STATUS));
}

/** Runs the shader for each pixel of a picture. What it is called is told when it fails. */
export function createPictureProgram(
  gl: WebGL2RenderingContext,
  name: string,
  fragmentShaderSource: string,
): WebGLProgram {
  const vertexShader = compileShader(gl, gl.VERTEX_SHADER, DEFAULT_VERTEX_SHADER);
  const fragmentShader = compileShader(gl, gl.FRAGMENT_SHADER, fragmentShaderSource);
  const program = linkProgram(gl, vertexShader, fragmentShader);
  // The program keeps them for as long as it needs them.
  gl.deleteShader(vertexShader);
  gl.deleteShader(fragmentShader);
  if (isProgramLinked(gl, program)) return program;

  const reason = gl.getProgramInfoLog(program);
  gl.deleteProgram(program);
  throw new Error(`${name} can't be drawn: ${reason}`);
}

/** Each buffer is read by the attribute of its place in the list. */
export function setAttributes(
  gl: WebGL2RenderingContext,
  buffers: readonly (WebGLBuffer | undefined)[],
): void {
  for (const [attribute, buffer] of buffers.entries()) {
    gl.bindBuffer(gl.ARRAY_BUFFER, buffer ?? null);
    gl.enableVertexAttribArray(attribute);
    gl.vertexAttribPointer(attribute, 2, gl.FLOAT, false, 0, 0);
  }
}

/** What is drawn next goes into the texture. */
export function createFramebuffer(
  gl: WebGL2RenderingContext,
  texture: WebGLTexture,
): WebGLFramebuffer {
  const framebuffer = gl.createFramebuffer();
  gl.bindFramebuffer(gl.FRAMEBUFFER, framebuffer);
  gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0);
  return framebuffer;
}

/** A picture that is smaller or larger than its place is smoothed, and its edges don't come in from the other side. */
export function createTexture(gl: WebGL2RenderingContext): WebGLTexture {
  const texture = gl.createTexture();
  gl.activeTexture(gl.TEXTURE0);
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
  gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1);
  return texture;
}
