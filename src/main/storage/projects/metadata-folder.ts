/*
 * Builds and refreshes the metadata of a project: its directories, memory files, manifest and
 * project record. A first pass creates folders, then the record, the memory files and the
 * manifest, all stamped with one time, and returns the layout. A refresh reads the record back,
 * lists the canvas files now in the root and writes both the record and its copy.
 * updateProjectFile runs the two in that order, so the refresh finds the folders and the record in
 * place.
 */
import { existsSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { asRecord, asText } from '#shared/kit/values.ts'
import { isCanvasFileName } from '#shared/bridge/workflow-payload.ts'
import { makeFolder } from '#main/platform/files/folders.ts'
import { createJsonIfMissing, readJsonOrNull, replaceJsonDurable } from '#main/platform/files/text-files.ts'
import { ensureArtifactDirectories } from './artifacts/artifact-folders.ts'
import { getProjectMemoryLayout, type ProjectMemoryLayout } from './layout.ts'
import { ensureProjectMemorySchema, MEMORY_FILE_SUFFIX } from './memory-files.ts'

// Everything here runs inside the file gate of the project, held by the caller.

const AGENT_IDS = ['director', 'writer', 'art', 'audio', 'camera', 'code', 'reviewer']

/**
 * The first three values are joined to the memory path as file names; the two with an asterisk
 * serve only as patterns in the manifest.
 */
const MEMORY_SCOPES = {
  project: 'project.memory.json',
  skill: 'skill.memory.json',
  run: 'run.memory.json',
  agents: 'agents/*.memory.json',
  workflows: 'workflows/*.memory.json',
}

function createFolders(layout: ProjectMemoryLayout): void {
  for (const path of [layout.agentsPath, layout.skillsPath, layout.workflowsPath, layout.runsPath]) makeFolder(path)
  ensureArtifactDirectories(layout.artifactsPath)
  for (const path of [layout.cachePath, layout.workflowBackupsPath]) makeFolder(path)
}

function createMemoryFiles({ memoryPath, agentsPath }: ProjectMemoryLayout, time: string): void {
  // The timestamps come after the spread, so a caller's fields cannot replace them, while they
  // could replace version or scope.
  const create = (path: string, scope: string, fields: object) =>
    createJsonIfMissing(path, { version: 1, scope, ...fields, createdAt: time, updatedAt: time })
  ensureProjectMemorySchema(join(memoryPath, MEMORY_SCOPES.project), time)
  create(join(memoryPath, MEMORY_SCOPES.skill), 'skill', { experiences: [] })
  create(join(memoryPath, MEMORY_SCOPES.run), 'run', { candidateSchemaVersion: 2, candidates: [] })
  for (const agentId of AGENT_IDS) {
    create(join(agentsPath, agentId + MEMORY_FILE_SUFFIX), 'agent', { agentId, habits: [], corrections: [] })
  }
}

function writeMemoryManifest(projectPath: string, layout: ProjectMemoryLayout, updatedAt: string): void {
  const { memoryPath, runsPath, artifactsPath, artifactFolders, cachePath } = layout
  const paths = { projectPath, memoryPath, runsPath, artifactsPath, artifactFolders, cachePath }
  const manifest = { version: 1, ...paths, scopes: MEMORY_SCOPES, policy: 'candidate-first', updatedAt }
  // Unlike the files above, the manifest is replaced on every pass, so its paths follow a project
  // whose folder was moved.
  replaceJsonDurable(layout.manifestPath, manifest)
}

function projectRecord(folderPath: string, stored: unknown, time: string, workflowFiles: readonly string[]) {
  // Only the name and creation date are carried over; other stored fields are dropped. With null,
  // as for a new project, the folder's own name and the current time are used: /films/Night
  // becomes "Night".
  const { name, createdAt } = asRecord(stored)
  return {
    version: 1,
    name: asText(name, basename(folderPath)),
    projectPath: folderPath,
    createdAt: createdAt ?? time,
    updatedAt: time,
    workflowFiles,
  }
}

/** Creates whatever the metadata folder lacks. */
export function ensureProjectMemory(folderPath: string): ProjectMemoryLayout {
  const layout = getProjectMemoryLayout(folderPath)
  const time = new Date().toISOString()
  createFolders(layout)
  // A new record starts with an empty list of canvases; refreshProjectRecord fills it in.
  createJsonIfMissing(layout.projectFilePath, projectRecord(folderPath, null, time, []))
  createMemoryFiles(layout, time)
  writeMemoryManifest(folderPath, layout, time)
  return layout
}

/** The names in a folder that end like a canvas file, whatever they are, sorted by code unit. */
export function workflowFileNames(folderPath: string): string[] {
  // A folder that does not exist counts as empty instead of throwing.
  const names = existsSync(folderPath) ? readdirSync(folderPath) : []
  return names.filter(isCanvasFileName).sort()
}

export function refreshProjectRecord(folderPath: string, { projectFilePath }: ProjectMemoryLayout): void {
  const time = new Date().toISOString()
  // The stored record must be read before it is replaced, or the project would lose its name and
  // creation date.
  const record = projectRecord(folderPath, readJsonOrNull(projectFilePath), time, workflowFileNames(folderPath))
  replaceJsonDurable(projectFilePath, record)
  // The .bak receives the same new record, not the previous one.
  replaceJsonDurable(`${projectFilePath}.bak`, record)
}

/** Afterwards the project record names every canvas file of the root. */
export function updateProjectFile(folderPath: string): ProjectMemoryLayout {
  const layout = ensureProjectMemory(folderPath)
  refreshProjectRecord(folderPath, layout)
  return layout
}
