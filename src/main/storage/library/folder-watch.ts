import { type FSWatcher, watch } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'

export interface FolderWatch {
  readonly close: () => void
}

export interface FolderWatchNeeds {
  /** With slashes, relative to the folder. */
  readonly onChange: (eventType: string, relativePath: string) => void
  readonly ignores: (relativePath: string) => boolean
}

/** Without a listener the loss of a watched folder, or of the last free watch, would end the process. */
function watchQuietly(
  folder: string,
  recursive: boolean,
  onChange: (eventType: string, name: string) => void,
): FSWatcher {
  const watcher = watch(folder, { recursive }, (eventType, name) => onChange(eventType, name ?? ''))
  watcher.on('error', () => watcher.close())
  return watcher
}

/**
 * Where the system watches only single folders, a recursive watch would open one for every file. Here each folder that
 * counts gets one, and folders that appear later get theirs.
 */
function watchFolders(root: string, { onChange, ignores }: FolderWatchNeeds): FolderWatch {
  const watchers = new Map<string, FSWatcher>()
  let closed = false

  async function add(relativeFolder: string): Promise<void> {
    const folder = join(root, relativeFolder)
    watchers.get(relativeFolder)?.close()
    watchers.delete(relativeFolder)
    // Neither a file nor a folder behind a link is watched.
    if (ignores(relativeFolder) || !(await lstat(folder)).isDirectory() || closed) return
    const inFolder = (name: string) => [relativeFolder, name].filter(Boolean).join('/')
    watchers.get(relativeFolder)?.close()
    const watcher = watchQuietly(folder, false, (eventType, name) => {
      onChange(eventType, inFolder(name))
      if (eventType === 'rename' && name) void addBelow(inFolder(name))
    })
    watchers.set(relativeFolder, watcher)
    const entries = await readdir(folder, { withFileTypes: true })
    for (const entry of entries) if (entry.isDirectory()) await addBelow(inFolder(entry.name))
  }

  /** A folder that is none, or is gone already, needs no watch; nor is there one when the system has none left. */
  const addBelow = (relativeFolder: string) => add(relativeFolder).catch(() => {})

  function close(): void {
    closed = true
    for (const watcher of watchers.values()) watcher.close()
  }

  const first = watchQuietly(root, false, () => {})
  first.close()
  void addBelow('')
  return Object.freeze({ close })
}

export function watchFolder(root: string, needs: FolderWatchNeeds, platform = process.platform): FolderWatch {
  if (platform === 'linux') return watchFolders(root, needs)
  return watchQuietly(root, true, needs.onChange)
}
