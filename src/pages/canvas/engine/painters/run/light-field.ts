import { BufferImageSource, UniformGroup, type Graphics, type TextureSource } from 'pixi.js'
import type { Size } from '../../../../../shared/canvas/types.ts'
import { clamp } from '../../../../../shared/values.ts'
import { cardProgram, colorFractions, createShadedDrawing } from '../cards/card-shader.ts'
import {
  createGlowLightTransform,
  GLOW_LIGHT_COUNT,
  GLOW_LIGHT_SIZE,
  glowLightColor,
  layoutAudioGlowLight,
} from './glow-lights.ts'

const MIDDLE_ROWS = 128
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

export interface RunLightTextures {
  readonly glow: TextureSource
  /** Keeps the lights weaker behind the ring. */
  readonly middle: TextureSource
  readonly release: () => void
}

/** One pair of textures serves all running nodes and goes with the last of them. */
export function createRunLightTexturePool() {
  const users = new Set<object>()
  let shared: Omit<RunLightTextures, 'release'> | null = null

  function acquireRunLightTextures(): RunLightTextures {
    const pair = (shared ??= {
      glow: greyTexture(GLOW_LIGHT_SIZE, GLOW_LIGHT_SIZE, (u, v) => glowAt(2 * Math.hypot(u - 0.5, v - 0.5))),
      middle: greyTexture(1, MIDDLE_ROWS, (_, v) => 0.58 + 0.42 * clamp((Math.abs(v - 0.5) - 0.06) / 0.44, 0, 1)),
    })
    const release = () => {
      if (!users.delete(release) || users.size > 0) return
      pair.glow.destroy()
      pair.middle.destroy()
      shared = null
    }
    users.add(release)
    return { ...pair, release }
  }

  return Object.freeze({ acquireRunLightTextures })
}

export interface LightField {
  readonly view: Graphics
  readonly layout: (card: Size, radius: number) => void
  readonly move: (clock: number, settle: number, energy: number) => void
}

/** All six lights in one draw call, clipped by the card's own shape: no mask and no filter. */
export function createLightField({ glow, middle, release }: RunLightTextures): LightField {
  const card = new Float32Array(2)
  const places = new Float32Array(GLOW_LIGHT_COUNT * 4)
  const lights = new Float32Array(GLOW_LIGHT_COUNT * 4)
  const lightUniforms = new UniformGroup({
    uCard: { value: card, type: 'vec2<f32>' },
    uPlaces: { value: places, type: 'vec4<f32>', size: GLOW_LIGHT_COUNT },
    uLights: { value: lights, type: 'vec4<f32>', size: GLOW_LIGHT_COUNT },
  })
  const view = createShadedDrawing('canvas-v3-run-lights', lightProgram(), {
    uGlow: glow,
    uMiddle: middle,
    lightUniforms,
  })
  const light = createGlowLightTransform()
  let shape = { width: 1, height: 1, radius: 0 }
  view.once('destroyed', release)

  return Object.freeze<LightField>({
    view,
    layout({ width, height }, radius) {
      shape = { width, height, radius }
      card.set([width, height])
      // Canvas2D shows this tint in place of the lights.
      view
        .clear()
        .roundRect(0, 0, width, height, radius)
        .fill({ color: glowLightColor(0), alpha: 0.16 })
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
