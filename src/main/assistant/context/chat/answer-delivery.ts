import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { ResolvedModelConfig } from '#shared/models/cloud/model-pool-types.ts'
import { asList, asText, type UnknownRecord } from '#shared/kit/values.ts'

/** A piece of a model's answer; only the last is `final`. */
export interface AnswerEnvelope {
  readonly capability: 'streaming' | 'atomic-only'
  readonly channel: 'answer'
  readonly delta: string
  readonly final: boolean
  readonly source: 'provider-answer'
}

export type ChatResult = UnknownRecord & { readonly ok: boolean }

export interface ChatDelivery {
  readonly cloudSettings: CloudSettings
  readonly config: ResolvedModelConfig
  readonly request: UnknownRecord
  /** The request with its composed prompt. */
  readonly runtimeRequest: UnknownRecord
  readonly onEnvelope?: (envelope: AnswerEnvelope) => void
  readonly signal?: AbortSignal
}

type TextRun = Omit<ChatDelivery, 'request' | 'onEnvelope'>

/** The text runs of the cloud service. */
export interface ChatRuns {
  readonly run: (run: TextRun) => Promise<ChatResult>
  readonly stream: (run: TextRun, onDelta: (delta: string) => void) => Promise<ChatResult>
}

/** The most that a listener takes at once. */
const MAX_DELTA = 4000
const CHARGE = /^扣点：\d+(?:\.\d+)?，余额：(?:\d+(?:\.\d+)?|∞)$/

/** An answer without the line that says what it cost. */
export const withoutCharges = (output: string) =>
  output
    .split('\n')
    .filter((line) => !CHARGE.test(line.trim()))
    .join('\n')
    .trim()

function piecesOf(text: string): readonly string[] {
  const points = Array.from(text)
  const count = Math.max(1, Math.ceil(points.length / MAX_DELTA))
  return Array.from({ length: count }, (_, index) => points.slice(index * MAX_DELTA, (index + 1) * MAX_DELTA).join(''))
}

/** Runs a prompt as an ordinary text run. A paid answer arrives whole, however long it is. */
export async function runAssistantCloudRuntimeDelivery(runs: ChatRuns, delivery: ChatDelivery): Promise<ChatResult> {
  const { cloudSettings, config, onEnvelope, request, runtimeRequest, signal } = delivery
  const run: TextRun = { cloudSettings, config, runtimeRequest, ...(signal && { signal }) }
  const send = (capability: AnswerEnvelope['capability'], delta: string, final: boolean) =>
    onEnvelope?.({ capability, channel: 'answer', delta, final, source: 'provider-answer' })
  const canStream =
    config.accessType === 'cloud' &&
    !!config.cloud?.modelId &&
    !!config.cloud.appId &&
    asList(request.referenceAssets).length === 0
  const result = canStream
    ? await runs.stream(run, (delta) => {
        for (const piece of piecesOf(delta)) send('streaming', piece, false)
      })
    : await runs.run(run)
  if (!result.ok) return result
  if (result.deliveryCapability === 'streaming') {
    send('streaming', '', true)
    return { ...result, output: asText(result.output) }
  }
  const output = withoutCharges(asText(result.output))
  const pieces = piecesOf(output)
  for (const [index, piece] of pieces.entries()) send('atomic-only', piece, index === pieces.length - 1)
  return { ...result, deliveryCapability: 'atomic-only', output }
}
