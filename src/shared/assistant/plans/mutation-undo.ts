/*
 * The codec builds, checks and applies the record that takes a change back. snapshotDigest comes
 * first, while planning; create later builds the same material from the same two canvases, and
 * validate refuses it if the digest in the intent differs. reference reduces a receipt with its
 * record to digests, and reverse needs such a reference to find and confirm the record again. The
 * functions work on the values passed in, keep no state, and leave the given draft unchanged.
 */
import {
  exactRecord,
  hex64,
  list,
  literal,
  matching,
  oneOf,
  refuseBare,
  safeInteger,
  text,
} from '#shared/kit/records.ts'
import { utf8Length } from '#primitives'
import { asRecord, compareTexts, isRecord, unique, type UnknownRecord } from '#shared/kit/values.ts'
import type { AssistantTaskLedger, ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft, CanvasDraftEdge, CanvasDraftGroup } from '#shared/canvas/types.ts'
import { canonicalForm } from './canonical-form.ts'
import { assertDistinct, keyOf, MUTATION_KINDS, readChange, targetId, without } from './plan-checks.ts'
import type {
  CanvasObject,
  DigestPorts,
  MutationChange,
  MutationIntent,
  MutationKind,
  MutationUndoRecord,
  MutationUndoReference,
  MutationUndoStep,
  UndoChange,
  UndoOrder,
  UndoRelation,
} from './types.ts'

// The inverse of one change of the assistant. Its facts stay in the canvas file, inside the receipt of the change; the
// runtime keeps a reference made of digests. An undo finds the record again, proves that the canvas still stands as the
// change left it, and only then puts the old objects back.

export const UNDO_RECORD_SCHEMA = 'project-mutation-undo-record-v1'
export const UNDO_REFERENCE_SCHEMA = 'assistant-mutation-undo-recovery-v1'
const SNAPSHOT_DOMAIN = 'assistant-mutation-undo-snapshot-v1'
const SOURCE_RECEIPT_DOMAIN = 'assistant-mutation-undo-source-receipt-v1'
/**
 * Measured in UTF-8 bytes of the canonical text, so a Chinese character counts as three. The same
 * limit holds for a reference and for the material of a snapshot.
 */
const MAX_RECORD_BYTES = 524_288
const MAX_CHANGES = 256
/**
 * Limits the relations and each list of ids in an order. An order names all objects of its kind,
 * so a kind with more than 1024 objects on the canvas cannot be changed with an undo record.
 */
const MAX_IDS = 1024
const ID = /^[A-Za-z0-9._:-]{1,180}$/

/**
 * The two revisions are those of the plan. The revisions of the actual commit stand in the
 * receipt's canvasTransaction and may be higher.
 */
const RECORD_KEYS = [
  'schema',
  'actionId',
  'executionKey',
  'intentDigest',
  'baseRevision',
  'nextRevision',
  'changes',
  'relations',
  'orders',
  'recordDigest',
] as const
const REFERENCE_KEYS = [
  'schema',
  'actionId',
  'receiptId',
  'sourceReceiptDigest',
  'recordDigest',
  'intentDigest',
  'baseRevision',
  'nextRevision',
  'changes',
] as const

const fail = refuseBare('ASSISTANT_MUTATION_UNDO_INVALID')

/** What the codec reads of a draft; a saved one may lack its groups or its ledger. */
export type UndoDraft = Pick<CanvasDraft, 'nodes' | 'edges'> & {
  readonly groups?: CanvasDraft['groups']
  readonly assistantTaskLedger?: Pick<AssistantTaskLedger, 'executionReceipts'> | null
}

const LIST_OF_KIND = { node: 'nodes', edge: 'edges', group: 'groups' } as const
/**
 * A list that a saved draft lacks counts as empty.
 */
export const objectsOf = (draft: UndoDraft, kind: MutationKind): readonly CanvasObject[] =>
  draft[LIST_OF_KIND[kind]] ?? []
const idsOf = (objects: readonly { readonly id: string }[]) => objects.map(({ id }) => id)

/**
 * Returns null for an object that is not there, which is how a created or removed object is
 * represented throughout. A duplicate id is refused, since either object could be meant.
 */
