/*
 * Pins the canonical text and the input it refuses, then which values count as validated and may
 * be shared or cached, and last the snapshots and scope digests built on them. Exact texts and
 * hashes are compared because stored digests depend on every byte.
 */
import { expect, it } from 'vitest'
import {
  canonicalJson,
  deepFreeze,
  digest,
  frozenJsonClone,
  freezeParsedJson,
  sameJson,
  snapshotExact,
} from './canonical-json.ts'
import { canvasScope, runScope, scopeDigest, threadScope } from './runtime-scopes.ts'

/**
 * A list that holds itself; without the check of the path, encoding it would recurse until the
 * stack ran out.
 */
const cyclic: unknown[] = []
cyclic.push(cyclic)
const CANVAS = { workspaceId: 'w1', projectId: 'p1', canvasId: 'c1', workflowScopeKey: 'k1' }

it('writes the stored byte form', () => {
  // Used twice below: a repeated value is no cycle, as only the ancestors of a value are compared
  // with it.
  const shared = Object.freeze({ x: null })
  // Keys sort as text, so 10 comes before 9, and -0 is written as 0. U+2028 stays as it is, while
  // the control character and the lone surrogate are escaped.
  expect(canonicalJson({ b: [-0, 1e21, 1e-6, 1e-7], a: '/\u2028\u001f\ud800', 10: shared, 9: shared })).toBe(
    '{"10":{"x":null},"9":{"x":null},"a":"/\u2028\\u001f\\ud800","b":[0,1e+21,0.000001,1e-7]}',
  )
  expect(() => digest(' ', 1)).toThrow('digest domain is required')
})

it.each<[string, unknown]>([
  ['numbers must be finite', [NaN]],
  ['unsupported value type undefined', { a: undefined }],
  ['proxy values are forbidden', { a: new Proxy({}, {}) }],
  ['cyclic values are forbidden', cyclic],
  ['sparse arrays or array metadata are forbidden', Object.assign([1], { extra: 1 })],
  ['sparse arrays or array metadata are forbidden', Object.assign([], { 1: 1 })],
  ['record contains a forbidden key', JSON.parse('{"__proto__":1}')],
  ['record must use Object.prototype', new Date(0)],
  ['record.a must be an enumerable data property', Object.defineProperty({}, 'a', { enumerable: true, get: () => 1 })],
])('refuses to encode or copy: %s', (text, value) => {
  // Encoding and copying check their input on separate paths, which must refuse with the same
  // text.
  for (const operation of [canonicalJson, frozenJsonClone]) {
    expect(() => operation(value)).toThrow(`ASSISTANT_RUNTIME_FILE_RECORD_INVALID: ${text}`)
  }
})

it('trusts only what is frozen all the way down', () => {
  const inner = { count: 1 }
  // Frozen on the outside only. Had its text been cached, the change to inner below would go
  // unnoticed.
  const outer = Object.freeze({ inner })
  canonicalJson(outer)
  const copy = frozenJsonClone(outer)
  inner.count = 2
  expect([canonicalJson(outer), canonicalJson(copy)]).toEqual(['{"inner":{"count":2}}', '{"inner":{"count":1}}'])
  // A copy that was validated before is shared and not copied again.
  expect(frozenJsonClone([copy])[0]).toBe(copy)
  expect(Object.isFrozen(deepFreeze(outer).inner)).toBe(true)
})

it.each<[unknown, unknown, boolean]>([
  [{ a: [1, { b: null }], c: 0 }, { c: -0, a: [1, { b: null }] }, true],
  [{ a: null }, { b: null }, false],
  [{ a: 1 }, { a: 1, b: 1 }, false],
  [{ 0: 1 }, [1], false],
  [[], {}, false],
])('compares %j with %j, with and without their texts', (left, right, isSame) => {
  // Plain values are compared by their texts, frozen clones member by member; both ways must
  // agree.
  expect([sameJson(left, right), sameJson(frozenJsonClone(left), frozenJsonClone(right))]).toEqual([isSame, isSame])
})

it('freezes what was parsed, and refuses what no canonical text could hold', () => {
  const parsed = freezeParsedJson(JSON.parse('{"b":[1,{"a":"x"}],"a":null}'))
  // Getting the same object back shows that parsing results are adopted as validated.
  expect(frozenJsonClone(parsed)).toBe(parsed)
  expect(canonicalJson(parsed)).toBe('{"a":null,"b":[1,{"a":"x"}]}')
  // JSON.parse turns 1e999 into Infinity and makes __proto__ an own key, so both get past the
  // parser.
  for (const text of ['[1e999]', '{"a":{"__proto__":1}}']) {
    expect(() => freezeParsedJson(JSON.parse(text))).toThrow()
  }
})

it.each([
  [{ a: 1, b: 1, c: 1 }, 'input contains unknown keys'],
  [{ b: 1 }, 'input is missing required keys'],
  [{ a: undefined }, 'input is invalid'],
  [{ a: 'abc' }, 'input.a is too long'],
  [[], 'input must be a plain data object'],
])('refuses the snapshot of %j under the caller’s code', (value, text) => {
  // Only a is required, so b alone fails. The text abc has three code points against a limit of
  // two, and an undefined member fails later, in the copy, yet still carries OWN.
  const options = { code: 'OWN', label: 'input', requiredKeys: ['a'], maxStringCodePoints: 2 } as const
  expect(() => snapshotExact(value, ['a', 'b'], options)).toThrow(`OWN: ${text}`)
})

it('digests each kind of scope under its own domain, and never remembers a scope that can change', () => {
  const scope = { ...CANVAS, threadId: 't0' }
  // Asked once before the change: a digest remembered for this unfrozen object would come back for
  // t1 as well.
  scopeDigest(scope)
  scope.threadId = 't1'
  expect(scopeDigest(CANVAS)).toBe('96cfceae449011962548c661a6af7f5c6c8136bb882922ca027c80365a384a9f')
  expect(scopeDigest(scope)).toBe('e640c41a85d93b744219e746697d79191f41b6ac9d6e3b74d57121c06d714115')
  expect(() => canvasScope(threadScope(scope))).toThrow('canvas scope contains unknown keys')
  // Lengths are limited in code points: 128 emoji pass although they take 256 UTF-16 units, while
  // 129 letters are refused below.
  expect(runScope({ ...scope, runId: '🎬'.repeat(128) }).runId).toHaveLength(256)
})

it.each(['', ' c1', 'a/b', 'a\u007f', 'x'.repeat(129), 1])('refuses the identity %j in a scope', (workflowId) => {
  expect(() => canvasScope({ ...CANVAS, workflowId })).toThrow('ASSISTANT_RUNTIME_SCOPE_INVALID')
})
