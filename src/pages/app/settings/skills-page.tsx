/*
 * Feeds the skill square with the skills of all roles as one flat list, each carrying its role's
 * title, and loads them again on any intent that reaches the page.
 */
import type { SquareSkill } from '#shared/bridge/squares.ts'
import type { App } from '../app.ts'
import { succeeded } from '../state/succeeded.ts'
import { useLoaded } from '../state/use-loaded.ts'
import { SquareFrame } from './square-frame.tsx'

async function readSkills({ bridge }: App): Promise<readonly SquareSkill[]> {
  const { roles, catalogState, error } = succeeded(await bridge.getRoleCapabilities())
  // This state fails the load only if it brings an error text; otherwise the roles are listed,
  // even if there are none.
  if (catalogState === 'unconfigured' && error) throw new Error(error)
  return roles.flatMap((role) =>
    role.skills.map(({ skillId, title, summary, triggerKeywords }) => ({
      id: skillId,
      role: role.title,
      title,
      summary,
      triggerKeywords,
    })),
  )
}

export function SkillsPage() {
  const { value: items = [], loading, error, reload } = useLoaded(readSkills, '创作广场暂时无法读取，请稍后重试。')
  return <SquareFrame kind="skill" title="创作广场" content={{ items, loading, error }} onIntent={reload} />
}
