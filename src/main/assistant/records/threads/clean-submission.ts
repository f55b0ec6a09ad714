/*
 * Rebuilds a submission from an unknown value, member by member, and moves an existing one to its
 * end state. Both paths return a new frozen object and leave the given one as it was. A member
 * that fails its check throws, so no partly checked submission comes out.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { threadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { cleanChoice } from '#shared/assistant/runtime/execution-modes.ts'
import {
  MAX_MESSAGE_CODE_POINTS,
  OPEN_SUBMISSION_STATES,
  SUBMISSION_CLASSIFICATIONS,
  SUBMISSION_STATES,
} from '#shared/assistant/runtime/thread-terms.ts'
import { whenGiven } from '../runs/fields.ts'
import { threadRulesFor } from './fields.ts'
import type { AssistantSubmission } from './types.ts'

const SCHEMA = 'assistant-submission-v1'
const KEYS = ['schema', 'scope', 'submissionId', 'body', 'classification', 'state', 'createdAt', 'updatedAt'] as const
const OPTIONAL_KEYS = ['targetRunId', 'targetThreadId', 'queuePosition', 'executionMode'] as const

const { exact, text, count, oneOf, fail } = threadRulesFor('RECORD_INVALID')

export const isOpenSubmission = ({ state }: Pick<AssistantSubmission, 'state'>) =>
  isOneOf(state, OPEN_SUBMISSION_STATES)

export function cleanSubmission(value: unknown): AssistantSubmission {
  // The optional keys are permitted but not required. A key must stand in one of the two lists and
  // also be copied below, or its value is lost from the result.
  const given = exact(value, KEYS, 'submission', OPTIONAL_KEYS)
  if (given.schema !== SCHEMA) fail('submission schema is invalid')
  return deepFreeze({
    schema: SCHEMA,
    scope: threadScope(given.scope),
    submissionId: text(given.submissionId, 128, 'submission id'),
    body: text(given.body, MAX_MESSAGE_CODE_POINTS, 'submission body'),
    classification: oneOf(given.classification, SUBMISSION_CLASSIFICATIONS, 'submission classification'),
    state: oneOf(given.state, SUBMISSION_STATES, 'submission state'),
    createdAt: count(given.createdAt, 'submission createdAt'),
    updatedAt: count(given.updatedAt, 'submission updatedAt'),
    ...whenGiven(given, 'targetRunId', (id) => text(id, 128, 'target run id')),
    ...whenGiven(given, 'targetThreadId', (id) => text(id, 128, 'target thread id')),
    ...whenGiven(given, 'queuePosition', (position) => count(position, 'queue position')),
    ...whenGiven(given, 'executionMode', cleanChoice),
  })
}

/**
 * The end states that a caller may choose here; the other states are set elsewhere.
 */
type Resolved = 'consumed' | 'canceled'

/** A resolved submission has no place in the queue. */
export function resolveSubmission(submission: AssistantSubmission, state: Resolved, now: number): AssistantSubmission {
  // Taking the member out leaves no `queuePosition` key, where setting it to undefined would keep
  // one. With position 2 and `updatedAt` 20, resolving at 50 gives no position and `updatedAt` 50.
  const { queuePosition: _place, ...rest } = submission
  return deepFreeze({ ...rest, state, updatedAt: now })
}
