import { isAbsolute, relative, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { orNull } from '../../../shared/records.ts'
import type { WorkflowPayload } from '../../../shared/workflow-payload.ts'
import { isInside } from '../../files/paths.ts'

const MAX_VISITS = 300_000
const MAX_DEPTH = 64

/** The fields that name a file, in whichever record of a canvas they stand. Prompts and texts are never touched. */
export const REFERENCE_FIELDS = new Set([
  'path',
  'url',
  'filePath',
  'objectUrl',
  'thumbnailPath',
  'baseImagePath',
  'documentPath',
  'documentBinaryPath',
])

/** What runs and receipts recorded keeps naming the old location: digests are taken over it. */
export const EXECUTION_FIELDS = new Set(['assistantTaskLedger', 'assistantActionLog', 'pendingGeneratedArtifact'])

function relocateReference(reference: string, root: string, aliases: readonly string[]): string {
  const isAddress = /^file:/i.test(reference)
  const path = isAddress ? orNull(() => fileURLToPath(reference)) : reference
  if (!path || !isAbsolute(path)) return reference
  const alias = aliases.find((earlier) => isInside(earlier, path))
  if (alias === undefined) return reference
  const moved = resolve(root, relative(alias, path))
  return isAddress ? pathToFileURL(moved).href : moved
}

/** A copy in which every file reference under an earlier location of the root points into its present one. */
export function projectRelocatedPayload(
  payload: WorkflowPayload,
  root: string,
  aliases: readonly string[],
): WorkflowPayload {
  if (aliases.length === 0 || !payload.draft) return payload
  let visits = 0

  function copy(value: unknown, depth: number): unknown {
    if (typeof value !== 'object' || value === null) return value
    visits += Array.isArray(value) ? 0 : 1
    if (visits > MAX_VISITS || depth > MAX_DEPTH) throw new Error('项目引用层级过深，无法恢复文件位置。')
    if (Array.isArray(value)) return value.map((item) => copy(item, depth + 1))
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, copyField(key, member, depth)]))
  }

  function copyField(key: string, value: unknown, depth: number): unknown {
    if (EXECUTION_FIELDS.has(key)) return structuredClone(value)
    if (REFERENCE_FIELDS.has(key) && typeof value === 'string') return relocateReference(value, root, aliases)
    return copy(value, depth + 1)
  }

  const relocated = copy(payload, 0) as WorkflowPayload
  return { ...relocated, draft: { ...relocated.draft, projectRoot: root } }
}
