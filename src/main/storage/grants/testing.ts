/*
 * Sets up real canvas storage in a temporary folder for tests and drives it through the page's
 * channels. `load` prepares an activation, `activate` trades its id for a switch, and `open`
 * commits that switch and answers the grant id that `attest` and `drop` build on. The helpers
 * share a `root` that can move and a clock that the storage and the attestations both read.
 */
import { createHmac, randomUUID } from 'node:crypto'
import { mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { CANVAS_STORAGE_CHANNELS as CHANNELS, sourceAttestationPayload } from '#shared/bridge/canvas-storage.ts'
import type { Result } from '#shared/bridge/channel.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { updateProjectFile } from '../projects/metadata-folder.ts'
import { identityKeyForPath } from '../projects/roots/folder-identity.ts'
import { createSafePathGuard } from '../projects/roots/safe-path-guard.ts'
import { putFile, testCanvas } from '../projects/testing.ts'
import { createTestBridge, type TestPage } from '#main/application/shell/testing/test-bridge.ts'
import { registerCanvasStorage } from './register.ts'
import type { SourceLimits } from './sources/source-capabilities.ts'

/**
 * Turns a refused answer into a thrown error with the answer's own text, so a test stops at the
 * request that failed and not at a later missing field.
 */
export function succeeded<Answer extends Result>(answer: Answer): Extract<Answer, { ok: true }> {
  if (!answer.ok) throw new Error(answer.error)
  return answer as Extract<Answer, { ok: true }>
}

/** Real storage over a project with the canvases "a" and "b", and a clock that the test moves. */
export function startStorage(limits: SourceLimits = {}) {
  const base = temporaryFolder()
  let root = join(base, '短片')
  const canvasPath = (id: string) => join(root, `${id}.kelpflow.json`)
  for (const id of ['a', 'b']) putFile(canvasPath(id), testCanvas(id))
  updateProjectFile(root)
  const userDataPath = join(base, 'user-data')
  mkdirSync(userDataPath)
  const guard = createSafePathGuard({ userDataPath, homePath: base })
  // This key belongs to the folder under its first name; `renameRoot` registers the new path but
  // does not replace the key.
  const { identityKey } = guard.addVerifiedProjectRoot(identityKeyForPath(root))
  const bridge = createTestBridge()
  const clock = { now: 1_000_000 }
  // `now` comes last because later entries win: nothing spread before it can replace the test's
  // clock.
  const storage = registerCanvasStorage({ ...bridge, ...guard, ...limits, now: () => clock.now })

  const load = (id: string, page = bridge.page) =>
    storage.prepareProjectActivation(page.event(), root, `${id}.kelpflow.json`).storageActivationId
  const activate = async (activationId: string, page = bridge.page) =>
    succeeded(await page.request(CHANNELS.activate, { activationId }))

  /** Answers the page's new grant. */
  async function open(id: string, page = bridge.page): Promise<string> {
    // The same page has to prepare, activate and commit, so it is passed through every step.
    const { switchId } = await activate(load(id, page), page)
    return succeeded(await page.request(CHANNELS.commit, { switchId })).grantId
  }

  /** The request that the bridge makes of a dropped file. */
  function attest(
    rootGrantId: string,
    sourceFilePath: string,
    purpose = 'material-import',
    page: TestPage = bridge.page,
  ) {
    // The key arrives as hex text and must be decoded to bytes; an HMAC keyed with the text itself
    // would give another signature.
    const key = Buffer.from(page.callSync(CHANNELS.sourceAttestationKey), 'hex')
    const source = { rootGrantId, sourceFilePath, purpose }
    const issue = { issuedAt: clock.now, nonce: randomUUID() }
    const signature = createHmac('sha256', key).update(sourceAttestationPayload(source, issue)).digest('hex')
    return { ...source, sourceAttestation: { ...issue, signature } }
  }

  /** Writes a file outside the project, drops it, and answers its capability. */
  async function drop(grantId: string, name: string, content: string, purpose?: string): Promise<string> {
    putFile(join(base, name), content)
    const request = attest(grantId, join(base, name), purpose)
    return succeeded(await bridge.page.request(CHANNELS.registerDroppedSource, request)).capabilityId
  }

  /** Answers the new root, whose canvases `load` and `open` take from now on. */
  function renameRoot(name: string): string {
    // The folder moves first, because the identity key is then taken from the new path.
    // `canvasPath` reads `root` at each call and so follows along.
    renameSync(root, join(base, name))
    root = join(base, name)
    guard.addVerifiedProjectRoot(identityKeyForPath(root))
    return root
  }

  // `root` is copied here as a string: after a rename the returned `root` still names the first
  // folder, while `canvasPath` answers paths in the new one.
  const paths = { base, root, userDataPath, canvasPath }
  return { ...bridge, ...paths, guard, identityKey, clock, storage, load, activate, open, attest, drop, renameRoot }
}
