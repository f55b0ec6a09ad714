/*
 * Decides whether a node is served by a cloud model or by local text, and turns thrown errors into
 * failure results. A content node of a media kind has its model looked up in the current settings;
 * for other nodes a run gives local text, while a quote or a preview is declined. Runs and quotes
 * renew the session before they read the settings, whereas a price preview skips the renewal.
 */
import { missingModelText } from '#shared/canvas/nodes/model-options.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { modelSettingsForCloudRuntime, resolveModelConfigForPoolItem } from '#shared/models/cloud/model-choice.ts'
import type { NodeExecutionResult, NodeQuoteResult } from '#shared/generation/requests/answers.ts'
import type { ExecutionIdentity } from '#shared/generation/requests/types.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { scalarText } from '#shared/models/cloud/texts.ts'
import { asRecord, asText, withoutAbsent } from '#shared/kit/values.ts'
import { runCloudRuntime } from './cloud-run.ts'
import { plainFailure } from './failure-results.ts'
import { buildLocalNodeExecutionOutput } from './local-output.ts'
import { isBound, nodeOf, settingsOf, type RunHooks, type RuntimeRequest } from './runtime-request.ts'
import type { RuntimeServices } from './runtime-services.ts'
import { PREVIEW_UNSUPPORTED, previewCloudRuntimePrice } from './submission/price-preview.ts'
import { quoteCloudRuntime } from './submission/quote.ts'

// Where a node's run or quote goes: media nodes to the cloud, every other node to a fixed local text.

export type SettingsReader = () => Pick<DesktopSettings, 'cloud' | 'model'>

/** None ever throws. */
export interface NodeExecution {
  readonly runDesktopNodeExecution: (
    readSettings: SettingsReader,
    request: unknown,
    hooks?: RunHooks,
  ) => Promise<NodeExecutionResult>
  readonly quoteDesktopNodeExecution: (
    readSettings: SettingsReader,
    request: unknown,
    hooks?: RunHooks,
  ) => Promise<NodeQuoteResult>
  /** Reads no file and sends nothing. */
  readonly previewDesktopNodePrice: (readSettings: SettingsReader, request: unknown) => Promise<NodeQuoteResult>
}

const QUOTE_NOT_AVAILABLE = 'CLIENT_QUOTE_NOT_AVAILABLE'

/**
 * The request id is what makes an identity valid; the other two ids are optional. Ids that are
 * blank after trimming count as absent, and fields beyond these three are dropped.
 */
function cleanExecutionIdentity(value: unknown): ExecutionIdentity | undefined {
  const idUnder = (key: keyof ExecutionIdentity) => scalarText(asRecord(value)[key]).trim() || undefined
  const executionRequestId = idUnder('executionRequestId')
  if (!executionRequestId) return undefined
  return withoutAbsent({
    executionRequestId,
    generationAttemptId: idUnder('generationAttemptId'),
    expectedTaskId: idUnder('expectedTaskId'),
  })
}

/**
 * Both conditions must hold: an image node in another view gives undefined and is treated as a
 * local node.
 */
function cloudKindOf(request: RuntimeRequest): MediaKind | undefined {
  const { nodeView, kind } = nodeOf(request)
  return nodeView === 'content' && isMediaKind(kind) ? kind : undefined
}

const missingCloudModelResult = (kind: MediaKind) => ({ ok: false, error: missingModelText(kind) }) as const

const localOutput = (request: RuntimeRequest): NodeExecutionResult => ({
  ok: true,
  mode: 'local-placeholder',
  provider: 'desktop-local-executor',
  output: buildLocalNodeExecutionOutput(request),
  warnings: ['真实模型尚未接入；当前是本地执行层占位输出。'],
})

/**
 * Gives undefined unless the chosen model resolves to cloud access, which callers report as a
 * missing model. The pool id is copied into id, the name under which the cloud steps receive it.
 */
