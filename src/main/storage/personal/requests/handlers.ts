/*
 * Connects the page's personal canvas channels to the functions that do the work. Arguments arrive
 * untyped and are turned into text or records here or in the function that is called. Creating a
 * canvas and keeping a draft first make sure that there is a storage location, and listing first
 * brings recoveries forward. Listing and showing report their expected failures as refusals with a
 * sentence for the user. No state is held here apart from the needs object that the handlers
 * share.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { HostSystem } from '#desktop/host.ts'
import { PERSONAL_CANVAS_CHANNELS as CHANNELS } from '#shared/bridge/personal-canvases.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { sentenceOf } from '../../projects/sentences.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { type Answer, CANVAS_UNREADABLE, EVIDENCE_UNCONFIRMED, MOVED_UNUSABLE, refusal } from '../answers.ts'
import type { RunEvidenceBroker } from '../evidence/broker.ts'
import { type ChangeNeeds, renamePersonalCanvas, reportRunEvidence, savePersonalCanvas } from './changes.ts'
import { recoveryNotices } from './notices.ts'
import {
  canReopenMigratedCanvas,
  isPageCurrent,
  keepPersonalDraft,
  type OpeningNeeds,
  openPersonalCanvas,
  withRenderablePayload,
} from './opening.ts'
import { resolveCanvasRecovery } from './resolution.ts'

/**
 * Combining the types lets one object be passed on unchanged to the opening and change functions,
 * each of which declares just the part that it uses.
 */
export type RequestNeeds = OpeningNeeds &
  ChangeNeeds & {
    readonly registrar: Registrar
    readonly evidenceBroker: RunEvidenceBroker
    /**
     * An answer that is not ok goes back to the page as it is, in place of the canvas that was
     * asked for.
     */
    readonly ensurePersonalStorage: (event: PageEvent) => Promise<Answer<'configured'>>
    /** A sentence while the folder of all canvases is for the user to find. */
    readonly whyUnlisted: () => string | null
    readonly locatePersonalStorage: (event: PageEvent) => Promise<Answer<'configured'>>
    readonly showInFolder: HostSystem['showInFolder']
  }

/** A canvas whose folder the user has removed leaves nothing to decide. Its records stay, in case the folder comes back. */
function openTransactions({ personalParentPath, recoverTransactions }: RequestNeeds['lifecycle']) {
  // The filter works on the result, so recovery has already run for a canvas whose folder is gone;
  // only its notice is left out.
  return recoverTransactions().filter(({ canvasId = '' }) => existsSync(join(personalParentPath, canvasId)))
}

/** Listing also advances every recovery that needs no user. */
async function listPersonalCanvases({ lifecycle, whyUnlisted }: RequestNeeds) {
  // Asked before the lifecycle is touched, so no recovery runs while the user still has to find
  // the folder.
  const reason = whyUnlisted()
  if (reason !== null) return refusal('location-required', reason)
  try {
    // A false answer does not end the listing: the page still gets its canvases, together with a
    // sentence about the problem.
    const problem = (await lifecycle.readChangedCanvases()) ? undefined : MOVED_UNUSABLE
    // Both recovery calls finish before listCanvases runs below, so the list shows the state that
    // they leave behind.
    const recoveries = recoveryNotices(openTransactions(lifecycle), lifecycle.recoverDeleteTransactions())
    return {
      ok: true,
      canvases: lifecycle.listCanvases(),
      recoveries,
      recovery: recoveries[0] ?? null,
      problem,
    } as const
  } catch {
    // Any failure above ends here as a refusal, so that a state that could not be read is not
    // mistaken for an empty list.
    return refusal('blocked-evidence', EVIDENCE_UNCONFIRMED)
  }
}

async function showPersonalCanvas({ lifecycle, showInFolder }: RequestNeeds, id: unknown): Promise<Answer<'shown'>> {
  const canvas = lifecycle.getCanvas(id)
  if (!canvas) return refusal('blocked', CANVAS_UNREADABLE)
  try {
    // The folder comes from the lifecycle's own record; the page supplies only an id.
    await showInFolder(canvas.rootPath)
    return { ok: true, status: 'shown' }
  } catch (error) {
    return refusal('blocked', sentenceOf(error, '无法打开画布所在文件夹。'))
  }
}

export function registerManagedCanvasIpc(needs: RequestNeeds): void {
  const { registrar, lifecycle, evidenceBroker } = needs
  // Serves the report channel and the notify channel below, so both go through the same context
  // check and broker.
  const report = (event: PageEvent, sent: unknown) => reportRunEvidence(needs, evidenceBroker, event, sent)

  registrar.handle(CHANNELS.listPersonalCanvases, () => listPersonalCanvases(needs))
  registrar.handle(CHANNELS.locatePersonalCanvases, needs.locatePersonalStorage)
  registrar.handle(CHANNELS.createPersonalCanvas, async (event) => {
    const location = await needs.ensurePersonalStorage(event)
    // createCanvas is called only on the ok branch, so a refused location leaves no new canvas
    // behind.
    return location.ok ? withRenderablePayload(needs, event, lifecycle.createCanvas()) : location
  })
  registrar.handle(CHANNELS.keepPersonalDraft, async (event, request) => {
    const location = await needs.ensurePersonalStorage(event)
    return location.ok ? keepPersonalDraft(needs, event, request) : location
  })
  registrar.handle(CHANNELS.openPersonalCanvas, (event, request) => openPersonalCanvas(needs, event, request))
  registrar.handle(CHANNELS.canReopenMigratedCanvas, (_event, request) => canReopenMigratedCanvas(needs, request))
  registrar.handle(CHANNELS.savePersonalCanvas, (event, request) => savePersonalCanvas(needs, event, request))
  // The title is passed on as it came, since renameCanvas takes an unchecked value; only the id is
  // turned into text here.
  registrar.handle(CHANNELS.renamePersonalCanvas, (event, canvasId, title) =>
    renamePersonalCanvas(needs, event, asText(canvasId), title),
  )
  // The page saves the canvas that it shows before it asks, so no draft travels with a delete.
  registrar.handle(CHANNELS.deletePersonalCanvas, (_event, canvasId, options) =>
    lifecycle.deleteCanvas(asText(canvasId), { confirmed: asRecord(options).confirmed === true }),
  )
  // The callback lets the lifecycle ask during the read whether the page is still current, where a
  // value worked out now could be out of date by then.
  registrar.handle(CHANNELS.readCanvasInformation, (event, canvasId) =>
    lifecycle.readCanvasInformation(asText(canvasId), () => isPageCurrent(event)),
  )
  registrar.handle(CHANNELS.showPersonalCanvas, (_event, canvasId) => showPersonalCanvas(needs, canvasId))
  registrar.handle(CHANNELS.resolveCanvasRecovery, (event, recoveryId, choice) =>
    resolveCanvasRecovery(needs, event, asText(recoveryId), choice),
  )
  registrar.handle(CHANNELS.acknowledgeCanvasTransaction, (_event, receipt) =>
    lifecycle.acknowledgeTransaction(receipt),
  )
  registrar.handle(CHANNELS.reportPersonalRunEvidence, report)
  registrar.on(CHANNELS.notifyPersonalRunEvidence, report)
}
