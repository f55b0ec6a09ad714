/*
 * Seals, checks and reports observations of prompt writes that would have changed nothing.
 * createPromptObservation builds the body with its digest and passes it through
 * cleanPromptObservation, and promptObservationResult cleans it again before forming the outcome.
 * That outcome depends on the observation alone, which lets verifyPromptObservation rebuild it and
 * compare it with a recorded one.
 */
import { TOOL_SOURCE_SCHEMA, type ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { canonicalJson, digest, frozenJsonClone, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'

export const PROMPT_OBSERVATION_SCHEMA = 'assistant-main-prompt-observation-v1'

const CAPTURE_DOMAIN = 'assistant-main-prompt-capture-v1'
/**
 * Line breaks and tabs may occur; NUL, backspace, vertical tab and form feed may not. The length
 * is counted in UTF-16 units, so an emoji can use up two of the 16000.
 */
const PROMPT = /^[^\0\b\v\f]{1,16000}$/
/**
 * The lookarounds refuse white space at either end but not inside: "a b" passes and " ab" does
 * not. Slashes and control characters are refused anywhere.
 */
const NODE_ID = /^(?!\s)[^/\\\u0000-\u001f\u007f]{1,512}(?<!\s)$/
const TITLE = /^[^\u0000-\u001f\u007f]{0,160}$/

/** The node already held the prompt that the call wanted to write. */
export interface PromptObservation {
  readonly schema: typeof PROMPT_OBSERVATION_SCHEMA
  readonly source: ToolSource
  readonly nodeId: string
  readonly nodeTitle: string
  readonly nodeRef: string
  readonly observedAt: number
  readonly captureDigest: string
  readonly observationDigest: string
}

const KEYS = [
  'schema',
  'source',
  'nodeId',
  'nodeTitle',
  'nodeRef',
  'observedAt',
  'captureDigest',
  'observationDigest',
] as const

function demand(holds: unknown): void {
  if (!holds) throw codedError('MAIN_MUTATION_OBSERVATION_INVALID')
}

export function cleanPromptObservation(value: unknown): PromptObservation {
  const observation = snapshotExact(value, KEYS) as unknown as PromptObservation
  const { observationDigest, ...body } = observation
  const { source, nodeRef, observedAt } = body
  const { sourceDigest, ...sourceBody } = source ?? {}
  const args = snapshotExact(source?.arguments, ['nodeRef', 'prompt'])
  // Only a canvas_write_prompt call counts, and only under a registry revision whose policy
  // confirms all generations. The source digest is computed over the source without that field.
  const isSource =
    source.schema === TOOL_SOURCE_SCHEMA &&
    source.toolName === 'canvas_write_prompt' &&
    sourceDigest === digest(TOOL_SOURCE_SCHEMA, sourceBody) &&
    harnessRegistryPolicy(source.registryRevision).confirmAllGenerations === true
  // The nodeRef stands both in the call and in the record, and the two must agree. A title may be
  // empty, an id may not.
  const isObservation =
    body.schema === PROMPT_OBSERVATION_SCHEMA &&
    matches(args.nodeRef, /^node-[0-9a-f]{64}$/) &&
    matches(args.prompt, PROMPT) &&
    nodeRef === args.nodeRef &&
    matches(body.nodeId, NODE_ID) &&
    matches(body.nodeTitle, TITLE) &&
    Number.isSafeInteger(observedAt) &&
    observedAt >= 0 &&
    matches(body.captureDigest, HEX64_PATTERN) &&
    observationDigest === digest(PROMPT_OBSERVATION_SCHEMA, body)
  demand(isSource && isObservation)
  return observation
}

export function createPromptObservation(seen: {
  readonly source: ToolSource
  readonly capture: { readonly source: { readonly readAt: number } }
  readonly nodeId: string
  readonly target: { readonly descriptor: { readonly title: string } }
}): PromptObservation {
  const { source, capture, nodeId, target } = seen
  // nodeRef is copied from the call so that it meets the cleaner's comparison, and observedAt is
  // the time of the capture's read.
  const body = {
    schema: PROMPT_OBSERVATION_SCHEMA,
    source,
    nodeId,
    nodeTitle: target.descriptor.title,
    nodeRef: source.arguments.nodeRef,
    observedAt: capture.source.readAt,
    captureDigest: digest(CAPTURE_DOMAIN, capture.source),
  }
  return cleanPromptObservation({ ...body, observationDigest: digest(PROMPT_OBSERVATION_SCHEMA, body) })
}

export function promptObservationResult(value: unknown): HarnessToolOutcome {
  const { nodeRef, observedAt, observationDigest } = cleanPromptObservation(value)
  return frozenJsonClone<HarnessToolOutcome>({
    status: 'completed',
    effects: 'none',
    receiptRef: `prompt-observation-${observationDigest}`,
    content: canonicalJson({ nodeRef, state: 'unchanged', observedAt }),
  })
}

export function verifyPromptObservation(value: unknown, recorded: unknown): boolean {
  try {
    // Both sides are compared as canonical text, so the order of keys in the recorded outcome does
    // not matter.
    return canonicalJson(recorded) === canonicalJson(promptObservationResult(value))
  } catch {
    // An observation that fails its checks reads as a mismatch; the caller gets false and no
    // error.
    return false
  }
}
