/*
 * Answers a client with the models it can use, in the form its protocols call for. Query
 * parameters are checked first, then models whose run protocol the client did not ask for are
 * dropped, and defaults are drawn from those that remain. Each remaining model is published with
 * its runtime data, and models that take assistant turns get extra fields on top. Nothing is
 * cached: every request builds the answer anew.
 */
import type { CatalogProtocols } from '#shared/models/cloud/model-catalog.ts'
import { IMAGE_RUN_PROTOCOLS, type ImageRunProtocol } from '#shared/models/protocols/image-run/core.ts'
import type { GenerationRunCapability } from '#shared/models/protocols/run-v2/capability.ts'
import { PROFILE_PROTOCOL } from '#shared/models/inputs/input-constraints.ts'
import { ACTION_PROTOCOLS, type ActionProtocol } from '#shared/models/midjourney/image-actions.ts'
import { IMAGE_PROTOCOLS } from '#shared/models/midjourney/image-controls.ts'
import { MEDIA_INPUT_PROTOCOL, type TaskProtocol } from '#shared/assistant/model/wire-records.ts'
import { oneOf } from '#shared/kit/records.ts'
import { APP_ID, type Sessions } from '../accounts/sessions.ts'
import { invalidRequest, json, type Route, type ServiceRequest } from '../http/route.ts'
import type { Model, Spec } from './model.ts'
import { MODELS } from './models.ts'
import {
  contextTokensOf,
  MEDIA_CAPABILITY,
  type ModelTerms,
  PROCESS_STREAM,
  tokenBudgetOf,
  turnCapabilityOf,
} from '../model-turns/terms.ts'
import { imageRunCapability, mediaRunCapability } from './older-capabilities.ts'

/** What a client asks of the models that answer assistant turns. */
interface AskedTurns {
  /**
   * Absent when the client named no turn protocol; modelTurn is then left out.
   */
  readonly taskProtocol?: TaskProtocol
  readonly withMedia: boolean
}

const CAPABILITIES = ['assistant', 'image', 'video', 'audio'] as const

interface AskedProtocols extends CatalogProtocols {
  readonly generationActionProtocol?: ActionProtocol
}

/**
 * An absent parameter means the protocol was not asked for, whereas a present one must be among
 * the known values, even if it is empty. Undefined entries vanish in JSON, so the answer repeats
 * just what was asked.
 */
function askedProtocols(query: URLSearchParams): AskedProtocols {
  const asked = <const Choice>(name: keyof AskedProtocols, known: readonly Choice[]) =>
    query.has(name) ? oneOf(query.get(name), known, invalidRequest) : undefined
  return {
    clientDefaultsProtocol: asked('clientDefaultsProtocol', ['explicit-spec-v1']),
    generationRunProtocol: asked('generationRunProtocol', ['generation-run-v2']),
    generationProfileProtocol: asked('generationProfileProtocol', [PROFILE_PROTOCOL]),
    generationImageProtocol: asked('generationImageProtocol', IMAGE_PROTOCOLS),
    generationActionProtocol: asked('generationActionProtocol', ACTION_PROTOCOLS),
  }
}

function askedTurns(query: URLSearchParams): AskedTurns {
  const asked = <const Choice>(name: string, known: readonly Choice[]) =>
    query.has(name) ? oneOf(query.get(name), known, invalidRequest) : undefined
  const turnProtocol = asked('modelTurnProtocol', ['model-turn-v1', 'model-turn-v2'])
  const walletProtocol = asked('modelTaskProtocol', ['model-task-v3', 'model-task-v4'])
  const withMedia = asked('inputMediaProtocol', [MEDIA_INPUT_PROTOCOL]) !== undefined
  // The task protocol has been validated by now but has no effect without a turn protocol.
  if (turnProtocol === undefined) return { withMedia }
  // A task protocol named by the client wins. Otherwise it follows the turn protocol:
  // model-turn-v1 gives model-task-v1, and model-turn-v2 gives model-task-v2.
  return {
    taskProtocol: walletProtocol ?? (turnProtocol === 'model-turn-v1' ? 'model-task-v1' : 'model-task-v2'),
    withMedia,
  }
}

/**
 * Spread over the published model, so contextTokens here replaces the value from the model's own
 * record.
 */
function turnFields({ id }: Model, terms: ModelTerms, { taskProtocol, withMedia }: AskedTurns) {
  return {
    processStream: PROCESS_STREAM,
    contextTokens: contextTokensOf(terms),
    inputTokenBudget: tokenBudgetOf(terms),
    ...(taskProtocol && { modelTurn: turnCapabilityOf(taskProtocol, id, terms) }),
    ...(withMedia && { processInput: MEDIA_CAPABILITY }),
  }
}

/**
 * Takes out side, which is for internal use, and passes on the rest.
 */
