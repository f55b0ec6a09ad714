/*
 * Checks which addresses the main page may load: those of the service's origin, and one result
 * admitted beforehand.
 */
import { expect, it } from 'vitest'
import { createWebAccess } from './web-access.ts'

it.each([
  ['https://cloud.example/runtime/assets/a.png?token=1', true],
  ['https://cloud.example.attacker.example/a.png', false],
  ['http://cloud.example/a.png', false],
  ['https://attacker.example/opened?by=you', false],
  ['https://elsewhere.example/paid.mp4?signature=1', true],
  ['https://elsewhere.example/paid.mp4?signature=2', false],
  ['file://attacker/share/a.png', false],
])('lets the main page load %s: %s', (url, allowed) => {
  const access = createWebAccess({ readServiceAddress: () => 'https://cloud.example/api', listOwnFolders: () => ['/'] })
  // Admission covers the exact address: the same file with signature=2 stays refused, as does its
  // host otherwise.
  access.admitResult('https://elsewhere.example/paid.mp4?signature=1')
  expect(access.allows(url)).toBe(allowed)
})
