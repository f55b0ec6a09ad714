/*
 * Follows tasks of the service through questions, stops, crashes, lost connections and damaged
 * records, with the application's real main process. A shared opening signs in and creates a
 * personal canvas; its converse function shows a canvas's conversations and adds readers for the
 * latest run and the messages. The tests script the service, add faults before sending, and wait
 * for a state of the run. Several end by asking once more, which shows that the thread was left
 * free for another task. After a relaunch converse has to be called again, on the canvas opened
 * anew.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { OPEN, CLOSE } from '#main/assistant/records/clarifications/prompt.ts'
import { testCanvas } from '#main/storage/projects/testing.ts'
import { writePicture } from '#service/media/picture.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, createPersonalCanvas, openCanvas, showConversations, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

// Tasks that the service carries out, in the real main process.

const STARTS = { method: 'POST', path: '/runtime/process-streams' }
const QUESTION = { question: '画哪一种门？', choices: ['木门', '铁门', '其他想法'] }
const STORY = '从前有一扇门，门后是一片海。'
/**
 * The story has 14 characters, so twelve of them make 168, sent as 42 pieces of 4. With 60 ms for
 * each piece the answer takes about 2.5 seconds, enough to kill the application in the middle.
 */
const SLOW = { thought: '先想想。', answer: STORY.repeat(12), pieceLength: 4, pauseMs: 60 }
/** Goes on for as long as a test of what happens meanwhile may take. */
const ENDLESS = { ...SLOW, answer: STORY.repeat(1_000) }

async function openCloudTasks() {
  // Kept as one object and handed to the tests, so that one of them can change a setting between
  // two launches.
  const env: NodeJS.ProcessEnv = { TESSARY_ASSISTANT_LOOP: 'off' }
  const app = await startHeadless({ env })
  await signIn(app)
  const canvas = await createPersonalCanvas(app)
  const title = canvas.title()

  async function converse(shown = canvas) {
    const conversation = await showConversations(app, shown)
    const { state } = conversation
    // The newest run of the thread. Before there is a thread the key is empty and the result is
    // undefined, which the waits below read as not yet.
    const run = () => state().runs[state().thread?.runIds.at(-1) ?? '']
    const messages = () => state().thread?.messages.map(({ role, body }) => `${role}: ${body}`)
    // Sends a question and returns while the answer is still being written. With pieces of 4
    // characters the limit of 8 is passed at the third piece, at 12, so the stop or kill that
    // follows meets a task in progress.
    async function begin(question: string) {
      app.page.assistant.sending.type(question)
      await app.page.assistant.sending.send()
      const answer = () => run()?.items.find(({ kind }) => kind === 'final-answer')?.content
      await until('the beginning of the answer', () => (answer()?.length ?? 0) > 8)
    }
    return { ...conversation, run, messages, begin }
  }
  return { app, env, title, converse, rootPath: canvas.identity.rootPath }
}

