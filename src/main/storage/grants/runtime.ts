/*
 * Builds the parts of canvas storage in the order of their dependencies and joins them into one
 * frozen object. Identity comes first, the authority over grants builds on it, and switches, saves
 * and the work helpers build on the authority. They share one mutable `ports` object, which other
 * capabilities fill in later through the bind functions, and one set of listeners that hear of
 * each revoked grant.
 */
import type { Release } from '#shared/kit/disposal.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { FoundCanvas } from '../projects/storage-needs.ts'
import { createActivationPreparation } from './activation.ts'
import { type AuthorityNeeds, createCanvasStorageAuthority } from './grants/authority.ts'
import { readManagedCanvasMarker, storageKindForRoot } from './identity/personal-marker.ts'
import { locatorKey } from './identity/snapshot.ts'
import { createStorageIdentityResolver, type StorageIdentityNeeds } from './identity/storage-identity.ts'
import {
  type CanvasFinder,
  type CanvasNavigationOwner,
  type FileObservationPort,
  type PersonalCanvasPort,
  unboundPorts,
} from './ports.ts'
import { createSaveHooks } from './save-hooks.ts'
import { withSavedCanvasPublication } from './saved-publication.ts'
import { createCanvasSwitches } from './switches.ts'
import type { RevocationListener } from './types.ts'
import { createAssistantScopes } from './work/assistant-scope.ts'
import { createExecutionRoots } from './work/execution-roots.ts'
import { createGenerationLeases } from './work/generation-leases.ts'
import { createGrantedCanvas } from './work/granted-canvas.ts'

/**
 * `identity` and `onRevoke` are left out because the runtime supplies both itself.
 */
export type RuntimeNeeds = Omit<AuthorityNeeds, 'identity' | 'onRevoke'> &
  Pick<StorageIdentityNeeds, 'assertVerifiedProjectRoot'>

export type CanvasStorageRuntime = ReturnType<typeof createCanvasStorageRuntime>

/** Everything that the rest of the main process may ask about the canvases that pages show. */
export function createCanvasStorageRuntime(needs: RuntimeNeeds) {
  // The parts receive this object and not its fields, so a port bound after creation reaches them
  // as long as they read it at the time of use. A copy of a field taken at creation would stay
  // unbound.
  const ports = unboundPorts()
  const revocationListeners = new Set<RevocationListener>()
  const identity = createStorageIdentityResolver({ ...needs, ports })
  const authority = createCanvasStorageAuthority({
    ...needs,
    identity,
    onRevoke(context, reason) {
      // Each listener runs under its own `ignoringFailure`, so that one that throws does not keep
      // the rest from hearing of the revocation.
      for (const listener of revocationListeners) ignoringFailure(() => listener(context, reason))
    },
  })
  const switches = createCanvasSwitches(authority, ports)
  const saves = createSaveHooks(authority, ports)
  const granted = createGrantedCanvas(authority)

  function registerContextRevocationListener(listener: RevocationListener): Release {
    // The listeners form a set: a function registered twice is called once, and the first release
    // removes it for both.
    revocationListeners.add(listener)
    return () => void revocationListeners.delete(listener)
  }

  // Freezing fixes the members of this object only; binding still works because it changes
  // `ports`, which lies outside. Among the spread parts, a later member replaces an earlier one of
  // the same name.
  return Object.freeze({
    authority,
    switches,
    ...createActivationPreparation(authority, identity),
    ...saves,
    ...granted,
    ...createExecutionRoots(authority, granted, ports),
    ...createGenerationLeases(authority, identity, saves.refreshAfterSave),
    ...createAssistantScopes(authority, identity),
    finalizeExternalCanvasSwitch: switches.finalizeExternalCanvasSwitch,
    currentContextForSender: authority.currentContextForSender,
    shownContextOf: authority.shownContextOf,
    duringOwnWrite: authority.duringOwnWrite,
    registerContextRevocationListener,

    resolveStorageIdentity: identity.resolveStorageIdentity,
    storageSnapshot: identity.snapshot,
    locatorKey,
    withSavedCanvasPublication,
    storageKindForRoot,
    readPersonalCanvasId: (root: string) => readManagedCanvasMarker(root).marker.canvasId,
    // Asked anew on each call: the answer is empty until personal canvases are bound, and their
    // folder afterwards.
    personalParentPath: () => ports.personal.personalParentPath(),

    /** Undefined: nobody can, and who needs the canvas reads it himself. */
    findCanvas: (filePath: string): Promise<FoundCanvas> | undefined => ports.findCanvas?.(filePath),

    // Binding again replaces the earlier finder; until the first binding `findCanvas` answers
    // undefined.
    bindCanvasFinder: (finder: CanvasFinder) => void (ports.findCanvas = finder),
    bindPersonalCanvases: (personal: PersonalCanvasPort) => void (ports.personal = personal),
    bindFileObservation: (observation: FileObservationPort) => void (ports.observation = observation),
    bindCanvasNavigationOwner: (owner: CanvasNavigationOwner) => void (ports.navigation = owner),
  })
}
