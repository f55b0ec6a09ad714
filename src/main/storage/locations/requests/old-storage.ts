/*
 * Answers a page's request to give up the old copy left behind by a move. The transaction is
 * looked up among the migration's cleanup proofs first and among the assistant runtime's legacy
 * proofs second, and the side that knows it does the release. A success sends the page a notice
 * before the answer goes back; a refusal gets a text for the user according to its status.
 */
import type { CleanupListing, ReleaseAnswer } from '#shared/bridge/storage-locations.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import type { ReleaseResult } from '../migration/release.ts'
import { rootInForce, type StorageRequestNeeds } from './needs.ts'
import type { Page } from './progress.ts'

/**
 * `otherwise` is required because the record is partial: a status with no text of its own, such as
 * 'busy' in the assistant's table, falls back to it.
 */
type Refusals = Partial<Record<ReleaseResult['status'], string>> & { readonly otherwise: string }

const STORAGE_REFUSALS: Refusals = {
  'cleanup-pending': '旧副本没有丢失，但暂时无法送入回收站；可以稍后重试。',
  busy: '旧位置正在使用，请稍后重试。',
  otherwise: '旧副本尚未满足安全释放条件，程序不会删除。',
}
const ASSISTANT_REFUSALS: Refusals = {
  'cleanup-pending': '旧助手副本没有丢失，但暂时无法送入回收站；可以稍后重试。',
  otherwise: '旧助手副本尚未满足安全释放条件，程序不会删除。',
}

const answerOf = (result: ReleaseResult, refusals: Refusals): ReleaseAnswer =>
  result.ok ? result : { ...result, error: refusals[result.status] ?? refusals.otherwise }

export async function releaseOldCopy(needs: StorageRequestNeeds, page: Page, request: unknown): Promise<ReleaseAnswer> {
  const { locations } = needs
  const assistantRuntime = needs.assistantRuntime?.()
  const fields = asRecord(request)
  const transactionId = asText(fields.transactionId)
  // Nothing but a literal true confirms; 1 or 'true' from the page counts as unconfirmed.
  const release = { transactionId, confirmed: fields.confirmed === true, trashItem: needs.host.system.recycle }
  const isMeant = (proof: CleanupListing) => proof.transactionId === transactionId
  const proof = locations.migration.listCleanupProofs().find(isMeant)

  if (!proof && assistantRuntime?.listLegacyCleanupProofs().some(isMeant)) {
    const result = await assistantRuntime.releaseLegacyStorage(release)
    if (result.ok) locations.notices.notify(page, 'old-assistant-storage-released')
    return answerOf(result, ASSISTANT_REFUSALS)
  }
  // An id found in neither list also arrives here, with the personal root, and `releaseOldStorage`
  // decides the answer.
  const currentTargetRoot = rootInForce(needs, proof?.kind === 'cache' ? 'cache' : 'personal')
  const result = await locations.migration.releaseOldStorage({ ...release, currentTargetRoot })
  if (result.ok) locations.notices.notify(page, 'old-storage-released')
  return answerOf(result, STORAGE_REFUSALS)
}
