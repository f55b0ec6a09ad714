/*
 * Shows a confirmation dialog for a decision about a generation that costs points, with wording
 * picked by `kind`. It keeps no state: both buttons only call back, and the parent decides what
 * follows.
 */
import { Button } from '#pages/ui/button.tsx'
import { CanvasOperationDialog } from '../frame/canvas-operation-dialog.tsx'

/**
 * The keys are also the type `RunQuestionKind`, so a new entry here is at once a valid `kind`.
 */
const QUESTIONS = {
  'buy-again': {
    title: '再次付费生成？',
    text: '上次提交没有收到答复，点数可能已经扣除。请先到“账号与账单”核对。继续会提交一次新的生成，并再次扣除点数。',
    confirm: '再次付费生成',
  },
  'give-up': {
    title: '放弃上次的结果？',
    text: '放弃后不能再取回这次结果，已经扣除的点数不会因此退回。之后重新生成会再次计费。',
    confirm: '放弃结果',
  },
}

export type RunQuestionKind = keyof typeof QUESTIONS

export interface RunQuestionProps {
  readonly kind: RunQuestionKind
  readonly onClose: () => void
  readonly onConfirm: () => void
}

/** Asks before points may be spent twice, or a paid result is left behind. */
export function RunQuestion({ kind, onClose, onConfirm }: RunQuestionProps) {
  const { title, text, confirm } = QUESTIONS[kind]
  const actions = (
    <>
      <Button data-autofocus onClick={onClose}>
        取消
      </Button>
      <Button
        variant="danger"
        onClick={() => {
          // Closing comes first, so that state set by `onConfirm` is not wiped by the parent's
          // `onClose`.
          onClose()
          onConfirm()
        }}
      >
        {confirm}
      </Button>
    </>
  )
  return (
    <CanvasOperationDialog title={title} onClose={onClose} actions={actions}>
      <p>{text}</p>
    </CanvasOperationDialog>
  )
}
