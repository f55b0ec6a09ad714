/*
 * Runs one fragment shader over a full canvas with WebGL. Creation compiles, links and binds all
 * that is needed; afterwards a draw only sets two uniforms and asks for the triangles, because the
 * program, buffer and attribute stay bound in the context. The viewport follows the canvas only
 * through resize, so that has to run after each change of size.
 */
import { sizeCanvas } from './animation.ts'

export interface ShaderSurface {
  readonly resize: () => void
  readonly draw: (seconds: number) => void
  readonly release: () => void
}

const VERTEX_SOURCE = 'attribute vec2 position; void main() { gl_Position = vec4(position, 0.0, 1.0); }'
/**
 * Goes in front of the caller's source, which can use both uniforms without declaring them but
 * cannot begin with a #version line, as that must come first.
 */
const FRAGMENT_INPUTS = 'precision highp float; uniform vec2 resolution; uniform float time;'
/**
 * Two triangles of x, y corners from -1 to 1: 12 numbers make the 6 vertices that draw asks for.
 */
const WHOLE_CLIP_SPACE = [-1, -1, 1, -1, -1, 1, -1, 1, 1, -1, 1, 1]

function compileShader(gl: WebGLRenderingContext, kind: number, source: string): WebGLShader {
  const shader = gl.createShader(kind)!
  gl.shaderSource(shader, source)
  gl.compileShader(shader)
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader
  const log = gl.getShaderInfoLog(shader)
  gl.deleteShader(shader)
  throw new Error(log || 'Shader compilation failed')
}

function createProgram(gl: WebGLRenderingContext, vertexSource: string, fragmentSource: string): WebGLProgram {
  const shaders = [
    compileShader(gl, gl.VERTEX_SHADER, vertexSource),
    compileShader(gl, gl.FRAGMENT_SHADER, fragmentSource),
  ]
  const program = gl.createProgram()
  for (const shader of shaders) gl.attachShader(program, shader)
  gl.linkProgram(program)
  // An attached shader is only marked here and lives until its program is deleted, so release need
  // not know about it.
  for (const shader of shaders) gl.deleteShader(shader)
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program
  const log = gl.getProgramInfoLog(program)
  gl.deleteProgram(program)
  throw new Error(log || 'Shader linking failed')
}

/** One fragment program over a whole canvas. Null without a GPU context; throws when the program is refused. */
export function createShaderSurface(
  canvas: HTMLCanvasElement,
  fragmentSource: string,
  highestRatio: number,
): ShaderSurface | null {
  const gl = canvas.getContext('webgl', {
    alpha: false,
    antialias: false,
    depth: false,
    powerPreference: 'high-performance',
  })
  if (!gl) return null
  const program = createProgram(gl, VERTEX_SOURCE, FRAGMENT_INPUTS + fragmentSource)
  const buffer = gl.createBuffer()
  const position = gl.getAttribLocation(program, 'position')
  // An input that the source does not use can have a null location; setting it is then silently
  // ignored.
  const [resolution, time] = [gl.getUniformLocation(program, 'resolution'), gl.getUniformLocation(program, 'time')]
  gl.useProgram(program)
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer)
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array(WHOLE_CLIP_SPACE), gl.STATIC_DRAW)
  gl.enableVertexAttribArray(position)
  gl.vertexAttribPointer(position, 2, gl.FLOAT, false, 0, 0)

  return {
    resize() {
      sizeCanvas(canvas, canvas.clientWidth, canvas.clientHeight, highestRatio)
      gl.viewport(0, 0, canvas.width, canvas.height)
    },
    draw(seconds) {
      gl.uniform2f(resolution, canvas.width, canvas.height)
      gl.uniform1f(time, seconds)
      gl.drawArrays(gl.TRIANGLES, 0, 6)
    },
    release() {
      gl.deleteBuffer(buffer)
      gl.deleteProgram(program)
      // Frees the context at once instead of at garbage collection. The canvas cannot get a fresh
      // one afterwards.
      gl.getExtension('WEBGL_lose_context')?.loseContext()
    },
  }
}