function findModel(readSettings: SettingsReader, kind: MediaKind, request: RuntimeRequest) {
  const { cloud, model } = readSettings()
  const config = resolveModelConfigForPoolItem(
    modelSettingsForCloudRuntime(model, cloud),
    kind,
    asText(settingsOf(request).modelItemId),
  )
  return config.accessType === 'cloud' ? { cloud, item: { ...config, id: config.poolItemId } } : undefined
}

/**
 * Uses findModel directly rather than chooseModel, so no session is renewed for a preview. Being
 * async, it turns an error thrown by readSettings into a rejection that the caller's catch can
 * handle.
 */
async function previewPrice(readSettings: SettingsReader, request: RuntimeRequest): Promise<NodeQuoteResult> {
  const kind = cloudKindOf(request)
  const item = kind && findModel(readSettings, kind, request)?.item
  return item && isBound(item) ? previewCloudRuntimePrice(item, request) : PREVIEW_UNSUPPORTED
}

export function createNodeExecution(
  services: RuntimeServices,
  renewExpiredSession: () => Promise<void>,
): NodeExecution {
  async function chooseModel(readSettings: SettingsReader, kind: MediaKind, request: RuntimeRequest) {
    // Quotes, uploads and runs are never repeated after a refused token, so it is renewed before they go out.
    await renewExpiredSession()
    // Has to follow the renewal, so that the settings are read with whatever token it has just
    // stored. This is why callers hand over a reader and not the settings themselves.
    return findModel(readSettings, kind, request)
  }

  async function run(
    readSettings: SettingsReader,
    request: RuntimeRequest,
    hooks?: RunHooks,
  ): Promise<NodeExecutionResult> {
    const kind = cloudKindOf(request)
    // Returned before the session step, so a local node works without any cloud account.
    if (!kind) return localOutput(request)
    const chosen = await chooseModel(readSettings, kind, request)
    return chosen ? runCloudRuntime(services, chosen.cloud, chosen.item, request, hooks) : missingCloudModelResult(kind)
  }

  async function quote(
    readSettings: SettingsReader,
    request: RuntimeRequest,
    hooks?: RunHooks,
  ): Promise<NodeQuoteResult> {
    const kind = cloudKindOf(request)
    if (!kind) return { ok: false, error: '当前节点暂不支持额度报价。', errorCode: QUOTE_NOT_AVAILABLE }
    const chosen = await chooseModel(readSettings, kind, request)
    // A quote adds an error code to the missing-model failure; a run returns the same failure
    // without one.
    if (!chosen) return { ...missingCloudModelResult(kind), errorCode: QUOTE_NOT_AVAILABLE }
    const answer = await quoteCloudRuntime(services, chosen.cloud, chosen.item, request, hooks)
    if (!answer.ok) return answer
    // The cloud answer is flat. Everything except ok moves under quote: { ok, a, b } becomes { ok,
    // quote: { a, b } }.
    const { ok, ...price } = answer
    return { ok, quote: price }
  }

  return Object.freeze<NodeExecution>({
    async runDesktopNodeExecution(readSettings, request, hooks) {
      const executionIdentity = cleanExecutionIdentity(asRecord(request).executionIdentity)
      // Checked before run, so nothing is started for a request whose result couldn't be matched
      // to it.
      if (!executionIdentity)
        return { ok: false, error: '生成请求身份无效。', errorCode: 'CLIENT_EXECUTION_IDENTITY_MISSING' }
      // The catch sits inside the spread, so a failed run also comes back with its identity. The
      // identity is spread last and thus replaces one that the result may carry.
      return { ...(await run(readSettings, asRecord(request), hooks).catch(plainFailure)), executionIdentity }
    },
    quoteDesktopNodeExecution: (readSettings, request, hooks) =>
      quote(readSettings, asRecord(request), hooks).catch(plainFailure),
    previewDesktopNodePrice: (readSettings, request) =>
      previewPrice(readSettings, asRecord(request)).catch(plainFailure),
  })
}
