import { existsSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve, sep } from 'node:path'
import { asRecord, clamp, isFiniteNumber, type UnknownRecord } from '#shared/kit/values.ts'
import { makeFolder } from '#main/platform/files/folders.ts'
import { redactTexts, sanitizeDiagnosticValue } from './redaction.ts'
import { buildAgentChatSummary, buildPromptMarkdown, buildSkillDispatchMarkdown } from './reports/chat-reports.ts'
import { buildGenerationTraceSummary } from './reports/generation-report.ts'
import {
  buildMemoryCandidateMarkdown,
  buildMemoryDiagnosticsMarkdown,
  buildMemoryReferencesMarkdown,
} from './reports/memory-reports.ts'
import { buildCanvasSnapshotSummary, buildRendererDiagnosticSummary } from './reports/page-reports.ts'
import { either, records } from './reports/report-text.ts'
import { buildNodeMarkdown, buildSummary } from './reports/run-reports.ts'

// One folder for each record, in the `diagnostics` folder of a canvas root's metadata folder: the record itself, and
// reports for people. All of it is synchronous, and callers have checked the folder.

export const DIAGNOSTICS_FOLDER = 'diagnostics'
export const DEFAULT_RETAIN_COUNT = 20

const MAX_NAME_LENGTH = 80

export type CategoryFolder = 'runs' | 'agent-chat' | 'generation-traces' | 'renderer' | 'canvas-snapshots'

interface Category {
  readonly folder: CategoryFolder
  readonly idField: string
  /** Before the stamp, when a record has no id. */
  readonly namePrefix: string
  readonly recordFile: string
  readonly retainCount: number
  readonly clean: (record: UnknownRecord) => unknown
  readonly writeReports: (entryFolder: string, record: UnknownRecord) => void
}

export interface SavedRecord {
  readonly path: string
  /** What the retention removed, newest first. */
  readonly removed: readonly string[]
}

export const timeStamp = (moment: Date): string => moment.toISOString().replace(/[:.]/g, '-')

