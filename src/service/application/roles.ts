/**
 * Holds the assistant's roles and their skills as plain data that can be sent as JSON. `skill`
 * takes what differs between skills and gives each the same `outputContract` and `riskLevel`, so a
 * change there reaches them all. Its last two arguments are both lists of strings, keywords before
 * instructions, and swapping them would still compile.
 */
function skill(skillId: string, title: string, summary: string, triggerKeywords: string[], instructionLines: string[]) {
  const outputContract = { triggerKeywordsAreHints: true, noUnconfirmedProduction: true }
  return { skillId, title, summary, triggerKeywords, instructionLines, outputContract, riskLevel: 'low' }
}

/**
 * Clients receive the roles in this order. Only the first has `kind`, so code that reads it must
 * allow for its absence.
 */
export const ASSISTANT_ROLES = [
  {
    roleId: 'director',
    title: '导演',
    kind: 'lead',
    summary: '把一个想法整理成可以执行的制作计划，并安排各个环节的先后。',
    skills: [
      skill(
        'director-production-plan',
        '制作计划',
        '明确主题、受众与篇幅，列出从剧本到成片的步骤。',
        ['计划', '策划'],
        ['先确认主题、受众和时长。', '按剧本、分镜、画面、声音的顺序给出步骤。'],
      ),
    ],
  },
  {
    roleId: 'screenwriter',
    title: '编剧',
    summary: '写故事梗概、人物小传和分场剧本。',
    skills: [
      skill(
        'story-outline',
        '故事梗概',
        '用起承转合写出故事的骨架。',
        ['故事', '梗概', '大纲'],
        ['写清主角想要什么，以及是什么挡住了他。'],
      ),
      skill(
        'scene-script',
        '分场剧本',
        '把梗概展开为带对白的场次。',
        ['剧本', '对白'],
        ['每场注明地点、时间和出场人物。'],
      ),
    ],
  },
  {
    roleId: 'storyboard-artist',
    title: '分镜师',
    summary: '把剧本拆成镜头，并为每个镜头写出画面提示词。',
    skills: [
      skill(
        'shot-list',
        '镜头表',
        '逐镜列出景别、运镜、画面内容和时长。',
        ['分镜', '镜头'],
        ['一个镜头只表达一个动作。', '相邻镜头的景别要有变化。'],
      ),
    ],
  },
]
