/*
 * Lets an outside driver stand in for the user by way of files. What the application asks for or
 * changes is appended to `log.jsonl`; dialog answers and tray clicks come in as JSON files, which
 * `takeOldest` uses up one at a time, polled every 25 ms. Volume space and the check of web
 * addresses are the same as in the native system. `publishEndpoint` works apart from this and only
 * hands over the browser's port.
 */
import { randomUUID } from 'node:crypto'
import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { cp, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { asList, asRecord, compareCodeUnits, finiteOr, type UnknownRecord } from '#shared/kit/values.ts'
import { HOST_UNAVAILABLE } from '../host.ts'
import type { DesktopHost, HostDialogs, HostSystem, HostTray, TrayOptions } from '../host.ts'
import { volumeSpace, webAddress } from './native-system.ts'

export type Facilities = Pick<DesktopHost, 'dialogs' | 'system' | 'createTray'>

const POLL_MS = 25

/** Removes the oldest file of a folder and gives its record; a file that is still being written stays. */
function takeOldest(folder: string): UnknownRecord | null {
  // Half-written JSON fails to parse before the removal is reached, so the file is tried again at
  // the next poll. Later files wait behind it, which keeps their order.
  try {
    // Names with a leading dot are passed over, so a file can be written under such a name and
    // then renamed. Files with equal times go by path.
    const [oldest] = readdirSync(folder)
      .filter((name) => !name.startsWith('.'))
      .map((name) => ({ path: join(folder, name), time: statSync(join(folder, name)).mtimeMs }))
      .toSorted((a, b) => a.time - b.time || compareCodeUnits(a.path, b.path))
    if (!oldest) return null
    const record = asRecord(JSON.parse(readFileSync(oldest.path, 'utf8')))
    rmSync(oldest.path)
    return record
  } catch {
    return null
  }
}

/** Tells a driver where the windows' browser listens, once the browser has written down its port. */
export async function publishEndpoint(folder: string, portFile: string): Promise<void> {
  let port: string | undefined
  // The line break must be there: digits without it may be the first part of a longer port. A
  // missing file reads as empty text, and the timer does not keep the process alive.
  while (!(port = /^(\d+)\n/.exec(await readFile(portFile, 'utf8').catch(() => ''))?.[1])) {
    await delay(POLL_MS, undefined, { ref: false })
  }
  // Renaming a finished file means that a reader of `endpoint` never finds half an address.
  await writeFile(join(folder, '.endpoint'), `http://127.0.0.1:${port}`)
  await rename(join(folder, '.endpoint'), join(folder, 'endpoint'))
}

/** Dialogs, tray, recycle bin and opening as files in one folder: see the README. */
export function createScriptedFacilities(folder: string): Facilities {
  for (const name of ['answers', 'trash', 'tray']) mkdirSync(join(folder, name), { recursive: true })
  const log = (entry: object) => appendFileSync(join(folder, 'log.jsonl'), `${JSON.stringify(entry)}\n`)

  async function ask(dialog: keyof HostDialogs, options: object): Promise<UnknownRecord> {
    // JSON leaves out undefined values, so this keeps the parent window out of the log.
    log({ type: 'dialog', dialog, ...options, parent: undefined })
    let answer: UnknownRecord | null
    // Waits without a time limit. Answers name no dialog: the next file goes to whichever open
    // dialog polls first.
    while (!(answer = takeOldest(join(folder, 'answers')))) await delay(POLL_MS)
    if (answer['unavailable']) throw codedError(HOST_UNAVAILABLE, 'dialog')
    return answer
  }

  // `{"paths": ["/a"], "path": "/b"}` gives `/a` and `/b`; anything but text is dropped. With
  // nothing left, the dialogs for one path return null.
  const paths = (answer: UnknownRecord) =>
    [...asList(answer['paths']), answer['path']].filter((path) => typeof path === 'string')
  const dialogs: HostDialogs = {
    openFiles: async (options) => paths(await ask('openFiles', options)),
    openFolder: async (options) => paths(await ask('openFolder', options))[0] ?? null,
    saveFile: async (options) => paths(await ask('saveFile', options))[0] ?? null,
    showMessage: async (options) => finiteOr((await ask('showMessage', options))['button'], options.cancelButton ?? 0),
  }

  const system: HostSystem = {
    async recycle(path) {
      const movedTo = join(folder, 'trash', `${randomUUID()}-${basename(path)}`)
      // A rename cannot cross file systems. There the original is removed only after the copy is
      // complete, so a failed copy loses nothing.
      await rename(path, movedTo).catch(async (error: unknown) => {
        if (errorCode(error) !== 'EXDEV') throw error
        await cp(path, movedTo, { recursive: true })
        await rm(path, { recursive: true })
      })
      log({ type: 'recycle', path, movedTo })
    },
    openPath: async (path) => log({ type: 'open-path', path }),
    showInFolder: async (path) => log({ type: 'show-in-folder', path }),
    // The address is checked before `log` runs, so a refused one rejects and leaves no entry.
    openAddress: async (url) => log({ type: 'open-address', url: webAddress(url) }),
    volumeSpace,
  }

  function createTray(options: TrayOptions): HostTray {
    let state = { tooltip: options.tooltip, menu: options.menu, shown: true }

    function update(change: Partial<typeof state>): void {
      state = { ...state, ...change }
      log({ type: 'tray', ...state })
    }

    // Looks in the current menu, so a click after `setMenu` finds the new items. A disabled item
    // or an unknown label does nothing.
    function click({ label }: UnknownRecord): void {
      if (label === undefined) return options.onClick?.()
      const item = state.menu.filter((entry) => 'label' in entry).find((entry) => entry.label === label)
      if (item?.enabled !== false) item?.onClick?.()
    }

    const watcher = setInterval(() => {
      const clicked = takeOldest(join(folder, 'tray'))
      if (clicked) click(clicked)
    }, POLL_MS)
    // Changes nothing, but logs the state that the tray starts with.
    update({})
    return Object.freeze<HostTray>({
      isShown: () => state.shown,
      setTooltip: (tooltip) => update({ tooltip }),
      setMenu: (menu) => update({ menu }),
      dispose() {
        clearInterval(watcher)
        update({ shown: false })
      },
    })
  }

  return { dialogs, system, createTray }
}
