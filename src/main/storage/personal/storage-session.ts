/*
 * Holds the current personal root together with the lifecycle that works on it, and swaps both
 * when a location is chosen or found again. Either way a lifecycle is made for the new folder, the
 * location is persisted and only then is the session bound to it. Callers keep one facade
 * throughout, and it looks up the current lifecycle at each use.
 */
import { existsSync } from 'node:fs'
import { isAbsolute, resolve } from 'node:path'
import type { PersonalRootMode, StartupStoragePaths } from './startup-paths.ts'
import { demand } from './answers.ts'
import type { ManagedCanvasLifecycle } from './lifecycle/lifecycle.ts'

/** The paths of the start, with the personal root as it is now. */
export type PersonalStoragePaths = StartupStoragePaths

export interface SessionNeeds {
  readonly startup: StartupStoragePaths
  readonly createLifecycle: (rootPath: string, mode: PersonalRootMode) => ManagedCanvasLifecycle
}

export interface PersonalStorageSession {
  /** Whoever took it before the first root was bound reaches the new lifecycle afterwards. */
  readonly lifecycle: ManagedCanvasLifecycle
  readonly getPaths: () => PersonalStoragePaths
  /** The folder that was chosen is away: its disk, perhaps, or the user has moved it. */
  readonly isRootMissing: () => boolean
  readonly initializePersonalRoot: (targetPath: string, persist: (rootPath: string) => unknown) => PersonalStoragePaths
  /** For a folder of canvases that the user has found again. */
  readonly adoptRoot: (rootPath: string, persist: (rootPath: string) => unknown) => void
}

/**
 * The keys are taken once, from the first table, so later tables must have the same members.
 * Functions are looked up when called, not when read: a method that a caller took out earlier
 * still reaches the new lifecycle. Other members are getters for the same reason.
 */
function forwardingTo<Table extends object>(current: () => Table): Table {
  const facade = {}
  for (const [key, member] of Object.entries(current())) {
    const read = () => Reflect.get(current(), key) as (...args: unknown[]) => unknown
    const access = typeof member === 'function' ? { value: (...args: unknown[]) => read()(...args) } : { get: read }
    Object.defineProperty(facade, key, { ...access, enumerable: true })
  }
  return Object.freeze(facade) as Table
}

/**
 * Recovered transactions do not count as content, but any delete transaction does.
 */
function holdsNothing(lifecycle: ManagedCanvasLifecycle): boolean {
  return (
    lifecycle.listCanvases().length === 0 &&
    lifecycle.recoverTransactions().every(({ status }) => status === 'recovered') &&
    lifecycle.recoverDeleteTransactions().length === 0
  )
}

/** Owns the lifecycle, and replaces it once: when the first location is chosen. */
export function createManagedPersonalStorageSession({
  startup,
  createLifecycle,
}: SessionNeeds): PersonalStorageSession {
  let paths = startup
  let current = createLifecycle(startup.personalCanvasRoot, startup.personalRootMode)

  // Only a configured root can be missing; for the other modes an absent folder is normal.
  const isRootMissing = () => paths.personalRootMode === 'configured' && !existsSync(paths.personalCanvasRoot)

  function bind(personalCanvasRoot: string, lifecycle: ManagedCanvasLifecycle): void {
    current = lifecycle
    // A new frozen object, so paths that were handed out earlier do not change. Callers have to
    // ask `getPaths` again.
    paths = Object.freeze({
      ...startup,
      personalCanvasRoot,
      personalRootMode: 'configured',
      personalRootConfirmed: true,
    })
  }

  function adoptRoot(rootPath: string, persist: (rootPath: string) => unknown): void {
    // A root that is in use and present is never replaced here. Unlike the first choice, the new
    // folder may hold canvases.
    const isFree = isRootMissing() || (paths.personalRootMode === 'unconfirmed' && holdsNothing(current))
    demand(isFree, '“我的画布”已有可用的位置。')
    const personalCanvasRoot = resolve(rootPath)
    // The order matters: if making the lifecycle or persisting throws, the session keeps its old
    // root, and nothing is persisted for a folder that no lifecycle could be made for.
    const found = createLifecycle(personalCanvasRoot, 'configured')
    persist(personalCanvasRoot)
    bind(personalCanvasRoot, found)
  }

  function initializePersonalRoot(targetPath: string, persist: (rootPath: string) => unknown): PersonalStoragePaths {
    demand(isAbsolute(targetPath), '首次位置必须是已核验的绝对路径。')
    demand(paths.personalRootMode === 'unconfirmed', '已经选择个人画布位置，已有数据须沿迁移流程更改。')
    // Canvases in the present root would drop out of sight if the session moved on without them.
    demand(holdsNothing(current), '已有画布或恢复事务，请先完成原位置恢复。')
    const personalCanvasRoot = resolve(targetPath)
    const candidate = createLifecycle(personalCanvasRoot, 'configured')
    // Tested through a lifecycle of its own before anything is persisted, so a refusal leaves the
    // session as it was.
    demand(holdsNothing(candidate), '首次位置包含已有内容，不能自动采用。')
    persist(personalCanvasRoot)
    bind(personalCanvasRoot, candidate)
    return paths
  }

  return Object.freeze({
    lifecycle: forwardingTo(() => current),
    getPaths: () => paths,
    isRootMissing,
    initializePersonalRoot,
    adoptRoot,
  })
}
