/**
 * Maps each menu action to the flag that enables it, and derives the types of ids and flags from
 * that one table. Actions may share a flag: the three split entries all follow canSplitImages.
 */
const FLAG_OF_ACTION = Object.freeze({
  'split-images': 'canSplitImages',
  'split-image-one': 'canSplitImages',
  'split-image-all': 'canSplitImages',
  'show-resource': 'canShowResource',
  'upload-files': 'canUploadFiles',
  'blank-design': 'canCreateBlankDesign',
  paste: 'canPaste',
  undo: 'canUndo',
  redo: 'canRedo',
  arrange: 'canArrange',
  fit: 'canFit',
  'edit-node': 'canEditNode',
  'table-fullscreen': 'canTableFullscreen',
  'export-csv': 'canExportCsv',
  'export-markdown': 'canExportMarkdown',
  'video-fullscreen': 'canVideoFullscreen',
  rename: 'canRename',
  copy: 'canCopy',
  'save-as': 'canSaveAs',
  'add-reference': 'canAddReference',
  delete: 'canDelete',
  'delete-edge': 'canDeleteEdge',
} as const)

export type NodeActionId = keyof typeof FLAG_OF_ACTION
export type NodeActionFlags = Readonly<Partial<Record<(typeof FLAG_OF_ACTION)[NodeActionId], boolean>>>

/**
 * A flag that is left out counts as false, so an action is off until its flag is true.
 */
export const isNodeActionEnabled = (actionId: NodeActionId, flags: NodeActionFlags): boolean =>
  flags[FLAG_OF_ACTION[actionId]] === true
