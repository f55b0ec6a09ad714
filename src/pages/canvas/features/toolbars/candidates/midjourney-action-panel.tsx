/*
 * Reads which follow-up actions are open for an image and shows them as buttons, or else a status
 * with a retry. Each reading is stored with the key it was started for and is ignored once the key
 * differs; `midjourneyOffer` then fits it to the shown asset. The asset is not part of the key, so
 * moving between candidates of one node normally needs no new read. Raising `attempt` changes the
 * key and so starts one.
 */
import { Blend, Paintbrush, PenLine, RefreshCw, Shuffle } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { MidjourneyActionsAnswer } from '#shared/bridge/generation.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { ImageCandidate } from '#shared/canvas/presentation/generation-presentations.ts'
import { LABELS } from '#shared/models/midjourney/action-draft.ts'
import type { ImageAction } from '#shared/models/midjourney/image-actions.ts'
import { orNull } from '#shared/kit/records.ts'
import { midjourneyOffer, type ReadActions } from './midjourney-offer.ts'

export interface MidjourneyActionPanelProps {
  readonly nodeId: string
  readonly assetId: string
  readonly candidates: readonly ImageCandidate[]
  /** The node was split off from the group that a new run would replace. */
  readonly independent: boolean
  readonly read: DesktopBridge['readMidjourneyActions'] | undefined
  /** Resolves false when the canvas could not be saved first. */
  readonly onPrepare?: () => Promise<boolean>
  readonly onCreate: (nodeId: string, assetId: string, action: ImageAction, readback: ReadActions) => boolean
  readonly onClose: () => void
}

interface Reading {
  readonly key: string
  /** The asset that was shown when the read began. */
  readonly assetId: string
  readonly answer: MidjourneyActionsAnswer | null
  /**
   * Empty after a read that returned an answer. When set, it takes the place of the status that
   * the offer gives.
   */
  readonly message: string
}

const ICONS = {
  vary_subtle: Blend,
  vary_strong: Shuffle,
  remix_subtle: PenLine,
  remix_strong: Paintbrush,
  reroll: RefreshCw,
}
/**
 * Drawn as disabled buttons as long as no action is offered, both while reading and after a
 * refusal.
 */
const SHOWN_WHILE_UNKNOWN = ['vary_subtle', 'remix_subtle', 'remix_strong', 'reroll'] as const
const UNREADABLE = { answer: null, message: '暂时无法读取操作，请稍后重试。' }

async function readActions({ nodeId, assetId, read, onPrepare }: MidjourneyActionPanelProps) {
  if (!read) return { answer: null, message: '当前版本暂不可读取后续操作。' }
  try {
    // Only an explicit false stops the read; without `onPrepare` the value is undefined and the
    // read goes ahead. It has to finish first because the actions are read from the saved canvas.
    return (await onPrepare?.()) === false ? UNREADABLE : { answer: await read({ nodeId, assetId }), message: '' }
  } catch {
    return UNREADABLE
  }
}

export function MidjourneyActionPanel(props: MidjourneyActionPanelProps) {
  const { nodeId, assetId, candidates, independent } = props
  const [attempt, setAttempt] = useState(0)
  const [lastReading, setReading] = useState<Reading | null>(null)
  // Holds the source identity beside each id, so a candidate whose picture changed under the same
  // id is read again.
  const key = JSON.stringify([nodeId, attempt, candidates.map(({ id, sourceIdentity }) => [id, sourceIdentity])])
  const reading = lastReading?.key === key ? lastReading : null
  const needsCandidate = reading?.answer?.ok === false && reading.answer.errorCode === 'MJ_ACTION_CANDIDATE_REQUIRED'
  // A refusal that asks for a candidate says nothing about the next picture, so a switch triggers
  // a new read. Setting state while rendering does not loop here: the raised `attempt` changes the
  // key, and `reading` is null in the next pass.
  if (needsCandidate && reading.assetId !== assetId) setAttempt(attempt + 1)

  // An effect event sees the latest props without being a dependency, so the effect runs again for
  // a new key only.
  const read = useEffectEvent(async () => ({ key, assetId, ...(await readActions(props)) }))
  useEffect(() => {
    let isWanted = true
    void read().then((fresh) => isWanted && setReading(fresh))
    // Drops an answer that arrives after the key changed or the panel was unmounted.
    return () => void (isWanted = false)
  }, [key])

  const shown = candidates.find(({ id }) => id === assetId)
  const { readback, actions, status: offerStatus } = midjourneyOffer(reading?.answer ?? null, shown)
  const status = reading?.message || offerStatus
  const isOffering = actions.length > 0

  function choose(action: ImageAction): void {
    if (!reading || !readback) return
    // The panel closes only after success. Otherwise the reading keeps its answer and gains a
    // message, so the actions stay available below the heading.
    if (orNull(() => props.onCreate(nodeId, assetId, action, readback))) props.onClose()
    else setReading({ ...reading, message: '当前画布或结果已变化，请重新选择操作。' })
  }

  function buttonOf(action: ImageAction) {
    const Icon = ICONS[action]
    const label = independent && action === 'reroll' ? '重新生成原图组' : LABELS[action]
    return (
      <button
        key={action}
        type="button"
        className="ui-menu-item"
        disabled={!isOffering}
        aria-label={isOffering ? undefined : `${label}，${status || '正在核对'}`}
        onClick={() => choose(action)}
      >
        <Icon aria-hidden />
        {label}
      </button>
    )
  }

  const origin = isOffering ? readback?.origin : null
  return (
    <div role="group" aria-label="MJ 操作">
      {origin && <h3>{origin.role === 'candidate' ? `基于候选 ${origin.index + 1}` : '当前组'}</h3>}
      {(isOffering ? actions : SHOWN_WHILE_UNKNOWN).map(buttonOf)}
      {(status || !reading) && (
        <p role="status">
          {status || '正在核对 MJ 操作…'}
          {status && (
            <button type="button" onClick={() => setAttempt(attempt + 1)}>
              重试
            </button>
          )}
        </p>
      )}
    </div>
  )
}
