/*
 * Watches a project folder for a page and reports its changes in batches. Events from the folder
 * watch are filtered by path and gathered by `collect`; once none has come for the quiet time,
 * `send` pushes the batch to the page. `start` and `stop` share a map with one watch for each page
 * id, and that map also decides whether a batch may still be sent. A watch ends through `stop`,
 * through a start on another folder, or when its page is destroyed.
 */
import { randomBytes } from 'node:crypto'
import { statSync } from 'node:fs'
import { parse, resolve } from 'node:path'
import type { HostPage } from '#desktop/host.ts'
import {
  PROJECT_RESOURCE_CHANNELS as CHANNELS,
  type ProjectResourceWatchAnswer,
} from '#shared/bridge/project-resources.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText, clamp } from '#shared/kit/values.ts'
import { pushEvent } from '#main/platform/requests/trusted-ipc.ts'
import { sentenceOf } from '../projects/sentences.ts'
import { type FolderWatch, watchFolder } from './folder-watch.ts'

const DEFAULT_PROJECT_RESOURCE_WATCH_DEBOUNCE_MS = 900
const IGNORED_WATCH_DIRECTORY_NAMES = new Set(
  '.cache .git .next .tessary __macosx build dist node_modules out release temp tmp'.split(' '),
)
const IGNORED_WATCH_FILE_NAMES = new Set(['.ds_store', 'desktop.ini', 'thumbs.db'])
const NO_PAGE = '资源监听窗口不可用。'
const NOT_STARTED = '项目资源监听启动失败。'

export const shortTimedId = (): string => `${Date.now().toString(36)}-${randomBytes(4).toString('hex').slice(0, 6)}`

const cleanPath = (path: string) => path.replaceAll('\\', '/').replace(/^\/+/, '').trim()

/**
 * Works on the lower-cased path, so the name sets above must stay in lower case. A listed or
 * dotted name at any depth rules the path out: `a/.hidden/b.png` is ignored because of its middle
 * part.
 */
export function shouldIgnoreProjectResourceWatchPath(path: string): boolean {
  const cleaned = cleanPath(path).toLowerCase()
  if (cleaned === '') return false
  const names = cleaned.split('/')
  const last = names.at(-1)!
  return (
    names.some((name) => name.startsWith('.') || IGNORED_WATCH_DIRECTORY_NAMES.has(name)) ||
    IGNORED_WATCH_FILE_NAMES.has(last) ||
    last.endsWith('.tmp') ||
    last.endsWith(WORKFLOW_FILE_SUFFIX)
  )
}

/** A whole drive would never be quiet. */
export function shouldStartProjectResourceWatcher(folder: string): boolean {
  return folder !== '' && parse(folder).root.toLowerCase() !== folder.toLowerCase()
}

interface PageWatch {
  readonly folderPath: string
  readonly startedAt: number
  readonly watchId: string
  readonly close: Release
}

type Page = Pick<HostPage, 'id' | 'isDestroyed' | 'send' | 'on'>

/** One watch for each page. It tells what has changed once the folder has been quiet for a moment. */
export function createResourceWatches(watchTree: typeof watchFolder = watchFolder) {
  const watches = new Map<number, PageWatch>()

  function open(page: Page, folderPath: string, watchId: string, quietMs: number): PageWatch {
    // Keyed by path, so several events on one file become one entry with the latest type.
    const changes = new Map<string, string>()
    let timer: NodeJS.Timeout | undefined

    function send(): void {
      // Only the watch in the map may speak; one that has been stopped or replaced stays silent.
      if (watches.get(page.id) !== state) return
      const list = [...changes].map(([relativePath, eventType]) => ({ eventType, relativePath }))
      changes.clear()
      // A single change is also named at the top of the message; two or more give `batch` and an
      // empty path there.
      const { eventType, relativePath } = list.length === 1 ? list[0]! : { eventType: 'batch', relativePath: '' }
      const change = { changedAt: Date.now(), changes: list, eventType, folderPath, relativePath, watchId }
      pushEvent(page, CHANNELS.onProjectResourceChange, change)
    }
    function collect(eventType: string, path: string): void {
      if (shouldIgnoreProjectResourceWatchPath(path)) return
      changes.set(cleanPath(path), eventType || 'change')
      clearTimeout(timer)
      // Each change starts the wait afresh: with 250 ms, changes at 0 and 200 ms go out together
      // at about 450 ms.
      timer = setTimeout(send, quietMs)
      // A pending batch does not keep the process alive.
      timer.unref()
    }

    const tree: FolderWatch = watchTree(folderPath, {
      onChange: collect,
      ignores: shouldIgnoreProjectResourceWatchPath,
    })
    const forgetPage = page.on('destroyed', () => stop(page))
    function close(): void {
      clearTimeout(timer)
      forgetPage()
      tree.close()
    }
    const state: PageWatch = { folderPath, startedAt: Date.now(), watchId, close }
    return state
  }

  // Without an id it stops whatever the page has. An id that is not the current one leaves the
  // watch running, so a late stop for a replaced watch does not end its successor.
  function stop(page: Pick<Page, 'id'>, watchId?: string) {
    const current = watches.get(page.id)
    if (!current) return { ok: true, stopped: false } as const
    if (watchId && watchId !== current.watchId) {
      return { ok: true, stopped: false, watchId: current.watchId } as const
    }
    watches.delete(page.id)
    current.close()
    return { ok: true, stopped: true, watchId: current.watchId } as const
  }

  function start(page: Page, folder: string, options: unknown): ProjectResourceWatchAnswer {
    const folderPath = resolve(folder)
    if (page.isDestroyed()) return { ok: false, error: NO_PAGE }
    if (!shouldStartProjectResourceWatcher(folderPath)) {
      return { ok: false, error: '项目目录过大，已跳过实时资源监听。', folderPath, skipped: true }
    }
    if (!orNull(() => statSync(folderPath).isDirectory())) {
      return { ok: false, error: '项目文件夹不存在。', folderPath }
    }
    const current = watches.get(page.id)
    // The same folder, compared without case, keeps its running watch, and the options of the new
    // request are not applied.
    if (current?.folderPath.toLowerCase() === folderPath.toLowerCase()) {
      const { startedAt, watchId } = current
      return { ok: true, folderPath, recursive: true, reused: true, startedAt, watchId }
    }
    const { debounceMs, watchId } = asRecord(options)
    // A missing, zero or unreadable value gives 900 ms; 100 becomes 250 and 9,000 becomes 3,000.
    const quietMs = clamp(Number(debounceMs) || DEFAULT_PROJECT_RESOURCE_WATCH_DEBOUNCE_MS, 250, 3_000)
    try {
      // The new watch is opened before the old one is closed, so when opening throws, the page
      // keeps the old one.
      const next = open(page, folderPath, asText(watchId) || shortTimedId(), quietMs)
      current?.close()
      watches.set(page.id, next)
      return { ok: true, folderPath, recursive: true, startedAt: next.startedAt, watchId: next.watchId }
    } catch (error) {
      return { ok: false, error: sentenceOf(error, NOT_STARTED), folderPath }
    }
  }

  return Object.freeze({ start, stop })
}
