/*
 * Turns references that come back from the model into canvas objects: nodes, groups, graph
 * objects, tables and page cursors. It searches the completed calls in the journal state for the
 * one that published the reference, then proves that call again before giving out what it bound. A
 * read is proven by computing its outcome anew, a change by the verifier that was passed in. Nodes
 * have further places to be looked up when no call published them directly. Proofs are not
 * remembered between requests, and a reference that cannot be resolved or proven ends in a coded
 * error.
 */
import type { GraphObjectKind, ResolvedGraphTarget } from '#shared/assistant/plans/graph-objects.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { unique } from '#shared/kit/values.ts'
import { verifyRetainedDraftResult } from '#main/assistant/records/canvas-plans/created-draft.ts'
import { DRAFT_TOOL } from '#main/assistant/records/canvas-plans/create-draft-plan.ts'
import type { HarnessJournalState, HarnessToolCallState } from '#main/assistant/records/journal/types.ts'
import {
  cleanSource as cleanNativeSource,
  outcome as nativeOutcome,
  receiptOf,
} from '#main/assistant/records/media/native-read.ts'
import type { ExecutionReference } from '#main/assistant/records/runs/types.ts'
import type {
  HarnessToolCall,
  HarnessToolOutcome,
  HarnessToolPreparation,
} from '#main/assistant/records/tools/types.ts'
import type { HarnessToolSource } from '../../kernel/tool-source.ts'
import {
  resolveUserGroupReference,
  resolveUserTextReference,
  type UserReferenceStore,
} from '../../media/user-reference-targets.ts'
import type { MediaSourceMethods } from '#main/assistant/records/harness/media-methods.ts'
import { type PublishedObjects, publishedBy, publishedNodeReference, snapshotOfRead } from './known-nodes.ts'
import { type ReadFlags, readSchemaOf } from './read-flags.ts'
import type {
  DetailPage,
  DetailRead,
  FindPage,
  NodeReadSnapshot,
  ReferenceResolvers,
  ResolvedNode,
  RetainedCapture,
  TableReferences,
} from './types.ts'

export const READ_NODE = 'canvas_read_node'
export const FIND_NODES = 'canvas_find_nodes'

export interface ResolverOptions {
  readonly scope: RunScope
  readonly flags: ReadFlags
  readonly sourceReader: HarnessToolSource
  readonly runtimeStore: UserReferenceStore & {
    readonly runStore: UserReferenceStore['runStore'] & Pick<MediaSourceMethods, 'readHarnessMediaSources'>
  }
  /** A retained read's outcome, computed again from its call. */
  readonly verifyRead: (
    call: HarnessToolCall,
    prepared: HarnessToolPreparation,
    source: ToolSource,
  ) => HarnessToolOutcome
  /** Whether a recorded change was proven. */
  readonly verifyMutation?: (
    plan: unknown,
    result: HarnessToolOutcome,
    references: readonly ExecutionReference[],
  ) => boolean | Promise<boolean>
  /** Nodes that a generation or an extraction has left: transcripts and frames. */
  readonly resolveOutput?: (state: HarnessJournalState, nodeRef: string) => Promise<ResolvedNode | null>
}

/** The page that issued a cursor, with as much of its capture as the next page needs. */
export interface Continuation {
  /**
   * For a page of a single node this is cut down to the inventory and that node's proof; other
   * pages keep their capture whole.
   */
  readonly capture: RetainedCapture
  readonly prior: NodeReadSnapshot['page']
}

export interface ReferenceResolver extends ReferenceResolvers {
  /**
   * With `mayBeUsers` set, a reference that no other lookup knows may still be one to the user's
   * own text. `resolveNode` passes false.
   */
  readonly resolveNodeFor: (
    state: HarnessJournalState,
    nodeRef: string,
    mayBeUsers: boolean,
  ) => Promise<ResolvedNode & { readonly userTextReference?: true }>
  readonly resolveCursor: (state: HarnessJournalState, cursor: string, toolName: string) => Promise<Continuation>
  readonly resolveGroup: (state: HarnessJournalState, ref: string) => Promise<{ readonly id: string }>
}

type Reason =
  | 'HARNESS_QUERY_REFERENCE_UNAVAILABLE'
  | 'MAIN_GRAPH_REFERENCE_UNAVAILABLE'
  | 'HARNESS_TABLE_REFERENCES_UNAVAILABLE'
  | 'HARNESS_TABLE_REFERENCES_CHANGED'

function fail(reason: Reason): never {
  throw codedError(reason)
}
/**
 * Treats an absent value and null as equal, so a member that was dropped in storage compares like
 * one set to null.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

/** The reads of single nodes behind a page: its own, or those that a search has brought along. */
function detailsOf(page: NodeReadSnapshot['page']): readonly DetailRead[] {
  // A search page with details gives those, a page with its own `nodeProof` gives itself, and any
  // other page gives an empty list.
  const { details } = page as FindPage
  if (details) return details
  return 'nodeProof' in page ? [page] : []
}

