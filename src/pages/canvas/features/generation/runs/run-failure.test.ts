/*
 * Checks which sentence runFailurePatch shows for a recoverable failure, and that the task and the
 * key stay on the node in each case.
 */
import { expect, it } from 'vitest'
import { COPY } from '#shared/models/failure-copy.ts'
import { type FailedRun, runFailurePatch } from './run-failure.ts'

/**
 * The task id alone makes the failure count as one that may have a task, so all three cases take
 * the path that keeps the identity.
 */
const RUN: FailedRun = {
  kind: 'video',
  executionKey: 'attempt',
  inputSignature: 'input',
  taskId: 'task',
  recoverOnly: false,
  inputChanged: false,
}
const DAMAGED = COPY.LOCAL_GENERATION_INTEGRITY_FAILED.message

it.each([
  ['a damaged result is named', DAMAGED, RUN, DAMAGED],
  ['any other text is not shown', 'socket hang up', RUN, '本次等待已结束'],
  ['a changed input goes first', DAMAGED, { ...RUN, inputChanged: true }, '内容或生成设置已改变'],
])('a run that can be fetched again keeps its task, and %s', (_name, error, run, sentence) => {
  expect(runFailurePatch({ ok: false, error, taskDisposition: 'recoverable' }, run)).toMatchObject({
    runAsyncTaskId: 'task',
    runExecutionKey: 'attempt',
    runMessage: expect.stringContaining(sentence),
  })
})
