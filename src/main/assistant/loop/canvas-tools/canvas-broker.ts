/*
 * Carries a tool call's work to the page that shows its canvas. A request takes an actor and a
 * canvas lease, checks that the call may still act, and sends the command; withActor does the same
 * around work that runs in this process. Handoffs use the same lease table, so they wait for
 * commands in flight and later work waits for them. Commands and leases of one call are tied
 * together by its source digest, and original files are kept by run until they are forgotten.
 */
import { isWritingKind } from '#shared/assistant/formats/canvas-operations.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type CanvasScope, type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { defer, untilAborted } from '#shared/kit/waiting.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { RecoveredResult } from '../../records/presentation/recovered-focus.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { HarnessToolSource } from '../kernel/tool-source.ts'
import type {
  ActorWork,
  CanvasBroker,
  CanvasCommandKind,
  CanvasLease,
  CanvasReadback,
  CommandMode,
  LeaseKind,
} from './broker.ts'
import { type ActorNeeds, type CanvasActors, createCanvasActors, failBroker } from './canvas-actors.ts'
import { registerCanvasCommandClaim } from './command-claim.ts'
import { createCommandExchange, type SentCommand } from './command-exchange.ts'
import { createCanvasLeaseTable } from './command-leases.ts'
import type { CaptureReadback } from './saved-canvas.ts'

/**
 * A handoff waits at most 25 seconds for its leases.
 */
const HANDOFF_MS = 25_000

const ANY: readonly CommandMode[] = ['prepare', 'execute', 'recover']
const STARTED: readonly CommandMode[] = ['execute', 'recover']

/** A command is sent only while its call may still act in one of these ways. */
const MODES: Readonly<Record<CanvasCommandKind, readonly CommandMode[]>> = {
  context: ANY,
  'query-capture': ANY,
  'focus-state': ANY,
  // What a call has done is shown once its result is written.
  focus: ANY,
  create: ['execute'],
  mutate: ['execute'],
  // What was written has to reach the file, whatever became of the task meanwhile.
  save: STARTED,
  frames: STARTED,
  generation: STARTED,
  'generation-accepted': STARTED,
  'generation-pause': STARTED,
}

/**
 * How a mode is checked: the tool source method named here has to find the call. The satisfies
 * clause keeps a mode from being left out and a name from being misspelt.
 */
const READERS = { prepare: 'read', execute: 'readStarted', recover: 'readForRecovery' } as const satisfies Record<
  CommandMode,
  keyof HarnessToolSource
>

export interface CanvasBrokerNeeds {
  readonly registrar: Registrar
  readonly hasSenderBinding: OwnedRuntimeRouter['hasSenderBinding']
  readonly holdsCanvas: ActorNeeds['holdsCanvas']
  readonly captureReadback: CaptureReadback
  /** Of a run whose tools are in use. */
  readonly toolSourceOf: (scope: RunScope) => HarnessToolSource
  /**
   * Where this is not given, a request that carries a recovered result is refused.
   */
  readonly allowsRecoveredFocus?: (source: ToolSource, payload: unknown, recovery: RecoveredResult) => Promise<boolean>
}

export interface RegisteredCanvasBroker extends CanvasBroker {
  readonly actors: CanvasActors
  /** Resolves when the handoff of this canvas is over. Undefined: there is none. */
  readonly handoffOf: (canvas: CanvasScope) => Promise<void> | undefined
  readonly withHandoff: <Result>(canvases: readonly CanvasScope[], operation: () => Promise<Result>) => Promise<Result>
  /** The run's tools are no longer in use. */
  readonly forget: (scope: RunScope) => void
  readonly dispose: () => void
}

