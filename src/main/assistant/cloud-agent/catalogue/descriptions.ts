/*
 * Holds the descriptions of the tools in two frozen tables, one per catalogue, keyed by the tool
 * name constants. The modules that build the catalogues look a text up by name and put it in the
 * entry, from where it goes into the declaration sent to the model. A text must be trimmed, not
 * empty and at most 512 code points long, or a check fails while the modules load. Limits that a
 * text mentions are told to the model here; this table does not enforce them.
 */
import * as names from './tool-names.ts'

// What the model reads of each tool. A run is bound to these texts for its whole life: a changed character makes the
// tools of every stored run unusable. A better wording needs a new version of its catalogue.

export const DESCRIPTIONS_V1: Readonly<Record<string, string>> = Object.freeze({
  [names.READ_CONTEXT_TOOL_NAME]:
    '读取本次任务绑定的画布概要：节点和连线数量、各类节点的数量、当前选中的对象。只读取，不返回真实路径或内部服务信息。',
  [names.READ_NODE_CAPABILITIES_TOOL_NAME]:
    '按需读取文字、图片、视频或音频节点的可用设置。媒体先只给 kind 读模型，再加 modelChoiceId 读规格，最后加 specChoiceId 读该规格的参数。只读取，不创建节点，也不生成内容。',
  [names.THREAD_TITLE_TOOL_NAME]:
    '为当前对话拟一个概括任务的短名称：相当于 3 到 16 个汉字，不含空格、引号和表情，首尾不用标点。用户已命名的对话不会被改名。',
  [names.PRESENT_PROMPT_TOOL_NAME]:
    '把写好的完整提示词作为可复制的卡片显示在对话中。label 是可选的短标题，最多 12 个汉字。不修改画布，也不执行生成。',
  [names.MOVE_SELECTED_TOOL_NAME]:
    '把当前选中的一个节点向左、右、上或下移动指定的画布距离。只改变位置，不改变内容；结果以画布核对为准。',
  [names.ARRANGE_SELECTED_TOOL_NAME]:
    '把当前选中的 2 到 6 个节点排成网格、横排或竖排，可指定间距。只改变位置，不改变内容；结果以画布核对为准。',
  [names.CREATE_NODE_TOOL_NAME]:
    '在画布上创建一个文字、图片、视频或音频草稿。content 是正文或提示词；媒体草稿可用 configuration 指定已读到的模型、规格和参数，未填的项目采用默认值。只创建草稿，不执行生成。',
})

/**
 * Reading node capabilities and creating a node appear in both tables with different texts, so an
 * edit to one leaves the other catalogue as it was. The three remaining tools that the second
 * catalogue takes over have no text here, because they keep the first.
 */
export const DESCRIPTIONS_V2: Readonly<Record<string, string>> = Object.freeze({
  [names.READ_NODE_CAPABILITIES_TOOL_NAME]:
    '按需读取一种节点或关系的可用功能与设置。文字和表格返回界面同源选项；媒体先读模型、再读规格、最后读选中规格的参数。这里只描述能力，不执行创建或生成。',
  [names.QUERY_NODES_TOOL_NAME]:
    '按当前冻结画布快照分页查找节点、编组和连线。只返回用户可见的安全概要；游标或画布版本变化时整组结果失效。',
  [names.READ_NODE_DETAILS_TOOL_NAME]:
    '按受控节点引用读取当前内容、设置、关系和可写范围。详情有界且绑定画布、节点和目录摘要，不返回真实路径或内部服务信息。',
  [names.CREATE_NODE_TOOL_NAME]:
    '根据任务内容创建文字、表格、图片、视频或音频草稿。连续正文用文字，稳定字段的多条记录用表格，媒体目标用对应草稿；只创建草稿，不执行生成。',
  [names.UPDATE_NODE_TOOL_NAME]:
    '按已读取的节点摘要追加或修改明确范围的文字、表格行列/单元格或媒体草稿设置。可追加列、按 columnRef 改列名、按已读 rowRef/columnRef 删除指定行列，至少保留一行一列；覆盖、删除或会丢失内容的模式切换必须先确认。',
  [names.LAYOUT_NODES_TOOL_NAME]:
    '移动或排列已查到的节点。layout 为 move 时必须给出 direction 和 distance；为 grid、horizontal 或 vertical 时至少两个节点，可给出 gap。只改变位置，不改变内容。',
  [names.GROUP_NODES_TOOL_NAME]:
    '新建编组、加入或移出成员、折叠或展开编组。create 至少两个节点，可给出 title；add 和 remove 须给出 groupRef；set-collapsed 须给出 groupRef 和 collapsed，且 nodeRefs 为空。移出成员必须先确认。',
  [names.CONNECT_NODES_TOOL_NAME]:
    '建立、替换或断开节点连线。connect 和 replace 须给出两端节点和端口，sourcePort 一般为 v2-output；replace 和 disconnect 须给出已查到的 edgeRef，并且必须先确认。不执行生成。',
  [names.DELETE_NODES_TOOL_NAME]:
    '从画布移除已查到的节点、编组或连线，合计 1 到 32 个，必须先确认。groupRefs 只解散编组并保留成员，删除成员须写明 nodeRefs。磁盘上的素材文件保留。',
  [names.FOCUS_NODES_TOOL_NAME]: '移动画布镜头，让已查到的节点出现在用户的视野中。只移动镜头，不改变画布内容。',
  [names.RUN_GENERATION_TOOL_NAME]:
    '按已读取的图片、视频或音频节点当前保存的提示词和设置执行一次生成，结果放入该节点。会消耗积分，每次都必须由用户确认；先用更新工具改好设置再调用。',
})