describe('a task that the service carries out', () => {
  it('asks its question, and goes on with the answer', async () => {
    const { app, converse } = await openCloudTasks()
    const { ask, run, messages } = await converse()
    app.service.script([
      { answer: `我需要先知道：\n${OPEN}${JSON.stringify(QUESTION)}${CLOSE}` },
      { answer: '画好了木门。' },
    ])
    const { sending, tasks } = app.page.assistant
    sending.type('画一扇门')
    await sending.send()
    // The wait hands back the run itself, so the question and the run id come from the same
    // snapshot.
    const { clarification, runId } = await until('the question', () => run()?.clarification && run())
    expect(clarification).toMatchObject({ question: QUESTION.question })
    const { choices, clarificationId } = clarification!
    // The first choice is 木门, and its label then appears in the thread as the user's message.
    await tasks.answer(runId, clarificationId, { optionId: choices[0]!.choiceId })
    await until('the answer', () => run()?.status === 'succeeded' && messages()?.length === 4)
    expect(messages()).toEqual([
      'user: 画一扇门',
      'assistant: 我需要先知道：\n\n画哪一种门？',
      'user: 木门',
      'assistant: 画好了木门。',
    ])
    // One start for the task and one for its continuation with the answer.
    expect(app.service.requests(STARTS)).toHaveLength(2)
    expect(run()?.contextUsage).toMatchObject({ measurement: 'provider-admission' })
    app.service.script([{ answer: '不客气。' }])
    await ask('谢谢')
  })

  it('is stopped in the middle of its answer, and its thread takes the next one', async () => {
    const { app, converse } = await openCloudTasks()
    const { ask, begin, run } = await converse()
    app.service.script([ENDLESS, { answer: '好。' }])
    await begin('讲个故事')
    // The scripted answer would go on for minutes, so only the stop can bring this run to its end.
    await app.page.assistant.tasks.stop(run()!.runId)
    await until('the end', () => run()?.status === 'canceled')
    await ask('换一个')
    expect(run()).toMatchObject({ status: 'succeeded' })
  })

  it('comes to its end after a crash, also where the loop takes new tasks', async () => {
    const { app, env, title, converse } = await openCloudTasks()
    const { begin } = await converse()
    app.service.script([SLOW])
    await begin('讲个故事')
    await app.kill()
    // Changed while the application is down, so that the next launch starts with the loop on. The
    // task begun under the old setting must still end, and routesNewTasks shows that the new
    // setting is in force.
    env.TESSARY_ASSISTANT_LOOP = ''
    await app.launch()
    const { run, messages, state } = await converse(await openCanvas(app, title))
    await until('the end', () => run()?.status === 'succeeded' && messages()?.length === 2)
    expect(messages()).toEqual(['user: 讲个故事', `assistant: ${SLOW.answer}`])
    expect(state().canvas?.routesNewTasks).toBe(true)
    // The relaunched application joins the task that the service already has; a second start would
    // mean the work was done twice.
    expect(app.service.requests(STARTS)).toHaveLength(1)
  })

  it.each([
    { way: 'resumed', end: 'succeeded' },
    { way: 'stopped', end: 'canceled' },
  ] as const)('whose start was not answered is $way, and never started again', async ({ end, way }) => {
    const { app, converse } = await openCloudTasks()
    const { ask, run, state } = await converse()
    const { sending, tasks } = app.page.assistant
    // Four pieces with 1.5 seconds each keep the task going for some six seconds, so that there is
    // still something to stop.
    app.service.script([{ answer: '一扇门。', pieceLength: 1, pauseMs: 1_500 }, { answer: '不客气。' }])
    app.service.addFault({ ...STARTS, kind: 'close-after' })
    // The start reaches the service but its answer is lost. With the reads failing as well, the
    // application cannot find the task again by itself, and the run becomes interrupted.
    app.service.addFault({ method: 'GET', path: `${STARTS.path}*`, kind: 'close-before', times: 'always' })
    sending.type('画一扇门')
    await sending.send()
    await until('the interruption', () => run()?.interrupted === true)
    // Has to come before the resume or stop, which would otherwise meet the same broken reads.
    app.service.clearFaults()
    await (way === 'resumed' ? tasks.resume : tasks.stop)(run()!.runId)
    await until('the end', () => run()?.status === end && state().thread?.activeRunId === null)
    expect(app.service.requests(STARTS)).toHaveLength(1)
    await ask('谢谢')
  })

  it('has failed when it never reached the service, and its thread takes the next one', async () => {
    const { app, converse } = await openCloudTasks()
    const { ask, run } = await converse()
    // The pattern covers the whole runtime path, so that no retry gets through and the run fails
    // for good, but as one that may be tried again.
    app.service.addFault({ method: 'POST', path: '/runtime/*', kind: 'close-before', times: 'always' })
    app.page.assistant.sending.type('画一扇门')
    await app.page.assistant.sending.send()
    await until('the end', () => run()?.status === 'failed')
    expect(run()?.failure).toMatchObject({ retryable: true })
    app.service.clearFaults()
    app.service.script([{ answer: '好。' }])
    await ask('画一扇门')
  })

  it('is not steered: the message waits for another choice', async () => {
    const { app, converse } = await openCloudTasks()
    const { begin, run, state } = await converse()
    const { sending, tasks } = app.page.assistant
    app.service.script([ENDLESS])
    await begin('讲个故事')
    sending.type('短一点')
    await sending.send()
    const waiting = () => state().thread?.submissions[0]
    const { submissionId } = await until('the choice', waiting)
    // Declining to steer must leave both as they were: the run goes on and the message still
    // waits. Only then is the second choice tried, on the same submission.
    expect(await tasks.choose(submissionId, 'steer')).toBe(false)
    expect([run()?.status, waiting()?.state]).toEqual(['waiting-model', 'waiting-choice'])
    expect(await tasks.choose(submissionId, 'queued-task')).toBe(true)
  })

  it('gets no picture, and says so', async () => {
    const { app, converse } = await openCloudTasks()
    // The picture and the canvas that points to it are on disk before the project is added, so the
    // canvas is read with its node complete.
    const path = join(app.folder('短片', '.tessary', 'artifacts', 'images'), '1.png')
    writeFileSync(path, await writePicture({ prompt: '海', seed: '1', width: 16, height: 16 }, 'png'))
    const generatedAsset = { id: 'a1', type: 'image', title: '海', path } as const
    const v2Canvas = testDraft({ nodes: [testNode('image', 'sea', { data: { generatedAsset } })] })
    writeFileSync(join(app.folder('短片'), `海${WORKFLOW_FILE_SUFFIX}`), JSON.stringify(testCanvas('海', { v2Canvas })))
    const { run } = await converse(await addProject(app))
    const { sending } = app.page.assistant
    sending.attach(['sea'])
    sending.type('看看这张图')
    await sending.send()
    await until('the end', () => run()?.status === 'failed')
    expect(run()?.failure?.message).toContain('尚未发起本次模型调用')
    // The refusal comes before any request, so not even a start may have reached the service.
    expect(app.service.requests({ path: '/runtime/*' })).toEqual([])
  })

  it('whose journal is damaged is left to the user, and its thread goes on', async () => {
    const { app, title, converse, rootPath } = await openCloudTasks()
    const { begin } = await converse()
    app.service.script([ENDLESS, { answer: '好。' }])
    await begin('讲个故事')
    await app.kill()
    // The journal's folder is not fixed here, so the whole canvas folder is searched by file name.
    // Exactly one match makes sure that the damage below hits the journal of this task.
    const journals = readdirSync(rootPath, { recursive: true, encoding: 'utf8' }).filter((name) =>
      /provider-process-run-\d+\.jsonl$/.test(name),
    )
    expect(journals).toHaveLength(1)
    const journal = join(rootPath, journals[0]!)
    // Done after the kill, so that no running process writes over it. Each replace changes only
    // the first match, which leaves the rest of the journal as it was.
    writeFileSync(
      journal,
      readFileSync(journal, 'utf8').replace('connecting', 'corrected').replace('"start"', '"stare"'),
    )
    await app.launch()
    const { ask, run } = await converse(await openCanvas(app, title))
    // With its record in doubt the run is neither continued nor called failed, yet the thread
    // still takes the next question.
    await until('the end', () => run()?.status === 'recovery-required')
    await ask('换一个')
  })
})
