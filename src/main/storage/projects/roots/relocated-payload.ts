import { statSync } from 'node:fs'
import { dirname, isAbsolute, parse, relative, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { orNull } from '#shared/kit/records.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { asText } from '#shared/kit/values.ts'
import { mapFileReferences } from '#shared/registry/file-references.ts'
import { isInside, isNetworkPath, samePath } from '#main/platform/files/paths.ts'

const MAX_VISITS = 300_000

export function relocateReference(reference: string, root: string, aliases: readonly string[]): string {
  const isAddress = /^file:/i.test(reference)
  const path = isAddress ? orNull(() => fileURLToPath(reference)) : reference
  if (!path || !isAbsolute(path)) return reference
  const alias = aliases.find((earlier) => isInside(earlier, path))
  if (alias === undefined) return reference
  const moved = resolve(root, relative(alias, path))
  return isAddress ? pathToFileURL(moved).href : moved
}

const pathOf = (reference: string) => (/^file:/i.test(reference) ? fileURLToPath(reference) : reference)
const sizeOf = (reference: string) => orNull(() => statSync(pathOf(reference)).size)

/**
 * A copied folder is another folder, so its old place is no alias; but each canvas names the root that it was saved
 * under. Of a canvas that was copied alone, a file of the same name here may well be another.
 */
export function relocateCopied(reference: string, root: string, savedUnder: string): string {
  const moved = relocateReference(reference, root, [savedUnder])
  if (moved === reference) return reference
  const here = sizeOf(moved)
  // The canvas may come from a stranger, and name a machine of his.
  const there = isNetworkPath(pathOf(reference)) ? null : sizeOf(reference)
  return here !== null && (there === null || there === here) ? moved : reference
}

/** A copy in which every file reference under an earlier location of the root points into its present one. */
export function projectRelocatedPayload(
  payload: WorkflowPayload,
  root: string,
  aliases: readonly string[],
): WorkflowPayload {
  const savedUnder = asText(payload.draft?.projectRoot)
  const isCopied = isAbsolute(savedUnder) && ![root, ...aliases].some((known) => samePath(known, savedUnder))
  if (!payload.draft || (aliases.length === 0 && !isCopied)) return payload
  let visits = 0
  const relocated = mapFileReferences(
    payload,
    ({ reference }) => {
      const moved = relocateReference(reference, root, aliases)
      return isCopied && moved === reference ? relocateCopied(reference, root, savedUnder) : moved
    },
    () => {
      visits += 1
      if (visits > MAX_VISITS) throw new Error('项目引用层级过深，无法恢复文件位置。')
    },
  )
  return { ...relocated, draft: { ...relocated.draft, projectRoot: root } }
}

/** Where a path was and where it is now, without the folders that both ways end in. */
export function movedTree(from: string, to: string): { readonly from: string; readonly to: string } {
  const isSameName = parse(from).base === parse(to).base && dirname(from) !== from && dirname(to) !== to
  return isSameName ? movedTree(dirname(from), dirname(to)) : { from, to }
}

/** For a canvas whose folder was moved. What lay beside it may have come along, or not. */
export function movedPayload(payload: WorkflowPayload, canvasRoot: string): WorkflowPayload {
  const earlier = asText(payload.draft.projectRoot)
  if (!isAbsolute(earlier) || samePath(earlier, canvasRoot)) return payload
  const around = movedTree(earlier, canvasRoot)
  const moved = mapFileReferences(payload, ({ reference }) => {
    const own = relocateReference(reference, canvasRoot, [earlier])
    return own === reference ? relocateCopied(reference, around.to, around.from) : own
  })
  return { ...moved, draft: { ...moved.draft, projectRoot: canvasRoot } }
}
