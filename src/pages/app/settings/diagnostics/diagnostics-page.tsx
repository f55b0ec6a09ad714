/*
 * Puts together the diagnostics page from a feedback entry, the export of canvas and generation
 * records, and a developer group that appears only with the account's permission. The feedback
 * group owns the draft and lends it to the dialog, which hands back a finished sentence after an
 * export. The records group turns a good answer into a sentence itself; a failed one is thrown by
 * `exported` inside `run` and shown as its error.
 */
import { useState } from 'react'
import { cloudHasDeveloperPermission } from '#shared/models/cloud/cloud-settings.ts'
import { Button } from '#pages/ui/button.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../../app-context.ts'
import { useWork } from '../../state/use-work.ts'
import { exportCanvasDiagnostics } from './canvas-diagnostics.ts'
import { DeveloperDiagnostics } from './developer-diagnostics.tsx'
import { EMPTY_FEEDBACK, FeedbackDialog, ServiceIdsConsent } from './feedback-dialog.tsx'
import { archiveSentence, exported } from './sentences.ts'

export function DiagnosticsPage() {
  const { settings } = useApp()
  const { cloud } = useStore(settings)
  return (
    <div className="settings-page">
      <h4>反馈</h4>
      <FeedbackGroup />
      <h4>诊断记录</h4>
      <RecordsGroup />
      {cloudHasDeveloperPermission(cloud) && (
        <>
          <h4>开发者</h4>
          <DeveloperDiagnostics />
        </>
      )}
    </div>
  )
}

function FeedbackGroup() {
  const [isOpen, setIsOpen] = useState(false)
  // It outlives the dialog, so that nobody has to write twice.
  const [draft, setDraft] = useState(EMPTY_FEEDBACK)
  const [outcome, setOutcome] = useState('')

  // Runs only after an export went through, which is why the draft is emptied here and not in
  // `onClose`: cancelling keeps the text for the next opening.
  function finish(sentence: string) {
    setOutcome(sentence)
    setDraft(EMPTY_FEEDBACK)
    setIsOpen(false)
  }

  return (
    <div className="settings-group">
      <ListRow title="反馈问题" description="把遇到的问题写成一个反馈包，交给技术支持。">
        <Button onClick={() => setIsOpen(true)}>填写反馈</Button>
      </ListRow>
      {outcome && <Notice tone="success">{outcome}</Notice>}
      {isOpen && (
        <FeedbackDialog draft={draft} onChange={setDraft} onExported={finish} onClose={() => setIsOpen(false)} />
      )}
    </div>
  )
}

function RecordsGroup() {
  const app = useApp()
  const { shown } = useStore(app.stage)
  // Forgotten when the page is left, so consent is asked for again. The canvas export works
  // without it; the generation export stays disabled until it is given.
  const [includesIds, setIncludesIds] = useState(false)
  const [outcome, setOutcome] = useState('')
  const { busy, error, run } = useWork('导出没有完成，请重试。')
  // Without consent the canvas export gets an empty object instead, so a refusal is sent as a
  // missing field and not as `false`.
  const consent = { includeServiceCorrelations: true } as const

  const start = (work: () => Promise<Parameters<typeof archiveSentence>[0]>) => {
    setOutcome('')
    // The answer is awaited before the outcome is set, so work that throws leaves no success
    // sentence beside the error.
    run(async () => setOutcome(archiveSentence(await work())))
  }

  return (
    <div className="settings-group">
      <ServiceIdsConsent value={includesIds} disabled={busy} onChange={setIncludesIds} />
      <ListRow
        title="画布诊断"
        description={shown ? '当前画布的生成与助手记录，不含内容、标题和路径。' : '打开画布后才能导出。'}
      >
        <Button
          disabled={busy || !shown}
          onClick={() => start(async () => exported(await exportCanvasDiagnostics(app, includesIds ? consent : {})))}
        >
          导出画布诊断
        </Button>
      </ListRow>
      <ListRow title="生成诊断" description="最近的图片、视频和音频生成记录，需要同意包含云端任务编号。">
        <Button
          disabled={busy || !includesIds}
          onClick={() => start(async () => exported(await app.bridge.exportGenerationDiagnostics(consent)))}
        >
          导出生成诊断
        </Button>
      </ListRow>
      {outcome && <Notice tone="success">{outcome}</Notice>}
      {error && <Notice tone="failure">{error}</Notice>}
    </div>
  )
}
