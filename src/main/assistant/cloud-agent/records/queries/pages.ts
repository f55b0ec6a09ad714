/*
 * Seals further pages of a node query from a capture that an earlier read of the same run has
 * sealed. The capture is found by its snapshot digest and rebuilt, the cursors issued so far are
 * gathered, and a session restored from both reads the next page. The fold makes the page again at
 * the record's own time and accepts the record if the two are equal, so the result must depend on
 * nothing but the run's state, the opening, the start and that time.
 */
import { utf8Length } from '#primitives'
import { queryDigest } from '#shared/assistant/query/query-data.ts'
import { restoreCanvasV3AssistantNodeQuerySession } from '#shared/assistant/query/query-session.ts'
import type { QuerySessionState } from '#shared/assistant/query/types.ts'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { atOnce, type Steps } from '#shared/kit/steps.ts'
import { compareCodeUnits } from '#shared/kit/values.ts'
import type { CapturedBundle } from '../../../context/cloud-captures/capture-owner.ts'
import { fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { FoldRecord, ProviderStartDescriptor } from '../../types.ts'
import { bundleIdentity, projections, queryPayloadValue } from '../../wire/verified-queries.ts'
import { callEntryOf } from '../call-entry.ts'
import { frozenStartDigest } from '../frozen-start.ts'
import { cursorsOf, pageRequestOf, rebuildCapture, reconstruct, restoreReferences } from './captures.ts'
import { bindReference, cleanReference, payloadInvalid, referenceFor } from './openings.ts'
import { isNodeQuery } from './preparation.ts'
import {
  allReads,
  assertUnsealed,
  type CaptureSeal,
  isCaptureSeal,
  isPageSeal,
  type OpenedRead,
  PAGE_SEAL,
  type PageSeal,
  type QueryCursors,
  type ReadRecords,
  readRecordsOf,
  type RunView,
  type SealedReference,
} from './read-records.ts'

// A query may read on in what an earlier one captured. It captures nothing itself, and gets no more time than that one had.

export const PAGE_KIND = 'provider-process-tool-query-page-sealed-v2'

/**
 * Bounds the distinct cursors of one capture, across its first seal and all later pages.
 */
const MAX_CURSORS = 10_000
const SESSION_SCHEMA = 'canvas-v3-assistant-query-session-v1'

type Start = ProviderStartDescriptor | undefined
/**
 * A read whose seal is known to be that of a capture, so its chunks can be rebuilt without further
 * checks on the kind of seal.
 */
type CapturedRead = ReadRecords & { readonly opened: OpenedRead; readonly sealed: CaptureSeal }

export interface QuerySourceOfRead {
  readonly sourceReference: SealedReference
  readonly bundle: CapturedBundle
  /** All that the capture's pages have issued so far. */
  readonly cursors: QueryCursors
}

export const sealedReferenceOf = ({
  reference,
  sealedDigest,
}: Pick<CaptureSeal, 'reference' | 'sealedDigest'>): SealedReference => ({ ...reference, sealedDigest })

/**
 * Page seals are left out, as a page holds no chunks of its own and cannot serve as a source.
 */
const capturesIn = (state: RunView): readonly CapturedRead[] =>
  allReads(state).filter((read): read is CapturedRead => isCaptureSeal(read.sealed))

/** A journal of cursors: each stands for one place, however often it was issued. */
export function collectCursors<Cursor extends { readonly cursor: string }>(
  issued: readonly Cursor[],
): readonly Cursor[] {
  const known = new Map<string, Cursor>()
  for (const entry of issued) {
    const held = known.get(entry.cursor)
    // Two rules in one test: a known cursor has to stand for the same place, and a new one has to
    // fit under the limit. With 10,000 known, repeating one of them passes while a further new one
    // is refused.
    if (held ? !sameCanonical(held, entry) : known.size >= MAX_CURSORS)
      misfit('provider query cursor changed its place')
    if (!held) known.set(entry.cursor, entry)
  }
  return [...known.values()]
}

/**
 * The same search without pauses, for callers that are not run in steps themselves.
 */
export const findSource = (state: RunView, opened: OpenedRead, start: Start): QuerySourceOfRead =>
  atOnce(findSourceInSteps(state, opened, start))

/** The one capture that the read names. Of two with the same digest neither is taken: the newer would lend its time. */
export function* findSourceInSteps(
  state: RunView,
  { preparation }: OpenedRead,
  start: Start,
): Steps<QuerySourceOfRead> {
  const { identity, request } = preparation
  const { snapshotDigest } = request
  // Without a snapshot digest the request asks for a fresh capture, so there is nothing to read on
  // in.
  if (snapshotDigest === undefined) return fail('IDENTITY_CONFLICT', 'provider query names no earlier capture')
  const [source, ...others] = capturesIn(state).filter(({ sealed }) => sealed.page.snapshotDigest === snapshotDigest)
  // None and several are answered alike. The lifetime plays no part in the choice; makePage checks
  // it afterwards.
  if (!source || others.length > 0) {
    return fail('QUERY_SOURCE_UNAVAILABLE', 'no single query of this run has captured this snapshot')
  }
  const sourceReference = sealedReferenceOf(source.sealed)
  if (!sameCanonical(sourceReference.scope, identity.scope)) {
    fail('IDENTITY_CONFLICT', 'captured canvas belongs to another run')
  }
  const bundle = yield* rebuildCapture(source.chunks, source.opened, start)
  // Pages are matched by the full sealed reference of their capture, so cursors that came from
  // another capture are not mixed in.
  const pages = allReads(state).flatMap(({ sealed }) =>
    isPageSeal(sealed) && sameCanonical(sealed.sourceReference, sourceReference) ? [sealed] : [],
  )
  const issued = [source.sealed, ...pages].flatMap(({ cursors }) => cursors)
  // Sorting removes the order of issue, so the session digest and the page key below do not depend
  // on it.
  const cursors = collectCursors(issued).toSorted((a, b) => compareCodeUnits(a.cursor, b.cursor))
  return { sourceReference, bundle, cursors }
}

/**
 * The session keeps one source for all its places, so the snapshot digest is taken off each cursor
 * once it has been found equal to that source's.
 */
function restoreSession({ source }: CapturedBundle, cursors: QueryCursors): QuerySessionState {
  const places = cursors.map(({ snapshotDigest, ...place }) =>
    snapshotDigest === source.snapshotDigest ? place : misfit('provider query cursor belongs to another snapshot'),
  )
  const state = { schema: SESSION_SCHEMA, source, cursors: places } as const
  return { ...state, stateDigest: queryDigest('canvas-query-private-session-v1', state) }
}

export function makePage(state: RunView, opened: OpenedRead, start: Start, sealedAt: number): PageSeal {
  const { preparation } = opened
  if (!isNodeQuery(preparation)) return fail('IDENTITY_CONFLICT', 'details are no page of a query')
  const { bundle, cursors, sourceReference } = findSource(state, opened, start)
  // The key covers everything the page is made from, including the time of sealing, so a known
  // page is returned just for equal inputs. The same page sealed a moment later is worked out
  // anew.
  const key = digest('assistant-query-durable-page-verification-v2', {
    sourceReference,
    bundleIdentity: bundleIdentity(bundle) ?? bundle,
    cursors,
    opened,
    start: frozenStartDigest(start!),
    sealedAt: safeTime(sealedAt),
  })
  const known = projections.get(key) as PageSeal | undefined
  // A hit skips the lifetime check below, which the seal passed before it was kept under this key.
  if (known) return known
  const references = restoreReferences(bundle)
  const session = restoreCanvasV3AssistantNodeQuerySession(restoreSession(bundle, cursors), references)
  const page = session.read(pageRequestOf(bundle, preparation), bundle.source.binding)
  // The seal lists the cursors that this page adds. If places a and b are known and the page
  // yields b and c, only c is kept; findSourceInSteps joins the lists again.
  const issued = cursorsOf(page, references).filter(({ cursor }) => !cursors.some((held) => held.cursor === cursor))
  // The end is exclusive: with expiresAt at 9000, sealing at 8999 passes and at 9000 does not. The
  // limit comes from the capture, so reading on does not extend it.
  const isInTime = sealedAt >= opened.openedAt && sealedAt >= bundle.readAt && sealedAt < bundle.expiresAt
  if (!isInTime) misfit('provider query page is sealed outside the lifetime of its capture')
  // Names both the opening that asked for the page and the sealed capture that answered it.
  const body = { schema: PAGE_SEAL, reference: referenceFor(opened), sourceReference, page, cursors: issued, sealedAt }
  const seal = deepFreeze({ ...body, sealedDigest: digest(PAGE_SEAL, body) }) as PageSeal
  return projections.set(key, seal, 2 * utf8Length(canonicalJson(seal)))
}

/** What a sealed read was answered from. */
export function bundleFor(state: RunView, { chunks, opened, sealed }: ReadRecords, start: Start): CapturedBundle {
  // A read that is unsealed or sealed by its own capture is rebuilt from its own chunks, and needs
  // its opening for that.
  if (!sealed || isCaptureSeal(sealed)) return reconstruct(chunks, opened!, start)
  // A page points at its capture by the full sealed reference, so here the snapshot digest is not
  // searched again. Exactly one capture has to answer to it.
  const [source, ...others] = capturesIn(state).filter((read) =>
    sameCanonical(sealedReferenceOf(read.sealed), sealed.sourceReference),
  )
  if (!source || others.length > 0) return misfit('provider query lost its capture')
  return reconstruct(source.chunks, source.opened, start)
}

function* foldPage(...[state, { occurredAt, payload }, , , start]: Parameters<FoldRecord>): Steps<true> {
  // The cast proves nothing about the payload. Its reference is cleaned on the next line, and the
  // rest is settled by comparing it with the page made below.
  const sealed = queryPayloadValue(payload, 'sealed', payloadInvalid) as PageSeal
  const reference = cleanReference(sealed?.reference)
  const tool = callEntryOf(state, reference)
  const opened = assertUnsealed(state, tool)
  // A read that has stored chunks is capturing for itself and cannot be answered from an earlier
  // capture as well.
  if (readRecordsOf(tool).chunks.length > 0) misfit('provider query has a capture of its own')
  bindReference(reference, opened)
  // Goes through the search and the rebuilding in steps, and fails here if the source is missing
  // or not unique. The result is not kept, as makePage looks the source up itself.
  yield* findSourceInSteps(state, opened, start)
  // The record's time is used as the time of sealing, so a seal that claims another time differs
  // from the one made here.
  const made = makePage(state, opened, start, occurredAt)
  if (!sameCanonical(made, sealed)) misfit('provider query page differs from its capture')
  // The state keeps the page that was worked out here, not the one from the payload, and the seal
  // and the owner state change together.
  Object.assign(tool, { querySealedV2: made, ownerState: 'query-sealed' })
  return true
}

export const PAGE_RECORDS = { [PAGE_KIND]: foldPage } as const
