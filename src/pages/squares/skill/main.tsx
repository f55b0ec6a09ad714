/*
 * Shows the skills under a heading for each role, with a star for favourites and a choice of scope
 * and display. What the user chooses lives as JSON text in two preferences, one for the view and
 * one for the ids of favourites. Each render parses and checks both texts, and the cards follow
 * from the result. Each change writes a whole new text built from the checked values, not from the
 * stored ones.
 */
import { Sparkles, Star } from 'lucide-react'
import { Fragment } from 'react'
import { orNull } from '../../../shared/records.ts'
import type { SquareSkill } from '../../../shared/squares.ts'
import { asList, asRecord, choiceOr, unique } from '../../../shared/values.ts'
import { SquareLayout, type SquareProps, startSquare, usePreference } from '../square.tsx'
import { IconButton } from '../../ui/button.tsx'
import { Segmented } from '../../ui/field.tsx'
import { EmptyState } from '../../ui/notice.tsx'

/**
 * The values here and in MODES are repeated in the lists given to `choiceOr` below. A new one has
 * to be added in both places, or it is not accepted when read back.
 */
const SCOPES = [
  { value: 'store', label: '全部技能' },
  { value: 'mine', label: '我的收藏' },
]
const MODES = [
  { value: 'list', label: '列表' },
  { value: 'focus', label: '详情' },
]

/**
 * `JSON.parse` throws on broken text, so it runs inside `orNull`. The result stays `unknown` and
 * has to be narrowed before use.
 */
const parsed = (json: string): unknown => orNull((): unknown => JSON.parse(json))

function SkillSquare({ content, tell }: SquareProps<SquareSkill>) {
  const [storedView, storeView] = usePreference('skill-store:ui', '{}', tell)
  const [storedFavourites, storeFavourites] = usePreference('skill-store:favs', '[]', tell)
  const view = asRecord(parsed(storedView))
  const [mode, scope] = [
    choiceOr(view.mode, ['list', 'focus'], 'list'),
    choiceOr(view.scope, ['store', 'mine'], 'store'),
  ]
  const favourites = asList(parsed(storedFavourites))
  // An id among the favourites that no skill has any more matches nothing here, but stays in the
  // stored list.
  const skills = content.items.filter(({ id }) => scope === 'store' || favourites.includes(id))

  // The change is spread last and so wins over the present value. From list and store, a change of
  // scope to `mine` stores mode `list` with scope `mine`.
  const setView = (change: object) => storeView(JSON.stringify({ mode, scope, ...change }))
  // With a and b stored, toggling a leaves b, and toggling c puts it at the end, after a and b.
  const toggle = (id: string) =>
    storeFavourites(
      JSON.stringify(favourites.includes(id) ? favourites.filter((other) => other !== id) : [...favourites, id]),
    )

  const controls = (
    <>
      <Segmented label="范围" value={scope} options={SCOPES} onChange={(next) => setView({ scope: next })} />
      <Segmented label="显示方式" value={mode} options={MODES} onChange={(next) => setView({ mode: next })} />
    </>
  )
  // The roles are taken from the skills left by the filter, so no heading is without cards.
  // Headings and cards keep to the order of the content. Trigger words are drawn only in the
  // `focus` mode.
  return (
    <SquareLayout content={content} tell={tell} controls={controls}>
      {skills.length === 0 && (
        <EmptyState icon={Sparkles} title={scope === 'store' ? '还没有可用的技能' : '还没有收藏的技能'} />
      )}
      {unique(skills.map(({ role }) => role)).map((role) => (
        <Fragment key={role}>
          <h2>{role}</h2>
          <div className="square-cards" data-mode={mode}>
            {skills
              .filter((skill) => skill.role === role)
              .map(({ id, title, summary, triggerKeywords }) => (
                <article key={id} className="square-card" aria-label={title}>
                  <header>
                    <h3 className="ui-ellipsis">{title}</h3>
                    <IconButton
                      icon={Star}
                      label="收藏"
                      size="small"
                      aria-pressed={favourites.includes(id)}
                      onClick={() => toggle(id)}
                    />
                  </header>
                  <p>{summary}</p>
                  {mode === 'focus' && (
                    <ul aria-label="触发词">
                      {triggerKeywords.map((word) => (
                        <li key={word} className="square-tag">
                          {word}
                        </li>
                      ))}
                    </ul>
                  )}
                </article>
              ))}
          </div>
        </Fragment>
      ))}
    </SquareLayout>
  )
}

void startSquare('skill', SkillSquare)