const publishedSpecs = (specs: readonly Spec[] = []) => specs.map(({ side: _side, ...spec }) => spec)

/** A client waits for as long as a quote can still be used. */
function withQuoteSeconds(capability: GenerationRunCapability, quoteSeconds: number): GenerationRunCapability {
  // Copies the profiles and their retention instead of writing into them, so the model's own
  // capability keeps its value for other requests.
  const inputProfiles = capability.inputProfiles.map((profile) => ({
    ...profile,
    retention: { ...profile.retention, quoteSeconds },
  }))
  return { ...capability, inputProfiles }
}

interface AskedRuns {
  readonly protocols: CatalogProtocols
  readonly imageRunProtocol?: ImageRunProtocol
  readonly quoteLifetimeMs?: number
}

/**
 * Shapes one model for the client. Its generationRun is the v2 capability if the model has one for
 * these protocols, and otherwise the older media run capability. With a quote lifetime set, the v2
 * profiles are given that lifetime, rounded up: 90,500 ms become 91 seconds. A lifetime that is
 * absent or 0 leaves them as declared.
 */
function publishedModel(model: Model, { protocols, imageRunProtocol, quoteLifetimeMs }: AskedRuns) {
  const run = model.generationRun?.(protocols)
  const { id, title, description, capability, badges, capabilityProfile, inputCapabilities, contextTokens } = model
  // A model with lines publishes the specs of its first line, so the default spec is the one
  // resolveOffer picks when no ids are sent.
  const specs = publishedSpecs(model.specs ?? model.lines?.[0]?.specs)
  const defaultSpecId = specs[0]?.id ?? null
  return {
    id,
    title,
    description,
    capability,
    badges,
    visibility: 'public',
    routingMode: model.lines ? 'user_select' : 'auto',
    runtime: {
      appId: APP_ID,
      modelId: id,
      endpoint: '/runtime/run',
      quoteEndpoint: '/runtime/quote',
      defaultSpecId,
      ...(protocols.clientDefaultsProtocol && { legacyDefaultSpecId: defaultSpecId }),
      defaultLineId: model.lines?.[0]?.id ?? null,
      allowedTaskTypes: model.taskTypes,
    },
    specs,
    lineOptions: (model.lines ?? []).map((line, sortOrder) => ({
      ...line,
      isDefault: sortOrder === 0,
      sortOrder,
      specs: publishedSpecs(line.specs),
    })),
    capabilityProfile,
    inputCapabilities,
    contextTokens,
    generationRun:
      run && quoteLifetimeMs
        ? withQuoteSeconds(run, Math.ceil(quoteLifetimeMs / 1000))
        : (run ?? mediaRunCapability(model)),
    imageRun: imageRunProtocol && imageRunCapability(model, imageRunProtocol),
  }
}

function modelCatalog({ query }: ServiceRequest, terms: ModelTerms, quoteLifetimeMs?: number) {
  // Parsing comes before any model is built, so a bad parameter ends the request early.
  const turns = askedTurns(query)
  const protocols = askedProtocols(query)
  const imageRunProtocol = query.has('imageRunProtocol')
    ? oneOf(query.get('imageRunProtocol'), IMAGE_RUN_PROTOCOLS, invalidRequest)
    : undefined
  // Models without a generationRun are shown to everyone; the others need a capability for the
  // asked protocols.
  const shown = MODELS.filter((model) => !model.generationRun || model.generationRun(protocols))
  // Works on the shown models, so a hidden model can be neither default nor starter. MODELS sets
  // the order, and a capability with no shown model gets an empty list and no default.
  const idsOf = (capability: string) => shown.filter((model) => model.capability === capability).map(({ id }) => id)
  return json({
    ok: true,
    ...protocols,
    defaults: Object.fromEntries(CAPABILITIES.map((capability) => [capability, idsOf(capability)[0]])),
    starterModels: Object.fromEntries(CAPABILITIES.map((capability) => [capability, idsOf(capability)])),
    models: shown.map((model) => ({
      ...publishedModel(model, { protocols, imageRunProtocol, quoteLifetimeMs }),
      ...(model.takesModelTurns && turnFields(model, terms, turns)),
    })),
  })
}

export interface CatalogNeeds {
  readonly sessions: Sessions
  /**
   * A function, so the terms are fetched afresh for each request and may change while the routes
   * stay in place.
   */
  readonly terms: () => ModelTerms
  readonly quoteLifetimeMs?: number
}

export function catalogRoutes({ sessions, terms, quoteLifetimeMs }: CatalogNeeds): Route[] {
  const answer = sessions.signedIn((request) => modelCatalog(request, terms(), quoteLifetimeMs))
  return [{ method: 'GET', path: '/client/model-catalog', answer }]
}
