/*
 * Builds the page that lists skills by role and lets the user star them. Two stored texts drive
 * it: one holds display mode and scope, the other the favourite ids. Both are parsed again on each
 * render, so the text is the single source of state and a change is made by storing a new one. The
 * scope decides which skills are listed, and sections are then made from the roles that remain, so
 * a role without listed skills has none.
 */
import { Sparkles, Star } from 'lucide-react'
import { orNull } from '#shared/kit/records.ts'
import type { SquareSkill } from '#shared/bridge/squares.ts'
import { asList, asRecord, choiceOr, unique } from '#shared/kit/values.ts'
import { SquareLayout, type SquareProps, SquareSection, startSquare, usePreference } from '../square.tsx'
import { IconButton } from '#pages/ui/button.tsx'
import { Segmented } from '#pages/ui/field.tsx'
import { EmptyState } from '#pages/ui/notice.tsx'
import './skill.css'

const SCOPES = [
  { value: 'store', label: '全部技能' },
  { value: 'mine', label: '我的收藏' },
]
const MODES = [
  { value: 'list', label: '列表' },
  { value: 'focus', label: '详情' },
]

/**
 * The keys are the values of `scope`, which indexes this directly, so a further scope needs an
 * entry here too.
 */
const EMPTY_STATES = {
  store: { icon: Sparkles, title: '还没有可用的技能', hint: '服务开放技能后，刷新即可看到。' },
  mine: { icon: Star, title: '还没有收藏的技能', hint: '在“全部技能”中点星标，常用的技能就会留在这里。' },
}

/**
 * Stored text may not be JSON, so the result stays `unknown` until `asRecord`, `asList` and
 * `choiceOr` have narrowed it.
 */
const parsed = (json: string): unknown => orNull((): unknown => JSON.parse(json))

function SkillSquare({ content, tell }: SquareProps<SquareSkill>) {
  const [storedView, storeView] = usePreference('skill-store:ui', '{}', tell)
  const [storedFavourites, storeFavourites] = usePreference('skill-store:favs', '[]', tell)
  const view = asRecord(parsed(storedView))
  // Each field is checked on its own, so an unknown mode falls back to the list without losing a
  // valid scope.
  const [mode, scope] = [
    choiceOr(view.mode, ['list', 'focus'], 'list'),
    choiceOr(view.scope, ['store', 'mine'], 'store'),
  ]
  const favourites = asList(parsed(storedFavourites))
  const skills = content.items.filter(({ id }) => scope === 'store' || favourites.includes(id))

  // Mode and scope share one text, so both are written each time, with the change laid over the
  // current values. From list and store, `{ mode: 'focus' }` stores
  // `{"mode":"focus","scope":"store"}`. The bootstrap checks the same two keys when it adopts this
  // preference.
  const setView = (change: object) => storeView(JSON.stringify({ mode, scope, ...change }))
  // Keeps ids in the order they were starred: toggling `a` in `["a","b"]` stores `["b"]`, and
  // toggling it again stores `["b","a"]`. Ids without a skill in the current content stay stored.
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
  return (
    <SquareLayout content={content} tell={tell} controls={controls}>
      {skills.length === 0 && <EmptyState {...EMPTY_STATES[scope]} />}
      {unique(skills.map(({ role }) => role)).map((role) => (
        <SquareSection key={role} title={role}>
          <div className="square-cards" data-mode={mode}>
            {skills
              .filter((skill) => skill.role === role)
              .map(({ id, title, summary, triggerKeywords }) => (
                <article key={id} className="square-card skill-card" aria-label={title}>
                  <header>
                    <h3>{title}</h3>
                    <IconButton
                      icon={Star}
                      label="收藏"
                      size="small"
                      aria-pressed={favourites.includes(id)}
                      onClick={() => toggle(id)}
                    />
                  </header>
                  <p>{summary}</p>
                  {mode === 'focus' && triggerKeywords.length > 0 && (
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
        </SquareSection>
      ))}
    </SquareLayout>
  )
}

void startSquare('skill', SkillSquare)