/**
 * Keeps the order of the journal's record, on which the `findLast` searches below rely to prefer
 * the later call.
 */
const completedOf = ({ toolCalls }: HarnessJournalState): readonly HarnessToolCallState[] =>
  Object.values(toolCalls).filter(({ result }) => result?.status === 'completed')

export function createReferenceResolver(options: ResolverOptions): ReferenceResolver {
  const { scope, flags, sourceReader, runtimeStore, verifyRead, verifyMutation, resolveOutput } = options
  const readSchema = readSchemaOf(flags)
  const readOf = (record: HarnessToolCallState) => snapshotOfRead(record, readSchema)
  // Fetched for each proof that needs it. A run that is not found counts as having no references.
  const referencesOfRun = async () => (await runtimeStore.runStore.getRun({ scope }))?.executionTruthRefs ?? []

  // Brings together what lies in three places: the call in a turn's response, its preparation and
  // result under `toolCalls`, and its source from the reader. If one of the first two is missing,
  // or the call did not complete, the given reason is thrown.
  async function callOf({ turns, toolCalls }: HarnessJournalState, callId: string, reason: Reason) {
    // The turn is needed for more than the call: its id is part of the key for the source.
    const turn = turns.find(({ response }) => response?.toolCalls.some(({ id }) => id === callId))
    const call = turn?.response!.toolCalls.find(({ id }) => id === callId)
    const { prepared, result } = toolCalls[callId] ?? {}
    if (!turn || !call || !prepared || result?.status !== 'completed') return fail(reason)
    const source = await sourceReader.readOutcome({ scope, localTurnId: turn.id, toolCallId: callId })
    return { call, prepared, result, source }
  }

  /** A node's original was shown, exactly as the run keeps it. */
  async function isNativeRead(prepared: HarnessToolPreparation, result: HarnessToolOutcome, source: ToolSource) {
    const { sources } = (await runtimeStore.runStore.readHarnessMediaSources({ scope })).state
    const medium = cleanNativeSource(sources[prepared.nativeSourceId as string])
    // All four comparisons must hold: receipt text, source, receipt reference and the outcome
    // built again from the kept medium. A journal record that differs in one of them proves
    // nothing.
    return (
      medium.readReceiptJson === canonicalJson(prepared.nativeReadReceipt ?? null) &&
      same(receiptOf(medium).source, source) &&
      prepared.executionRef === medium.origin.readReceiptRef &&
      same(nativeOutcome(medium), result)
    )
  }

  /** Whoever published a reference is proven anew each time. */
  async function checkCall(state: HarnessJournalState, callId: string): Promise<void> {
    const unavailable = 'HARNESS_QUERY_REFERENCE_UNAVAILABLE'
    const isProven = async () => {
      const { call, prepared, result, source } = await callOf(state, callId, unavailable)
      const isRead = readOf(state.toolCalls[callId]!) !== undefined
      // A mismatch ends the proof. A match does not yet finish it, since the same result may also
      // publish a node binding that the recomputed page does not cover.
      if (isRead && !same(verifyRead(call, prepared, source), result)) return false
      if (!(result as unknown as PublishedObjects).nodeBinding) return true
      // A node read that went on to show the original is held against the run's media sources.
      if (flags.nativeMediaReads && call.name === READ_NODE && prepared.nativeSourceId !== undefined) {
        return isNativeRead(prepared, result, source)
      }
      // Any other call with a node binding has to be a draft whose result agrees with its plan and
      // the run's references.
      return call.name === DRAFT_TOOL && verifyRetainedDraftResult(prepared.plan, result, await referencesOfRun())
    }
    // An error inside the proof, such as a source that cannot be read, counts as not proven, so
    // callers meet one code for all causes.
    if (!(await isProven().catch(() => false))) fail(unavailable)
  }

  async function checkChange(state: HarnessJournalState, callId: string): Promise<void> {
    const isProven = async () => {
      const { prepared, result, source } = await callOf(state, callId, 'MAIN_GRAPH_REFERENCE_UNAVAILABLE')
      const { plan } = prepared as { readonly plan?: { readonly source?: unknown } }
      // The plan must stem from the very source of its call. Without a `verifyMutation` the second
      // part is undefined rather than true, so references published by changes cannot be resolved.
      return same(plan?.source, source) && (await verifyMutation?.(plan, result, await referencesOfRun())) === true
    }
    if (!(await isProven().catch(() => false))) fail('MAIN_GRAPH_REFERENCE_UNAVAILABLE')
  }

  // Tries four places in turn: bindings published by completed calls, known graph references,
  // generated or extracted outputs, and last the user's text. The first match decides.
  async function resolveNodeFor(state: HarnessJournalState, nodeRef: string, mayBeUsers: boolean) {
    const bindingIn = (record: HarnessToolCallState) =>
      readOf(record)?.page.nodeBindings.find((binding) => binding.nodeRef === nodeRef)
    // A reference may have been published several times; the latest call wins, be it through a
    // page or through its result.
    const record = completedOf(state).findLast(
      (candidate) => bindingIn(candidate) || publishedBy(candidate).nodeBinding?.nodeRef === nodeRef,
    )
    if (record) {
      // Throws if the proof fails. There is no falling back to an older call or to the later
      // places.
      await checkCall(state, record.callId)
      const published = publishedBy(record).nodeBinding as
        | (PublishedObjects['nodeBinding'] & Pick<ResolvedNode, 'layoutOrigin' | 'dataDigest'>)
        | undefined
      const { layoutOrigin, dataDigest, nodeIdentity = '' } = published ?? {}
      // The page's own binding goes first. The published identity and data digest step in when the
      // page has none, while a layout origin is added in both cases.
      const binding = bindingIn(record) ?? { nodeId: nodeIdentity, ...(dataDigest && { dataDigest }) }
      return { ...binding, ...(layoutOrigin && { layoutOrigin }) }
    }
    const known = flags.knownGraphNodeReferences && publishedNodeReference(state, nodeRef, readSchema)
    if (known) {
      // A reference that came from a change needs the check for changes; one from a read needs the
      // other.
      if (known.graphResult) await checkChange(state, known.record.callId)
      else await checkCall(state, known.record.callId)
      return { nodeId: known.target.id }
    }
    // With no `resolveOutput`, or with null from it, the search moves on to the user's references.
    const output = await resolveOutput?.(state, nodeRef)
    if (output) return output
    if (!mayBeUsers || !flags.userTextReferences) return fail('HARNESS_QUERY_REFERENCE_UNAVAILABLE')
    const { userGroupReferences: groupReferences } = flags
    return resolveUserTextReference({ runtimeStore, scope, ref: nodeRef, groupReferences })
  }

  async function resolveCursor(state: HarnessJournalState, cursor: string, toolName: string): Promise<Continuation> {
    const issuers = completedOf(state).flatMap((record) => {
      const snapshot = readOf(record)
      if (!snapshot) return []
      const { page, source } = snapshot
      // With `queryContent`, a search may carry node reads along, each with a cursor of its own. A
      // node read can then continue a page that `canvas_find_nodes` issued, so the tool name is
      // not compared in that case.
      const pages = flags.queryContent && toolName === READ_NODE ? detailsOf(page) : [page]
      const isOfTool = source.toolName === toolName || (flags.queryContent && toolName === READ_NODE)
      const issuer = isOfTool ? pages.find(({ nextCursor }) => nextCursor === cursor) : undefined
      return issuer ? [{ record, snapshot, issuer }] : []
    })
    // Exactly one call may have issued the cursor. Two calls with the same cursor would leave open
    // which capture to continue, so that fails like an unknown one.
    const [found, ...others] = issuers
    if (!found || others.length > 0) return fail('HARNESS_QUERY_REFERENCE_UNAVAILABLE')
    await checkCall(state, found.record.callId)
    const { issuer: prior, snapshot } = found
    const { capture } = snapshot
    // The next page of a single node needs just the proof of that node, so the rest of the capture
    // is left out.
    return 'nodeProof' in prior
      ? { prior, capture: { inventory: capture.inventory, nodeReadProof: prior.nodeProof } }
      : { prior, capture }
  }

  /** `checked` holds the calls that were proven for the same list of references. */
  async function resolveObject(
    state: HarnessJournalState,
    ref: string,
    kind: GraphObjectKind,
    checked: Set<string>,
  ): Promise<ResolvedGraphTarget | null> {
    const once = async (callId: string, check: typeof checkCall) => {
      if (checked.has(callId)) return
      await check(state, callId)
      // Added after the check has passed, so a call whose proof failed is never counted as proven.
      checked.add(callId)
    }
    if (!flags.graphReferences) return fail('MAIN_GRAPH_REFERENCE_UNAVAILABLE')
    // For nodes this branch is final: when nothing is known it returns null without looking
    // through the bindings below.
    if (kind === 'node' && flags.knownGraphNodeReferences) {
      const known = publishedNodeReference(state, ref, readSchema)
      if (!known) return null
      await once(known.record.callId, known.graphResult ? checkChange : checkCall)
      return known.target
    }
    const bindingsOf = (record: HarnessToolCallState) => {
      const { graphBindings } = publishedBy(record)
      const page = readOf(record)?.page
      // Bindings in the result go before those on the page. A record with neither gives an empty
      // list and so does not match.
      return graphBindings ?? (page && 'objectBindings' in page ? page.objectBindings : [])
    }
    const bindingIn = (record: HarnessToolCallState) =>
      bindingsOf(record).find((binding) => binding.ref === ref && binding.kind === kind)
    // Null means that nobody published the reference, which callers may answer with another
    // lookup. A failed proof throws instead.
    const record = completedOf(state).findLast((candidate) => bindingIn(candidate) !== undefined)
    if (!record) return null
    // Follows the same preference as `bindingsOf`, so the check fits the place the binding was
    // taken from.
    await once(record.callId, publishedBy(record).graphBindings ? checkChange : checkCall)
    return { ...bindingIn(record)!, sourceCallId: record.callId }
  }

  /** Groups what was seen of one table by the moment at which it was seen. */
  async function tablesOf(state: HarnessJournalState, nodeId: string): Promise<readonly TableReferences[]> {
    const groups = new Map<string, TableReferences>()
    for (const record of completedOf(state)) {
      const snapshot = readOf(record)
      const isReader =
        snapshot?.source.toolName === READ_NODE || (flags.queryContent && snapshot?.source.toolName === FIND_NODES)
      if (!snapshot || !isReader) continue
      // A search can show the same table in several details, so one record may add more than one
      // part.
      const tables = detailsOf(snapshot.page)
        .map((read: DetailPage) => read.tableBindings)
        .filter((table) => table?.nodeId === nodeId)
      if (tables.length === 0) continue
      // Proven after the filter, so calls that never showed this table cost no proof.
      await checkCall(state, record.callId)
      for (const table of tables) {
        const { captureId, nodeDigest, factsDigest } = table!
        // The first part seen sets the digests of the group; its entries start empty and are
        // filled by the loop below.
        const group = groups.get(captureId) ?? { ...table!, entries: [], sourceCalls: [] }
        const isSame = group.nodeDigest === nodeDigest && group.factsDigest === factsDigest
        const entries = [...group.entries]
        for (const entry of table!.entries) {
          const held = entries.find(({ ref }) => ref === entry.ref)
          // Within one capture the table cannot have changed. An entry arriving under other
          // digests, or a known ref with other content, stops the whole lookup.
          if (!isSame || (held && !same(held, entry))) fail('HARNESS_TABLE_REFERENCES_CHANGED')
          if (!held) entries.push(entry)
        }
        // If one call showed r1 and r2 and a second r2 and r3 of the same capture, the group ends
        // with r1, r2, r3 and both call ids.
        groups.set(captureId, { ...group, entries, sourceCalls: unique([...group.sourceCalls, record.callId]) })
      }
    }
    // Ordered by when a capture was first met; adding to a group later does not move it.
    return [...groups.values()]
  }

  return Object.freeze<ReferenceResolver>({
    resolveNodeFor,
    resolveCursor,
    resolveNode: (state, nodeRef) => resolveNodeFor(state, nodeRef, false),
    resolveGraphObject: async (state, ref, kind) =>
      (await resolveObject(state, ref, kind, new Set())) ?? fail('MAIN_GRAPH_REFERENCE_UNAVAILABLE'),
    async resolveGraphObjects(state, requested) {
      // Shared across the list, so ten references published by one call cost one proof. Targets
      // keep the order of the request, and a single unresolved one fails them all.
      const checked = new Set<string>()
      const targets: ResolvedGraphTarget[] = []
      for (const { ref, kind } of requested) {
        targets.push((await resolveObject(state, ref, kind, checked)) ?? fail('MAIN_GRAPH_REFERENCE_UNAVAILABLE'))
      }
      return targets
    },
    async resolveGroup(state, ref) {
      const known = await resolveObject(state, ref, 'group', new Set())
      // The user's groups are tried when no call published the reference, not when a proof failed.
      if (known) return known
      if (!flags.userGroupReferences) return fail('MAIN_GRAPH_REFERENCE_UNAVAILABLE')
      return resolveUserGroupReference({ runtimeStore, scope, ref })
    },
    async resolveTable(state, nodeRef, refs) {
      if (!flags.tableReferences) return fail('HARNESS_TABLE_REFERENCES_UNAVAILABLE')
      const { nodeId } = await resolveNodeFor(state, nodeRef, false)
      // All refs must lie in the same capture. One ref from an earlier capture and one from a
      // later match no group, unless some capture holds both.
      const groups = (await tablesOf(state, nodeId)).filter(({ entries }) =>
        refs.every((ref) => entries.some((entry) => entry.ref === ref)),
      )
      // A ref found in two captures is ambiguous and fails. With no refs every group passes the
      // filter, and the last one, from the capture first met most recently, is taken. No group at
      // all fails too.
      const isOne = groups.length === 1 || (groups.length > 1 && refs.length === 0)
      return isOne ? groups.at(-1)! : fail('HARNESS_TABLE_REFERENCES_UNAVAILABLE')
    },
  })
}
