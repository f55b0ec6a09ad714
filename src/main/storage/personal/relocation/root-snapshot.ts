/*
 * Reads a personal root into one frozen summary that can be compared with that of a copy
 * elsewhere. Each canvas gives its identity, a digest of its payload with the folder taken out,
 * and its assistant data. The overall digest is taken over that list, and the message, run and
 * thread counts are summed from it.
 */
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { readManagedCanvasMarker } from '../../grants/identity/personal-marker.ts'
import { type BusinessOptions, readAssistantBusiness } from './assistant-business.ts'
import { placelessPayload } from './references.ts'
import { assertNoPendingWork, canvasFolderNames, ordinaryFolder } from './root-canvases.ts'

/**
 * Serves both as a field of the result and as the digest's domain, so changing it changes every
 * business digest.
 */
const SCHEMA = 'tessary-personal-root-business-v1'
const PRIMARY_DOMAIN = 'tessary-personal-primary-business-v1'

export type PersonalRootBusiness = Awaited<ReturnType<typeof snapshotPersonalRootBusiness>>

/**
 * The root path is used for reading but left out of the result; with it, a copy could never have
 * the digest of its source.
 */
async function canvasBusiness(folder: string, options: BusinessOptions) {
  const { marker, primary, rootPath } = readManagedCanvasMarker(folder)
  const { canvasId, workflowFileName } = marker
  return {
    canvasId,
    primaryDigest: digest(PRIMARY_DOMAIN, placelessPayload(primary.payload, rootPath)),
    workflowFileName,
    ...(await readAssistantBusiness({ canvasId, rootPath, workflowFileName }, options)),
  }
}

/** Every canvas and conversation of a personal root, read strictly, under a digest that does not depend on its place. */
export async function snapshotPersonalRootBusiness(rootPath: string, options: BusinessOptions = {}) {
  const root = ordinaryFolder(rootPath)
  // Optional, so a plain snapshot can also be taken of a root with unsettled work.
  if (options.requireTerminal) assertNoPendingWork(root)
  const canvases = []
  for (const name of canvasFolderNames(root)) {
    canvases.push(await canvasBusiness(join(root, name), options))
    await nextTurn()
  }
  const assistants = canvases.flatMap((canvas) => canvas.assistants)
  const total = (count: 'messageCount' | 'runCount' | 'threadCount') =>
    assistants.reduce((sum, each) => sum + each[count], 0)
  return deepFreeze({
    schema: SCHEMA,
    canvases,
    businessDigest: digest(SCHEMA, { schema: SCHEMA, canvases }),
    canvasCount: canvases.length,
    messageCount: total('messageCount'),
    runCount: total('runCount'),
    threadCount: total('threadCount'),
  })
}
