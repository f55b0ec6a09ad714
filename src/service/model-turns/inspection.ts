/*
 * Decides whether the body of a model turn may be admitted or started, and derives from it what
 * both steps need. `inspect` cleans the body with the codec of the task's own terms, then checks
 * model and app, size, history and media in that order; the first check that fails throws a
 * refusal. It writes nothing, so the same body can be inspected once for its admission and again
 * for its start. The digest it returns ties those two steps together.
 */
import { canonical } from '#shared/kit/plain-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { ModelCodec } from '#shared/assistant/model/codec-types.ts'
import { projectContextInput } from '#shared/assistant/model/context/project.ts'
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { sourceLimits } from '#shared/assistant/model/wallet/task-v5-input.ts'
import type { AdmittedMedia, MediaReference, TurnInput } from '#shared/assistant/model/wire-records.ts'
import type { Assets } from '../assets/assets.ts'
import { tokensIn } from '../media/texts.ts'
import type { TurnQuestion } from './driver.ts'
import { checked, refuseMedia, refuseTurn } from './refusals.ts'
import { isRunning, type ModelTaskStore, type TaskRow } from './tasks.ts'
import { turnCapabilityOf } from './terms.ts'
import type { TurnFiles } from './turn-files.ts'

/**
 * A flat estimate, whatever the kind or size of the asset: three references count as 3,000 tokens.
 */
const TOKENS_OF_AN_ASSET = 1_000

/** A body that may be admitted and started. */
export interface InspectedTurn {
  readonly task: TaskRow
  readonly codec: ModelCodec
  readonly input: TurnInput
  readonly inputJson: string
  readonly requestDigest: string
  readonly question: TurnQuestion
  readonly media: readonly AdmittedMedia[]
  readonly textTokens: number
  readonly mediaTokens: number
}

export interface InspectionNeeds {
  readonly rows: ModelTaskStore
  readonly files: Pick<TurnFiles, 'input' | 'result'>
  readonly assets: Pick<Assets, 'ownedBy'>
}

/**
 * Built from the terms stored with the task, so a later change of the service's terms does not
 * alter how its turns are checked.
 */
export const codecOf = ({ create, terms }: Pick<TaskRow, 'create' | 'terms'>): ModelCodec =>
  modelCodec(turnCapabilityOf(create.protocol, create.modelId, terms))

/** What the model reads: of a projected conversation, what its plan leaves. */
export function questionOf({ capability }: Pick<ModelCodec, 'capability'>, input: TurnInput): TurnQuestion {
  const { contextProjection: terms } = capability
  return (terms ? projectContextInput(input, terms.limits) : input).input
}

export function createTurnInspection({ rows, files, assets }: InspectionNeeds) {
  /** Every turn continues what the one before it was told and answered. */
  function checkHistory(task: TaskRow, codec: ModelCodec, input: TurnInput): void {
    const last = rows.turnsOf(task.id).at(-1)
    // The first turn has index 1, as a missing predecessor counts as 0. After turn 3 only 4 is
    // taken, so there are neither gaps nor repeats.
    if (input.turnIndex !== (last?.turnIndex ?? 0) + 1) refuseTurn('MODEL_TURN_CONFLICT')
    if (input.turnIndex > task.create.budget.maxTurns) refuseTurn('MODEL_TURN_CONFLICT')
    if (!last) return
    // A turn still at work may yet complete. One that failed or was cancelled stays the last, so
    // the task takes no further turns.
    if (last.state !== 'completed')
      refuseTurn(isRunning(last) ? 'MODEL_TURN_CONFLICT' : 'MODEL_TURN_CONTEXT_INCOMPLETE')
    // Whatever throws in here, the comparison or the reading of the files, ends in the same
    // refusal.
    try {
      codec.assertAppendOnlyHistory(files.input(last.id), files.result(last.id), input)
    } catch {
      refuseTurn('MODEL_TURN_CONTEXT_INCOMPLETE')
    }
  }

  function representationOf(accountId: string, { id, sha256, mode, type }: MediaReference): AdmittedMedia {
    const asset = assets.ownedBy(accountId, id)
    if (!asset) return refuseMedia('MEDIA_REFERENCE_UNAVAILABLE', id)
    if (asset.sha256 !== sha256) refuseMedia('MEDIA_DIGEST_MISMATCH', id)
    if (mode !== `native-${type}` || asset.kind !== type) refuseMedia('MEDIA_MODE_UNSUPPORTED', id)
    // The asset itself serves as its representation, hence the same digest twice.
    return { id, sha256, mode, representationId: `original-${id}`, representationSha256: sha256 }
  }

  return function inspect(task: TaskRow, body: unknown): InspectedTurn {
    const codec = codecOf(task)
    const input = checked(() => codec.cleanTurnInput(body))
    const { capability } = codec
    if (input.modelId !== task.create.modelId || input.appId !== task.create.appId)
      refuseTurn('MODEL_TURN_INPUT_INVALID')
    // This very string is measured in bytes below and later stored as the turn's input.
    const inputJson = canonical(input)
    const isTooLarge =
      Buffer.byteLength(inputJson) > capability.limits.requestJsonBytes ||
      input.input.messages.length > sourceLimits(capability).sourceMessages ||
      input.input.tools.length > capability.limits.toolsPerTurn
    if (isTooLarge) refuseTurn('MODEL_TURN_INPUT_TOO_LARGE')
    // Comes after the size check because it reads the files of the turn before.
    checkHistory(task, codec, input)
    const media = input.referenceAssets.map((reference) => representationOf(task.accountId, reference))
    const question = questionOf(codec, input)
    return {
      task,
      codec,
      input,
      inputJson,
      requestDigest: codec.requestDigest(input),
      question,
      media,
      textTokens: tokensIn(canonical(question)),
      mediaTokens: media.length * TOKENS_OF_AN_ASSET,
    }
  }
}

/** The task that a body names, before the body is checked. */
export const taskIdOf = (body: unknown): string => String(asRecord(body).taskId)
