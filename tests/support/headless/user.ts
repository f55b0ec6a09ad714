/*
 * Plays the user of a headless application by calling the page's stores and logic directly,
 * without any rendered interface. Most helpers start an action and then wait on a snapshot until
 * its effect can be seen, so a test may go on as soon as they resolve. Canvas helpers answer the
 * shown canvas, which the assistant helpers take as their input. Those come in two forms:
 * `showConversations` gives the conversation a place with mostly inert parts, while
 * `seatAssistant` connects it to the canvas through the real host.
 */
import { buildReferenceAttachments } from '#shared/assistant/nodes/reference-attachments.ts'
import { followCloudActions } from '#pages/app/assistant/cloud-actions.ts'
import type { AssistantPlace } from '#pages/app/assistant/conversation/port.ts'
import { readOldConversations } from '#pages/app/assistant/old-conversations.ts'
import { createAssistantPlace, scopeOfCanvas } from '#pages/app/assistant/place.ts'
import { allEntries } from '#pages/app/library/entries.ts'
import { createAssistantCanvas } from '#pages/app/stage/assistant-canvas.ts'
import type { ShownCanvas } from '#pages/app/stage/shown-canvas.ts'
import { createModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { until } from '../until.ts'
import type { HeadlessApplication } from './application.ts'

// What a user does, through the page's own logic.

export async function signIn({ page, firstAccount }: HeadlessApplication): Promise<void> {
  await page.account.signIn({ ...firstAccount, autoLoginEnabled: true, rememberAccountEnabled: true })
  await until('the model catalogue', () => page.modelCatalog.getSnapshot().status === 'ready')
}

/** Answers the shown canvas once the page has its storage. */
export function untilShown({ page }: HeadlessApplication, title?: string): Promise<ShownCanvas> {
  return until(`the canvas ${title ?? ''}`, () => {
    const { shown, entering } = page.stage.getSnapshot()
    // Gives the canvas itself, or something falsy for as long as the wait must go on. While "A" is
    // shown and "B" is wanted, the comparison of titles keeps it waiting.
    return entering === null && shown && (title === undefined || shown.title() === title) && shown
  })
}

/** Adds a new folder as a project and answers its first canvas. */
export async function addProject(app: HeadlessApplication, name = '短片'): Promise<ShownCanvas> {
  // The answer is queued first, because choosing the folder opens the dialog that consumes it.
  app.answerDialog([app.folder(name)])
  await app.page.canvases.addProject((await app.page.canvases.chooseFolder())!)
  return untilShown(app)
}

/** Makes a canvas in "我的画布". The first one takes the default location. */
export async function createPersonalCanvas(app: HeadlessApplication): Promise<ShownCanvas> {
  // Remembered because the earlier canvas may still be shown after the call, and `untilShown`
  // without a title would accept it.
  const before = app.page.stage.getSnapshot().shown
  app.answerDialog(0)
  app.page.canvases.createPersonal()
  await until('the new canvas', () => app.page.stage.getSnapshot().shown !== before)
  return untilShown(app)
}

/**
 * Waits for the entry to be listed before opening it, then for a canvas of that title, so that the
 * one shown before is not mistaken for it.
 */
export async function openCanvas(app: HeadlessApplication, title: string): Promise<ShownCanvas> {
  const entry = await until(`"${title}" in the list`, () =>
    allEntries(app.page.library.getSnapshot()).find((each) => each.title === title),
  )
  await app.page.canvases.open(entry)
  return untilShown(app, title)
}

/**
 * The project is found by its folder, which must equal the canvas's root path. A canvas without
 * such a project gets an empty project key.
 */
export function assistantScopeOf({ page }: HeadlessApplication, { identity, scopeKey }: ShownCanvas) {
  const project = page.library.getSnapshot().projects.find(({ folderPath }) => folderPath === identity.rootPath)
  return scopeOfCanvas(identity, scopeKey, project?.identityKey ?? '')!
}

/** Opens the conversations of a canvas, as its panel does. `summarize` is what the model is told of the canvas. */
export async function showConversations(
  app: HeadlessApplication,
  canvas: ShownCanvas,
  summarize: (scope: CanvasScope) => object = () => ({}),
) {
  const { scopeKey, storedDraft } = canvas
  const scope = assistantScopeOf(app, canvas)
  const { conversation, sending } = app.page.assistant
  conversation.show({
    scope,
    scopeKey,
    // Reads the draft at each call, so references describe the canvas as it is then and not as it
    // was when the conversations were opened.
    describe: (ids) => buildReferenceAttachments(canvas.session.readDraft(), ids),
    // The assistant sees no nodes and no selection here, and can neither reveal nor import
    // anything. A test that needs those seats the assistant with `seatAssistant`.
    listIds: () => [],
    selectedIds: () => [],
    summarize: () => summarize(scope) as ReturnType<AssistantPlace['summarize']>,
    revealNode: () => {},
    readOldConversations: () => readOldConversations(storedDraft, undefined, scope),
    importFiles: async () => [],
    keepGrant: canvas.keepGrant,
  } satisfies AssistantPlace)
  // This is the function and not its result: each `state()` reads the current snapshot.
  const state = conversation.getSnapshot
  await until('the conversations', () => state().phase === 'ready')
  return {
    state,
    async ask(question: string): Promise<void> {
      sending.type(question)
      await sending.send()
      // Both conditions are needed: the last message can already be the assistant's while its run
      // is still active, and between runs the last message can be the user's.
      const isAnswered = ({ thread }: ReturnType<typeof state>) =>
        thread?.messages.at(-1)?.role === 'assistant' && thread.activeRunId === null
      await until(`the answer to ${question}`, () => isAnswered(state()))
    },
    titles: (count: number) =>
      until(`${count} threads`, () => {
        const titles = state().canvas?.threads.map(({ title }) => title) ?? []
        // The count must match exactly. Sorting makes the result independent of the order of the
        // threads, and touches only the array that `map` has just made. For a count of 0 the empty
        // array is truthy, so the wait ends.
        return titles.length === count && titles.sort()
      }),
  }
}

/**
 * Seats the assistant beside a shown canvas. `beforeWrite` runs between the plan of a change and the change; `changePlace`
 * stands for a page that tells something else.
 */
export async function seatAssistant(
  { page }: HeadlessApplication,
  canvas: ShownCanvas,
  beforeWrite: () => Promise<unknown> = async () => {},
  changePlace: (place: AssistantPlace) => AssistantPlace = (place) => place,
) {
  const { assistant, bridge, library, settings, stage } = page
  const isPersonal = canvas.identity.storageKind === 'personal'
  const readKey = () => library.getSnapshot().projects[0]?.identityKey
  // A project's key may appear only after its canvas. It is read from the first project of the
  // library, so the canvas must belong to that one.
  const projectKey = isPersonal ? '' : await until('the key of the project', readKey)
  // The claim is held back until `beforeWrite` has finished, which lets a test change the canvas
  // in between. If `beforeWrite` rejects, the claim is not made.
  const claimAssistantMainCanvasRequest: DesktopBridge['claimAssistantMainCanvasRequest'] = async (claim) => {
    await beforeWrite()
    return bridge.claimAssistantMainCanvasRequest(claim)
  }
  const seat = createAssistantCanvas({
    bridge: { ...bridge, claimAssistantMainCanvasRequest },
    canvas,
    getProjectKey: () => projectKey,
    getModels: createModelCatalog(settings).getSnapshot,
    // Compares the objects themselves, so the seat no longer counts as shown once the stage holds
    // another canvas object, even one with the same title.
    isShown: () => stage.getSnapshot().shown === canvas,
  })
  seat.listen()
  const { access, host, undo } = seat
  const { conversation } = assistant
  const place = createAssistantPlace({
    canvas,
    host,
    undo,
    settle: access.reader.saveAndSettle,
    projectKey,
    getChatCanvas: () => null,
  })
  // Without a place there is nothing to change, and the empty value is passed on as it is.
  conversation.show(place && changePlace(place))
  // Receives the page's own bridge and not the wrapped one, so claims made directly through it do
  // not run `beforeWrite`.
  followCloudActions({
    assistant: seat,
    autosave: canvas.autosave,
    bridge,
    conversation,
    modelCatalog: page.modelCatalog,
  })
  await until('the conversation', () => conversation.getSnapshot().phase === 'ready')
}
