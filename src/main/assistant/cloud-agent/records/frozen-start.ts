import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { startDescriptorDigest } from '../catalogue/start-admission.ts'
import { cleanStartDescriptor } from '../schema/start-descriptor.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import { cleanImmutableQueryData } from '../wire/verified-queries.ts'

// What a run was started with holds its whole prompt, and every record of its tools is proved against it at every read.

export const cleanFrozenStart = (value: unknown, scope: RunScope): ProviderStartDescriptor =>
  cleanImmutableQueryData(
    'provider-frozen-start-v1',
    value,
    (start) => cleanStartDescriptor(start, scope),
    scopeDigest(scope),
  )

/** What grants, plans and preparations name a run's start by. */
export const frozenStartDigest = (start: ProviderStartDescriptor): string =>
  cleanImmutableQueryData('provider-frozen-start-digest-v1', start, () => startDescriptorDigest(start))
