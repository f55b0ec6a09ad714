/*
 * Lets the user pick a new folder for one storage category and answers with a selection the page
 * can confirm later. The kind is checked, the folder dialog opens, the current root is measured,
 * and the path authority issues a `selectionId` for the target. Nothing is moved or stored in the
 * settings here: the page sends the id back to start the move. Errors on the way become a
 * 'blocked' answer with a text for the user.
 */
import { LOCATION_KINDS, type LocationKind, type SelectionAnswer } from '#shared/bridge/storage-locations.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { LocationFault } from '../../personal/path-authority.ts'
import { directorySize } from '../directory-size.ts'
import { isFirstChoice, rootInForce, type StorageRequestNeeds } from './needs.ts'

const CANCELLED = Object.freeze({ ok: false, status: 'cancelled' } as const)
const PICKER_TITLES = { personal: '选择“我的画布”保存位置', cache: '选择缓存保存位置' }

const USER_TEXTS: ReadonlyMap<string | undefined, string> = new Map<LocationFault, string>([
  ['LOCATION_FULL', '所选位置剩余空间不足，请选择空间更充足的位置。'],
  ['LOCATION_TAKEN', '所选位置已经有同名内容。为避免覆盖，请选择另一个空位置。'],
  ['LOCATION_NOT_ORDINARY', '所选位置不是可安全使用的普通文件夹。'],
  ['LOCATION_OVERLAPS', '这个位置与程序或现有数据范围重叠，请选择另一个文件夹。'],
])

export function safeError(error: unknown, fallback: string): string {
  // An error whose code has no text here yields the caller's fallback, so its own message does not
  // reach the page.
  return USER_TEXTS.get(errorCode(error)) ?? fallback
}

async function pickAndCheck(
  needs: StorageRequestNeeds,
  event: PageEvent,
  kind: LocationKind,
): Promise<SelectionAnswer> {
  const parent = needs.activeWindowForEvent(event)
  const basePath = await needs.host.dialogs.openFolder({ parent, title: PICKER_TITLES[kind] })
  // The page can be closed while the dialog is open, and an empty answer means that nothing was
  // picked.
  if (!basePath || event.sender.isDestroyed()) return CANCELLED
  const size = await directorySize(rootInForce(needs, kind))
  // Measuring takes time too. Asking again before `issue` keeps a selection from being issued for
  // a page that is gone.
  if (event.sender.isDestroyed()) return CANCELLED
  // Only personal data has to fit in the new place. A cache of 3 GB asks for 0 bytes, so
  // `requiresMigration` below is false for it, while `estimatedBytes` still shows the 3 GB.
  const requiredBytes = kind === 'personal' ? size.bytes : 0
  const { selectionId, targetPath, availableBytes } = needs.locations.pathAuthority.issue({
    basePath,
    kind,
    requiredBytes,
  })
  // A first choice replaces no earlier one, so it calls for neither migration nor restart,
  // whatever the size.
  const isFirst = isFirstChoice(needs, kind)
  return {
    ok: true,
    status: 'selected',
    selectionId,
    displayPath: targetPath,
    availableBytes,
    estimatedBytes: size.bytes,
    requiresMigration: !isFirst && size.available && requiredBytes > 0,
    requiresRestart: !isFirst,
    warning: isFirst ? '确认后直接使用这个位置保存新画布。' : '确认后会先验证新位置；旧数据在验证完成后仍会保留。',
  }
}

export async function selectLocation(
  needs: StorageRequestNeeds,
  event: PageEvent,
  request: unknown,
): Promise<SelectionAnswer> {
  const { kind } = asRecord(request)
  if (!isOneOf(kind, LOCATION_KINDS)) return { ok: false, status: 'invalid', error: '请选择要更改的存储类别。' }
  try {
    // The `await` matters: a bare return would let a rejection pass by this catch.
    return await pickAndCheck(needs, event, kind)
  } catch (error) {
    return { ok: false, status: 'blocked', error: safeError(error, '这个位置暂时不能使用，请选择另一个文件夹。') }
  }
}
