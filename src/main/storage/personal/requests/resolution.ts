/*
 * Carries out the user's choice about a recovery notice. Delete choices go straight to the
 * lifecycle; for the others the transaction is looked up afresh and its kind decides the path. A
 * damaged canvas is resolved first and then opened if needed, while a create left unfinished is
 * opened with its transaction registered on the way.
 */
import { RECOVERY_CHOICES, type RecoveryChoice } from '#shared/bridge/personal-canvases.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { refusal } from '../answers.ts'
import { CREATE_KIND, PRIMARY_RECOVERY_KIND } from '../journal/record-shapes.ts'
import { sanitizeManagedCanvasRecoveryResult } from './notices.ts'
import { activateManagedCanvas, type OpeningNeeds, withRenderablePayload } from './opening.ts'

async function resolveDamagedCanvas(needs: OpeningNeeds, event: PageEvent, recoveryId: string, choice: RecoveryChoice) {
  const resolution = needs.lifecycle.resolvePrimaryRecovery(recoveryId, choice)
  if (!resolution.ok) return sanitizeManagedCanvasRecoveryResult(resolution)
  // Nothing was replaced or made, so there is no canvas to hand over.
  if (resolution.status === 'primary-preserved') return resolution
  if (resolution.status === 'copy-created') return withRenderablePayload(needs, event, resolution)
  const { canvasId, primaryDigest } = resolution.canvas
  // The recovery is still open at this point, so its id is named as the one that may not block the
  // activation.
  const opened = await activateManagedCanvas(needs, event, { canvasId, primaryDigest, allowedRecoveryId: recoveryId })
  return opened.ok ? { ...resolution, ...opened, recoveryId } : opened
}

/** The user's choice about one notice. Where it leads to a canvas, that canvas is handed to the page. */
export async function resolveCanvasRecovery(
  needs: OpeningNeeds,
  event: PageEvent,
  recoveryId: string,
  choice: unknown,
) {
  const { lifecycle } = needs
  if (!isOneOf(choice, RECOVERY_CHOICES)) return refusal('blocked', '恢复选择无效。')
  // Settled before the search below, which covers only `recoverTransactions` and not the deletes.
  if (choice === 'continue-delete' || choice === 'cancel-delete') {
    return lifecycle.resolveDeleteTransaction(recoveryId, choice)
  }
  const item = lifecycle.recoverTransactions().find((each) => each.recoveryId === recoveryId)
  if (!item) return refusal('blocked', '恢复事务不存在。')
  if (item.kind === PRIMARY_RECOVERY_KIND) return resolveDamagedCanvas(needs, event, recoveryId, choice)
  // Other kinds offer nothing to choose, and without a canvas id there is nothing to open.
  if (item.kind !== CREATE_KIND || !item.canvasId) {
    return sanitizeManagedCanvasRecoveryResult({ status: 'recovery-required', recoveryId })
  }
  if (choice !== 'preserve-primary') return refusal('blocked', '此事务只能保留已验证的主文件。', recoveryId)
  const request = { canvasId: item.canvasId, allowedRecoveryId: recoveryId }
  // The id is passed twice: in the request to let this recovery through, and as the transaction to
  // register before activation.
  const opened = await activateManagedCanvas(needs, event, request, recoveryId)
  return opened.ok ? { ...opened, recoveryId } : opened
}
