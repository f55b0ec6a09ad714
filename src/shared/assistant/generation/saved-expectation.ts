/*
 * Works out which result fields a node must hold after a run, and later checks a draft against
 * them. `buildSavedExpectation` applies the result to the node as it was before the run,
 * normalises it, and seals the outcome with a digest. `cleanAssistantGenerationSavedExpectation`
 * checks that seal and the ties between the parts, and `isAssistantGenerationInstalled` calls it
 * before it looks at the draft. Building and checking must use the same normalising and canonical
 * form, or equal results would compare as different.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import {
  cleanTranscriptRecord,
  createTranscriptRecord,
  verifyTranscriptInstalled,
} from '#shared/canvas/derived/transcript-identity.ts'
import { readGenerationResultIdentity, GENERATION_RESULT_IDENTITY_SCHEMA } from '#shared/canvas/draft/result-fields.ts'
import {
  installGenerationResult,
  type GenerationResultPatch,
  type GenerationRunResult,
  type ResultOutputKind,
} from '#shared/canvas/nodes/generation-result.ts'
import type { CanvasDraft, GenerationDraftNode, GenerationResultIdentity } from '#shared/canvas/types.ts'
import { buildRunInputSignature } from '#shared/generation/requests/input-signature.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, literal, oneOf, orNull, refuseBare, text } from '#shared/kit/records.ts'
import { asRecord, asText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { canonicalForm } from '../plans/canonical-form.ts'
import { NODE_ID_BOUNDS, SCOPE_KEY_BOUNDS } from './reservation.ts'
import { matchesResult, normalGenerationNode, readResultFields, resultStateDigest } from './result-state.ts'
import {
  SAVED_EXPECTATION_SCHEMA,
  type AssistantGenerationReservation,
  type AssistantGenerationSavedExpectation,
  type AssistantRunResult,
} from './types.ts'

// What a node must hold once its result is on it. The main process works it out from the canvas as it was before the
// run; the page installs exactly that, and both check it.

const KEYS = [
  'schema',
  'nodeId',
  'kind',
  'outputKind',
  'workflowScopeKey',
  'inputSignature',
  'beforeResultDigest',
  'identity',
  'fields',
  'expectationDigest',
] as const
/**
 * Counted in bytes, unlike the limit on a result's output: 40,000 Chinese characters at three
 * bytes each are 120,000 bytes, too many for a transcript.
 */
const MAX_TRANSCRIPT_BYTES = 100_000
const fail = refuseBare('ASSISTANT_GENERATION_EXPECTATION_INVALID')

type Graph = Pick<CanvasDraft, 'nodes' | 'edges' | 'groups'>

/**
 * Computed from the whole graph and not just the node, so a change elsewhere on the canvas can
 * alter the signature.
 */
export function currentInputSignature(node: GenerationDraftNode, { edges, groups, nodes }: Graph): string {
  return buildRunInputSignature(node, nodes, edges, groups)
}

/** The result in the form in which a node takes it. */
export const runResultOf = (result: AssistantRunResult): GenerationRunResult => ({
  completedAt: result.completedAt,
  output: result.output,
  assets: result.assets,
  modelTitle: asText(result.model) || undefined,
  generationResultPolicy: result.generationResultPolicy,
})

/** The patch that puts a result on its node under its identity. */
export function buildResultPatch(
  node: GenerationDraftNode,
  result: AssistantRunResult,
  identity: GenerationResultIdentity,
): GenerationResultPatch {
  const isTranscript = result.generationResultPolicy === 'text-result-v1'
  const outputKind = isTranscript ? 'audio-transcription' : node.data.kind
  const patch = installGenerationResult(node, runResultOf(result), outputKind)
  if (!isTranscript) return { ...patch, generationResultIdentity: identity }
  // The record names the node, attempt and task, the same three values that `checkTranscript`
  // compares later.
  const transcriptionResult = createTranscriptRecord(node.id, identity.generationAttemptId, identity.taskId)
  // The text goes to a node of its own, so the audio node stays one for audio.
  const transcriptPatch = {
    ...patch,
    generationResultIdentity: identity,
    artifactOutputKind: undefined,
    transcriptionResult,
  }
  return transcriptPatch
}

/** The result fields of `node` once `patch` is on it. */
export function resultFieldsAfter(node: GenerationDraftNode, patch: GenerationResultPatch): UnknownRecord {
  // The patch is spread last so that it wins over the node's old data. Normalising afterwards
  // gives the fields the form in which they are later read from a draft.
  const patched = normalGenerationNode({ ...node, data: { ...node.data, ...patch } } as GenerationDraftNode)
  return patched ? canonicalForm(readResultFields(patched.data), fail) : fail()
}

/**
 * Expects the draft from before the run: `beforeResultDigest` and the patched fields both start
 * from the node found in it.
 */