function fact(draft: UndoDraft, kind: MutationKind, id: string): CanvasObject | null {
  const [object, ...others] = objectsOf(draft, kind).filter((each) => each.id === id)
  return others.length > 0 ? fail() : (object ?? null)
}

/**
 * Picks the four fields by name, so the result can be compared with intent.changes and a reference
 * carries no canvas content.
 */
const withoutFacts = (changes: readonly UndoChange[]): readonly MutationChange[] =>
  changes.map(({ kind, id, beforeDigest, afterDigest }) => ({ kind, id, beforeDigest, afterDigest }))

/** Cells of a table stand for groups, also in the side of a node that is not shown. */
function refersToGroup(data: unknown, ids: ReadonlySet<string>): boolean {
  // References lie two levels deep. With cellRefs of { r: { c: { kind: 'group', groupId: 'g' } } }
  // and ids holding g, the answer is true.
  const { cellRefs, textTableMode } = asRecord(data)
  return [cellRefs, asRecord(asRecord(textTableMode).inactive).cellRefs].some((refs) =>
    Object.values(asRecord(refs)).some((cells) =>
      Object.values(asRecord(cells)).some((cell) => {
        const { kind, groupId } = asRecord(cell)
        return kind === 'group' && ids.has(groupId as string)
      }),
    ),
  )
}

export interface MutationUndoCodec {
  readonly create: (before: UndoDraft, after: UndoDraft, intent: MutationIntent) => MutationUndoRecord
  readonly validate: (record: unknown, intent?: MutationIntent) => MutationUndoRecord
  readonly reference: (receipt: ExecutionReceipt, intent?: MutationIntent) => MutationUndoReference
  readonly cleanReference: (reference: unknown) => MutationUndoReference
  readonly reverse: <Draft extends UndoDraft>(draft: Draft, step: MutationUndoStep) => Draft
  readonly readRecord: (draft: UndoDraft, step: MutationUndoStep) => MutationUndoRecord
  /** Every object that touches a changed one, as it stands now. */
  readonly relations: (draft: UndoDraft, changes: readonly (MutationChange | UndoChange)[]) => readonly UndoRelation[]
  readonly hash: (kind: MutationKind, object: object | null) => string | null
  readonly fact: (draft: UndoDraft, kind: MutationKind, id: string) => CanvasObject | null
  /** Binds an undo record before there is one: a plan carries this digest. */
  readonly snapshotDigest: (before: UndoDraft, after: UndoDraft, changes: readonly MutationChange[]) => string
}

