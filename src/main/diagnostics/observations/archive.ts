/*
 * Packs a snapshot of generation observations into a zip of four JSON entries and a readme, and
 * can keep that zip on disk. Building happens wholly in memory, so a caller that wants only the
 * bytes touches no file. Writing starts from the same build, puts the bytes in the exports folder
 * under the given root, and reads them back before a receipt is given.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { diagnosticsFailure } from '#shared/diagnostics/failures.ts'
import type { BuildMetadata } from '#main/platform/build-metadata.ts'
import { prettyJson, writeScopedBytesDurable } from '#main/platform/files/scoped-files.ts'
import { sha256 } from '#primitives'
import { createZipFromEntries } from '../archives/zip.ts'
import type { GenerationCollectionStatus, GenerationObservationSnapshot } from './store.ts'

/**
 * Goes into the manifest and to the zip writer alike, so both name the same set of entries. The
 * correlations entry has a schema version of its own, which does not move with this one.
 */
const ENTRY_SET = 3

export interface ArchiveInput extends BuildMetadata {
  readonly appVersion: string
  readonly platform: string
  readonly exportedAt: string
  readonly snapshot: GenerationObservationSnapshot
}

export interface GenerationArchive {
  readonly zipBytes: Buffer
  readonly evidenceTruncated: boolean
  readonly availability: GenerationCollectionStatus['availability']
}

export interface ArchiveReceipt extends Omit<GenerationArchive, 'zipBytes'> {
  readonly archivePath: string
  readonly archiveName: string
  readonly sizeBytes: number
}

/**
 * Typed over the whole union, so a new availability does not compile until it has a sentence here.
 */
const AVAILABILITY: Readonly<Record<GenerationCollectionStatus['availability'], string>> = {
  'account-unavailable': '导出时没有登录账号，因此没有生成记录。',
  partial: '部分记录未能读取或保存，本包不完整。',
  recorded: '已包含当前账号在本机的生成记录。',
  empty: '当前账号在本机还没有生成记录。',
}

const readme = (exportedAt: string, { availability }: GenerationCollectionStatus): string =>
  [
    'Tessary Hub · 生成诊断包',
    '',
    `导出时间：${exportedAt}`,
    `记录情况：${AVAILABILITY[availability]}`,
    '',
    'generation-observations.json：每次生成从报价到显示各步骤的状态、时间与数量。',
    'generation-correlations.json：云端任务的编号。经您同意后附带，用于在云端查找对应任务。',
    'collection-status.json：记录是否完整。',
    'manifest.json：版本与导出信息。',
    '',
    '本包不含提示词、标题、文件路径、地址或密钥。',
    '本文件只保存到本机，未上传或自动发送。',
    '',
  ].join('\n')

/**
 * Everything in the input but the snapshot is spread into the manifest. A field added to
 * ArchiveInput or BuildMetadata is therefore exported too, without a change here.
 */
export function buildArchive({ snapshot, ...facts }: ArchiveInput): GenerationArchive {
  const { observations, correlations, collection } = snapshot
  const { evidenceTruncated } = observations
  const texts = {
    'manifest.json': prettyJson({ schemaVersion: ENTRY_SET, ...facts, evidenceTruncated }),
    'generation-observations.json': prettyJson(observations),
    'generation-correlations.json': prettyJson({ schemaVersion: 1, correlations }),
    'collection-status.json': prettyJson(collection),
    'README.txt': readme(facts.exportedAt, collection),
  }
  const entries = Object.entries(texts).map(([name, text]) => ({ name, bytes: Buffer.from(text) }))
  const zipBytes = createZipFromEntries(entries, { schemaVersion: ENTRY_SET, date: new Date(facts.exportedAt) })
  return { zipBytes, evidenceTruncated, availability: collection.availability }
}

export function createArchive(rootPath: string, input: ArchiveInput): ArchiveReceipt {
  const { zipBytes, ...facts } = buildArchive(input)
  // An export at 2025-03-04T10:00:00.000Z has 2025-03-04 in its name; eight random hex digits keep
  // exports of the same day apart.
  const archiveName = `Tessary Hub-生成诊断-${input.exportedAt.slice(0, 10)}-${randomUUID().slice(0, 8)}.zip`
  const archivePath = join(rootPath, 'diagnostics', 'exports', archiveName)
  writeScopedBytesDurable(rootPath, archivePath, zipBytes, { createOnly: true })
  // Compares what the disk gives back with what was built, so a receipt is returned only for a
  // file that reads the same.
  if (sha256(readFileSync(archivePath)) !== sha256(zipBytes)) throw diagnosticsFailure('SAFE_DIAGNOSTICS_EXPORT_FAILED')
  return { archivePath, archiveName, ...facts, sizeBytes: zipBytes.length }
}
