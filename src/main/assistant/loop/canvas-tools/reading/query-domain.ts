/*
 * Captures the canvas for one tool call through a series of broker requests: begin, complete, then
 * details and graph facts where the options ask for them, and release at the end. The answer to
 * begin becomes a cleaned inventory, whose entries are given references; the source that comes
 * back for those references is cleaned and matched against the inventory before anything further
 * is requested. The requests carry one shared identity, which ties them to the same capture. A
 * second, separate method asks the canvas to focus on a node that was read.
 */
import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { QueryCaptureRequest } from '#shared/assistant/formats/query-capture.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { QueryCaptureAnswers } from '#shared/assistant/query/capture-answers.ts'
import type { QueryScope } from '#shared/assistant/query/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { givingWay } from '#shared/kit/steps.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { createAssistantCanvasQueryReferencesV2 } from '#main/assistant/context/query-references.ts'
import { cleanQuerySource } from '#main/assistant/context/query-source.ts'
import type { CanvasBroker } from '../broker.ts'
import { type CaptureBegin, cleanInventory, matchInventory } from './capture-inventory.ts'
import { keepCheckedSource } from './rebound-capture.ts'
import type { CaptureOptions, HarnessQueryCapture, HarnessQueryDomain } from './types.ts'

/**
 * Five minutes: a capture read at 1,000,000 expires at 1,300,000.
 */
const LIFETIME_MS = 300_000

type Phase = keyof QueryCaptureAnswers
/**
 * Leaves out the three members that `ask` fills in from the shared identity, so a caller cannot
 * pass a different one by type.
 */
type PhaseRequest<Name extends Phase> = Omit<
  Extract<QueryCaptureRequest, { readonly phase: Name }>['request'],
  'scope' | 'sourceDigest' | 'captureId'
>

/** The run as its own captures name it. */
function queryScopeOf(scope: RunScope): QueryScope {
  // Repeatable for the same scope and id. The word is part of the digested value too, so a project
  // and a canvas with equal ids still differ in more than their prefix.
  const ref = (word: string, id: string) =>
    `${word}-${digest('assistant-main-query-scope-v1', { scope, word, id }).slice(0, 48)}`
  const { workspaceId, projectId, canvasId, threadId, runId } = scope
  return Object.freeze({
    workspaceRef: ref('workspace', workspaceId),
    projectRef: ref('project', projectId),
    canvasRef: ref('canvas', canvasId),
    threadRef: ref('thread', threadId),
    runRef: ref('run', runId),
  })
}

/** Takes one picture of the canvas for one tool call; everything in it is of one moment. */
export function createHarnessQueryDomain({
  scope,
  broker,
  clock = Date.now,
}: {
  readonly scope: RunScope
  readonly broker: Pick<CanvasBroker, 'request'>
  readonly clock?: () => number
}): HarnessQueryDomain {
  async function capture(source: ToolSource, options: CaptureOptions = {}): Promise<HarnessQueryCapture> {
    const { nodeId, signal, detailTargets, graphTargets, forMutation = false } = options
    // A fresh id per capture keeps two captures of the same source apart.
    const identity = { scope, sourceDigest: source.sourceDigest, captureId: `capture-${randomUUID()}` }
    const ask = async <Name extends Phase>(
      phase: Name,
      request: PhaseRequest<Name>,
    ): Promise<QueryCaptureAnswers[Name]> => {
      const payload = { phase, request: { ...identity, ...request } } as unknown as QueryCaptureRequest
      return (await broker.request(source, 'query-capture', payload, signal)) as unknown as QueryCaptureAnswers[Name]
    }

    // Read once and reused, so the begin request, the inventory rules and the source rules share
    // the same two times.
    const readAt = clock()
    const begin: CaptureBegin = {
      ...identity,
      queryScope: queryScopeOf(scope),
      readAt,
      expiresAt: readAt + LIFETIME_MS,
    }
    const { queryScope, expiresAt } = begin
    // Stands before the `try`: if begin fails, no release is sent.
    const opened = await ask('begin', { queryScope, readAt, expiresAt })
    try {
      const { inventory, descriptor, creationContext } = cleanInventory(opened, begin)
      // Yields to the event loop between heavy steps, so a large canvas does not hold up other
      // work in the process.
      await nextTurn()
      const references = createAssistantCanvasQueryReferencesV2(identity)
      // References are made on this side from kind and private id, then sent along for the source
      // to be built with.
      const named = inventory.entries.map((entry) => ({ ...entry, ref: references.ref(entry.kind, entry.privateId) }))
      const shown = await ask('complete', { references: named })
      const rules = { descriptor, references, scope: queryScope, readAt, expiresAt }
      const querySource = await givingWay(cleanQuerySource(shown.source, rules))
      // Must precede `keepCheckedSource`: once kept there, `rebindCapture` reuses the source
      // without cleaning it again.
      matchInventory(querySource, inventory)
      keepCheckedSource(querySource)
      await nextTurn()
      const detail = (id: string) => ask('detail', { nodeRef: references.ref('node', id) })
      const { mediaCatalogFacts, userInteractionRevision } = shown
      const admitted = withoutAbsent<HarnessQueryCapture>({
        inventory,
        descriptor,
        creationContext,
        references: references.exportPrivateState(),
        source: querySource,
        mediaCatalogFacts: mediaCatalogFacts as never,
        userInteractionRevision,
        mutationBinding: forMutation ? creationContext : undefined,
      })

      await nextTurn()
      // Without `graphTargets`, or with none found, the list is empty and no graph facts are
      // requested.
      const targets = graphTargets?.(querySource) ?? []
      const details: NonNullable<HarnessQueryCapture['nodeDetails']>[number][] = []
      // Asked one after another, so the details stay in the order of their targets. The targets
      // are picked from the capture as it stands before details are added.
      for (const id of detailTargets?.(admitted) ?? []) details.push({ nodeId: id, ...(await detail(id)) } as never)
      const facts = targets.length > 0 ? (await ask('graph-facts', { targets })).facts : []
      // Catches a stop that came during the last requests, when an otherwise complete capture
      // would be returned.
      if (signal?.aborted) throw codedError('HARNESS_QUERY_CAPTURE_STOPPED')
      // `nodeDetails` and `graphFacts` appear whenever their option was given, even as empty
      // lists. A reader can so tell "none found" from "not asked".
      return deepFreeze({
        ...admitted,
        ...(nodeId !== undefined && { nodeFacts: (await detail(nodeId)).facts as never }),
        ...(detailTargets && { nodeDetails: details }),
        ...(graphTargets && { graphFacts: facts }),
      })
    } finally {
      // Runs after success and failure alike. It is not awaited and its error is dropped, so it
      // neither delays the result nor hides the original error.
      void ask('release', {}).catch(() => {})
    }
  }

  return Object.freeze<HarnessQueryDomain>({
    capture,
    // Does nothing without a node or an interaction revision. A failing broker request reaches the
    // caller.
    async presentRead(source, { userInteractionRevision }, nodeId) {
      if (nodeId === undefined || userInteractionRevision === undefined) return
      await broker.request(source, 'focus', {
        cueId: `main-read-${source.sourceDigest}`,
        targetNodeIds: [nodeId],
        userInteractionRevision,
        presentation: 'inspect',
      })
    },
  })
}
