/*
 * Takes stock of the assistant data in a personal canvas: a digest and counts for each owner, and
 * the name and size of each provider journal. The owner descriptors are read first and must belong
 * to the canvas; their scopes then decide which journals are accepted. Anything that is damaged,
 * unknown or owned by another canvas ends the reading with a coded fault, so a result stands for
 * complete data. The assistant's own stores are reached only through a port, which may be missing
 * as long as there is nothing for it to read.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { orNull } from '#shared/kit/records.ts'
import { type CanvasScope, canvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { isSingleLinkFile, linkStatus } from '#main/platform/files/paths.ts'
import { METADATA_FOLDER } from '../../projects/layout.ts'
import { isOwnName, isPresent } from '../journal/durable-json.ts'
import { ensure, entriesByName, hasEntries, ordinaryFolder } from './root-canvases.ts'

// The assistant's share of a canvas's business: its conversations and provider journals.

export const ASSISTANT_RUNTIME_FOLDER = 'assistant-runtime-v1'

/**
 * Entries in one of these need an owner descriptor; without the owners folder they are refused.
 */
const OWNED_FOLDERS = ['threads', 'runs', 'migrations', 'provider-streams']

export interface OwnedCanvasDescriptor {
  readonly storageKind: string
  readonly canvasId: string
  readonly workflowFileName: string
  readonly storedCanvasScope: CanvasScope
}

export interface AssistantBusinessSnapshot {
  readonly businessDigest: string
  readonly value: { readonly threads: readonly { readonly messageCount: number; readonly runIds: readonly string[] }[] }
}

/** The assistant's stores, as far as a move needs them. Without them a canvas with assistant data is refused. */
export interface AssistantDataPort {
  readonly exactDescriptor: (value: unknown) => OwnedCanvasDescriptor
  readonly businessSnapshot: (
    runtimeFolder: string,
    scope: CanvasScope,
    options: { readonly requireTerminal: boolean },
  ) => Promise<AssistantBusinessSnapshot>
  readonly createAssistantProviderStreamJournal: (options: { readonly rootDirectory: string }) => {
    readonly read: (header: UnknownRecord) => { readonly status: string }
  }
}

export interface BusinessOptions {
  /**
   * False when left out. It is passed on to the snapshot unchanged.
   */
  readonly requireTerminal?: boolean
  readonly assistantData?: AssistantDataPort
}

type Canvas = Pick<ManagedCanvasRecord, 'canvasId' | 'rootPath' | 'workflowFileName'>

/**
 * A name is 64 lowercase hex digits and the ending, so the same digits in capitals count as an
 * unknown entry.
 */
const OWNER_FILES = {
  pattern: /^[0-9a-f]{64}\.json$/,
  fault: 'DESCRIPTOR_INVALID',
  unknownEntry: 'assistant owner directory contains an unknown entry',
  notOrdinary: 'assistant owner descriptor is not an ordinary file',
} as const
const PROVIDER_FILES = {
  pattern: /^[0-9a-f]{64}\.jsonl$/,
  fault: 'PROVIDER_INVALID',
  unknownEntry: 'provider journal directory contains an unknown entry',
  notOrdinary: 'provider journal is not an ordinary file',
} as const

/**
 * Reads a whole folder or fails: one entry that breaks the rule stops the reading, and nothing is
 * skipped as unreadable.
 */
function readFiles(folder: string, rule: typeof OWNER_FILES | typeof PROVIDER_FILES) {
  // Names that isOwnName turns down are passed over before the rule is applied, so they raise no
  // fault.
  const entries = entriesByName(ordinaryFolder(folder)).filter(({ name }) => isOwnName(name))
  return entries.map((entry) => {
    // A folder with a fitting name fails here as well, because both the type and the name have to
    // match.
    ensure(entry.isFile() && rule.pattern.test(entry.name), rule.fault, rule.unknownEntry)
    const path = join(folder, entry.name)
    // Checked just before reading: a file with a second hard link could be changed through a path
    // outside this folder.
    ensure(isSingleLinkFile(linkStatus(path)), rule.fault, rule.notOrdinary)
    return { fileName: entry.name, bytes: readFileSync(path) }
  })
}

