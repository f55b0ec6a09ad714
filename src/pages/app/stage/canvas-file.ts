import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { CANVAS_DISK_REFUSED, type WorkflowHeader, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { errorCode } from '#shared/kit/errors.ts'
import type { CanvasIdentity } from '#pages/canvas/core/workspace-host.ts'
import { sanitizeCopiedNodeData } from '#pages/canvas/features/commands/clipboard.ts'
import { succeeded } from '../state/succeeded.ts'
import { createCanvasWriter } from './canvas-text.ts'
import type { HandedCanvas } from './shown-canvas.ts'
import { type GrantBridge, receiptOf, takeStorage } from './storage-grant.ts'

/** Where a canvas can be found or put when other programs have been at its file. */
export interface CanvasPlaces {
  /** Null when the file is gone or cannot be read; any other failure throws its sentence. */
  readonly findAgain: (identity: CanvasIdentity) => Promise<HandedCanvas | null>
  /** Makes a new canvas of this content beside the one that it came from, whose file is left alone. */
  readonly keepBeside: (identity: CanvasIdentity, payload: WorkflowPayload) => Promise<HandedCanvas>
  /** Makes a personal canvas of this content; null when a new user names no place for such canvases. */
  readonly keepInPersonal: (identity: CanvasIdentity, payload: WorkflowPayload) => Promise<HandedCanvas | null>
  /** The page saves elsewhere from now on, and has to show the canvas from there. */
  readonly onMoved: (to: CanvasIdentity, title: string, copy?: CanvasCopy) => void
}

export interface CanvasCopy {
  /** The title of the canvas that was left as it is. */
  readonly from: string
  readonly because: 'foreign-version' | 'folder-takes-no-save'
}

export interface CanvasFileNeeds {
  readonly bridge: GrantBridge &
    Pick<DesktopBridge, 'saveProjectCanvas' | 'savePersonalCanvas' | 'holdsCanvasGrant' | 'completeManagedCanvasSwitch'>
  readonly places: CanvasPlaces
  readonly onProjectCanvasSaved: (folderPath: string, workflow: WorkflowHeader) => void
  readonly onPersonalCanvasSaved: (canvas: ManagedCanvasRecord) => void
  readonly onDraftSync?: () => void
}

export interface CanvasFile {
  readonly title: () => string
  /** Of the version that the page has loaded or saved last. */
  readonly updatedAt: () => number
  /** The file was renamed behind the page; later saves must keep that title. */
  readonly adoptTitle: (title: string) => void
  /** Throws when the file does not hold the canvas afterwards. */
  readonly write: () => Promise<void>
  /** Takes a new grant when the page has lost its own. */
  readonly keepGrant: () => Promise<void>
  /** For a canvas whose project takes no save: goes on with it as a personal one. False when the user backed out. */
  readonly moveToPersonal: () => Promise<boolean>
}

const KEPT_TITLE_LENGTH = 148
const KEPT_MARK = '（我的改动）'
const NO_RENAMES: ReadonlyMap<string, string> = new Map()

/** Any other refusal speaks of the main process's own affairs. A lost grant is seen apart, and taken anew. */
function keepDiskFailure(refusal: unknown): false {
  if (errorCode(refusal) === CANVAS_DISK_REFUSED) throw refusal
  return false
}

/** A copy must neither fetch the original's paid results nor answer for its assistant. */
const withoutRuns = (draft: CanvasDraft): CanvasDraft => ({
  ...draft,
  nodes: draft.nodes.map((node) => ({ ...node, data: sanitizeCopiedNodeData(node, NO_RENAMES) }) as typeof node),
  assistantActionLog: [],
  assistantTaskLedger: null,
})

/** Each text of `sent` that reads differently in `kept`: the paths of files that were copied along. */
function movedPaths(sent: unknown, kept: unknown, moved = new Map<string, string>()): ReadonlyMap<string, string> {
  if (typeof sent === 'string' && typeof kept === 'string' && sent !== kept) moved.set(sent, kept)
  if (typeof sent === 'object' && typeof kept === 'object')
    for (const [key, value] of Object.entries(sent ?? {})) movedPaths(value, Reflect.get(Object(kept), key), moved)
  return moved
}

const withPaths = (draft: CanvasDraft, moved: ReadonlyMap<string, string>) =>
  JSON.parse(JSON.stringify(draft), (_key, value: unknown) =>
    typeof value === 'string' ? (moved.get(value) ?? value) : value,
  ) as CanvasDraft

/** The file behind a shown canvas. `flushDraft` gives the canvas as it is now. */
export function createCanvasFile(
  { identity, payload }: HandedCanvas,
  needs: CanvasFileNeeds,
  flushDraft: () => CanvasDraft,
): CanvasFile {
  const { bridge, places } = needs
  const { v2Canvas: _stored, ...otherFields } = payload.draft
  let place = identity
  let header = payload.workflow
  /** Once the page goes on in a copy: where the files are that its own draft still names by their former paths. */
  let movedInCopy: ReadonlyMap<string, string> | null = null
  const write = createCanvasWriter()

  const contentWith = (workflow: WorkflowHeader, v2Canvas: CanvasDraft): WorkflowPayload => ({
    ...payload,
    workflow,
    draft: { ...otherFields, projectRoot: place.rootPath, v2Canvas },
  })

  async function send(): Promise<void> {
    const { storageKind, canvasId, rootPath: folderPath, workflowFileName } = place
    header = { ...header, updatedAt: Math.max(Date.now(), header.updatedAt + 1) }
    const draft = movedInCopy ? withPaths(withoutRuns(flushDraft()), movedInCopy) : flushDraft()
    const payloadPieces = await write(contentWith(header, draft))
    if (storageKind === 'personal') {
      const answer = await bridge.savePersonalCanvas({ canvasId, payloadPieces })
      if (!answer.ok) throw new Error(answer.error)
      header = { ...header, updatedAt: answer.canvas.updatedAt }
      needs.onPersonalCanvasSaved(answer.canvas)
    } else {
      const saved = await bridge
        .saveProjectCanvas({ folderPath, workflowFileName, payloadPieces })
        .catch(keepDiskFailure)
      if (!saved) throw new Error('not saved')
      needs.onProjectCanvasSaved(folderPath, header)
    }
  }

  async function moveTo(handed: HandedCanvas): Promise<void> {
    await takeStorage(bridge, handed, false)
    const receipt = receiptOf(handed)
    if (receipt) succeeded(await bridge.completeManagedCanvasSwitch(receipt))
    place = handed.identity
  }

  /** Leaves the canvas's file as it is, and goes on in a copy that `make` makes of what the page holds. */
  async function goOnInCopy(
    because: CanvasCopy['because'],
    make: (payload: WorkflowPayload) => Promise<HandedCanvas | null>,
  ): Promise<boolean> {
    const title = `${header.title.replace(KEPT_MARK, '').slice(0, KEPT_TITLE_LENGTH)}${KEPT_MARK}`
    const draft = withoutRuns(flushDraft())
    const copy = await make(contentWith({ ...header, title }, draft))
    if (!copy) return false
    await moveTo(copy)
    places.onMoved(place, title, { from: header.title, because })
    movedInCopy = movedPaths(draft, copy.payload.draft.v2Canvas)
    header = copy.payload.workflow
    return true
  }

  async function takeNewGrant(): Promise<void> {
    const found = await places.findAgain(place)
    // Another program's version is never overwritten.
    if (!found?.isOwnVersion) {
      await goOnInCopy('foreign-version', (payload) => places.keepBeside(place, payload))
      return
    }
    const { rootPath } = place
    await moveTo(found)
    if (place.rootPath !== rootPath) places.onMoved(place, header.title)
  }

  const holdsGrant = () => bridge.holdsCanvasGrant({})

  return Object.freeze<CanvasFile>({
    title: () => header.title,
    updatedAt: () => header.updatedAt,
    adoptTitle: (title) => void (header = { ...header, title }),
    async write() {
      try {
        await send()
      } catch (error) {
        if (await holdsGrant()) throw error
        await takeNewGrant()
        await send()
      }
    },
    async keepGrant() {
      if (!(await holdsGrant())) await takeNewGrant()
    },
    moveToPersonal: () => goOnInCopy('folder-takes-no-save', (payload) => places.keepInPersonal(place, payload)),
  })
}
