import { readFileSync, writeFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createResourceLibrary, projectResourceLibraryPath } from './library-file.ts'

const { updateProjectResourceItem: update, readProjectResourceLibrary: read } = createResourceLibrary()

it('changes only the marks that are given, and clears one that is given empty', () => {
  const root = temporaryFolder()
  update(root, { itemId: 'a', title: '开场', titleSource: 'manual', note: '备注', tags: [' 海 ', '海', ''] })
  update(root, { itemId: 'a', contentCategory: 'scene', note: '' })
  expect(read(root).items.a).toMatchObject({ title: '开场', tags: ['海'], contentCategorySource: 'manual' })
  expect(read(root).items.a).not.toHaveProperty('note')
})

it('leaves a damaged file as it is', () => {
  const root = temporaryFolder()
  update(root, { itemId: 'a' })
  writeFileSync(projectResourceLibraryPath(root), '{"items":')
  expect(() => update(root, { itemId: 'b' })).toThrow(SyntaxError)
  expect(readFileSync(projectResourceLibraryPath(root), 'utf8')).toBe('{"items":')
})
