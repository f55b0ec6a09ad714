import { chmod, readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type SysTray from 'systray2'
import type { MenuItem } from 'systray2'
import { createQueue } from '#shared/kit/waiting.ts'
import { reportFailure } from '../emitter.ts'
import type { HostTray, TrayMenuItem, TrayOptions } from '../host.ts'
import { images } from '../images.ts'

const ICON_SIDE = 32

/** Windows takes only icon files; one may hold a PNG picture as it is. */
async function readIcon(iconPath: string): Promise<string> {
  const scale = { width: ICON_SIDE, height: ICON_SIDE }
  const { bytes } = await images.convert(await readFile(iconPath), { scale, format: 'png' })
  if (process.platform !== 'win32') return bytes.toString('base64')
  const header = Buffer.from([0, 0, 1, 0, 1, 0, ICON_SIDE, ICON_SIDE, 0, 0, 1, 0, 32, 0, 0, 0, 0, 0, 22, 0, 0, 0])
  header.writeUInt32LE(bytes.length, 14)
  return Buffer.concat([header, bytes]).toString('base64')
}

/** The package ships its helper without the right to run, and its own attempt to give that right always fails. */
async function loadHelper(): Promise<typeof SysTray> {
  const require = createRequire(import.meta.url)
  if (process.platform !== 'win32') {
    // In a folder that is not ours to change, it may have the right already.
    await chmod(require.resolve(`systray2/traybin/tray_${process.platform}_release`), 0o755).catch(() => {})
  }
  return (require('systray2') as { default: typeof SysTray }).default
}

const shapeOf = (menu: readonly TrayMenuItem[]) => menu.map((item) => 'label' in item).join()

/** The tray of Windows and macOS. Its helper program opens the menu on any click, so `onClick` is never called. */
export function createHelperTray(options: TrayOptions): HostTray {
  const inOrder = createQueue()
  let { tooltip, menu } = options
  let running: { helper: SysTray; items: MenuItem[]; look: string } | null = null
  let disposed = false

  const look = () => `${shapeOf(menu)} ${tooltip}`
  const toItem = (item: TrayMenuItem): MenuItem =>
    'label' in item
      ? { title: item.label, tooltip: '', enabled: item.enabled !== false }
      : { title: '<SEPARATOR>', tooltip: '', enabled: true }

  async function stop(): Promise<void> {
    const helper = running?.helper
    running = null
    await helper?.kill(false)
  }

  async function start(): Promise<void> {
    const Helper = await loadHelper()
    const icon = await readIcon(options.iconPath)
    const [items, startedLook] = [menu.map(toItem), look()]
    const helper = new Helper({ menu: { icon, title: '', tooltip, items } })
    await helper.onClick(({ item }) => {
      const clicked = menu.find((entry) => 'label' in entry && entry.label === item.title)
      if (clicked && 'label' in clicked) clicked.onClick?.()
    })
    // Writing to a helper that has just ended must not end the application.
    helper.process.stdin?.on('error', () => {})
    helper.onExit(() => running?.helper === helper && (running = null))
    running = { helper, items, look: startedLook }
  }

  // The helper can change an item but not add or remove one: for that it is started again.
  async function bringUpToDate(): Promise<void> {
    if (disposed || running?.look !== look()) await stop()
    if (disposed) return
    if (!running) return start()
    for (const [index, item] of running.items.entries()) {
      const entry = menu[index]
      if (entry && 'label' in entry)
        await running?.helper.sendAction({ type: 'update-item', item: Object.assign(item, toItem(entry)) })
    }
  }

  const update = () => void inOrder(bringUpToDate).catch(reportFailure)
  update()
  return Object.freeze<HostTray>({
    isShown: () => running !== null && !disposed,
    setTooltip(text) {
      tooltip = text
      update()
    },
    setMenu(items) {
      menu = items
      update()
    },
    dispose() {
      disposed = true
      update()
    },
  })
}
