/*
 * Works out which follow-up actions fit the shown picture, using one answer from the main process
 * and no state of its own. `midjourneyOffer` first sorts out refusals, then has
 * `matchMidjourneyReadbackOrigin` confirm that the picture belongs to the task that was read, and
 * last filters the open actions by role and index. Whenever `readback` is null, there are no
 * actions either.
 */
import type { MidjourneyActionsAnswer } from '#shared/bridge/generation.ts'
import type { ImageCandidate } from '#shared/canvas/presentation/generation-presentations.ts'
import type { ImageAction } from '#shared/models/midjourney/image-actions.ts'

export type ReadActions = Extract<MidjourneyActionsAnswer, { ok: true }>

export interface MidjourneyOffer {
  /** With its origin set to the shown candidate. */
  readonly readback: ReadActions | null
  readonly actions: readonly ImageAction[]
  /** Why nothing is offered; empty while nothing is known. */
  readonly status: string
}

/**
 * Sets the order of the buttons whatever order the answer has. An action missing from this list is
 * not offered.
 */
const DISPLAY_ORDER = ['vary_subtle', 'vary_strong', 'remix_subtle', 'remix_strong', 'reroll'] as const
const UNAVAILABLE = '此结果暂不可继续操作。'
const REASON_TEXTS: Readonly<Record<string, string>> = {
  SOURCE_NOT_READY: '原任务尚未完成，请稍后重试。',
  SOURCE_EXPIRED: '此结果已超过 MJ 后续操作期限，本地图片仍可使用。',
  SOURCE_UNSUPPORTED: '此结果不支持 MJ 后续操作。',
  SOURCE_UNSETTLED: '原任务费用仍在核对，请稍后重试。',
  SOURCE_REVOKED: '原结果的后续操作已撤销，本地图片仍可使用。',
  SOURCE_STOPPED: '原任务已停止，不能继续执行 MJ 操作。',
  ACTION_NOT_QUALIFIED: '当前模型暂未开放这些 MJ 操作。',
  CAPABILITY_UNCONFIRMED: '暂时无法确认可用的 MJ 操作，请稍后重试。',
}

/** One read serves all candidates of a task: its origin is moved to the shown one. A failed read passes through. */
export function matchMidjourneyReadbackOrigin(
  readback: MidjourneyActionsAnswer,
  candidate: Pick<ImageCandidate, 'role' | 'originLocator'> | undefined,
): MidjourneyActionsAnswer | null {
  if (!readback.ok) return readback
  const { discovery, origin } = readback
  const locator = candidate?.originLocator
  if (discovery.availability !== 'available' || !origin || !locator) return null
  // All three must agree, so a picture from another task or account is not matched even if its
  // asset id is the same.
  if ((['appId', 'accountDigest', 'taskId'] as const).some((field) => locator[field] !== origin[field])) return null
  // The hash is compared as well as the id, so a file with other content under a known id finds no
  // output.
  const output = discovery.sourceSnapshot?.outputs.find(
    ({ role, assetId, sha256 }) => role === candidate.role && assetId === locator.assetId && sha256 === locator.sha256,
  )
  if (!output) return null
  const { assetId, sha256, role, index } = output
  return { ...readback, origin: { ...origin, assetId, sha256, role, index } }
}

export function midjourneyOffer(
  answer: MidjourneyActionsAnswer | null,
  candidate: Pick<ImageCandidate, 'role' | 'originLocator'> | undefined,
): MidjourneyOffer {
  const nothing = (status: string) => ({ readback: null, actions: [], status })
  if (!answer?.ok) return nothing(answer?.error ?? '')
  const { availability, reasonCode, actions: open } = answer.discovery
  if (availability !== 'available') return nothing(REASON_TEXTS[reasonCode ?? ''] ?? UNAVAILABLE)
  const readback = matchMidjourneyReadbackOrigin(answer, candidate)
  if (!readback?.ok || !readback.origin) return nothing('此候选图片的原生成来源无法核对，请重新选择。')
  const { role, index } = readback.origin
  // Grid and batch actions fit every picture of the task. A candidate with index 1 also gets an
  // action that lists [0, 1], but not one that lists only [0]; the overview gets no candidate
  // actions.
  const fitting = open.filter(
    ({ sourceRole, candidateIndexes }) =>
      sourceRole === 'grid' || sourceRole === 'batch' || (role === 'candidate' && candidateIndexes.includes(index)),
  )
  const actions = DISPLAY_ORDER.filter((name) => fitting.some(({ action }) => action === name))
  return { readback, actions, status: actions.length > 0 ? '' : UNAVAILABLE }
}
