/*
 * Runs every editor operation through `cleanJob` with a picture of 2 by 3, then once more at a
 * very large size. One table holds valid parameters and inputs by operation, and `job` wraps them
 * in the common fields. The tests cover copied and shared buffers, the size of the result,
 * refusals and the memory estimate that `cleanJob` adds.
 */
import { describe, expect, it } from 'vitest'
import { cleanJob, MAX_MEMORY_BYTES, outputSizeOf } from './clean-job.ts'
import type { EditorOperation } from './jobs.ts'

const bytes = (length: number) => new ArrayBuffer(length)
const IDENTITY = [1, 0, 0, 0, 1, 0, 0, 0, 1]
const shadow = { mode: 'drop', offsetX: 0, offsetY: 0, blur: 1, opacity: 1, color: '#000000', stretch: 1 }

/** By operation, parameters and inputs of a picture of 2 by 3. */
const PARTS: Record<EditorOperation, [object, Record<string, ArrayBuffer | null>]> = {
  tone: [
    { kind: 'lens', parameters: { amount: 1 } },
    { pixels: bytes(24), mask: null },
  ],
  merge: [
    { blend: 'screen', opacity: 1, clipping: false },
    { pixels: bytes(24), layer: bytes(24), mask: bytes(6) },
  ],
  mask: [{ inverted: true }, { pixels: bytes(24), mask: bytes(6) }],
  warp: [{ width: 5, height: 5, projection: IDENTITY }, { pixels: bytes(24) }],
  resample: [{ width: 5, height: 5 }, { pixels: bytes(24) }],
  shadow: [{ width: 5, height: 5, left: -1, top: 1, shadow }, { pixels: bytes(24) }],
  sketch: [{ kind: 'clean', width: 2, height: 3, radius: 1, strength: 1 }, { pixels: bytes(24) }],
  heal: [{ seed: 7 }, { pixels: bytes(24), mask: bytes(6) }],
  proof: [{ profileLength: 9 }, { pixels: bytes(24), profile: bytes(9) }],
  cutout: [{ box: { x: 1, y: 0, width: 1, height: 3 } }, { pixels: bytes(24), marks: null }],
}
/**
 * `change` replaces whole fields and does not merge into them, so a case that alters one input has
 * to list them all.
 */
const job = (operation: EditorOperation, change: object = {}) => {
  const [parameters, inputs] = PARTS[operation]
  const named = { protocol: 'tessary-image-editor-job-v1', requestId: 'job-1', revision: 0, operation }
  return { ...named, width: 2, height: 3, parameters, inputs, ...change }
}

describe('a job', () => {
  it.each(Object.keys(PARTS) as EditorOperation[])('is taken with its own buffers: %s', (operation) => {
    const cleaned = cleanJob(job(operation))
    // A partial match, because the cleaned job also has `memoryBytes`, which the given one lacks.
    expect(cleaned).toMatchObject(job(operation))
    expect(cleaned.inputs.pixels).not.toBe(PARTS[operation][1].pixels)
    expect(Number.isInteger(cleaned.memoryBytes)).toBe(true)
    // Three operations name a size for their result, 5 by 5 in the table; the others keep the
    // picture's width of 2.
    expect(outputSizeOf(cleaned).width).toBe(['warp', 'resample', 'shadow'].includes(operation) ? 5 : 2)
  })

  it('can share the buffers of its giver', () => {
    expect(cleanJob(job('mask'), { copy: false }).inputs.pixels).toBe(PARTS.mask[1].pixels)
  })

  // A picture of 2 by 3 needs 24 bytes, so 23 are too few. The box starts at 1 and is 2 wide,
  // which ends at 3 in a picture 2 wide. A projection of nine ones has equal rows and so cannot be
  // inverted.
  it.each([
    ['a mask that must be there', job('heal', { inputs: { pixels: bytes(24), mask: null } })],
    ['a byte too few', job('mask', { inputs: { pixels: bytes(23), mask: bytes(6) } })],
    ['a further input', job('warp', { inputs: { pixels: bytes(24), mask: null } })],
    ['a flat projection', job('warp', { parameters: { width: 5, height: 5, projection: IDENTITY.map(() => 1) } })],
    ['a box outside', job('cutout', { parameters: { box: { x: 1, y: 0, width: 2, height: 3 } } })],
    ['an unknown operation', job('tone', { operation: 'blur' })],
    ['the estimate, which never travels', job('tone', { memoryBytes: 1 })],
    ['a request id with a blank', job('tone', { requestId: 'a b' })],
  ])('is refused: %s', (_case, value) =>
    expect(() => cleanJob(value)).toThrow(expect.objectContaining({ code: 'EDITOR_JOB_INVALID' })),
  )
})

it('lets every operation run alone at the largest size', () => {
  // 16,384 by 1,536 makes 25,165,824 pixels: 100,663,296 bytes for an image and a quarter of that
  // for a mask.
  const [width, height] = [16_384, 1_536]
  const [image, mask] = [bytes(width * height * 4), bytes(width * height)]
  // Lists the operations whose parameters repeat a size, which has to grow with the picture; the
  // others use the table as it is.
  const sized: Partial<Record<EditorOperation, object>> = {
    warp: { width, height, projection: IDENTITY },
    resample: { width, height },
    shadow: { width, height, left: 0, top: 0, shadow },
    sketch: { kind: 'clean', width, height, radius: 1, strength: 1 },
  }
  // Optional inputs that are null in the table get a full mask here, so that the estimate includes
  // them. The profile stays at 9 bytes to agree with its `profileLength`.
  const needs = Object.entries(PARTS).map(([name, [parameters, inputs]]) => {
    const full = Object.keys(inputs).map((key) => [
      key,
      { pixels: image, layer: image, profile: bytes(9) }[key] ?? mask,
    ])
    const value = job(name as EditorOperation, {
      width,
      height,
      parameters: sized[name as EditorOperation] ?? parameters,
      inputs: Object.fromEntries(full),
    })
    // Sharing the buffers spares a copy of some 100 MB for each image input.
    return cleanJob(value, { copy: false }).memoryBytes
  })
  expect(Math.max(...needs)).toBeLessThanOrEqual(MAX_MEMORY_BYTES)
})
