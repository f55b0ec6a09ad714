/*
 * Builds the zip of diagnostics in memory and then stores it under the canvas's root. The three
 * projected records are validated, and the copies that come back are written as JSON beside a
 * manifest and a readme. When generation material is given, that finished zip becomes one entry of
 * an outer zip. Building touches no disk; storing is a separate step that takes the build, writes
 * its bytes and returns a receipt without them.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { BuildMetadata } from '#main/platform/build-metadata.ts'
import { prettyJson, writeScopedBytesDurable } from '#main/platform/files/scoped-files.ts'
import { METADATA_FOLDER } from '#main/storage/projects/layout.ts'
import type { SafeGenerationLedger } from '../ledger/types.ts'
import {
  type SafeCanvasSnapshot,
  type SafeClassification,
  validateClassificationOutput,
  validateSafeLedger,
  validateSafeSnapshot,
} from './safe-records.ts'
import { createZipFromEntries } from '../archives/zip.ts'

/** A capture in which every identity has become a reference. */
export interface SafeProjection {
  readonly generationAttempts: SafeGenerationLedger
  readonly canvasSnapshot: SafeCanvasSnapshot
  readonly classification: SafeClassification
}

/** What the canvas's timeline of the assistant gives to an archive. */
export interface AssistantMaterial {
  readonly availability: string
  /**
   * Marks the canvas archive as truncated, and with it an outer archive.
   */
  readonly evidenceTruncated: boolean
  readonly timeline: object
  /** A summary for people. */
  readonly summary: readonly string[]
}

/** The archive of generation diagnostics, which holds the service's own ids. */
export interface GenerationMaterial {
  readonly zipBytes: Uint8Array
  /**
   * Marks the outer archive alone, since the canvas archive does not hold this material.
   */
  readonly evidenceTruncated: boolean
}

export interface SafeArchiveInput extends SafeProjection {
  readonly exportedAt: string
  readonly appVersion: string
  readonly build: BuildMetadata
  readonly platform: string
  /**
   * Its presence alone adds the timeline entry and moves the canvas archive from schema 1 to 2.
   */
  readonly assistant?: AssistantMaterial
}

export interface SafeDiagnosticsBuild {
  readonly zipBytes: Uint8Array
  readonly exportedAt: string
  readonly classification: SafeClassification
  readonly evidenceTruncated: boolean
  readonly assistantAvailability?: string
}

/**
 * The bytes are on the disk by now, so their path, name and size stand in for them.
 */
export interface SafeArchiveReceipt extends Omit<SafeDiagnosticsBuild, 'zipBytes' | 'exportedAt'> {
  readonly archivePath: string
  readonly archiveName: string
  readonly sizeBytes: number
}

/**
 * Keyed by the outcome type, so a new outcome does not compile until it has a sentence here.
 */
const OUTCOME_SENTENCES: Readonly<Record<SafeClassification['outcome'], string>> = {
  'insufficient-evidence': '记录不足，不能判断这次生成的结果。',
  'identity-rejected': '结果与发起的生成不一致，已被拒绝。',
  'cloud-failed': '云端没有完成这次生成。',
  'commit-recovery': '结果已收到，尚未完成保存。',
  'presentation-not-switched': '结果已保存，画布没有显示它。',
  'success-changed': '结果已保存并显示，内容有变化。',
  'same-content': '结果已保存并显示，内容与之前相同。',
  'in-progress': '生成仍在进行。',
}

/**
 * The added empty string ends the text with a newline: `a` and `b` become `a\nb\n`.
 */
const text = (lines: readonly string[]): Buffer => Buffer.from([...lines, ''].join('\n'))
const json = (value: object): Buffer => Buffer.from(prettyJson(value))

/**
 * The file names listed here have to be kept in step with the entries packed for the canvas
 * archive, including the timeline that is there only with an assistant.
 */
function readme(input: SafeArchiveInput, evidenceTruncated: boolean): Buffer {
  const { assistant, exportedAt, classification } = input
  return text([
    'Tessary Hub · 安全诊断包',
    '',
    `导出时间：${exportedAt}`,
    `图片生成：${OUTCOME_SENTENCES[classification.outcome]}`,
    evidenceTruncated ? '完整度：部分记录已缺失或截断。' : '完整度：未报告截断（不代表覆盖所有问题）。',
    '',
    'generation-attempts.json：图片生成各阶段的状态、时间与数量。',
    'canvas-snapshot.json：导出时画布上图片节点的状态。',
    'classification.json：根据以上记录得出的结论。',
    ...(assistant ? ['assistant-timeline.json：助手任务与画布活动的状态和时间。'] : []),
    'manifest.json：版本与导出信息。',
    '',
    '本包不含提示词、标题、节点内容、文件路径、密钥或原始编号；编号已换成只在本画布内有效的代号。',
    '本文件只保存到本机，未上传或自动发送。',
    ...(assistant ? ['', ...assistant.summary] : []),
  ])
}