export function createAssistantCanvasMutationUndoV1({ digest, canonical }: DigestPorts): MutationUndoCodec {
  // An absent object hashes to null, so a null digest in a change means there was no object on
  // that side. The kind is part of the domain.
  const hash = (kind: MutationKind, object: object | null) =>
    object && digest(`canvas-mutation-${kind}-v2`, canonicalForm(object, fail))

  function assertSize(value: unknown): void {
    if (utf8Length(canonical(value)) > MAX_RECORD_BYTES) fail()
  }

  // For a changed edge from a to b, the ids are the edge, a and b. The result then holds both
  // nodes, each edge at either of them and each group containing one. As whole objects are hashed,
  // a later edit of node a also blocks the undo of that edge.
  function relations(draft: UndoDraft, changes: readonly (MutationChange | UndoChange)[]): readonly UndoRelation[] {
    const ids = new Set(idsOf(changes))
    for (const change of changes) {
      // A node names no other objects. Its edges and groups are found below because they name the
      // node.
      if (change.kind === 'node') continue
      // A removed edge or group is no longer in the draft, so its ends or members come from the
      // stored object. A change without a before field adds only its own id in that case.
      const object = fact(draft, change.kind, change.id) ?? ('before' in change ? change.before : null)
      const { source, target, nodeIds = [] } = (object ?? {}) as Partial<CanvasDraftEdge & CanvasDraftGroup>
      for (const id of [source, target, ...nodeIds]) if (id !== undefined) ids.add(id)
    }
    const touches = {
      node: (object: CanvasObject) => 'data' in object && refersToGroup(object.data, ids),
      edge: (object: CanvasObject) => 'source' in object && (ids.has(object.source) || ids.has(object.target)),
      group: (object: CanvasObject) => 'nodeIds' in object && object.nodeIds.some((id) => ids.has(id)),
    }
    // Sorting by key makes the result independent of the order of the canvas lists. Order is
    // checked separately through the record's orders.
    return MUTATION_KINDS.flatMap((kind) =>
      objectsOf(draft, kind)
        .filter((object) => ids.has(object.id) || touches[kind](object))
        .map((object) => ({ kind, id: object.id, digest: hash(kind, object)! })),
    ).sort((a, b) => compareTexts(keyOf(a), keyOf(b)))
  }

  // The old objects come from the canvas before the change, the relations from the one after it,
  // because the later canvas is what an undo will find. An order is kept only for the kinds that
  // changed.
  function materialOf(before: UndoDraft, after: UndoDraft, planned: readonly MutationChange[]) {
    const changes = planned.map((change) => ({
      ...change,
      before: canonicalForm(fact(before, change.kind, change.id), fail) as UndoChange['before'],
    }))
    const orders: UndoOrder[] = unique(changes.map(({ kind }) => kind)).map((kind) => ({
      kind,
      before: idsOf(objectsOf(before, kind)),
      after: idsOf(objectsOf(after, kind)),
    }))
    return { changes, relations: relations(after, changes), orders }
  }

  // Picks just these three fields, so bare material and a complete record give the same digest.
  const snapshotOf = ({ changes, relations: related, orders }: ReturnType<typeof materialOf> | MutationUndoRecord) =>
    digest(SNAPSHOT_DOMAIN, { changes, relations: related, orders })

  // With hasFacts the changes belong to a record and carry the old objects; without it they belong
  // to a reference and hold digests only.
  function readChanges(value: unknown, hasFacts: boolean): void {
    const changes = list(
      value,
      { min: 1, max: MAX_CHANGES },
      (item) => {
        const change = hasFacts
          ? exactRecord(item, ['kind', 'id', 'beforeDigest', 'afterDigest', 'before'], fail)
          : readChange(item, fail)
        const kind = oneOf(change.kind, MUTATION_KINDS, fail)
        targetId(change.id, fail)
        for (const each of [change.beforeDigest, change.afterDigest]) if (each !== null) hex64(each, fail)
        // Equal digests mean nothing changed. This also refuses null on both sides, an object that
        // never existed.
        if (change.beforeDigest === change.afterDigest) fail()
        if (hasFacts) {
          const { before } = change as UndoChange
          if (before !== null && (!isRecord(before) || before.id !== change.id)) fail()
          // The digest is recomputed from the stored object, so the two cannot drift apart. A null
          // object requires a null digest.
          literal(change.beforeDigest, hash(kind, before), fail)
        }
        return keyOf(change)
      },
      fail,
    )
    assertDistinct(changes, fail)
  }

  // An empty list is valid: removing a node without edges or groups leaves nothing that touches
  // it.
  function readRelations(value: unknown): void {
    const related = list(
      value,
      { max: MAX_IDS },
      (item) => {
        const relation = exactRecord(item, ['kind', 'id', 'digest'], fail)
        oneOf(relation.kind, MUTATION_KINDS, fail)
        text(relation.id, { maxLength: 512 }, fail)
        hex64(relation.digest, fail)
        return keyOf(relation)
      },
      fail,
    )
    assertDistinct(related, fail)
  }

  // One entry for each kind at most. The id lists may be empty, as before the first node on a
  // blank canvas.
  function readOrders(value: unknown): void {
    const ids = (item: unknown) =>
      list(item, { max: MAX_IDS, distinct: true }, (id) => text(id, { maxLength: 512 }, fail), fail)
    const kinds = list(
      value,
      { min: 1, max: 3 },
      (item) => {
        const order = exactRecord(item, ['kind', 'before', 'after'], fail)
        ids(order.before)
        ids(order.after)
        return oneOf(order.kind, MUTATION_KINDS, fail)
      },
      fail,
    )
    assertDistinct(kinds, fail)
  }

  function readRevisions({ baseRevision, nextRevision }: UnknownRecord): void {
    literal(nextRevision, safeInteger(baseRevision, { min: 0 }, fail) + 1, fail)
  }

  // Links a record to one plan. The change list alone has no old objects, relations or orders, so
  // the snapshot digest is needed to cover those.
  function assertOfIntent(record: MutationUndoRecord, intent: MutationIntent): void {
    literal(record.actionId, intent.actionId, fail)
    literal(record.executionKey, intent.executionKey, fail)
    literal(record.intentDigest, intent.intentDigest, fail)
    literal(record.baseRevision, intent.binding.sceneRevision, fail)
    if (canonical(withoutFacts(record.changes)) !== canonical(intent.changes)) fail()
    literal(snapshotOf(record), intent.undoSnapshotDigest, fail)
  }

  // Without an intent this shows only that the record agrees with itself. The caller must then
  // link it to a change by other means, as readRecord does through the reference.
  function validate(raw: unknown, intent?: MutationIntent): MutationUndoRecord {
    // All checks below run on the canonical form, and that form is returned, not the raw input.
    const form = canonicalForm(raw, fail)
    const record = exactRecord(form, RECORD_KEYS, fail)
    assertSize(record)
    literal(record.schema, UNDO_RECORD_SCHEMA, fail)
    // recordDigest covers all the other fields, so it must be left out of its own input.
    literal(record.recordDigest, digest(UNDO_RECORD_SCHEMA, without(record, 'recordDigest')), fail)
    matching(record.actionId, ID, fail)
    matching(record.executionKey, ID, fail)
    hex64(record.intentDigest, fail)
    readChanges(record.changes, true)
    readRelations(record.relations)
    readOrders(record.orders)
    readRevisions(record)
    const valid = form as MutationUndoRecord
    if (intent) assertOfIntent(valid, intent)
    return valid
  }

  // The receipt is hashed whole, with the undo record inside it. Any later edit to it, even to a
  // summary, gives another reference and ends the undo.
  function reference(receipt: ExecutionReceipt, intent?: MutationIntent): MutationUndoReference {
    const record = validate(receipt.mutationUndo, intent)
    return Object.freeze({
      schema: UNDO_REFERENCE_SCHEMA,
      actionId: record.actionId,
      receiptId: receipt.id,
      sourceReceiptDigest: digest(SOURCE_RECEIPT_DOMAIN, canonicalForm(receipt, fail)),
      recordDigest: record.recordDigest,
      intentDigest: record.intentDigest,
      baseRevision: record.baseRevision,
      nextRevision: record.nextRevision,
      changes: withoutFacts(record.changes),
    })
  }

  function readRecord(draft: UndoDraft, { recovery, ...step }: MutationUndoStep): MutationUndoRecord {
    // A receipt that shares only the id or only the execution key is also picked up, and a second
    // match makes the search ambiguous and fails.
    const [receipt, ...others] = (draft.assistantTaskLedger?.executionReceipts ?? []).filter(
      ({ id, executionKey }) => id === recovery.receiptId || executionKey === step.executionKey,
    )
    if (!receipt || others.length > 0) return fail()
    const record = validate(receipt.mutationUndo)
    const { canvasTransaction: transaction } = receipt
    const isOfStep =
      receipt.id === recovery.receiptId &&
      receipt.proposalId === step.actionId &&
      receipt.executionKey === step.executionKey &&
      receipt.status === 'verified' &&
      record.executionKey === step.executionKey &&
      transaction?.transactionId === step.canvasTransactionId &&
      transaction.executionKey === step.executionKey &&
      // The user may have looked around between the plan and its commit, which raises the revision.
      transaction.baseRevision >= recovery.baseRevision &&
      transaction.nextRevision === transaction.baseRevision + 1
    // The reference is built anew from the receipt as it stands and must equal the stored one in
    // full, which covers the fields not compared above.
    return isOfStep && canonical(reference(receipt)) === canonical(recovery) ? record : fail()
  }

  function assertUntouched(draft: UndoDraft, record: MutationUndoRecord): void {
    for (const { kind, id, afterDigest } of record.changes)
      literal(hash(kind, fact(draft, kind, id)), afterDigest, fail)
    // Pass the record's own changes here, since they carry the old objects. For a removed edge
    // this leads to the same ends as when the record was made; otherwise the lists would differ.
    if (canonical(relations(draft, record.changes)) !== canonical(record.relations)) fail()
    for (const { kind, after } of record.orders) {
      const places = new Map(after.map((id, place) => [id, place]))
      // Ids unknown to the record are skipped, so added objects do no harm, and missing ones leave
      // no gap. For a recorded order a, b, c, the list x, a, b, c gives 0, 1, 2 and passes, while
      // a, c, b gives 0, 2, 1 and is refused.
      const current = idsOf(objectsOf(draft, kind)).flatMap((id) => places.get(id) ?? [])
      if (current.some((place, index) => index > 0 && place < current[index - 1]!)) fail()
    }
  }

  return Object.freeze<MutationUndoCodec>({
    create(before, after, intent) {
      const material = materialOf(before, after, intent.changes)
      const { sceneRevision } = intent.binding
      const body = {
        schema: UNDO_RECORD_SCHEMA,
        actionId: intent.actionId,
        executionKey: intent.executionKey,
        intentDigest: intent.intentDigest,
        baseRevision: sceneRevision,
        nextRevision: sceneRevision + 1,
        ...material,
      }
      // The new record passes the same checks as one read back, so a record that is too large or
      // does not fit the plan fails now and not at the undo.
      return validate({ ...body, recordDigest: digest(UNDO_RECORD_SCHEMA, body) }, intent)
    },
    validate,
    reference,
    // Checks form only. Whether the reference fits a receipt is decided in readRecord.
    cleanReference(raw) {
      const form = canonicalForm(raw, fail)
      const record = exactRecord(form, REFERENCE_KEYS, fail)
      assertSize(record)
      literal(record.schema, UNDO_REFERENCE_SCHEMA, fail)
      matching(record.actionId, ID, fail)
      matching(record.receiptId, ID, fail)
      for (const key of ['sourceReceiptDigest', 'recordDigest', 'intentDigest'] as const) hex64(record[key], fail)
      readRevisions(record)
      readChanges(record.changes, false)
      return form as MutationUndoReference
    },
    reverse(draft, step) {
      // Both this and the next call must succeed before anything is rebuilt: the first finds the
      // right record, the second shows that putting it back overwrites no later work.
      const record = readRecord(draft, step)
      assertUntouched(draft, record)
      // Only the kinds in the record are rebuilt; other lists pass through as they are. Changes
      // are filtered by kind because a node and an edge may share an id.
      const restored = Object.fromEntries(
        record.orders.map((order) => [
          LIST_OF_KIND[order.kind],
          restoreObjects(
            objectsOf(draft, order.kind),
            record.changes.filter(({ kind }) => kind === order.kind),
            order.before,
          ),
        ]),
      )
      const { groups, ...lists } = restored
      // A draft saved without groups does not gain an empty list. The rest of the draft is carried
      // over, including the ledger with the receipt of the change.
      return { ...draft, ...lists, ...((draft.groups || groups?.length) && groups && { groups }) }
    },
    readRecord,
    relations,
    hash,
    fact,
    snapshotDigest(before, after, changes) {
      for (const { id } of changes) targetId(id, fail)
      // The material is put into canonical form first because validate computes the same digest
      // from a record in that form.
      const material = canonicalForm(materialOf(before, after, changes), fail)
      assertSize(material)
      return snapshotOf(material)
    },
  })
}

