/*
 * Checks an image job that arrives as an unknown value and rebuilds it as a CleanedEditorJob,
 * throwing at the first thing that does not fit. cleanJob reads the envelope, then looks the
 * operation up in RULES, whose entry reads the parameters and says how long each input buffer has
 * to be. The order matters: some parameters are measured against the source size, and input
 * lengths depend on the source and, for a profile, on the parameters. Last, inputs, output and
 * working space are added up to memoryBytes, with outputSizeOf giving the size of the output.
 */
import { boolean, exactRecord, finiteNumber, list, literal, matching, oneOf, safeInteger } from '#shared/kit/records.ts'
import type { CleanedEditorJob, EditorOperation, Projection, Size } from './jobs.ts'
import { BLEND_MODES } from './parameters/blend-modes.ts'
import { inRange, pictureSize, refusing } from './parameters/rules.ts'
import { validateShadow } from './parameters/shadow.ts'
import { validateSketch } from './parameters/sketch.ts'
import { validateTone } from './parameters/tone.ts'

/**
 * The type ImageEditorJob spells out the same literal, so the two have to change together.
 */
export const PROTOCOL = 'tessary-image-editor-job-v1'
/** What all running jobs together may need. */
export const MAX_MEMORY_BYTES = 805_306_368
const MEBIBYTE = 1024 * 1024
const MAX_PROFILE_BYTES = 4 * MEBIBYTE
const REQUEST_ID = /^[a-zA-Z0-9_-]{1,96}$/
const JOB_KEYS = ['protocol', 'requestId', 'revision', 'operation', 'width', 'height', 'parameters', 'inputs'] as const
const LEAST_DETERMINANT = 1e-12

const fail = refusing('图片处理参数无效。')

export const isRequestId = (value: unknown): value is string => typeof value === 'string' && REQUEST_ID.test(value)

/**
 * The determinant is expanded along the first row. The identity gives 1 and passes; two equal rows
 * give 0 and are refused, since such a matrix flattens the picture and cannot be inverted.
 */
function readProjection(value: unknown): Projection {
  const cells = list(value, { min: 9, max: 9 }, (cell) => inRange(cell, [-1e9, 1e9], fail), fail)
  const [a, b, c, d, e, f, g, h, i] = cells as Projection
  const determinant = a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g)
  return Math.abs(finiteNumber(determinant, {}, fail)) >= LEAST_DETERMINANT ? (cells as Projection) : fail()
}

/**
 * pictureSize returns nothing and throws on a bad size, which is what justifies the cast to Size.
 * Fields named in `others` stay unknown and are left for the caller to check.
 */
function readSize<const Other extends string = never>(value: unknown, others: readonly Other[] = []) {
  const record = exactRecord(value, ['width', 'height', ...others], fail)
  pictureSize(record.width, record.height, fail)
  return record as Readonly<Record<Other, unknown>> & Size
}

interface Rules {
  readonly readParameters: (parameters: unknown, source: Size) => unknown
  /** Bytes by input name. One with a question mark may be null. */
  readonly inputs: (source: Size, parameters: unknown) => Readonly<Record<string, number>>
  /** What is needed beside inputs and output, for each pixel of the larger of source and output. Measured, rounded up. */
  readonly workingBytes: number
  /** What is needed once, whatever the size. */
  readonly fixedBytes?: number
}

const pixelBytes = ({ width, height }: Size) => width * height * 4
const pixels = (source: Size) => ({ pixels: pixelBytes(source) })
/**
 * The name keeps its question mark here; cleanJob strips it and takes it as leave for null.
 */
const withMask = (name: string) => (source: Size) => ({ ...pixels(source), [name]: source.width * source.height })

/**
 * The Record type demands an entry for each operation, and cleanJob accepts just the keys of this
 * table.
 */
