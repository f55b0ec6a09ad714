/*
 * Checks tool declarations against a catalogue version and turns the start of a run into one
 * frozen text with its digests. Callers pass that text on as it is, because counting, recording
 * and sending must all concern the same bytes.
 */
import { sha256 } from '#primitives'
import {
  cleanAssistantProviderToolDeclarationsV1,
  cleanAssistantProviderToolDeclarationsV2,
  isAssistantProviderKnownDeclarationV2,
} from '../catalogue/declarations.ts'
import type { ToolDeclaration } from '../catalogue/types.ts'
import { CATALOG_V1, CATALOG_V2 } from '../schema/catalog-binding.ts'
import { fail } from '../schema/fields.ts'
import { failClient } from './client-error.ts'

export const MAX_REQUEST_BODY_BYTES = 16_777_216

export interface ProviderTaskInput {
  readonly prompt: string
  /** Absent when there are none. */
  readonly tools?: readonly ToolDeclaration[]
}

export interface StartRequestInput {
  readonly appId: string
  readonly taskType: string
  readonly modelId: string
  readonly taskInput: ProviderTaskInput
  readonly streamProtocol: string
  readonly clientRunId: string
}

/** The start of a run to the last byte. What was counted and recorded is what is sent. */
export interface FrozenProviderStartRequest {
  readonly schema: 'provider-start-request-v1'
  readonly clientRunId: string
  readonly publicBodyText: string
  readonly publicBodyDigest: string
  readonly promptDigest: string
  readonly toolGrantDigest: string
}

/** What a run of the second catalogue offers is exactly what the catalogue declares. */
export function cleanTransportDeclarationsForCatalog(
  value: unknown,
  version: unknown = CATALOG_V1,
): readonly ToolDeclaration[] {
  // A missing version means the first catalogue, whose declarations are checked by its own cleaner
  // alone.
  if (version === CATALOG_V1) return cleanAssistantProviderToolDeclarationsV1(value)
  if (version !== CATALOG_V2) fail('INVALID', 'provider tool catalog version is invalid')
  const declarations = cleanAssistantProviderToolDeclarationsV2(value)
  const areKnown = declarations.every((each) => isAssistantProviderKnownDeclarationV2(each.name, each))
  return areKnown ? declarations : fail('INVALID', 'provider tool declarations are not those of their catalog')
}

export function createFrozenProviderStartRequestV1(input: StartRequestInput): FrozenProviderStartRequest {
  const { appId, taskType, modelId, taskInput, streamProtocol, clientRunId } = input
  const { prompt, tools = [] } = taskInput
  // `JSON.stringify` keeps the order in which members are written here. Moving, adding or renaming
  // one changes the digest, and a start recorded earlier would then fail as an identity conflict.
  const publicBodyText = JSON.stringify({
    appId,
    capability: 'assistant',
    taskType,
    modelId,
    input: { prompt, ...(tools.length > 0 && { tools }) },
    stream: true,
    streamProtocol,
    clientRunId,
  })
  // The limit holds for the whole body in bytes. A prompt of exactly 16777216 bytes passes its own
  // check but fails here, as the other members and the escapes add to it.
  if (Buffer.byteLength(publicBodyText) > MAX_REQUEST_BODY_BYTES) failClient('PROVIDER_STREAM_REQUEST_INVALID')
  // Without tools the body has no `tools` member, yet the grant digest is still defined: it is
  // that of the text `[]`.
  return Object.freeze({
    schema: 'provider-start-request-v1',
    clientRunId,
    publicBodyText,
    publicBodyDigest: sha256(publicBodyText),
    promptDigest: sha256(prompt),
    toolGrantDigest: sha256(JSON.stringify(tools)),
  })
}
