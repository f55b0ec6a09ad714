/*
 * Settles which cloud model answers for the assistant and hands out a frozen selection with an
 * HTTP client tied to one account. A negotiation checks its options, reads the current settings,
 * asks the catalog (and, on request, the context route) and then reads the settings again, since
 * they may have changed while the requests ran. A stored offer takes a shorter way: it is cleaned
 * and bound to its account again without asking the catalog. Settings are read afresh rather than
 * kept, so a renewed token is picked up. A model that does not qualify comes back as
 * `unavailable`, while bad options, settings or answers throw a coded error.
 */
import type { GenerationEdit } from '#shared/assistant/formats/generation-edit.ts'
import { cleanContextCapability } from '#shared/assistant/model/context/contract.ts'
import { cleanModelTurnCapability } from '#shared/assistant/model/model-codec.ts'
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import { mergeContextCapability } from '#shared/assistant/model/wallet/task-v5-input.ts'
import {
  MEDIA_INPUT_PROTOCOL,
  type ModelTurnCapability,
  type ProcessMediaCapability,
  type TurnProtocol,
  type WalletTaskProtocol,
} from '#shared/assistant/model/wire-records.ts'
import { codedError } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import {
  type CloudInputTokenBudget,
  cloudInputTokenBudgetMatchesContextTokens,
  normalizeCloudInputTokenBudget,
  normalizeCloudModelContextTokens,
} from '#shared/models/cloud/assistant-context.ts'
import { normalizeCloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { modelSettingsForCloudRuntime, resolveModelConfigForCapability } from '#shared/models/cloud/model-choice.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import {
  type AccountAccess,
  modelAccountDigest,
  type ModelConnection,
} from '#main/account/cloud/model-http/model-account.ts'
import { createModelTurnHttp, type ModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import type { Cloud } from '#main/account/cloud/register.ts'
import type { NameSettings, SettingNames } from '../../records/generation/amendments.ts'
import type { ModelBudgetOffer } from '../../records/policy/types.ts'

// Which model answers a task, and under which contract. Asking costs nothing; a task that exists keeps what it has.

const CATALOG_BYTES = 8_388_608
const CONTEXT_BYTES = 16_384
/**
 * A longer list is refused whole with `CATALOG`, not cut: 512 entries pass, 513 do not.
 */
const MAX_MODELS = 512
const REPEAT_PAUSE_MS = 1_500
/**
 * One of these on the first try earns a second try; on the second it ends the read as
 * `UNAVAILABLE`. A 500 is not among them and gets no repeat.
 */
const GATEWAY_STATUSES = [502, 503, 504]

export interface NegotiationOptions {
  /** The task cannot do without media. */
  readonly mediaRequested?: boolean
  /**
   * Asks for media as an extra: if the entry yields none, the selection is still eligible and just
   * has no `processInput`.
   */
  readonly includeMediaCapabilities?: boolean
  readonly modelTurnProtocol?: TurnProtocol
  /**
   * Needs `modelTurnProtocol` to be `model-turn-v2`. Left out, it also stays out of the catalog
   * query, and the offered model must then name no task protocol either.
   */
  readonly modelTaskProtocol?: Exclude<WalletTaskProtocol, 'model-task-v5'>
  /** Also takes conversations that must be shortened. */
  readonly contextProjection?: boolean
}

export interface EligibleSelection {
  readonly status: 'eligible'
  readonly appId: string
  readonly modelId: string
  readonly accountDigest: string
  readonly capability: ModelTurnCapability
  readonly processInput?: ProcessMediaCapability
  /** Only fresh from a negotiation. */
  readonly contextTokens?: number
  /**
   * Missing after `restore`, like `contextTokens`, because a restored selection carries neither.
   */
  readonly inputTokenBudget?: CloudInputTokenBudget
  readonly http: ModelTurnHttp
}

export type ModelSelection =
  | EligibleSelection
  | { readonly status: 'unavailable'; readonly reason: 'not-qualified' | 'media-not-qualified' }

type CreateHttp = (access: Pick<AccountAccess, 'readConnection' | 'expectedAccountDigest'>) => ModelTurnHttp

export interface ModelSelectionNeeds {
  /**
   * Called again at each step that needs settings, so it must give the present ones; a stored copy
   * would hide a change of account or model during a negotiation.
   */
  readonly readSettings: () => Pick<DesktopSettings, 'cloud' | 'model'>
  readonly createHttp?: CreateHttp
}

export interface CloudModelSelection {
  readonly readAccountIdentity: () => { readonly accountDigest: string }
  readonly negotiate: (options?: NegotiationOptions) => Promise<ModelSelection>
  readonly restore: (offer: ModelBudgetOffer) => EligibleSelection
  /** What the user reads in the settings of a node for a model and spec of the service. */
  readonly nameSettings?: NameSettings
}

/** Clients that reach a development service too, and renew an expired token before they send. */
export const modelHttpOf =
  ({
    allowLoopback,
    readHttpQuery,
    renewExpiredSession,
  }: Pick<Cloud, 'allowLoopback' | 'readHttpQuery' | 'renewExpiredSession'>): CreateHttp =>
  ({ readConnection, expectedAccountDigest }) =>
    createModelTurnHttp({
      expectedAccountDigest,
      allowLoopback,
      readHttpQuery,
      // The renewal has to finish first: `readConnection` reads the settings, which hold the new
      // token only after that. If the renewal fails, no connection is read.
      readConnection: () => renewExpiredSession().then(readConnection),
    })

type Reason =
  | 'PORT'
  | 'LOGIN'
  | 'MODEL'
  | 'OPTIONS'
  | 'UNAVAILABLE'
  | 'CATALOG'
  | 'CHANGED'
  | 'PROTOCOL'
  | 'CAPACITY'
  | 'CONTEXT_CAPABILITY'

function fail(reason: Reason): never {
  throw codedError(`HARNESS_MODEL_SELECTION_${reason}`)
}

interface CurrentModel {
  readonly connection: ModelConnection
  readonly modelId: string
  readonly accountDigest: string
}

const notQualified = (reason: 'not-qualified' | 'media-not-qualified'): ModelSelection =>
  Object.freeze({ status: 'unavailable', reason })

/**
 * Leaves out fields that are undefined and encodes values but not names, so names must be plain.
 * `{ appId: 'a b', modelTaskProtocol: undefined }` becomes `appId=a%20b`.
 */
const queryOf = (fields: Readonly<Record<string, string | undefined>>): string =>
  Object.entries(fields)
    .filter((field): field is [string, string] => field[1] !== undefined)
    .map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
    .join('&')

function checkedOptions(options: NegotiationOptions) {
  // Defaults stand in for undefined alone; a null flag stays null and fails the boolean test
  // below.
  const { mediaRequested = false, includeMediaCapabilities = false, contextProjection = false } = options
  const { modelTurnProtocol = 'model-turn-v1', modelTaskProtocol } = options
  const flags = [mediaRequested, includeMediaCapabilities, contextProjection]
  // The protocols build on each other: context projection needs `model-task-v4`, and a task
  // protocol needs `model-turn-v2`. So `contextProjection` with `model-task-v4` but no turn
  // protocol fails, because the turn protocol defaults to `model-turn-v1`.
  const fits =
    flags.every((flag) => typeof flag === 'boolean') &&
    isOneOf(modelTurnProtocol, ['model-turn-v1', 'model-turn-v2']) &&
    isOneOf(modelTaskProtocol, [undefined, 'model-task-v3', 'model-task-v4']) &&
    (!contextProjection || modelTaskProtocol === 'model-task-v4') &&
    (modelTaskProtocol === undefined || modelTurnProtocol === 'model-turn-v2')
  if (!fits) fail('OPTIONS')
  // Either flag makes the catalog query ask for media. They part ways later, where a missing media
  // capability ends the selection only for `mediaRequested`.
  const withMedia = mediaRequested || includeMediaCapabilities
  return { mediaRequested, withMedia, contextProjection, modelTurnProtocol, modelTaskProtocol }
}

/** A gateway's answer says nothing about the service, so the read is made once more. */
async function readCapability(http: ModelTurnHttp, path: string, maxBytes: number) {
  // Two tries at most: the pause is given after the first alone, and only for a fulfilled answer
  // with a gateway status. With 503 and then 200 the caller gets the 200 after a pause of 1.5
  // seconds; a rejected request is given no pause.
  const answer = await withRetries({
    attempt: () => http.json({ path, maxBytes, allowTemporaryReadStatus: true }),
    pauseAfter: (outcome, count) =>
      count === 1 && outcome.status === 'fulfilled' && GATEWAY_STATUSES.includes(outcome.value.status)
        ? REPEAT_PAUSE_MS
        : undefined,
  })
  return GATEWAY_STATUSES.includes(answer.status) ? fail('UNAVAILABLE') : answer
}

function entryOf({ status, body }: { status: number; body: UnknownRecord | null }, modelId: string): UnknownRecord {
  const models = body?.models
  // A null body, a missing list and any status but 200 count alike as a broken catalog, which is
  // kept apart from a sound catalog that lacks the model.
  if (status !== 200 || body?.ok !== true || !Array.isArray(models) || models.length > MAX_MODELS)
    return fail('CATALOG')
  // The id has to occur exactly once. No entry or two entries give `MODEL`, as does a single entry
  // for another capability; picking one of two could bind the wrong terms.
  const entries = models.map(asRecord).filter(({ id }) => id === modelId)
  return entries.length === 1 && entries[0]!.capability === 'assistant' ? entries[0]! : fail('MODEL')
}

function budgetOf(entry: UnknownRecord) {
  const contextTokens = normalizeCloudModelContextTokens(entry.contextTokens)
  const inputTokenBudget = normalizeCloudInputTokenBudget(entry.inputTokenBudget)
  const fits = cloudInputTokenBudgetMatchesContextTokens(contextTokens, inputTokenBudget)
  // Both figures must survive cleaning and fit each other. Zero or a missing figure is refused
  // too, because the context capability is later compared with them.
  if (!fits || !contextTokens || !inputTokenBudget) return fail('CAPACITY')
  return { contextTokens, inputTokenBudget: Object.freeze(inputTokenBudget) }
}

/** A service without context projection says so in one of two ways. */
function isUnsupported({ status, body }: { status: number; body: UnknownRecord | null }): boolean {
  // A 404 is enough whatever the body says; a 400 counts only with the exact refusal below.
  if (status === 404) return true
  const { ok, code, retryable } = body ?? {}
  const says = ok === false && code === 'MODEL_CONTEXT_PROTOCOL_UNSUPPORTED' && retryable === false
  // The same refusal with a fourth field is not recognised and ends as `CONTEXT_CAPABILITY`. For a
  // null body `says` is false, so `Object.keys` is not reached.
  return status === 400 && says && Object.keys(body!).length === 3
}

export function createHarnessCloudModelSelection(needs: ModelSelectionNeeds): CloudModelSelection {
  const { readSettings, createHttp = createModelTurnHttp } = needs
  // Checked at creation, so a wrong port fails here and not in the middle of the first
  // negotiation.
  if (typeof readSettings !== 'function' || typeof createHttp !== 'function') fail('PORT')

  function connectionOf(cloud: unknown): ModelConnection {
    const { baseUrl, appId, accessToken, user } = normalizeCloudSettings(cloud)
    return accessToken && user?.id ? { baseUrl, appId, accountId: user.id, accessToken } : fail('LOGIN')
  }

  function readCurrentModel(): CurrentModel {
    // Model and cloud settings come from a single read, so the connection, the model id and the
    // digest below describe the same moment.
    const { model, cloud } = readSettings()
    const connection = connectionOf(cloud)
    const config = resolveModelConfigForCapability(modelSettingsForCloudRuntime(model, cloud), 'assistant')
    const bound = config.accessType === 'cloud' ? config.cloud : undefined
    // The chosen model must belong to the app of the login; for a model that is not from the cloud
    // `bound` is undefined and this fails. The id must have 1 to 128 letters, digits or the signs
    // `. _ : -`, so `a/b` is refused.
    const isOwn = bound?.appId === connection.appId && matches(bound.modelId, /^[A-Za-z0-9._:-]{1,128}$/)
    if (!isOwn) return fail('MODEL')
    return { connection, modelId: bound.modelId, accountDigest: modelAccountDigest(connection) }
  }

  function nameSettings({ modelId, specId, parameters }: GenerationEdit): SettingNames | undefined {
    // Looks through the pool, not at the current choice, because a node may use a model other than
    // the one selected now.
    const { items } = readSettings().model.pool
    for (const { capability, cloud, title, model } of items) {
      if (capability === 'assistant' || cloud?.modelId !== modelId) continue
      // Specs may sit on the model or inside its line options. The model's own come first, so they
      // win when an id occurs twice.
      const specs = [...(cloud.specs ?? []), ...(cloud.lineOptions ?? []).flatMap((line) => line.specs)]
      const spec = specs.find(({ id }) => id === specId)
      // Without a label there is nothing to show, so the search goes on: a later pool item with
      // the same model id may still have one.
      if (!spec?.label) continue
      const voice = spec.audioControls?.voiceOptions?.find(({ value }) => value === parameters.voice)?.label
      // The item's `model` stands in for a missing title, and `voice` is left out entirely if the
      // parameter matches no labelled option.
      return { model: title || model, spec: spec.label, ...(voice && { voice }) }
    }
    return undefined
  }

  async function negotiate(options: NegotiationOptions = {}): Promise<ModelSelection> {
    const asked = checkedOptions(options)
    const { modelTurnProtocol, modelTaskProtocol } = asked
    const before = readCurrentModel()
    const { modelId, accountDigest } = before
    const { appId } = before.connection
    const http = createHttp({
      readConnection: () => readCurrentModel().connection,
      expectedAccountDigest: accountDigest,
    })
    const inputMediaProtocol = asked.withMedia ? MEDIA_INPUT_PROTOCOL : undefined
    const catalogQuery = queryOf({ appId, modelTurnProtocol, modelTaskProtocol, inputMediaProtocol })
    const contextPath = `/runtime/v2/model-context-capability?${queryOf({ appId, modelId })}`
    // Sent together, so one failing read rejects the negotiation. `context` stays undefined unless
    // projection was asked for.
    const [catalog, context] = await Promise.all([
      readCapability(http, `/client/model-catalog?${catalogQuery}`, CATALOG_BYTES),
      asked.contextProjection ? readCapability(http, contextPath, CONTEXT_BYTES) : undefined,
    ])
    const entry = entryOf(catalog, modelId)
    // Must follow both answers: they were fetched for the old account and model, and a switch in
    // the meantime would pair them with the wrong one. Going from model A to model B during the
    // reads gives `CHANGED`.
    const after = readCurrentModel()
    if (after.accountDigest !== accountDigest || after.modelId !== modelId) fail('CHANGED')
    // An entry without `modelTurn` is a model that cannot take part, not an error; once the field
    // is there, its content has to hold up.
    if (!Object.hasOwn(entry, 'modelTurn')) return notQualified('not-qualified')
    const offered = cleanModelTurnCapability(entry.modelTurn)
    // Another turn protocol than the one asked for contradicts the query and throws, while another
    // task protocol only means that the model does not qualify. With no task protocol asked for,
    // both sides must be undefined.
    if (offered.protocol !== modelTurnProtocol) fail('PROTOCOL')
    if (offered.taskProtocol !== modelTaskProtocol) return notQualified('not-qualified')
    const processInput = asked.withMedia ? cleanModelTurnMediaCapability(entry.processInput, offered) : undefined
    if (asked.mediaRequested && !processInput) return notQualified('media-not-qualified')
    // Worked out before the context capability, which is checked against it, and required even if
    // no projection was asked for.
    const budget = budgetOf(entry)

    function withContext(): ModelTurnCapability {
      // An unsupported projection is no failure: on a 404 the selection stays eligible with the
      // capability as the catalog offered it.
      if (!context || isUnsupported(context)) return offered
      if (context.status !== 200) return fail('CONTEXT_CAPABILITY')
      const capability = cleanContextCapability(context.body, { appId, modelId })
      const { contextTokens, inputTargetTokens, outputReserveTokens } = capability.capacity
      const { maxInputTokens, outputReasoningReserveTokens } = budget.inputTokenBudget
      // Both routes describe the same capacity, so the three figures must be equal, not just
      // close. If the catalog says 200000 context tokens and the context route 199999, the result
      // is `CAPACITY`.
      const agrees =
        contextTokens === budget.contextTokens &&
        inputTargetTokens === maxInputTokens &&
        outputReserveTokens === outputReasoningReserveTokens
      return agrees ? mergeContextCapability(offered, capability) : fail('CAPACITY')
    }

    const capability = withContext()
    const media = processInput && { processInput }
    // Spreading an undefined `media` adds nothing, so without media the key `processInput` is
    // absent rather than undefined.
    return Object.freeze({ status: 'eligible', appId, modelId, accountDigest, capability, ...media, ...budget, http })
  }

  // Does not look at the model now selected: another choice in the settings leaves an existing
  // task on its own model. The account and the app of the login must still match the offer.
  function restore({ accountDigest, create, capability, processInput }: ModelBudgetOffer): EligibleSelection {
    const { appId, modelId } = create
    function readOwnConnection(): ModelConnection {
      const connection = connectionOf(readSettings().cloud)
      const isOwn = modelAccountDigest(connection) === accountDigest && connection.appId === appId
      return isOwn ? connection : fail('CHANGED')
    }
    // Called for its check alone, so that a switched account throws here at once. The client gets
    // the same function and repeats the check whenever it reads a connection.
    readOwnConnection()
    const media = cleanModelTurnMediaCapability(processInput, capability)
    return Object.freeze({
      status: 'eligible',
      appId,
      modelId,
      accountDigest,
      capability: cleanModelTurnCapability(capability),
      ...(media && { processInput: media }),
      http: createHttp({ readConnection: readOwnConnection, expectedAccountDigest: accountDigest }),
    })
  }

  return Object.freeze<CloudModelSelection>({
    nameSettings,
    // Goes through the full check of the current model, so it throws not just without a login but
    // also if the assistant model is not one of the app's cloud models.
    readAccountIdentity: () => Object.freeze({ accountDigest: readCurrentModel().accountDigest }),
    negotiate,
    restore,
  })
}
