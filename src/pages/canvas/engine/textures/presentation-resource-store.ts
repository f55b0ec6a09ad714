/*
 * Pure bookkeeping: nothing is loaded, drawn or timed here, and callers report each step together
 * with their own clock value. A record runs from requested through ready and presented to retired,
 * while failure can end the first two states. Outcomes come back as frozen status objects; only a
 * malformed request throws. Retiring merely sets a deadline: the handle stays until enforceBudgets
 * drops it, and only then can forgetGeneration remove the record.
 */
import { compareCodeUnits, finiteOr } from '#shared/kit/values.ts'

/**
 * The list feeds both the type and the runtime check in requestResource; a new kind must also be
 * added to perKind.
 */
export const PRESENTATION_RESOURCE_KINDS = ['active-presentation', 'image-texture', 'video-poster'] as const
export type PresentationResourceKind = (typeof PRESENTATION_RESOURCE_KINDS)[number]
export type ResourceState = 'requested' | 'ready' | 'presented' | 'retired' | 'failed'
export type ResourceLimits = Readonly<Partial<Record<PresentationResourceKind, number>>>

export const DEFAULT_RELEASE_GRACE_MS = 30_000

export interface PresentationResourceRecord<Handle> {
  readonly resourceId: string
  readonly generation: number
  readonly resourceKey: string
  readonly sourceIdentity: string
  readonly kind: PresentationResourceKind
  readonly createdAt: number
  state: ResourceState
  /**
   * Non-null means resident, in whatever state, and this is what the budgets count.
   */
  presentationHandle: Handle | null
  /**
   * Null accepts a ready report with any token.
   */
  abortToken: unknown
  referenceCount: number
  failureReason: string | null
  updatedAt: number
  presentedAt: number | null
  /**
   * Earliest time at which the handle may go. When null, enforceBudgets counts the grace from
   * updatedAt instead.
   */
  releaseAfter: number | null
}

interface Slot<Handle> {
  latestGeneration: number
  /**
   * Set and cleared together with the state "presented", so a slot has at most one such record.
   */
  presented: PresentationResourceRecord<Handle> | null
  readonly records: Map<number, PresentationResourceRecord<Handle>>
}

interface Address {
  readonly resourceId: string
  readonly generation: number
  readonly now: number
}

export interface ResourceRequest extends Address {
  readonly sourceIdentity: string
  readonly kind: PresentationResourceKind
  readonly abortToken?: unknown
}

/**
 * Whole and never negative, so 2.9 finds the record of generation 2 and -3 that of 0.
 */
export const normalizeGeneration = (generation: number) => Math.max(0, Math.trunc(finiteOr(generation, 0)))

/**
 * The const parameter keeps the status a literal type, so callers can narrow on it. The freeze is
 * shallow: records inside an answer stay changeable.
 */
function answer<const Status extends string, Facts extends object>(status: Status, facts: Facts) {
  return Object.freeze({ status, ...facts })
}

function perKind(value: (kind: PresentationResourceKind) => number): Record<PresentationResourceKind, number> {
  return {
    'active-presentation': value('active-presentation'),
    'image-texture': value('image-texture'),
    'video-poster': value('video-poster'),
  }
}

/**
 * Ties fall through to the last change and then to the key, so the choice does not hang on
 * insertion order.
 */
function oldestFirst<Handle>(a: PresentationResourceRecord<Handle>, b: PresentationResourceRecord<Handle>): number {
  return (
    (a.releaseAfter ?? a.updatedAt) - (b.releaseAfter ?? b.updatedAt) ||
    a.updatedAt - b.updatedAt ||
    compareCodeUnits(a.resourceKey, b.resourceKey)
  )
}

/**
 * The books of what each slot shows. Every new source of a slot is a new generation; an older one never overtakes a
 * newer one, and the picture it replaces stays resident through a grace, so that there is no visible gap.
 */
export class PresentationResourceStore<Handle = unknown> {
  readonly #slots = new Map<string, Slot<Handle>>()
  readonly #graceMs: number

