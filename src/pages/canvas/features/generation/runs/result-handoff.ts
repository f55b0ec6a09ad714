/*
 * Tells the main process what became of a generation result, and cancels a cloud task on request.
 * Settling swallows bridge failures, while cancelling throws them to the caller.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { trimmedText } from '#shared/kit/values.ts'

type HandoffBridge = Pick<DesktopBridge, 'commitGenerationResult' | 'releaseGenerationResult'>

/** Never fails: a result that is stuck here is settled by the main process. */
export async function settleGenerationResult(
  bridge: HandoffBridge,
  commitToken: string | undefined,
  outcome: 'applied' | 'rejected',
): Promise<void> {
  const token = trimmedText(commitToken)
  if (!token) return
  try {
    if (outcome === 'applied') {
      const { status, retryMode } = await bridge.commitGenerationResult(token)
      // Any retry mode but 'none' leaves the result unreleased, as does a commit that is on disk
      // or was made before. Other answers fall through to the release, where 'rejected' goes
      // directly.
      if (retryMode !== 'none' || status === 'disk-committed' || status === 'duplicate') return
    }
    await bridge.releaseGenerationResult(token)
  } catch {
    // The sealed result stays in the pending journal.
  }
}

export async function cancelNodeCloudTask(
  bridge: Pick<DesktopBridge, 'cancelCloudRuntimeTask'>,
  taskId: string | undefined,
): Promise<void> {
  if (!trimmedText(taskId)) throw new Error('缺少Nimbrel任务 ID，无法取消生成。')
  const answer = await bridge.cancelCloudRuntimeTask({ taskId: trimmedText(taskId) })
  // An empty error text also gets the fallback sentence, because of || rather than ??.
  if (!answer.ok) throw new Error(answer.error || '取消Nimbrel任务失败。')
}
