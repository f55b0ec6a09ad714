/*
 * Binds the assistant store's readers to the port through which canvas storage looks into a
 * runtime folder. The port hands out the descriptor lookup, the business snapshot and the stream
 * journal factory. The settled-scope reader passes that same port to the descriptor listing, then
 * takes two separate readings of every canvas scope found and returns thread and run digests when
 * they agree.
 */
import { codedError } from '#shared/kit/errors.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { ReadSettledAssistantScopes } from '#main/storage/personal/evidence/main-evidence.ts'
import {
  type AssistantDataPort,
  readPersonalCanvasAssistantDescriptors,
} from '#main/storage/personal/relocation/assistant-business.ts'
import { createAssistantProviderStreamJournal } from '../../records/streams/stream-journal.ts'
import { createAssistantRuntimeStoreV1 } from '../runtime-store.ts'
import { businessSnapshot } from './business-snapshot.ts'
import { exactDescriptor } from './owner-descriptors.ts'
import { inspectExactAssistantRuntimeData } from './runtime-inventory.ts'

// What the storage of canvases asks before it deletes or moves one. Each answer reads the folder anew.

const openFolder = (ownedRoot: string) => createAssistantRuntimeStoreV1({ ownedRoot })

export const assistantData: AssistantDataPort = Object.freeze<AssistantDataPort>({
  exactDescriptor,
  businessSnapshot: (runtimeFolder, scope, options) => businessSnapshot(openFolder(runtimeFolder), scope, options),
  createAssistantProviderStreamJournal,
})

export const readSettledAssistantScopes: ReadSettledAssistantScopes = async (canvas, runtimeFolder) => {
  const threads = new Set<string>()
  const runs = new Set<string>()
  for (const { storedCanvasScope } of readPersonalCanvasAssistantDescriptors(runtimeFolder, canvas, assistantData)) {
    const found = inspectExactAssistantRuntimeData(runtimeFolder, storedCanvasScope)
    const snapshot = await businessSnapshot(openFolder(runtimeFolder), storedCanvasScope, { requireTerminal: true })
    const { threadScopes, runScopes } = snapshot
    const isComplete = threadScopes.length === found.exactThreadCount && runScopes.length === found.exactRunCount
    // The two readings must give the same counts. With 3 threads in the inventory and 2 in the
    // snapshot the whole call fails, so a caller never gets a set that silently lacks a thread or
    // run.
    if (found.hasAmbiguousData || !isComplete) throw codedError('MANAGED_DELETE_STATE_INVALID')
    // Digests go into sets because scope objects would compare by identity; a scope met under two
    // descriptors is kept once.
    for (const scope of threadScopes) threads.add(scopeDigest(scope))
    for (const scope of runScopes) runs.add(scopeDigest(scope))
  }
  return { threads, runs }
}
