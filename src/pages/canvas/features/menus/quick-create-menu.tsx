/*
 * Offers the node kinds that can be created, while the store is in quick-create mode. A choice
 * closes the menu, returns the focus to the canvas and passes the kind, the world point of the
 * opening and any pending connection to onCreate. It works on the snapshot it was rendered with,
 * so a choice from an older opening is dropped.
 */
import { AudioLines, Clapperboard, Image, type LucideIcon, Table2, Type } from 'lucide-react'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import type { Point } from '#shared/canvas/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { CREATABLE_KINDS, type CreatableKind } from '../commands/manual-node-record.ts'
import type { PendingConnection, PointerMenuStore } from '../../core/pointer-menu-store.ts'
import { PointerMenu } from '#pages/ui/pointer-menu.tsx'

export const KIND_ICONS: Readonly<Record<CreatableKind, LucideIcon>> = {
  text: Type,
  image: Image,
  video: Clapperboard,
  audio: AudioLines,
  table: Table2,
}

export interface QuickCreateMenuProps {
  readonly store: PointerMenuStore
  readonly onCreate: (kind: CreatableKind, point: Point, connection?: PendingConnection | null) => void
  readonly onRequestCanvasFocus: () => void
}

export function QuickCreateMenu({ store, onCreate, onRequestCanvasFocus }: QuickCreateMenuProps) {
  const menu = useStore(store)
  if (menu.mode !== 'quick-create') return null
  const { revision, entry, disabledKinds, originWorld, pendingConnection } = menu

  function choose(kind: string): void {
    // Checked again at the click because the store may have moved on since this render; isOneOf
    // also narrows the string to a CreatableKind.
    if (store.getSnapshot().revision !== revision || disabledKinds.has(kind) || !isOneOf(kind, CREATABLE_KINDS)) return
    store.close()
    // The focus would vanish with the menu; an editor that opens takes it from the canvas.
    onRequestCanvasFocus()
    // Point and connection come from the snapshot of this render, so closing the store first does
    // not lose them.
    onCreate(kind, originWorld, pendingConnection)
  }

  return (
    <PointerMenu
      key={revision}
      actions={CREATABLE_KINDS.map((kind) => ({
        id: kind,
        label: CONTENT_KIND_LABELS[kind],
        group: 'create',
        icon: KIND_ICONS[kind],
        disabled: disabledKinds.has(kind),
        disabledReason: '当前连接方向不支持这种节点',
      }))}
      anchor={menu.originLocal}
      boundary={menu.boundary}
      ariaLabel={entry === 'connection-release' ? '创建并连接节点' : '快速创建节点'}
      dataAttributes={{ 'data-quick-create-entry': entry }}
      onAction={choose}
      onDismiss={(reason) => store.close() && reason === 'escape' && onRequestCanvasFocus()}
    />
  )
}
