/** Texts of the window's panes that the general table lacks. */
export const shellChinese: Readonly<Record<string, string>> = {
  'File tree': '文件树',
  'Footnote {number}': '脚注 {number}',
  'Endnote {number}': '尾注 {number}',
  'Comment {number}': '批注 {number}',
  'Set up': '启用',

  'New session': '新会话',
  'Move assistant to other side': 'Agent 换边',
  'Dock left': '停靠左侧',
  'Dock right': '停靠右侧',

  'Session history': '历史会话',
  'Close session history': '关闭历史会话',
  'Search sessions': '搜索会话',
  'Search sessions…': '搜索会话…',
  'Session project': '会话项目',
  'All projects': '全部项目',
  'No matching sessions': '没有匹配的会话',
  'Remove worktree {worktree}…': '移除工作副本“{worktree}”…',
};
