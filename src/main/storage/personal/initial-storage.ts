/*
 * Settles where personal canvases live before one is created. `chooseForCreation` picks the
 * question by the state of the session: a first choice while the root is unconfirmed, a warning
 * when the confirmed root is missing, and none otherwise. A first choice makes a new root and
 * hands it to the session together with a callback that writes the settings; if that fails, the
 * new folders are removed again. A root that was moved is adopted where it now lies, without
 * making folders.
 */
import { mkdirSync, realpathSync, rmdirSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import type { HostDialogs, HostPage, HostWindow } from '#desktop/host.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { isSingleName, linkStatus, linkStatusIfPresent, sameObject } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { StoragePathAuthority, StorageSelection } from './path-authority.ts'
import { installedUserDataBase, legacyPersonalRootHasCanvases, TARGET_SEGMENTS } from './startup-paths.ts'
import { type Answer, demand, refusal } from './answers.ts'
import { endsOf } from './relocation/moved-root.ts'
import { sentenceOf } from '../projects/sentences.ts'
import type { PersonalStorageSession } from './storage-session.ts'

type Page = Pick<HostPage, 'isDestroyed'>

export interface InitialStorageNeeds<Sender extends Page> {
  /** The folder that is offered first. */
  readonly defaultBase: string
  readonly dialogs: Pick<HostDialogs, 'showMessage' | 'openFolder'>
  readonly pathAuthority: StoragePathAuthority
  readonly session: Pick<PersonalStorageSession, 'getPaths' | 'initializePersonalRoot' | 'isRootMissing' | 'adoptRoot'>
  /** Where the folder that is gone from this path probably is. */
  readonly findMovedPersonalRoot?: (lost: string) => { readonly path: string } | null
  readonly persistStorage: SettingsStore['persistStorage']
  readonly getWindowForSender: (sender: Sender) => HostWindow | null
  readonly notify?: (sender: Sender, reason: 'personal-initialized') => void
}

/**
 * One object serves as the answer on several paths, so it is frozen against changes by a caller.
 */
const CONFIGURED = Object.freeze({ ok: true, status: 'configured' } as const)
const NO_CANVASES = '这个文件夹里没有“我的画布”的画布，请选择它们所在的文件夹。'
/**
 * The order matters: the dialog returns an index, which is looked up among the keys, and
 * `cancelButton: 2` relies on cancel being third.
 */
const BUTTONS = { 'default-base': '使用默认位置', 'other-base': '选择其它位置', cancel: '取消' }

/** Makes the root, which must be new, and adds to `undo` a step for every folder that it makes. */
function createRoot({ canonicalBase, targetPath }: StorageSelection, undo: (() => void)[]): void {
  // A target two levels below the base, such as base/TessaryCorvelune/我的画布, gives two names, which
  // are then walked from the top down.
  const names = relative(canonicalBase, targetPath).split(sep)
  demand(names.every(isSingleName), '位置范围无效。')
  let reached = canonicalBase
  for (const [index, name] of names.entries()) {
    demand(linkStatus(reached).isDirectory(), '位置上级包含链接或不可用目录。')
    const path = join(reached, name)
    // Folders on the way may exist and are kept, but the last is made without `recursive`, so an
    // existing one makes this throw. If TessaryCorvelune is there already, just 我的画布 is made, and
    // just that can be undone.
    if (index === names.length - 1 || !linkStatusIfPresent(path)) {
      mkdirSync(path)
      const made = linkStatus(path)
      // Put in front so that the deepest folder goes first, as `rmdirSync` takes empty folders
      // alone. The comparison leaves a folder alone that has since taken the place of ours. The
      // step is added before the sync, so a failing sync is undone too.
      undo.unshift(() => sameObject(linkStatus(path), made) && rmdirSync(path))
      fsyncDirectory(reached)
    }
    demand(linkStatus(path).isDirectory(), '所选位置不是普通目录。')
    reached = path
  }
}

/** Users may well pick the folder that they moved, or the program's, with the canvases some way below. */
function canvasFolderIn(picked: string, lost: string): string {
  const belowProgram = join(installedUserDataBase(picked), ...TARGET_SEGMENTS.personal)
  // The order is the preference: the picked folder itself, then the program's layout below it,
  // then the endings of the lost path. The first that holds canvases wins.
  const folders = [picked, belowProgram, ...endsOf(lost).map((end) => join(picked, end))]
  const found = folders.find(legacyPersonalRootHasCanvases)
  demand(found, NO_CANVASES)
  return realpathSync.native(found)
}

/** Asks, before the first personal canvas is created, where they are all to be kept. */
export function createInitialPersonalStorage<Sender extends Page>(needs: InitialStorageNeeds<Sender>) {
  const { defaultBase, dialogs, pathAuthority, session } = needs
  const isUnconfirmed = () => session.getPaths().personalRootMode === 'unconfirmed'
  let pending: Promise<Answer<'configured'>> | undefined

  // Throws instead of answering, so a caller must handle errors; `choose` turns them into a
  // refusal. Both conditions are tested before the first folder is made, because the page may
  // close or a root be confirmed while a dialog is open.
  function initializeSelected(selection: StorageSelection, sender: Sender) {
    demand(!sender.isDestroyed(), '窗口已经关闭，位置没有切换。')
    demand(isUnconfirmed(), '已有画布位置，请沿迁移流程更改。')
    const undo: (() => void)[] = []
    try {
      createRoot(selection, undo)
      // The settings are written from inside the session's call, so an error in writing them also
      // reaches the catch below and takes the new folders with it.
      session.initializePersonalRoot(selection.targetPath, (personalCanvasRoot) =>
        needs.persistStorage({ personalCanvasRoot, personalCanvasRootConfirmed: true }),
      )
    } catch (error) {
      // A root that exists is refused, so one left behind could never be chosen again.
      undo.forEach(ignoringFailure)
      throw error
    }
    // Outside the try: by now the root is in use, and a failing listener must not remove it.
    needs.notify?.(sender, 'personal-initialized')
    return { ...CONFIGURED, copiedBytes: 0, totalBytes: 0 }
  }

  async function askForBase(sender: Sender): Promise<string | null> {
    const parent = needs.getWindowForSender(sender)
    const defaultLocation = join(defaultBase, ...TARGET_SEGMENTS.personal)
    const pressed = await dialogs.showMessage({
      parent,
      kind: 'question',
      title: '选择画布保存位置',
      message: '“我的画布”保存在哪里？',
      detail: `默认位置：\n${defaultLocation}\n\n画布、素材和助手记录会保存在这里，也可以选择其它文件夹。`,
      buttons: Object.values(BUTTONS),
      defaultButton: 0,
      cancelButton: 2,
    })
    // A page that closed during the dialog counts as a cancel, whatever was pressed. An index
    // without a key gives undefined and ends as null below.
    const choice = sender.isDestroyed() ? 'cancel' : Object.keys(BUTTONS)[pressed]
    if (choice === 'other-base') {
      return dialogs.openFolder({ parent, title: '选择“我的画布”保存位置', defaultPath: dirname(defaultBase) })
    }
    if (choice !== 'default-base') return null
    // The ancestors are checked before anything is made. `mkdirSync` then adds one level, so the
    // parent of the default base must exist.
    pathAuthority.assertOrdinaryAncestors(dirname(defaultBase))
    if (!linkStatusIfPresent(defaultBase)) mkdirSync(defaultBase)
    return defaultBase
  }

  async function choose(sender: Sender): Promise<Answer<'configured'>> {
    try {
      const basePath = await askForBase(sender)
      if (!basePath || sender.isDestroyed()) return refusal('cancelled', '')
      // The selection is issued and consumed at once, which yields the canonical base and the
      // target path that `createRoot` works from.
      const { selectionId } = pathAuthority.issue({ basePath, kind: 'personal' })
      initializeSelected(pathAuthority.consume(selectionId, 'personal'), sender)
      return CONFIGURED
    } catch {
      return refusal('location-required', '这个位置暂时无法使用，未创建画布。请重新新建并选择其它可写文件夹。')
    }
  }

  /** For canvases that are there already, where no setting leads to them. */
  async function askForMovedRoot(sender: Sender): Promise<Answer<'configured'>> {
    const lost = session.getPaths().personalCanvasRoot
    // The picker stands outside the try, so if it fails the promise rejects instead of giving a
    // refusal.
    const picked = await dialogs.openFolder({
      parent: needs.getWindowForSender(sender),
      title: '选择“我的画布”现在的文件夹',
      defaultPath: needs.findMovedPersonalRoot?.(lost)?.path ?? defaultBase,
    })
    if (!picked || sender.isDestroyed()) return refusal('cancelled', '')
    try {
      // No folder is made on this path, so there is nothing to undo when the search, the session
      // or the settings fail.
      session.adoptRoot(canvasFolderIn(picked, lost), (personalCanvasRoot) =>
        needs.persistStorage({ personalCanvasRoot, personalCanvasRootConfirmed: true }),
      )
    } catch (error) {
      return refusal('location-required', sentenceOf(error, '这个文件夹暂时无法使用，请检查后重试。'))
    }
    needs.notify?.(sender, 'personal-initialized')
    return CONFIGURED
  }

  /** Canvases lie where the first ones would go: the program was brought along from another machine, perhaps. */
  const hasUnclaimedCanvases = () =>
    isUnconfirmed() && legacyPersonalRootHasCanvases(join(defaultBase, ...TARGET_SEGMENTS.personal))

  /** A new folder in the place of one that is only away would keep its canvases from coming back. */
  async function askForEmptyRoot(sender: Sender): Promise<Answer<'configured'>> {
    // These buttons have their own order, apart from `BUTTONS`: 0 cancels, 1 accepts an empty
    // folder, 2 looks for the moved one. Default and cancel are both 0, so dismissing the dialog
    // agrees to nothing.
    const pressed = await dialogs.showMessage({
      parent: needs.getWindowForSender(sender),
      kind: 'warning',
      title: '找不到“我的画布”',
      message: '“我的画布”的文件夹不在原来的位置。',
      detail: `原来的位置：\n${session.getPaths().personalCanvasRoot}\n\n如果它所在的磁盘没有接上，或者它被移走了，请先接上磁盘或把它放回原处，画布就会重新出现；也可以选择它现在的位置，或者在原来的位置建立一个空文件夹，重新开始。`,
      buttons: ['取消', '建立空文件夹', '选择现在的位置'],
      defaultButton: 0,
      cancelButton: 0,
    })
    if (sender.isDestroyed()) return refusal('cancelled', '')
    if (pressed === 2) return askForMovedRoot(sender)
    // Accepting an empty folder makes none here; the answer just lets the creation go ahead.
    return pressed === 1 ? CONFIGURED : refusal('cancelled', '')
  }

  /** Everyone who asks while the dialog is open gets its outcome. */
  async function chooseForCreation(sender: Sender): Promise<Answer<'configured'>> {
    // The order counts: an unconfirmed root gets the first question, and whether it is missing is
    // asked for a confirmed one alone.
    const ask = isUnconfirmed() ? choose : session.isRootMissing() ? askForEmptyRoot : null
    if (!ask) return CONFIGURED
    // A second caller shares the running promise, and its own `sender` is not used. The slot is
    // cleared on success and failure alike, so a later call can ask again.
    pending ??= ask(sender).finally(() => (pending = undefined))
    return pending
  }

  return Object.freeze({ chooseForCreation, initializeSelected, hasUnclaimedCanvases, askForMovedRoot })
}