export function readPersonalCanvasAssistantDescriptors(
  runtimeFolder: string,
  canvas: Canvas,
  assistantData?: AssistantDataPort,
): OwnedCanvasDescriptor[] {
  // No owners folder is fine for a canvas without assistant data, and the answer is then an empty
  // list. With data beside it the same state is a fault, since nobody could say whose data it is.
  const owners = join(runtimeFolder, 'owners')
  if (!isPresent(owners)) {
    const hasData = OWNED_FOLDERS.some((name) => hasEntries(join(runtimeFolder, name)))
    ensure(!hasData, 'DESCRIPTOR_MISSING', 'assistant data has no owner descriptor')
    return []
  }
  return readFiles(owners, OWNER_FILES).map(({ bytes }) => {
    // Asked for each file and not at the start, so an empty owners folder needs no port.
    ensure(assistantData, 'DESCRIPTOR_INVALID', 'assistant owner descriptor has no reader')
    const descriptor = assistantData.exactDescriptor(JSON.parse(bytes.toString()))
    const { storageKind, canvasId, workflowFileName } = descriptor
    // All three must agree. A descriptor with the right canvasId but another workflow file name is
    // refused too.
    ensure(
      storageKind === 'personal' && canvasId === canvas.canvasId && workflowFileName === canvas.workflowFileName,
      'DESCRIPTOR_SCOPE',
      'assistant owner does not match its personal Canvas',
    )
    return descriptor
  })
}

function readProviderJournals(runtimeFolder: string, scopeDigests: readonly string[], port?: AssistantDataPort) {
  const rootDirectory = join(runtimeFolder, 'provider-streams')
  if (!isPresent(rootDirectory)) return []
  // Without a port there is no reader, so the status below is undefined and the first journal is
  // refused; an empty folder still passes.
  const journals = port?.createAssistantProviderStreamJournal({ rootDirectory })
  return readFiles(rootDirectory, PROVIDER_FILES).map(({ fileName, bytes }) => {
    // Only the first line is the header. From '{"a":1}' and '{"b":2}' on two lines, just '{"a":1}'
    // is parsed. A line that cannot be parsed becomes null and is reported as a damaged header
    // instead of a raw syntax error.
    const header = orNull(() => asRecord(JSON.parse(bytes.toString().split('\n', 1)[0]!)))
    ensure(header, 'PROVIDER_INVALID', 'provider journal header is damaged')
    const { providerRunId, requestId, scope } = header
    // Compared by digest, so a journal belongs here only if its scope equals that of an owner
    // already accepted.
    const isOwned = scopeDigests.includes(scopeDigest(canvasScope(scope)))
    ensure(isOwned, 'PROVIDER_SCOPE', 'provider journal crossed a Canvas owner')
    const status = journals?.read({ providerRunId, requestId, scope }).status
    ensure(status === 'ok', 'PROVIDER_INVALID', 'provider journal cannot be reopened')
    // The size is counted in bytes, not in characters of the decoded text.
    return { fileName, byteLength: bytes.length }
  })
}

/**
 * Adds up over the threads: two threads with 3 and 4 messages and with 1 and 2 runs give 7
 * messages, 3 runs and 2 threads. No threads give zeros.
 */
function assistantEntry(descriptor: OwnedCanvasDescriptor, { businessDigest, value }: AssistantBusinessSnapshot) {
  return {
    businessDigest,
    canvasScopeDigest: scopeDigest(descriptor.storedCanvasScope),
    messageCount: value.threads.reduce((sum, thread) => sum + thread.messageCount, 0),
    runCount: value.threads.reduce((sum, thread) => sum + thread.runIds.length, 0),
    threadCount: value.threads.length,
    workflowFileName: descriptor.workflowFileName,
  }
}

export async function readAssistantBusiness(
  canvas: Canvas,
  { assistantData, requireTerminal = false }: BusinessOptions,
) {
  const runtimeFolder = join(canvas.rootPath, METADATA_FOLDER, ASSISTANT_RUNTIME_FOLDER)
  const assistants: ReturnType<typeof assistantEntry>[] = []
  if (!isPresent(runtimeFolder)) return { assistants, providers: [] }
  for (const owner of readPersonalCanvasAssistantDescriptors(ordinaryFolder(runtimeFolder), canvas, assistantData)) {
    // The port is certain to exist here: the reader above returns a descriptor only after it has
    // insisted on one.
    const snapshot = await assistantData!.businessSnapshot(runtimeFolder, owner.storedCanvasScope, { requireTerminal })
    assistants.push(assistantEntry(owner, snapshot))
  }
  // With no assistants this list is empty, so any provider journal that is found is refused as
  // belonging to somebody else.
  const scopeDigests = assistants.map(({ canvasScopeDigest }) => canvasScopeDigest)
  return { assistants, providers: readProviderJournals(runtimeFolder, scopeDigests, assistantData) }
}
