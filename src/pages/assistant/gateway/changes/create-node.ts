/*
 * Reads a creation request, checks it against the canvas as it is now, and commits one new node.
 * The order is fixed: the request is checked first, then the canvas binding, then the model
 * configuration, and only then is the node built and placed. Each step has its own refusal reason,
 * and all of them return before the commit. The draft read at the start serves the duplicate
 * check, naming, placement and the commit alike.
 */
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { DraftKind } from '#shared/assistant/plans/draft-command.ts'
import { clean as cleanTableDraft } from '#shared/assistant/plans/table-draft.ts'
import {
  canvasV3AssistantNodeConfigurationDigestFromNodeV1,
  resolveCanvasV3AssistantNodeConfigurationV1,
} from '#shared/assistant/catalogue/node-configuration.ts'
import type { NodeConfigurationRequest } from '#shared/assistant/catalogue/types.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf, trimmedText } from '#shared/kit/values.ts'
import { buildCanvasBinding } from '../capture/canvas-binding.ts'
import type { CanvasCapture } from '../capture/canvas-capture.ts'
import { matchCreationContext } from '../capture/creation-context.ts'
import type { AssistantCanvasHost, TransitionResult } from '../types.ts'
import { commitChange, refuseChange } from './commit-change.ts'
import { buildCreatedNode, placeCreatedNode } from './created-node.ts'

const INVALID = 'assistant-create-node-binding-invalid'
const STALE = 'assistant-create-node-context-stale'
const STALE_CONFIGURATION = 'assistant-create-node-configuration-stale'
const KINDS = ['text', 'image', 'video', 'audio'] as const satisfies readonly DraftKind[]
const IDS = ['actionId', 'canvasTransactionId', 'executionKey', 'nodeIdentity', 'undoTransactionId'] as const
const ACTION_TYPES = ['v2_create_node'] as const

/**
 * An absent value passes. Length is counted in UTF-16 units, ends included: a title of 48 units
 * passes and one of 49 fails.
 */
const isText = (value: unknown, maxLength: number): value is string | undefined =>
  value === undefined || (typeof value === 'string' && value.length <= maxLength)

/** Checked to the last field: the request comes from a message. */
function readRequest(value: unknown) {
  const request = asRecord(value)
  const { binding, configuration, content, creationLayoutPolicy: policy, kind, table: givenTable, title } = request
  // Undefined means that no table was given, null that one was given but could not be cleaned. The
  // next check lets the first through and stops the second.
  const table = givenTable === undefined ? undefined : orNull(() => cleanTableDraft(givenTable))
  // A table travels as a text node and brings its own cells, so content or a configuration beside
  // it makes the request unsound.
  const isTable =
    table === undefined || (table !== null && kind === 'text' && content === undefined && configuration === undefined)
  const isSound =
    isTable &&
    isOneOf(kind, KINDS) &&
    IDS.every((key) => trimmedText(request[key]) !== '') &&
    (policy === undefined || policy === 'typed-flow-v1') &&
    isText(title, 48) &&
    isText(content, 4096)
  if (!isSound) return null
  // The cast leans on the check of the ids above. That check trims, but the ids are passed on as
  // they were given.
  const ids = request as Readonly<Record<(typeof IDS)[number], string>>
  return {
    actionId: ids.actionId,
    canvasTransactionId: ids.canvasTransactionId,
    executionKey: ids.executionKey,
    nodeIdentity: ids.nodeIdentity,
    binding: binding as CreationContext | undefined,
    configuration: configuration as NodeConfigurationRequest | undefined,
    content,
    isConfirmed: request.authorization === 'consumed',
    kind,
    policy: policy as 'typed-flow-v1' | undefined,
    table: table ?? undefined,
    title,
  }
}

/**
 * Makes exactly one node, unless the canvas is no longer the one for which it was planned. What counts as the same canvas
 * is the caller's to say: some prove a creation by the revisions before and after it.
 */
export function runPreparedAssistantNodeCreation(
  host: AssistantCanvasHost,
  capture: CanvasCapture,
  value: unknown,
  isSameCanvas = matchCreationContext,
): TransitionResult {
  // Reads the transaction id from the raw value, because a refusal may be due before the request
  // has been accepted.
  const refuse = (reason: string) => refuseChange(trimmedText(asRecord(value).canvasTransactionId), reason)
  const request = readRequest(value)
  const commit = host.commitAuthorizedSceneDraft
  if (!request || !commit) return refuse(INVALID)

  // Without what the user is typing just now: the commit takes that over, and it must not make the plan look outdated.
  const beforeDraft = host.getDraft()
  const captured = capture(host, host.getAssistantCanvasScope?.()?.workflowScopeKey ?? '')
  const binding = captured && buildCanvasBinding(captured)
  // Without a capture the first comparison fails, which is what allows the assertion on the
  // capture further down. The last condition stops a repeated request: once its node is on the
  // canvas, the same identity is refused as stale.
  const isCurrent =
    binding?.interactionKind === 'idle' &&
    isSameCanvas(binding.creationContext, request.binding) &&
    !beforeDraft.nodes.some(({ id }) => id === request.nodeIdentity)
  if (!isCurrent) return refuse(STALE)

  const { audioModelOptions, imageModelOptions, videoModelOptions } = captured!.mediaCatalogFacts
  // Resolves against the model lists of this capture, not those of the time when the request was
  // written.
  const resolved = resolveCanvasV3AssistantNodeConfigurationV1({
    audioModelOptions,
    imageModelOptions,
    videoModelOptions,
    kind: request.kind,
    ...(request.configuration && { configuration: request.configuration }),
  })
  if (resolved.status === 'rejected') return refuse(resolved.reason)
  // A configuration may still resolve although the choices around it have changed. The digest ties
  // the request to the very snapshot it was made from.
  if (resolved.snapshot.snapshotDigest !== request.binding!.nodeConfigurationSnapshotDigest)
    return refuse(STALE_CONFIGURATION)

  const { content, kind, nodeIdentity, table, title } = request
  const wanted = { kind, nodeIdentity, title, content, table, configuration: resolved.configuration }
  // Building needs the present nodes for the ordinal name, and placing needs the built node for
  // its frame, so the two cannot change places.
  const built = buildCreatedNode(wanted, host, beforeDraft.nodes)
  const node = placeCreatedNode(beforeDraft, built, host, request.policy)
  const label = table ? '表格' : CONTENT_KIND_LABELS[kind]
  // The spread supplies the ids, and the fields after it win. The digest in the evidence is taken
  // from the finished node rather than from the request, so it covers what normalizing made of the
  // settings. Both confirmation flags follow the same value, so a required confirmation is by
  // construction a granted one.
  return commitChange(commit, {
    ...request,
    actionTypes: ACTION_TYPES,
    beforeDraft,
    afterDraft: { ...beforeDraft, nodes: [...beforeDraft.nodes, node] },
    targets: [nodeIdentity],
    createdTargets: [nodeIdentity],
    summary: `已创建${label}节点并完成画布读回核验。`,
    evidence: { assistantCreateNodeConfigurationDigestV1: canvasV3AssistantNodeConfigurationDigestFromNodeV1(node) },
    confirmationGranted: request.isConfirmed,
    requiresConfirmation: request.isConfirmed,
  })
}