/** Changed objects keep their present place; removed ones come back ahead of the next one that is still there. */
function restoreObjects(
  objects: readonly CanvasObject[],
  changes: readonly UndoChange[],
  orderBefore: readonly string[],
): readonly unknown[] {
  const beforeById = new Map(changes.map(({ id, before }) => [id, before]))
  const restored = objects.flatMap<{ readonly id: string }>((object) => {
    const before = beforeById.get(object.id)
    // undefined means the object was not part of the change and stays. null means the change
    // created it, so the empty array drops it. Otherwise the old object takes its place.
    return before === undefined ? object : (before ?? [])
  })
  const present = new Set(restored.map(({ id }) => id))
  for (const [index, id] of orderBefore.entries()) {
    const before = beforeById.get(id)
    // Objects outside the change have no entry here, so one the user deleted since then is not
    // brought back.
    if (!before || present.has(id)) continue
    const next = orderBefore.slice(index + 1).find((each) => present.has(each))
    // Take an old order of a, b, c, d where b and c were removed. From a, d, first b goes in at
    // index 1 ahead of d, then c at index 2, giving a, b, c, d. With no later neighbour left, the
    // object goes to the end.
    const place = next === undefined ? restored.length : restored.findIndex((object) => object.id === next)
    restored.splice(place, 0, before)
    present.add(id)
  }
  return restored
}