export function buildSavedExpectation({
  originalDraft,
  outcomeDigest,
  reservation,
  result,
  taskId,
}: {
  readonly originalDraft: CanvasDraft
  readonly reservation: Omit<AssistantGenerationReservation, 'schema' | 'startedAt'>
  readonly result: AssistantRunResult
  readonly taskId: string
  readonly outcomeDigest: string
}): AssistantGenerationSavedExpectation {
  const { executionIdentity, inputSignature, kind, nodeId, planDigest, workflowScopeKey } = reservation
  const node = normalGenerationNode(originalDraft.nodes.find(({ id }) => id === nodeId))
  // Covers a missing node as well, since undefined differs from every kind.
  if (node?.data.kind !== kind) return fail()
  const identity: GenerationResultIdentity = {
    schema: GENERATION_RESULT_IDENTITY_SCHEMA,
    planDigest,
    outcomeDigest,
    ...executionIdentity,
    taskId,
    inputSignature,
  }
  const isTranscript = result.generationResultPolicy === 'text-result-v1'
  const body = withoutAbsent({
    schema: SAVED_EXPECTATION_SCHEMA,
    nodeId,
    kind,
    outputKind: isTranscript ? ('audio-transcription' as const) : kind,
    workflowScopeKey,
    inputSignature,
    beforeResultDigest: resultStateDigest(node),
    identity,
    fields: resultFieldsAfter(node, buildResultPatch(node, result, identity)),
    transcriptOutput: isTranscript ? result.output : undefined,
  })
  // The digest is taken over the canonical form without the digest itself; the check removes that
  // member again to reach the same input.
  const saved = canonicalForm(body, fail)
  // The new record goes through the same check as a received one, so a blank transcript, for
  // instance, already fails here and not first on the page.
  return cleanAssistantGenerationSavedExpectation({
    ...saved,
    expectationDigest: digest(SAVED_EXPECTATION_SCHEMA, saved),
  })
}

function checkTranscript(expected: UnknownRecord, fields: UnknownRecord, identity: GenerationResultIdentity): void {
  const output = text(expected.transcriptOutput, { maxBytes: MAX_TRANSCRIPT_BYTES }, fail)
  const transcript = cleanTranscriptRecord(fields.transcriptionResult)
  if (!output.trim()) fail()
  literal(transcript.sourceNodeId, asText(expected.nodeId), fail)
  literal(transcript.generationAttemptId, identity.generationAttemptId, fail)
  literal(transcript.taskId, identity.taskId, fail)
}

/** Gives the record back unchanged. */
export function cleanAssistantGenerationSavedExpectation(value: unknown): AssistantGenerationSavedExpectation {
  const form = canonicalForm(value, fail)
  const expected = exactRecord(form, KEYS, fail, ['transcriptOutput'])
  // The digest cannot cover itself, so it is set apart. Dropping absent members keeps a missing
  // `transcriptOutput` from changing what is digested.
  const { expectationDigest, ...body } = expected
  literal(expected.schema, SAVED_EXPECTATION_SCHEMA, fail)
  literal(expectationDigest, digest(SAVED_EXPECTATION_SCHEMA, withoutAbsent(body)), fail)
  text(expected.nodeId, NODE_ID_BOUNDS, fail)
  text(expected.workflowScopeKey, SCOPE_KEY_BOUNDS, fail)
  hex64(expected.beforeResultDigest, fail)
  const kind = oneOf(expected.kind, MEDIA_KINDS, fail)
  // Audio may end as audio or as a transcription; for other kinds the output must be of the node's
  // own kind.
  const outputKinds: readonly ResultOutputKind[] = kind === 'audio' ? [kind, 'audio-transcription'] : [kind]
  const outputKind = oneOf(expected.outputKind, outputKinds, fail)
  const identity = readGenerationResultIdentity(expected.identity) ?? fail()
  literal(expected.inputSignature, identity.inputSignature, fail)

  const fields = asRecord(expected.fields)
  const { generationResultPolicy: policy, runStatus } = fields
  literal(runStatus, 'done', fail)
  // The identity stands both beside the fields and within them. Comparing canonical JSON makes key
  // order irrelevant, and a missing identity becomes null, which does not match.
  literal(canonicalJson(fields.generationResultIdentity ?? null), canonicalJson(identity), fail)
  if (policy !== undefined && (kind === 'image' || !['media-result-v1', 'text-result-v1'].includes(policy as string)))
    fail()
  const isTranscript = policy === 'text-result-v1'
  // Text policy and transcript text must come together: either one without the other is refused.
  if (isTranscript !== (expected.transcriptOutput !== undefined)) fail()
  if (isTranscript) {
    literal(outputKind, 'audio-transcription', fail)
    checkTranscript(expected, fields, identity)
  }
  return form as AssistantGenerationSavedExpectation
}

/**
 * True only if the draft holds exactly one node with this id, of the right type, with unchanged
 * inputs and the expected result.
 */
export function isAssistantGenerationInstalled({
  draft,
  expected: given,
}: {
  readonly draft: CanvasDraft
  readonly expected: unknown
}): boolean {
  // A null from `orNull` is not true, so it counts as not installed.
  const isInstalled = orNull(() => {
    const expected = cleanAssistantGenerationSavedExpectation(given)
    const [stored, ...namesakes] = draft.nodes.filter(({ id }) => id === expected.nodeId)
    const node = normalGenerationNode(stored)
    if (!node || namesakes.length > 0 || node.type !== NODE_TYPES[expected.kind]) return false
    // While a generated artifact is still pending on the node, the result does not count as
    // installed.
    if ('pendingGeneratedArtifact' in node.data && node.data.pendingGeneratedArtifact) return false
    if (currentInputSignature(node, draft) !== expected.inputSignature) return false
    const { fields, transcriptOutput } = expected
    const transcript = fields['transcriptionResult']
    // The transcript text lies outside the audio node, so matching that node's fields would not
    // show whether the text arrived.
    if (transcriptOutput !== undefined && !verifyTranscriptInstalled(draft, transcript, transcriptOutput)) return false
    // Size, duration and thumbnail path are tolerated when the expectation lacks them. An added
    // width of 1024 passes, but it fails if the expectation says 512.
    return matchesResult(fields, canonicalForm(readResultFields(node.data), fail))
  })
  return isInstalled === true
}
