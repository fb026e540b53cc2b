/** Texts of the window's panes that the general table lacks. */
export const shellChinese = {
  'File tree': '文件树',
  'Open it all the same': '仍然打开',
  'Footnote {number}': '脚注 {number}',
  'Endnote {number}': '尾注 {number}',
  'Comment {number}': '批注 {number}',
  'Header {number}': '页眉 {number}',
  'Attached file {number}': '附件 {number}',
  'Footer {number}': '页脚 {number}',
  'Set up': '启用',
  'Much output. Its lines can be read one by one.': '输出较多，可逐行阅读。',

  New: '新会话',
  'Move assistant to other side': 'Agent 换边',
  'Dock left': '停靠左侧',
  'Dock right': '停靠右侧',

  'Earlier conversations': '历史会话',
  'Close earlier conversations': '关闭历史会话',
  'Search conversations': '搜索会话',
  'Search conversations…': '搜索会话…',
  'All projects': '全部项目',
  'No conversation matches': '没有匹配的会话',
  'The Git records of a folder can start programs on this computer. Trust the folder if they are your own.':
    '文件夹中的 Git 记录可能在本机启动程序。如果这些记录是您自己的，请信任此文件夹。',
  'Trust this folder?': '信任此文件夹？',
  'Trust this folder': '信任此文件夹',
  'Remove the copy “{worktree}”…': '移除工作副本“{worktree}”…',
} satisfies Readonly<Record<string, string>>;
