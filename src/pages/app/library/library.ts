/*
 * Holds the lists of personal canvases and added projects in one store, and remembers project
 * locations and opened canvases in the given storage. Refreshes read through the bridge and
 * replace a list; the note methods enter a known change at once, without a read. The two can
 * overlap, so a project refresh compares the project object in the store before and after its read
 * and repeats the read when it differs. State is replaced, not mutated, which is what makes that
 * comparison work.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { ManagedCanvasRecord, PersonalCanvasRecovery } from '#shared/bridge/personal-canvases.ts'
import type { ProjectLocation } from '#shared/bridge/projects.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import type { WorkflowSummary } from '#shared/bridge/workflow-payload.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { createRemembered, readTexts } from '../state/remembered.ts'
import { succeeded } from '../state/succeeded.ts'

/**
 * With 'failed' the canvases may be those of an earlier read, so a list with entries is no proof
 * that the last read passed.
 */
interface Listing<Canvas> {
  readonly status: 'loading' | 'ready' | 'failed' | 'missing'
  readonly canvases: readonly Canvas[]
  readonly error?: string | undefined
}

export interface Project extends ProjectLocation, Listing<WorkflowSummary> {
  readonly name: string
  readonly hasArchivedCanvases?: boolean
}

export interface PersonalSpace extends Listing<ManagedCanvasRecord> {
  readonly recoveries: readonly PersonalCanvasRecovery[]
}

export interface LibraryState {
  readonly personal: PersonalSpace
  readonly projects: readonly Project[]
  /** Scope keys, the last opened first. */
  readonly recent: readonly string[]
}

/** All places to work: the personal canvases and the projects that the user has added. */
export interface Library extends ReadableStore<LibraryState> {
  readonly refresh: () => Promise<void>
  readonly refreshPersonal: () => Promise<void>
  /** Also lists a project that is new; answers it as it is now. */
  readonly refreshProject: (location: ProjectLocation) => Promise<Project>
  /** The project where it is now. Its canvases are read anew only when its folder was moved. */
  readonly locateProject: (project: Project) => Promise<Project>
  readonly noteProjectCanvas: (folderPath: string, canvas: WorkflowSummary) => void
  readonly notePersonalCanvas: (canvas: ManagedCanvasRecord) => void
  readonly noteOpened: (scopeKey: string) => void
}

export type LibraryBridge = Pick<
  DesktopBridge,
  'listPersonalCanvases' | 'acknowledgeCanvasTransaction' | 'resolveProjectFolder' | 'listProjectCanvases'
>

const RECENT_KEPT = 32
/**
 * Counts the first read too. The third result is stored even if the project changed again
 * meanwhile, so constant saving cannot keep a refresh going for ever.
 */
const MOST_READS = 3
const LIST_FAILED = '无法读取“我的画布”，请重试。'

/**
 * Splits at both kinds of slash and skips empty parts: '/Film/' gives 'Film'. A path of slashes
 * alone has no such part and is its own name.
 */
export const folderName = (folderPath: string): string => folderPath.split(/[\\/]/).findLast(Boolean) ?? folderPath

const newestFirst = <Canvas extends { readonly updatedAt: number }>(canvases: readonly Canvas[]) =>
  canvases.toSorted((a, b) => b.updatedAt - a.updatedAt)

/**
 * Stored data may have any shape, so it is coerced piece by piece, and entries without a folder
 * path are dropped.
 */
function readLocations(stored: unknown): readonly ProjectLocation[] {
  return asList(stored)
    .map(asRecord)
    .map(({ folderPath, identityKey }) => ({ folderPath: asText(folderPath), identityKey: asText(identityKey) }))
    .filter(({ folderPath }) => folderPath !== '')
}

/**
 * Picks the two location fields by name, so a whole Project can be passed in without its old
 * status or canvases leaking into the new one.
 */
function unlistedProject({ folderPath, identityKey }: ProjectLocation): Project {
  return { folderPath, identityKey, name: folderName(folderPath), status: 'loading', canvases: [] }
}

