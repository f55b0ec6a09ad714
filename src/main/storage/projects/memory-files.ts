/*
 * Names, creates and upgrades the JSON memory files of a project and its canvases. A canvas's file
 * name is derived in workflowMemoryId from the header's id, or from the canvas file name when
 * there is no id, so the code that creates the file and the code that looks for it agree. Project
 * memory starts from defaults; ensureProjectMemorySchema merges stored content over them and
 * writes only when the merge changes something.
 */
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { asList, asRecord, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { UNTITLED_CANVAS, WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { recordOrSetAside } from '#main/platform/files/damaged-files.ts'
import { createJsonIfMissing, replaceJsonDurable } from '#main/platform/files/text-files.ts'
import type { ProjectMemoryLayout } from './layout.ts'

// The memory files that come and go with a project and its canvases.

export const MEMORY_FILE_SUFFIX = '.memory.json'
export const MAX_MEMORY_ID_LENGTH = 80

/**
 * Values other than text or numbers become empty and so give way to the fallback. The number 0
 * becomes '0' and is kept as an id.
 */
const idText = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')

/**
 * Each forbidden character becomes a dash of its own, while a run of spaces becomes a single one:
 * 'a: b' turns into 'a- b' and then 'a--b'.
 */
export const fileSafeText = (text: string): string =>
  text
    .trim()
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, '-')
    .replace(/\s+/g, '-')

/** A text fit for a file name; it names a canvas's memory file and its diagnostics records. */
export function safeMemoryId(value: unknown, fallback = ''): string {
  // The fallback is chosen before cleaning. An id of only spaces therefore wins over it, cleans to
  // nothing and ends as 'workflow'. The cut to 80 characters comes after the cleaning.
  return fileSafeText(idText(value) || fallback).slice(0, MAX_MEMORY_ID_LENGTH) || 'workflow'
}

export function workflowMemoryId(header: unknown, fileName = ''): string {
  return safeMemoryId(asRecord(header).id, basename(fileName, WORKFLOW_FILE_SUFFIX))
}

export function getWorkflowMemoryFilePath(layout: ProjectMemoryLayout, header: unknown, fileName?: string): string {
  // Different ids can share one file, since 'a/b' and 'a:b' both clean to 'a-b'.
  return join(layout.workflowsPath, workflowMemoryId(header, fileName) + MEMORY_FILE_SUFFIX)
}

export function createWorkflowMemoryDefaults(workflowId: string, title: unknown, time = new Date().toISOString()) {
  return {
    version: 1,
    scope: 'workflow',
    workflowId,
    workflowTitle: trimmedText(title) || UNTITLED_CANVAS,
    summary: '',
    decisions: [],
    contextNotes: [],
    candidateSchemaVersion: 2,
    memoryCandidates: [],
    createdAt: time,
    updatedAt: time,
  }
}

/** An existing memory file is never touched. */
export function ensureWorkflowMemory(layout: ProjectMemoryLayout, header: unknown, fileName?: string) {
  const workflowId = workflowMemoryId(header, fileName)
  const filePath = getWorkflowMemoryFilePath(layout, header, fileName)
  createJsonIfMissing(filePath, createWorkflowMemoryDefaults(workflowId, asRecord(header).title))
  return { filePath, workflowId }
}

export function createProjectSettingSetDefaults() {
  return {
    story: { logline: '', summary: '', notes: [] },
    screenplay: { breakdown: [], sourceRefs: [] },
    characters: { assets: [], voiceNotes: [] },
    scenes: { assets: [], environmentNotes: [] },
    visualStyle: { summary: '', rules: [], negativeRules: [] },
    productionPlan: { currentStage: 'intake', milestones: [], nextActions: [] },
    assetRegistry: { items: [] },
    decisions: [],
  }
}

/** A stored value stays when it is of its default's kind; keys beyond the defaults stay too. */
export function normalizeProjectSettingSetSection(stored: unknown, defaults: unknown): unknown {
  // The default decides the kind. A list is checked only as a whole, not by its items; a record is
  // handled key by key; for other values the types must match, so a stored 5 gives way to a
  // default ''.
  if (Array.isArray(defaults)) return asList(stored)
  if (!isRecord(defaults)) return typeof stored === typeof defaults ? stored : defaults
  // The order of the spreads matters: stored values bring in their additional keys, and the
  // normalized members come last so that a stored value of the wrong kind cannot win.
  return { ...defaults, ...asRecord(stored), ...normalizeMembers(asRecord(stored), defaults) }
}

/**
 * The result has exactly the keys of the defaults; keeping additional keys is left to the caller's
 * spread.
 */
function normalizeMembers(stored: UnknownRecord, defaults: UnknownRecord): UnknownRecord {
  return Object.fromEntries(
    Object.entries(defaults).map(([key, fallback]) => [key, normalizeProjectSettingSetSection(stored[key], fallback)]),
  )
}

export const normalizeProjectSettingSet = (stored: UnknownRecord): UnknownRecord =>
  normalizeMembers(stored, createProjectSettingSetDefaults())

export function createProjectMemoryDefaults(time: string) {
  return {
    version: 1,
    scope: 'project',
    facts: [],
    preferences: [],
    lockedAssets: [],
    projectSettingSetSchemaVersion: 1,
    projectSettingSet: createProjectSettingSetDefaults(),
    createdAt: time,
    updatedAt: time,
  }
}

function upgradeProjectMemory(record: UnknownRecord, time: string): UnknownRecord {
  // The two projectBible keys are taken out here so that the spread below does not carry them into
  // the upgraded file. Their content is used only when projectSettingSet is not a record.
  const { projectBible, projectBibleSchemaVersion, ...stored } = record
  const settingSet = asRecord(isRecord(stored.projectSettingSet) ? stored.projectSettingSet : projectBible)
  // Stored values override the defaults, so an existing createdAt survives; the fields listed
  // after the spread are then forced into shape.
  return {
    ...createProjectMemoryDefaults(time),
    ...stored,
    facts: asList(stored.facts),
    preferences: asList(stored.preferences),
    lockedAssets: asList(stored.lockedAssets),
    projectSettingSetSchemaVersion: 1,
    projectSettingSet: normalizeProjectSettingSet(settingSet),
  }
}

/** Every save passes here, so it never costs the user their memory: a locked file stays, a damaged one is kept. */
export function ensureProjectMemorySchema(filePath: string, time: string): void {
  let text: string
  try {
    text = readFileSync(filePath, 'utf8')
  } catch (error) {
    // Only a file that is truly absent is created. Any other read error returns with the path
    // untouched.
    if (errorCode(error) === 'ENOENT') createJsonIfMissing(filePath, createProjectMemoryDefaults(time))
    return
  }
  const stored = recordOrSetAside(filePath, text)
  const upgraded = upgradeProjectMemory(asRecord(stored), time)
  // The comparison includes key order. An upgraded file already has the order this merge produces,
  // so the next run finds equal text and does not write.
  if (JSON.stringify(upgraded) !== JSON.stringify(stored)) replaceJsonDurable(filePath, upgraded)
}
