/*
 * Shows the one dialog that the app's dialog store names, and passes on what that dialog works
 * with. Opening another replaces the current one, so dialogs from this store never stack.
 */
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { SettingsDialog } from '../settings/settings-dialog.tsx'
import { AddProjectDialog } from './add-project-dialog.tsx'
import { DeleteDialog, GiveUpChangesDialog, RenameDialog } from './canvas-dialogs.tsx'
import { CopyDialog, ExportDialog, ExportProjectDialog, ImportDialog } from './package-dialogs.tsx'
import { RecoveryDialog } from './recovery-dialog.tsx'
import './dialogs.css'

export function OpenDialogs() {
  const dialog = useStore(useApp().dialog)
  switch (dialog?.kind) {
    case 'settings':
      return <SettingsDialog page={dialog.page} />
    case 'add-project':
      // Choosing another folder while the dialog is open changes the key. React then mounts a new
      // dialog, and the error or busy state of the former folder does not carry over.
      return <AddProjectDialog key={dialog.folder.candidateId} folder={dialog.folder} />
    case 'rename':
      return <RenameDialog entry={dialog.entry} />
    case 'delete':
      return <DeleteDialog entry={dialog.entry} />
    case 'export':
      return <ExportDialog entry={dialog.entry} />
    case 'copy':
      return <CopyDialog entry={dialog.entry} />
    case 'export-project':
      return <ExportProjectDialog project={dialog.project} />
    case 'import':
      return <ImportDialog />
    case 'recovery':
      return <RecoveryDialog notice={dialog.notice} />
    case 'give-up-changes':
      return <GiveUpChangesDialog />
    // Covers the usual case, in which no dialog is open.
    default:
      return null
  }
}
