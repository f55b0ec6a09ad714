import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { MediaKind, NodeDataByKind } from '#shared/canvas/types.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { captureManualNodeSelection } from '#shared/settings/manual-node-preferences.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { useScene, useSelected } from '#pages/canvas/core/workspace-context.ts'
import type { NodeController } from '../controllers/node-controller.ts'
import { listLinkedReferences } from '../references/composer/reference-context.ts'
import type { ReferenceComposer, ReferenceIntake } from '../references/composer/types.ts'
import type { NumberedReference } from '../references/reference-views.ts'
import { pendingVideoOf } from '../runs/run-patches.ts'
import type { OpenState } from './controls/dropdown.tsx'

/** Typing and sliding reach the node after this pause, as one step of the undo history. */
export const WRITE_DELAY_MS = 400

export type NodePatch<Kind extends MediaKind> = Partial<NodeDataByKind[Kind]>

/** What the editors of the three kinds hold alike. */
export interface NodeEditor<Kind extends MediaKind> {
  readonly kind: Kind
  readonly nodeId: string
  /** What the node holds. */
  readonly data: NodeDataByKind[Kind]
  /** The same with the fields that were touched and are not written yet; all others follow the node. */
  readonly draft: NodeDataByKind[Kind]
  readonly models: readonly PageCatalogModel[]
  readonly controller: NodeController<Kind>
  readonly composer: ReferenceComposer
  readonly references: readonly NumberedReference[]
  readonly intake: ReferenceIntake
  /** False during a run: with other input the node would refuse the result that is being paid for. */
  readonly active: boolean
  readonly edit: (patch: NodePatch<Kind>) => void
  /** Writes the touched fields now, and `patch` over them. */
  readonly write: (patch?: NodePatch<Kind>) => void
  /** A choice of the user's, which new nodes of the kind start with from now on. */
  readonly choose: (patch: NodePatch<Kind>) => void
  /** At most one dropdown is open. */
  readonly dropdown: (name: string) => OpenState
  readonly closeDropdowns: () => void
}

/** The same list for as long as the references mean the same. */
function useLinkedReferences(nodeId: string): readonly NumberedReference[] {
  const { session } = useWorkspace()
  const read = useRef<{ revision: number; edges: unknown; items: readonly NumberedReference[] } | null>(null)
  return useScene(({ contentRevision: revision, edgesById: edges }) => {
    if (read.current?.revision !== revision || read.current.edges !== edges)
      read.current = { revision, edges, items: listLinkedReferences(session.readDraft(), nodeId) }
    return read.current.items
  }, equalValues)
}

export function useNodeEditor<Kind extends MediaKind>(kind: Kind, nodeId: string): NodeEditor<Kind> {
  const { generation, productionEditors, draftFlush, manualNodePreferences, creation } = useWorkspace()
  const controller = generation[kind] as NodeController as unknown as NodeController<Kind>
  const composer = productionEditors.composers[kind]
  const models = useSelected(generation.models, (options) => options[kind])
  // A node that is removed or changes its kind takes its editor along; until then the last data stand.
  const data = useScene(
    ({ nodesById }) => nodesById.get(nodeId)?.content,
    (last, next) => last === next || next?.kind !== kind,
  ) as unknown as NodeDataByKind[Kind]
  const references = useLinkedReferences(nodeId)
  // oxlint-disable-next-line react/exhaustive-deps -- the composer reads the node and the models by itself
  const intake = useMemo(() => composer.getIntake(nodeId), [composer, nodeId, data, models])
  const [touched, setTouched] = useState<NodePatch<Kind>>({})
  const unwritten = useRef(touched)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [openDropdown, setOpenDropdown] = useState('')
  const active = data.runStatus !== 'running' && data.runStatus !== 'queued' && !pendingVideoOf(data)

  function write(patch: NodePatch<Kind> = {}): void {
    clearTimeout(timer.current)
    const fields = { ...unwritten.current, ...patch }
    if (Object.keys(fields).length === 0) return
    unwritten.current = {}
    if (controller.getNode(nodeId)) controller.patch(nodeId, fields)
    setTouched({})
  }

  const flush = useEffectEvent(() => write())
  useEffect(() => {
    const unregister = draftFlush.register('production', () => flush())
    return () => {
      unregister()
      flush()
    }
  }, [draftFlush])

  const hasUnwrittenText = Boolean(touched.prompt?.trim())
  useEffect(() => {
    creation.reportDraftContent(nodeId, hasUnwrittenText)
    return () => creation.reportDraftContent(nodeId, false)
  }, [creation, nodeId, hasUnwrittenText])

  return {
    kind,
    nodeId,
    data,
    draft: { ...data, ...touched },
    models,
    controller,
    composer,
    references,
    intake,
    active,
    write,
    edit(patch) {
      unwritten.current = { ...unwritten.current, ...patch }
      setTouched(unwritten.current)
      draftFlush.noteTyping()
      clearTimeout(timer.current)
      timer.current = setTimeout(write, WRITE_DELAY_MS)
    },
    choose(patch) {
      write(patch)
      const selection = captureManualNodeSelection(kind, controller.getNode(nodeId)?.data)
      if (selection) manualNodePreferences.remember({ source: 'user', kind, selection, rememberKind: false })
    },
    dropdown: (name) => ({
      active,
      open: openDropdown === name,
      onOpenChange: (open) => setOpenDropdown((current) => (open ? name : current === name ? '' : current)),
    }),
    closeDropdowns: () => setOpenDropdown(''),
  }
}
