/**
 * Defines the plain data exchanged for message and path dialogs: what a dialog shows, what a
 * folder contains, what the user picked and the verdict on that pick.
 */
export interface MessageDialogView {
  readonly kind: 'info' | 'question' | 'warning' | 'error'
  readonly message: string
  readonly detail: string
  readonly buttons: readonly string[]
  readonly defaultButton: number
}

export interface PathDialogView {
  readonly mode: 'files' | 'folder' | 'save'
  readonly buttonLabel: string
  readonly folder: string
  readonly fileName: string
  readonly multiple: boolean
  readonly filterNames: readonly string[]
  readonly places: readonly { readonly label: string; readonly path: string }[]
}

export interface FolderEntry {
  readonly name: string
  readonly path: string
  readonly isFolder: boolean
  readonly size: string
  readonly modified: string
}

export interface FolderListing {
  readonly folder: string
  readonly parent: string
  readonly entries: readonly FolderEntry[]
}

export interface PathChoice {
  readonly folder: string
  /** Names in the folder, or whole paths; none means the folder itself. */
  readonly names: readonly string[]
  readonly filterIndex: number
  /** The file that the user has agreed to replace. */
  readonly replace?: string
}

/**
 * The outcome decides which other member exists: paths for a finished choice, path for a folder to
 * enter or a file to confirm, error for a refusal. Check it first. A confirmed file can come back
 * as the choice's replace member.
 */
export type PathVerdict =
  | { readonly outcome: 'chosen'; readonly paths: readonly string[] }
  | { readonly outcome: 'enter' | 'confirm-replace'; readonly path: string }
  | { readonly outcome: 'refused'; readonly error: string }
