/*
 * Checks which texts isSensitiveText reports and what normalizeRoleCapabilityCatalog keeps of an
 * answer. The first group runs the filter alone, on hits, on near misses and on very long input.
 * The second passes whole answers through the normaliser, where the same filter helps to decide
 * which roles and skills stay.
 */
import { describe, expect, it } from 'vitest'
import { normalizeRoleCapabilityCatalog } from './role-capabilities.ts'
import { isSensitiveText } from './sensitive-text.ts'

describe('sensitive texts', () => {
  it.each([
    'the Price of it',
    'api - _key',
    'base  url',
    'see wss://a',
    'Bearer abcd',
    'x-eyJhbGciOi.abcde.fghij',
    'use sk-abcde',
    'AKIA0123456789AB',
    'ask Claude',
    '由豆包生成',
    '上游模型 ： 甲',
    'name-4.1',
    'name_4o',
    'name3.5',
    'at a.example.com',
    'tone: warm, unit cost = 3',
    'route: a',
  ])('finds %j', (text) => expect(isSensitiveText(text)).toBe(true))

  // Near misses: base_url has an underscore where the pattern allows only white space, SK- is in
  // the wrong case for a key, and nothing follows the colon of "cost:".
  it.each([
    'v1',
    'v2.0',
    'name-4',
    'base_url',
    'SK-abcde',
    'example.com',
    'tone: warm',
    'cost:',
    'sparkling',
    '价格合理',
  ])('passes %j', (text) => expect(isSensitiveText(text)).toBe(false))

  // A pattern that is quadratic in the length would run into the time limit of the test.
  it.each(['a', '1', ' ', 'a-', 'eyJaaaaa-', 'a.1', 'a:', 'api '])('judges a megabyte of %j', (unit) => {
    expect(isSensitiveText(`a${unit.repeat(1_000_000 / unit.length)}`)).toBe(false)
  })
})

describe('the role catalogue', () => {
  const clean = (answer: object) => normalizeRoleCapabilityCatalog(answer, 'app')

  it('fills in defaults and keeps within its bounds', () => {
    const skills = Array.from({ length: 30 }, (_, index) => ({ skillId: `s${index}`, riskLevel: 'dire' }))
    const { roles, ...catalog } = clean({
      roles: Array.from({ length: 70 }, () => ({ roleId: ' r ', kind: ' ', skills })),
    })
    expect(catalog).toEqual({
      ok: true,
      appId: 'app',
      catalogState: 'configured',
      managedRoleIds: ['r'],
      updatedAt: '1970-01-01T00:00:00.000Z',
    })
    // Equal ids are not merged among the roles, so 64 of the 70 stay, while managedRoleIds holds r
    // once.
    expect([roles.length, roles[0]?.skills.length]).toEqual([64, 24])
    expect(roles[0]).toMatchObject({ title: 'r', kind: 'specialist', version: 'v1' })
    expect(roles[0]?.skills[0]).toMatchObject({
      title: 's0',
      category: 'general',
      riskLevel: 'low',
      outputContract: {},
    })
  })

  it('drops a leaking or foreign role whole, but still lists it as managed', () => {
    // Refused in turn for a sensitive text, for an unlisted field and for a null where a text is
    // due.
    const roles = [
      { roleId: 'a', summary: 'price' },
      { roleId: 'b', vendor: 1 },
      { roleId: 'c', title: null },
    ]
    expect(clean({ roles })).toMatchObject({ roles: [], managedRoleIds: ['a', 'b', 'c'] })
    // A declared state makes the answer's own managedRoleIds count, and there are none here.
    expect(clean({ roles, catalogState: 'unconfigured' })).toMatchObject({ managedRoleIds: [] })
    expect(clean({ ok: false, error: 'upstream down' })).not.toHaveProperty('error')
  })

  // The last contract keeps to 24 entries of at most 280 characters, but 24 times 200 characters
  // of three bytes make 14,400 bytes, over the limit of 8192.
  it.each([
    { instructionLines: ['cost: 3'] },
    { triggerKeywords: ['a\nb'] },
    { outputContract: { stageGate: '字'.repeat(281) } },
    { outputContract: { unknown: true } },
    { outputContract: { modeAware: 'yes' } },
    { outputContract: { sections: Array.from({ length: 24 }, () => '字'.repeat(200)) } },
  ])('drops only the skill that breaks a rule (%#)', (fields) => {
    const { roles } = clean({ roles: [{ roleId: 'r', skills: [{ skillId: 'bad', ...fields }, { skillId: 'good' }] }] })
    expect(roles[0]?.skills.map((skill) => skill.skillId)).toEqual(['good'])
  })
})
