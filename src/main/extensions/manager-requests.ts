/*
 * Answers the extension manager's requests: to install a package, switch an extension on or off,
 * roll it back or just list them. Each action works on the store, and the answer carries the list
 * as it stands afterwards, so the page needs no second request. Whatever is thrown on the way ends
 * in `failureAnswer`.
 */
import type { FileDialogOptions } from '#desktop/host.ts'
import type { ExtensionRow } from '#shared/bridge/extensions.ts'
import type { Result } from '#shared/bridge/channel.ts'
import { MAX_PACKAGE_BYTES } from '#shared/extensions/contract.ts'
import { asText } from '#shared/kit/values.ts'
import { openStableOrdinaryFile, readAndClose } from '#main/platform/files/owned-files.ts'
import type { BuiltInExtensionStore } from './packages/built-in-store.ts'
import { failureAnswer } from './sessions/answers.ts'
import { requireMembers } from './sessions/requests.ts'
import { refuse } from './sessions/session.ts'

export interface ManagerNeeds {
  readonly store: BuiltInExtensionStore
  /** Shows the dialog on the window of the page that asks. */
  readonly pickFiles: (options: FileDialogOptions) => Promise<readonly string[]>
}

type ListAnswer = Result<{ readonly extensions: readonly ExtensionRow[]; readonly canceled?: true }>

const INSTALL_DIALOG: FileDialogOptions = {
  title: '安装或更新官方扩展',
  filters: [{ name: 'Tessary扩展包', extensions: ['kelpex'] }],
}

async function answer({ store, pickFiles }: ManagerNeeds, value: unknown): Promise<ListAnswer> {
  const { action, extensionId, enabled } = requireMembers(value, ['action', 'extensionId', 'enabled'])
  const id = asText(extensionId)
  if (action === 'install') {
    const [path, another] = await pickFiles(INSTALL_DIALOG)
    // Exactly one file is accepted: none or several count as cancelled, which is still a success
    // and leaves the store untouched.
    if (!path || another) return { ok: true, canceled: true, extensions: store.list() }
    store.install(readAndClose(openStableOrdinaryFile(path, { maxBytes: MAX_PACKAGE_BYTES })))
  } else if (action === 'set-enabled') store.setEnabled(id, enabled)
  else if (action === 'rollback') store.rollback(id)
  else if (action !== 'list') refuse('扩展管理操作不受支持。')
  return { ok: true, extensions: store.list() }
}

/**
 * Since `answer` is async, even what the store throws synchronously arrives as a rejection and is
 * caught here.
 */
export const answerManagerRequest = (needs: ManagerNeeds, value: unknown): Promise<ListAnswer> =>
  answer(needs, value).catch((failure: unknown) => failureAnswer(failure, '扩展管理操作没有完成。'))
