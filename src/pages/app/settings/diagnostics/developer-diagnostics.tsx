/*
 * Shows the settings group through which a developer keeps, opens, exports and clears the records
 * of the shown canvas and of its project. The switch and the count write to the settings store at
 * once, while the buttons go through `start`, which shares one `busy` flag and ends in a success
 * sentence or an error. Canvas buttons need a shown canvas, project buttons one that is stored in
 * a project. The count field keeps its own text and hands over a number only when it is committed.
 */
import { useState } from 'react'
import { clamp } from '#shared/kit/values.ts'
import { Button } from '#pages/ui/button.tsx'
import { Switch, TextInput } from '#pages/ui/field.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../../app-context.ts'
import { succeeded } from '../../state/succeeded.ts'
import { useWork } from '../../state/use-work.ts'
import './diagnostics.css'

/**
 * Used for the field's `max` and for the clamp in `commit`. The browser lets larger numbers be
 * typed, so the clamp is what holds the limit.
 */
const MOST_RECORDS = 100

/** For accounts with developer permission. These files hold prompts. */
export function DeveloperDiagnostics() {
  const { bridge, settings, stage, developerRecords } = useApp()
  const { developerDiagnosticsEnabled, developerDiagnosticsRetainCount } = useStore(settings)
  const { shown } = useStore(stage)
  // Has a path only when the shown canvas is stored in a project. The project buttons are disabled
  // while it is falsy, so none of them calls the bridge without a root path.
  const project = shown?.identity.storageKind === 'project' ? shown.identity.rootPath : ''
  const [outcome, setOutcome] = useState('')
  const { busy, error, run } = useWork('开发者诊断没有完成，请重试。')

  // Takes the work as a function, so that no request is sent before the old outcome is cleared and
  // `run` is in charge.
  function start(work: () => Promise<{ readonly ok: boolean; readonly error?: string }>, done: string) {
    setOutcome('')
    run(async () => {
      // Must come before `setOutcome`: if it throws, the success sentence is not set and the
      // notice shows the error.
      succeeded(await work())
      setOutcome(done)
    })
  }

  /** With the canvas as it is now. */
  async function exportProject() {
    // Awaited, so that the export does not start before the snapshot is done. If it fails, nothing
    // is exported.
    await developerRecords.takeSnapshot()
    return bridge.exportProjectDiagnostics(project)
  }

  return (
    <div className="settings-group">
      <ListRow title="保留开发者记录" description="记录运行、对话和画布快照，其中包含提示词。">
        <Switch
          label="保留开发者记录"
          value={developerDiagnosticsEnabled}
          onChange={(value) => void settings.update(() => ({ developerDiagnosticsEnabled: value }))}
        />
      </ListRow>
      <ListRow title="每类保留的记录数" description="云端生成的记录总是保留最近 100 条。">
        <RecordCount
          key={developerDiagnosticsRetainCount}
          count={developerDiagnosticsRetainCount}
          onChange={(count) => void settings.update(() => ({ developerDiagnosticsRetainCount: count }))}
        />
      </ListRow>
      <ListRow title="当前画布的记录" description={shown ? undefined : '打开画布后可用。'}>
        <Button
          aria-label="打开当前画布的记录"
          disabled={busy || !shown}
          onClick={() => start(() => bridge.openCanvasDiagnostics({}), '')}
        >
          打开
        </Button>
        <Button
          aria-label="清除当前画布的记录"
          disabled={busy || !shown}
          onClick={() => start(() => bridge.clearCanvasDiagnostics({}), '当前画布的开发者记录已清除。')}
        >
          清除
        </Button>
      </ListRow>
      <ListRow title="当前项目的记录" description={project ? undefined : '打开项目中的画布后可用。'}>
        <Button
          aria-label="打开当前项目的记录"
          disabled={busy || !project}
          onClick={() => start(() => bridge.openProjectDiagnostics(project), '')}
        >
          打开
        </Button>
        <Button
          aria-label="导出当前项目的记录"
          disabled={busy || !project}
          onClick={() => start(exportProject, '项目的开发者记录已导出。')}
        >
          导出
        </Button>
        <Button
          aria-label="清除当前项目的记录"
          disabled={busy || !project}
          onClick={() => start(() => bridge.clearProjectDiagnostics(project), '项目的开发者记录已清除。')}
        >
          清除
        </Button>
      </ListRow>
      {(outcome || error) && (
        // The last of the page's groups may end below its edge.
        <div ref={(element) => element?.scrollIntoView({ block: 'nearest' })}>
          <Notice tone={error ? 'failure' : 'success'}>{error || outcome}</Notice>
        </div>
      )}
    </div>
  )
}

function RecordCount({ count, onChange }: { readonly count: number; readonly onChange: (count: number) => void }) {
  // Takes `count` only when mounted. The parent also gives the count as `key`, so a changed
  // setting mounts a fresh field with the new number.
  const [typed, setTyped] = useState(String(count))

  function commit() {
    // An empty field gives 0 and unreadable text NaN; both fall back to the present count, as does
    // a typed 0. With a count of 20, "250" becomes 100, "-3" becomes 1 and "7.6" becomes 8.
    const next = clamp(Math.round(Number(typed)) || count, 1, MOST_RECORDS)
    // Shows what was really taken, so that "250" does not stay in the field when 100 is saved.
    setTyped(String(next))
    // Leaving the field commits as well, even when nothing was typed; this test keeps that from
    // writing the settings.
    if (next !== count) onChange(next)
  }

  return (
    <TextInput
      className="settings-record-count"
      type="number"
      aria-label="每类保留的记录数"
      min={1}
      max={MOST_RECORDS}
      value={typed}
      onChange={({ target }) => setTyped(target.value)}
      onBlur={commit}
      onKeyDown={(event) => event.key === 'Enter' && commit()}
    />
  )
}
