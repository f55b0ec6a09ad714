/*
 * Checks how a sketch is to be processed and copies the accepted fields into a new object.
 * validateSketch first finds the kind, since that decides which fields are allowed. Rectifying may
 * choose its output size and needs a convex quad inside the source; the other two kinds must keep
 * the source's size.
 */
import { exactRecord, list, matching, oneOf, safeInteger } from '#shared/kit/records.ts'
import { inRange, pictureSize, refusing } from './rules.ts'
import type { Point, SketchParameters } from './types.ts'

const SIZE_KEYS = ['kind', 'width', 'height'] as const
const CLEAN_KEYS = [...SIZE_KEYS, 'radius', 'strength'] as const
const LINE_KEYS = [...CLEAN_KEYS, 'threshold', 'gain', 'colorMode'] as const
const OPAQUE_COLOR = /^#[0-9a-f]{6}$/i
/** Three corners on one line turn by less. */
const LEAST_TURN = 0.000001

const fail = refusing('手绘处理参数无效。')

export function isConvex(quad: readonly Point[]): boolean {
  // The cross product of each edge with the next. The corners of an upright 10 by 8 rectangle give
  // 80 four times, or -80 the other way round; a dent or a crossing mixes the signs.
  const turns = quad.map((corner, index) => {
    const [next, afterNext] = [quad[(index + 1) % 4]!, quad[(index + 2) % 4]!]
    return (next.x - corner.x) * (afterNext.y - next.y) - (next.y - corner.y) * (afterNext.x - next.x)
  })
  return turns.every((turn) => Math.abs(turn) >= LEAST_TURN && Math.sign(turn) === Math.sign(turns[0]!))
}

function readQuad(value: unknown, sourceWidth: number, sourceHeight: number): readonly Point[] {
  const corners = list(
    value,
    { min: 4, max: 4 },
    (corner) => {
      const { x, y } = exactRecord(corner, ['x', 'y'], fail)
      return { x: inRange(x, [0, sourceWidth], fail), y: inRange(y, [0, sourceHeight], fail) }
    },
    fail,
  )
  return isConvex(corners) ? corners : fail()
}

/** Checks against the size of the source and takes the known fields over, in their order. */
export function validateSketch(value: unknown, sourceWidth: number, sourceHeight: number): SketchParameters {
  pictureSize(sourceWidth, sourceHeight, fail)
  // A value that is no object becomes an empty one, so the missing kind is refused by `oneOf` with
  // the usual sentence.
  const given = (typeof value === 'object' && value !== null ? value : {}) as Partial<Record<string, unknown>>
  const kind = oneOf(given.kind, ['rectify', 'clean', 'lineart'] as const, fail)
  if (kind === 'rectify') {
    const { width, height, quad } = exactRecord(value, [...SIZE_KEYS, 'quad'], fail)
    pictureSize(width, height, fail)
    return { kind, width, height, quad: readQuad(quad, sourceWidth, sourceHeight) } as unknown as SketchParameters
  }
  // `color` belongs to the fields in this case alone; with another mode its presence is refused.
  const isColored = kind === 'lineart' && given.colorMode === 'custom'
  const keys = kind === 'clean' ? CLEAN_KEYS : isColored ? [...LINE_KEYS, 'color' as const] : LINE_KEYS
  const record = exactRecord<string>(value, keys, fail)
  pictureSize(record.width, record.height, fail)
  if (record.width !== sourceWidth || record.height !== sourceHeight) return fail()
  safeInteger(record.radius, { min: 1, max: 256 }, fail)
  inRange(record.strength, [0, 1], fail)
  if (kind === 'lineart') {
    oneOf(record.colorMode, ['original', 'black', 'custom'], fail)
    if (isColored) matching(record.color, OPAQUE_COLOR, fail)
    inRange(record.threshold, [0, 0.5], fail)
    inRange(record.gain, [1, 8], fail)
  }
  // The key lists set the order of the fields in the result, whatever order came in.
  return Object.fromEntries(keys.map((key) => [key, record[key]])) as unknown as SketchParameters
}
