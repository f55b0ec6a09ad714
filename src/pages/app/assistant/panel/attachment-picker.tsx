/*
 * Shows a popup in which the user ticks canvas content to attach, adds the current selection or
 * hands over files. The ticks are not kept here: they are read from the draft under the current
 * key, changes go through `sending`, and the store subscription redraws them. Ticking leaves the
 * popup open, while adding the selection or choosing files closes it as done.
 */
import { Check, MousePointer2, Upload } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { TextInput } from '#pages/ui/field.tsx'
import { UP_AND_DOWN } from '#pages/ui/focus.ts'
import { Popup } from '#pages/ui/popup.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { placeAbove } from './place-above.ts'
import { useMember, useSurface } from './surface.ts'
import { ATTACHMENT_ICONS } from './user-message.tsx'

/**
 * Limits what is drawn, not what is searched. With 75 matches, 60 are listed and the line below
 * names the other 15.
 */
const MOST_LISTED = 60
const TAKEN_FILES = 'image/*,video/*,audio/*'

interface AttachmentPickerProps {
  readonly trigger: Element
  readonly importFiles: (files: readonly File[]) => void
  /** `isDone`: not because the user went on elsewhere. */
  readonly onClose: (isDone: boolean) => void
}

/** What of the canvas goes along with the message. New files become nodes of the canvas first. */
export function AttachmentPicker({ trigger, importFiles, onClose }: AttachmentPickerProps) {
  const { drafts, sending } = useSurface().assistant
  const place = useMember('place')
  // The draft is read directly below, so without this subscription a tick would not appear after a
  // press.
  useStore(drafts)
  const attached = new Set(drafts.get(sending.draftKey()).attachments.map(({ targetId }) => targetId))
  const [query, setQuery] = useState('')
  const picker = useRef<HTMLInputElement>(null)
  // The canvas may change behind the list; what is gone by then is refused with its reason.
  const all = useMemo(
    () =>
      place?.describe(place.listIds()).filter(({ asset, kind }) => kind !== 'node' && (!isMediaKind(kind) || asset)) ??
      [],
    [place],
  )
  // Read on each render, unlike the memoized list. The button attaches the very ids that its
  // number counts.
  const selected = place?.selectedIds() ?? []
  const wanted = query.trim().toLowerCase()
  // `all` has already lost entries of kind `node` and media without an asset. Title and label are
  // searched as one string, so `sea im` finds title `Sea` with label `image`; a blank query finds
  // everything.
  const found = all.filter(({ label, nodeTitle }) => `${nodeTitle} ${label}`.toLowerCase().includes(wanted))

  function toggle(targetId: string): void {
    // Looks in the draft at the moment of the press, not in the set of the last render. Detaching
    // needs the attachment's own id, attaching the target's.
    const known = drafts.get(sending.draftKey()).attachments.find((each) => each.targetId === targetId)
    if (known) sending.detach(known.id)
    else sending.attach([targetId])
  }

  function attachSelected(): void {
    sending.attach(selected)
    onClose(true)
  }

  return (
    <Popup
      role="dialog"
      aria-label="添加画布内容或文件"
      className="chat-picker"
      trigger={trigger}
      place={(popup) => placeAbove(popup, trigger)}
      dismissOn={['pointerdown', 'focusin']}
      firstFocus={['input[type="text"]']}
      walk={{ steps: UP_AND_DOWN, items: '.ui-menu-item, input[type="text"]' }}
      onClose={onClose}
    >
      {place?.importFiles && (
        <>
          <button type="button" className="ui-menu-item" onClick={() => picker.current?.click()}>
            <Upload aria-hidden />
            上传图片、视频或音频…
          </button>
          <input
            ref={picker}
            type="file"
            hidden
            multiple
            accept={TAKEN_FILES}
            onChange={({ target }) => {
              // Hands over a plain array, empty if the input has no file list, before the popup
              // closes and takes the input with it.
              importFiles([...(target.files ?? [])])
              onClose(true)
            }}
          />
        </>
      )}
      {selected.length > 0 && (
        <button type="button" className="ui-menu-item" onClick={attachSelected}>
          <MousePointer2 aria-hidden />
          添加选中的 {selected.length} 项
        </button>
      )}
      <hr />
      <TextInput
        type="text"
        aria-label="查找画布内容"
        placeholder="查找画布内容"
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      <div className="chat-picker-list">
        {found.slice(0, MOST_LISTED).map(({ kind, label, nodeTitle, previewPath, targetId }) => {
          const Icon = ATTACHMENT_ICONS[kind]
          return (
            <button
              key={targetId}
              type="button"
              className="ui-menu-item"
              aria-pressed={attached.has(targetId)}
              onClick={() => toggle(targetId)}
            >
              {previewPath && kind === 'image' ? <img src={previewPath} alt="" loading="lazy" /> : <Icon aria-hidden />}
              <span className="ui-ellipsis">{nodeTitle}</span>
              {label !== nodeTitle.replaceAll(' ', '') && <small>{label}</small>}
              {attached.has(targetId) && <Check aria-hidden />}
            </button>
          )
        })}
        {found.length === 0 && <p>{all.length === 0 ? '画布上还没有可以添加的内容。' : '没有找到。'}</p>}
        {found.length > MOST_LISTED && <p>还有 {found.length - MOST_LISTED} 项，输入名称查找。</p>}
      </div>
    </Popup>
  )
}
