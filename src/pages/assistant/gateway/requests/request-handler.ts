/*
 * Runs canvas requests and remembers them by request id. A new request goes through the kind
 * lookup and the scope check to its operation; a writing kind also waits for gestures and needs a
 * granted claim on the way. The promise is stored as soon as the run has started, so a repeat
 * joins work in progress. Answers to reads are dropped once given, while those to writes stay
 * until newer ones push them out.
 */
import {
  isWritingKind,
  operationKindOf,
  type CanvasOperationKind,
} from '#shared/assistant/formats/canvas-operations.ts'
import {
  CANVAS_REFUSAL_CODES,
  MAIN_CANVAS_RESPONSE_SCHEMA,
  type CanvasRefusalCode,
  type MainCanvasClaim,
  type MainCanvasRequest,
  type MainCanvasResponse,
} from '#shared/assistant/formats/main-canvas.ts'
import { errorCode } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'

/** Answers what the sender reads. A thrown error with one of the refusal codes gives that refusal. */
export type CanvasOperation = (payload: unknown, request: MainCanvasRequest) => unknown
export type CanvasOperations = { readonly [Kind in CanvasOperationKind]?: CanvasOperation }

export interface MainCanvasHandlerNeeds {
  /** Whether the page still shows the canvas that the request means. */
  readonly isCurrent: (scope: RunScope) => boolean
  readonly claim: (claim: MainCanvasClaim) => Promise<{ readonly ok: boolean }>
  /** Waits until the user is through with a gesture. */
  readonly settleBeforeWrite: () => Promise<unknown>
  readonly operations: CanvasOperations
}

export interface MainCanvasRequestHandler {
  /** Never rejects. A request that comes again gets the same answer; nothing runs twice. */
  readonly handle: (request: MainCanvasRequest) => Promise<MainCanvasResponse>
}

interface Entry {
  readonly fingerprint: string
  readonly work: Promise<MainCanvasResponse>
  complete: boolean
}

const MAX_KEPT_ANSWERS = 32

export function createMainCanvasRequestHandler(needs: MainCanvasHandlerNeeds): MainCanvasRequestHandler {
  const { claim, isCurrent, operations, settleBeforeWrite } = needs
  /** Oldest first. */
  const entries = new Map<string, Entry>()

  // Whatever is thrown inside becomes a refusal, which is why handle can chain on this promise
  // without a catch.
  async function run(request: MainCanvasRequest): Promise<MainCanvasResponse> {
    const { operation, payload, requestId, scope, sourceDigest } = request
    const head = { schema: MAIN_CANVAS_RESPONSE_SCHEMA, requestId } as const
    const refuse = (reasonCode: CanvasRefusalCode): MainCanvasResponse => ({ ...head, ok: false, reasonCode })
    try {
      const kind = operationKindOf(operation)
      const operate = kind && operations[kind]
      if (!operate) return refuse('RENDERER_COMMAND_FAILED')
      // Checked ahead of the claim, so that a request for a canvas no longer shown does not use
      // one up.
      if (!isCurrent(scope)) return refuse('RENDERER_SCOPE_CHANGED')
      if (isWritingKind(kind)) {
        await settleBeforeWrite()
        if (!(await claim({ requestId, sourceDigest })).ok) return refuse('WRITE_CLAIM_REJECTED')
        // A gesture may have begun meanwhile, and what is claimed once is not claimed again.
        await settleBeforeWrite()
        // The waits above give the user time to change canvas, so the first check no longer
        // counts.
        if (!isCurrent(scope)) return refuse('RENDERER_SCOPE_CHANGED')
      }
      const answer = await operate(payload, request)
      // An operation that returns undefined is answered with null, which keeps the payload key
      // when the response is serialised.
      return { ...head, ok: true, payload: answer ?? null }
    } catch (error) {
      const code = errorCode(error)
      return refuse(isOneOf(code, CANVAS_REFUSAL_CODES) ? code : 'RENDERER_COMMAND_FAILED')
    }
  }

  // The map iterates in insertion order, so the oldest finished answers go first. Running entries
  // and the one just finished are passed over: with 33 entries and the oldest still running, the
  // second oldest goes. The map can therefore exceed the limit while much is running.
  function forget(requestId: string, entry: Entry, isWrite: boolean): void {
    entry.complete = true
    if (!isWrite) entries.delete(requestId)
    for (const [id, each] of entries) {
      if (entries.size <= MAX_KEPT_ANSWERS) return
      if (each.complete && each !== entry) entries.delete(id)
    }
  }

  return Object.freeze<MainCanvasRequestHandler>({
    handle(request) {
      const { operation, requestId } = request
      // Key order counts: the same fields in another order make another fingerprint, and the
      // request is then refused as different content.
      const fingerprint = JSON.stringify(request)
      const known = entries.get(requestId)
      if (known) {
        if (known.fingerprint === fingerprint) return known.work
        return Promise.resolve({ schema: MAIN_CANVAS_RESPONSE_SCHEMA, requestId, ok: false })
      }
      const kind = operationKindOf(operation)
      const entry: Entry = { fingerprint, work: run(request), complete: false }
      entries.set(requestId, entry)
      // An unknown operation has no kind and is forgotten like a read.
      void entry.work.then(() => forget(requestId, entry, kind !== undefined && isWritingKind(kind)))
      return entry.work
    },
  })
}
