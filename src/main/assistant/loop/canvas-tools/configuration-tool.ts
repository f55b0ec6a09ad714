/*
 * Turns the setting names in a model's call into a checked configuration and a reference that a
 * later draft can use. prepare reads the recorded call, resolves it against the canvas context and
 * issues the reference; the result goes into a snapshot whose digest becomes part of the
 * executionRef. execute and recover resolve nothing again: both check that snapshot against the
 * recorded call and return its public part, so a repeated run gives the same reference.
 */
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { canonicalJson, digest, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import type { ImageCatalogChoices } from '../../records/generation/images/catalog.ts'
import { assertQualifiedImageSelection } from '../../records/generation/images/choices.ts'
import {
  type NamedConfiguration,
  parametersFor,
  prepareConfiguration,
  valid,
} from '../../records/generation/named-configuration.ts'
import { harnessRegistryPolicy, harnessUsesQualifiedImageCatalog } from '../../records/registry/revisions.ts'
import type {
  HarnessPrepareInput,
  HarnessToolInput,
  HarnessToolOutcome,
  HarnessToolPreparation,
} from '../../records/tools/types.ts'
import type { HarnessToolSource } from '../kernel/tool-source.ts'
import type { HarnessReferences } from './references.ts'
import type { CanvasAppDomain, CanvasTool } from './types.ts'
import { imageControlsOf } from './writing/settings-plan.ts'

const NAME = 'canvas_prepare_configuration'
const SCHEMA = 'assistant-main-configuration-v1'
/** With the picture models that the service offers too. */
const QUALIFIED_SCHEMA = 'assistant-main-configuration-v2'
/**
 * 30 minutes in milliseconds: 30 × 60 × 1000 = 1,800,000. The description promises the model the
 * same span, so the two must change together.
 */
const REFERENCE_LIFETIME_MS = 1_800_000

const DESCRIPTION =
  '按界面显示的名称准备图片、视频或音频节点的生成设置，不修改画布，也不生成素材。返回的configurationRef可在30分钟内交给canvas_create_draft；未填的项目采用默认值。'
const UNAVAILABLE = '当前没有可用的生成模型设置。'

/**
 * Kept in the prepared call as JSON, with the image choices that applied at preparation, so the
 * later check needs no fresh catalogue.
 */
interface ConfigurationSnapshot extends NamedConfiguration {
  readonly schema: typeof SCHEMA | typeof QUALIFIED_SCHEMA
  readonly source: ToolSource
  readonly imageChoices?: ImageCatalogChoices
}

export interface ConfigurationToolOptions {
  readonly scope: RunScope
  readonly registryRevision: string
  readonly sourceReader: HarnessToolSource
  readonly readContext: CanvasAppDomain['readContext']
  readonly references: Pick<HarnessReferences, 'issue'>
  readonly clock: () => number
}

/**
 * An absent value counts as null on both sides.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)
/**
 * The v2 schema needs both an image call and a revision with the qualified catalogue; video and
 * audio calls get v1 under any revision.
 */
const schemaFor = ({ arguments: args, registryRevision }: ToolSource) =>
  args.kind === 'image' && harnessUsesQualifiedImageCatalog(registryRevision) ? QUALIFIED_SCHEMA : SCHEMA

/** Finds the settings that the model names in the user's words. They are settled once, and apply where they are used. */
export function createHarnessConfigurationTool(options: ConfigurationToolOptions): CanvasTool {
  const { scope, registryRevision, sourceReader, readContext, references, clock } = options
  // One support value shapes the parameters, the validation and the resolution, so the three agree
  // on which image controls exist.
  const support = imageControlsOf(harnessRegistryPolicy(registryRevision))
  const isValid = (args: unknown) => valid(args, support)

  async function resolve(source: ToolSource, signal: AbortSignal): Promise<ConfigurationSnapshot> {
    const context = await readContext(scope, source, signal)
    const { defaultConfiguration, imageChoices, scopeKey, summary } = context
    const schema = schemaFor(source)
    // outcome skips the image check when a snapshot has no choices, so a v2 call without them has
    // to stop here.
    if (schema === QUALIFIED_SCHEMA && !imageChoices) throw codedError('MAIN_IMAGE_CATALOG_UNAVAILABLE')
    const named = prepareConfiguration({
      args: source.arguments,
      descriptor: readAssistantNodeCapabilityDescriptorV2(summary),
      ...(imageChoices && { imageChoices }),
      ...(defaultConfiguration && { defaultConfiguration }),
      support,
    })
    const { kind, selection } = named.expected
    // The reference is bound to the run, the scope key, the call and its source digest, and is
    // issued for 'create' alone. Issued at clock 1,000, it expires at 1,801,000.
    const configurationRef = await references.issue({
      taskId: scope.runId,
      scopeKey,
      sourceId: source.toolCallId,
      version: source.sourceDigest,
      kind: 'configuration',
      operations: ['create'],
      expiresAt: clock() + REFERENCE_LIFETIME_MS,
      value: { kind, selection: withoutAbsent(selection) as unknown as JsonObject },
    })
    return {
      schema,
      source,
      expected: named.expected,
      public: { ...named.public, configurationRef },
      ...(imageChoices && { imageChoices }),
    }
  }

  async function prepare({ call, state, signal }: HarnessPrepareInput): Promise<HarnessToolPreparation> {
    const localTurnId = state.turns.at(-1)!.id
    const source = await sourceReader.read({ scope, localTurnId, toolCallId: call.id })
    const known = state.toolCalls[call.id]?.prepared
    // A call that was prepared before keeps its snapshot; resolving it again would issue another
    // reference.
    if (known?.configurationSnapshot) return known
    // Failures inside this try become a rejection that the model can read. A failed source read
    // above is thrown instead.
    try {
      const snapshot = await resolve(source, signal)
      return {
        status: 'ready',
        executionRef: `configuration-read-${digest(snapshot.schema, snapshot)}`,
        configurationSnapshot: snapshot as unknown as JsonObject,
      }
    } catch (error) {
      // An error with a text publicMessage is told in its own words; the rest get the general
      // answer.
      const { publicMessage } = error as { readonly publicMessage?: unknown }
      const content = typeof publicMessage === 'string' ? publicMessage : UNAVAILABLE
      return { status: 'rejected', effects: 'none', content }
    }
  }

  // The two modes differ in how the source is read; the checks and the answer are the same.
  async function outcome(
    { taskId, call, prepared }: HarnessToolInput,
    mode: 'readStarted' | 'readForRecovery',
  ): Promise<HarnessToolOutcome> {
    const snapshot = prepared.configurationSnapshot as unknown as ConfigurationSnapshot | undefined
    const { localTurnId = '' } = snapshot?.source ?? {}
    const source = await sourceReader[mode]({ scope, localTurnId, toolCallId: call.id })
    // The snapshot must fit the source, the scope and the arguments, and its digest is computed
    // anew. One changed field gives another digest and ends in HARNESS_REFERENCE_SCOPE.
    const isOwn =
      snapshot !== undefined &&
      taskId === scope.runId &&
      call.name === NAME &&
      isValid(call.args) &&
      snapshot.schema === schemaFor(source) &&
      same(snapshot.source, source) &&
      same(source.scope, scope) &&
      same(source.arguments, call.args) &&
      prepared.executionRef === `configuration-read-${digest(snapshot.schema, snapshot)}`
    if (!isOwn) throw codedError('HARNESS_REFERENCE_SCOPE')
    // Checks the selection against the choices in the snapshot, not against the catalogue of the
    // moment.
    if (snapshot.imageChoices) assertQualifiedImageSelection(snapshot.imageChoices, snapshot.expected)
    const content = canonicalJson(snapshot.public as UnknownRecord)
    return { status: 'completed', effects: 'none', receiptRef: prepared.executionRef, content }
  }

  return Object.freeze<CanvasTool>({
    name: NAME,
    description: DESCRIPTION,
    parameters: parametersFor(support) as unknown as JsonObject,
    risk: 'read',
    validateArguments: isValid,
    prepare,
    execute: (input) => outcome(input, 'readStarted'),
    recover: (input) => outcome(input, 'readForRecovery'),
  })
}
