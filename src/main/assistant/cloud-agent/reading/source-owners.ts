/*
 * Derives what a canvas read asks for from the accepted source of its call, so the arguments come
 * from the run's own events and not from the caller. The two exported factories share one
 * constructor and differ in tool, error-code prefix and label. A first preparation is derived
 * under the policy for new ones; a stored one is derived again under the policy it carries and
 * then compared.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord } from '#shared/kit/records.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { type AcceptedSourceStore, createAssistantProviderAcceptedSourceReaderV2 } from '../records/accepted-source.ts'
import {
  createReadPreparation,
  newLifetimePolicyOf,
  PREPARATION_KEYS,
  READ_TOOLS,
  type ReadPreparation,
  type ReadTool,
} from '../records/queries/preparation.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { sameCanonical } from '../schema/fields.ts'

/** Works out what a read asks for from what the service sent, and nothing else. */
export interface ReadSourceOwner {
  readonly prepare: (identity: AcceptedToolIdentity) => Promise<ReadPreparation>
  /** Fails for a stored preparation that does not come out the same again. */
  readonly validate: (preparation: ReadPreparation) => Promise<ReadPreparation>
}

interface OwnerOptions {
  readonly runtimeStore: AcceptedSourceStore
}

/**
 * Taken by position, so the order of READ_TOOLS decides which tool each factory below gets.
 */
const [QUERY, DETAILS] = READ_TOOLS

function createSourceOwner(tool: ReadTool, family: string, label: string, options: OwnerOptions): ReadSourceOwner {
  // Also handed to the reader, so a stopped run comes out as
  // ASSISTANT_PROVIDER_CANVAS_QUERY_V2_UNAVAILABLE and not under the reader's own prefix.
  const failure = (fault: string, message: string): never => {
    throw codedError(`${family}${fault}`, message)
  }
  const invalid = () => failure('INVALID', `${label} input is invalid`)
  const { runtimeStore } = exactRecord(options, ['runtimeStore'], invalid) as OwnerOptions
  const { permission, toolName } = tool
  const expected = { toolName, permission, catalogVersion: CATALOG_V2 } as const
  const { read } = createAssistantProviderAcceptedSourceReaderV2({ runtimeStore, expected, failure })
  // A stored preparation may carry the policy key only if new preparations of this tool have a
  // policy.
  const optional = newLifetimePolicyOf(tool) === undefined ? [] : ['captureLifetimePolicy']

  const derive = async (identity: AcceptedToolIdentity, policy: unknown) =>
    createReadPreparation(tool, identity, await read(identity), policy)

  return Object.freeze<ReadSourceOwner>({
    prepare: (identity) => derive(identity, newLifetimePolicyOf(tool)),
    async validate(value) {
      const stored = exactRecord<string, string>(value, PREPARATION_KEYS, invalid, optional)
      // The stored policy goes in, not today's, so a preparation made without one is compared
      // without one. The identity is merely cast because the reader cleans it before it asks any
      // store.
      const derived = await derive(stored.identity as AcceptedToolIdentity, stored.captureLifetimePolicy)
      return sameCanonical(derived, stored)
        ? derived
        : failure('IDENTITY_CONFLICT', `${label} preparation differs from the actual accepted source`)
    },
  })
}

export const createAssistantProviderCanvasQueryOwnerV2 = (options: OwnerOptions): ReadSourceOwner =>
  createSourceOwner(QUERY, 'ASSISTANT_PROVIDER_CANVAS_QUERY_V2_', 'query', options)

export const createAssistantProviderCanvasDetailsOwnerV2 = (options: OwnerOptions): ReadSourceOwner =>
  createSourceOwner(DETAILS, 'ASSISTANT_PROVIDER_CANVAS_DETAILS_V2_', 'detail', options)
