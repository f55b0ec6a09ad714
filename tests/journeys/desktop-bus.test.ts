/*
 * Runs the tray and the file dialogs against a private D-Bus daemon, with real messages in both
 * directions. Each test starts its own bus and hands its connect function to the code under test.
 * The test then plays the desktop's part itself by offering a service under the name that code
 * looks for. What the fake service received and what the code made of the answer are both checked.
 * The group runs on Linux only.
 */
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import sharp from 'sharp'
import { describe, expect, onTestFinished, test } from 'vitest'
import type { PathRequest } from '#desktop/dialogs/dialogs.ts'
import { createPortalDialogs } from '#desktop/dialogs/portal.ts'
import { HOST_UNAVAILABLE } from '#desktop/host.ts'
import type { Variant } from '#desktop/linux/bus-format.ts'
import { BUS_DAEMON, connectSessionBus, type BusObject } from '#desktop/linux/bus.ts'
import { createStatusNotifier } from '#desktop/linux/status-notifier.ts'

/** A real bus daemon, which disconnects whoever sends a malformed message. It starts no service by itself. */
async function startBus() {
  const folder = mkdtempSync(join(tmpdir(), 'tessary-bus-'))
  // The daemon looks for startable services below these folders. As the folder holds none, a call
  // to a name that nobody has taken fails instead of waking the machine's own portal.
  const env = { ...process.env, XDG_DATA_DIRS: folder, XDG_DATA_HOME: folder }
  const daemon = spawn('dbus-daemon', ['--session', '--print-address', `--address=unix:path=${folder}/bus`], { env })
  onTestFinished(() => {
    daemon.kill()
    rmSync(folder, { recursive: true, force: true })
  })
  // The address is printed once the daemon listens, so waiting for the first output also waits
  // until a connection can succeed.
  const address = String(await once(daemon.stdout, 'data')).trim()
  const connect = () => connectSessionBus(address)

  async function offer(name: string, path: string, object: BusObject) {
    const service = await connect()
    // Serving comes before asking for the name: whoever reacts to the name's appearance may call
    // at once and has to find the object there.
    service.serve(path, object)
    await service.call({ ...BUS_DAEMON, member: 'RequestName' }, 'su', [name, 0])
    return service
  }
  return { folder, address, connect, offer }
}

describe.runIf(process.platform === 'linux')('over the session bus', () => {
  test('the tray is shown once a panel is there, and its icon and menu answer clicks', async () => {
    const bus = await startBus()
    const iconPath = join(bus.folder, 'icon.png')
    await sharp({ create: { width: 8, height: 8, channels: 3, background: '#112233' } }).toFile(iconPath)
    const clicks: string[] = []
    const item = (label: string) => ({ label, onClick: () => void clicks.push(label) })
    const options = { iconPath, tooltip: '提示', menu: [item('旧的')], onClick: () => void clicks.push('icon') }
    // No watcher is on the bus yet, so the tray must report that it is not shown; the offer below
    // is what changes that.
    const tray = createStatusNotifier(options, bus.connect)
    onTestFinished(tray.dispose)
    let itemName = ''
    expect(tray.isShown()).toBe(false)
    await bus.offer('org.kde.StatusNotifierWatcher', '/StatusNotifierWatcher', {
      RegisterStatusNotifierItem: ([name]) => void (itemName = String(name)),
    })
    await expect.poll(tray.isShown).toBe(true)

    const ask = async (...args: string[]) =>
      (await promisify(execFile)('dbus-send', [`--bus=${bus.address}`, '--print-reply', `--dest=${itemName}`, ...args]))
        .stdout
    const clickMenu = (id: number) =>
      ask(
        '/StatusNotifierMenu',
        'com.canonical.dbusmenu.Event',
        `int32:${id}`,
        'string:clicked',
        'variant:int32:0',
        'uint32:0',
      )
    tray.setMenu([{ separator: true }, item('退出')])
    // The icon's colour #112233 comes back as the bytes ff 11 22 33, opaque alpha first. The
    // pattern uses [^]* because the printed reply spans many lines.
    expect(await ask('/StatusNotifierItem', 'org.freedesktop.DBus.Properties.GetAll', 'string:')).toMatch(
      /提示[^]*ff 11 22 33/,
    )
    expect(await ask('/StatusNotifierMenu', 'com.canonical.dbusmenu.GetLayout', 'int32:0')).toMatch(
      /separator[^]*int32 3[^]*退出/,
    )
    await ask('/StatusNotifierItem', 'org.kde.StatusNotifierItem.Activate', 'int32:0', 'int32:0')
    // Id 1 must leave no trace in clicks, although an entry is clicked; id 3 is the one the layout
    // gave for 退出.
    await clickMenu(1)
    await clickMenu(3)
    expect(clicks).toEqual(['icon', '退出'])
  })

  test('the portal is asked for files, and without one the dialog is unavailable', async () => {
    const bus = await startBus()
    const filters = [{ name: '图片', extensions: ['png'] }]
    const request: PathRequest = {
      mode: 'files',
      title: '打开',
      buttonLabel: '好',
      folder: '/',
      fileName: '',
      filters,
      multiple: true,
    }
    const choose = () => createPortalDialogs(bus.connect).choosePaths(request, new AbortController().signal)
    // Nobody owns the portal's name at this point. The same choose() succeeds further down, since
    // it makes new dialogs for each call.
    await expect(choose()).rejects.toThrow(HOST_UNAVAILABLE)

    let asked = new Map<string, Variant>()
    const portal = await bus.offer('org.freedesktop.portal.Desktop', '/org/freedesktop/portal/desktop', {
      OpenFile([, , options]) {
        asked = new Map(options as [string, Variant][])
        const path = `/org/freedesktop/portal/desktop/request/1/${String(asked.get('handle_token')?.[1])}`
        const results = [['uris', ['as', ['file:///tmp/a%20%E5%9B%BE.png']]]]
        // The answer is signalled before the handler returns the request's path, so the client
        // must cope with a Response that is sent ahead of the method's reply.
        portal.signal({ path, interface: 'org.freedesktop.portal.Request', member: 'Response' }, 'ua{sv}', [0, results])
        return ['o', path]
      },
    })
    expect(await choose()).toEqual(['/tmp/a 图.png'])
    // The extension png becomes a glob that matches either case of each letter, so IMAGE.PNG is
    // offered too.
    expect(asked.get('filters')?.[1]).toEqual([['图片', [[0, '*.[pP][nN][gG]']]]])
  })
})
