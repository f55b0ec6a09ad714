/*
 * Settles a canvas save or rename that was cut off, working from its central record, the anchor in
 * the canvas root and the canvas file itself. The repair first matches the record's id, digests
 * and path hash to the root on disk, then lets the file's digest decide between the old and the
 * new state. If the new content is in place, the marker is brought up to it from the anchor. Only
 * after the canvas reads back are the index compacted and the transaction's records removed, so a
 * failure before that leaves them for another attempt.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, asText, finiteOr, isOneOf } from '#shared/kit/values.ts'
import { managedMarkerPath } from '../../grants/identity/personal-marker.ts'
import { isSingleLinkFile, isSingleName, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { demand } from '../answers.ts'
import { writeJsonDurable } from '../journal/durable-json.ts'
import {
  anchorHolds,
  getRootAnchorPath,
  namesPath,
  readRootAnchor,
  removeTransactionRecords,
  rootPathHash,
} from '../journal/ledger.ts'
import { type ManagedCanvasLedgerRecord, type RootAnchorRecord, targetOf } from '../journal/record-shapes.ts'
import { managedCanvasTitle } from '../lifecycle/canvas-record.ts'
import { compactManagedIndex, recordFromRoot } from '../lifecycle/canvas-roots.ts'
import { MUTATION_PHASES } from '../lifecycle/mutation.ts'
import { expectedDeleteRoot, type PersonalStore } from '../store.ts'

// An interrupted save or rename is settled by the digest that the canvas file has, never by the recorded phase.

/** The root whose lease the repair needs. */
export function mutatedRoot(store: PersonalStore, record: ManagedCanvasLedgerRecord): string {
  const rootPath = expectedDeleteRoot(store, targetOf(record).canvasId)
  demand(rootPath, '画布恢复身份无效。')
  return rootPath
}

/**
 * The anchor supplies what the marker lacks when the file was replaced but the marker was not.
 * Marker fields that the anchor does not cover are kept, and the marker must already name the same
 * canvas and file.
 */
function rollMarkerForward(store: PersonalStore, rootPath: string, anchor: Partial<RootAnchorRecord>): void {
  const markerPath = managedMarkerPath(rootPath)
  const stat = linkStatusIfPresent(markerPath)
  demand(stat && isSingleLinkFile(stat), '画布保存恢复标记身份无效。')
  const marker = asRecord(JSON.parse(readFileSync(markerPath, 'utf8')))
  const isOwn = marker.canvasId === anchor.canvasId && marker.workflowFileName === anchor.workflowFileName
  demand(isOwn && marker.storageKind === 'personal', '画布保存恢复标记内容不匹配。')
  writeJsonDurable(markerPath, {
    ...marker,
    title: managedCanvasTitle(anchor.title, asText(marker.title)),
    primaryDigest: anchor.primaryDigest,
    updatedAt: finiteOr(anchor.workflowUpdatedAt, store.now()),
  })
}

/** Answers the digest that stands afterwards. */
function settleFiles(store: PersonalStore, record: ManagedCanvasLedgerRecord, rootPath: string): string {
  const { transactionId, kind } = record
  const { canvasId, previousDigest, primaryDigest } = targetOf(record)
  const anchorPath = getRootAnchorPath(rootPath, transactionId)
  demand(namesPath(record.anchorPath, anchorPath), '画布保存恢复锚点路径不匹配。')
  const stat = linkStatusIfPresent(anchorPath)
  // With no anchor there is nothing to roll forward from, so this is accepted only in the
  // marker-committed phase and only if the root already shows the new digest.
  if (!stat) {
    demand(record.phase === 'marker-committed', '画布保存恢复锚点缺失。')
    const canvas = recordFromRoot(store, rootPath)
    const isSaved = canvas.canvasId === canvasId && canvas.primaryDigest === primaryDigest
    demand(isSaved, '画布保存最终身份与中央恢复记录不匹配。')
    return canvas.primaryDigest
  }

  demand(isSingleLinkFile(stat), '画布保存恢复锚点身份无效。')
  const anchor = readRootAnchor(anchorPath)
  const fileName = asText(anchor.workflowFileName)
  demand(
    anchorHolds(anchor, { transactionId, kind, phase: 'prepared', canvasId, previousDigest, primaryDigest }) &&
      isSingleName(fileName) &&
      isOneOf(record.phase, MUTATION_PHASES),
    '画布保存恢复锚点内容不匹配。',
  )
  const { digest } = strictReadWorkflowFile(join(rootPath, fileName))
  // With previousDigest A and primaryDigest B, a file at A means the new content is not in place
  // and the marker stays as it is; B rolls the marker forward; any other digest throws.
  if (digest !== previousDigest) {
    demand(digest === primaryDigest, '画布保存恢复主文件摘要矛盾。')
    rollMarkerForward(store, rootPath, anchor)
  }
  return recordFromRoot(store, rootPath).primaryDigest
}

/** The caller holds the root's lease. Throws, and changes nothing, when records and disk contradict each other. */
export function repairPersonalMutationLedger(
  store: PersonalStore,
  record: ManagedCanvasLedgerRecord,
): ManagedCanvasLedgerRecord {
  const target = targetOf(record)
  const rootPath = expectedDeleteRoot(store, target.canvasId)
  const hasDigests = matches(target.previousDigest, HEX64_PATTERN) && matches(target.primaryDigest, HEX64_PATTERN)
  demand(rootPath && hasDigests, '画布保存恢复身份无效。')
  // The hash stands for the root's location, so for a moved canvas the record must be pointed to
  // the new place first, as pointRecordsHere does.
  demand(rootPathHash(rootPath) === record.targetPathHash, '画布保存恢复路径身份不匹配。')
  demand(linkStatusIfPresent(rootPath)?.isDirectory(), '画布保存恢复根身份无效。')
  const primaryDigest = settleFiles(store, record, rootPath)
  compactManagedIndex(store)
  removeTransactionRecords(store.userDataPath, rootPath, record.transactionId)
  return { ...record, phase: 'recovered', targetIdentity: { ...target, primaryDigest }, updatedAt: store.now() }
}
