/**
 * Defines the shape of a toolbar button, the catalog of the node toolbar's buttons and the
 * function that makes a button from an entry. The ids are derived from the catalog's keys, so a
 * new entry also extends the id type. The shape is generic in its id, which lets the toolbars for
 * groups and multiple selections use it with ids of their own.
 */
export interface ToolbarAction<Id extends string = string> {
  readonly id: Id
  readonly label: string
  readonly hasPopup?: 'menu' | 'dialog'
  /** The label is shown beside the icon. */
  readonly visibleLabel?: boolean
  readonly pressed?: boolean
  readonly disabled?: boolean
  readonly disabledReason?: string
  /** In place of the icon that goes with the id. */
  readonly icon?: 'midjourney' | 'node-kind-text' | 'expand'
}

/**
 * An entry's hasPopup decides whether a click opens a popup or runs the action by its id.
 */
export const NODE_TOOLBAR_ACTIONS = Object.freeze({
  'node-kind-text': { label: '文本' },
  'node-kind-image': { label: '图片' },
  'node-kind-video': { label: '视频' },
  'node-kind-audio': { label: '音频' },
  'frame-capture': { label: '抽帧', hasPopup: 'menu' },
  'image-extensions': { label: '图片编辑', hasPopup: 'dialog', visibleLabel: true },
  download: { label: '下载' },
  'fullscreen-preview': { label: '全屏预览' },
  'open-address': { label: '在浏览器中打开', visibleLabel: true },
  'mj-candidates': { label: '候选' },
  'table-actions': { label: '表格操作', hasPopup: 'dialog' },
  'table-display': { label: '显示', hasPopup: 'dialog' },
  'table-fullscreen': { label: '全屏' },
  'table-mode': { label: '表格' },
  'table-more': { label: '更多', hasPopup: 'dialog' },
  'table-settings': { label: '表格设置', hasPopup: 'dialog' },
  'table-structure': { label: '行列', hasPopup: 'dialog' },
  'table-template': { label: '模板', hasPopup: 'dialog' },
  'text-mode': { label: '文字' },
  'text-align': { label: '对齐', hasPopup: 'dialog' },
  'text-layout': { label: '排版', hasPopup: 'dialog' },
  'text-line-spacing': { label: '行距', hasPopup: 'dialog' },
  'text-size': { label: '字号', hasPopup: 'dialog' },
  'text-table-mode': { label: '模式', hasPopup: 'dialog' },
} satisfies Record<string, Omit<ToolbarAction, 'id'>>)

export type NodeToolbarActionId = keyof typeof NODE_TOOLBAR_ACTIONS
export type NodeToolbarAction = ToolbarAction<NodeToolbarActionId> & { readonly kind: 'node' }

/**
 * Later fields win: 'text-align' with disabled set keeps its label and popup. A field passed as
 * undefined overwrites the default too, so leave out what should stay.
 */
export const nodeAction = (id: NodeToolbarActionId, fields?: Partial<Omit<ToolbarAction, 'id'>>): NodeToolbarAction =>
  Object.freeze({ id, kind: 'node', ...NODE_TOOLBAR_ACTIONS[id], ...fields })
