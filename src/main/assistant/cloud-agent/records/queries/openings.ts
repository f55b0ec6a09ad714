/*
 * Defines the record that opens a canvas read, the references that later records use to name it,
 * and the checks that tie it to its run. New and stored openings go through cleanOpened, which
 * works the digest out again; foldOpened then proves the call and the start before it changes the
 * state. Both proofs are shared with failures, so a refused call is held to the same accepted
 * event and start as an opened one.
 */
import { randomUUID } from 'node:crypto'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import { catalogBindingOf, toolIdentityOf } from '../../plans/plan-fields.ts'
import { CATALOG_V2 } from '../../schema/catalog-binding.ts'
import { DIGEST, exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { FoldRecord, FoldState, ProviderStartDescriptor } from '../../types.ts'
import { cleanImmutableQueryData, queryPayloadValue } from '../../wire/verified-queries.ts'
import { callEntryOf, isUnanswered } from '../call-entry.ts'
import { cleanFrozenStart, frozenStartDigest } from '../frozen-start.ts'
import { toolNameDigest } from '../tool-families.ts'
import { cleanPreparation, type ReadPreparation, type ReadProof } from './preparation.ts'
import {
  type OpenedRead,
  type ReadReference,
  type RunView,
  type SealedReference,
  type ToolView,
} from './read-records.ts'

// Every read of the canvas begins with this record. It fixes what was asked and names what will be captured; all that
// follows has to fit it.

const OPENED_SCHEMA = 'assistant-provider-canvas-query-opened-v2'
export const OPENED_KIND = 'provider-process-tool-query-opened-v2'
export const IDENTITY_FIELDS = ['scope', 'requestId', 'providerRunId', 'modelCallRef', 'toolCallId'] as const
/**
 * References grow by steps: the identity names the call, captureId and openedDigest add the
 * opening, and sealedDigest adds the sealed result.
 */
export const REFERENCE_FIELDS = [...IDENTITY_FIELDS, 'captureId', 'openedDigest'] as const
export const SEALED_FIELDS = [...REFERENCE_FIELDS, 'sealedDigest'] as const

const OPENED_FIELDS = ['schema', 'preparation', 'captureId', 'openedAt', 'openedDigest'] as const
/**
 * Fits what randomUUID produces: the third group starts with the version digit 4 and the fourth
 * with 8, 9, a or b.
 */
const CAPTURE_ID = /^capture-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/
/**
 * Looks at the form alone, 36 hex digits or hyphens; bindReference compares the id with the actual
 * opening.
 */
const CAPTURE_REFERENCE = /^capture-[a-f0-9-]{36}$/

/**
 * Draws a new capture id on every call, so the same preparation opened twice gives two different
 * digests. A caller therefore has to look for an earlier opening first.
 */
export function createOpened(preparation: ReadPreparation, openedAt: number): OpenedRead {
  const body = { schema: OPENED_SCHEMA, preparation, captureId: `capture-${randomUUID()}`, openedAt }
  return cleanOpened({ ...body, openedDigest: digest(OPENED_SCHEMA, body) })
}

export const cleanOpened = (value: unknown): OpenedRead =>
  cleanImmutableQueryData(OPENED_SCHEMA, value, (given) => {
    const { openedDigest, ...opened } = exact(given, OPENED_FIELDS, [], 'opened provider query')
    const preparation = cleanPreparation(opened.preparation)
    // Schema and capture id are checked before the digest, so a malformed record is reported as
    // INVALID and a sound-looking one with altered content as IDENTITY_CONFLICT.
    if (opened.schema !== OPENED_SCHEMA || !matches(opened.captureId, CAPTURE_ID)) {
      fail('INVALID', 'opened provider query is invalid')
    }
    safeTime(opened.openedAt, 'provider query opening time')
    // The digest is worked out over the cleaned preparation, so the value returned is the one that
    // the digest vouches for.
    const body = { ...opened, preparation }
    if (digest(OPENED_SCHEMA, body) !== openedDigest) fail('IDENTITY_CONFLICT', 'opened provider query digest differs')
    return deepFreeze({ ...body, openedDigest }) as OpenedRead
  })

export const referenceFor = ({ captureId, openedDigest, preparation }: OpenedRead): ReadReference => ({
  ...preparation.identity,
  captureId,
  openedDigest,
})

export function cleanReference(value: unknown): ReadReference {
  const given = exact(value, REFERENCE_FIELDS, [], 'provider query reference')
  const identity = toolIdentityOf(given as ReadReference)
  const { captureId, openedDigest } = given
  if (!matches(captureId, CAPTURE_REFERENCE) || !matches(openedDigest, DIGEST)) {
    return fail('INVALID', 'provider query reference is invalid')
  }
  return Object.freeze({ ...identity, captureId, openedDigest })
}

/**
 * Takes the sealed digest off first, because cleanReference accepts exactly the fields of a plain
 * reference.
 */
export function cleanSealedReference(value: unknown): SealedReference {
  const { sealedDigest, ...reference } = exact(value, SEALED_FIELDS, [], 'provider query result reference')
  if (!matches(sealedDigest, DIGEST)) return fail('INVALID', 'provider query result reference is invalid')
  return Object.freeze({ ...cleanReference(reference), sealedDigest })
}

/** The reference has to be the one that the read was opened with. */
export function bindReference(reference: ReadReference, opened: OpenedRead): ReadReference {
  // Compares the whole reference, identity included, so a right capture id under another call does
  // not pass.
  if (!sameCanonical(reference, referenceFor(opened))) {
    fail('IDENTITY_CONFLICT', 'provider query reference belongs to another opening')
  }
  return reference
}

/** The read is the very call that the service sent and the run accepted. */
export function assertSource(
  state: RunView,
  { identity, ...proof }: ReadProof & { readonly identity: AcceptedToolIdentity },
  records: readonly JournalRecord[],
): ToolView {
  const tool: ToolView = callEntryOf(state as FoldState, identity)
  // Exactly one accepted event may stand at the ready sequence. If that is 7 and two records carry
  // 7, the second lands in others and the proof fails; with none, event is undefined and the proof
  // fails too.
  const [event, ...others] = records
    .filter(({ kind }) => kind === 'provider-process-event-accepted')
    .map(({ payload }) => asRecord(payload))
    .filter(({ sequence }) => sequence === proof.readySequence)
  // The entry in the state and the record in the journal are both compared: the entry by request
  // sequence and tool name, the record by type, digest, request and run.
  const isAccepted =
    tool.requestSequence === proof.requestSequence &&
    tool.nameDigest === toolNameDigest(proof.toolName) &&
    others.length === 0 &&
    event?.eventType === 'tool' &&
    event.eventDigest === proof.readyEventDigest &&
    event.requestId === identity.requestId &&
    event.providerRunId === identity.providerRunId
  return isAccepted ? tool : fail('IDENTITY_CONFLICT', 'provider query differs from its accepted call')
}

/** The run was started with this tool, and with this very start. */
export function assertDescriptor(
  {
    catalogBinding,
    identity,
    permission,
    startDescriptorDigest,
    toolName,
  }: Pick<ReadProof, 'catalogBinding' | 'permission' | 'startDescriptorDigest' | 'toolName'> & {
    readonly identity: AcceptedToolIdentity
  },
  descriptor: ProviderStartDescriptor | undefined,
): ProviderStartDescriptor {
  const start = cleanFrozenStart(descriptor, identity.scope)
  // The digest and the catalog binding show which start it was; the other conditions show that
  // this start offered the tool and granted its permission. The model call has to be the same as
  // well.
  const isGranted =
    start.toolCatalogVersion === CATALOG_V2 &&
    start.modelCallRef === identity.modelCallRef &&
    start.toolNames.includes(toolName) &&
    start.actionPermissions.includes(permission) &&
    frozenStartDigest(start) === startDescriptorDigest &&
    sameCanonical(catalogBindingOf(start), catalogBinding)
  return isGranted ? start : fail('IDENTITY_CONFLICT', 'provider query belongs to another start')
}

export const foldOpened: FoldRecord = (state, record, scope, priorRecords, start) => {
  const opened = cleanOpened(queryPayloadValue(record.payload, 'opened', payloadInvalid))
  const { openedAt, preparation } = opened
  // An opening is compared with the scope being folded before it is used to look up a call there.
  if (!sameCanonical(preparation.identity.scope, scope)) {
    fail('IDENTITY_CONFLICT', 'provider query belongs to another run')
  }
  // Up to here the record has only been shown to agree with itself. These two proofs tie it to the
  // events accepted before it and to the start of the run.
  assertSource(state, preparation, priorRecords())
  assertDescriptor(preparation, start)
  const tool = callEntryOf(state, preparation.identity)
  // One call can be opened once: the entry must still be in state 'none', without an opening and
  // without anything that another family has put there.
  const isFree =
    tool.ownerState === 'none' &&
    !OTHER_OWNERS.some((owner) => tool[owner] !== undefined) &&
    tool.queryOpenedV2 === undefined
  // The opening time has to be the time of the record and may equal, but not precede, the creation
  // of the run.
  const isDue = record.occurredAt === openedAt && openedAt >= state.identity!.createdAt
  if (!isFree || !isDue || !isUnanswered(state, tool)) misfit('provider query cannot open here')
  // Both fields are set together, after the last check. A later failure needs the state
  // 'query-opened' as well as the stored opening.
  Object.assign(tool, { ownerState: 'query-opened', queryOpenedV2: opened })
  return true
}

/** What the other families keep in an entry that is theirs. */
export const OTHER_OWNERS = ['ownerVersion', 'ownerPreparation', 'ownerPreparationV2', 'preclaimOutcomeV2'] as const

/**
 * Handed to queryPayloadValue by the folds for openings, failures and pages, so a bad payload is
 * reported in the same way for all three.
 */
export const payloadInvalid = () => fail('INVALID', 'provider query record is invalid')
