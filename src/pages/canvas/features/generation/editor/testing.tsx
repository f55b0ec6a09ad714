/*
 * Assembles an image editor for tests from a real workspace core, controller and node creation
 * over a test session, with stubs where the desktop and the cloud would answer. The caller gets an
 * element to render, together with the session's helpers, the workspace and a way to change the
 * signed-in user. Several parts are cast to fuller types than they fill, so code that reaches for
 * other members finds undefined at run time.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { testSession } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { createStore } from '#shared/kit/store.ts'
import { createNodeCreation } from '../../commands/node-creation.ts'
import { createWorkspaceCore } from '#pages/canvas/core/workspace-core.ts'
import { WorkspaceContext } from '#pages/canvas/core/workspace-context.ts'
import type { WorkspaceHost } from '#pages/canvas/core/workspace-host.ts'
import type { Workspace } from '../../use-workspace.ts'
import { createImageNodeController } from '../controllers/image-controller.ts'
import type { GenerationNodes } from '../generation-nodes.ts'
import { ImageProductionEditor } from './image/image-editor.tsx'
import { createProductionEditors } from './production-editors.ts'

// Fixtures for tests and benchmarks.

export const pictureModel = (maxAssets: number) =>
  catalogModel([{ id: '1k', label: '1K' }], {
    allowedTaskTypes: ['image.generate'],
    capabilityProfile: { inputSlots: [{ id: 'image_reference', maxAssets }] },
  })

/** The editor of an image node over a live scene, without an engine. Unless they are given, prices never arrive. */
export function testImageEditor(
  draft: Partial<CanvasDraft>,
  nodeId: string,
  quoteNodeExecution: DesktopBridge['quoteNodeExecution'] = () => new Promise(() => {}),
) {
  const canvas = testSession(draft)
  const { session } = canvas
  // User and session ids vary separately, so a test can renew the session of the same user or
  // switch to another user.
  const signedIn = (user: string, session: string) => ({
    cloud: { baseUrl: 'https://cloud.test', appId: 'app', user: { id: user }, session: { id: session } },
  })
  const sessions = createStore(signedIn('user', 'session'))
  const settings = sessions as unknown as WorkspaceHost['settings']
  // Registering a draft flush does nothing but return an empty release.
  const host = { session, settings, canvas: { rootPath: '/project' }, registerDraftFlush: () => () => {} }
  const core = createWorkspaceCore(host as unknown as WorkspaceHost)
  // One image model that takes up to 12 reference pictures. The lists for video and audio are
  // empty.
  const models = createStore({ image: [pictureModel(12)], video: [], audio: [] })
  const image = createImageNodeController({
    bridge: { quoteNodeExecution } as unknown as DesktopBridge,
    session,
    workflowScopeKey: 'scope',
    projectFolderPath: '/project',
    getWorkflowTitle: () => '',
    // Read at each call, so models that a test puts into the store later are seen by the
    // controller.
    getModels: (kind) => models.getSnapshot()[kind],
    refreshModels: async () => false,
    isCanvasShown: () => true,
    // Reports a successful save without writing anything.
    persist: async () => true,
    onRunSettled() {},
  })
  // Holds only the models and the image controller, which is enough for an image node. Video and
  // audio have no controllers here.
  const generation = { models, image: core.owned.own(image) } as unknown as GenerationNodes
  const creation = createNodeCreation(core)
  // Spreads the same core that the creation and the editors were built on, so all of them work on
  // one scene.
  const workspace = {
    ...core,
    creation,
    generation,
    productionEditors: createProductionEditors(core, generation),
  } as Workspace
  const element = (
    <WorkspaceContext value={workspace}>
      <ImageProductionEditor nodeId={nodeId} />
    </WorkspaceContext>
  )
  // Replaces the whole settings snapshot, so subscribers see the change of account while the
  // editor is mounted.
  const signIn = (user: string, session: string) => sessions.set(signedIn(user, session))
  return { ...canvas, workspace, element, signIn }
}
