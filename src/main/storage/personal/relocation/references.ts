import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { orNull } from '#shared/kit/records.ts'
import { asText } from '#shared/kit/values.ts'
import { mapFileReferences, type ReferenceLocation } from '#shared/registry/file-references.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { digestFile, sameDigest } from '#main/platform/files/file-digest.ts'
import { isInsideOrSame, samePath } from '#main/platform/files/paths.ts'
import { assertOrdinaryFilePath } from '#main/platform/files/stable-reads.ts'
import { movedPayload } from '../../projects/roots/relocated-payload.ts'
import { isWebAddress, ownedPath } from '../../references/carried-files.ts'
import { ensure } from './root-canvases.ts'

const ROOT_PLACEHOLDER = '$PERSONAL_CANVAS_ROOT'

const isFileAddress = (reference: string) => /^file:/i.test(reference)
const namesFile = (reference: string) => reference !== '' && !isWebAddress(reference)
const pathOf = (reference: string, canvasRoot: string) =>
  resolve(canvasRoot, isFileAddress(reference) ? fileURLToPath(reference) : reference)

function rootedAt(payload: WorkflowPayload, projectRoot: string): WorkflowPayload {
  return { ...payload, draft: { ...payload.draft, projectRoot } }
}

// A canvas file that was restored, or synchronised, may still name an earlier place of its folder. Opening it looks past
// that, and so does a move.

/** The same for a canvas wherever its folder lies. It is only ever digested, never written. */
export function placelessPayload(payload: WorkflowPayload, canvasRoot: string): WorkflowPayload {
  const placeless = mapFileReferences(movedPayload(payload, canvasRoot), ({ reference }) => {
    const path = namesFile(reference) && orNull(() => pathOf(reference, canvasRoot))
    if (!path || !isInsideOrSame(canvasRoot, path)) return reference
    return `${ROOT_PLACEHOLDER}/${relative(canvasRoot, path).split(sep).join('/')}`
  })
  return rootedAt(placeless, ROOT_PLACEHOLDER)
}

const assertOwnedFile = (canvasRoot: string, path: string) =>
  assertOrdinaryFilePath(ownedPath(canvasRoot, path).sourcePath)

/** Whether a file that the canvas cannot do without is gone, or lies outside its folder. */
export function namesUnmovableFile(payload: WorkflowPayload, canvasRoot: string): boolean {
  let isFound = false
  mapFileReferences(movedPayload(payload, canvasRoot), ({ reference, isRequired }) => {
    isFound ||= isRequired && namesFile(reference) && !orNull(() => assertOwnedFile(canvasRoot, reference))
    return reference
  })
  return isFound
}

/** The payload as it has to be in the copied folder, each file that it names proven to have arrived there. */
export async function rewriteOwnedReferences(stored: WorkflowPayload, source: string, target: string) {
  const payload = movedPayload(stored, source)
  const belongsToSource = samePath(asText(payload.draft.projectRoot), source)
  ensure(belongsToSource, 'PRIMARY_ROOT', 'personal Canvas primary does not belong to its source root')
  const jsonPathByFile = new Map<string, string>()

  function rewrite({ reference, isRequired, jsonPath }: ReferenceLocation): string {
    const attempt = <Value>(step: () => Value) => (isRequired ? step() : orNull(step))
    const path = namesFile(reference) && attempt(() => pathOf(reference, source))
    if (!path) return reference
    if (!isInsideOrSame(source, path)) {
      ensure(!isRequired, 'REFERENCE_EXTERNAL', `required Canvas reference is outside its owner at ${jsonPath}`)
      return reference
    }
    const relativePath = relative(source, path)
    if (attempt(() => assertOwnedFile(source, path))) jsonPathByFile.set(relativePath, jsonPath)
    if (isFileAddress(reference)) return pathToFileURL(join(target, relativePath)).href
    return isAbsolute(reference) ? join(target, relativePath) : reference
  }

  const rewritten = rootedAt(mapFileReferences(payload, rewrite), target)
  for (const [relativePath, jsonPath] of jsonPathByFile) {
    const original = await digestFile(join(source, relativePath))
    const copied = await digestFile(assertOrdinaryFilePath(join(target, relativePath)).resolved)
    ensure(sameDigest(original, copied), 'REFERENCE_CHANGED', `copied Canvas reference differs at ${jsonPath}`)
  }
  return rewritten
}
