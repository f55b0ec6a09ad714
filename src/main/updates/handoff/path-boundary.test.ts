import { expect, it } from 'vitest'
import { assertInstallRootOutsidePersonalCanvases } from './path-boundary.ts'

const DOCUMENTS = 'C:\\Users\\me\\Documents\\'
const CANVASES = 'C:\\Users\\me\\Documents\\TessaryCorvelune\\我的画布'

it.each([
  'C:\\Users\\me\\Documents',
  'c:/users/ME/documents/tessarycorvelune/',
  CANVASES,
  `${CANVASES}\\program`,
  'C:\\',
])('keeps updates away from the canvases when the program is in %s', (installRoot) => {
  expect(() => assertInstallRootOutsidePersonalCanvases(DOCUMENTS, installRoot)).toThrow(
    expect.objectContaining({ code: 'UPDATE_USER_DATA_BOUNDARY', message: expect.stringContaining('请先把程序') }),
  )
})

it.each([`${CANVASES}2`, 'D:\\', 'C:\\Users\\me\\AppData\\Local\\Programs\\..\\Tessary Hub\\'])(
  'lets a program in %s be updated',
  (installRoot) => {
    expect(assertInstallRootOutsidePersonalCanvases(DOCUMENTS, ` ${installRoot} `)).toEqual({
      installRoot: installRoot.replace('Programs\\..\\', '').replace(/(?<=Hub)\\$/, ''),
      personalCanvasParent: CANVASES,
    })
  },
)

it('names the folder that it cannot place', () => {
  expect(() => assertInstallRootOutsidePersonalCanvases(DOCUMENTS, 'program')).toThrow(
    '程序安装目录无法解析，已停止更新。',
  )
  expect(() => assertInstallRootOutsidePersonalCanvases('', 'C:\\program')).toThrow('系统文档目录无法解析')
})
