/*
 * Edits the title, category, tags and note of one resource. The form lays what was typed over the
 * entry's present values, and saving compares the two and sends a patch of the differences to the
 * marks store. Success and cancel both end in finish, which clears the typed values; a plain close
 * keeps them.
 */
import { type SubmitEvent, useId, useState } from 'react'
import { RESOURCE_CONTENT_CATEGORIES, resourceCategoryLabel } from '#shared/canvas/resources/classifiers.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { Select, TextArea, TextField } from '#pages/ui/field.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { useWorkspace } from '../use-workspace.ts'
import type { ResourceEntry } from './resource-entries.ts'

const CATEGORIES = RESOURCE_CONTENT_CATEGORIES.map((value) => ({ value, label: resourceCategoryLabel(value) }))

interface ResourceMarksDialogProps {
  readonly entry: ResourceEntry
  readonly open: boolean
  readonly onClose: () => void
}

/** Stays mounted while closed: what was typed outlasts Escape, and only "取消" throws it away. */
export function ResourceMarksDialog({ entry, open, onClose }: ResourceMarksDialogProps) {
  const { marks } = useWorkspace().resources
  // Rebuilt from the entry at each render, so fields that were not typed in follow changes made
  // elsewhere. Tags are joined with a full-width comma, one of the separators that save splits on.
  const before = {
    title: entry.title,
    category: entry.resourceContentCategory ?? 'uncategorized',
    tags: entry.resourceTags?.join('，') ?? '',
    note: entry.resourceNote ?? '',
  }
  // Only edited fields are here; a key that is absent means untouched.
  const [typed, setTyped] = useState<Partial<typeof before>>({})
  const formId = useId()
  const [{ busy, error }, setStatus] = useState({ busy: false, error: '' })
  // This must stay below the hooks: React needs them called in the same order whether the dialog
  // is open or not, and they keep the typed values while it is closed.
  if (!open) return null

  const form = { ...before, ...typed }
  const { title, category, tags, note } = form
  // Gives a text field its value and handler together, so the three fields share one way of
  // recording edits.
  const typing = (field: 'title' | 'tags' | 'note') => ({
    value: form[field],
    onChange: ({ target }: { readonly target: { readonly value: string } }) =>
      setTyped({ ...typed, [field]: target.value }),
  })

  // Also clears an old error, which would otherwise show again at the next opening, as the
  // component stays mounted.
  function finish(): void {
    setTyped({})
    setStatus({ busy: false, error: '' })
    onClose()
  }

  // Only what was changed is sent: an untouched title goes on following its node.
  async function save(event: SubmitEvent): Promise<void> {
    event.preventDefault()
    setStatus({ busy: true, error: '' })
    // Text typed back to its old value counts as unchanged and is left out. A changed title is
    // marked manual, without which withMarks would ignore it. Tags accept three kinds of comma:
    // "a，b、c" is sent as a, b and c.
    const failure = await marks.update(entry, {
      ...(title !== before.title && { title: title.trim(), titleSource: 'manual' }),
      ...(category !== before.category && {
        contentCategory: category,
        contentCategoryLabel: resourceCategoryLabel(category),
      }),
      ...(tags !== before.tags && { tags: tags.split(/[,，、]/) }),
      ...(note !== before.note && { note }),
    })
    // The typed values stay, so the user can try again.
    if (failure) setStatus({ busy: false, error: failure })
    else finish()
  }

  const actions = (
    <>
      <Button variant="quiet" disabled={busy} onClick={finish}>
        取消
      </Button>
      <Button variant="primary" type="submit" form={formId} busy={busy}>
        保存
      </Button>
    </>
  )
  // Closing is held back during a save, since finish would otherwise run later on a dialog already
  // closed.
  return (
    <Dialog title="资源信息" onClose={busy ? undefined : onClose} actions={actions}>
      <form id={formId} className="artifact-marks" onSubmit={(event) => void save(event)}>
        <TextField label="名称" maxLength={80} data-autofocus {...typing('title')} />
        <div className="ui-field">
          <label aria-hidden>分类</label>
          <Select
            label="分类"
            options={CATEGORIES}
            value={category}
            onChange={(chosen) => setTyped({ ...typed, category: chosen })}
          />
        </div>
        <TextField label="标签" placeholder="用逗号分隔，最多 30 个" {...typing('tags')} />
        <div className="ui-field">
          <label aria-hidden>备注</label>
          <TextArea aria-label="备注" rows={3} maxLength={1000} {...typing('note')} />
        </div>
      </form>
      {error && <Notice tone="failure">{error}</Notice>}
    </Dialog>
  )
}
