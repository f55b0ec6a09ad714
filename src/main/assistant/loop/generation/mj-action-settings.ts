/*
 * Builds the draft settings for a follow-up action on an existing picture, after confirming with
 * the service that the action is still offered. The path runs from the selector in the tool's
 * arguments to a stored picture, then to a discovery request, and last to a model that fits the
 * discovery. Nothing is written here: the result is a cleaned operation, and each failure leaves
 * before one is built. Cases the model can explain to the user go through refuse, which adds a
 * public message; the rest raise a plain code.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraftNode, MediaAsset } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import { encode, fromReadback, LABELS } from '#shared/models/midjourney/action-draft.ts'
import { type AvailableDiscovery, sourceSnapshotDigest } from '#shared/models/midjourney/action-discovery.ts'
import {
  cleanOperation,
  cleanSelector,
  type MjActionOperation,
  type MjActionSelector,
} from '#shared/models/midjourney/assistant-action-settings.ts'
import { PROTOCOL, PROTOCOL_V2, PROTOCOL_V4 } from '#shared/models/midjourney/image-actions.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import { matchActionModel, type ActionModelNeeds } from '#main/generation/manual/actions/action-model.ts'
import type { ManualAccount } from '#main/generation/manual/account.ts'
import { createMjActionHttp } from '#main/generation/runs/v2/actions/action-http.ts'
import { harnessRegistryPolicy } from '../../records/registry/revisions.ts'
import type { ReadRunAccount } from './run-account.ts'

// Turns a node into a follow-up of an earlier picture. Whatever is not offered is refused in words that keep the model
// from making an ordinary picture in its place.

export interface MjActionSettingsNeeds extends ActionModelNeeds {
  readonly account: Pick<ManualAccount, 'accessFor'>
  readonly runAccount: ReadRunAccount
  readonly clock: () => number
}

export type ReadMjActionOperation = (
  source: ToolSource,
  parent: CanvasDraftNode | undefined,
  signal?: AbortSignal,
) => Promise<MjActionOperation>

const UNAVAILABLE = 'MAIN_NODE_SETTINGS_MJ_UNAVAILABLE'

/**
 * The thrown error has one fixed code for all such cases; only publicMessage tells them apart.
 */
function refuse(publicMessage: string): never {
  throw Object.assign(codedError(UNAVAILABLE), { publicMessage })
}

/** The chosen picture, or a candidate of the same order, also one of an earlier version. */
function findPicture(parent: CanvasDraftNode, { candidate }: MjActionSelector): Partial<MediaAsset> {
  const data = asRecord(parent.data)
  const chosen = asRecord(data.generatedAsset) as Partial<MediaAsset>
  const earlier = asList(data.artifactVersions).flatMap((version) => asList(asRecord(version).assets))
  const candidates = [...asList(data.generatedAssets), ...earlier].map(asRecord) as readonly Partial<MediaAsset>[]
  // Without a candidate number the chosen picture itself is used. With one, the index alone would
  // be ambiguous, as earlier versions hold the same numbers, so the candidate must also share the
  // chosen picture's parent task.
  const picture =
    candidate === undefined
      ? chosen
      : candidates.find(
          ({ semanticRole, candidateIndex, parentTaskId }) =>
            semanticRole === 'mj-candidate' && candidateIndex === candidate && parentTaskId === chosen.parentTaskId,
        )
  // A picture without its stored cloud origin cannot be looked up by the service, so it is refused
  // here, before any request.
  return picture?.cloudMediaOriginJson
    ? picture
    : refuse('这份历史结果暂不支持 MJ 后续动作。尚未修改草稿，请保留原图，不要用普通生成替代这项操作。')
}

function protocolOf({ registryRevision }: ToolSource) {
  const { mjActionsV4, mjActionsV3 } = harnessRegistryPolicy(registryRevision)
  // The order decides when both flags are set: V4 wins over V3, and a registry revision with
  // neither falls back to PROTOCOL_V2.
  return mjActionsV4 ? PROTOCOL_V4 : mjActionsV3 ? PROTOCOL : PROTOCOL_V2
}

export function createMjActionSettings(needs: MjActionSettingsNeeds): ReadMjActionOperation {
  const { account, runAccount, clock } = needs

  return async (source, parent, signal) => {
    const selector = cleanSelector(source.arguments.midjourneyAction)
    const { action, candidate } = selector
    // A missing parent fails here as well as one of another type, before any account or network
    // work.
    if (parent?.type !== NODE_TYPES.image) return fail('ACTION_SOURCE_UNAVAILABLE')
    // This digest is kept and compared again after the discovery request.
    const accountDigest = await runAccount(source.scope)
    const picture = findPicture(parent, selector)
    const http = createMjActionHttp({ ...account.accessFor(accountDigest), now: clock, protocol: protocolOf(source) })
    const { discovery, origin } = await http.fromStoredAsset(picture, signal)
    // Both conditions are needed: a discovery may be available and still come without an origin,
    // which the later steps depend on.
    if (discovery.availability !== 'available' || !origin) {
      const { reasonCode } = discovery as { readonly reasonCode?: string }
      return refuse(
        reasonCode === 'SOURCE_EXPIRED'
          ? '原图已超过后续操作期限，尚未修改草稿。已提交的子任务仍可按原身份接回。'
          : '原图暂未开放这项 MJ 操作，尚未修改草稿。不要通过普通生成替代这项操作。',
      )
    }
    // Candidates count from 1 and the origin's index from 0, so candidate 3 must come back with
    // index 2. Any other index means that the service resolved a different picture.
    if (candidate !== undefined && origin.index !== candidate - 1) fail('ACTION_SOURCE_UNAVAILABLE')
    const { actions, sourceSnapshot } = discovery as AvailableDiscovery
    if (!actions.some((offered) => offered.action === action)) {
      // The refusal lists the labels of the actions that are on offer, so the model can suggest
      // one of them instead.
      const offered = actions.map((each) => LABELS[each.action]).join('、')
      return refuse(`原图未提供这项 MJ 操作。当前可用：${offered}。尚未修改草稿。`)
    }
    const ownItemId = asRecord(parent.data).modelId
    // A failed match is held as null for now, so it ends in the same ACTION_ACCOUNT as a changed
    // account or an aborted signal below.
    const model = orNull(() => matchActionModel(needs, discovery, ownItemId))
    // The account is read a second time because discovery waited on the network; an operation
    // found under one account must not be configured under another.
    const isSameAccount = (await runAccount(source.scope).catch(() => '')) === accountDigest
    if (!model || !isSameAccount || signal?.aborted) return fail('ACTION_ACCOUNT')
    const readback = {
      ok: true,
      discovery,
      origin,
      sourceSnapshotDigest: sourceSnapshotDigest(sourceSnapshot),
    } as const
    // The prompt comes from the source snapshot, not from the tool's arguments, so the follow-up
    // keeps the text recorded for the original picture.
    return cleanOperation({
      type: 'mj-action-configure',
      sourceNodeId: parent.id,
      modelItemId: model.id,
      intentJson: encode(fromReadback(readback, action)),
      prompt: asText(sourceSnapshot.prompt),
    })
  }
}
