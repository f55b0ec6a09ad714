/*
 * Brings artifact runs into one valid form, both those read from a file and those just made. Each
 * run is repaired with defaults and its artifacts are read one by one; insertion sends the new
 * list through the same normalizer, so the order and the limit hold there as well.
 */
import { asList, isRecord, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import type { Artifact, ArtifactRun, MediaAsset } from '../types.ts'
import { choice, filled, nonEmpty, nonZero, positive, summarizeText } from './fields.ts'
import { contentTypeOfAssets, normalizeMediaAssets } from './media-assets.ts'

export const MAX_ARTIFACT_RUNS = 500
const RUN_TITLE = '产物记录'
const ARTIFACT_TITLE = '运行产物'

/** Older files hold times as numeric text. */
const storedTime = (value: unknown) => nonZero(typeof value === 'string' ? Number(value) : value)

/** Newest first. */
export function normalizeArtifactRuns(stored: unknown): ArtifactRun[] {
  // The order of steps matters: runs left without artifacts go first and use up no place, and
  // sorting comes before the cut so that the oldest runs are the ones lost.
  return asList(stored)
    .filter(isRecord)
    .map(normalizeRun)
    .filter((run) => run.artifacts.length > 0)
    .sort((a, b) => b.completedAt - a.completedAt)
    .slice(0, MAX_ARTIFACT_RUNS)
}

function normalizeRun(stored: UnknownRecord): ArtifactRun {
  const completedAt = storedTime(stored.completedAt)
  const startedAt = storedTime(stored.startedAt) ?? Date.now()
  // A missing end falls back to the start: `startedAt: '5'` alone gives 5 for both. A title such
  // as `第 2 轮` becomes the general run title. In a run that ended at 50, a second artifact without
  // an id is named `artifact-50-1`.
  return {
    id: nonEmpty(stored.id) ?? `run-${completedAt ?? Date.now()}`,
    index: positive(stored.index) ?? 1,
    title: trimmedText(stored.title).replace(/第\s*\d+\s*轮/g, RUN_TITLE) || RUN_TITLE,
    trigger: stored.trigger === 'primary-node' ? 'primary-node' : 'primary-workflow',
    runMode: choice(stored.runMode, ['manual', 'human-review', 'auto-relay']) ?? 'manual',
    startedAt,
    completedAt: completedAt ?? startedAt,
    status: stored.status === 'completed' ? 'completed' : 'partial',
    artifacts: asList(stored.artifacts).flatMap(
      (artifact, position) => normalizeArtifact(artifact, `artifact-${completedAt ?? 0}-${position}`) ?? [],
    ),
  }
}

function normalizeArtifact(stored: unknown, defaultId: string): Artifact | undefined {
  if (!isRecord(stored) || stored.kind === 'role-artifact') return undefined
  const output = trimmedText(stored.output)
  const assets = normalizeMediaAssets(stored.assets)
  // An artifact needs text or at least one readable asset.
  if (!output && assets.length === 0) return undefined
  return withoutAbsent<Artifact>({
    id: nonEmpty(stored.id) ?? defaultId,
    kind: stored.kind === 'primary-output' ? 'primary-output' : 'primary-node',
    contentType:
      choice(stored.contentType, ['text', 'image', 'audio', 'video', 'mixed']) ?? contentTypeOfAssets(assets),
    output,
    prompt: nonEmpty(stored.prompt),
    assets: filled(assets),
    artifactNodeId: nonEmpty(stored.artifactNodeId),
    sourcePrimaryNodeId: nonEmpty(stored.sourcePrimaryNodeId),
    sourceTitle: nonEmpty(stored.sourceTitle) ?? ARTIFACT_TITLE,
    summary: nonEmpty(stored.summary) ?? summarizeArtifact(output, assets, ARTIFACT_TITLE),
    title: nonEmpty(stored.title) ?? ARTIFACT_TITLE,
  })
}

export function summarizeArtifact(output: string, assets: readonly MediaAsset[], fallback: string): string {
  // Text wins over assets. Without text, assets titled A and B are summarized from `A、B`.
  return summarizeText(output) || summarizeText(assets.map((asset) => asset.title).join('、'), fallback)
}

export function nextArtifactRunIndex(runs: readonly Pick<ArtifactRun, 'index'>[]): number {
  // Gaps are not filled: indexes 2 and 5 give 6, and an empty list gives 1.
  return runs.reduce((highest, run) => Math.max(highest, run.index), 0) + 1
}

/** A run with the same id is replaced. */
export function insertArtifactRun(runs: readonly ArtifactRun[], run: Omit<ArtifactRun, 'index'>): ArtifactRun[] {
  const others = runs.filter(({ id }) => id !== run.id)
  // The index is counted over all runs, the replaced one included, so replacing the highest run,
  // 4, yields 5. The new run is put first and, the sort being stable, stays ahead of runs with the
  // same end time.
  return normalizeArtifactRuns([{ ...run, index: nextArtifactRunIndex(runs) }, ...others])
}

export function artifactRunTitle(workflowTitle: string | undefined, subject: string): string {
  return `${trimmedText(workflowTitle) || '当前工作流'} · ${subject}`
}
