/*
 * Pins how role ids resolve to current roles and which groups a list of agents fits.
 */
import { expect, it } from 'vitest'
import { compatibleRoleGroups, normalizeAgentRoleId } from './agent-roles.ts'

it('maps retired and unknown roles to current ones', () => {
  expect(['storyboard', 'editor', 'art', 'pilot', undefined].map(normalizeAgentRoleId)).toEqual([
    'writer',
    'camera',
    'art',
    'director',
    'director',
  ])
  // An empty list names no director-side role, so it ends in the general group alone.
  expect([['audio', 'writer'], ['camera'], []].map(compatibleRoleGroups)).toEqual([
    ['director', 'general'],
    ['director'],
    ['general'],
  ])
})