  constructor({ releaseGraceMs }: { readonly releaseGraceMs?: number } = {}) {
    this.#graceMs = Math.max(0, finiteOr(releaseGraceMs, DEFAULT_RELEASE_GRACE_MS))
  }

  requestResource(request: ResourceRequest) {
    const { resourceId, sourceIdentity, kind, abortToken = null } = request
    if (!resourceId || !sourceIdentity) throw new Error('resourceId and sourceIdentity are required')
    if (!PRESENTATION_RESOURCE_KINDS.includes(kind)) throw new Error(`unknown presentation resource kind: ${kind}`)
    const generation = normalizeGeneration(request.generation)
    const slot: Slot<Handle> = this.#slots.get(resourceId) ?? {
      latestGeneration: 0,
      presented: null,
      records: new Map(),
    }
    // An equal generation passes: either its record is known, or it was forgotten and starts anew.
    // Only a lower one is stale.
    if (generation < slot.latestGeneration) return answer('stale-generation', { generation, resourceId })

    const facts = { generation, resourceId, resourceKey: `${resourceId}@${generation}` }
    const known = slot.records.get(generation)
    if (known) {
      // One generation stands for one source and kind; a different source needs a higher number.
      if (known.sourceIdentity !== sourceIdentity || known.kind !== kind) return answer('generation-conflict', facts)
      // A retired or failed record without a handle is revived under the new token. One that is
      // retired but still has its handle is left alone and answers "retired".
      if (known.presentationHandle === null && (known.state === 'retired' || known.state === 'failed')) {
        this.#change(known, request.now, { state: 'requested', abortToken, failureReason: null, releaseAfter: null })
      }
      return answer(known.state, facts)
    }

