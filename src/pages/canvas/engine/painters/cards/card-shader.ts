import { GlProgram, Graphics, Matrix, Shader, Texture, UniformGroup, type TextureSource } from 'pixi.js'

/** `reach` may move a vertex; `vPoint` hands its place within the card to the fragment program. */
const vertexProgram = (reach: string) => `#version 300 es
in vec2 aPosition;
out vec2 vPoint;
uniform mat3 uProjectionMatrix;
uniform mat3 uWorldTransformMatrix;
uniform mat3 uTransformMatrix;
${reach}
void main() {
  mat3 toScreen = uWorldTransformMatrix * uTransformMatrix;
  vPoint = reach(aPosition, toScreen[0][0]);
  gl_Position = vec4((uProjectionMatrix * toScreen * vec3(vPoint, 1.0)).xy, 0.0, 1.0);
}`

const fragmentProgram = (body: string) => `#version 300 es
precision highp float;
in vec2 vPoint;
out vec4 finalColor;
uniform vec4 uColor;
${body}`

export function cardProgram(
  name: string,
  fragment: string,
  reach = 'vec2 reach(vec2 point, float zoom) { return point; }',
): () => GlProgram {
  const sources = { name, vertex: vertexProgram(reach), fragment: fragmentProgram(fragment) }
  return () => GlProgram.from(sources)
}

/**
 * A drawing whose shapes only mark the area on which a shader paints. Canvas2D, which runs no shader, draws the shapes
 * themselves. The library binds the shapes' white texture to the first slot: a program with textures of its own must
 * read `uWhiteTexture` too, or one of them gets that slot.
 */
export function createShadedDrawing(
  label: string,
  glProgram: GlProgram,
  resources: Readonly<Record<string, UniformGroup | TextureSource>>,
): Graphics {
  const localUniforms = new UniformGroup({
    uTransformMatrix: { value: new Matrix(), type: 'mat3x3<f32>' },
    uColor: { value: new Float32Array([1, 1, 1, 1]), type: 'vec4<f32>' },
    uRound: { value: 0, type: 'f32' },
  })
  const shader = new Shader({
    glProgram,
    resources: { uWhiteTexture: Texture.WHITE.source, localUniforms, ...resources },
  })
  const drawing = new Graphics({ label })
  drawing.context.batchMode = 'no-batch'
  drawing.context.customShader = shader
  drawing.once('destroyed', () => shader.destroy())
  return drawing
}

export const colorFractions = (color: number): [number, number, number] => [
  ((color >> 16) & 255) / 255,
  ((color >> 8) & 255) / 255,
  (color & 255) / 255,
]
