import { UniformGroup, type Graphics } from 'pixi.js'
import { cardProgram, colorFractions, createShadedDrawing } from './card-shader.ts'

export interface BorderStyle {
  readonly width: number
  readonly height: number
  readonly radius: number
  readonly color: number
  readonly alpha: number
}

interface BorderRecord {
  style: BorderStyle
  /** The zoom for which Canvas2D's plain line was drawn. */
  plainZoom: number | null
  readonly uniforms: UniformGroup
  readonly rect: Float32Array
  readonly tone: Float32Array
}

const BAND_WIDTH = 16
/** A line is one pixel wide; an opaque one, as of a selection, is this wide. */
const STRONG_LINE_PX = 1.75

const DISTANCE_TO_OUTLINE = `
uniform vec3 uRect;
float distanceToOutline(vec2 point) {
  vec2 corner = abs(point - uRect.xy * 0.5) - uRect.xy * 0.5 + uRect.z;
  return length(max(corner, 0.0)) + min(max(corner.x, corner.y), 0.0) - uRect.z;
}`

const borderProgram = cardProgram(
  'material-border',
  `${DISTANCE_TO_OUTLINE}
uniform vec4 uBorder;
in float vZoom;
void main() {
  float devicePixel = abs(dFdx(vPoint.x));
  float width = mix(1.0, ${STRONG_LINE_PX}, step(0.9, uBorder.a)) / vZoom;
  float outside = abs(distanceToOutline(vPoint) + 0.5 / vZoom - (width - 1.0 / vZoom) * 0.5) - width * 0.5;
  finalColor = vec4(uBorder.rgb, 1.0) * uBorder.a * uColor.a * clamp(0.5 - outside / devicePixel, 0.0, 1.0);
}`,
  // Far out the band is thinner than the line that it has to hold, so its edges move apart.
  `${DISTANCE_TO_OUTLINE}
out float vZoom;
vec2 reach(vec2 point, float zoom) {
  vZoom = zoom;
  float lacking = clamp(2.0 / zoom - ${BAND_WIDTH / 2}.0, 0.0, max(0.0, min(uRect.x, uRect.y) * 0.5 - ${BAND_WIDTH}.0));
  return point + sign(distanceToOutline(point)) * sign(point - uRect.xy * 0.5) * lacking;
}`,
)

const records = new WeakMap<Graphics, BorderRecord>()

/** A card's outline, equally crisp at every zoom. A new tone changes one uniform and no geometry. */
export function createMaterialBorder(): Graphics {
  const [rect, tone] = [new Float32Array(3), new Float32Array(4)]
  const uniforms = new UniformGroup({
    uRect: { value: rect, type: 'vec3<f32>' },
    uBorder: { value: tone, type: 'vec4<f32>' },
  })
  const border = createShadedDrawing('canvas-v3-material-border', borderProgram(), { borderUniforms: uniforms })
  const style = { width: 0, height: 0, radius: -1, color: -1, alpha: -1 }
  records.set(border, { style, plainZoom: null, uniforms, rect, tone })
  border.once('destroyed', () => records.delete(border))
  return border
}

/** False when the drawing is no material border. */
export function updateMaterialBorder(border: Graphics, style: BorderStyle): boolean {
  const record = records.get(border)
  if (!record) return false
  const { width, height, radius, color, alpha } = style
  const last = record.style
  const reshaped = width !== last.width || height !== last.height || radius !== last.radius
  if (!reshaped && color === last.color && alpha === last.alpha) return true
  if (reshaped) {
    border.clear().roundRect(0, 0, width, height, radius).stroke({ color: 0xffffff, width: BAND_WIDTH })
    record.rect.set([width, height, radius])
  }
  record.tone.set([...colorFractions(color), alpha])
  record.uniforms.update()
  record.style = style
  record.plainZoom = null
  return true
}

/** For Canvas2D: the line itself in place of the shader's band, to be drawn again for each zoom. */
export function drawPlainBorder(border: Graphics, zoom: number): void {
  const record = records.get(border)
  if (!record || record.plainZoom === zoom) return
  const { width, height, radius, color, alpha } = record.style
  record.plainZoom = zoom
  border
    .clear()
    .roundRect(0, 0, width, height, radius)
    .stroke({ color, alpha, width: (alpha >= 0.9 ? STRONG_LINE_PX : 1) / zoom })
}
