/*
 * Reads the quick actions offered to the user, the thread commands they may carry, and the
 * bindings to sources, all from untyped data. Commands and bindings are taken whole or refused,
 * since they point at exact things by id. An action is more lenient: its texts are cut to length,
 * and a command that fails its check is left out while the action stays. The list readers drop bad
 * entries first and then apply their limit.
 */
import { asList, asRecord, choiceOr, isOneOf, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import { choice } from '../draft/fields.ts'
import { identifier, objectId, shortText, wholeNumber } from './readers.ts'
import type { QuickAction, ReadScope, SourceBinding, ThreadCommand } from './types.ts'

const MAX_QUICK_ACTIONS = 12
const MAX_ANSWER_LENGTH = 500
export const MAX_SOURCES = 8
export const READ_SCOPES: readonly ReadScope[] = [
  'bounded-excerpt',
  'full-available-content',
  'preview-only',
  'unavailable',
]

const TARGET_KEYS = ['workspaceId', 'projectId', 'canvasId', 'threadId', 'runId'] as const
/** What each command names besides its run. */
const COMMAND_KEYS = {
  clarify: ['clarificationId', 'workflowScopeKey'],
  undo: ['actionId', 'executionKey', 'canvasTransactionId'],
  confirm: ['actionId', 'confirmationId', 'actionDigest'],
  reject: ['actionId', 'confirmationId', 'actionDigest'],
} as const

export function normalizeThreadCommand(value: unknown): ThreadCommand | undefined {
  const command = asRecord(value)
  const kind = choice(command.kind, ['clarify', 'undo', 'confirm', 'reject'])
  if (!kind) return undefined
  // Collects the five shared ids and those of the kind, so a 'clarify' needs seven and a 'confirm'
  // eight. One that is absent or malformed refuses the command, because a partly named target
  // could reach the wrong run.
  const ids = [...TARGET_KEYS, ...COMMAND_KEYS[kind]].map((key) => [key, identifier(command[key])] as const)
  if (ids.some(([, id]) => id === undefined)) return undefined
  const named = { kind, ...Object.fromEntries(ids) }
  if (kind !== 'clarify') return named as ThreadCommand

  const answer = trimmedText(command.answer)
  const optionId = identifier(command.optionId)
  const planRevision = wholeNumber(command.planRevision, 1)
  // An answer over 500 characters is refused, not cut, as a shortened answer could say something
  // else. The option is optional only when undefined: a null or malformed optionId counts as given
  // and refuses the command.
  const isValid =
    answer !== '' &&
    answer.length <= MAX_ANSWER_LENGTH &&
    planRevision !== undefined &&
    (command.optionId === undefined || optionId !== undefined)
  return isValid ? (withoutAbsent({ ...named, answer, optionId, planRevision }) as ThreadCommand) : undefined
}

export function normalizeQuickAction(value: unknown): QuickAction | undefined {
  const action = asRecord(value)
  const [id, label, message] = [shortText(action.id, 120), shortText(action.label, 80), shortText(action.message, 240)]
  // Cutting comes before this check, so a message of 300 characters passes as its first 240, while
  // a blank one drops the action.
  if (!id || !label || !message) return undefined
  return withoutAbsent<QuickAction>({
    id,
    label,
    message,
    kind: choiceOr(action.kind, ['cancel', 'confirm', 'select-node', 'undo', 'command'], 'command'),
    nodeId: objectId(action.nodeId, 120),
    status: choice(action.status, ['available', 'disabled', 'submitted']),
    summary: shortText(action.summary, 240),
    threadCommand: normalizeThreadCommand(action.threadCommand),
  })
}

export const readQuickActions = (value: unknown): QuickAction[] =>
  asList(value)
    .flatMap((action) => normalizeQuickAction(action) ?? [])
    .slice(0, MAX_QUICK_ACTIONS)

function normalizeSourceBinding(value: unknown): SourceBinding | undefined {
  const binding = asRecord(value)
  const { readScope, excerptCharacterCount: count } = binding
  const deliveryProofId = identifier(binding.deliveryProofId, 120)
  const sourceId = objectId(binding.sourceId, 160)
  const sourceReceiptId = identifier(binding.sourceReceiptId, 160)
  const sourceVersionMarker = identifier(binding.sourceVersionMarker, 120)
  if (!deliveryProofId || !sourceId || !sourceReceiptId || !sourceVersionMarker) return undefined
  // An unknown scope refuses the binding; no default is put in, since that would state how much of
  // the source was read without grounds.
  if (!isOneOf(readScope, READ_SCOPES)) return undefined
  // The character count is made whole and not negative: 12.9 becomes 12 and -3 becomes 0. Anything
  // that is not a finite number is left out without refusing the binding.
  return withoutAbsent<SourceBinding>({
    deliveryProofId,
    sourceId,
    sourceReceiptId,
    sourceVersionMarker,
    readScope,
    excerptCharacterCount: Number.isFinite(count) ? Math.max(0, Math.trunc(count as number)) : undefined,
  })
}

export const normalizeSourceBindings = (value: unknown): SourceBinding[] =>
  asList(value)
    .flatMap((binding) => normalizeSourceBinding(binding) ?? [])
    .slice(0, MAX_SOURCES)

export const readSourceNodeIds = (value: unknown): string[] =>
  asList(value)
    .flatMap((id) => objectId(id, 160) ?? [])
    .slice(0, MAX_SOURCES)
