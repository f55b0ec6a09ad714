/*
 * Serves the `/runtime` endpoints: quoting and starting a run, reading and cancelling its task,
 * and acting on a finished grid. A run is read, planned into an order and a charge, and handed to
 * the job runner; `answerFor` then shapes the resulting task for the client. Each route passes
 * through `signedIn`, and tasks are looked up under the account it supplies. Grid actions skip the
 * planning and derive their order from the parent task.
 */
import type { Account } from '../accounts/accounts.ts'
import { type Charge, toPoints } from '../accounts/billing.ts'
import type { Sessions } from '../accounts/sessions.ts'
import { resolveOffer } from '../catalog/models.ts'
import { priceOf } from '../catalog/prices.ts'
import { eventStream, json, refusal, type Route, type ServiceRequest } from '../http/route.ts'
import { type NextId, sha256Hex } from '../ids.ts'
import type { JobRunner } from '../jobs/jobs.ts'
import { gridActionOrder, readGridAction } from './grid-actions.ts'
import { planRun } from './run-plan.ts'
import { readRunRequest } from './run-request.ts'
import { type Task, taskAnswer, type TaskAnswerNeeds, type TaskDetails, textEvents } from './task-answers.ts'

export interface FirstPathNeeds extends TaskAnswerNeeds {
  readonly sessions: Sessions
  readonly runner: JobRunner
  readonly nextId: NextId
}

function quote(request: ServiceRequest) {
  // Uses the same planning as a submission, so the quoted cost rests on the same rules. The seed
  // can stay empty because the order is not used and no task is created.
  const { model, line, spec, charge } = planRun(readRunRequest(request), '')
  return json({
    ok: true,
    modelId: model.id,
    specId: spec.id,
    line: line && { id: line.id, name: line.name },
    billingMode: spec.billingMode,
    costPoints: toPoints(charge.cost),
    quoteKind: spec.billingMode === 'token' ? 'estimated' : 'exact',
    unit: 'points',
  })
}

export function firstPathRoutes(needs: FirstPathNeeds): Route[] {
  const { signedIn } = needs.sessions
  const tasks = needs.runner.forProtocol<TaskDetails>('first-path')
  const answerFor = (task: Task, request: ServiceRequest) => taskAnswer(needs, task, request.origin)
  /** Running the same request again is meant to give another result. */
  const nextSeed = (request: ServiceRequest) => `${sha256Hex(request.body)}:${needs.nextId('draw')}`

  // The lookup includes the account, so a task of someone else gets the same 404 as one that does
  // not exist.
  function ownTask(account: Account, id: string): Task {
    const task = tasks.find(account.id, id)
    if (!task) throw refusal(404, 'RUNTIME_TASK_NOT_FOUND', '没有找到这个任务。')
    return task
  }

  /** Without a client id every submission is a task of its own, and is charged. */
  function submit(request: ServiceRequest, account: Account) {
    const run = readRunRequest(request)
    // Taken over the body as sent, so the same fields in another order count as a different
    // request.
    const requestDigest = sha256Hex(request.body)
    // Looked up before planning, so a replay creates no second task or charge and draws no new
    // seed. The same id with the same digest returns the earlier task; with another digest it is a
    // conflict.
    const earlier = run.clientRunId === undefined ? undefined : tasks.findByClientId(account.id, run.clientRunId)
    if (earlier?.details.requestDigest === requestDigest) return { run, task: earlier, idempotentReplay: true }
    if (earlier) throw refusal(409, 'RUNTIME_CLIENT_RUN_ID_CONFLICT', '这个运行编号已用于另一个请求。')

    const { model, line, order, charge } = planRun(run, nextSeed(request))
    const details = {
      model: { id: model.id, title: model.title },
      line: line && { id: line.id, name: line.name },
      requestDigest,
    }
    // The client id and the digest are stored with the task, because the next submission with this
    // id is compared against them.
    const job = { accountId: account.id, clientId: run.clientRunId, details, order, charge, fault: request.taskFault }
    return { run, task: tasks.create(job) }
  }

  /** A text model answers in this request; everything else is a task to poll. */
  async function runTask(request: ServiceRequest, account: Account) {
    const { run, task, idempotentReplay } = submit(request, account)
    // Waiting for the end puts the finished text into the answer; other tasks are answered in
    // whatever state they are in.
    const answer = answerFor(run.capability === 'assistant' ? await tasks.whenEnded(task) : task, request)
    // `idempotentReplay` is undefined for a new task, and a streamed answer does not carry it.
    return run.stream ? eventStream(textEvents(answer)) : json({ ...answer, idempotentReplay })
  }

  function cancelTask(request: ServiceRequest, account: Account) {
    // The status is checked after the attempt, so a task that ended just before it is reported as
    // a conflict too.
    const task = tasks.cancel(ownTask(account, request.parameter('id')))
    if (task.status !== 'canceled') throw refusal(409, 'RUNTIME_TASK_ENDED', '任务已经结束，无法取消。')
    return json({ ok: true, taskId: task.id, status: task.status })
  }

  function runGridAction(request: ServiceRequest, account: Account) {
    const action = readGridAction(request)
    const { order: parentOrder, details, status } = ownTask(account, action.parentTaskId)
    // A variation or reroll is itself a grid and can be a parent again once it has succeeded. The
    // result of `upscale`, `zoom` or `inpaint` has `withGrid` false and cannot.
    if (status !== 'succeeded' || parentOrder.kind !== 'image' || !parentOrder.withGrid) {
      throw refusal(409, 'PARENT_TASK_NOT_USABLE', '只有已完成的四宫格任务可以执行二阶段动作。')
    }
    // Resolved from the model id alone, so the price does not depend on the line or spec the
    // parent ran with.
    const { model, spec } = resolveOffer({ modelId: details.model.id })
    const order = gridActionOrder(action, parentOrder, nextSeed(request))
    const charge: Charge = {
      cost: priceOf(spec, {}),
      billingMode: spec.billingMode,
      capability: model.capability,
      model: model.title,
      specId: spec.id,
      taskType: `image.${action.action}`,
      prompt: order.prompt,
    }
    // Passes no client id, so repeating an action creates and charges another task. The details
    // are the parent's, so the new task shows the same model and line.
    const task = tasks.create({ accountId: account.id, details, order, charge, fault: request.taskFault })
    return json(answerFor(task, request))
  }

  function readTask(request: ServiceRequest, account: Account) {
    return json(answerFor(ownTask(account, request.parameter('id')), request))
  }

  return [
    { method: 'POST', path: '/runtime/quote', answer: signedIn(quote) },
    { method: 'POST', path: '/runtime/run', answer: signedIn(runTask) },
    { method: 'GET', path: '/runtime/tasks/:id', answer: signedIn(readTask) },
    { method: 'POST', path: '/runtime/tasks/:id/cancel', answer: signedIn(cancelTask) },
    { method: 'POST', path: '/runtime/midjourney/actions', answer: signedIn(runGridAction) },
  ]
}
