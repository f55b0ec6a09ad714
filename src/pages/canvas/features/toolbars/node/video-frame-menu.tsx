/*
 * Offers the frame extractions of a video as a popup menu whose entries follow the state of the
 * capture. The chosen entry goes to onSelect, which does the work.
 */
import { ArchiveRestore, ArrowLeftToLine, ArrowRightToLine, CircleStop, MoveHorizontal } from 'lucide-react'
import { UP_AND_DOWN } from '#pages/ui/focus.ts'
import type { ToolbarAnchor } from '../../menus/popup-anchor.ts'
import type { FrameChoice, NodeFrameCapture } from '../../tools/frames/use-video-frame-capture.ts'
import { ToolbarPopup } from '../frame/toolbar-popup.tsx'

const ENTRIES = {
  first: { label: '提取首帧', Icon: ArrowLeftToLine },
  last: { label: '提取尾帧', Icon: ArrowRightToLine },
  'first-last': { label: '提取首尾帧', Icon: MoveHorizontal },
  recover: { label: '接回上次结果', Icon: ArchiveRestore },
  stop: { label: '停止抽帧', Icon: CircleStop },
}
const EXTRACTIONS = ['first', 'last', 'first-last'] as const

/**
 * The error is left out because the toolbar shows it in its status line.
 */
export interface VideoFrameMenuProps extends Omit<NodeFrameCapture, 'error'> {
  readonly anchor: ToolbarAnchor
}

export function VideoFrameMenu({ anchor, busy, hasPending, onSelect }: VideoFrameMenuProps) {
  // A running capture comes first: even with a pending result, the one entry is 'stop'. Otherwise
  // the three extractions are offered, with 'recover' as a fourth while a result is pending.
  const entries: readonly FrameChoice[] = busy ? ['stop'] : hasPending ? [...EXTRACTIONS, 'recover'] : EXTRACTIONS
  return (
    <ToolbarPopup
      // The focused entry may go when an extraction ends: the popup then takes the focus anew.
      key={entries.join()}
      anchor={anchor}
      name="frame"
      aria-label="视频抽帧"
      dismissOn={['pointerdown', 'focusin', 'wheel', 'resize', 'blur']}
      walk={{ steps: UP_AND_DOWN }}
    >
      {entries.map((entry) => {
        const { label, Icon } = ENTRIES[entry]
        return (
          <button
            key={entry}
            type="button"
            role="menuitem"
            className="ui-menu-item"
            data-frame-mode={entry}
            onClick={() => {
              // The menu is asked to close before the choice is handed on, so it does not linger
              // while the entries change to 'stop'.
              anchor.onClose(true)
              onSelect(entry)
            }}
          >
            <Icon aria-hidden />
            {label}
          </button>
        )
      })}
    </ToolbarPopup>
  )
}
