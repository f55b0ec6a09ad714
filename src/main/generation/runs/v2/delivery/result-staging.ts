/*
 * Turns a successful run result into staged files, or into text where the profile's output is
 * text. stageResult chooses the way and, for files, pulls the outputs one at a time, so that each
 * is staged before the next is fetched. It keeps a list of what has been staged, from which a
 * later failure removes the files again. File work passes through one helper, which uses the given
 * file operation or calls the method directly. The owner's permission is asked for again between
 * the slow steps, because it can end while they run.
 */
import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'
import { outputKind } from '#shared/models/protocols/run-v2/capability.ts'
import { clone, fail } from '#shared/models/protocols/run-v2/core.ts'
import type { GenerationRunStatus, GenerationRunV2Result } from '#shared/models/protocols/run-v2/replies.ts'
import { extensionsByMimeType } from '#shared/media/media-types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { discardStagedImage, stageGeneratedImage } from '#main/generation/delivery/staging/staged-files.ts'
import { stagingDirectory, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { type PreparedRequest, profileOf } from '#main/generation/records/run-v2/request.ts'
import * as textOutput from '#main/generation/records/run-v2/text-output.ts'
import { assertProfile as assertTextProfile } from '#main/generation/records/run-v2/text-output.ts'
import { fields } from '#main/generation/records/run-v2/image-semantics.ts'
import { assetId, type DeliveryBinding, originOf } from '#main/generation/records/run-v2/materialized.ts'
import { type DownloadedOutput, type DownloadOptions, downloadResultOutputs } from './result-download.ts'

/**
 * The keys are the operations that a FileOperation may be asked for, and the functions give the
 * argument and answer types of the helper below.
 */
const STAGING_METHODS = { stagingDirectory, stageGeneratedImage, discardStagedImage }

const EXTENSIONS = extensionsByMimeType(['png', 'jpg', 'webp', 'mp3', 'wav', 'mp4'])

type StagingMethods = typeof STAGING_METHODS

/** Runs one staging operation in the file worker. The request is the first of `args`. */
export type FileOperation = (method: keyof StagingMethods, args: readonly unknown[]) => unknown

export interface StageOptions extends Omit<DownloadOptions, 'cacheDirectory'> {
  readonly binding: DeliveryBinding
  readonly request: StagingRequest
  readonly result: GenerationRunV2Result
  readonly prepared: PreparedRequest
  readonly status: GenerationRunStatus
  readonly fileOperation?: FileOperation
}

export type StagedAsset = GeneratedAsset & Required<Pick<GeneratedAsset, 'stagingFileName' | 'sizeBytes'>>

export interface StagedText {
  readonly assets: readonly []
  readonly output: string
}

/**
 * Used when no file operation is given: the method then runs in the calling process.
 */
const directly: FileOperation = (method, args) => Reflect.apply(STAGING_METHODS[method], undefined, args)

async function staging<Method extends keyof StagingMethods>(
  { fileOperation = directly }: StageOptions,
  method: Method,
  ...args: Parameters<StagingMethods[Method]>
) {
  // A file operation answers unknown, so the cast relies on its giving what the method of that
  // name would give.
  return (await fileOperation(method, args)) as ReturnType<StagingMethods[Method]>
}

/** Nothing is fetched, but the result is still held against its profile, its expiry and the owner's permission. */
async function stageText(options: StageOptions): Promise<StagedText> {
  const { result, status, prepared } = options
  assertTextProfile(profileOf(prepared))
  const outputs: DownloadedOutput[] = []
  for await (const output of downloadResultOutputs(result, status, prepared, { ...options, cacheDirectory: '' }))
    outputs.push(output)
  // The generator last asked before it yielded the final output, so permission is checked once
  // more before the text is handed over.
  await options.assertDelivery()
  return { assets: [], output: textOutput.read({ ...result, outputs }, prepared) }
}

async function stageOutput(options: StageOptions, output: DownloadedOutput, ordinal: number): Promise<StagedAsset> {
  const { binding, request, result, prepared } = options
  const { taskId } = result
  // An output must be of the run's own kind or an image: a video run may bring a video and a
  // picture, but not a sound.
  if (!output.asset || !output.decoded || ![binding.kind, 'image'].includes(output.asset.kind))
    return fail('RESULT_OWNER_UNAVAILABLE')
  const { asset, decoded } = output
  await options.assertDelivery()
  // The yielded asset is the reduced, stable form. The entry of the same role and index in the
  // result is looked up for the origin record, and its id and digest must agree. Without such an
  // entry the id comparison fails as well, so remote is present from here on.
  const remote = result.outputs.find(({ role, index }) => role === output.role && index === output.index)?.asset
  if (remote?.id !== asset.id || remote.sha256 !== asset.sha256) return fail('RESULT_MATERIALIZATION')
  const extension = EXTENSIONS.get(asset.mimeType) ?? fail('RESULT_OWNER_UNAVAILABLE')
  const cloudMediaOriginJson = binding.accountDigest && originOf(binding.accountDigest, prepared, result, remote)
  const file = await staging(options, 'stageGeneratedImage', request, decoded.buffer, extension)
  // Members below the spread win over fields of the same name, so path, digest and size are those
  // of the file as staged.
  return withoutAbsent({
    id: assetId(binding, output, ordinal),
    type: asset.kind,
    title: binding.nodeTitle,
    ...fields(binding, taskId, profileOf(prepared), output),
    path: file.stagingPath,
    stagingFileName: file.stagingFileName,
    contentSha256: file.contentSha256,
    sizeBytes: file.sizeBytes,
    mimeType: asset.mimeType,
    durationMs: asset.durationMs,
    width: asset.width,
    height: asset.height,
    generationAttemptId: binding.generationAttemptId,
    parentTaskId: taskId,
    asyncTaskId: taskId,
    cloudMediaOriginJson,
  })
}

/** A failure leaves no file of this call behind. */
export async function stageResult(given: StageOptions): Promise<StagedAsset[] | StagedText> {
  // The download and the later lookup in stageOutput must see the same result, so the clone
  // replaces the given one in the options that both receive.
  const options = { ...given, result: clone(given.result) }
  const { request, result, status, prepared } = options
  if (outputKind(profileOf(prepared)) === 'text') return stageText(options)

  // The readers get the staging folder for their temporary files. This stands before the try
  // because nothing has been staged yet that would need removal.
  const cacheDirectory = await staging(options, 'stagingDirectory', request)
  const staged: StagedAsset[] = []
  try {
    for await (const output of downloadResultOutputs(result, status, prepared, { ...options, cacheDirectory })) {
      // The ordinal is read before the push, so it is 0 for the first output and 1 for the second.
      // A file joins the list only after its staging has succeeded.
      staged.push(await stageOutput(options, output, staged.length))
    }
    // Covers the time spent staging the last file; a refusal here still removes all of them.
    await options.assertDelivery()
    return staged
  } catch (failure) {
    for (const { stagingFileName, sizeBytes } of staged) {
      // A removal that fails is passed over, so that the other files still get their turn and the
      // caller sees the failure that stopped the run.
      await staging(options, 'discardStagedImage', request, stagingFileName, sizeBytes).catch(() => {})
    }
    throw failure
  }
}
