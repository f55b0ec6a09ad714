import { positive } from '#shared/canvas/draft/fields.ts'
import type { MediaKind, RunStage } from '#shared/canvas/types.ts'
import { asRecord, clamp, finiteOr, isOneOf, trimmedText } from '#shared/kit/values.ts'

export interface RunDescriptor {
  readonly kind: MediaKind
  readonly scopeKey: string
  readonly startedAt: number | undefined
  readonly done: boolean
  readonly runKey: string
  /** Runs of one profile take about equally long. */
  readonly profileKey: string
  readonly resultKey: string
}

interface RunRecord {
  readonly key: string
  readonly scope: string
  readonly profile: string
  readonly originalResult: string
  readonly expectedMs: number
  readonly initialAgeMs: number
  readonly observedFromStart: boolean
  activeAt: number | null
  materialAt: number | null
  lastAt: number
  touchedAt: number
  percent: number
  reported: number | null
}

const DEFAULT_DURATIONS_MS: Readonly<Record<MediaKind, number>> = { image: 40_000, video: 180_000, audio: 25_000 }
const MAX_RUNS = 512
const MAX_PROFILES = 128
const KEPT_DURATIONS = 7
const DAY_MS = 24 * 60 * 60 * 1000

export function describeRunForProgress(content: unknown, scopeKey: string, kind: MediaKind): RunDescriptor {
  const data = asRecord(content)
  const firstText = (...keys: string[]) => keys.map((key) => trimmedText(data[key])).find(Boolean) ?? ''
  const startedAt = positive(data.runStartedAt)
  const generatedAt = positive(data.generatedAt)
  const taskId = trimmedText(asRecord(data.generationResultIdentity).taskId)
  const profile = [kind, firstText('modelId'), firstText('specId', 'resolution', 'qualityId'), firstText('durationId')]
  return Object.freeze({
    kind,
    scopeKey,
    startedAt,
    done: data.runStatus === 'done',
    runKey: `${scopeKey}\0${firstText('runExecutionKey', 'runExecutionRequestId') || (startedAt ?? 'observed')}`,
    profileKey: JSON.stringify(profile),
    resultKey: generatedAt ? `generated:${generatedAt}` : taskId && `result:${taskId}`,
  })
}

/** The entry that was stored longest ago gives way. */
function remember<Value>(table: Map<string, Value>, limit: number, key: string, value: Value): void {
  table.delete(key)
  table.set(key, value)
  const [oldest] = table.keys()
  if (oldest !== undefined && table.size > limit) table.delete(oldest)
}

function targetPercent({ reported, materialAt, activeAt, expectedMs }: RunRecord, receiving: boolean, now: number) {
  if (reported !== null) return receiving ? 90 + 9 * reported : 2 + 88 * reported
  if (receiving) return 90 + 8 * (1 - Math.exp(-(now - (materialAt ?? now)) / 8000))
  return 2 + 86 * (1 - Math.exp((-1.8 * (now - (activeAt ?? now))) / expectedMs))
}

function advance(run: RunRecord, stage: RunStage, progress: number | null | undefined, now: number): number | null {
  const elapsed = Math.max(0, now - run.lastAt)
  run.lastAt = Math.max(run.lastAt, now)
  if (stage === 'submitting' || stage === 'queued') {
    if (run.activeAt === null) return null
    run.activeAt += elapsed
    return Math.floor(run.percent)
  }
  const first = run.activeAt === null
  const receiving = stage === 'materializing'
  run.activeAt ??= now - run.initialAgeMs
  if (receiving && run.materialAt === null) [run.materialAt, run.reported] = [now, null]
  if (typeof progress === 'number' && progress >= 0 && progress <= 1) {
    run.reported = Math.max(run.reported ?? 0, progress)
  }
  const target = Math.max(run.percent, targetPercent(run, receiving, now))
  const eased = run.percent + (target - run.percent) * (1 - Math.exp(-Math.min(2000, elapsed) / 600))
  run.percent = first || target - eased < 0.01 ? target : eased
  return Math.min(Math.floor(run.percent), receiving ? 99 : run.reported === null ? 88 : 90)
}

export type RunProgressEstimator = ReturnType<typeof createRunProgressEstimator>

/** Blends the progress that the cloud reports with an estimate learned from the runs that this page saw whole. */
export function createRunProgressEstimator({ wallNow = Date.now }: { readonly wallNow?: () => number } = {}) {
  const runs = new Map<string, RunRecord>()
  const profiles = new Map<string, readonly number[]>()

  function expectedDuration({ profileKey, kind }: RunDescriptor): number {
    const durations = (profiles.get(profileKey) ?? []).toSorted((a, b) => a - b)
    if (durations.length < 3) return DEFAULT_DURATIONS_MS[kind]
    return clamp(durations[Math.floor(durations.length / 2)]!, 5000, 600_000)
  }

  function startRecord(descriptor: RunDescriptor, stage: RunStage, now: number): RunRecord {
    const { startedAt } = descriptor
    const age = startedAt === undefined ? 0 : Math.max(0, wallNow() - startedAt)
    const early = isOneOf(stage, ['submitting', 'queued', 'dispatching'])
    return {
      key: descriptor.runKey,
      scope: descriptor.scopeKey,
      profile: descriptor.profileKey,
      originalResult: descriptor.resultKey,
      expectedMs: expectedDuration(descriptor),
      initialAgeMs: Math.min(DAY_MS, age),
      observedFromStart: startedAt !== undefined && age <= 2000 && early,
      activeAt: null,
      materialAt: null,
      lastAt: now,
      touchedAt: now,
      percent: 2,
      reported: null,
    }
  }

  /** The whole percent to show, or null. */
  function sample(nodeKey: string, of: RunDescriptor, stage: RunStage, progress: number | null, time: number) {
    if (stage === 'reconciling') return null
    const now = finiteOr(time, 0)
    const known = runs.get(nodeKey)
    const continues = known?.scope === of.scopeKey && (known.key === of.runKey || of.done)
    const run = continues ? known : startRecord(of, stage, now)
    if (run !== known || now - run.touchedAt >= 1000) {
      run.touchedAt = now
      remember(runs, MAX_RUNS, nodeKey, run)
    }
    return advance(run, stage, progress, now)
  }

  function hasNewResult(nodeKey: string, { scopeKey, done, resultKey }: RunDescriptor): boolean {
    const run = runs.get(nodeKey)
    return run?.scope === scopeKey && run.activeAt !== null && done && !['', run.originalResult].includes(resultKey)
  }

  /** Ends the node's run; true when it brought a new result. */
  function complete(nodeKey: string, of: RunDescriptor & { readonly presentationReady?: boolean }, now: number) {
    const run = runs.get(nodeKey)
    const succeeded = hasNewResult(nodeKey, of) && of.presentationReady !== false
    runs.delete(nodeKey)
    if (!run || !succeeded) return false
    const duration = now - (run.activeAt ?? now)
    if (run.observedFromStart && duration >= 1000 && duration <= 3_600_000) {
      const durations = [...(profiles.get(run.profile) ?? []), duration].slice(-KEPT_DURATIONS)
      remember(profiles, MAX_PROFILES, run.profile, durations)
    }
    return true
  }

  return Object.freeze({
    sample,
    complete,
    hasNewResult,
    reset: (nodeKey: string) => void runs.delete(nodeKey),
    sizes: () => ({ runs: runs.size, profiles: profiles.size }),
    dispose() {
      runs.clear()
      profiles.clear()
    },
  })
}