/** Set 1 without the assistant's timeline, set 2 with it; set 4 holds that archive beside the one of generations. */
export function buildSafeDiagnosticsArchive(
  input: SafeArchiveInput,
  generation?: GenerationMaterial,
): SafeDiagnosticsBuild {
  const { exportedAt, assistant, appVersion, build, platform } = input
  // Validation runs before anything is packed, so a bad record throws and no archive comes about.
  // The returned copies are what gets serialised, not the input objects.
  const ledger = validateSafeLedger(input.generationAttempts)
  const snapshot = validateSafeSnapshot(input.canvasSnapshot)
  const classification = validateClassificationOutput(input.classification)
  // Two flags, because each manifest speaks for its own contents. With a complete ledger and
  // assistant but truncated generation evidence, the inner manifest says false and the outer one
  // true.
  const isCanvasTruncated = ledger.evidenceTruncated || assistant?.evidenceTruncated === true
  const evidenceTruncated = isCanvasTruncated || generation?.evidenceTruncated === true
  const date = new Date(exportedAt)

  // The manifest is put first and the entries follow in the order given. An entry that was itself
  // named `manifest.json` would replace it.
  function pack(schemaVersion: number, isTruncated: boolean, entries: Readonly<Record<string, Uint8Array>>): Buffer {
    const manifest = { schemaVersion, exportedAt, appVersion, ...build, platform, evidenceTruncated: isTruncated }
    const all = { 'manifest.json': json(manifest), ...entries }
    return createZipFromEntries(
      Object.entries(all).map(([name, bytes]) => ({ name, bytes })),
      { schemaVersion, date },
    )
  }

  const canvasZip = pack(assistant ? 2 : 1, isCanvasTruncated, {
    'generation-attempts.json': json(ledger),
    'canvas-snapshot.json': json(snapshot),
    'classification.json': json(classification),
    'README.txt': readme(input, isCanvasTruncated),
    ...(assistant && { 'assistant-timeline.json': json(assistant.timeline) }),
  })
  const combined = [
    'Tessary Hub · 安全诊断包',
    '',
    'canvas-assistant.zip：画布、图片生成与助手的诊断记录，不含原始编号。',
    'generation.zip：生成诊断记录。经您同意，其中包含云端任务的编号。',
    '本文件只保存到本机，未上传或自动发送。',
  ]
  // The canvas zip goes in whole, with its own manifest and readme. Without generation material it
  // is the result as it stands, and both truncation flags are then equal.
  const zipBytes = generation
    ? pack(4, evidenceTruncated, {
        'canvas-assistant.zip': canvasZip,
        'generation.zip': generation.zipBytes,
        'README.txt': text(combined),
      })
    : canvasZip
  // An empty availability counts as none, which also decides the file name later.
  return withoutAbsent<SafeDiagnosticsBuild>({
    zipBytes,
    exportedAt,
    classification,
    evidenceTruncated,
    assistantAvailability: assistant?.availability || undefined,
  })
}

/** A time as a file name may hold it. */
export const sanitizeFileStamp = (time: string): string => time.replaceAll(/[^\w-]/g, '-')

/** Into the canvas's own folder. */
export function createSafeDiagnosticsArchive(
  rootPath: string,
  { zipBytes, exportedAt, ...facts }: SafeDiagnosticsBuild,
): SafeArchiveReceipt {
  const subject = facts.assistantAvailability ? '助手画布与生成' : '画布与生成'
  // The stamp turns `03:04:05.678Z` into `03-04-05-678Z`, as colons are not allowed in file names
  // everywhere. The random UUID keeps two exports of the same instant apart.
  const archiveName = `Tessary Hub-${subject}安全诊断包-${sanitizeFileStamp(exportedAt)}-${randomUUID()}.zip`
  const archivePath = join(rootPath, METADATA_FOLDER, 'diagnostics', 'exports', archiveName)
  // Written before the receipt is made, so a failed write throws and yields no receipt.
  // `createOnly` asks for a new file rather than a replacement.
  writeScopedBytesDurable(rootPath, archivePath, zipBytes, { createOnly: true })
  return { archivePath, archiveName, ...facts, sizeBytes: zipBytes.length }
}
