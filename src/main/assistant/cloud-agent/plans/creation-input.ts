/*
 * Reads and checks what a creation plan is built from, for tables and basic nodes alike. The input
 * is copied within a size limit, its call and start descriptor are cleaned, and its canvas facts
 * must equal those that were verified elsewhere. Each kind brings its own way to copy and to
 * refuse, so errors keep that kind's form. The remaining helpers check the node catalogue, stored
 * canvas facts and the source on which a plan rests.
 */
import {
  type PublicDescriptor,
  readAssistantNodeCapabilityDescriptorV2,
} from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { exactRecord, type Fail } from '#shared/kit/records.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { CREATE_NODE_TOOL_NAME } from '../catalogue/tool-names.ts'
import { exact, sameCanonical } from '../schema/fields.ts'
import { cleanStartDescriptor } from '../schema/start-descriptor.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import { assertDeclared, CALL_KEYS, cleanPlanCall, type PlanCall } from './plan-fields.ts'
import {
  CANVAS_FACT_KEYS,
  type CanvasFacts,
  canvasFactsOf,
  cleanAssistantProviderQueryCreationSourceV2,
  type QueryCreationSource,
} from './query-source.ts'

// What a draft is planned from, be it a table or any other node.

export const CREATE_TOOL = { toolName: CREATE_NODE_TOOL_NAME, capabilityId: 'canvas-create-node-v2' } as const
/** A public request body of 16 MiB and what stands around it. */
export const MAX_INPUT_BYTES = 17_039_360
/**
 * Equals the room that MAX_INPUT_BYTES leaves above 16 MiB: 17039360 - 16777216 = 262144.
 */
const MAX_SUMMARY_BYTES = 262_144

export interface CreationPlanInput extends PlanCall {
  readonly startDescriptor: ProviderStartDescriptor
  readonly safeCanvasSummary: unknown
  readonly argumentsText: string
  readonly querySource?: unknown
}

/** Reads what the main process itself has verified of the canvas. It answers at once. */
export interface CreationPorts {
  /**
   * Must return the summary itself. A promise would be taken for the summary, as nothing awaits
   * it.
   */
  readonly readBoundCanvasSummary: (call: AcceptedToolIdentity) => unknown
}

/** How one of the two kinds counts and refuses. */
export interface CreationKind {
  /**
   * Typed to return never in use: callers rely on it throwing and go on without a check.
   */
  readonly fail: Fail
  readonly copyBounded: <Value>(value: Value, maxBytes: number) => Value
}

function readPort(ports: CreationPorts, call: PlanCall, fail: Fail): unknown {
  const { readBoundCanvasSummary } = exactRecord(ports, ['readBoundCanvasSummary'], fail)
  if (typeof readBoundCanvasSummary !== 'function') return fail('port is no function')
  // The port receives the accepted identity alone, frozen, without the request sequence that
  // belongs only to the plan call.
  const { requestSequence: _sequence, ...identity } = call
  return (readBoundCanvasSummary as CreationPorts['readBoundCanvasSummary'])(Object.freeze(identity))
}

export function readCreationInput(
  input: CreationPlanInput,
  ports: CreationPorts | undefined,
  { copyBounded, fail }: CreationKind,
) {
  const keys = [...CALL_KEYS, 'startDescriptor', 'safeCanvasSummary', 'argumentsText'] as const
  // Copied before anything is read, so later steps work on the bounded copy and not on the
  // caller's object.
  const given = exact(copyBounded(input, MAX_INPUT_BYTES), keys, ['querySource'], 'create plan input')
  const call = cleanPlanCall(given, fail)
  const start = cleanStartDescriptor(given.startDescriptor, call.scope)
  // The run must have been started with the create tool declared for this model call.
  assertDeclared(start, call.modelCallRef, CREATE_TOOL, fail)
  const summary = cleanAssistantSafeCanvasSummaryV1(given.safeCanvasSummary)
  // Without ports the summary in the start descriptor is the measure. With them, what the port
  // reads now takes its place.
  const verified = ports === undefined ? start.safeCanvasSummary : readPort(ports, call, fail)
  const bound = cleanAssistantSafeCanvasSummaryV1(copyBounded(verified, MAX_SUMMARY_BYTES))
  // Both sides went through the same cleaning, so only real differences count. An absent fact
  // equals null, which keeps a missing optional member from failing the comparison.
  const isVerified = CANVAS_FACT_KEYS.every((key) => sameCanonical(summary[key] ?? null, bound[key] ?? null))
  if (!isVerified) fail('canvas facts differ from the verified ones')
  const { argumentsText, querySource } = given
  return { call, start, summary, canvasFacts: canvasFactsOf(summary), argumentsText, querySource }
}

/** The catalogue of nodes that the run was started with. */
export function readStartedDescriptor(summary: unknown, start: ProviderStartDescriptor, fail: Fail): PublicDescriptor {
  const descriptor = readAssistantNodeCapabilityDescriptorV2(summary)
  // Digest and revision must both match, since a plan made for another catalogue could name
  // capabilities that this run was not started with.
  const isOfStart =
    descriptor.descriptorDigest === start.nodeCapabilityDescriptorDigest &&
    descriptor.catalogRevision === start.nodeCapabilityCatalogRevision
  return isOfStart ? descriptor : fail('node capabilities changed since the start')
}

export function cleanCanvasFacts(value: unknown): CanvasFacts {
  // Demands exactly the fact keys first, then applies the same cleaning as for a whole summary.
  const facts = exact(value, CANVAS_FACT_KEYS, [], 'plan canvas facts')
  return cleanAssistantSafeCanvasSummaryV1(facts)
}

/** A plan rests on an earlier query, or on the canvas as the run was told of it. */
export function cleanPlanSource(
  querySource: unknown,
  call: PlanCall,
  canvasFacts: CanvasFacts,
  snapshotDigest: string,
  fail: Fail,
): QueryCreationSource | undefined {
  // A given query source is checked against this call, these facts and the snapshot. The context
  // digest of the canvas then plays no part here.
  if (querySource !== undefined) {
    const context = { identity: call, summary: canvasFacts, snapshotDigest }
    return cleanAssistantProviderQueryCreationSourceV2(querySource, context)
  }
  // Undefined is the good answer and means that the plan rests on the canvas itself. Facts without
  // a creation context give undefined on the right, which equals no digest, so they are refused.
  return snapshotDigest === canvasFacts.creationContext?.contextDigest
    ? undefined
    : fail('the canvas changed before the plan was made')
}
