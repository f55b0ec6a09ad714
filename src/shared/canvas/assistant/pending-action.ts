/*
 * Turns a stored or received pending action of unknown shape into a typed one, or into undefined
 * when a required part is unusable. The main normalizer checks the required fields first, then the
 * actions or the option menu, and last fills in the id, execution key, status and goal. Optional
 * parts that fail their reader are left out and do not reject the whole record.
 */
import { asList, asRecord, choiceOr, withoutAbsent } from '#shared/kit/values.ts'
import { choice, filled, positive } from '../draft/fields.ts'
import { readCanvasActions } from './canvas-actions.ts'
import { derivedPendingId, fallbackExecutionKey } from './proposal-identity.ts'
import { normalizeSourceBindings, readQuickActions, readSourceNodeIds } from './quick-actions.ts'
import { identifier, shortText } from './readers.ts'
import type { PendingAction, PendingActionOption } from './types.ts'

const MAX_OPTIONS = 8
const STATUSES = ['waiting-confirmation', 'authorized', 'executing', 'verified', 'blocked', 'cancelled'] as const

/**
 * An option without a label, a message or at least one readable action becomes undefined. The
 * caller keeps that hole for a moment to detect a damaged menu.
 */
function normalizeOption(value: unknown): PendingActionOption | undefined {
  const option = asRecord(value)
  const [label, message] = [shortText(option.label, 120), shortText(option.message, 240)]
  const actions = readCanvasActions(option.actions)
  if (!label || !message || actions.length === 0) return undefined
  return withoutAbsent({ label, message, actions, sourceUserMessage: shortText(option.sourceUserMessage, 360) })
}

export function normalizePendingAction(value: unknown): PendingAction | undefined {
  const pending = asRecord(value)
  const createdAt = positive(pending.createdAt)
  const kind = choice(pending.kind, ['target', 'plan'])
  const selector = shortText(pending.selector, 120)
  const quickActions = readQuickActions(pending.quickActions)
  if (!createdAt || !kind || !selector || quickActions.length === 0) return undefined

  const actions = readCanvasActions(pending.actions)
  // The cut to eight comes before validation, so a ninth option is dropped without counting as
  // lost. With eight options of which one is unreadable, 7 of 8 remain and a plan is refused.
  const options = asList(pending.options).slice(0, MAX_OPTIONS).map(normalizeOption)
  const validOptions = options.filter((option) => option !== undefined)
  // A menu that lost one of its choices would offer something else than was proposed.
  const isUsable = kind === 'target' ? actions.length > 0 : options.length > 0 && validOptions.length === options.length
  if (!isUsable) return undefined

  // The id must be settled before the record is built, because the fallback execution key hashes
  // it together with the parent step.
  const id = identifier(pending.id) ?? derivedPendingId(createdAt, selector)
  const parentWorkflowStepId = identifier(pending.parentWorkflowStepId, 80)
  // An expiry at or before creation is dropped further down: created at 1000 with expiry 900
  // leaves no expiry, and the proposal then never counts as past.
  const expiresAt = positive(pending.expiresAt)
  const sourceUserMessage = shortText(pending.sourceUserMessage, 360)
  return withoutAbsent<PendingAction>({
    id,
    kind,
    actions: filled(actions),
    options: filled(validOptions),
    selector,
    quickActions,
    executionKey: identifier(pending.executionKey) ?? fallbackExecutionKey(id, parentWorkflowStepId),
    status: choiceOr(pending.status, STATUSES, 'waiting-confirmation'),
    canonicalGoal: shortText(pending.canonicalGoal, 360) ?? sourceUserMessage,
    sourceUserMessage,
    summary: shortText(pending.summary, 360),
    parentWorkflowStepId,
    sourceBindings: filled(normalizeSourceBindings(pending.sourceBindings)),
    sourceNodeIds: filled(readSourceNodeIds(pending.sourceNodeIds)),
    hostRoleId: identifier(pending.hostRoleId, 80),
    sourceRoleId: identifier(pending.sourceRoleId, 80),
    createdAt,
    expiresAt: expiresAt && expiresAt > createdAt ? expiresAt : undefined,
  })
}
