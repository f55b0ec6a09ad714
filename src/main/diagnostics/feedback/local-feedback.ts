/*
 * Packs a user's feedback into a ZIP file on the local disk, with a manifest, the cleaned report,
 * a readme and, if given, a diagnostics archive. `exportLocalFeedback` calls `writeLocalFeedback`,
 * which gathers build, platform, time and environment, and that calls
 * `createLocalFeedbackArchive`, which checks everything before it writes. One id and one export
 * time run through the file name and the contents, so the parts can be matched later. Failures are
 * thrown as diagnostics codes, and a receipt is returned only after the file has been read back
 * and compared.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import type { HostApplication, HostSystem } from '#desktop/host.ts'
import { diagnosticsFailure } from '#shared/diagnostics/failures.ts'
import { cleanFeedbackReport } from '#shared/diagnostics/feedback.ts'
import { boolean, isIsoTime, matching, oneOf } from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { BuildMetadata } from '#main/platform/build-metadata.ts'
import { writeScopedBytesDurable } from '#main/platform/files/scoped-files.ts'
import { sha256 } from '#primitives'
import { answerRevealed, type Revealed } from '../archives/reveal.ts'
import { createFeedbackZip } from '../archives/zip.ts'
import {
  badMetadata,
  cleanFeedbackEnvironment,
  type FeedbackEnvironment,
  readFeedbackEnvironment,
  VERSION_TEXT,
} from './environment.ts'

/** A safe archive of diagnostics that goes along. */
export interface FeedbackAttachment {
  readonly zipBytes: Uint8Array
  readonly evidenceTruncated: boolean
  readonly assistantAvailability?: string
}

export interface FeedbackReceipt {
  readonly archivePath: string
  readonly archiveName: string
  readonly feedbackId: string
  readonly diagnosticsIncluded: boolean
  readonly sizeBytes: number
  readonly evidenceTruncated: boolean
  readonly assistantAvailability?: string
}

export type FeedbackAnswer = Revealed<FeedbackReceipt>

export interface FeedbackOptions {
  readonly application: Pick<HostApplication, 'versions' | 'isHardwareAccelerated' | 'folder'>
  readonly appVersion: string
  readonly system: Pick<HostSystem, 'showInFolder'>
  readonly readBuildMetadata: () => BuildMetadata | null
  readonly platform?: NodeJS.Platform
  readonly now?: () => number
}

interface ArchiveInput extends BuildMetadata {
  readonly rootPath: string
  readonly report: unknown
  readonly appVersion: string
  readonly platform: NodeJS.Platform
  readonly exportedAt: string
  readonly diagnostics?: FeedbackAttachment
  readonly environment?: FeedbackEnvironment
}

/**
 * Equal to 12 × 1,048,576 bytes; an attachment of exactly this size is still accepted.
 */
export const MAX_DIAGNOSTIC_BYTES = 12_582_912
const PLATFORMS = ['win32', 'darwin', 'linux'] as const
const COMMIT = /^[0-9a-f]{7,64}$/

const json = (value: object): Buffer => Buffer.from(`${JSON.stringify(value, null, 2)}\n`)

function readme(feedbackId: string, exportedAt: string, hasDiagnostics: boolean): Buffer {
  const lines = [
    'Tessary Hub · 问题反馈包',
    '',
    `反馈编号：${feedbackId}`,
    `导出时间：${exportedAt}`,
    '',
    'feedback.json：用户填写的问题类型、时间、描述与复现步骤。用户文字未经自动脱敏，发送前请检查敏感内容。',
    hasDiagnostics
      ? 'diagnostics.zip：原安全诊断包，包含版本与脱敏运行记录；其范围、缺失和截断见包内说明。'
      : '本次未附带画布诊断记录。',
    'manifest.json：反馈包版本与文件校验信息。',
    '本文件只保存到本机，未上传或自动发送。请将整个ZIP文件交给技术支持。',
    '',
  ]
  // The empty last element ends the text with a line break.
  return Buffer.from(lines.join('\n'))
}

/**
 * Runs before the id is made or a byte is written, so bad metadata leaves no file behind.
 * Platforms outside the three listed are refused.
 */
function checkMetadata(input: ArchiveInput): void {
  matching(input.appVersion, VERSION_TEXT, badMetadata)
  matching(input.buildCommit, COMMIT, badMetadata)
  boolean(input.buildDirty, badMetadata)
  oneOf(input.platform, PLATFORMS as readonly string[], badMetadata)
  // `badMetadata` throws by itself, which is why no `throw` stands here. An absolute root matters
  // because the archive path is joined onto it.
  if (!isAbsolute(input.rootPath) || !isIsoTime(input.exportedAt)) badMetadata()
}

