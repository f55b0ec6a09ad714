/*
 * Tests the registry from outside, with whole canvas files. `payloadOf`, `oneNode` and
 * `withLedger` build a payload, `exported` sends it through the raw check with the real action
 * validators, and `refusalOf` turns the outcome into a string. The first group looks at what the
 * copy keeps and loses, the second at the message and path of each refusal; the rest covers file
 * references, ownership keys, sizes and the action catalogue. Private values are planted with the
 * words `secret` and `sender`, so that one search of the copy finds a leak.
 */
import { describe, expect, it } from 'vitest'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import { readStoredCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { testAsset, testDraft, testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import { createTranscriptRecord } from '#shared/canvas/derived/transcript-identity.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import { createPortableControlledActionValidators, portableControlledActionValidators } from './controlled-actions.ts'
import { mapFileReferences } from './file-references.ts'
import {
  assertNoUnknownOwnershipKeys,
  validateAndCloneWorkflowPayload,
  validateDescriptorFixture,
  validateRawAndCloneWorkflowPayloadWithReferences,
} from './portable-canvas-schema-registry.ts'

/** What the tests read and change of a canvas file. */
interface StoredCanvas {
  readonly draft: {
    readonly agentChatMessages?: unknown
    readonly agentProjectSessions?: unknown
    readonly v2Canvas: {
      readonly nodes: { readonly data: Record<string, unknown> }[]
      groups: unknown[]
      assistantTaskLedger: unknown
    }
  }
}

/**
 * The round trip drops undefined members and detaches the result from the test objects, so a test
 * may write to its payload without touching `picture` or `transcript`.
 */
const stored = (value: unknown) => JSON.parse(JSON.stringify(value)) as StoredCanvas

/**
 * `fields` is spread last and can replace any part of the draft. The project folder holds the word
 * `sender`, which must be gone after the export.
 */
const payloadOf = (draft: Partial<CanvasDraft>, fields: object = {}) =>
  stored({
    version: 1,
    workflow: { id: 'w', title: '画布', fileName: 'w.kelpflow.json', updatedAt: 1 },
    draft: { nodes: [], edges: [], projectRoot: '/home/sender/短片', v2Canvas: testDraft(draft), ...fields },
  })

const exported = (payload: unknown) =>
  validateRawAndCloneWorkflowPayloadWithReferences(payload, portableControlledActionValidators)

/**
 * Returns `accepted` when nothing is thrown, so that one string comparison serves both outcomes.
 */
const refusalOf = (run: () => unknown): string => {
  try {
    run()
  } catch (error) {
    return (error as Error).message
  }
  return 'accepted'
}

const transcript = createTranscriptRecord('audio', 'attempt-1', 'cloud-task-secret')
/**
 * Three members carry the word `secret` and must not travel. The two paths do travel: the one to
 * the picture is a required reference, the thumbnail an optional one.
 */
const picture = testAsset('picture', 'image', {
  cloudUrl: 'https://cloud.example/secret',
  cloudMediaOriginJson: '{"account":"secret"}',
  asyncTaskId: 'cloud-task-secret',
  thumbnailPath: '/media/picture-small.png',
})

/**
 * The order matters to the first test: it groups the first two nodes, reads the image node at
 * index 4 and expects the references in the order of the nodes.
 */
function everyKind(): CanvasDraftNode[] {
  // A task id beside a terminal `runStatus` is allowed and merely removed; without that status the
  // same id refuses the canvas, as a case further down shows.
  const finishedRun = {
    runStatus: 'done',
    runAsyncTaskId: 'cloud-task-secret',
    runResultPolicy: 'media-result-v1',
    runModelTitle: '模型',
    routeLineName: 'secret',
  } as const
  // The image node sets `runResultPolicy` back to undefined, which the JSON round trip removes, so
  // the registry never sees that key there.
  return [
    testNode('material', 'material', {
      data: {
        extensionSource: {
          resultId: '11111111-1111-4111-8111-111111111111',
          extensionId: 'tessary.image-editor',
          extensionVersion: '1.0.0',
          documentVersion: 1,
          sourceNodeId: 'image',
          baseImagePath: '/media/base.png',
          baseImageSha256: 'a'.repeat(64),
          documentPath: '/media/layers.json',
          documentSha256: 'b'.repeat(64),
        },
      },
    }),
    testNode('document', 'document'),
    testNode('text', 'text', { data: { transcriptionSource: transcript } }),
    testNode('table', 'table'),
    testNode('image', 'image', {
      data: { ...finishedRun, runResultPolicy: undefined, generatedAsset: picture, generatedAssets: [picture] },
    }),
    testNode('video', 'video', { data: { runStatus: 'error', runProgress: 1 } }),
    testNode('audio', 'audio', { data: { transcriptionResult: transcript } }),
  ]
}

describe('a canvas that travels', () => {
  it('is read again without losing a node, and holds nothing of its sender', () => {
    const nodes = everyKind()
    const groups = [testGroup('group', nodes.slice(0, 2))]
    const payload = payloadOf({ nodes, groups, edges: [testEdge('image', 'video')] })
    const { clone, references } = exported(payload)
    // The positive counterpart follows below, since an empty copy would pass this line as well.
    expect(JSON.stringify(clone)).not.toMatch(/secret|sender/)

    // The copy has to pass a second validation and come out equal, so exporting what was exported
    // changes nothing.
    const travelled = validateAndCloneWorkflowPayload(stored(clone)) as unknown as StoredCanvas
    expect(travelled).toEqual(stored(clone))
    // Reads the copy with the reader for stored drafts: a copy that satisfies the tables but that
    // this reader refuses would fail here.
    const { draft, refusedNodes } = readStoredCanvasDraft(travelled.draft.v2Canvas)
    expect(refusedNodes).toEqual([])
    expect(draft.nodes.map(({ id }) => id)).toEqual(nodes.map(({ id }) => id))
    expect(draft.edges).toHaveLength(1)
    expect(draft.groups).toHaveLength(1)
    // The model title stays although the route name of the same run is gone.
    expect(draft.nodes[4]!.data).toMatchObject({
      runModelTitle: '模型',
      generatedAsset: { path: '/media/picture.png' },
    })

    // Reads through `object`, the record of the copy, so this shows what the copy holds and not
    // what the input held.
    const fileOf = ({ object, key }: (typeof references)[number]) => object[key]
    // References come in the order of the walk. The picture appears twice because the image node
    // names it in `generatedAsset` and again in `generatedAssets`.
    expect(references.filter(({ definition }) => definition.required).map(fileOf)).toEqual([
      '/media/material.png',
      '',
      '/media/picture.png',
      '/media/picture.png',
    ])
    // Both files belong to `extensionSource` of the material node, the one record here that
    // travels whole or not at all.
    expect(references.filter(({ wholeRecord }) => wholeRecord).map(fileOf)).toEqual([
      '/media/base.png',
      '/media/layers.json',
    ])
  })

  it('keeps the older conversations of its file', () => {
    // An undeclared key, put on the message and on the thread alike. Their open tables let it
    // pass, and the copy has to lack it.
    const further = { attachments: [{ path: '/home/sender/a.png' }] }
    const messages = [{ id: 'm', speaker: 'user', body: '你好', createdAt: 1, streaming: false, ...further }]
    const thread = { roleId: 'general', messages, updatedAt: 1, ...further }
    const payload = payloadOf(
      {},
      { agentChatMessages: messages, agentProjectSessions: { threads: { general: thread } } },
    )
    const { draft } = stored(exported(payload).clone)
    // `streaming` is declared but belongs to a run, `attachments` is not declared; both are gone,
    // by different rules.
    expect(draft.agentChatMessages).toEqual([{ id: 'm', speaker: 'user', body: '你好', createdAt: 1 }])
    expect(draft.agentProjectSessions).toHaveProperty('threads.general.messages.length', 1)
    expect(JSON.stringify(draft)).not.toContain('sender')
  })

  it('loses the cells whose row, column or group is gone, whatever their ids are', () => {
    const table = testNode('table', 'table')
    const { rows, columns } = table.data
    const cell = (groupId: string) => ({ kind: 'group' as const, groupId })
    const members = [testNode('text', 'a'), testNode('text', 'b')]
    const payload = payloadOf({ nodes: [table, ...members], groups: [testGroup('group', members)] })
    const [row, column] = [rows[0]!.id, columns[0]!.id]
    // Written as text because `JSON.parse` makes `__proto__` an ordinary own key, while an object
    // literal would set the prototype and the row would vanish before the test begins.
    payload.draft.v2Canvas.nodes[0]!.data.cellRefs = JSON.parse(
      `{"__proto__":{"${column}":${JSON.stringify(cell('group'))}},"${row}":{"${column}":${JSON.stringify(cell('group'))},"gone":${JSON.stringify(cell('group'))}}}`,
    )
    // A function, so that each call exports the payload anew and sees the groups removed in
    // between.
    const cells = () => stored(exported(payload).clone).draft.v2Canvas.nodes[0]!.data.cellRefs
    expect(cells()).toEqual({ [row]: { [column]: cell('group') } })
    // With its group gone, the last good cell goes too, and its row does not stay behind as an
    // empty object.
    payload.draft.v2Canvas.groups = []
    expect(cells()).toEqual({})
  })
})

/**
 * The data is merged after the JSON round trip and past the types of `testNode`, so a case can
 * plant keys and values that no proper node has.
 */
const oneNode = (data: object, kind: 'image' | 'video' | 'text' = 'image') => {
  const payload = payloadOf({ nodes: [testNode(kind, 'node')] })
  Object.assign(payload.draft.v2Canvas.nodes[0]!.data, data)
  return payload
}
/**
 * `ledger` is spread last. The base is a finished ledger, so a refusal comes from what the case
 * adds.
 */
const withLedger = (ledger: object) => {
  const payload = payloadOf({})
  payload.draft.v2Canvas.assistantTaskLedger = { version: 1, updatedAt: 1, status: 'done', ...ledger }
  return payload
}
/**
 * These paths go into plain strings, for which `toMatch` looks for a substring, so `$` and `[0]`
 * need no escape. The cases with a regular expression have to escape them.
 */
const NODE = '$.draft.v2Canvas.nodes[0].data'
const LEDGER = '$.draft.v2Canvas.assistantTaskLedger'

describe('a canvas is refused', () => {
  // Each row holds a title, a payload and the expected message. Most name the exact path, so a
  // refusal for another reason does not pass by accident.
  it.each([
    ['that runs', oneNode({ runStatus: 'running' }), `PORTABLE_EXECUTION_ACTIVE at ${NODE}.runStatus`],
    [
      'whose run never ended',
      oneNode({ runAsyncTaskId: 't' }),
      `PORTABLE_EXECUTION_ACTIVE at ${NODE}: live execution controls lack a terminal runStatus`,
    ],
    [
      'with a result that is not settled',
      oneNode({ pendingGeneratedArtifact: {} }, 'video'),
      `PORTABLE_EXECUTION_ACTIVE at ${NODE}.pendingGeneratedArtifact`,
    ],
    ['with an unknown field', oneNode({ extra: 1 }), /^PORTABLE_RAW_KEY_UNKNOWN at .*\.extra: not declared by V2Basic/],
    ['with an unknown file', oneNode({ secretPath: '/etc' }), /^PORTABLE_OWNERSHIP_FIELD_UNREGISTERED at .*secretPath/],
    [
      'with a file hidden in a text',
      oneNode({ prompt: { filePath: '/etc' } }),
      `PORTABLE_OWNERSHIP_FIELD_UNREGISTERED at ${NODE}.prompt.filePath`,
    ],
    [
      'with a layout that no version can read',
      oneNode({ textLayoutRecovery: { rawJson: '{}' } }, 'text'),
      /^PORTABLE_TEXT_LAYOUT_RECOVERY_UNSUPPORTED/,
    ],
    [
      'whose assistant waits for the user',
      withLedger({ currentWorkState: { updatedAt: 1, phase: 'waiting-confirmation' } }),
      `PORTABLE_EXECUTION_ACTIVE at ${LEDGER}.currentWorkState`,
    ],
    [
      'with two receipts of one write',
      withLedger({
        executionReceipts: [1, 2].map((id) => ({ id: `r${id}`, executionKey: 'k', status: 'blocked' })),
      }),
      `PORTABLE_EXECUTION_STATE_INVALID at ${LEDGER}.executionReceipts[1].executionKey: duplicate`,
    ],
    [
      'with an action that the assistant does not know',
      withLedger({ workflowPlan: { id: 'p', steps: [{ id: 's', actionTypes: ['v2_format_disk'] }] } }),
      /^PORTABLE_EXECUTION_ACTIVE at .*actionTypes\[0\]: unknown controlled action type/,
    ],
  ])('%s', (_, payload, message) => expect(refusalOf(() => exported(payload))).toMatch(message))

  // The title reads on from the group: a canvas is refused unless its revision merely moved on
  // before the write.
  it('unless it was only looked at while the assistant changed it', () => {
    const undo = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)
    const node = testNode('text', 'node')
    const after = testDraft({ nodes: [node] })
    // No digest before and one after: the change creates the node.
    const changes = [{ kind: 'node' as const, id: 'node', beforeDigest: null, afterDigest: undo.hash('node', node)! }]
    // The receipt below repeats `action` as its proposal and `key` as its execution key, so the
    // revision is the only thing that varies between the cases.
    const intent = {
      actionId: 'action',
      executionKey: 'key',
      intentDigest: 'c'.repeat(64),
      binding: { sceneRevision: 3 },
      changes,
      undoSnapshotDigest: undo.snapshotDigest(testDraft(), after, changes),
    }
    const mutationUndo = undo.create(testDraft(), after, intent as never)
    const receiptAt = (baseRevision: number) =>
      withLedger({
        executionReceipts: [
          {
            id: 'receipt',
            proposalId: 'action',
            executionKey: 'key',
            status: 'verified',
            verifiedAt: 5,
            verification: { status: 'verified', verifiedAt: 5 },
            canvasTransaction: {
              transactionId: 't',
              executionKey: 'key',
              baseRevision,
              nextRevision: baseRevision + 1,
            },
            mutationUndo,
          },
        ],
      })
    // The undo is bound to scene revision 3. A write based on 3 fits, and so does one based on 9,
    // after further revisions; one based on 2 would precede the scene it was planned for and is
    // refused below.
    for (const base of [3, 9]) expect(refusalOf(() => exported(receiptAt(base)))).toBe('accepted')
    expect(refusalOf(() => exported(receiptAt(2)))).toMatch(/mutation undo is not bound to its receipt/)
  })
})

it('a file reference is found where the tables declare it, also in a running canvas', () => {
  const payload = oneNode({
    runStatus: 'running',
    prompt: '/media/a.png',
    generatedAsset: picture,
    extra: { path: 'x' },
  })
  const seen: string[] = []
  // The callback's answer replaces the path in the mapped payload; the exclamation mark records
  // which references are required.
  const mapped = mapFileReferences(payload, ({ reference, isRequired }) => {
    seen.push(`${isRequired ? '!' : ''}${reference}`)
    return `moved:${reference}`
  })
  // `prompt` looks like a path but is declared as text, and `extra` is not declared at all, so
  // neither is reported. Unlike the export, this mapping does not refuse a running canvas.
  expect(seen).toEqual(['!/media/picture.png', '/media/picture-small.png'])
  expect(mapped.draft.v2Canvas.nodes[0]!.data).toMatchObject({
    runStatus: 'running',
    prompt: '/media/a.png',
    extra: { path: 'x' },
  })
})

it('ownership keys have to be declared somewhere, at any depth', () => {
  // Built from the inside out, with the offending key innermost, 20,000 levels down. A search that
  // calls itself for each level would risk a stack overflow, whose message would not match.
  let deep: object = { apiToken: 1 }
  for (let depth = 0; depth < 20_000; depth += 1) deep = { a: deep }
  expect(refusalOf(() => assertNoUnknownOwnershipKeys(deep))).toMatch(/^PORTABLE_OWNERSHIP_FIELD_UNREGISTERED/)
  // `filePath` fits the ownership pattern too but is accepted, as some table declares it.
  expect(refusalOf(() => assertNoUnknownOwnershipKeys([{ filePath: '' }]))).toBe('accepted')
})

// The cases without a height fail on their width, so the missing height is not the reason. The
// expected text may be the beginning of a message, since `toContain` is used.
it.each([
  [{ width: 1.5, height: '10px' }, 'accepted'],
  [{ width: 0 }, 'PORTABLE_FIELD_TYPE_INVALID at $fixture.CanvasSize.width: expected positive finite number or'],
  [{ width: ' ' }, 'PORTABLE_FIELD_TYPE_INVALID'],
  [{ width: null }, 'PORTABLE_FIELD_NULL_INVALID at $fixture.CanvasSize.width'],
])('the size %j: %s', (size, answer) =>
  expect(refusalOf(() => validateDescriptorFixture('CanvasSize', size))).toContain(answer),
)

describe('an action of the assistant', () => {
  const { validateControlledAction } = portableControlledActionValidators
  // The refused actions each break one rule: an extra key, a missing `deltaY`, a blank node, a
  // number as a cell, a category outside its list, an unknown type. Table rows may name their
  // columns directly or under `cells`.
  it.each([
    [{ type: 'v2_arrange_canvas' }, true],
    [{ type: 'v2_arrange_canvas', extra: 1 }, false],
    [{ type: 'v2_move_node', node: 'a', deltaX: 1 }, false],
    [{ type: 'v2_move_node', node: ' ', deltaX: 1, deltaY: 0 }, false],
    [{ type: 'v2_update_table_rows', table: 't', mode: 'append', rows: [{ 镜号: '1', 画面: '' }] }, true],
    [{ type: 'v2_update_table_rows', table: 't', mode: 'append', rows: [{ cells: { 镜号: '1' }, row: '1' }] }, true],
    [{ type: 'v2_update_table_rows', table: 't', mode: 'append', rows: [{ cells: { 镜号: 1 } }] }, false],
    [{ type: 'v2_update_group_category', group: 'g', category: 'planet' }, false],
    [{ type: 'v2_format_disk' }, false],
  ])('%j is accepted: %s', (action, accepted) => expect(validateControlledAction(action)).toBe(accepted))

  it('is judged only by a sound catalogue', () => {
    // The smallest sound entry. It is accepted first, so each refusal below is due to the one
    // thing changed.
    const entry = { actionId: 'a', requiredFields: [{ name: 'x', type: 'string' }], optionalFields: [], enums: {} }
    // Returns a function, because `expect` can only catch what is thrown inside a call it makes
    // itself.
    const make = (catalog: unknown) => () =>
      createPortableControlledActionValidators({ catalog, normalizeControlledAction: (action) => action })
    expect(make([entry])).not.toThrow()
    // In order: no entry, the same action twice, an enum for an undeclared field, a repeated enum
    // value, a field both required and optional, and a field called `type`, the key that names the
    // action itself.
    for (const catalog of [
      [],
      [entry, entry],
      [{ ...entry, enums: { y: ['1'] } }],
      [{ ...entry, enums: { x: ['1', '1'] } }],
      [{ ...entry, optionalFields: entry.requiredFields }],
      [{ ...entry, requiredFields: [{ name: 'type', type: 'string' }] }],
    ]) {
      expect(make(catalog)).toThrow('PORTABLE_CONTROLLED_ACTION_CATALOG_INVALID')
    }
  })
})
