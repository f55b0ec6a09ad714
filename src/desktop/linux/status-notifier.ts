/*
 * Shows a tray icon with a menu by serving two objects on a session bus connection and registering
 * that connection with the desktop's watcher. The panel then pulls icon, texts and menu through
 * the served methods, and clicks come back as calls. Tooltip, menu and first id are shared
 * variables that these methods read on each call, so a change only needs a signal telling the
 * panel to ask again.
 */
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { asList } from '#shared/kit/values.ts'
import type { HostTray, TrayMenuItem, TrayOptions } from '../host.ts'
import type { Variant } from './bus-format.ts'
import type { BusObject, SessionBus } from './bus.ts'

const WATCHER = 'org.kde.StatusNotifierWatcher'
const ITEM = { path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }
const MENU = { path: '/StatusNotifierMenu', interface: 'com.canonical.dbusmenu' }
const ICON_SIDE = 64

type Properties = Readonly<Record<string, Variant>>

/** The protocol wants alpha first; the picture has it last. */
async function readIcon(iconPath: string): Promise<Buffer> {
  const { default: sharp } = await import('sharp')
  const pixels = await sharp(iconPath).resize(ICON_SIDE, ICON_SIDE).toColourspace('srgb').ensureAlpha().raw().toBuffer()
  for (let offset = 0; offset < pixels.length; offset += 4) {
    const pixel = pixels.readUInt32BE(offset)
    // Moves the last byte to the front: 0x11223380 becomes 0x80112233. The final shift by zero
    // makes the result unsigned, as writeUInt32BE throws on a negative number.
    pixels.writeUInt32BE(((pixel >>> 8) | (pixel << 24)) >>> 0, offset)
  }
  return pixels
}

/**
 * Takes a function rather than a fixed record, so that each request sees the current values, such
 * as a tooltip changed since the start.
 */
function withProperties(properties: () => Properties): BusObject {
  return {
    GetAll: () => ['a{sv}', Object.entries(properties())],
    Get: ([, name]) => ['v', properties()[String(name)]],
  }
}

function propertiesOfItem(item: TrayMenuItem): [string, Variant][] {
  if ('separator' in item) return [['type', ['s', 'separator']]]
  // A single underscore would mark an access key.
  return Object.entries<Variant>({
    label: ['s', item.label.replaceAll('_', '__')],
    enabled: ['b', item.enabled !== false],
  })
}

export function createStatusNotifier(options: TrayOptions, connect: () => Promise<SessionBus>): HostTray {
  const store = createDisposalStore()
  let { tooltip, menu } = options
  let bus: SessionBus | null = null
  let registered = false
  // Every menu has ids of its own, so that a click in a menu that has since been replaced hits nothing.
  let firstId = 1

  const entries = () => menu.map((item, index) => [firstId + index, propertiesOfItem(item)] as const)

  function onMenuEvent([id, name]: readonly unknown[]): void {
    // An id from an earlier menu gives a negative index and so no item: with firstId 4, id 2 looks
    // up index -2.
    const item = menu[Number(id) - firstId]
    if (name === 'clicked' && item && 'label' in item && item.enabled !== false) item.onClick?.()
  }

  const menuObject: BusObject = {
    ...withProperties(() => ({ Version: ['u', 3], Status: ['s', 'normal'], TextDirection: ['s', 'ltr'] })),
    GetLayout([parentId]) {
      // The menu is flat: only the root, id 0, has children, and a request for another parent gets
      // an empty list.
      const children = parentId === 0 ? entries().map((entry) => ['(ia{sv}av)', [...entry, []]]) : []
      // The first id also serves as the layout's revision number, the same one that setMenu
      // announces.
      return ['u(ia{sv}av)', firstId, [parentId, [['children-display', ['s', 'submenu']]], children]]
    },
    GetGroupProperties: () => ['a(ia{sv})', entries()],
    Event: onMenuEvent,
    EventGroup([events]) {
      for (const event of asList(events)) onMenuEvent(asList(event))
      return ['ai', []]
    },
    AboutToShow: () => ['b', false],
    AboutToShowGroup: () => ['aiai', [], []],
  }

  const itemObject = (icon: Buffer): BusObject => ({
    ...withProperties(() => ({
      Category: ['s', 'ApplicationStatus'],
      Id: ['s', 'tessary'],
      Title: ['s', tooltip],
      Status: ['s', 'Active'],
      IconName: ['s', ''],
      IconPixmap: ['a(iiay)', [[ICON_SIDE, ICON_SIDE, icon]]],
      ToolTip: ['(sa(iiay)ss)', ['', [], tooltip, '']],
      ItemIsMenu: ['b', false],
      Menu: ['o', MENU.path],
    })),
    Activate: () => options.onClick?.(),
  })

  async function register(session: SessionBus): Promise<void> {
    const method = {
      destination: WATCHER,
      path: '/StatusNotifierWatcher',
      interface: WATCHER,
      member: 'RegisterStatusNotifierItem',
    }
    // A failed registration is recorded instead of thrown, so a missing watcher leaves the objects
    // served and the connection open for a later attempt.
    registered = await session.call(method, 's', [session.uniqueName]).then(
      () => true,
      () => false,
    )
  }

  // The icon has a connection of its own: closing it is the only way to take the icon away.
  async function start(): Promise<void> {
    const session = await connect()
    // Handed to the store before the icon is read, so that disposing closes the connection even if
    // reading fails.
    store.add(session.close)
    // Both objects are served before registering, because the panel may query them as soon as it
    // learns of the item.
    session.serve(ITEM.path, itemObject(await readIcon(options.iconPath)))
    session.serve(MENU.path, menuObject)
    // A watcher that starts late or restarts knows nothing of this item, so each change of its
    // owner registers again. If the watcher has gone, the failed attempt turns isShown false.
    session.onSignal(
      'org.freedesktop.DBus',
      'NameOwnerChanged',
      ({ body }) => body[0] === WATCHER && void register(session),
    )
    bus = session
    await register(session)
  }

  // Without a bus or a readable icon the tray simply is not shown.
  start().catch(() => {})
  return Object.freeze<HostTray>({
    isShown: () => registered && !store.isDisposed(),
    setTooltip(text) {
      tooltip = text
      // The signals carry no text; the panel fetches the new values itself. Before the bus is
      // ready, storing the text is enough.
      for (const member of ['NewToolTip', 'NewTitle']) bus?.signal({ ...ITEM, member })
    },
    setMenu(items) {
      // Must run before the menu is replaced, as it needs the old length: after a menu of three
      // with ids 1 to 3, the next one starts at 4.
      firstId += menu.length
      menu = items
      bus?.signal({ ...MENU, member: 'LayoutUpdated' }, 'ui', [firstId, 0])
    },
    dispose: store.dispose,
  })
}
