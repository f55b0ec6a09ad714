/*
 * Draws the top bar of the assistant panel: the thread title that opens the list of threads, a
 * button for a new thread, a menu for the layout and a button that folds the panel away. Layout
 * changes are handed to `layout.change`, and thread data is read from the surface. The header
 * itself holds just what is open: `listAt` keeps the element the list hangs from, `menuAt` the
 * point where the menu appears, and null means closed for both.
 */
import { ChevronDown, Ellipsis, PanelLeft, PanelLeftClose, SquarePen, Minus } from 'lucide-react'
import { type PointerEvent, useEffect, useState } from 'react'
import { IconButton } from '#pages/ui/button.tsx'
import { listen } from '#pages/ui/listeners.ts'
import { Menu, type MenuItem, type MenuProps } from '#pages/ui/menu.tsx'
import { Popup } from '#pages/ui/popup.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { placeAbove } from './place-above.ts'
import { useMember, useSurface } from './surface.ts'
import { ThreadList } from './thread-list.tsx'
import type { PanelLayout } from './use-panel-layout.ts'

/**
 * Presses on these surfaces do not close the thread list: the list itself and the backdrops of
 * menus and dialogs.
 */
const LIST_SURFACES = '.chat-thread-popup, .ui-menu-backdrop, .ui-dialog-backdrop'

interface ChatHeaderProps {
  readonly layout: PanelLayout
  /** Moves a floating panel. */
  readonly onPointerDown?: (event: PointerEvent) => void
}

export function ChatHeader({ layout, onPointerDown }: ChatHeaderProps) {
  const { assistant, openSettings, settings } = useSurface()
  const { displayName } = useStore(settings).coreAssistant
  const canvas = useMember('canvas')
  const phase = useMember('phase')
  const place = useMember('place')
  const thread = useMember('thread')
  // A missing canvas counts as no threads. With a single thread the list toggle is not shown.
  const hasSeveral = (canvas?.threads.length ?? 0) > 1
  /** The title, while the list of threads hangs from it. */
  const [listAt, setListAt] = useState<HTMLElement | null>(null)
  const [menuAt, setMenuAt] = useState<MenuProps['at'] | null>(null)
  // The title and the new-thread button stay disabled until there is a place and the phase is
  // ready; until then the title falls back to the assistant's name.
  const isReady = place !== null && phase === 'ready'
  // A row's menu and its dialogs lie outside the list, and belong to it all the same.
  useEffect(() => {
    // Nothing listens while the list is closed. Once it is open, the value returned by `listen`
    // serves as the effect's cleanup.
    if (!listAt) return undefined
    return listen(window, {
      pointerdown({ target }) {
        // The title counts as inside. Otherwise pressing it would close the list on pointerdown,
        // and the click that follows would open it again.
        const isInside = target instanceof Element && (listAt.contains(target) || target.closest(LIST_SURFACES))
        if (!isInside) setListAt(null)
      },
    })
  }, [listAt])
  const { change, isExpanded, isFloating, isListCollapsed } = layout
  // Built on each render, so the labels match the present layout. The width can be changed only
  // while the panel is docked; a floating one gets no such entry.
  const items: MenuItem[] = [
    isFloating
      ? { label: '停靠在侧边', onSelect: () => change({ panelPlacement: 'docked' }) }
      : { label: '改为浮动窗口', onSelect: () => change({ panelPlacement: 'floating' }) },
    ...(isFloating
      ? []
      : [
          isExpanded
            ? { label: '恢复宽度', onSelect: () => change({ sizeMode: 'compact' }) }
            : { label: '展开到最宽', onSelect: () => change({ sizeMode: 'expanded' }) },
        ]),
    { label: '助手设置…', startsSection: true, onSelect: openSettings },
  ]

  return (
    <header className="chat-header" onPointerDown={onPointerDown}>
      {hasSeveral && (
        <IconButton
          className="chat-list-toggle"
          size="small"
          icon={isListCollapsed ? PanelLeft : PanelLeftClose}
          label={isListCollapsed ? '显示对话列表' : '收起对话列表'}
          onClick={() => change({ listCollapsed: !isListCollapsed })}
        />
      )}
      <button
        type="button"
        className="chat-title"
        aria-haspopup="dialog"
        aria-expanded={listAt !== null}
        disabled={!isReady}
        onClick={({ currentTarget }) => setListAt(listAt ? null : currentTarget)}
      >
        <span className="ui-ellipsis">{thread?.title ?? (isReady ? '新对话' : displayName)}</span>
        {isReady && <ChevronDown aria-hidden />}
      </button>
      <IconButton
        size="small"
        icon={SquarePen}
        label="新建对话"
        disabled={!isReady}
        onClick={(event) => {
          // The thread is started first, then the focus goes to the text field of the panel this
          // button sits in, so the user can type right away. If no panel or field is found, the
          // optional chain does nothing.
          assistant.conversation.newThread()
          event.currentTarget.closest('.agent-chat-panel')?.querySelector('textarea')?.focus()
        }}
      />
      <IconButton
        size="small"
        icon={Ellipsis}
        label="更多操作"
        aria-haspopup="menu"
        aria-expanded={menuAt !== null}
        onClick={({ currentTarget }) => {
          const { bottom, left } = currentTarget.getBoundingClientRect()
          // In viewport coordinates: aligned with the button's left edge and 4 pixels below it.
          setMenuAt({ x: left, y: bottom + 4 })
        }}
      />
      <IconButton size="small" icon={Minus} label="收起助手" onClick={() => change({ displayMode: 'tray' })} />
      {menuAt && <Menu label="更多操作" at={menuAt} items={items} onClose={() => setMenuAt(null)} />}
      {listAt && (
        <Popup
          role="dialog"
          aria-label="对话列表"
          className="chat-thread-popup"
          trigger={listAt}
          place={(popup) => placeAbove(popup, listAt)}
          firstFocus={['[aria-current]', '.chat-thread-open']}
          returnsFocus
          onClose={() => setListAt(null)}
        >
          <ThreadList onChosen={() => setListAt(null)} />
        </Popup>
      )}
    </header>
  )
}
