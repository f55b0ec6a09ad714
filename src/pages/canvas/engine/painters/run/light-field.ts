import { BufferImageSource, CanvasSource, Container, Texture, UniformGroup, type TextureSource } from 'pixi.js'
import type { Size } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { cardProgram, colorFractions, createShadedDrawing } from '../cards/card-shader.ts'
import type { CardShape } from '../look.ts'
import { createPictureSprite } from '../pictures/picture-sprite.ts'
import { createGlowLightTransform, GLOW_LIGHT_COUNT, GLOW_LIGHT_SIZE, layoutAudioGlowLight } from './glow-lights.ts'

const MIDDLE_ROWS = 128
const STILL_SIZE = { width: 96, height: 64 }
/** Distance from the centre, and brightness there. */
const GLOW_PROFILE = [
  [0, 0.96],
  [0.16, 0.89],
  [0.36, 0.68],
  [0.62, 0.29],
  [0.84, 0.07],
  [1, 0],
] as const

// The lights are screened onto each other. The noise breaks up the bands of so dark a gradient.
const lightProgram = cardProgram(
  'run-lights',
  `uniform sampler2D uWhiteTexture;
uniform sampler2D uGlow;
uniform sampler2D uMiddle;
uniform vec2 uCard;
uniform vec4 uPlaces[${GLOW_LIGHT_COUNT}];
uniform vec4 uLights[${GLOW_LIGHT_COUNT}];
void main() {
  vec3 dark = texture(uWhiteTexture, vec2(0.5)).rgb;
  for (int index = 0; index < ${GLOW_LIGHT_COUNT}; index++) {
    float glow = texture(uGlow, (vPoint - uPlaces[index].xy) / uPlaces[index].zw + 0.5).r;
    dark *= 1.0 - uLights[index].rgb * uLights[index].a * glow;
  }
  float noise = fract(52.9829 * fract(dot(gl_FragCoord.xy, vec2(0.06711, 0.00584)))) - 0.5;
  vec3 light = max((1.0 - dark) * texture(uMiddle, vPoint / uCard).r + noise / 255.0, 0.0) * uColor.a;
  finalColor = vec4(light, max(light.r, max(light.g, light.b)));
}`,
)

function glowAt(distance: number): number {
  const next = GLOW_PROFILE.findIndex(([at]) => at > distance)
  const [from, to] = [GLOW_PROFILE[next - 1], GLOW_PROFILE[next]]
  return from && to ? from[1] + ((to[1] - from[1]) * (distance - from[0])) / (to[0] - from[0]) : 0
}

/** `valueAt` gets each pixel's centre, from 0 to 1 on both axes. */
function greyTexture(width: number, height: number, valueAt: (u: number, v: number) => number): TextureSource {
  const resource = new Uint8Array(width * height * 4)
  for (let pixel = 0; pixel < width * height; pixel += 1) {
    const value = valueAt(((pixel % width) + 0.5) / width, (Math.floor(pixel / width) + 0.5) / height)
    resource.fill(Math.round(value * 255), pixel * 4, pixel * 4 + 4)
  }
  return new BufferImageSource({ resource, width, height, format: 'rgba8unorm', alphaMode: 'premultiplied-alpha' })
}

/** One moment of the lights as a small picture. */
function stillLights(): Texture {
  const canvas = Object.assign(document.createElement('canvas'), STILL_SIZE)
  const context = canvas.getContext('2d')
  const light = createGlowLightTransform()
  for (let index = 0; context && index < GLOW_LIGHT_COUNT; index += 1) {
    layoutAudioGlowLight(light, index, 0, canvas.width, canvas.height, 0, 0, 0.8)
    const glow = context.createRadialGradient(0, 0, 0, 0, 0, 0.5)
    const channels = colorFractions(light.color).map((fraction) => fraction * 255)
    for (const [at, level] of GLOW_PROFILE) glow.addColorStop(at, `rgb(${channels.join(' ')} / ${level * light.alpha})`)
    context.setTransform(light.width, 0, 0, light.height, light.x, light.y)
    context.fillStyle = glow
    context.fillRect(-0.5, -0.5, 1, 1)
  }
  return new Texture({ source: new CanvasSource({ resource: canvas, transparent: true }) })
}