    const now = finiteOr(request.now, 0)
    slot.records.set(generation, {
      ...facts,
      sourceIdentity,
      kind,
      state: 'requested',
      presentationHandle: null,
      abortToken,
      referenceCount: 0,
      failureReason: null,
      createdAt: now,
      updatedAt: now,
      presentedAt: null,
      releaseAfter: null,
    })
    // From here on the older records can no longer become ready, be presented or fail, though
    // their references and deadlines still work.
    slot.latestGeneration = generation
    this.#slots.set(resourceId, slot)
    return answer('requested', facts)
  }

  markResourceReady(ready: Address & { readonly abortToken?: unknown; readonly presentationHandle?: Handle | null }) {
    const found = this.#findLatest(ready)
    if (found.status !== 'found') return found
    const { record } = found
    const { resourceKey, state } = record
    const { presentationHandle = null } = ready
    // Tokens are compared by identity, so a load begun before a revival cannot complete the newer
    // attempt if that has a token of its own.
    if (record.abortToken !== null && record.abortToken !== ready.abortToken) {
      return answer('stale-abort-token', { resourceKey })
    }
    // A load that finishes after its record was retired ends here. Its handle is not stored, so it
    // remains the caller's.
    if (state !== 'requested') return answer('invalid-state', { resourceKey, state })
    // The record stays requested, so a later report with a handle can still succeed.
    if (presentationHandle === null) return answer('invalid-presentation', { resourceKey })
    this.#change(record, ready.now, { state: 'ready', presentationHandle })
    return answer('ready', { resourceKey })
  }

  presentResource(presentation: Address & { readonly frameId: number }) {
    const found = this.#findLatest(presentation)
    if (found.status !== 'found') return found
    const { slot, record } = found
    const { resourceKey, state } = record
    const { frameId, now } = presentation
    const facts: PresentedFacts = {
      duplicateSurfaceCount: 0,
      frameId,
      presentedResourceKey: resourceKey,
      visibleGapCount: 0,
    }
    // Presenting again changes nothing: presentedAt keeps the first time, and no grace is
    // restarted.
    if (state === 'presented') return answer('presented', facts)
    if (state !== 'ready') return answer('not-ready', { resourceKey, state })
    const replaced = slot.presented
    // The old picture keeps its handle for now. Replaced at 1000 with the default grace, it may go
    // from 31000 on.
    if (replaced) this.#retire(replaced, now)
    this.#change(record, now, { state: 'presented', presentedAt: finiteOr(now, 0), releaseAfter: null })
    slot.presented = record
    return answer<'presented', PresentedFacts>('presented', {
      ...facts,
      retiredResourceKey: replaced?.resourceKey ?? null,
    })
  }

  failResource(failure: Address & { readonly reason: string }) {
    const found = this.#findLatest(failure)
    if (found.status !== 'found') return found
    const { slot, record } = found
    const { resourceKey, state } = record
    const { reason, now } = failure
    // What is on screen cannot fail; a failed successor leaves it in place, and the answer names
    // it as preserved.
    if (state !== 'requested' && state !== 'ready') return answer('invalid-state', { resourceKey, state })
    this.#change(record, now, { state: 'failed', failureReason: reason, presentationHandle: null })
    return answer('failed', { preservedResourceKey: slot.presented?.resourceKey ?? null, reason, resourceKey })
  }

  acquireReference({ resourceId, generation, now }: Address) {
    const record = this.#find(resourceId, generation)
    if (!record) return answer('missing', { resourceId })
    const referenceCount = record.referenceCount + 1
    // Clearing the deadline makes the last release start a full grace again, instead of using up
    // what was left.
    this.#change(record, now, { referenceCount, releaseAfter: null })
    return answer('retained', { referenceCount, resourceKey: record.resourceKey })
  }

  releaseReference({ resourceId, generation, now }: Address) {
    const record = this.#find(resourceId, generation)
    if (!record) return answer('missing', { resourceId })
    // Surplus releases stop at zero, so they cannot cancel out a later acquire.
    const referenceCount = Math.max(0, record.referenceCount - 1)
    this.#change(record, now, { referenceCount })
    // Only a deadline cleared by an acquire is set anew. If the record was retired while already
    // referenced, the deadline from that moment stands.
    if (referenceCount === 0 && record.state === 'retired' && record.releaseAfter === null) this.#retire(record, now)
    return answer('released-reference', { referenceCount, resourceKey: record.resourceKey })
  }

  /** A presented, referenced or too young handle stays, even when its kind remains over the limit. */
  enforceBudgets(budget: { readonly limits: ResourceLimits; readonly now: number }) {
    const now = finiteOr(budget.now, 0)
    // A kind without a limit is practically unbounded, and a negative limit counts as 0.
    const limits = perKind((kind) => Math.max(0, Math.trunc(finiteOr(budget.limits[kind], Number.MAX_SAFE_INTEGER))))
    const released = PRESENTATION_RESOURCE_KINDS.flatMap((kind) => {
      // Presented and referenced records count towards the limit though they cannot be released.
      // With 5 resident and a limit of 2 the excess is 3; if just one passes the filters, 4
      // remain.
      const resident = this.#resident(kind)
      return resident
        .filter((record) => record.state !== 'presented' && record.referenceCount === 0)
        .filter((record) => (record.releaseAfter ?? record.updatedAt + this.#graceMs) <= now)
        .sort(oldestFirst)
        .slice(0, Math.max(0, resident.length - limits[kind]))
    })
    for (const record of released) {
      // The handle is merely let go, not disposed of. The answer lists the keys concerned.
      this.#change(record, now, { state: 'retired', presentationHandle: null, releaseAfter: null })
    }
    return answer('enforced', { limits, releasedResourceKeys: released.map((record) => record.resourceKey) })
  }

  retireResource({ resourceId, now }: Omit<Address, 'generation'>): void {
    const slot = this.#slots.get(resourceId)
    if (!slot) return
    slot.presented = null
    // Records retired earlier keep their deadlines; all others, the presented one included, begin
    // their grace now.
    for (const record of slot.records.values()) if (record.state !== 'retired') this.#retire(record, now)
  }

  /**
   * Does nothing for a presented record. Repeating it on a retired one moves the deadline later.
   */
  retireGeneration(resourceId: string, generation: number, now: number): void {
    const record = this.#find(resourceId, generation)
    if (record && record.state !== 'presented') this.#retire(record, now)
  }

  /**
   * True means that no such record remains, even if there was none. The slot keeps its latest
   * generation, so older numbers stay stale after the removal.
   */
  forgetGeneration(resourceId: string, generation: number): boolean {
    const record = this.#find(resourceId, generation)
    if (!record) return true
    const inUse = record.state === 'presented' || record.state === 'requested' || record.referenceCount > 0
    if (inUse || record.presentationHandle !== null) return false
    this.#slots.get(resourceId)?.records.delete(record.generation)
    return true
  }

  forgetReleasedResource({
    resourceId,
    force = false,
  }: {
    readonly resourceId: string
    readonly force?: boolean
  }): boolean {
    const records = [...(this.#slots.get(resourceId)?.records.values() ?? [])]
    // Without force a single record of any state blocks, so only an empty slot goes. With force,
    // requested and resident records are dropped too, unless presented or referenced.
    if (records.some((record) => !force || record.state === 'presented' || record.referenceCount > 0)) return false
    // The latest generation goes with the slot, so the id may start again from any number.
    this.#slots.delete(resourceId)
    return true
  }

  getResource(resourceId: string, generation: number): Readonly<PresentationResourceRecord<Handle>> | null {
    const record = this.#find(resourceId, generation)
    // A frozen copy: later changes do not show in it, but the handle is the same object.
    return record ? Object.freeze({ ...record }) : null
  }

  getPresentedResource(resourceId: string): Readonly<PresentationResourceRecord<Handle>> | null {
    const record = this.#slots.get(resourceId)?.presented
    return record ? Object.freeze({ ...record }) : null
  }

  getSnapshot() {
    const records = this.#records()
    return Object.freeze({
      failedCount: records.filter((record) => record.state === 'failed').length,
      presentedCount: records.filter((record) => record.state === 'presented').length,
      residentCounts: perKind((kind) => this.#resident(kind).length),
      resourceCount: records.length,
      identityCount: this.#slots.size,
    })
  }

  #records(): PresentationResourceRecord<Handle>[] {
    return [...this.#slots.values()].flatMap((slot) => [...slot.records.values()])
  }

  #resident(kind: PresentationResourceKind): PresentationResourceRecord<Handle>[] {
    return this.#records().filter((record) => record.kind === kind && record.presentationHandle !== null)
  }

  #find(resourceId: string, generation: number): PresentationResourceRecord<Handle> | undefined {
    return this.#slots.get(resourceId)?.records.get(normalizeGeneration(generation))
  }

  /**
   * Guards the steps that lead to the screen. The reference methods use the plain lookup instead,
   * because older generations may still be held.
   */
  #findLatest({ resourceId, generation: asked }: Address) {
    const generation = normalizeGeneration(asked)
    const slot = this.#slots.get(resourceId)
    const record = slot?.records.get(generation)
    if (!slot || !record) return answer('missing', { generation, resourceId })
    if (generation !== slot.latestGeneration) return answer('stale-generation', { generation, resourceId })
    return answer('found', { slot, record })
  }

  #change(
    record: PresentationResourceRecord<Handle>,
    now: number,
    changes: Partial<PresentationResourceRecord<Handle>>,
  ): void {
    // The time is merged last, so every change counts as activity and also postpones the release
    // of a ready record that has no deadline.
    Object.assign(record, changes, { updatedAt: finiteOr(now, 0) })
  }

  #retire(record: PresentationResourceRecord<Handle>, now: number): void {
    this.#change(record, now, { state: 'retired', releaseAfter: finiteOr(now, 0) + this.#graceMs })
  }
}

interface PresentedFacts {
  readonly duplicateSurfaceCount: number
  readonly frameId: number
  readonly presentedResourceKey: string
  readonly visibleGapCount: number
  /** Absent when the record was presented already. */
  readonly retiredResourceKey?: string | null
}
