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

  const pathIn = (relativeFolder: string) => (name: string) => [relativeFolder, name].filter(Boolean).join('/')

  function watchOne(relativeFolder: string): void {
    watchers.get(relativeFolder)?.close()
    const watcher = watchQuietly(join(root, relativeFolder), false, (eventType, name) => {
      const path = pathIn(relativeFolder)(name)
      onChange(eventType, path)
      if (eventType === 'rename' && name) void add(path)
    })
    watchers.set(relativeFolder, watcher)
  }

  async function addBelow(relativeFolder: string): Promise<void> {
    const entries = await readdir(join(root, relativeFolder), { withFileTypes: true })
    for (const entry of entries) if (entry.isDirectory()) await add(pathIn(relativeFolder)(entry.name))
  }

  /** A folder that is none, or is gone already, needs no watch; nor is there one when the system has none left. */
  async function add(relativeFolder: string): Promise<void> {
    watchers.get(relativeFolder)?.close()
    watchers.delete(relativeFolder)
    try {
      // Neither a file nor a folder behind a link is watched.
      if (ignores(relativeFolder) || !(await lstat(join(root, relativeFolder))).isDirectory() || closed) return
      watchOne(relativeFolder)
      await addBelow(relativeFolder)
    } catch {}
  }

  function close(): void {
    closed = true
    for (const watcher of watchers.values()) watcher.close()
  }

  // Whoever lists the folder from now on misses nothing. Without even this watch there is none.
  watchOne('')
  void addBelow('').catch(() => {})
  return Object.freeze({ close })
}

export function watchFolder(root: string, needs: FolderWatchNeeds, platform = process.platform): FolderWatch {
  if (platform === 'linux') return watchFolders(root, needs)
  return watchQuietly(root, true, needs.onChange)
}