export function registerHarnessCanvasBroker(needs: CanvasBrokerNeeds): RegisteredCanvasBroker {
  const { registrar, captureReadback, toolSourceOf, allowsRecoveredFocus } = needs
  const leases = createCanvasLeaseTable()
  const exchange = createCommandExchange(registrar)
  // The exchange has to exist first, because retiring an actor drains its commands. The opposite
  // direction, from a revoked actor to its commands, is joined by the callback below.
  const actors = createCanvasActors({ ...needs, drain: exchange.drain })
  actors.onRevoked(exchange.giveUp)
  const readbacks = new Map<string, CanvasReadback>()
  /** The lease under which a call works just now: what it asks for meanwhile never waits for itself. */
  const callLeases = new Map<string, CanvasLease>()
  // Holds a canvas from the moment its handoff has the lease, not while it is still waiting for
  // it.
  const handoffs = new Map<string, Promise<void>>()

  async function verifySource(source: ToolSource, mode: CommandMode): Promise<void> {
    const { scope, localTurnId, toolCallId, sourceDigest } = source
    const found = await toolSourceOf(scope)[READERS[mode]]({ scope, localTurnId, toolCallId })
    // The call may be found and still have changed: a different digest means that this source no
    // longer describes it.
    if (found.sourceDigest !== sourceDigest) failBroker('UNAVAILABLE')
  }

  /** The first way in which the call may still act. */
  async function admit(source: ToolSource, [mode, ...others]: readonly CommandMode[]): Promise<CommandMode> {
    try {
      await verifySource(source, mode!)
      return mode!
    } catch (error) {
      // The error of the last mode tried is the one the caller sees. For a save with neither mode
      // open, execute fails first, and the failure of recover is thrown.
      if (others.length === 0) throw error
      return admit(source, others)
    }
  }

  /** An actor and the canvas, both at once: neither is kept while the other is waited for. */
  async function occupy(source: ToolSource, kind: LeaseKind, signal?: AbortSignal) {
    const canvas = scopeDigest(canvasScopeOf(source.scope))
    for (;;) {
      const actor = await actors.available(source, signal)
      const lease = await leases.acquire([canvas], kind, { signal, within: callLeases.get(source.sourceDigest) })
      // The page may have gone while the lease was awaited. The lease is then given back before
      // another actor is looked for, so a handoff is not held up by a search.
      if (actors.isCurrent(actor)) return { actor, lease }
      lease.release()
    }
  }

  const request: CanvasBroker['request'] = async (source, kind, payload, signal, recovery) => {
    // A recovered result may do nothing but set the focus, and just when the run's record agrees.
    // It is later admitted in the recover mode alone.
    if (recovery && !(kind === 'focus' && (await allowsRecoveredFocus?.(source, payload, recovery)))) {
      failBroker('UNAVAILABLE')
    }
    // A save does not count as a writing kind, so it needs no claim from the page, but it takes
    // the write lease like one.
    const changes = isWritingKind(kind) || kind === 'save'
    const { actor, lease } = await occupy(source, changes ? 'write' : 'read', signal)
    let command: SentCommand
    try {
      const mode = await admit(source, recovery ? ['recover'] : MODES[kind])
      // The caller may have given up during the check. From here to the send nothing is awaited,
      // so no abort can slip in between.
      if (signal?.aborted) failBroker('UNAVAILABLE')
      command = exchange.send({ source, kind, payload, actor, mode })
    } catch (error) {
      // Nothing was sent, so no answer will come to free the canvas.
      lease.release()
      throw error
    }
    // The page goes on with a command that its caller gave up: the canvas stays taken until it is done.
    void command.over.then(lease.release, lease.release)
    return untilAborted(signal, command.over, () => {
      command.clientAborted = true
      return codedError('HARNESS_CANVAS_BROKER_UNAVAILABLE')
    }) as never
  }

  const withActor: CanvasBroker['withActor'] = async (source, mode, operation, options = {}) => {
    const { signal, localUntilNetwork = false } = options
    const { sourceDigest } = source
    // The call may already be at work under another lease. That one is kept here, to be put back
    // when the inner work is done.
    const outer = callLeases.get(sourceDigest)
    const { actor, lease } = await occupy(source, mode === 'prepare' ? 'read' : 'write', signal)
    const releaseCanvas = () => {
      // This runs a second time in the finally block when the work has released the canvas itself.
      // The comparison then leaves alone whatever lease the call has been given since.
      if (callLeases.get(sourceDigest) === lease) {
        if (outer) callLeases.set(sourceDigest, outer)
        else callLeases.delete(sourceDigest)
      }
      lease.release()
    }
    // Requests made with the same source digest now take their leases within this one; otherwise a
    // write would wait for the very work that awaits it.
    callLeases.set(sourceDigest, lease)
    const work: ActorWork = {
      event: { sender: actor.sender, frame: actor.frame },
      async assertCurrent() {
        if (!actors.isCurrent(actor)) failBroker('UNAVAILABLE')
      },
      ...(localUntilNetwork && { releaseCanvas }),
    }
    try {
      // Inside the try block, so a call that may no longer act gives the canvas back too.
      await admit(source, [mode])
      return await operation(work)
    } finally {
      releaseCanvas()
    }
  }

  async function ensureOriginalFile(source: ToolSource, mode?: 'prepare'): Promise<void> {
    await admit(source, mode ? ANY : STARTED)
    const key = scopeDigest(source.scope)
    // The first capture for a run is kept and used again, so later reads see the original and not
    // the file as the run has changed it.
    const readback = readbacks.get(key) ?? captureReadback(await actors.available(source), source.scope)
    readbacks.set(key, readback)
    await readback.settled()
  }

  // Needs an earlier ensureOriginalFile for the same run, and throws when there was none.
  function readbackOf(scope: RunScope): CanvasReadback {
    const readback = readbacks.get(scopeDigest(scope))
    if (!readback) throw new Error('HARNESS_CANVAS_ORIGINAL_FILE_UNAVAILABLE')
    return readback
  }

  const claims = registerCanvasCommandClaim({
    registrar,
    findPending: exchange.find,
    current: actors.isCurrent,
    verifySource,
  })

  return Object.freeze<RegisteredCanvasBroker>({
    request,
    withActor,
    ensureOriginalFile,
    readOriginal: (scope) => readbackOf(scope).read(),
    environment: (scope) => readbackOf(scope).environment(),
    hasRoom: (scope) => readbackOf(scope).hasRoom(),
    actors,
    handoffOf: (canvas) => handoffs.get(scopeDigest(canvas)),
    async withHandoff(canvases, operation) {
      const keys = canvases.map(scopeDigest)
      const lease = await leases.acquire(keys, 'handoff', { timeLimitMs: HANDOFF_MS })
      const over = defer<void>()
      for (const key of keys) handoffs.set(key, over.promise)
      try {
        return await operation()
      } finally {
        // Removed before the promise resolves, so whoever was waiting finds no handoff when it
        // looks again.
        for (const key of keys) handoffs.delete(key)
        lease.release()
        over.resolve()
      }
    },
    forget: (scope) => void readbacks.delete(scopeDigest(scope)),
    dispose() {
      actors.dispose()
      claims.dispose()
      exchange.dispose()
    },
  })
}