const RULES: Readonly<Record<EditorOperation, Rules>> = {
  tone: { readParameters: validateTone, inputs: withMask('mask?'), workingBytes: 8 },
  merge: {
    readParameters(value) {
      const { blend, opacity, clipping } = exactRecord(value, ['blend', 'opacity', 'clipping'], fail)
      return {
        blend: oneOf(blend, BLEND_MODES, fail),
        opacity: inRange(opacity, [0, 1], fail),
        clipping: boolean(clipping, fail),
      }
    },
    // The layer must have as many bytes as the source, so it has to be brought to that size
    // beforehand.
    inputs: (source) => ({ ...pixels(source), layer: pixelBytes(source), 'mask?': source.width * source.height }),
    workingBytes: 0,
  },
  mask: {
    readParameters: (value) => ({ inverted: boolean(exactRecord(value, ['inverted'], fail).inverted, fail) }),
    inputs: withMask('mask'),
    workingBytes: 0,
  },
  warp: {
    readParameters(value) {
      const { width, height, projection } = readSize(value, ['projection'])
      return { width, height, projection: readProjection(projection) }
    },
    inputs: pixels,
    workingBytes: 1,
  },
  resample: { readParameters: (value) => readSize(value), inputs: pixels, workingBytes: 1 },
  shadow: {
    readParameters(value) {
      const { width, height, left, top, shadow } = readSize(value, ['left', 'top', 'shadow'])
      const place = { min: -1_000_000, max: 1_000_000 }
      return {
        width,
        height,
        left: safeInteger(left, place, fail),
        top: safeInteger(top, place, fail),
        shadow: validateShadow(shadow),
      }
    },
    inputs: pixels,
    workingBytes: 5,
  },
  sketch: {
    readParameters: (value, { width, height }) => validateSketch(value, width, height),
    inputs: pixels,
    workingBytes: 1,
  },
  heal: {
    readParameters: (value) => ({
      seed: safeInteger(exactRecord(value, ['seed'], fail).seed, { min: 0, max: 4_294_967_295 }, fail),
    }),
    inputs: withMask('mask'),
    workingBytes: 19,
    fixedBytes: 64 * MEBIBYTE,
  },
  proof: {
    readParameters(value) {
      const { profileLength } = exactRecord(value, ['profileLength'], fail)
      return { profileLength: safeInteger(profileLength, { min: 1, max: MAX_PROFILE_BYTES }, fail) }
    },
    // The declared length becomes the exact byte length of `profile`, so the 4 MiB limit above
    // also bounds that buffer.
    inputs: (source, parameters) => ({
      ...pixels(source),
      profile: (parameters as { profileLength: number }).profileLength,
    }),
    workingBytes: 0,
    fixedBytes: 16 * MEBIBYTE,
  },
  cutout: {
    readParameters(value, source) {
      const { x, y, width, height } = exactRecord(
        exactRecord(value, ['box'], fail).box,
        ['x', 'y', 'width', 'height'],
        fail,
      )
      // Compares the far edge, not the length alone: from 10 with length 5 ends at 15, which fits
      // a side of 15 but not one of 14.
      const within = (from: unknown, length: unknown, side: number) =>
        safeInteger(from, { min: 0 }, fail) + safeInteger(length, { min: 1 }, fail) <= side
      if (!within(x, width, source.width) || !within(y, height, source.height)) return fail()
      return { box: { x, y, width, height } }
    },
    inputs: withMask('marks?'),
    // On its way to a process of its own and back a picture exists several times.
    workingBytes: 21,
    fixedBytes: 48 * MEBIBYTE,
  },
}

/** The output's size. */
export function outputSizeOf({
  operation,
  parameters,
  width,
  height,
}: Pick<CleanedEditorJob, keyof Size | 'operation' | 'parameters'>): Size {
  // These four carry the output's width and height in their parameters. The others, cutout with
  // its box included, count as large as the source.
  return operation === 'warp' || operation === 'shadow' || operation === 'sketch' || operation === 'resample'
    ? (parameters as Size)
    : { width, height }
}

function readBuffer(value: unknown, length: number, copy: boolean): ArrayBuffer {
  // A resizable buffer could change its length after this check, so it is refused. A detached one
  // has length 0 and fails too, as the expected length is at least 1.
  const isFixed = value instanceof ArrayBuffer && !(value as { resizable?: boolean }).resizable
  return isFixed && value.byteLength === length ? (copy ? value.slice(0) : value) : fail()
}

/** Takes a job as it crosses the bridge. Without `copy: false` its buffers are the taker's own. */
export function cleanJob(value: unknown, { copy = true }: { readonly copy?: boolean } = {}): CleanedEditorJob {
  const job = exactRecord(value, JOB_KEYS, fail)
  literal(job.protocol, PROTOCOL, fail)
  const requestId = matching(job.requestId, REQUEST_ID, fail)
  const revision = safeInteger(job.revision, { min: 0 }, fail)
  const operation = oneOf(job.operation, Object.keys(RULES) as EditorOperation[], fail)
  pictureSize(job.width, job.height, fail)
  const source = { width: job.width, height: job.height } as Size
  const rules = RULES[operation]
  const parameters = rules.readParameters(job.parameters, source)

  const lengths = Object.entries(rules.inputs(source, parameters))
  const names = lengths.map(([name]) => name.replace('?', ''))
  const given = exactRecord(job.inputs, names, fail)
  const inputs: Record<string, ArrayBuffer | null> = {}
  let memoryBytes = 0
  for (const [index, [name, length]] of lengths.entries()) {
    const input = given[names[index]!]
    // Null passes just for names that end in a question mark; for the others it reaches
    // readBuffer, which refuses it.
    inputs[names[index]!] = input === null && name.endsWith('?') ? null : readBuffer(input, length, copy)
    memoryBytes += inputs[names[index]!]?.byteLength ?? 0
  }
  const cleaned = { protocol: PROTOCOL, requestId, revision, operation, ...source, parameters, inputs }
  const output = outputSizeOf(cleaned as unknown as CleanedEditorJob)
  const largest = Math.max(source.width * source.height, output.width * output.height)
  // Tone on 100 by 100 pixels without a mask: 40,000 for the input, 40,000 for the output and
  // 10,000 times 8 for working space make 160,000. A warp from there to 200 by 100 counts its
  // working space on the larger 20,000 pixels.
  memoryBytes += pixelBytes(output) + largest * rules.workingBytes + (rules.fixedBytes ?? 0)
  return { ...cleaned, memoryBytes } as unknown as CleanedEditorJob
}
