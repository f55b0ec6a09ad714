import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { asList, compareCodeUnits, isRecord } from '#shared/kit/values.ts'
import { digestFile } from '#main/platform/files/file-digest.ts'
import type { StoredNode } from './canvas-draft.ts'
import { failSource, orFailSource } from './failure.ts'

/** An address that names no file of this machine, or one that dies with its page. */
export const isForeignAddress = (text: string): boolean => /^(?:https?|data|blob):/i.test(text)
export const isFileAddress = (text: string): boolean => /^file:/i.test(text)

/** What the canvas shows of a node now; earlier versions of its results may be gone from the disk. */
function shownValues({ data }: StoredNode): readonly unknown[] {
  const assets = [data['generatedAsset'], ...asList(data['generatedAssets'])].filter(isRecord)
  return [
    data['filePath'],
    data['thumbnailPath'],
    data['objectUrl'],
    ...assets.flatMap(({ path, thumbnailPath, url }) => [path, thumbnailPath, url]),
  ]
}

/** The absolute path of a value that names a local file; null for any other value. */
function localReference(value: unknown, canvasFolder: string): string | null {
  const text = typeof value === 'string' ? value.trim() : ''
  if (text === '' || isForeignAddress(text)) return null
  if (!isFileAddress(text)) return resolve(canvasFolder, text)
  try {
    return resolve(fileURLToPath(text))
  } catch {
    return failSource('INVALID_REFERENCE')
  }
}

export const localReferencesOf = (node: StoredNode, canvasPath: string): readonly string[] =>
  shownValues(node).flatMap((value) => localReference(value, dirname(canvasPath)) ?? [])

export interface LocalReference {
  /** Two spellings that differ in letter case alone are one reference. */
  readonly normalizedPath: string
  readonly resolvedPath: string
}

export function collectReferences(nodes: readonly StoredNode[], canvasPath: string): readonly LocalReference[] {
  const paths = nodes.flatMap((node) => localReferencesOf(node, canvasPath))
  return [...new Map(paths.map((path) => [path.toLowerCase(), path]))]
    .map(([normalizedPath, resolvedPath]) => ({ normalizedPath, resolvedPath }))
    .toSorted((a, b) => compareCodeUnits(a.normalizedPath, b.normalizedPath))
}

async function digestReference(path: string): Promise<{ readonly size: number; readonly digest: string }> {
  const status = await stat(path)
  if (!status.isFile()) failSource('REFERENCE_MISSING')
  return { size: status.size, digest: (await digestFile(path)).digest }
}

/** One digest over the path, size and content of every file that the canvas shows. */
export async function digestReferences(references: readonly LocalReference[]) {
  const manifest = createHash('sha256')
  let totalReferenceBytes = 0
  for (const { normalizedPath, resolvedPath } of references) {
    const { size, digest } = await orFailSource('REFERENCE_MISSING', () => digestReference(resolvedPath))
    manifest.update(`${normalizedPath}\0${size}\0${digest}\n`)
    totalReferenceBytes += size
  }
  return {
    mediaManifestSha256: manifest.digest('hex'),
    missingReferenceCount: 0,
    referenceCount: references.length,
    totalReferenceBytes,
  }
}