export interface RunLightTextures {
  readonly glow: TextureSource
  /** Keeps the lights weaker behind the ring. */
  readonly middle: TextureSource
  readonly still: Texture
  readonly release: () => void
}

/** One set of textures serves all running nodes and goes with the last of them. */
export function createRunLightTexturePool() {
  const users = new Set<object>()
  let shared: Omit<RunLightTextures, 'release'> | null = null

  function acquireRunLightTextures(): RunLightTextures {
    const textures = (shared ??= {
      still: stillLights(),
      glow: greyTexture(GLOW_LIGHT_SIZE, GLOW_LIGHT_SIZE, (u, v) => glowAt(2 * Math.hypot(u - 0.5, v - 0.5))),
      middle: greyTexture(1, MIDDLE_ROWS, (_, v) => 0.58 + 0.42 * clamp((Math.abs(v - 0.5) - 0.06) / 0.44, 0, 1)),
    })
    const release = () => {
      if (!users.delete(release) || users.size > 0) return
      textures.glow.destroy()
      textures.middle.destroy()
      textures.still.destroy(true)
      shared = null
    }
    users.add(release)
    return { ...textures, release }
  }

  return Object.freeze({ acquireRunLightTextures })
}

export interface LightField {
  readonly view: Container
  /** The still picture needs no shader and no draw call of its own: it serves Canvas2D and the far view. */
  readonly setStill: (still: boolean) => void
  readonly layout: (card: Size, radius: number) => void
  readonly move: (clock: number, settle: number, energy: number) => void
}

/** All six lights in one draw call, clipped by the card's own shape: no mask and no filter. */
export function createLightField({ glow, middle, still, release }: RunLightTextures): LightField {
  const card = new Float32Array(2)
  const places = new Float32Array(GLOW_LIGHT_COUNT * 4)
  const lights = new Float32Array(GLOW_LIGHT_COUNT * 4)
  const lightUniforms = new UniformGroup({
    uCard: { value: card, type: 'vec2<f32>' },
    uPlaces: { value: places, type: 'vec4<f32>', size: GLOW_LIGHT_COUNT },
    uLights: { value: lights, type: 'vec4<f32>', size: GLOW_LIGHT_COUNT },
  })
  const moving = createShadedDrawing('canvas-v3-run-lights', lightProgram(), {
    uGlow: glow,
    uMiddle: middle,
    lightUniforms,
  })
  const picture = createPictureSprite()
  const view = new Container({ children: [moving, picture.view] })
  const light = createGlowLightTransform()
  let shape: CardShape = { width: 1, height: 1, radius: 0, isCoarse: false }
  // After its shader has let go of the textures.
  moving.once('destroyed', release)

  return Object.freeze<LightField>({
    view,
    setStill(isStill) {
      moving.visible = !isStill
      picture.setTexture(isStill ? still : null)
    },
    layout({ width, height }, radius) {
      shape = { width, height, radius, isCoarse: false }
      card.set([width, height])
      moving.clear().roundRect(0, 0, width, height, radius).fill(0xffffff)
      picture.fitCard(shape)
    },
    move(clock, settle, energy) {
      for (let index = 0; index < GLOW_LIGHT_COUNT; index += 1) {
        layoutAudioGlowLight(light, index, clock, shape.width, shape.height, shape.radius, settle, energy)
        places.set([light.x, light.y, light.width, light.height], index * 4)
        lights.set([...colorFractions(light.color), light.alpha], index * 4)
      }
      lightUniforms.update()
    },
  })
}
