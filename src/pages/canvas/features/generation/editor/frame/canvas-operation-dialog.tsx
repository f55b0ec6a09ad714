/*
 * Passes its props to the shared dialog under a fixed close label and makes onClose required.
 */
import { Dialog, type DialogProps } from '#pages/ui/dialog.tsx'

type CanvasOperationDialogProps = Pick<DialogProps, 'title' | 'busy' | 'actions' | 'children'> & {
  readonly onClose: () => void
}

export function CanvasOperationDialog(props: CanvasOperationDialogProps) {
  return <Dialog {...props} closeLabel="关闭提示" />
}
