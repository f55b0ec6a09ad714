/*
 * Turns a page's message into one call on the extension sessions and the outcome into an answer
 * object. The action selects a route from a fixed table; the route limits the members the message
 * may carry, names the operation and says under which key its result goes back. A refusal or a
 * failed operation ends as a failure answer, not as a rejected promise.
 */
import type { SessionAction, SessionActions, SessionAnswer } from '#shared/bridge/extensions.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { failureAnswer } from './answers.ts'
import { withArrayBuffers } from '#shared/extensions/byte-buffers.ts'
import { refuse } from './session.ts'
import type { ExtensionSessions } from './sessions.ts'

interface Route {
  /** What the page may send along; the operation checks what it needs. */
  readonly members: readonly string[]
  /**
   * `isActive` is excluded, so no route can name it.
   */
  readonly operation: Exclude<keyof ExtensionSessions, 'isActive'>
  /** Under which the answer stands. */
  readonly answer?: string
}

/**
 * The mapped type demands a route for each action and ties `answer` to a key of that action's own
 * answer. Some actions share an operation, such as `open` and `create`; the request keeps its
 * `action`, by which they can be told apart.
 */
const ROUTES: { readonly [Action in SessionAction]: Route & { readonly answer?: keyof SessionActions[Action][1] } } = {
  open: { members: ['extensionId', 'nodeId'], operation: 'open', answer: 'session' },
  create: { members: ['extensionId', 'dimensions'], operation: 'open', answer: 'session' },
  submit: {
    members: ['sessionId', 'requestId', 'bytes', 'state', 'document'],
    operation: 'submit',
    answer: 'result',
  },
  'submit-batch': {
    members: ['sessionId', 'requestId', 'outputs', 'state', 'document'],
    operation: 'submitBatch',
    answer: 'batch',
  },
  inspect: { members: ['sessionId'], operation: 'inspect', answer: 'record' },
  commit: { members: ['sessionId'], operation: 'commit', answer: 'result' },
  close: { members: ['sessionId'], operation: 'cancel' },
  process: { members: ['sessionId', 'job'], operation: 'processJob', answer: 'job' },
  'cancel-job': { members: ['sessionId', 'requestId'], operation: 'cancelJob' },
  revision: { members: ['sessionId', 'revision'], operation: 'advanceRevision' },
  'select-file': { members: ['sessionId', 'purpose'], operation: 'selectFile', answer: 'file' },
  'format-convert': { members: ['sessionId', 'requestId', 'value'], operation: 'formatFile', answer: 'format' },
  'cancel-format': { members: ['sessionId', 'requestId'], operation: 'formatFile' },
  'export-file': { members: ['sessionId', 'format', 'name', 'bytes'], operation: 'exportFile', answer: 'exported' },
  'clipboard-read': { members: ['sessionId'], operation: 'clipboard', answer: 'clipboard' },
  'clipboard-write': { members: ['sessionId', 'bytes'], operation: 'clipboard', answer: 'clipboard' },
  'brush-library': { members: ['sessionId'], operation: 'brushLibrary', answer: 'brushes' },
  'save-brush-library': { members: ['sessionId', 'library'], operation: 'brushLibrary', answer: 'brushes' },
}

/** Members may be missing, never added. */
export function requireMembers(request: unknown, members: readonly string[]): UnknownRecord {
  // For `inspect`, an extra `state` is refused here, while a missing `sessionId` passes and is
  // left to the operation.
  const isAllowed = isPlainObject(request) && Object.keys(request).every((key) => members.includes(key))
  return isAllowed ? request : refuse('扩展操作参数无效。')
}

async function answer(sessions: ExtensionSessions, event: PageEvent, value: unknown): Promise<SessionAnswer> {
  const action = isPlainObject(value) ? value.action : undefined
  if (typeof action !== 'string') return refuse('扩展会话请求无效。')
  // A plain lookup would also find inherited names such as `toString`, which are no routes.
  if (!Object.hasOwn(ROUTES, action)) return refuse('扩展会话操作不受支持。')
  const { members, operation, answer: member } = ROUTES[action as SessionAction] as Route
  // These two are accepted with every action, on top of the route's own members.
  const request = requireMembers(value, ['action', 'rootGrantId', ...members])
  const result = await sessions[operation](event, withArrayBuffers(request) as UnknownRecord)
  // Where the route names no key, as for `close`, the operation's result is dropped and only
  // success is reported.
  return member ? { ok: true, [member]: result } : { ok: true }
}

/**
 * Since `answer` is async, even a refusal thrown before its first await arrives here as a
 * rejection. The fallback sentence stands in for messages not written for the user.
 */
export const answerSessionRequest = (sessions: ExtensionSessions, event: PageEvent, value: unknown) =>
  answer(sessions, event, value).catch((failure: unknown) => failureAnswer(failure, '扩展操作没有完成，原图保持不变。'))
