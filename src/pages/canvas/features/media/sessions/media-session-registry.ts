/*
 * Keeps what is known about each clip's playback apart from the media element that shows it, so an
 * element can be given up and another one put in its place. Callers name a clip by its identity in
 * ensureSession and work with the returned session id from then on. Records sit in one map by
 * session id, and a second map leads from identity to id; #enter and #forget are the places that
 * change the two, always together. Methods answer with a frozen status where a refusal is ordinary
 * and throw where the arguments themselves are wrong. Snapshots are copies, so a caller has to ask
 * again to see a change.
 */
import { finiteOr, isFiniteNumber, isOneOf } from '#shared/kit/values.ts'

/**
 * One list serves both the type and the run-time check in applyPatch, so a state added here is
 * accepted in both.
 */
const MEDIA_SESSION_STATES = ['idle', 'ready', 'playing', 'paused', 'ended', 'failed'] as const
export type MediaSessionState = (typeof MEDIA_SESSION_STATES)[number]

/**
 * All three parts count: the same resource shown in another node is another session.
 */
export interface MediaIdentity {
  readonly workflowId: string
  readonly nodeId: string
  readonly resourceId: string
}

export interface Playback {
  state: MediaSessionState
  currentTime: number
  duration: number
  volume: number
  muted: boolean
  playbackRate: number
  userActivated: boolean
  fullscreenIntent: boolean
  scrubbing: boolean
}

interface SessionRecord extends MediaIdentity {
  readonly sessionId: string
  sourceIdentity: string
  /** How many sources have held this identity. */
  generation: number
  /**
   * Null once the element has been released; the record stays, and ensureSession can put a new
   * element here.
   */
  elementHandle: HTMLMediaElement | null
  ownerSurfaceLeaseId: string | null
  /**
   * The grace is counted from here. Attaching, detaching, a playback update and a new element move
   * it, so it must share a time base with the `now` that callers pass.
   */
  lastPresentedAt: number
  readonly playback: Playback
}

export interface MediaSession extends Readonly<Omit<SessionRecord, 'playback'> & Playback> {
  /** Changes exactly when the generation does. */
  readonly recoveryToken: string
}

export interface SessionRequest extends MediaIdentity {
  readonly sourceIdentity: string
  readonly generation: number
  readonly elementHandle: HTMLMediaElement | null
}

interface Operation {
  readonly sessionId: string
  readonly now?: number
}

interface LeaseOperation extends Operation {
  readonly surfaceLeaseId: string
}

interface Promotion {
  readonly promotedSessionId: string
  readonly replacedSessionId: string
  readonly identity: MediaIdentity
}

const DEFAULT_GRACE_MS = 30_000

const INITIAL_PLAYBACK: Readonly<Playback> = {
  state: 'idle',
  currentTime: 0,
  duration: 0,
  volume: 1,
  muted: false,
  playbackRate: 1,
  userActivated: false,
  fullscreenIntent: false,
  scrubbing: false,
}

/**
 * As a JSON array the parts cannot run into each other: 'a-b', 'c' and 'a', 'b-c' would be equal
 * if joined with dashes, but differ here.
 */
const identityKey = ({ workflowId, nodeId, resourceId }: MediaIdentity) =>
  JSON.stringify([workflowId, nodeId, resourceId])

/**
 * The const type parameter keeps the status a literal type, so callers can narrow the answer by
 * it.
 */
const answer = <const Status extends string, const Fields extends object>(status: Status, fields: Fields) =>
  Object.freeze({ status, ...fields })

/**
 * Flattens playback into the copy, so later changes to the record do not show in it. Session
 * media-session-2 at generation 1 gets the token media-recovery-media-session-2-1.
 */
function snapshotOf({ playback, ...session }: SessionRecord): MediaSession {
  const recoveryToken = `media-recovery-${session.sessionId}-${session.generation}`
  return Object.freeze({ ...session, ...playback, recoveryToken })
}

function checkedNumber(value: unknown, field: string): number {
  if (!isFiniteNumber(value) || value < 0) throw new Error(`${field} must be a finite number of at least zero`)
  return value
}

/** Field by field: what precedes a refused field stays applied. */
function applyPatch(playback: Playback, patch: Partial<Playback>): void {
  // An undefined field means "leave as it is", here and in the checks below.
  if (patch.state !== undefined) {
    if (!isOneOf(patch.state, MEDIA_SESSION_STATES))
      throw new Error(`unknown media session state: ${String(patch.state)}`)
    playback.state = patch.state
  }
  for (const field of ['currentTime', 'duration'] as const) {
    if (patch[field] !== undefined) playback[field] = checkedNumber(patch[field], field)
  }
  // Too loud is lowered, not refused: 1.5 becomes 1, while -0.1 throws.
  if (patch.volume !== undefined) playback.volume = Math.min(1, checkedNumber(patch.volume, 'volume'))
  if (patch.muted !== undefined) playback.muted = patch.muted === true
  if (patch.playbackRate !== undefined) {
    // Zero passes checkedNumber, so it has to be refused separately.
    if (checkedNumber(patch.playbackRate, 'playbackRate') === 0)
      throw new Error('playbackRate must be greater than zero')
    playback.playbackRate = patch.playbackRate
  }
  for (const flag of ['userActivated', 'fullscreenIntent', 'scrubbing'] as const) {
    if (patch[flag] !== undefined) playback[flag] = patch[flag] === true
  }
}

