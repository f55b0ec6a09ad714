/*
 * Maps each operation's name to the code that computes it, and runs the one that a job asks for.
 * `computeJob` wraps the job's raw buffers as pictures and masks of the job's size and hands these
 * wrappers to the entry in `OPERATIONS`. Most entries only build a loop, which `looped` runs to
 * its end; the others return their pixels themselves, at once or as a promise.
 */
import { join } from 'node:path'
import type { CleanedEditorJob, EditorOperation } from '#shared/extensions/editor/jobs.ts'
import { type MaskPixels, type PixelLoop, type Pixels, runLoop } from '#shared/extensions/editor/pixels/loop.ts'
import { maskLoop } from '#shared/extensions/editor/pixels/mask.ts'
import { mergeLoop } from '#shared/extensions/editor/pixels/merge.ts'
import { resampleLoop } from '#shared/extensions/editor/pixels/resample.ts'
import { shadowLoop } from '#shared/extensions/editor/pixels/shadow.ts'
import { sketchLoop } from '#shared/extensions/editor/pixels/sketch.ts'
import { toneLoop } from '#shared/extensions/editor/pixels/tone.ts'
import { warpLoop } from '#shared/extensions/editor/pixels/warp.ts'
import { heal } from './heal/heal.ts'
import { proof } from './proof.ts'
import { RUNTIME_FILES } from './runtime-files.ts'

/**
 * The wrappers come as functions because each operation has inputs of its own, such as the second
 * picture of a merge. A mask that is null stays null, and the type carries this through.
 */
type Operation<Name extends EditorOperation> = (
  picture: (input: ArrayBuffer) => Pixels,
  mask: <Input extends ArrayBuffer | null>(input: Input) => Input extends null ? null : MaskPixels,
  job: CleanedEditorJob<Name>,
  runtimeRoot: string,
) => Pixels | Promise<Pixels>

/**
 * Turns a function that builds a loop into a whole operation with the same arguments, so that the
 * entries below need not call `runLoop` themselves.
 */
const looped =
  <Name extends EditorOperation>(make: (...given: Parameters<Operation<Name>>) => PixelLoop): Operation<Name> =>
  (...given) =>
    runLoop(make(...given))

/** What the pixel worker computes. A cutout has a process of its own. */
const OPERATIONS: { readonly [Name in Exclude<EditorOperation, 'cutout'>]: Operation<Name> } = {
  tone: looped((picture, mask, { inputs, parameters }) =>
    toneLoop(picture(inputs.pixels), parameters, mask(inputs.mask)),
  ),
  merge: looped((picture, mask, { inputs, parameters }) =>
    mergeLoop(picture(inputs.pixels), picture(inputs.layer), parameters, mask(inputs.mask)),
  ),
  mask: looped((picture, mask, { inputs, parameters }) =>
    maskLoop(picture(inputs.pixels), mask(inputs.mask), parameters),
  ),
  warp: looped((picture, _mask, { inputs, parameters }) => warpLoop(picture(inputs.pixels), parameters)),
  resample: looped((picture, _mask, { inputs, parameters }) => resampleLoop(picture(inputs.pixels), parameters)),
  shadow: looped((picture, _mask, { inputs, parameters }) => shadowLoop(picture(inputs.pixels), parameters)),
  sketch: looped((picture, _mask, { inputs, parameters }) => sketchLoop(picture(inputs.pixels), parameters)),
  heal: (picture, mask, { inputs, parameters }) => heal(picture(inputs.pixels), mask(inputs.mask), parameters),
  // The profile comes with the job, but the colour library is read from the runtime folder, so
  // this is the entry that needs `runtimeRoot`.
  proof: (picture, _mask, { inputs }, runtimeRoot) =>
    proof(picture(inputs.pixels), new Uint8Array(inputs.profile), join(runtimeRoot, RUNTIME_FILES.colors.name)),
}

export async function computeJob(job: CleanedEditorJob, runtimeRoot: string): Promise<Pixels> {
  const { width, height, operation } = job
  // This also narrows the type: without it `operation` could not be used as a key of `OPERATIONS`.
  if (operation === 'cutout') throw new Error('a cutout is not computed here')
  // A view and not a copy: an operation that writes to its picture changes the job's own buffer.
  // Every input gets the job's width and height, so a merged layer must have the size of the
  // picture below it.
  const view = (input: ArrayBuffer | null) => input && { width, height, data: new Uint8Array(input) }
  // The compiler cannot tell that the entry and the job belong together; they do, since both
  // follow from `job.operation`.
  const compute = OPERATIONS[operation] as Operation<EditorOperation>
  return compute(view as never, view as never, job, runtimeRoot)
}
