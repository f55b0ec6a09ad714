/*
 * Lets the user edit which project folders are scanned and which role the files in others have.
 * Each text area shows the stored preference until it is typed in; saving turns every area into a
 * list, sends them together, then starts a rescan and closes. A failure keeps the dialog open with
 * what was typed.
 */
import { useId, useState, type SubmitEvent } from 'react'
import { RESOURCE_ROLE_LABELS, RESOURCE_ROLES, type ResourceRole } from '#shared/bridge/project-resources.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { TextArea } from '#pages/ui/field.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import type { ProjectFiles } from './project-files.ts'

/**
 * "scan" is stored apart from the roles but edited alike, so one list drives the fields on screen.
 */
const FIELDS = ['scan', ...RESOURCE_ROLES] as const
const TITLES: Readonly<Record<(typeof FIELDS)[number], string>> = {
  scan: '扫描的文件夹',
  output: `${RESOURCE_ROLE_LABELS.output}文件夹`,
  reference: `${RESOURCE_ROLE_LABELS.reference}文件夹`,
  material: `${RESOURCE_ROLE_LABELS.material}文件夹`,
}

/**
 * One folder per line: "a", an empty line and " b " give a and b.
 */
const foldersOf = (typed: string) =>
  typed
    .split('\n')
    .map((folder) => folder.trim())
    .filter(Boolean)

/** Which folders of the project are listed, and what the files in them are for. */
export function ResourceFoldersDialog({
  files,
  onClose,
}: {
  readonly files: ProjectFiles
  readonly onClose: () => void
}) {
  // Undefined until the library has loaded; the save button stays disabled meanwhile, so empty
  // fields cannot overwrite stored folders.
  const preferences = useStore(files.library)?.preferences
  // Holds only the fields that were edited, so the others fill in when the library arrives after
  // the dialog has opened.
  const [typed, setTyped] = useState<Partial<Record<(typeof FIELDS)[number], string>>>({})
  const [{ busy, error }, setStatus] = useState({ busy: false, error: '' })
  const formId = useId()
  const stored = (field: (typeof FIELDS)[number]) =>
    (field === 'scan' ? preferences?.scanDirectories : preferences?.directoryRoles[field])?.join('\n') ?? ''
  // An emptied field is "" and must win over the stored text, which is why this tests for
  // undefined and not for falsiness.
  const text = (field: (typeof FIELDS)[number]) => typed[field] ?? stored(field)

  async function save(event: SubmitEvent): Promise<void> {
    event.preventDefault()
    setStatus({ busy: true, error: '' })
    // Untouched roles are sent too, with their stored folders, because the request carries the
    // complete set.
    const roles = RESOURCE_ROLES.map((role) => [role, foldersOf(text(role))] as const)
    const failure = await files.savePreferences({
      directoryRoles: Object.fromEntries(roles) as Record<ResourceRole, string[]>,
      scanDirectories: foldersOf(text('scan')),
    })
    // The failure text is "" on success, so this also clears the error.
    setStatus({ busy: false, error: failure })
    if (failure) return
    // The scan is not awaited: the dialog closes at once and the panel shows the progress.
    void files.refresh()
    onClose()
  }

  const actions = (
    <>
      <Button variant="quiet" disabled={busy} onClick={onClose}>
        取消
      </Button>
      <Button variant="primary" type="submit" form={formId} busy={busy} disabled={!preferences}>
        保存
      </Button>
    </>
  )
  // While a save is running the dialog gets no close handler, so its outcome can still be shown.
  return (
    <Dialog title="项目文件夹" onClose={busy ? undefined : onClose} actions={actions}>
      <form id={formId} className="artifact-marks" onSubmit={(event) => void save(event)}>
        <p>每行写一个项目内的文件夹，例如“素材/角色”。不填扫描的文件夹时，会列出整个项目。</p>
        {FIELDS.map((field) => (
          <div key={field} className="ui-field">
            <label aria-hidden>{TITLES[field]}</label>
            <TextArea
              aria-label={TITLES[field]}
              rows={2}
              value={text(field)}
              onChange={({ target }) => setTyped({ ...typed, [field]: target.value })}
            />
          </div>
        ))}
      </form>
      {error && <Notice tone="failure">{error}</Notice>}
    </Dialog>
  )
}