/**
 * The first match is the one reported: a clip that plays while being scrubbed answers 'playing'.
 * Null means that nothing holds it.
 */
function reasonInUse({ playback, ownerSurfaceLeaseId }: SessionRecord) {
  if (playback.state === 'playing') return 'playing'
  if (playback.fullscreenIntent) return 'fullscreen'
  if (playback.scrubbing) return 'scrubbing'
  return ownerSurfaceLeaseId ? 'presentation-attached' : null
}

/** What the user did with each clip. A session outlives the media elements that show it. */
export class MediaSessionRegistry {
  readonly #sessions = new Map<string, SessionRecord>()
  readonly #sessionIdsByIdentity = new Map<string, string>()
  readonly #graceMs: number
  readonly #clock: () => number
  /**
   * Only goes up, so the id of a discarded session is not given out again.
   */
  #sessionsMade = 0

  constructor({ graceMs, now = Date.now }: { readonly graceMs?: number; readonly now?: () => number } = {}) {
    // A negative grace counts as 0, which means no grace.
    this.#graceMs = Math.max(0, finiteOr(graceMs, DEFAULT_GRACE_MS))
    this.#clock = now
  }

  /**
   * For a known identity this makes no second session: it returns the existing one, after #adopt
   * has filled in an element if there was none. Only a new identity needs an element in the
   * request.
   */
  ensureSession(request: SessionRequest): MediaSession {
    const { workflowId, nodeId, resourceId, sourceIdentity, elementHandle } = request
    if (!sourceIdentity) throw new Error('sourceIdentity is required')
    // Whole and not negative: 2.7 becomes 2 and -1 becomes 0.
    const generation = Math.max(0, Math.trunc(finiteOr(request.generation, 0)))
    const knownId = this.#sessionIdsByIdentity.get(identityKey(request))
    if (knownId) return this.#adopt(knownId, { ...request, generation })
    if (!elementHandle) throw new Error('a new MediaSession requires a top-level elementHandle')
    return this.#enter({
      sessionId: `media-session-${(this.#sessionsMade += 1)}`,
      workflowId,
      nodeId,
      resourceId,
      sourceIdentity,
      generation,
      elementHandle,
      ownerSurfaceLeaseId: null,
      lastPresentedAt: this.#clock(),
      playback: { ...INITIAL_PLAYBACK },
    })
  }

  attachPresentation({ sessionId, surfaceLeaseId, now }: LeaseOperation) {
    const session = this.#sessions.get(sessionId)
    if (!session) return answer('missing', { sessionId })
    if (!session.elementHandle) return answer('element-missing', { sessionId })
    if (!surfaceLeaseId) throw new Error('surfaceLeaseId is required')
    // The last surface to attach wins, without asking the one before, whose own detach is then
    // answered with 'owner-mismatch'.
    session.ownerSurfaceLeaseId = surfaceLeaseId
    session.lastPresentedAt = this.#timeOf(now)
    return answer('attached', { elementHandle: session.elementHandle, sessionId, surfaceLeaseId })
  }

  detachPresentation({ sessionId, surfaceLeaseId, now }: LeaseOperation) {
    const session = this.#sessions.get(sessionId)
    if (!session) return answer('missing', { sessionId })
    const { ownerSurfaceLeaseId, elementHandle } = session
    // A late detach from a surface that has been replaced must not take the lease away from its
    // successor.
    if (ownerSurfaceLeaseId !== surfaceLeaseId) return answer('owner-mismatch', { ownerSurfaceLeaseId, sessionId })
    session.ownerSurfaceLeaseId = null
    session.lastPresentedAt = this.#timeOf(now)
    return answer('detached', { elementHandle, sessionId, surfaceLeaseId })
  }

  updatePlayback({ sessionId, now, ...patch }: Operation & Partial<Playback>) {
    const session = this.#sessions.get(sessionId)
    if (!session) return answer('missing', { sessionId })
    applyPatch(session.playback, patch)
    // Reached only if the whole patch was accepted; a refused field throws before the time moves.
    session.lastPresentedAt = this.#timeOf(now)
    return answer('updated', { sessionId })
  }

  requestElementRelease({ sessionId, posterReady, now }: Operation & { readonly posterReady?: boolean }) {
    const session = this.#sessions.get(sessionId)
    if (!session) return answer('missing', { sessionId })
    if (!session.elementHandle) return answer('released', { sessionId })
    // With a grace of 30 000 and a last presentation at 0, a request at 29 999 is still within it
    // and one at 30 000 is not.
    const inGrace = this.#timeOf(now) - session.lastPresentedAt < this.#graceMs
    // Use comes before grace and grace before the poster, so 'poster-not-ready' says that the
    // poster is all that is still waited for.
    const reason = reasonInUse(session) ?? (inGrace ? 'grace' : posterReady === true ? null : 'poster-not-ready')
    if (reason) return answer('protected', { reason, sessionId })
    // Only the reference goes. Position, volume and the rest stay for the next element.
    session.elementHandle = null
    return answer('released', { sessionId })
  }

  /** The promoted session takes over the identity and the playback of the replaced one, and keeps its own element. */
  promoteSessionIdentity({ promotedSessionId, replacedSessionId, identity }: Promotion) {
    const promoted = this.#sessions.get(promotedSessionId)
    const replaced = this.#sessions.get(replacedSessionId)
    if (!promoted || !replaced) return answer('missing', { promotedSessionId, replacedSessionId })
    if (promoted === replaced) return answer('already-promoted', { sessionId: promotedSessionId })
    // The identity may be held by either of the two sessions or by nobody; a third holder blocks
    // the promotion.
    const holderId = this.#sessionIdsByIdentity.get(identityKey(identity))
    if (holderId && holderId !== promotedSessionId && holderId !== replacedSessionId)
      return answer('identity-conflict', { sessionId: holderId })
    const { workflowId, nodeId, resourceId } = identity
    // Both sessions must belong to the node and workflow of the new identity; only the resource
    // may differ.
    if ([promoted, replaced].some((session) => session.workflowId !== workflowId || session.nodeId !== nodeId))
      return answer('identity-mismatch', {})
    // Only a lease on the replaced session blocks. The promoted one may be on show and keeps its
    // lease.
    const { ownerSurfaceLeaseId } = replaced
    if (ownerSurfaceLeaseId)
      return answer('presentation-attached', { ownerSurfaceLeaseId, sessionId: replacedSessionId })

    // Both go before the new entry is made. Forgetting the replaced session afterwards would
    // delete the identity key that #enter has just written when the two share it.
    this.#forget(promoted)
    this.#forget(replaced)
    // The id, element, source and lease come from the promoted session. The generation ends above
    // that of the replaced one: 0 and 0 give 1, so the recovery token changes too.
    this.#enter({
      ...promoted,
      resourceId,
      playback: replaced.playback,
      generation: Math.max(promoted.generation, replaced.generation + 1),
      lastPresentedAt: Math.max(promoted.lastPresentedAt, replaced.lastPresentedAt),
    })
    return answer('promoted', { replacedSessionId, sessionId: promotedSessionId })
  }

  discardSession({ sessionId }: Pick<Operation, 'sessionId'>) {
    const session = this.#sessions.get(sessionId)
    if (!session) return answer('missing', { sessionId })
    // The element has to be released first, and even without one a session that is in use stays.
    if (session.elementHandle || reasonInUse(session)) return answer('protected', { sessionId })
    this.#forget(session)
    return answer('discarded', { sessionId })
  }

  getSession(sessionId: string): MediaSession | null {
    const session = this.#sessions.get(sessionId)
    return session ? snapshotOf(session) : null
  }

  getSessionByIdentity(identity: MediaIdentity): MediaSession | null {
    return this.getSession(this.#sessionIdsByIdentity.get(identityKey(identity)) ?? '')
  }

  getSessionCount(): number {
    return this.#sessions.size
  }

  #adopt(sessionId: string, { elementHandle, generation, sourceIdentity }: SessionRequest): MediaSession {
    const session = this.#sessions.get(sessionId)
    if (!session) throw new Error('media session identity index is inconsistent')
    // A session that still has its element ignores the element, source and generation of the
    // request.
    if (!session.elementHandle && elementHandle) {
      session.elementHandle = elementHandle
      session.generation = Math.max(session.generation, generation)
      session.sourceIdentity = sourceIdentity
      session.lastPresentedAt = this.#clock()
      // A paused, ended or playing state is kept for the new element; only idle and failed have
      // nothing worth keeping.
      if (isOneOf(session.playback.state, ['idle', 'failed'])) session.playback.state = 'ready'
    }
    return snapshotOf(session)
  }

  #enter(session: SessionRecord): MediaSession {
    this.#sessions.set(session.sessionId, session)
    this.#sessionIdsByIdentity.set(identityKey(session), session.sessionId)
    return snapshotOf(session)
  }

  #forget(session: SessionRecord): void {
    this.#sessions.delete(session.sessionId)
    this.#sessionIdsByIdentity.delete(identityKey(session))
  }

  #timeOf(now: number | undefined): number {
    // Tests for a number and not for truth, so a time of 0 is taken as given.
    return isFiniteNumber(now) ? now : this.#clock()
  }
}
