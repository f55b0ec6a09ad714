/*
 * Ties a query to one canvas scope, the revisions the canvas had, and one checked model catalogue,
 * and returns all of it as a frozen record. The scope is compared with the host's both before and
 * after the catalogue is read, so a record is made only if both comparisons hold. A canvas that
 * cannot be read, or is not the one asked about, ends in a coded error.
 */
import type { PublicDescriptor } from '#shared/assistant/capabilities/descriptor.ts'
import {
  checkNodeCapabilityDescriptor,
  type MediaCatalogReader,
} from '#shared/assistant/capabilities/frozen-descriptor.ts'
import type { CanvasRevision } from '#shared/assistant/formats/creation-context.ts'
import { assistantRuntimeHostIdentity } from '#shared/assistant/scopes/canvas-scope.ts'
import { codedError } from '#shared/kit/errors.ts'
import { CANVAS_KEYS, type CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantCanvasHost } from '../types.ts'

export interface QueryBinding<Scope> {
  readonly runtimeKey: string
  readonly canvasRevision: CanvasRevision
  readonly scope: Scope
  readonly catalogRevision: string
  readonly descriptorDigest: string
}

/** Proves that what a cloud run reads still belongs to the shown canvas and to the models that it was told of. */
export function readAssistantCanvasQueryBindingV2<Scope extends CanvasScope>(
  host: AssistantCanvasHost,
  readCatalogue: MediaCatalogReader,
  { descriptor, scope }: { readonly scope: Scope; readonly descriptor: PublicDescriptor },
): QueryBinding<Scope> {
  // Only the members named in CANVAS_KEYS are compared; whatever else the scope carries is
  // returned as it was given.
  function assertShown(): void {
    const shown = host.getAssistantCanvasScope?.()
    if (!shown) throw codedError('CANVAS_SCOPE_UNAVAILABLE')
    if (CANVAS_KEYS.some((key) => scope[key] !== shown[key])) throw codedError('CANVAS_SCOPE_MISMATCH')
  }

  assertShown()
  const binding = host.getAssistantContextBinding?.()
  // The page's own key may be a path; scopes carry its public form.
  if (!binding || assistantRuntimeHostIdentity('workflow', binding.workflowScopeKey) !== scope.workflowScopeKey) {
    throw codedError('CANVAS_SCOPE_UNAVAILABLE')
  }
  // Reading the catalogue runs a function supplied by the caller, hence the second comparison
  // after it. The binding taken above is not fetched again.
  const { catalogRevision, descriptorDigest } = checkNodeCapabilityDescriptor(readCatalogue(host), descriptor)
  assertShown()
  const { canvasRevision, runtimeKey } = binding
  return Object.freeze({ runtimeKey, canvasRevision, scope, catalogRevision, descriptorDigest })
}