export function createLibrary(bridge: LibraryBridge, storage: Storage): Library {
  const locations = createRemembered(storage, 'tessary.shell.projects.v1', readLocations)
  const recent = createRemembered(storage, 'tessary.shell.recent.v1', readTexts)
  // Remembered projects start as 'loading' with no canvases; nothing is read until a refresh is
  // asked for.
  const { getSnapshot, subscribe, set } = createStore<LibraryState>({
    personal: { status: 'loading', canvases: [], recoveries: [] },
    projects: locations.getSnapshot().map(unlistedProject),
    recent: recent.getSnapshot(),
  })
  const patch = (change: Partial<LibraryState>) => set({ ...getSnapshot(), ...change })
  const patchPersonal = (change: Partial<PersonalSpace>) =>
    patch({ personal: { ...getSnapshot().personal, ...change } })

  // Either match is enough: the identity key finds a folder that was moved, the path one whose key
  // has changed.
  const isSameProject = (one: ProjectLocation, other: ProjectLocation) =>
    one.identityKey === other.identityKey || one.folderPath === other.folderPath

  /** Takes the place of the same folder, also when that was listed under its former path. */
  function putProject(project: Project, formerPath = project.folderPath): Project {
    const { projects } = getSnapshot()
    const isSame = (other: Project) => isSameProject(project, other) || formerPath === other.folderPath
    const index = projects.findIndex(isSame)
    // The first match is replaced in place and further matches are dropped, so a folder listed
    // twice becomes one. Nothing before that index is removed, so it still fits the filtered list.
    // A new project has index -1 and goes to the front.
    const next = projects.filter((other) => !isSame(other)).toSpliced(Math.max(index, 0), 0, project)
    patch({ projects: next })
    locations.set(next.map(({ folderPath, identityKey }) => ({ folderPath, identityKey })))
    return project
  }

  async function readProject(location: ProjectLocation): Promise<Project> {
    const found = await bridge.resolveProjectFolder(location.folderPath, location.identityKey)
    // A folder that is not found is an answer, not an exception: the project becomes 'missing'
    // with an empty list, while a thrown error reaches the caller's catch, which keeps the old
    // list.
    if (!found.ok) {
      const error = userSentence(found, '找不到原项目文件夹。若已改名或移动，请通过“添加项目”重新选择。')
      return { ...unlistedProject(location), status: 'missing', error }
    }
    const { workflows, hasArchivedCanvases } = succeeded(await bridge.listProjectCanvases(found.folderPath))
    return { ...unlistedProject(found), status: 'ready', canvases: workflows, hasArchivedCanvases }
  }

  /** A list that was read while the project's canvases changed may lack that change, and is read again. */
  async function refreshProject(location: ProjectLocation, readsLeft = MOST_READS): Promise<Project> {
    // Looked up afresh at each call, since the state may be replaced during the read.
    const findListed = () => getSnapshot().projects.find((other) => isSameProject(location, other))
    const before = findListed()
    const project = await readProject(location).catch((error: unknown): Project => ({
      ...unlistedProject(location),
      // Another file operation may just have taken too long: what was listed is still there to be opened.
      canvases: before?.canvases ?? [],
      status: 'failed',
      error: userSentence(error, '无法读取项目画布列表，请检查项目文件后重试。'),
    }))
    // Compares object identity, not content: a note or another refresh puts a new object in the
    // store. A project that is new is undefined both times and is not read twice.
    if (readsLeft > 1 && findListed() !== before) return refreshProject(location, readsLeft - 1)
    // The result may carry a new path; the path that was asked for finds the old entry to replace.
    return putProject(project, location.folderPath)
  }

  async function locateProject(project: Project): Promise<Project> {
    const { folderPath, identityKey, status } = project
    // A project in another status skips this check and is read in full, as is one whose folder is
    // gone or has moved.
    const found = status === 'ready' ? await bridge.resolveProjectFolder(folderPath, identityKey) : null
    return found?.ok && found.folderPath === folderPath ? project : refreshProject(project)
  }

  async function refreshPersonal(): Promise<void> {
    try {
      const answer = await bridge.listPersonalCanvases()
      // Handled before `succeeded`, which would throw and turn it into 'failed'. Canvases and
      // recoveries already in the state stay.
      if (!answer.ok && answer.status === 'location-required') {
        return patchPersonal({ status: 'missing', error: userSentence(answer, LIST_FAILED) })
      }
      const { canvases, recoveries, problem } = succeeded(answer)
      const isFinishedDelete = ({ kind }: PersonalCanvasRecovery) => kind === 'deleted-awaiting-ack'
      patchPersonal({
        status: 'ready',
        error: problem,
        canvases: newestFirst(canvases),
        recoveries: recoveries.filter((notice) => !isFinishedDelete(notice)),
      })
      // Finished deletes are confirmed one after another, once the new list is in the state. If
      // one rejects, the catch changes status and error but leaves that list.
      for (const { recoveryId, canvasId } of recoveries.filter(isFinishedDelete)) {
        await bridge.acknowledgeCanvasTransaction({ transactionId: recoveryId, canvasId })
      }
    } catch (error) {
      patchPersonal({ status: 'failed', error: userSentence(error, LIST_FAILED) })
    }
  }

  return Object.freeze<Library>({
    getSnapshot,
    subscribe,
    async refresh() {
      // The arrow around `refreshProject` matters: passed to `map` directly, it would take the
      // array index for `readsLeft`.
      await Promise.all([refreshPersonal(), ...getSnapshot().projects.map((project) => refreshProject(project))])
    },
    refreshPersonal,
    refreshProject: (location) => refreshProject(location),
    locateProject,
    noteProjectCanvas(folderPath, canvas) {
      // Drops entries with the same id and also those with the same file name, since one file can
      // hold just one canvas in the list.
      const withCanvas = (project: Project) => ({
        ...project,
        canvases: newestFirst([
          canvas,
          ...project.canvases.filter(({ id, fileName }) => id !== canvas.id && fileName !== canvas.fileName),
        ]),
      })
      // Other projects keep their objects, so reads of them that are under way are not repeated.
      patch({
        projects: getSnapshot().projects.map((project) =>
          project.folderPath === folderPath ? withCanvas(project) : project,
        ),
      })
      // Where a canvas was saved just now, the folder is back.
      const found = getSnapshot().projects.find((project) => project.folderPath === folderPath)
      if (found?.status === 'missing' || found?.status === 'failed') void refreshProject(found)
    },
    notePersonalCanvas(canvas) {
      const others = getSnapshot().personal.canvases.filter(({ canvasId }) => canvasId !== canvas.canvasId)
      patchPersonal({ canvases: newestFirst([canvas, ...others]) })
    },
    noteOpened(scopeKey) {
      // Opening a canvas again moves its key to the front without lengthening the list; a new key
      // beyond 32 pushes out the one opened longest ago.
      recent.set([scopeKey, ...recent.getSnapshot().filter((key) => key !== scopeKey)].slice(0, RECENT_KEPT))
      patch({ recent: recent.getSnapshot() })
    },
  })
}
