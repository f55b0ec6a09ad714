/*
 * Prepares runtime commands and sorts their failures. One part collects the canvases that a
 * command names and binds the page to them; another swaps its media for the storage's owned copies
 * and hands these to the operation. Failures of the media step carry codes that
 * runtimeIpcFailureStatus can sort into the few statuses a page is told. The functions share no
 * state, so a caller can use each by itself.
 */
import type { FailureStatus, RuntimeCommand } from '#shared/bridge/assistant-runtime.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { type CanvasScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, asText, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { SenderEvent } from '#main/storage/grants/types.ts'
import type { ExecutionRoot } from '#main/storage/grants/work/execution-roots.ts'
import type { BindResult, OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { EphemeralContext } from '../../tasks/model-task-runtime.ts'

// What every command passes before it is carried out: its page is bound to the canvases that it names, and the media
// that it sends along are resolved inside the folder that the page was granted.

type Scoped = { readonly [Key in 'canvasScope' | 'scope' | 'sourceScope' | 'targetCanvasScope']?: CanvasScope }

/** In the order in which the command names them, each once. */
export function canvasScopesOf(command: RuntimeCommand): readonly CanvasScope[] {
  const { canvasScope, scope, sourceScope, targetCanvasScope } = command as Scoped
  // Some commands carry their canvas one level down, inside source; it is added after the direct
  // fields.
  const legacy = 'source' in command ? command.source.canvasScope : undefined
  const named = [canvasScope, scope, sourceScope, targetCanvasScope, legacy].flatMap((each) =>
    each ? [canvasScopeOf(each)] : [],
  )
  // Scopes with the same digest count as one. Because of the two reversals a repeated scope takes
  // the place of its last mention: A, B, A gives B, A.
  return [...new Map(named.toReversed().map((each) => [scopeDigest(each), each])).values()].toReversed()
}

export async function bindRuntimeRequest(
  runtime: Pick<OwnedRuntimeRouter, 'bindMany'>,
  event: SenderEvent,
  command: RuntimeCommand,
): Promise<readonly BindResult[]> {
  // A command that names no canvas gets an empty list, and the router is not called.
  const scopes = canvasScopesOf(command)
  return scopes.length > 0 ? runtime.bindMany(event, scopes) : []
}

/** The class grants nothing: the next command binds and checks again. */
export function runtimeIpcFailureStatus(code: string): FailureStatus {
  // The order of the tests decides for codes that match several: one with both RECOVERY and SCOPE
  // is 'recovery-required'. An empty or unknown code falls through to 'invalid'.
  if (code.includes('RECOVERY')) return 'recovery-required'
  // SCOPE may stand anywhere in the code, but the two binding codes must match from start to end.
  if (/SCOPE|^ASSISTANT_OWNED_ROUTER_BINDING_(REQUIRED|REVOKED)$/.test(code)) return 'scope-mismatch'
  if (/CONFLICT|IMMUTABLE|QUEUE_FULL/.test(code)) return 'conflict'
  return code.includes('UNAVAILABLE') ? 'unavailable' : 'invalid'
}

/**
 * Refusals of the storage that keep a reason of their own; other codes become
 * REFERENCE_PREPARATION_FAILED.
 */
const REFERENCE_CODES: Readonly<Record<string, string>> = {
  STORAGE_ROOT_BUSY: 'REFERENCE_ROOT_BUSY',
  STORAGE_AUTHORITY_INVALID: 'REFERENCE_AUTHORITY_INVALID',
  STORAGE_REFERENCE_INVALID: 'REFERENCE_READ_FAILED',
}

/**
 * The code leaves out the longer prefix of the message: SCOPE_MISMATCH becomes
 * ASSISTANT_RUNTIME_SCOPE_MISMATCH, which is then sorted as 'scope-mismatch'.
 */
function referenceError(reason: string, text: string) {
  const message = `ASSISTANT_RUNTIME_REFERENCE_AUTHORITY_${reason}: ${text}`
  return Object.assign(new Error(message), { code: `ASSISTANT_RUNTIME_${reason}` })
}

export interface ReferenceStorage {
  readonly withGrantedExecutionRoot: <Result>(
    event: SenderEvent,
    request: UnknownRecord,
    operation: (
      owned: ExecutionRoot<unknown>['ownedRequest'],
      storage: ExecutionRoot<unknown>['storageContext'],
    ) => Promise<Result>,
  ) => Promise<Result | object>
}

/**
 * Wraps the operation's result so that it can be told from a refusal, which the storage also
 * returns as an object.
 */
interface Done<Result> {
  readonly done: Result
}

/** The operation runs after the folder is free again, with its own copies of the media. */
export async function executeAssistantRuntimeReferenceRequestV1<Result>(input: {
  readonly canvasStorageRuntime: ReferenceStorage | undefined
  readonly event: SenderEvent
  readonly request: RuntimeCommand
  readonly execute: (context: Partial<EphemeralContext>) => Promise<Result>
}): Promise<Result> {
  const { canvasStorageRuntime, event, request, execute } = input
  const { referenceAssets, rootGrantId, scope } = request as UnknownRecord & { readonly scope?: ThreadScope }
  // Without media no storage is needed, so a missing one is an error only for commands that bring
  // some.
  if (asList(referenceAssets).length === 0) return execute({})
  if (!canvasStorageRuntime) throw referenceError('UNAVAILABLE', 'Canvas reference authority is unavailable')
  const answer = await canvasStorageRuntime.withGrantedExecutionRoot<Done<Result>>(
    event,
    { rootGrantId, referenceAssets },
    async (owned, { canvasId }) => {
      // Checked inside the grant, where the storage's own canvas is known, and before execute, so
      // a mismatch has no effects. A command without a canvas id is refused too.
      if (!scope?.canvasId || scope.canvasId !== canvasId) {
        throw referenceError('SCOPE_MISMATCH', 'Canvas reference authority does not match the assistant thread')
      }
      // Taken from the owned request, not from the command; entries that are no records are
      // dropped.
      const assets = asList(asRecord(owned).referenceAssets).filter(isRecord)
      return { done: await execute({ referenceAssets: Object.freeze([...assets]) }) }
    },
  )
  // Tests for the key and not its value, so an operation that returns undefined still counts as
  // done.
  if ('done' in answer) return answer.done
  const code = asText(asRecord(answer).code)
  throw referenceError(
    REFERENCE_CODES[code] ?? 'REFERENCE_PREPARATION_FAILED',
    'Canvas references could not be prepared',
  )
}

/**
 * An error without a code gives an empty text, which runtimeIpcFailureStatus turns into 'invalid'.
 */
export const codeOf = (error: unknown): string => errorCode(error) ?? ''

/**
 * The reason ends up in the code and so picks the status: UNAVAILABLE gives 'unavailable',
 * SCOPE_MISMATCH 'scope-mismatch' and SENDER_INVALID 'invalid'.
 */
export const channelError = (reason: 'UNAVAILABLE' | 'SCOPE_MISMATCH' | 'SENDER_INVALID', text: string) =>
  codedError(`ASSISTANT_RUNTIME_IPC_${reason}`, text)