export function sanitizeFileName(value: unknown, fallback = 'untitled'): string {
  const clean = (text: string) =>
    text
      .replace(/[\\/:*?"<>|]/g, '-')
      .replace(/\s+/g, ' ')
      .trim()
  return (clean(either(value, fallback)) || clean(fallback)).slice(0, MAX_NAME_LENGTH)
}

export function ensureInside(parent: string, target: string): string {
  const [root, path] = [resolve(parent), resolve(target)]
  if (path === root || path.startsWith(root + sep)) return path
  throw new Error('Refusing to write outside diagnostics directory')
}

export const clampRetainCount = (value: unknown): number =>
  isFiniteNumber(value) ? clamp(Math.round(value), 1, 100) : DEFAULT_RETAIN_COUNT

const writeMarkdown = (folder: string, name: string, text: string): void =>
  writeFileSync(join(folder, name), `${text.trimEnd()}\n`)

function writeNodeReports(folder: string, nodes: readonly UnknownRecord[]): void {
  nodes.forEach((node, index) => {
    const name = `${positionOf(index)}-${nameOf(node.title, node.id)}.md`
    writeMarkdown(folder, name, buildNodeMarkdown(node, either(node.title, node.id)))
  })
}

const positionOf = (index: number): string => String(index + 1).padStart(2, '0')
/** A blank title counts as none. */
const nameOf = (title: unknown, otherwise: unknown): string => sanitizeFileName(title, sanitizeFileName(otherwise))

function writeRunReports(entryFolder: string, run: UnknownRecord): void {
  const [nodesFolder, workspacesFolder] = ['nodes', 'role-workspaces'].map((name) => {
    const folder = ensureInside(entryFolder, join(entryFolder, name))
    makeFolder(folder)
    return folder
  }) as [string, string]
  writeMarkdown(entryFolder, 'summary.md', buildSummary(run))
  writeNodeReports(nodesFolder, records(run.primaryNodes))
  records(run.roleWorkspaces).forEach((workspace, index) => {
    const name = `${positionOf(index)}-${nameOf(workspace.workspaceTitle, workspace.workspaceKey)}`
    const folder = ensureInside(workspacesFolder, join(workspacesFolder, name))
    makeFolder(folder)
    writeNodeReports(folder, records(workspace.nodes))
  })
}

function writeChatReports(entryFolder: string, chat: UnknownRecord): void {
  const context = asRecord(chat.contextPackage)
  const result = asRecord(chat.result)
  const classification = context.memoryClassification || chat.memoryClassification
  const reports = {
    'summary.md': buildAgentChatSummary(chat),
    'context.md': either(context.text, '暂无上下文包。'),
    'memory-references.md': buildMemoryReferencesMarkdown(context.memoryReferences),
    'memory-candidates.md': buildMemoryCandidateMarkdown(context.memoryCandidates, classification),
    'memory-diagnostics.md': buildMemoryDiagnosticsMarkdown(chat.memoryDiagnostics),
    'skill-dispatch.md': buildSkillDispatchMarkdown(chat.skillDispatch),
    'prompt.md': buildPromptMarkdown(chat.modelRequest),
    'response.md': either(result.output, result.error, '无模型回复。'),
    'model-response.md': either(result.modelOutput, '未记录原始模型回复。'),
  }
  for (const [name, text] of Object.entries(reports)) writeMarkdown(entryFolder, name, text)
}

const summaryOnly = (build: (record: UnknownRecord) => string) => (entryFolder: string, record: UnknownRecord) =>
  writeMarkdown(entryFolder, 'summary.md', build(record))

const RUN: Category = {
  folder: 'runs',
  idField: 'runId',
  namePrefix: '',
  recordFile: 'run.json',
  retainCount: DEFAULT_RETAIN_COUNT,
  clean: redactTexts,
  writeReports: writeRunReports,
}
const CHAT: Category = {
  folder: 'agent-chat',
  idField: 'chatId',
  namePrefix: 'chat-',
  recordFile: 'chat.json',
  retainCount: DEFAULT_RETAIN_COUNT,
  clean: redactTexts,
  writeReports: writeChatReports,
}
const TRACE: Category = {
  folder: 'generation-traces',
  idField: 'traceId',
  namePrefix: 'generation-',
  recordFile: 'trace.json',
  retainCount: 100,
  // Made free of secrets where it is built, with the digests of the original prompts.
  clean: (trace) => trace,
  writeReports: summaryOnly(buildGenerationTraceSummary),
}
const RENDERER: Category = {
  folder: 'renderer',
  idField: 'eventId',
  namePrefix: 'renderer-',
  recordFile: 'event.json',
  retainCount: 80,
  clean: sanitizeDiagnosticValue,
  writeReports: summaryOnly(buildRendererDiagnosticSummary),
}
const SNAPSHOT: Category = {
  folder: 'canvas-snapshots',
  idField: 'snapshotId',
  namePrefix: 'canvas-',
  recordFile: 'snapshot.json',
  retainCount: 40,
  clean: sanitizeDiagnosticValue,
  writeReports: summaryOnly(buildCanvasSnapshotSummary),
}

export const CATEGORY_FOLDERS: readonly CategoryFolder[] = [RUN, CHAT, TRACE, RENDERER, SNAPSHOT].map(
  ({ folder }) => folder,
)

const categoryPath = (metaPath: string, folder: CategoryFolder): string => join(metaPath, DIAGNOSTICS_FOLDER, folder)

function cleanupOldRuns(categoryFolder: string, retainCount: unknown): string[] {
  if (!existsSync(categoryFolder)) return []
  const dated = readdirSync(categoryFolder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => ({ name, time: statSync(join(categoryFolder, name), { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
  const old = dated.toSorted((a, b) => b.time - a.time).slice(clampRetainCount(retainCount))
  for (const { name } of old) {
    rmSync(ensureInside(categoryFolder, join(categoryFolder, name)), { recursive: true, force: true })
  }
  return old.map(({ name }) => name)
}

function entryNameOf(id: unknown, fallback: string): string {
  const name = sanitizeFileName(id, fallback)
  // One dot would name the category's own folder.
  return name === '.' ? fallback : name
}

function save(category: Category, metaPath: string, received: unknown, retainCount?: unknown): SavedRecord {
  const categoryFolder = categoryPath(metaPath, category.folder)
  makeFolder(categoryFolder)
  const record = asRecord(category.clean(asRecord(received)))
  const now = new Date()
  const name = entryNameOf(record[category.idField], category.namePrefix + timeStamp(now))
  const path = ensureInside(categoryFolder, join(categoryFolder, name))
  makeFolder(path)
  writeFileSync(join(path, category.recordFile), `${JSON.stringify(record, null, 2)}\n`)
  category.writeReports(path, record)
  // Writing into a folder that was there leaves its time old, and the retention would take what was just saved.
  utimesSync(path, now, now)
  return {
    path,
    removed: cleanupOldRuns(categoryFolder, retainCount === undefined ? category.retainCount : retainCount),
  }
}

type Save<Answer> = (metaPath: string, record: unknown, retainCount?: unknown) => Answer & { readonly ok: true }

export const saveDeveloperRunDiagnostic: Save<{ runPath: string; removedRuns: readonly string[] }> = (...args) => {
  const { path, removed } = save(RUN, ...args)
  return { ok: true, removedRuns: removed, runPath: path }
}

export const saveAgentChatDiagnostic: Save<{ chatPath: string; removedChats: readonly string[] }> = (...args) => {
  const { path, removed } = save(CHAT, ...args)
  return { ok: true, removedChats: removed, chatPath: path }
}

export const saveGenerationTraceDiagnostic: Save<{ tracePath: string; removedTraces: readonly string[] }> = (
  ...args
) => {
  const { path, removed } = save(TRACE, ...args)
  return { ok: true, removedTraces: removed, tracePath: path }
}

export const saveRendererDiagnostic: Save<{ eventPath: string; removedRendererEvents: readonly string[] }> = (
  ...args
) => {
  const { path, removed } = save(RENDERER, ...args)
  return { ok: true, eventPath: path, removedRendererEvents: removed }
}

export const saveCanvasSnapshotDiagnostic: Save<{ snapshotPath: string; removedCanvasSnapshots: readonly string[] }> = (
  ...args
) => {
  const { path, removed } = save(SNAPSHOT, ...args)
  return { ok: true, removedCanvasSnapshots: removed, snapshotPath: path }
}

/** Removes the assistant's developer details of a canvas root. */
export type ClearAssistantDetails = (rootPath: string) => void

export function clearDeveloperRunDiagnostics(metaPath: string, clearAssistantDetails: ClearAssistantDetails) {
  clearAssistantDetails(dirname(metaPath))
  for (const folder of CATEGORY_FOLDERS) rmSync(categoryPath(metaPath, folder), { recursive: true, force: true })
  for (const folder of CATEGORY_FOLDERS) makeFolder(categoryPath(metaPath, folder))
  return {
    ok: true as const,
    runsRoot: categoryPath(metaPath, 'runs'),
    chatsRoot: categoryPath(metaPath, 'agent-chat'),
    tracesRoot: categoryPath(metaPath, 'generation-traces'),
    rendererRoot: categoryPath(metaPath, 'renderer'),
    snapshotsRoot: categoryPath(metaPath, 'canvas-snapshots'),
  }
}