/** Writes the archive into the user-data folder. Nothing is sent anywhere. */
export function createLocalFeedbackArchive(input: ArchiveInput): FeedbackReceipt {
  // A report that arrives through `registerFeedback` has been cleaned once already, so the
  // cleaning has to accept its own output.
  const report = cleanFeedbackReport(input.report)
  checkMetadata(input)
  const { rootPath, appVersion, buildCommit, buildDirty, platform, exportedAt, diagnostics, environment } = input
  // From here on, `attached` being undefined is the one sign that no diagnostics go along;
  // manifest, readme, ZIP and receipt all follow it.
  const attached = diagnostics?.zipBytes
  // Testing `diagnostics` first means that an attachment without proper bytes is refused instead
  // of silently left out. An empty byte array passes and counts as included.
  if (diagnostics && !(attached instanceof Uint8Array && attached.length <= MAX_DIAGNOSTIC_BYTES)) {
    throw diagnosticsFailure('SAFE_DIAGNOSTICS_FEEDBACK_ATTACHMENT_INVALID')
  }
  // Without its hyphens the UUID leaves 32 hex digits after the prefix.
  const feedbackId = `feedback_${randomUUID().replaceAll('-', '')}`
  // The hash lets a recipient verify the attached archive. The environment is checked again
  // because this function is exported and may be handed one that did not come from the reader.
  const manifest = withoutAbsent({
    schema: 'tessary-local-feedback-v1',
    feedbackId,
    exportedAt,
    appVersion,
    buildCommit,
    buildDirty,
    platform,
    environment: environment && cleanFeedbackEnvironment(environment),
    diagnosticsIncluded: attached !== undefined,
    diagnosticsSha256: attached && sha256(attached),
    content: {
      systemDiagnostics: 'existing-safe-schema',
      userDescription: 'user-provided-not-automatically-redacted',
    },
    delivery: 'manual-file-sharing',
    uploaded: false,
  })
  // The id and creation time come after the spread, so they win over fields of the same name in
  // the report. The ZIP date is taken from the export time rather than from the clock.
  const bytes = createFeedbackZip({
    manifest: json(manifest),
    report: json({ ...report, feedbackId, createdAt: exportedAt }),
    readme: readme(feedbackId, exportedAt, attached !== undefined),
    ...(attached && { diagnostics: attached }),
    date: new Date(exportedAt),
  })
  // An export at 2026-12-31T23:30:00.000Z is named 2026-12-31, the day in UTC. The last 12 digits
  // of the id keep apart several exports of one day.
  const archiveName = `Tessary Hub-问题反馈-${exportedAt.slice(0, 10)}-${feedbackId.slice(-12)}.zip`
  const archivePath = join(rootPath, 'feedback', 'exports', archiveName)
  writeScopedBytesDurable(rootPath, archivePath, bytes, { createOnly: true })
  // Compares what is on disk with what was meant to be written, so a receipt is not given for a
  // damaged file.
  if (sha256(readFileSync(archivePath)) !== sha256(bytes)) {
    throw diagnosticsFailure('SAFE_DIAGNOSTICS_FEEDBACK_READBACK_FAILED')
  }
  // The receipt always has a true or false for truncation, even without an attachment, while an
  // empty availability text becomes undefined.
  return Object.freeze(
    withoutAbsent<FeedbackReceipt>({
      archivePath,
      archiveName,
      feedbackId,
      diagnosticsIncluded: attached !== undefined,
      sizeBytes: bytes.length,
      evidenceTruncated: diagnostics?.evidenceTruncated === true,
      assistantAvailability: diagnostics?.assistantAvailability || undefined,
    }),
  )
}

export function writeLocalFeedback(
  options: FeedbackOptions,
  report: unknown,
  diagnostics?: FeedbackAttachment,
): FeedbackReceipt {
  const { application, appVersion, readBuildMetadata, now = Date.now } = options
  const build = readBuildMetadata()
  // The commit is part of the manifest, so an unknown build stops the export before anything is
  // written.
  if (!build) throw diagnosticsFailure('SAFE_DIAGNOSTICS_BUILD_METADATA_UNAVAILABLE')
  // Spreading `build` supplies the commit and the dirty flag that the metadata check expects.
  return createLocalFeedbackArchive({
    rootPath: application.folder('userData'),
    report,
    appVersion,
    ...build,
    platform: options.platform ?? process.platform,
    exportedAt: new Date(now()).toISOString(),
    ...(diagnostics && { diagnostics }),
    environment: readFeedbackEnvironment(application),
  })
}

/**
 * Being async turns the errors that the writer throws directly into a rejected promise. The file
 * is complete before the attempt to show it begins.
 */
export async function exportLocalFeedback(options: FeedbackOptions, report: unknown): Promise<FeedbackAnswer> {
  return answerRevealed(options.system, writeLocalFeedback(options, report))
}
