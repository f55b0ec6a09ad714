/*
 * Shows a form for a resource's title, category, tags and note and saves the edits through the
 * workspace's resource marks. The values at opening are kept as a baseline next to the edited
 * form, and saving compares the two to build the update. While a save runs, the dialog cannot be
 * closed and the cancel button is disabled. A failure is shown in the dialog and leaves the form
 * as typed, so the user can try again.
 */
import { useState } from 'react'
import { RESOURCE_CONTENT_CATEGORIES, resourceCategoryLabel } from '../../../../shared/canvas/resources/classifiers.ts'
import { Button } from '../../../ui/button.tsx'
import { Dialog } from '../../../ui/dialog.tsx'
import { Select, TextArea, TextField } from '../../../ui/field.tsx'
import { Notice } from '../../../ui/notice.tsx'
import { useWorkspace } from '../workspace-context.ts'
import type { ResourceEntry } from './resource-entries.ts'

const CATEGORIES = RESOURCE_CONTENT_CATEGORIES.map((value) => ({ value, label: resourceCategoryLabel(value) }))

export function ResourceMarksDialog({
  entry,
  onClose,
}: {
  readonly entry: ResourceEntry
  readonly onClose: () => void
}) {
  const { marks } = useWorkspace().resources
  // State without a setter freezes the first values. If `entry` changes while the dialog is open,
  // the comparison in `save` still runs against what the user first saw.
  const [before] = useState({
    title: entry.title,
    category: entry.resourceContentCategory ?? 'uncategorized',
    tags: entry.resourceTags?.join('，') ?? '',
    note: entry.resourceNote ?? '',
  })
  const [form, setForm] = useState(before)
  const [{ busy, error }, setStatus] = useState({ busy: false, error: '' })
  const { title, category, tags, note } = form
  // Gives a text field its value and change handler in one spread, so the three fields share the
  // same form state.
  const typing = (field: 'title' | 'tags' | 'note') => ({
    value: form[field],
    onChange: ({ target }: { readonly target: { readonly value: string } }) =>
      setForm({ ...form, [field]: target.value }),
  })

  // Only what was changed is sent: an untouched title goes on following its node.
  async function save(): Promise<void> {
    setStatus({ busy: true, error: '' })
    // Spreading `false` adds no keys, so an unchanged field is absent from the update rather than
    // sent with its old value. Changing only the note to "x" sends `{ note: 'x' }`. Tags are split
    // at a Western comma, a full-width comma or an enumeration comma, so "a,b、c" gives three.
    const failure = await marks.update(entry, {
      ...(title !== before.title && { title: title.trim(), titleSource: 'manual' }),
      ...(category !== before.category && {
        contentCategory: category,
        contentCategoryLabel: resourceCategoryLabel(category),
      }),
      ...(tags !== before.tags && { tags: tags.split(/[,，、]/) }),
      ...(note !== before.note && { note }),
    })
    // A failure arrives as a returned text, not as an exception. On success `busy` stays set, so
    // the buttons remain blocked until the dialog is gone.
    if (failure) setStatus({ busy: false, error: failure })
    else onClose()
  }

  const actions = (
    <>
      <Button variant="quiet" disabled={busy} onClick={onClose}>
        取消
      </Button>
      <Button variant="primary" busy={busy} onClick={() => void save()}>
        保存
      </Button>
    </>
  )
  return (
    <Dialog title="资源信息" onClose={busy ? undefined : onClose} actions={actions}>
      <TextField label="名称" maxLength={80} data-autofocus {...typing('title')} />
      <div className="ui-field">
        <label aria-hidden>分类</label>
        <Select
          label="分类"
          options={CATEGORIES}
          value={category}
          onChange={(chosen) => setForm({ ...form, category: chosen })}
        />
      </div>
      <TextField label="标签" placeholder="用逗号分隔，最多 30 个" {...typing('tags')} />
      <div className="ui-field">
        <label aria-hidden>备注</label>
        <TextArea aria-label="备注" rows={3} maxLength={1000} {...typing('note')} />
      </div>
      {error && <Notice tone="failure">{error}</Notice>}
    </Dialog>
  )
}
