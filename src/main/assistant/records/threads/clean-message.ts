/*
 * Turns an unknown value into a frozen thread message, or throws. `cleanMessage` first checks each
 * field by itself, with helpers for attachments and the origin of a copy, and then `assertShape`
 * checks which fields may occur together for the message's source. The digest at the end is taken
 * over the whole message, so it should be given one that has been through `cleanMessage`.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { threadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import {
  MAX_ATTACHMENT_CODE_POINTS,
  MAX_ATTACHMENTS,
  MAX_MESSAGE_CODE_POINTS,
  MESSAGE_ROLES,
  MESSAGE_SOURCES,
} from '#shared/assistant/runtime/thread-terms.ts'
import { whenGiven } from '../runs/fields.ts'
import { cleanPresentationArtifacts } from './clean-presentation.ts'
import { threadRulesFor } from './fields.ts'
import type { MessageOrigin, ThreadMessage } from './types.ts'

/**
 * Also goes into the digest of a message, so changing it would change the digests that runs and
 * copies already hold.
 */
const SCHEMA = 'assistant-thread-message-v1'
const KEYS = ['schema', 'scope', 'messageId', 'role', 'body', 'source', 'attachmentRefs', 'createdAt'] as const
const OPTIONAL_KEYS = ['sourceRunId', 'sourceClarificationId', 'copiedFrom', 'presentationArtifacts'] as const

const { exact, text, count, hex64, oneOf, fail } = threadRulesFor('RECORD_INVALID')

/**
 * The list is required but may be empty. Order and repeated references are kept as given.
 */
function readAttachments(value: unknown): readonly string[] {
  if (!Array.isArray(value) || value.length > MAX_ATTACHMENTS) return fail('message attachments are invalid')
  return value.map((reference) => text(reference, MAX_ATTACHMENT_CODE_POINTS, 'attachment reference'))
}

/**
 * Checks the form of the four fields only; the digests are not compared with the source message
 * here.
 */
function readOrigin(value: unknown): MessageOrigin {
  const keys = ['sourceScopeDigest', 'sourceThreadId', 'sourceMessageId', 'sourceMessageDigest'] as const
  const origin = exact(value, keys, 'copiedFrom')
  return {
    sourceScopeDigest: hex64(origin.sourceScopeDigest, 'sourceScopeDigest'),
    sourceThreadId: text(origin.sourceThreadId, 128, 'source thread id'),
    sourceMessageId: text(origin.sourceMessageId, 128, 'source message id'),
    sourceMessageDigest: hex64(origin.sourceMessageDigest, 'sourceMessageDigest'),
  }
}

/** A question and its answer belong to one run and one clarification, and carry nothing but words. */
function isClarification(message: ThreadMessage, role: ThreadMessage['role']): boolean {
  const { body, sourceRunId, sourceClarificationId, attachmentRefs } = message
  // Both ids are needed, since one of them alone does not bind the message to a clarification of a
  // run.
  const isBound = sourceRunId !== undefined && sourceClarificationId !== undefined
  return message.role === role && body.trim() !== '' && isBound && attachmentRefs.length === 0
}

/**
 * Most rules work in both directions: a source demands certain fields, and those fields are
 * refused on other sources.
 */
function assertShape(message: ThreadMessage): void {
  const { source, role, body, sourceRunId, presentationArtifacts, attachmentRefs, copiedFrom } = message
  if (source === 'run-clarification-prompt' && !isClarification(message, 'assistant')) {
    fail('clarification prompt message shape is invalid')
  }
  if (source === 'clarification-answer' && !isClarification(message, 'user')) {
    fail('clarification answer message shape is invalid')
  }
  if (source === 'model-presentation') {
    // The chain ends in the number of artifacts, so a missing or empty list makes it falsy. The
    // body must be exactly empty; even a single blank is refused.
    const isCard = role === 'assistant' && body === '' && sourceRunId !== undefined && presentationArtifacts?.length
    if (!isCard) fail('model presentation message shape is invalid')
    if (attachmentRefs.length > 0) fail('model presentation messages cannot carry attachments')
  }
  // A copy points to its origin instead of to a run. It may keep its presentation artifacts, but
  // not its `sourceRunId`.
  if (source === 'thread-copy') {
    if (!copiedFrom) fail('copied message needs its origin')
    if (sourceRunId !== undefined) fail('copied messages cannot retain sourceRunId')
  } else if (copiedFrom) fail('only copied messages can carry copiedFrom')
  // `thread-copy` is not in this list, so a copied question or answer has to drop its
  // clarification id.
  if (message.sourceClarificationId && !isOneOf(source, ['run-clarification-prompt', 'clarification-answer'])) {
    fail('only clarification messages can carry sourceClarificationId')
  }
  if (presentationArtifacts && !isOneOf(source, ['model-presentation', 'thread-copy'])) {
    fail('only presentation and copied messages can carry presentation artifacts')
  }
}

/**
 * Cleans a message in two steps, fields first and combinations second, so a bad field is reported
 * before a bad combination.
 */
export function cleanMessage(value: unknown): ThreadMessage {
  const given = exact(value, KEYS, 'thread message', OPTIONAL_KEYS)
  if (given.schema !== SCHEMA) fail('message schema is invalid')
  // The `true` given for the body has to let an empty text through, because a model presentation
  // must have the body ''. Optional fields are added only when given.
  const message = deepFreeze<ThreadMessage>({
    schema: SCHEMA,
    scope: threadScope(given.scope),
    messageId: text(given.messageId, 128, 'message id'),
    role: oneOf(given.role, MESSAGE_ROLES, 'message role'),
    body: text(given.body, MAX_MESSAGE_CODE_POINTS, 'message body', true),
    source: oneOf(given.source, MESSAGE_SOURCES, 'message source'),
    attachmentRefs: readAttachments(given.attachmentRefs),
    createdAt: count(given.createdAt, 'message createdAt'),
    ...whenGiven(given, 'sourceRunId', (id) => text(id, 128, 'source run id')),
    ...whenGiven(given, 'sourceClarificationId', (id) => text(id, 128, 'source clarification id')),
    ...whenGiven(given, 'copiedFrom', readOrigin),
    ...whenGiven(given, 'presentationArtifacts', cleanPresentationArtifacts),
  })
  // Needs the cleaned message, as it relies on `attachmentRefs` being an array and on `role` and
  // `source` being known values.
  assertShape(message)
  return message
}

/** The digest by which runs and copies prove a message. */
export const messageDigestOf = (message: ThreadMessage): string => digest(SCHEMA, message)
